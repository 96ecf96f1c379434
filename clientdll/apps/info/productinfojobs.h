#pragma once

// Keeps the engine's caches of app and package info current. Nobody starts these jobs by hand: a component creates or
// marks a record, and a later frame of some logged-on user asks the service for it.
//
// Two kinds of job take turns, one at a time for the whole engine:
//
//	change list   which products have changed; after each logon, then every ten minutes
//	info          the records that are out of date, or that a host has requested
//
// Each kind exists in two protocols, and the user's BUsePICS chooses. Main-loop thread only.
//
// Hosts rely on the order in which a job reports: AppDataChanged_t, the new states of installed apps,
// AppInfoUpdateComplete_t, LicensesUpdated_t. A host typically requests its app on LicensesUpdated_t, and takes the next
// AppInfoUpdateComplete_t as the answer. So a job that was already running when a request came does not post one.

#include "public/servertime.h"
#include "public/tavoktypes.h"

#include <span>

class CBaseUser;
class CMsgClientAppInfoChanges;
class CProductInfoJob;

class CProductInfoSchedule
{
public:
	// Creates the records, and has an info job run even if all are current. With bForce the service is asked about them
	// in any case.
	void RequestApps( std::span< const AppId_t > apps, bool bForce );

	// With bRequestChangelist, makes a change list due. Without it, tells a service of the older protocol which change
	// the cache has reached. Returns false if the user cannot reach the service.
	bool BSendClientAppInfoUpdate( CBaseUser &user, bool bRequestChangelist );

	// True if a job is running, or if the user's next frame would start one.
	bool BIsBusyFor( CBaseUser &user );

	// For the users and their sessions.
	void OnLoggedOn( CBaseUser &user );
	void RunFrame( CBaseUser &user );
	void RecvClientAppInfoChanges( const CMsgClientAppInfoChanges &changes );

private:
	friend class CProductInfoJob;
	friend class CInfoUpdateJob;
	friend class CPICSJobRequestProductInfoChanges;

	bool BMayStartFor( CBaseUser &user ) const;
	bool BChangeListDue( CBaseUser &user ) const;
	bool BInfoJobDue();
	void RequestChangeList( CBaseUser &user );
	void RetryChangeListLater();
	bool BSendAppInfoUpdate( CBaseUser &user, bool bRequestChangelist );
	void YieldingSaveCaches( CBaseUser &user );

	// The caches know of all changes up to these.
	uint32 m_unAppChangeNumber = 0;
	uint32 m_unPackageChangeNumber = 0;

	CSTime m_stNextChangeList{ 0 };
	CSTime m_stNextOlderChangeList{ 0 };  // the older protocol allows one request in 30 seconds
	CSTime m_stRetry{ 0 };                // nothing starts before this time
	CProductInfoJob *m_pRunningJob = NULL;
	bool m_bInfoJobRequested = false;
	int m_cFailedInfoJobs = 0;  // in a row
};

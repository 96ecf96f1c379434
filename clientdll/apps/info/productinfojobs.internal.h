#pragma once

// The jobs that CProductInfoSchedule starts.

#include "clientdll/apps/info/appinfocache.h"
#include "clientdll/apps/info/packageinfocache.h"
#include "clientdll/apps/info/productinfojobs.h"
#include "clientdll/user/base/clientjob.h"

#include <string>

// Holds the schedule's turn for as long as it lives, and ends with the reports that hosts rely on.
class CProductInfoJob : public CBaseClientJob
{
public:
	bool BWorksFor( const CBaseUser &user ) const { return m_pBaseUser == &user; }

protected:
	CProductInfoJob( CBaseUser *pUser, const char *pchName );
	~CProductInfoJob() override;

	// The exchange with the service. It sets m_eResult if it fails.
	virtual void YieldingAskService() = 0;

	// Called after the changed apps have been reported, and before the user's licenses are checked.
	virtual void OnReported() {}

	// These set m_eResult if they fail.
	[[nodiscard]] bool BSendRequest( IProtoBufMsg &msg );
	[[nodiscard]] bool BYieldingWaitForResponse( IProtoBufMsg &msg, EMsg eExpected );

	CProductInfoSchedule &m_schedule;
	CAppInfoCache &m_apps;
	CPackageInfoCache &m_packages;

	EResult m_eResult = k_EResultOK;
	CUtlVector< AppId_t > m_vecChangedApps;
	bool m_bPackagesChanged = false;

private:
	bool BYieldingRunClientJob() final;
};

// Asks for the records that need it when the job is created. If it fails or is deleted, they need it again.
class CInfoUpdateJob : public CProductInfoJob
{
protected:
	enum EProducts
	{
		k_EProductsApps = 1,
		k_EProductsPackages = 2,
	};

	CInfoUpdateJob( CBaseUser *pUser, const char *pchName, int nProducts );
	~CInfoUpdateJob() override;

	// The record that an answer is about. NULL if this job has not asked for it.
	CAppData *EditAskedApp( AppId_t nAppID );
	CPackageInfo *EditAskedPackage( PackageId_t unPackageID );

	// Adds the package to vecDiffering unless its info is held already.
	void OnPackageMetadata( PackageId_t unPackageID, uint32 unChangeNumber, const CSHA &sha, CUtlVector< uint32 > &vecDiffering );
	void OnPackageInfo( PackageId_t unPackageID, uint32 unChangeNumber, const CSHA &sha, const std::string &strBuffer );
	void OnAppInfo( AppId_t nAppID, bool bApplied );
	void OnUnknownApp( AppId_t nAppID );
	void OnUnknownPackage( PackageId_t unPackageID );

	// All zeros for a string of another length.
	static CSHA DigestFrom( const std::string &strBytes );

	// In ascending order.
	CUtlVector< AppId_t > m_vecApps;
	CUtlVector< PackageId_t > m_vecPackages;

private:
	void OnReported() final;
	void UndoRequest();
	void LogRequestedAppsWithoutInfo() const;

	CUtlVector< AppId_t > m_vecRequestedApps;
	bool m_bRequestedByHost = false;
	bool m_bReported = false;
};

// productinfojobs.pics.cpp
CJob *NewProductInfoChangesJob( CBaseUser *pUser );
CJob *NewProductInfoUpdateJob( CBaseUser *pUser );

// productinfojobs.older.cpp
CJob *NewAppInfoUpdateJob( CBaseUser *pUser );
CJob *NewPackageInfoUpdateJob( CBaseUser *pUser );

#pragma once

// An "item" is what a handle of the depot builder stands for: one piece of work, with its status. The handle and the item's
// job each hold a reference, so either may go first.

#include "clientdll/content/builder/mdsinterface.h"
#include "clientdll/user/base/clientjob.h"
#include "core1/refcount.h"
#include "public/types/apps.h"

class CDepotBuilderItem : public CRefCount
{
public:
	EDepotBuildStatus GetStatus() const { return m_eStatus; }
	virtual uint32 GetPercentComplete() const = 0;

protected:
	explicit CDepotBuilderItem( CUser *pUser ) : m_pUser( pUser ) {}

	// The body of the item's job. It ends with SetOutcome.
	virtual void YieldingRun() = 0;

	// Frees the resources that only the job needed. This is also called if the job was deleted while it waited.
	virtual void OnJobEnded() = 0;

	void SetOutcome( bool bSucceeded ) { m_eStatus = bSucceeded ? k_EDepotBuildStatusCompleted : k_EDepotBuildStatusFailed; }

	CUser *const m_pUser;
	EDepotBuildStatus m_eStatus = k_EDepotBuildStatusInvalid;

private:
	friend class CDepotJobRefCounted;
};

// An item with its own connection to the upload service.
class CMDSItem : public CDepotBuilderItem
{
public:
	explicit CMDSItem( CUser *pUser );

protected:
	void OnJobEnded() override { m_MDSInterface.DropConnection(); }

	CMDSInterface m_MDSInterface;
};

// Runs one item. If it is deleted early, with its user or for lack of a stack, the item has failed.
class CDepotJobRefCounted : public CBaseClientJob
{
public:
	CDepotJobRefCounted( CDepotBuilderItem *pItem, const char *pchName );

protected:
	~CDepotJobRefCounted() override;

private:
	bool BYieldingRunClientJob() override;

	const CRefPtr< CDepotBuilderItem > m_pItem;
};

// The builder's handles, the job that runs an item, and the items that are one request to the upload service.

#include "clientdll/content/builder/depotbuilder.h"

#include "clientdll/content/builder/buildersupport.h"
#include "clientdll/content/builder/depotbuilder.build.h"
#include "clientdll/content/builder/depotbuilder.reconstruct.h"
#include "clientdll/user/user.h"
#include "common/log/enum_names.h"
#include "core1/validate.h"

namespace
{
// An item that only talks to the upload service. It has no measure of its progress.
class CServiceRequestItem : public CMDSItem
{
public:
	using CMDSItem::CMDSItem;

	// Stays the same after the request has ended, so a caller must look at the status to see the
	// end.
	uint32 GetPercentComplete() const override { return 50; }

private:
	virtual bool BYieldingRequest() = 0;

	void YieldingRun() override
	{
		m_eStatus = k_EDepotBuildStatusUploading;
		SetOutcome( BYieldingRequest() );
		// The outcome is already set while this yields. A caller can therefore see the item as
		// completed before the connection is closed, and a job deleted at this point leaves a
		// completed item completed.
		m_MDSInterface.YieldingCloseConnection();
	}
};

class CRegisterAppBuild final : public CServiceRequestItem
{
public:
	CRegisterAppBuild( CUser *pUser, AppId_t unAppID, bool bForLocalCS, const char *pchDescription )
		: CServiceRequestItem( pUser ), m_unAppID( unAppID ), m_bForLocalCS( bForLocalCS ), m_strDescription( pchDescription )
	{}

	// Gives k_unBuildIDInvalid until the service has answered, because the request writes the ID
	// straight into the member.
	uint32 GetBuildID() const { return m_unBuildID; }

private:
	bool BYieldingRequest() override
	{
		const EResult eResult =
			m_MDSInterface.EYieldingRegisterAppBuild( m_unAppID, m_bForLocalCS, m_strDescription, &m_unBuildID );
		if ( eResult != k_EResultOK )
			BUILDER_LOG( Important,
				"ERROR! Failed to register app build with MDS (%s). Do you have build and publish permissions for this app?",
				PchNameFromEResult( eResult ) );
		return eResult == k_EResultOK;
	}

	const AppId_t m_unAppID;
	const bool m_bForLocalCS;
	// An own copy, since the job may read it long after the caller's buffer is gone.
	const CUtlString m_strDescription;
	uint32 m_unBuildID = k_unBuildIDInvalid;
};

class CFinishAppBuild final : public CServiceRequestItem
{
public:
	CFinishAppBuild( CUser *pUser, AppId_t unAppID, uint32 unBuildID, const char *pchBetaKey, bool bSetLive, uint32 cSkipDepots )
		: CServiceRequestItem( pUser ), m_unAppID( unAppID ), m_unBuildID( unBuildID ), m_strBetaKey( pchBetaKey ),
		  m_bSetLive( bSetLive ), m_cSkipDepots( cSkipDepots )
	{}

private:
	bool BYieldingRequest() override
	{
		return m_MDSInterface.BYieldingFinishAppBuild( m_unAppID, m_unBuildID, m_strBetaKey, m_bSetLive, m_cSkipDepots );
	}

	const AppId_t m_unAppID;
	const uint32 m_unBuildID;
	const CUtlString m_strBetaKey;
	const bool m_bSetLive;
	const uint32 m_cSkipDepots;
};

class CTestUploadBandwidth final : public CServiceRequestItem
{
public:
	CTestUploadBandwidth( CUser *pUser, uint32 cubTotal, uint32 cubPerMessage )
		: CServiceRequestItem( pUser ), m_cubTotal( cubTotal ), m_cubPerMessage( cubPerMessage )
	{}

private:
	bool BYieldingRequest() override
	{
		// Filled in by the call and then dropped. The handle's status tells only whether the test
		// succeeded.
		uint32 cubPerSecond;
		return m_MDSInterface.EYieldingRunUploadTest( m_cubTotal, m_cubPerMessage, &cubPerSecond ) == k_EResultOK;
	}

	const uint32 m_cubTotal;
	const uint32 m_cubPerMessage;
};
}  // namespace

CMDSItem::CMDSItem( CUser *pUser ) : CDepotBuilderItem( pUser ), m_MDSInterface( pUser ) {}

// Takes a second reference to the item, beside that of the handle, so the item lives on if the
// handle is closed while the job waits.
CDepotJobRefCounted::CDepotJobRefCounted( CDepotBuilderItem *pItem, const char *pchName )
	: CBaseClientJob( pItem->m_pUser, pchName ), m_pItem( pItem )
{}

// Runs at each end of the job, early or not. A job deleted while it waited never came to
// SetOutcome, and its item would look busy forever to a caller that polls. Any status but
// completed therefore becomes failed, and only then are the resources freed.
CDepotJobRefCounted::~CDepotJobRefCounted()
{
	if ( m_pItem->GetStatus() != k_EDepotBuildStatusCompleted )
		m_pItem->SetOutcome( false );
	m_pItem->OnJobEnded();
}

bool CDepotJobRefCounted::BYieldingRunClientJob()
{
	m_pItem->YieldingRun();
	// True for a failed item too, because the outcome is kept in the item's status.
	return true;
}

CDepotBuilder::CDepotBuilder( CUser *pUser ) : CUserPart( *pUser ), m_pUser( pUser ) {}

CDepotBuilder::~CDepotBuilder() = default;

HDepotBuild CDepotBuilder::IssueHandle( CRefPtr< CDepotBuilderItem > pItem )
{
	// Counts up before use, so the first handle is 1 and 0 stays free to mean failure.
	m_MapActiveDepotActions.InsertOrOverwrite( ++m_nLastBuildHandle, std::move( pItem ) );
	return m_nLastBuildHandle;
}

// Takes over the caller's reference to the new item. The map holds the item before the job exists,
// so if the job is deleted at once, the item survives and the caller can still read the failure
// from its handle.
HDepotBuild CDepotBuilder::StartItem( CDepotBuilderItem *pNewItem, const char *pchJobName )
{
	const HDepotBuild hBuild = IssueHandle( AdoptRef( pNewItem ) );
	( new CDepotJobRefCounted( pNewItem, pchJobName ) )->StartJob();
	return hBuild;
}

// Gives NULL both for an unknown handle and for an item of another kind, so callers need one test.
// The pointer is borrowed: it holds no reference, and closing the handle may free the item.
template < class TItem >
TItem *CDepotBuilder::FindItem( HDepotBuild hBuild ) const
{
	return dynamic_cast< TItem * >( m_MapActiveDepotActions.FindOrDefault( hBuild ).Get() );
}

HDepotBuild CDepotBuilder::RegisterAppBuild( AppId_t unAppID, bool bForLocalCS, const char *pchDescription )
{
	return StartItem( new CRegisterAppBuild( m_pUser, unAppID, bForLocalCS, pchDescription ), "RegisterAppBuild" );
}

HDepotBuild CDepotBuilder::FinishAppBuild(
	AppId_t unAppID, uint32 unBuildID, const char *pchBetaKey, bool bSetLive, uint32 cSkipDepots )
{
	return StartItem( new CFinishAppBuild( m_pUser, unAppID, unBuildID, pchBetaKey, bSetLive, cSkipDepots ), "FinishAppBuild" );
}

HDepotBuild CDepotBuilder::StartUploadTest( uint32 cubTotal, uint32 cubPerMessage )
{
	return StartItem( new CTestUploadBandwidth( m_pUser, cubTotal, cubPerMessage ), "StartUploadTest" );
}

HDepotBuild CDepotBuilder::VerifyChunkStore( AppId_t unAppID, DepotId_t unDepotID, const char *pchChunkStoreFile )
{
	return StartItem( new CVerifyChunkStore( m_pUser, unAppID, unDepotID, pchChunkStoreFile ), "VerifyChunkStore" );
}

HDepotBuild CDepotBuilder::ReconstructDepotFromManifestAndChunks(
	const char *pchManifestFile, const char *pchChunkStoreFile, const char *pchFolder, AppId_t unAppID )
{
	return StartItem(
		new CDepotReconstructBuild( m_pUser, unAppID, pchManifestFile, pchChunkStoreFile, pchFolder ), "DepotReconstructBuild" );
}

// Does not go through StartItem, because InitializeDepotBuildForConfigFile has already put the
// build into the map. The same handle serves before and after the start.
bool CDepotBuilder::StartBuild( HDepotBuild hBuild, EDepotBuildFlags eFlags, const char *pchLocalCSPath, uint32 unBuildID )
{
	CDepotBuild *pBuild = FindItem< CDepotBuild >( hBuild );
	return pBuild && pBuild->StartBuild( eFlags, pchLocalCSPath, unBuildID );
}

// Fills in both results even for an unknown handle, with the invalid status and 0 percent. Either
// pointer may be NULL; BCloseEndedBuild asks for the status alone.
bool CDepotBuilder::BGetDepotBuildStatus( HDepotBuild hBuild, EDepotBuildStatus *peStatus, uint32 *punPercent )
{
	const CDepotBuilderItem *pItem = FindItem< CDepotBuilderItem >( hBuild );
	if ( peStatus )
		*peStatus = pItem ? pItem->GetStatus() : k_EDepotBuildStatusInvalid;
	if ( punPercent )
		*punPercent = pItem ? pItem->GetPercentComplete() : 0;
	return pItem != NULL;
}

// The invalid ID stands for an unknown handle, for one of another kind, and for a registration
// that has not succeeded, so poll the status first.
uint32 CDepotBuilder::GetRegisteredBuildID( HDepotBuild hBuild )
{
	const CRegisterAppBuild *pItem = FindItem< CRegisterAppBuild >( hBuild );
	return pItem ? pItem->GetBuildID() : k_unBuildIDInvalid;
}

bool CDepotBuilder::BGetChunkCounts( HDepotBuild hBuild, uint32 *pcCurrent, uint32 *pcMatched )
{
	const CDepotBuild *pBuild = FindItem< CDepotBuild >( hBuild );
	// Both pointers are required here, whereas GetManifestGIDs lets the caller leave out any of
	// its results.
	if ( !pBuild || !pcCurrent || !pcMatched )
		return false;
	*pcCurrent = pBuild->GetCurrentChunkCount();
	*pcMatched = pBuild->GetMatchedChunkCount();
	return true;
}

bool CDepotBuilder::GetManifestGIDs( HDepotBuild hBuild, GID_t *pgidBaseline, GID_t *pgidNew, bool *pbPreviousReused )
{
	const CDepotBuild *pBuild = FindItem< CDepotBuild >( hBuild );
	if ( !pBuild )
		return false;
	if ( pgidBaseline )
		*pgidBaseline = pBuild->GetBaselineManifestGID();
	if ( pgidNew )
		*pgidNew = pBuild->GetFinalManifestGID();
	if ( pbPreviousReused )
		*pbPreviousReused = pBuild->BWasPreviousManifestReused();
	return true;
}

bool CDepotBuilder::CloseDepotBuildHandle( HDepotBuild hBuild )
{
	// Drops only the map's reference. A running job keeps its item alive, but its result can no
	// longer be asked for, and FindDepotBuildHandle no longer finds it.
	return m_MapActiveDepotActions.Remove( hBuild );
}

HDepotBuild CDepotBuilder::FindDepotBuildHandle( DepotId_t unDepotID ) const
{
	for ( const auto &entry : m_MapActiveDepotActions )
	{
		// The cast passes over items of other kinds, so verifying a depot's chunk store does not
		// count as a build of that depot. There is at most one match, since a new build is issued
		// only after BCloseEndedBuild has removed the earlier one.
		const auto *pBuild = dynamic_cast< const CDepotBuild * >( entry.elem.Get() );
		if ( pBuild && pBuild->GetDepotID() == unDepotID )
			return entry.key;
	}
	return 0;
}

DEFINE_VALIDATE( CDepotBuilder, m_MapActiveDepotActions )

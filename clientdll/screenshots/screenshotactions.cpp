#include "clientdll/screenshots/screenshotactions.h"

#include "clientdll/cloud/cloudlog.h"
#include "clientdll/cloud/userremotestorage.h"
#include "clientdll/engine/tavokengine.h"
#include "clientdll/screenshots/screenshotfiles.h"
#include "clientdll/screenshots/userscreenshots.h"
#include "clientdll/user/base/noreply.h"
#include "clientdll/user/base/clientmsg.h"
#include "clientdll/user/user.h"
#include "common/jobs/joblocal.h"
#include "common/jobs/jobtype.h"
#include "common/log/enum_names.h"
#include "common/settings/deployment.h"
#include "core1/fileio.h"
#include "core1/validate.h"
#include "tavokmessages_clientserver.pb.h"

static constexpr uint32 k_cSecLogonTimeout = 20;
static constexpr uint32 k_cMicroSecEvaluationPoll = 100'000;

CAPIJobScreenshotAction::CAPIJobScreenshotAction( CUserScreenshots &library, const char *pchName )
	: CAPIJob( &library.m_user, pchName ), m_library( library )
{
	for ( ScreenshotHandle hScreenshot : library.m_vecBatchHandles )
		m_vecScreenshots.AddToTail( *library.FindLocalScreenshot( library.m_gameIDBatch, hScreenshot ) );
}

CAPIJobScreenshotAction::~CAPIJobScreenshotAction()
{
	if ( m_library.m_jobIDScreenshotAction == GetJobID() )
		m_library.m_jobIDScreenshotAction = k_GIDNil;
}

void CAPIJobScreenshotAction::Abort()
{
	PostBatchResult();
	DeleteJob( this );
}

bool CAPIJobScreenshotAction::BYieldingAsk( IProtoBufMsg &msgRequest, IProtoBufMsg &msgReply, EMsg eReply )
{
	return BYieldingWaitForUserLoggedOn( m_pUser, k_EConnectionPriorityMedium, k_cSecLogonTimeout ) &&
		BYieldingAskUnderOwnID( m_pUser, msgRequest, msgReply, eReply );
}

// Whoever hears of the result may start the next batch at once.
void CAPIJobScreenshotAction::PostBatchResult()
{
	m_library.m_jobIDScreenshotAction = k_GIDNil;
	PostAPIResult( ScreenshotBatchResult_t{ m_vecScreenshots.Count(), m_cSucceeded } );
}

void CAPIJobScreenshotAction::Validate( CValidator &validator, const char *pchName )
{
	CAPIJob::Validate( validator, pchName );
	ValidateOwned( m_vecScreenshots );
}

CAPIJobUploadScreenshots::CAPIJobUploadScreenshots( CUserScreenshots &library )
	: CAPIJobScreenshotAction( library, "CAPIJobUploadScreenshots" ), m_syncHelpers( *m_pUser, this )
{}

void CAPIJobUploadScreenshots::Validate( CValidator &validator, const char *pchName )
{
	CAPIJobScreenshotAction::Validate( validator, pchName );
	ValidateOwned( m_syncHelpers, m_keyImage, m_keyThumbnail );
}

bool CAPIJobUploadScreenshots::BYieldingRunAPIJob()
{
	CloudLog( "Starting screenshot upload job." );
	bool bConnected = m_vecScreenshots.IsEmpty() || BYieldingLearnCloudNames();
	for ( ; bConnected && m_iCurrent < m_vecScreenshots.Count() && !m_bCancelRequested; m_iCurrent++ )
	{
		bConnected = BYieldingLogOn();
		if ( bConnected )
			YieldingProcessScreenshot();
	}
	if ( !bConnected )
		CloudLog( "Screenshot upload job failed, couldn't connect" );
	CloudLog( "Screenshot upload job complete" );

	m_library.Storage().WriteRemoteCacheFile( g_AppIDScreenshots.GetInt() );
	PostBatchResult();
	return true;
}

// Returns true at once while the connection is up. A timeout has closed it.
bool CAPIJobUploadScreenshots::BYieldingLogOn()
{
	const AppId_t nAppID = g_AppIDScreenshots.GetInt();
	return m_syncHelpers.BYieldingLogOn( { &nAppID, 1 } );
}

// Without the cloud's current list, an upload could replace a picture that another machine has given the same name.
bool CAPIJobUploadScreenshots::BYieldingLearnCloudNames()
{
	const AppId_t nAppID = g_AppIDScreenshots.GetInt();
	CUserRemoteStorage &storage = m_library.Storage();
	if ( !storage.BIsScreenshotSyncStatusKnown() )
		storage.EvaluateRemoteStorageSyncState( nAppID );
	while ( !storage.BIsScreenshotSyncStatusKnown() && storage.IsAppSyncInProgress( nAppID ) && !m_bCancelRequested )
		BYieldingSleepForTime( k_cMicroSecEvaluationPoll );
	return storage.BIsScreenshotSyncStatusKnown();
}

void CAPIJobUploadScreenshots::BeginFiles()
{
	m_keyImage = CUserScreenshots::CloudKey( Current().m_strFilename );
	m_keyThumbnail = CUserScreenshots::CloudKey( Current().m_strThumbname );
	m_cubDone = m_cubTotal = 0;
}

void CAPIJobUploadScreenshots::YieldingProcessScreenshot()
{
	const ScreenshotUploadData_t &screenshot = Current();
	BeginFiles();
	PostProgress();
	CloudLog( "[GameID %llu] Processing screenshot #%d/%d - %s", screenshot.m_gameID.ToUint64(), m_iCurrent + 1,
		m_vecScreenshots.Count(), screenshot.m_strFilename.Get() );

	const ScreenshotHandle hScreenshot = m_library.GetScreenshotHandle( screenshot.m_gameID, screenshot.GetFileName() );
	uint64 hUploaded;
	if ( !m_library.BYieldingEnsureScreenshotImported( screenshot.m_gameID, hScreenshot ) ||
		!BYieldingUploadScreenshot( &hUploaded ) )
	{
		m_cFailed++;
		return;
	}

	m_cSucceeded++;
	m_library.SetLocalScreenshotServerID( screenshot.m_gameID, screenshot.GetFileName(), hUploaded );
	ScreenshotUploaded_t uploaded{ hScreenshot, screenshot.m_gameID, hUploaded, screenshot.m_rtimeCreated, screenshot.m_nWidth,
		screenshot.m_nHeight, screenshot.m_nPermissions };
	Q_strncpy( uploaded.m_rgchCaption, screenshot.m_strCaption, sizeof( uploaded.m_rgchCaption ) );
	m_pUser->PostCallbackToUI( uploaded );
}

bool CAPIJobUploadScreenshots::BYieldingUploadScreenshot( uint64 *phUploaded )
{
	bool bSendImage, bSendThumbnail;
	if ( !BPersistFile( m_keyImage, &bSendImage ) )
		return false;
	if ( BCloudHasAnotherPicture() && !( BYieldingMoveToFreeName() && BPersistFile( m_keyImage, &bSendImage ) ) )
		return false;
	if ( !BPersistFile( m_keyThumbnail, &bSendThumbnail ) )
	{
		ForgetFile( m_keyImage );
		return false;
	}

	// No other machine downloads screenshots.
	for ( const RemoteFileCacheKey_t *pKey : { &m_keyImage, &m_keyThumbnail } )
		m_library.Storage().SetSyncPlatforms(
			pKey->m_nAppID, pKey->m_eFileRoot, pKey->m_sFileName.Get(), k_ERemoteStoragePlatformNone );

	const bool bImageInCloud = !bSendImage || BYieldingUploadScreenshotFile( m_keyImage, &Current() );
	const bool bBothInCloud = bImageInCloud && ( !bSendThumbnail || BYieldingUploadScreenshotFile( m_keyThumbnail, NULL ) );
	if ( bBothInCloud && BYieldingAddScreenshot( phUploaded ) )
		return true;

	if ( bImageInCloud )
		YieldingRevertScreenshotFileUpload( m_keyImage );
	if ( bBothInCloud )
		YieldingRevertScreenshotFileUpload( m_keyThumbnail );
	ForgetFile( m_keyImage );
	ForgetFile( m_keyThumbnail );
	return false;
}

// Also adds the file's size to the total of the progress reports.
bool CAPIJobUploadScreenshots::BPersistFile( const RemoteFileCacheKey_t &key, bool *pbNeedsUpload )
{
	CUserRemoteStorage &storage = m_library.Storage();
	if ( storage.FilePersist( key.m_nAppID, key.m_eFileRoot, key.m_sFileName.Get() ) != k_EResultOK )
		return false;

	const RemoteFileCacheData_t *pFile = storage.GetRemoteFileCacheData( key );
	if ( !pFile )
	{
		CloudLog( "[GameID %llu] Screenshot file %s did not exist in remote cache", Current().m_gameID.ToUint64(),
			key.m_sFileName.Get() );
		return false;
	}

	m_cubTotal += pFile->m_unFileSize;
	*pbNeedsUpload = pFile->m_eSyncState == k_ERemoteFileSyncStateNeedsUpload;
	return true;
}

// While this machine was offline, another one may have uploaded a screenshot of the same name.
bool CAPIJobUploadScreenshots::BCloudHasAnotherPicture()
{
	const RemoteFileCacheData_t *pFile = m_library.Storage().GetRemoteFileCacheData( m_keyImage );
	return pFile && pFile->BCloudIsNewer();
}

bool CAPIJobUploadScreenshots::BYieldingMoveToFreeName()
{
	if ( !BYieldingAcquireLock( &m_library.m_lockFiles ) )
		return false;

	const bool bMoved = m_library.BMoveToFreeName( &Current() );
	ReleaseLock( &m_library.m_lockFiles );
	BeginFiles();
	return bMoved;
}

bool CAPIJobUploadScreenshots::BYieldingUploadScreenshotFile( const RemoteFileCacheKey_t &key, ScreenshotUploadData_t *pMeasured )
{
	const EResult eResult = m_syncHelpers.EYieldingUploadFile( key, BValidateScreenshotJpeg, pMeasured );
	CloudLog( "[GameID %llu] Uploading %s finished with result %s", Current().m_gameID.ToUint64(), key.m_sFileName.Get(),
		PchNameFromEResult( eResult ) );
	if ( eResult == k_EResultOK )
		m_syncHelpers.UpdateCacheAfterDelete();
	return eResult == k_EResultOK;
}

static void DescribeScreenshot( const ScreenshotUploadData_t &screenshot, CMsgClientUCMAddScreenshot &request )
{
	request.set_filename( FormatRootedFileName( k_ERemoteStorageFileRootDefault, screenshot.m_strFilename.Get() ).Get() );
	request.set_thumbname( FormatRootedFileName( k_ERemoteStorageFileRootDefault, screenshot.m_strThumbname.Get() ).Get() );
	request.set_rtime32_created( screenshot.m_rtimeCreated );
	request.set_width( screenshot.m_nWidth );
	request.set_height( screenshot.m_nHeight );
	request.set_permissions( screenshot.m_nPermissions );
	request.set_caption( screenshot.m_strCaption.Get() );
	request.set_spoiler_tag( screenshot.m_bSpoiler );
	for ( const CTavokID &tavokID : screenshot.m_vecTaggedUsers )
		request.add_tagged_tavokid( tavokID.ToUint64() );
	if ( !screenshot.m_strLocation.IsEmpty() )
	{
		CMsgClientUCMAddScreenshot::Tag &tag = *request.add_tag();
		tag.set_tag_name( "location" );
		tag.set_tag_value( screenshot.m_strLocation.Get() );
	}
}

bool CAPIJobUploadScreenshots::BYieldingAddScreenshot( uint64 *phUploaded )
{
	CJobLocal< CProtoBufMsg< CMsgClientUCMAddScreenshot > > msgRequest( k_EMsgClientUCMAddScreenshot );
	CJobLocal< CProtoBufMsg< CMsgClientUCMAddScreenshotResponse > > msgReply;
	const CGameID gameID = Current().m_gameID;
	DescribeScreenshot( Current(), msgRequest->Body() );
	if ( gameID.GetType() == k_EGameIDTypeApp )
		msgRequest->Body().set_appid( gameID.AppID() );
	else
		msgRequest->Body().set_shortcut_name( m_library.GetShortcutDisplayName( gameID ) );

	EResult eResult;
	if ( BYieldingAsk( *msgRequest, *msgReply, k_EMsgClientUCMAddScreenshotResponse ) )
		eResult = EResult( msgReply->Body().eresult() );
	else
		eResult = ResultWithoutReply( *m_pUser );

	CloudLog(
		"[GameID %llu] Setting screenshot metadata finished with result %s", gameID.ToUint64(), PchNameFromEResult( eResult ) );
	*phUploaded = msgReply->Body().screenshotid();
	return eResult == k_EResultOK;
}

// Returns whether the service already shows the current screenshot. It then needs the files, even if this upload fails. This
// checks the library's record and not the job's copy, because a batch may contain a screenshot twice.
bool CAPIJobUploadScreenshots::BIsPublished()
{
	const ScreenshotUploadData_t *pScreenshot = m_library.m_index.Find( Current().m_gameID, Current().GetFileName() );
	return pScreenshot && pScreenshot->BUploaded();
}

void CAPIJobUploadScreenshots::YieldingRevertScreenshotFileUpload( const RemoteFileCacheKey_t &key )
{
	if ( BIsPublished() )
		return;

	const EResult eResult = BYieldingLogOn() ? m_syncHelpers.EYieldingDeleteFile( key ) : k_EResultNoConnection;
	if ( eResult == k_EResultOK )
		m_syncHelpers.UpdateCacheAfterDelete();
	if ( RemoteFileCacheData_t *pFile = m_library.Storage().GetRemoteFileCacheData( key ) )
	{
		pFile->m_ePersistState = k_ERemoteFilePersistStatePersisted;
		pFile->m_eSyncState = k_ERemoteFileSyncStateNeedsUpload;
	}
	CloudLog( "[GameID %llu] Revert file upload %s finished with result %s", Current().m_gameID.ToUint64(), key.m_sFileName.Get(),
		PchNameFromEResult( eResult ) );
}

void CAPIJobUploadScreenshots::ForgetFile( const RemoteFileCacheKey_t &key )
{
	if ( !BIsPublished() )
		m_library.Storage().FileForget( key.m_nAppID, key.m_eFileRoot, key.m_sFileName.Get() );
}

void CAPIJobUploadScreenshots::OnFileProgress( const char *, uint32 cubChunk, uint32, uint32 )
{
	m_cubDone += cubChunk;
	PostProgress();
}

void CAPIJobUploadScreenshots::PostProgress()
{
	const double flCurrent = m_cubTotal != 0 ? double( m_cubDone ) / m_cubTotal : 0;
	m_pUser->PostCallbackToUI(
		ScreenshotUploadProgress_t{ flCurrent, ( m_iCurrent + flCurrent ) / m_vecScreenshots.Count(), m_cFailed } );
}

CAPIJobDeleteScreenshots::CAPIJobDeleteScreenshots( CUserScreenshots &library, bool bDeleteFromServer )
	: CAPIJobScreenshotAction( library, "CAPIJobDeleteScreenshots" ), m_bDeleteFromServer( bDeleteFromServer )
{}

bool CAPIJobDeleteScreenshots::BYieldingRunAPIJob()
{
	for ( int i = 0; i < m_vecScreenshots.Count() && !m_bCancelRequested; i++ )
	{
		const ScreenshotUploadData_t &screenshot = m_vecScreenshots[i];
		EResult eResult = EYieldingDeleteFromServer( screenshot );
		if ( eResult == k_EResultOK )
			eResult = EYieldingDeleteLocally( screenshot );

		m_cSucceeded += eResult == k_EResultOK;
		const ScreenshotHandle hScreenshot = m_library.GetScreenshotHandle( screenshot.m_gameID, screenshot.GetFileName() );
		m_pUser->PostCallbackToUI( ScreenshotDeleted_t{ eResult, hScreenshot, screenshot.m_gameID } );

		// Let other jobs run, because each removal saves the whole index.
		BYieldingYieldIfTimeSliceUsed();
	}
	PostBatchResult();
	return true;
}

// Succeeds without a request in offline mode, and if the service has no copy or is to keep it.
EResult CAPIJobDeleteScreenshots::EYieldingDeleteFromServer( const ScreenshotUploadData_t &screenshot )
{
	if ( !m_bDeleteFromServer || !screenshot.BUploaded() || GTavokEngine().GetOfflineMode() )
		return k_EResultOK;

	CJobLocal< CProtoBufMsg< CMsgClientUCMDeleteScreenshot > > msgRequest( k_EMsgClientUCMDeleteScreenshot );
	CJobLocal< CProtoBufMsg< CMsgClientUCMDeleteScreenshotResponse > > msgReply;
	msgRequest->Body().set_screenshotid( screenshot.m_hUploadedScreenshot );
	if ( !BYieldingAsk( *msgRequest, *msgReply, k_EMsgClientUCMDeleteScreenshotResponse ) )
		return k_EResultFail;

	// The service may have deleted the cloud files too. Their records take up room until the next upload asks for the list.
	m_library.Storage().SetScreenshotSyncStatusKnown( false );

	// "No match" means that the screenshot has been deleted elsewhere.
	const EResult eResult = EResult( msgReply->Body().eresult() );
	return eResult == k_EResultNoMatch ? k_EResultOK : eResult;
}

// The records of the cloud cache stay as they are.
EResult CAPIJobDeleteScreenshots::EYieldingDeleteLocally( const ScreenshotUploadData_t &screenshot )
{
	if ( !BYieldingAcquireLock( &m_library.m_lockFiles ) )
		return k_EResultFail;

	for ( const CRemoteStorageFilename *pName : { &screenshot.m_strThumbname, &screenshot.m_strFilename } )
	{
		CUtlString strPath;
		if ( m_library.BResolveCloudName( pName->Get(), &strPath ) )
			BUnlinkFile( strPath );
	}
	for ( const CUtlString *pstrSource : { &screenshot.m_strExternalFilename, &screenshot.m_strExternalThumbname } )
	{
		if ( !pstrSource->IsEmpty() )
			BUnlinkFile( *pstrSource );
	}
	m_library.RemoveLocalScreenshot( screenshot.m_gameID, screenshot.GetFileName() );
	ReleaseLock( &m_library.m_lockFiles );
	return k_EResultOK;
}

namespace
{
// The screenshots were changed elsewhere, so the next evaluation of the library's cloud files must ask the service. The
// message's body is not read.
class CClientJobScreenshotsChangedOnServer final : public CClientJob
{
public:
	explicit CClientJobScreenshotsChangedOnServer( CBaseUser *pOwner )
		: CClientJob( pOwner, "CClientJobScreenshotsChangedOnServer" )
	{}

private:
	bool BYieldingRunClientJobFromMsg( IMsgNetPacket * ) override
	{
		m_pUser->GetRemoteStorage().SetScreenshotSyncStatusKnown( false );
		return true;
	}
};
}  // namespace

static CJobTypeRegistration s_screenshotsChanged( "CClientJobScreenshotsChangedOnServer", k_EMsgClientScreenshotsChanged,
	CreateJob< CClientJobScreenshotsChangedOnServer, CBaseUser > );

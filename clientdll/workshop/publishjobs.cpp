#include "clientdll/workshop/publishjobs.h"

#include "clientdll/cloud/cloudlog.h"
#include "clientdll/cloud/remotestoragesynchelpers.h"
#include "clientdll/cloud/syncaction.h"
#include "clientdll/cloud/userremotestorage.h"
#include "clientdll/user/base/noreply.h"
#include "clientdll/user/base/requestjob.h"
#include "clientdll/user/user.h"
#include "clientdll/workshop/workshopjob.h"
#include "common/jobs/jobthread.h"
#include "core1/validate.h"
#include "public/callbacks/workshop.h"
#include "tavokmessages_clientserver.pb.h"

void PublishedFileProperties_t::SetTags( const TagList_t *pTags )
{
	if ( !pTags || pTags->m_cStrings <= 0 )
		return;

	m_vecTags.RemoveAll();
	for ( const char *pchTag : std::span( pTags->m_ppchStrings, pTags->m_cStrings ) )
		m_vecTags.AddToTail( pchTag );
}

void PublishedFileProperties_t::Validate( CValidator &validator, const char *pchName )
{
	for ( CUtlString *pString : { &m_sFileName, &m_sPreviewFileName, &m_sTitle, &m_sDescription, &m_sURL } )
		pString->Validate( validator, pchName );
	ValidateOwned( m_vecTags );
}

void CRemoteStorageUpdatePublishedFileRequestInternal::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "CRemoteStorageUpdatePublishedFileRequestInternal", this, pchName );
	PublishedFileProperties_t::Validate( validator, pchName );
	ValidateOwned( m_sChangeDescription );
}

namespace
{
class CAPIBaseFileSynchronizingJob : public CAPIJob
{
protected:
	// Runs inside the interface call, so app id 0 can still be replaced by that of the calling pipe.
	CAPIBaseFileSynchronizingJob( CUser &user, const char *pchJobName, AppId_t nAppID )
		: CAPIJob( &user, pchJobName ), m_nFileAppID( nAppID ),
		  m_bCallerIsReserved( !CUserRemoteStorage::BResolveCallingApp( &m_nFileAppID ) ), m_syncHelpers( user )
	{}

	uint64 GetPauseTimeoutMicroSec( EJobPauseReason eReason ) override
	{
		return eReason == k_EJobPauseReasonNetworkMsg ? m_syncHelpers.GetReplyTimeoutMicroSec()
													  : CAPIJob::GetPauseTimeoutMicroSec( eReason );
	}

	// Returns k_EResultOK when the cloud has this content of the file, or a later one. pchCaller is for the API warning.
	EResult EYieldingShareFile( const RemoteFileCacheKey_t &key, const char *pchCaller );
	EResult EYieldingSharePreview( const RemoteFileCacheKey_t &key, const char *pchCaller );

	// Returns the reply's result, or the reason why there is no reply. The account may have changed during an upload: then the
	// request is not sent.
	template < class TReply >
	EResult EYieldingAsk( IProtoBufMsg &msgRequest, CProtoBufMsg< TReply > &msgReply, EMsg eReply )
	{
		if ( BYieldingWaitForUserLoggedOn( m_pUser, k_EConnectionPriorityMedium, k_cSecWorkshopRequestTimeout ) &&
			BSameAccount() &&
			BYieldingSendProtoBufMsgAndWaitForResponse(
				msgRequest, k_EConnectionPriorityMedium, k_cSecWorkshopRequestTimeout, &msgReply, eReply ) )
			return EResult( msgReply.Body().eresult() );

		msgReply.Body().Clear();  // it may hold the beginning of a damaged reply
		return ResultWithoutReply( *m_pUser, k_EResultNotLoggedOn );
	}

	AppId_t m_nFileAppID;
	const bool m_bCallerIsReserved;

private:
	EResult EYieldingUpload( const RemoteFileCacheKey_t &key );

	CRemoteStorageSyncHelpers m_syncHelpers;
	RemoteFileCacheData_t m_file;  // a copy of the record, which a thread compares with the file at m_sPath
	CUtlString m_sPath;
};

EResult CAPIBaseFileSynchronizingJob::EYieldingShareFile( const RemoteFileCacheKey_t &key, const char *pchCaller )
{
	CUserRemoteStorage &storage = m_pUser->GetRemoteStorage();
	if ( !storage.GetRemoteFileCacheData( key ) )
	{
		WarnGame( "%s(): File %s could not be found to share", pchCaller, key.m_sFileName.Get() );
		return k_EResultFileNotFound;
	}
	storage.GetLocalStoragePlatform();  // asserts on a platform without cloud storage

	CJobLocal< CProtoBufMsg< CMsgClientUFSGetSingleFileInfo > > msgRequest( k_EMsgClientUFSGetSingleFileInfo );
	CJobLocal< CProtoBufMsg< CMsgClientUFSGetSingleFileInfoResponse > > msgReply;
	msgRequest->Body().set_app_id( key.m_nAppID );
	msgRequest->Body().set_file_name( FormatRootedFileName( key.m_eFileRoot, key.m_sFileName.Get() ).Get() );
	const EResult eResult = EYieldingAsk( *msgRequest, *msgReply, k_EMsgClientUFSGetSingleFileInfoResponse );
	if ( eResult != k_EResultOK && eResult != k_EResultFileNotFound )
		return eResult;

	// The record may be gone after the wait.
	const RemoteFileCacheData_t *pFile = storage.GetRemoteFileCacheData( key );
	if ( !pFile )
		return k_EResultFileNotFound;

	const CMsgClientUFSGetSingleFileInfoResponse &reply = msgReply->Body();
	CloudCopy_t cloud;
	cloud.m_TimeStamp = reply.time_stamp();
	cloud.m_bDeleted = eResult == k_EResultFileNotFound || reply.is_explicit_delete();
	if ( reply.sha_file().size() == k_cubSHA1Hash )
		cloud.m_sha = CSHA( reinterpret_cast< const uint8 * >( reply.sha_file().data() ) );

	// The game may have written the file itself. As in a synchronization, the file has only changed if its content is new.
	constexpr bool k_bReadContent = true, k_bFileListReceived = false;
	m_file = *pFile;
	if ( storage.BResolvePath( key, &m_sPath ) && m_syncHelpers.BChangedOnDisk( m_file, m_sPath ) &&
		!BYieldingRunOnThread( [this, cSecServerAhead = storage.CSecServerAhead()] {
			return BValidateFile( &m_file, m_sPath, k_bReadContent, k_bFileListReceived, cSecServerAhead );
		} ) )
		return k_EResultIOFailure;

	// If another machine has changed the cloud's copy since the last synchronization, that copy stays. If the file has changed
	// here too, others would get that copy in place of this one, so the player must choose first.
	if ( GetCloudCopyState( m_file, &cloud ) == k_ECloudChanged )
	{
		const bool bConflict = GetNextAction( m_file, &cloud ).m_eSyncState == k_ERemoteFileSyncStateConflict;
		return bConflict ? k_EResultRemoteFileConflict : k_EResultOK;
	}

	if ( cloud.m_bDeleted || cloud.m_sha != m_file.m_shaFile )
		return EYieldingUpload( key );

	// The cloud has this content already, maybe from an upload whose answer was lost. The next change follows on from it.
	RemoteFileCacheData_t *pRecord = BSameAccount() ? storage.GetRemoteFileCacheData( key ) : NULL;
	if ( pRecord && pRecord->BPersisted() && pRecord->m_RemoteTimeStamp != cloud.m_TimeStamp )
	{
		pRecord->m_RemoteTimeStamp = cloud.m_TimeStamp;
		pRecord->m_shaRemote = cloud.m_sha;
		storage.WriteRemoteCacheFile( key.m_nAppID );
	}
	return k_EResultOK;
}

EResult CAPIBaseFileSynchronizingJob::EYieldingUpload( const RemoteFileCacheKey_t &key )
{
	CUserRemoteStorage &storage = m_pUser->GetRemoteStorage();
	if ( !storage.GetRemoteFileCacheData( key ) )
		return k_EResultFileNotFound;
	if ( !m_syncHelpers.BYieldingLogOn( { &key.m_nAppID, 1 } ) || !BSameAccount() )
		return k_EResultConnectionFailed;

	const EResult eResult = m_syncHelpers.EYieldingUploadFile( key );
	if ( eResult == k_EResultOK )
	{
		m_syncHelpers.UpdateCacheAfterDelete();
		storage.WriteRemoteCacheFile( key.m_nAppID );
	}
	return eResult;
}

// An empty or invalid name means that there is no preview.
EResult CAPIBaseFileSynchronizingJob::EYieldingSharePreview( const RemoteFileCacheKey_t &key, const char *pchCaller )
{
	const EResult eResult = key.m_sFileName.IsValid() ? EYieldingShareFile( key, pchCaller ) : k_EResultOK;
	if ( eResult != k_EResultOK )
		WarnGame( "Preview file %s does not exist.", key.m_sFileName.Get() );
	return eResult;
}

class CAPIJobShareFile final : public CAPIBaseFileSynchronizingJob
{
public:
	CAPIJobShareFile( CUser &user, AppId_t nAppID, ERemoteStorageFileRoot eRoot, const char *pchFile )
		: CAPIBaseFileSynchronizingJob( user, "CAPIJobShareFile", nAppID ), m_key{ m_nFileAppID, eRoot, pchFile }
	{}

private:
	bool BYieldingRunAPIJob() override
	{
		const EResult eResult = EYieldingShare();
		PostAPIResult( ShareFileResult_t{ eResult, m_msgReply.Body().hcontent() } );
		return true;
	}

	EResult EYieldingShare()
	{
		if ( BIsClientUIAppID( m_nFileAppID ) || BIsScreenshotsAppID( m_nFileAppID ) )
			return k_EResultFail;
		if ( EResult eResult = EYieldingShareFile( m_key, "FileShare" ); eResult != k_EResultOK )
			return eResult;

		m_msgRequest.Body().set_app_id( m_nFileAppID );
		m_msgRequest.Body().set_file_name( FormatRootedFileName( m_key.m_eFileRoot, m_key.m_sFileName.Get() ).Get() );
		return EYieldingAsk( m_msgRequest, m_msgReply, k_EMsgClientUFSShareFileResponse );
	}

	const RemoteFileCacheKey_t m_key;
	CProtoBufMsg< CMsgClientUFSShareFile > m_msgRequest{ k_EMsgClientUFSShareFile };
	CProtoBufMsg< CMsgClientUFSShareFileResponse > m_msgReply;  // without a reply, its handle is the invalid one
};

// What publishing and updating share: two files, and the fields that both requests have.
template < class TRequest >
class CAPIBasePublishingJob : public CAPIBaseFileSynchronizingJob
{
protected:
	CAPIBasePublishingJob( CUser &user, const char *pchJobName, EMsg eRequest, AppId_t nAppID, ERemoteStorageFileRoot eRoot,
		const PublishedFileProperties_t &properties )
		: CAPIBaseFileSynchronizingJob( user, pchJobName, nAppID ), m_keyFile{ m_nFileAppID, eRoot,
			  properties.m_sFileName.Get() },
		  m_keyPreview{ m_nFileAppID, eRoot, properties.m_sPreviewFileName.Get() }, m_msgRequest( eRequest )
	{
		// These messages name files without their root.
		TRequest &body = m_msgRequest.Body();
		body.set_app_id( m_nFileAppID );
		body.set_file_name( FormatRootedFileName( k_ERemoteStorageFileRootDefault, m_keyFile.m_sFileName.Get() ).Get() );
		body.set_preview_file_name(
			FormatRootedFileName( k_ERemoteStorageFileRootDefault, m_keyPreview.m_sFileName.Get() ).Get() );
		body.set_title( properties.m_sTitle.Get() );
		body.set_description( properties.m_sDescription.Get() );
		body.set_url( properties.m_sURL.Get() );
		body.set_visibility( properties.m_nVisibility );
		for ( const CUtlString &sTag : properties.m_vecTags )
			body.add_tags( sTag.Get() );
	}

	const RemoteFileCacheKey_t m_keyFile;
	const RemoteFileCacheKey_t m_keyPreview;
	CProtoBufMsg< TRequest > m_msgRequest;
};

class CAPIJobPublishFile final : public CAPIBasePublishingJob< CMsgClientUCMPublishFile >
{
public:
	CAPIJobPublishFile( CUser &user, AppId_t nAppID, ERemoteStorageFileRoot eRoot, const PublishFileRequest_t &request )
		: CAPIBasePublishingJob( user, "CAPIJobPublishFile", k_EMsgClientUCMPublishFile, nAppID, eRoot, request )
	{
		CMsgClientUCMPublishFile &body = m_msgRequest.Body();
		body.set_consumer_app_id( request.m_nConsumerAppID );
		body.set_file_type( request.m_unFileType );
		body.set_video_provider( request.m_unVideoProvider );
		body.set_video_account_name( request.m_sVideoAccount.Get() );
		body.set_video_identifier( request.m_sVideoIdentifier.Get() );
	}

private:
	bool BYieldingRunAPIJob() override
	{
		const EResult eResult = EYieldingPublish();
		PostAPIResult( PublishFileResult_t{ eResult, m_msgReply.Body().published_file_id() } );
		return true;
	}

	EResult EYieldingPublish()
	{
		if ( m_bCallerIsReserved )
			return k_EResultFail;
		if ( m_pUser->BIsAccountLimited() || m_pUser->BIsAccountCommunityBanned() )
			return k_EResultInsufficientPrivilege;

		// A video's file is its preview, which gets another try below.
		EResult eResult = EYieldingShareFile( m_keyFile, "PublishFile" );
		if ( eResult != k_EResultOK && m_msgRequest.Body().file_type() != PublishFileRequest_t::k_unFileTypeVideo )
		{
			WarnGame( "File %s could not be synced.", m_keyFile.m_sFileName.Get() );
			return eResult;
		}

		eResult = EYieldingSharePreview( m_keyPreview, "PublishFile" );
		return eResult == k_EResultOK ? EYieldingAsk( m_msgRequest, m_msgReply, k_EMsgClientUCMPublishFileResponse ) : eResult;
	}

	CProtoBufMsg< CMsgClientUCMPublishFileResponse > m_msgReply;  // without a reply, its id is the invalid one
};

class CAPIJobUpdatePublishedFile final : public CAPIBasePublishingJob< CMsgClientUCMUpdatePublishedFile >
{
public:
	CAPIJobUpdatePublishedFile( CUser &user, AppId_t nAppID, ERemoteStorageFileRoot eRoot,
		const CRemoteStorageUpdatePublishedFileRequestInternal &request )
		: CAPIBasePublishingJob( user, "CAPIJobUpdatePublishedFile", k_EMsgClientUCMUpdatePublishedFile, nAppID, eRoot, request )
	{
		CMsgClientUCMUpdatePublishedFile &body = m_msgRequest.Body();
		body.set_published_file_id( request.m_nPublishedFileId );
		body.set_change_description( request.m_sChangeDescription.Get() );
		body.set_update_file( request.m_bUpdateFile );
		body.set_update_preview_file( request.m_bUpdatePreviewFile );
		body.set_update_title( request.m_bUpdateTitle );
		body.set_update_description( request.m_bUpdateDescription );
		body.set_update_visibility( request.m_bUpdateVisibility );
		body.set_update_tags( request.m_bUpdateTags );
		body.set_update_url( request.m_bUpdateURL );
	}

private:
	bool BYieldingRunAPIJob() override
	{
		PostAPIResult( UpdatePublishedFileResult_t{ EYieldingUpdate(), m_msgRequest.Body().published_file_id() } );
		return true;
	}

	EResult EYieldingUpdate()
	{
		const CMsgClientUCMUpdatePublishedFile &update = m_msgRequest.Body();
		if ( update.published_file_id() == k_PublishedFileIdInvalid )
		{
			WarnGame( "Invalid Published FileId provided." );
			return k_EResultFileNotFound;
		}
		if ( m_bCallerIsReserved )
			return k_EResultFail;

		EResult eResult = EYieldingShareFile( m_keyFile, "UpdatePublishedFile" );
		if ( eResult != k_EResultOK && update.update_file() )
		{
			WarnGame( "File %s does not exist.", m_keyFile.m_sFileName.Get() );
			return eResult;
		}

		eResult = update.update_preview_file() ? EYieldingSharePreview( m_keyPreview, "UpdatePublishedFile" ) : k_EResultOK;
		return eResult == k_EResultOK ? EYieldingAsk( m_msgRequest, m_msgReply, k_EMsgClientUCMUpdatePublishedFileResponse )
									  : eResult;
	}

	CProtoBufMsg< CMsgClientUCMUpdatePublishedFileResponse > m_msgReply;
};
}  // namespace

CBaseAPIJob *NewAPIJobShareFile( CUser &user, AppId_t nAppID, ERemoteStorageFileRoot eRoot, const char *pchFile )
{
	return new CAPIJobShareFile( user, nAppID, eRoot, pchFile );
}

CBaseAPIJob *NewAPIJobPublishFile(
	CUser &user, AppId_t nAppID, ERemoteStorageFileRoot eRoot, const PublishFileRequest_t &request )
{
	return new CAPIJobPublishFile( user, nAppID, eRoot, request );
}

CBaseAPIJob *NewAPIJobUpdatePublishedFile(
	CUser &user, AppId_t nAppID, ERemoteStorageFileRoot eRoot, const CRemoteStorageUpdatePublishedFileRequestInternal &request )
{
	return new CAPIJobUpdatePublishedFile( user, nAppID, eRoot, request );
}

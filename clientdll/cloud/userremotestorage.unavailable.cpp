// The library has no workshop: no file can be shared, published or subscribed to.

#include "clientdll/cloud/userremotestorage.h"

TavokAPICall_t CUserRemoteStorage::FileShare( AppId_t, ERemoteStorageFileRoot, const char * )
{
	return k_uAPICallInvalid;
}

TavokAPICall_t CUserRemoteStorage::UGCDownload( UGCHandle_t, bool, uint32 )
{
	return k_uAPICallInvalid;
}

bool CUserRemoteStorage::GetUGCDownloadProgress( UGCHandle_t, int32 *, int32 * )
{
	return false;
}

bool CUserRemoteStorage::GetUGCDetails( UGCHandle_t, AppId_t *, const char **, int32 *, CTavokID * )
{
	return false;
}

int32 CUserRemoteStorage::UGCRead( UGCHandle_t, void *, int32, uint32 )
{
	return 0;
}

int32 CUserRemoteStorage::GetCachedUGCCount()
{
	return 0;
}

UGCHandle_t CUserRemoteStorage::GetCachedUGCHandle( int32 )
{
	return k_GIDNil;
}

TavokAPICall_t CUserRemoteStorage::PublishFile( AppId_t, ERemoteStorageFileRoot, const char *, const char *, AppId_t,
	const char *, const char *, int32, const TagList_t *, int32 )
{
	return k_uAPICallInvalid;
}

TavokAPICall_t CUserRemoteStorage::PublishVideo( AppId_t, int32, const char *, const char *, ERemoteStorageFileRoot, const char *,
	AppId_t, const char *, const char *, int32, const TagList_t * )
{
	return k_uAPICallInvalid;
}

TavokAPICall_t CUserRemoteStorage::PublishVideoFromURL(
	AppId_t, ERemoteStorageFileRoot, const char *, const char *, AppId_t, const char *, const char *, int32, const TagList_t * )
{
	return k_uAPICallInvalid;
}

uint64 CUserRemoteStorage::CreatePublishedFileUpdateRequest( AppId_t, PublishedFileId_t )
{
	return k_GIDNil;
}

bool CUserRemoteStorage::UpdatePublishedFileFile( uint64, const char * )
{
	return false;
}

bool CUserRemoteStorage::UpdatePublishedFilePreviewFile( uint64, const char * )
{
	return false;
}

bool CUserRemoteStorage::UpdatePublishedFileTitle( uint64, const char * )
{
	return false;
}

bool CUserRemoteStorage::UpdatePublishedFileDescription( uint64, const char * )
{
	return false;
}

bool CUserRemoteStorage::UpdatePublishedFileSetChangeDescription( uint64, const char * )
{
	return false;
}

bool CUserRemoteStorage::UpdatePublishedFileVisibility( uint64, int32 )
{
	return false;
}

bool CUserRemoteStorage::UpdatePublishedFileTags( uint64, const TagList_t * )
{
	return false;
}

bool CUserRemoteStorage::UpdatePublishedFileURL( uint64, const char * )
{
	return false;
}

TavokAPICall_t CUserRemoteStorage::CommitPublishedFileUpdate( AppId_t, ERemoteStorageFileRoot, uint64 )
{
	return k_uAPICallInvalid;
}

TavokAPICall_t CUserRemoteStorage::GetPublishedFileDetails( PublishedFileId_t, bool )
{
	return k_uAPICallInvalid;
}

TavokAPICall_t CUserRemoteStorage::DeletePublishedFile( PublishedFileId_t )
{
	return k_uAPICallInvalid;
}

TavokAPICall_t CUserRemoteStorage::EnumerateUserPublishedFiles( AppId_t, uint32, int32 )
{
	return k_uAPICallInvalid;
}

TavokAPICall_t CUserRemoteStorage::SubscribePublishedFile( AppId_t, PublishedFileId_t )
{
	return k_uAPICallInvalid;
}

TavokAPICall_t CUserRemoteStorage::EnumerateUserSubscribedFiles( AppId_t, uint32 )
{
	return k_uAPICallInvalid;
}

TavokAPICall_t CUserRemoteStorage::UnsubscribePublishedFile( AppId_t, PublishedFileId_t )
{
	return k_uAPICallInvalid;
}

TavokAPICall_t CUserRemoteStorage::SetUserPublishedFileAction( AppId_t, PublishedFileId_t, int32 )
{
	return k_uAPICallInvalid;
}

TavokAPICall_t CUserRemoteStorage::EnumeratePublishedFilesByUserAction( AppId_t, int32, uint32 )
{
	return k_uAPICallInvalid;
}

TavokAPICall_t CUserRemoteStorage::EnumerateUserSubscribedFilesWithUpdates( AppId_t, uint32, RTime32 )
{
	return k_uAPICallInvalid;
}

TavokAPICall_t CUserRemoteStorage::GetCREItemVoteSummary( PublishedFileId_t )
{
	return k_uAPICallInvalid;
}

TavokAPICall_t CUserRemoteStorage::UpdateUserPublishedItemVote( PublishedFileId_t, bool )
{
	return k_uAPICallInvalid;
}

TavokAPICall_t CUserRemoteStorage::GetUserPublishedItemVoteDetails( PublishedFileId_t )
{
	return k_uAPICallInvalid;
}

TavokAPICall_t CUserRemoteStorage::EnumerateUserSharedWorkshopFiles(
	AppId_t, CTavokID, uint32, const TagList_t *, const TagList_t * )
{
	return k_uAPICallInvalid;
}

TavokAPICall_t CUserRemoteStorage::EnumeratePublishedWorkshopFiles(
	AppId_t, int32, uint32, uint32, uint32, const TagList_t *, const TagList_t * )
{
	return k_uAPICallInvalid;
}

void CUserRemoteStorage::ClearPublishFileUpdateRequests( AppId_t ) {}

int32 CUserRemoteStorage::GetSubscribedFileDownloadCount()
{
	return 0;
}

bool CUserRemoteStorage::BGetSubscribedFileDownloadInfo( int32, PublishedFileId_t *, uint32 *, uint32 *, AppId_t * )
{
	return false;
}

bool CUserRemoteStorage::BGetSubscribedFileDownloadInfo( PublishedFileId_t, uint32 *, uint32 *, AppId_t * )
{
	return false;
}

void CUserRemoteStorage::PauseSubscribedFileDownloadsForApp( AppId_t ) {}

void CUserRemoteStorage::ResumeSubscribedFileDownloadsForApp( AppId_t ) {}

void CUserRemoteStorage::PauseAllSubscribedFileDownloads() {}

void CUserRemoteStorage::ResumeAllSubscribedFileDownloads() {}

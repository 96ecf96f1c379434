#pragma once

// The workshop: files that a user shares with others. A file is shared under a handle, and can be published with a title, tags
// and a preview under an id. Other users find it there, vote on it, subscribe to it and download it:
//
//	workshop.PublishFile( nAppID, k_ERemoteStorageFileRootDefault, "castle.map", ... );  ... PublishFileResult_t
//	workshop.SubscribePublishedFile( nAppID, nFileID );                                  ... SubscribePublishedFileResult_t
//	workshop.UGCDownload( hUGC, true, 0 );                                               ... DownloadUGCResult_t
//	workshop.UGCRead( hUGC, pvData, cubData, 0 );
//
// These are methods of IClientRemoteStorage, since what is shared is a cloud file (clientdll/cloud/). Each call that returns a
// handle ends with one result, a record of public/callbacks/workshop.h. With bLongResult false, the record is that of older
// interface versions. App id 0 means the app of the calling pipe.
//
// Main-loop thread only. publishjobs.h has the jobs that share and publish, ugcmanager.h the downloads and their disk cache,
// and subscribedfilemanager.h keeps what the user has subscribed to up to date.

#include "clientdll/user/base/userpart.h"
#include "clientdll/workshop/subscribedfilemanager.h"
#include "clientdll/workshop/ugcmanager.h"
#include "public/types/stringlist.h"

struct CRemoteStorageUpdatePublishedFileRequestInternal;

class CUserWorkshop final : public CUserPart
{
public:
	explicit CUserWorkshop( CUser &user );
	~CUserWorkshop();

	void Validate( CValidator &validator, const char *pchName );

	CUGCManager &GetUGCManager() { return m_UGCManager; }
	CSubscribedFileManager &GetSubscribedFileManager() { return m_SubscribedFileManager; }

	// Sharing and publishing (userworkshop.publish.cpp). A file whose content the cloud lacks is uploaded first.
	TavokAPICall_t FileShare( AppId_t nAppID, ERemoteStorageFileRoot eRoot, const char *pchFile );
	TavokAPICall_t PublishFile( AppId_t nAppID, ERemoteStorageFileRoot eRoot, const char *pchFile, const char *pchPreviewFile,
		AppId_t nConsumerAppID, const char *pchTitle, const char *pchDescription, int32 nVisibility, const TagList_t *pTags,
		int32 nFileType );
	TavokAPICall_t PublishVideo( AppId_t nAppID, int32 nProvider, const char *pchVideoAccount, const char *pchVideoIdentifier,
		ERemoteStorageFileRoot eRoot, const char *pchPreviewFile, AppId_t nConsumerAppID, const char *pchTitle,
		const char *pchDescription, int32 nVisibility, const TagList_t *pTags );

	// Returns k_uAPICallInvalid unless the URL is that of a watch page on "@HostVideo".
	TavokAPICall_t PublishVideoFromURL( AppId_t nAppID, ERemoteStorageFileRoot eRoot, const char *pchURL,
		const char *pchPreviewFile, AppId_t nConsumerAppID, const char *pchTitle, const char *pchDescription, int32 nVisibility,
		const TagList_t *pTags );

	// An update is created, filled in and committed once. Creating returns k_GIDNil for an account or app that may not
	// publish. For an unknown handle the setters return false, and committing returns 0.
	uint64 CreatePublishedFileUpdateRequest( AppId_t nAppID, PublishedFileId_t nFileID );
	bool UpdatePublishedFileFile( uint64 hUpdate, const char *pchFile );
	bool UpdatePublishedFilePreviewFile( uint64 hUpdate, const char *pchPreviewFile );
	bool UpdatePublishedFileTitle( uint64 hUpdate, const char *pchTitle );
	bool UpdatePublishedFileDescription( uint64 hUpdate, const char *pchDescription );
	bool UpdatePublishedFileSetChangeDescription( uint64 hUpdate, const char *pchChange );
	bool UpdatePublishedFileVisibility( uint64 hUpdate, int32 nVisibility );
	bool UpdatePublishedFileTags( uint64 hUpdate, const TagList_t *pTags );
	bool UpdatePublishedFileURL( uint64 hUpdate, const char *pchURL );
	TavokAPICall_t CommitPublishedFileUpdate( AppId_t nAppID, ERemoteStorageFileRoot eRoot, uint64 hUpdate );
	void ClearPublishFileUpdateRequests( AppId_t nAppID );  // 0: of all apps

	// Queries and actions (userworkshop.queries.cpp).
	TavokAPICall_t GetPublishedFileDetails( PublishedFileId_t nFileID, bool bLongResult );
	TavokAPICall_t DeletePublishedFile( PublishedFileId_t nFileID );
	TavokAPICall_t EnumerateUserPublishedFiles( AppId_t nAppID, uint32 iStart, int32 nSortOrder );
	TavokAPICall_t SubscribePublishedFile( AppId_t nAppID, PublishedFileId_t nFileID );
	TavokAPICall_t UnsubscribePublishedFile( AppId_t nAppID, PublishedFileId_t nFileID );
	TavokAPICall_t EnumerateUserSubscribedFiles( AppId_t nAppID, uint32 iStart );
	TavokAPICall_t EnumerateUserSubscribedFilesWithUpdates( AppId_t nAppID, uint32 iStart, RTime32 rtimeSince );
	TavokAPICall_t SetUserPublishedFileAction( AppId_t nAppID, PublishedFileId_t nFileID, int32 nAction );
	TavokAPICall_t EnumeratePublishedFilesByUserAction( AppId_t nAppID, int32 nAction, uint32 iStart );
	TavokAPICall_t EnumerateUserSharedWorkshopFiles(
		AppId_t nAppID, CTavokID idCreator, uint32 iStart, const TagList_t *pRequiredTags, const TagList_t *pExcludedTags );
	TavokAPICall_t EnumeratePublishedWorkshopFiles( AppId_t nAppID, int32 nQueryType, uint32 iStart, uint32 cFiles, uint32 cDays,
		const TagList_t *pTags, const TagList_t *pUserTags );
	TavokAPICall_t GetCREItemVoteSummary( PublishedFileId_t nFileID );
	TavokAPICall_t UpdateUserPublishedItemVote( PublishedFileId_t nFileID, bool bVoteUp );
	TavokAPICall_t GetUserPublishedItemVoteDetails( PublishedFileId_t nFileID );

	// Downloads (userworkshop.ugc.cpp).

	// A download waits while one with a smaller priority number exists. If a process requests a file again while its download
	// is under way, this changes the priority and returns the same TavokAPICall_t.
	TavokAPICall_t UGCDownload( UGCHandle_t hUGC, bool bLongResult, uint32 unPriority );
	bool GetUGCDownloadProgress( UGCHandle_t hUGC, int32 *pcubDownloaded, int32 *pcubExpected );

	// The files that have been downloaded for reading. A read that reaches a file's end releases the file, and its name.
	bool GetUGCDetails( UGCHandle_t hUGC, AppId_t *pnAppID, const char **ppchName, int32 *pcubFile, CTavokID *pidCreator );
	int32 UGCRead( UGCHandle_t hUGC, void *pvData, int32 cubData, uint32 unOffset );
	int32 GetCachedUGCCount() { return m_mapDownloadedUGC.Count(); }
	UGCHandle_t GetCachedUGCHandle( int32 iFile );
	void AddDownloadedUGC( std::unique_ptr< DownloadedUGC_t > pUGC );  // replaces an earlier one of that handle

private:
	friend class CAPIJobDownloadUGC;
	using UpdateRequest_t = CRemoteStorageUpdatePublishedFileRequestInternal;

	using UGCRequest_t = std::pair< UGCHandle_t, HTavokPipe >;  // a call's result reaches only the pipe that has made it
	struct DownloadJobInProgress_t
	{
		TavokAPICall_t m_hCall;
		uint32 m_unPriority;
	};

	void OnAccountChanged( CTavokID tavokIDFormer ) override;
	template < class TChange >
	bool BChangeUpdateRequest( uint64 hUpdate, TChange fnChange );
	bool BIsNextUGCDownloadInQueue( const UGCRequest_t &request ) const;

	CUser &m_user;
	CUGCManager m_UGCManager{ m_user };
	CSubscribedFileManager m_SubscribedFileManager{ m_user };
	CUtlMap< UGCRequest_t, DownloadJobInProgress_t > m_mapUGCDownloadJobsInProgress;  // an entry lives as long as its job
	CUtlMap< UGCHandle_t, std::unique_ptr< DownloadedUGC_t > > m_mapDownloadedUGC;
	CUtlMap< uint64, std::unique_ptr< UpdateRequest_t > > m_mapPublishedFileUpdateRequests;
};

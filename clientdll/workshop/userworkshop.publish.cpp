// Sharing and publishing files, and the update requests that a game fills in before it commits them.

#include "clientdll/workshop/userworkshop.h"

#include "clientdll/cloud/userremotestorage.h"
#include "clientdll/user/user.h"
#include "clientdll/workshop/publishjobs.h"
#include "common/ids/gid.h"
#include "common/settings/deployment.h"

// The one provider whose videos have a page that the client can name.
static constexpr uint32 k_unVideoProviderWithWatchPage = 1;
// PublishVideoFromURL refuses an identifier longer than this; PublishVideo itself applies no
// limit.
static constexpr size_t k_cchMaxVideoIdentifier = 14;

// PublishVideoFromURL also calls this with an empty identifier and uses the result as the prefix
// to match, so building an address and taking one apart follow the same pattern.
static CUtlString GetWatchPageURL( const char *pchVideoIdentifier )
{
	return CUtlStringBuilder( "http://%s/watch?v=%s", g_HostVideo.GetString(), pchVideoIdentifier ).Get();
}

// Fills the fields that files and videos have in common. The file name, the file type and the
// video fields are left to the callers, which set them before they make the job.
static void Describe( PublishFileRequest_t *pRequest, const char *pchPreviewFile, AppId_t nConsumerAppID, const char *pchTitle,
	const char *pchDescription, int32 nVisibility, const TagList_t *pTags )
{
	pRequest->m_sPreviewFileName = pchPreviewFile;
	pRequest->m_nConsumerAppID = nConsumerAppID;
	pRequest->m_sTitle = pchTitle;
	pRequest->m_sDescription = pchDescription;
	pRequest->m_nVisibility = nVisibility;
	pRequest->SetTags( pTags );
}

TavokAPICall_t CUserWorkshop::FileShare( AppId_t nAppID, ERemoteStorageFileRoot eRoot, const char *pchFile )
{
	return m_user.StartAPIJob( NewAPIJobShareFile( m_user, nAppID, eRoot, pchFile ) );
}

TavokAPICall_t CUserWorkshop::PublishFile( AppId_t nAppID, ERemoteStorageFileRoot eRoot, const char *pchFile,
	const char *pchPreviewFile, AppId_t nConsumerAppID, const char *pchTitle, const char *pchDescription, int32 nVisibility,
	const TagList_t *pTags, int32 nFileType )
{
	// The request lives until this method returns, so a job that runs later cannot rely on a
	// reference to it.
	PublishFileRequest_t request;
	Describe( &request, pchPreviewFile, nConsumerAppID, pchTitle, pchDescription, nVisibility, pTags );
	request.m_sFileName = pchFile;
	request.m_unFileType = nFileType;
	return m_user.StartAPIJob( NewAPIJobPublishFile( m_user, nAppID, eRoot, request ) );
}

TavokAPICall_t CUserWorkshop::PublishVideo( AppId_t nAppID, int32 nProvider, const char *pchVideoAccount,
	const char *pchVideoIdentifier, ERemoteStorageFileRoot eRoot, const char *pchPreviewFile, AppId_t nConsumerAppID,
	const char *pchTitle, const char *pchDescription, int32 nVisibility, const TagList_t *pTags )
{
	PublishFileRequest_t request;
	Describe( &request, pchPreviewFile, nConsumerAppID, pchTitle, pchDescription, nVisibility, pTags );
	// A video comes with no content file, so the preview file's name goes into both m_sFileName
	// and m_sPreviewFileName.
	request.m_sFileName = pchPreviewFile;
	request.m_unFileType = PublishFileRequest_t::k_unFileTypeVideo;
	request.m_unVideoProvider = nProvider;
	request.m_sVideoAccount = pchVideoAccount;
	request.m_sVideoIdentifier = pchVideoIdentifier;
	// For another provider, or without an identifier, no page address can be formed and m_sURL
	// keeps its initial value.
	if ( request.m_unVideoProvider == k_unVideoProviderWithWatchPage && !request.m_sVideoIdentifier.IsEmpty() )
		request.m_sURL = GetWatchPageURL( pchVideoIdentifier );
	return m_user.StartAPIJob( NewAPIJobPublishFile( m_user, nAppID, eRoot, request ) );
}

// Splits a watch page address into the provider and identifier that PublishVideo takes. The
// address must begin exactly with the prefix, so another scheme or another parameter ahead of the
// identifier gives k_uAPICallInvalid and starts no job.
TavokAPICall_t CUserWorkshop::PublishVideoFromURL( AppId_t nAppID, ERemoteStorageFileRoot eRoot, const char *pchURL,
	const char *pchPreviewFile, AppId_t nConsumerAppID, const char *pchTitle, const char *pchDescription, int32 nVisibility,
	const TagList_t *pTags )
{
	const CUtlString sPrefix = GetWatchPageURL( "" );
	// The null test comes first because a std::string_view must not be built from a null pointer.
	if ( !pchURL || !std::string_view( pchURL ).starts_with( sPrefix.Get() ) )
		return k_uAPICallInvalid;

	const char *pchIdentifier = pchURL + sPrefix.Length();
	// The identifier ends at the first character outside this set and the rest is dropped:
	// "abc_1&t=5" after the prefix gives 5 characters, "abc_1". A run of 0, or of 15 or more, is
	// refused and not shortened.
	const size_t cchIdentifier = strspn( pchIdentifier, "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789_-" );
	if ( cchIdentifier == 0 || cchIdentifier > k_cchMaxVideoIdentifier )
		return k_uAPICallInvalid;

	// The identifier is not terminated inside pchURL, so its length has to go along with the
	// pointer.
	return PublishVideo( nAppID, k_unVideoProviderWithWatchPage, "", CUtlString( pchIdentifier, cchIdentifier ), eRoot,
		pchPreviewFile, nConsumerAppID, pchTitle, pchDescription, nVisibility, pTags );
}

uint64 CUserWorkshop::CreatePublishedFileUpdateRequest( AppId_t nAppID, PublishedFileId_t nFileID )
{
	// The app is resolved through a pointer to nAppID, so this must run before nAppID is stored in
	// the request. On a refusal no entry is made and the caller gets k_GIDNil.
	if ( !CUserRemoteStorage::BResolveCallingApp( &nAppID ) || m_user.BIsAccountLimited() || m_user.BIsAccountCommunityBanned() )
		return k_GIDNil;

	auto pRequest = std::make_unique< UpdateRequest_t >();
	pRequest->m_nPublishedFileId = nFileID;
	pRequest->m_nAppID = nAppID;
	const uint64 hUpdate = GenerateGID();
	m_mapPublishedFileUpdateRequests.Insert( hUpdate, std::move( pRequest ) );
	return hUpdate;
}

// Runs fnChange on the open request, or returns false if the handle is unknown or already
// committed. The change runs before this returns, which is why the setters below can capture the
// game's string and tag pointers without copying what they point to.
template < class TChange >
bool CUserWorkshop::BChangeUpdateRequest( uint64 hUpdate, TChange fnChange )
{
	const auto *ppRequest = m_mapPublishedFileUpdateRequests.FindElement( hUpdate );
	if ( ppRequest )
		fnChange( **ppRequest );
	return ppRequest != NULL;
}

bool CUserWorkshop::UpdatePublishedFileFile( uint64 hUpdate, const char *pchFile )
{
	return BChangeUpdateRequest( hUpdate, [=]( UpdateRequest_t &request ) {
		request.m_sFileName = pchFile;
		// The flag marks the field as changed, apart from its value, so a new value that is empty
		// or zero can be told from one that was not set. Calling a setter again replaces the
		// earlier value.
		request.m_bUpdateFile = true;
	} );
}

bool CUserWorkshop::UpdatePublishedFilePreviewFile( uint64 hUpdate, const char *pchPreviewFile )
{
	return BChangeUpdateRequest( hUpdate, [=]( UpdateRequest_t &request ) {
		request.m_sPreviewFileName = pchPreviewFile;
		request.m_bUpdatePreviewFile = true;
	} );
}

bool CUserWorkshop::UpdatePublishedFileTitle( uint64 hUpdate, const char *pchTitle )
{
	return BChangeUpdateRequest( hUpdate, [=]( UpdateRequest_t &request ) {
		request.m_sTitle = pchTitle;
		request.m_bUpdateTitle = true;
	} );
}

bool CUserWorkshop::UpdatePublishedFileDescription( uint64 hUpdate, const char *pchDescription )
{
	return BChangeUpdateRequest( hUpdate, [=]( UpdateRequest_t &request ) {
		request.m_sDescription = pchDescription;
		request.m_bUpdateDescription = true;
	} );
}

bool CUserWorkshop::UpdatePublishedFileSetChangeDescription( uint64 hUpdate, const char *pchChange )
{
	// Unlike the other setters, this one stores the text without raising a flag.
	return BChangeUpdateRequest( hUpdate, [=]( UpdateRequest_t &request ) { request.m_sChangeDescription = pchChange; } );
}

bool CUserWorkshop::UpdatePublishedFileVisibility( uint64 hUpdate, int32 nVisibility )
{
	return BChangeUpdateRequest( hUpdate, [=]( UpdateRequest_t &request ) {
		request.m_nVisibility = nVisibility;
		request.m_bUpdateVisibility = true;
	} );
}

bool CUserWorkshop::UpdatePublishedFileTags( uint64 hUpdate, const TagList_t *pTags )
{
	return BChangeUpdateRequest( hUpdate, [=]( UpdateRequest_t &request ) {
		request.SetTags( pTags );
		request.m_bUpdateTags = true;
	} );
}

bool CUserWorkshop::UpdatePublishedFileURL( uint64 hUpdate, const char *pchURL )
{
	return BChangeUpdateRequest( hUpdate, [=]( UpdateRequest_t &request ) {
		request.m_sURL = pchURL;
		request.m_bUpdateURL = true;
	} );
}

// Ends the life of the handle: once a job has been made from the request, a second commit or a
// later setter no longer finds it. An unknown handle returns 0 and starts nothing.
TavokAPICall_t CUserWorkshop::CommitPublishedFileUpdate( AppId_t nAppID, ERemoteStorageFileRoot eRoot, uint64 hUpdate )
{
	const auto *ppRequest = m_mapPublishedFileUpdateRequests.FindElement( hUpdate );
	if ( !ppRequest )
		return 0;

	CBaseAPIJob *pJob = NewAPIJobUpdatePublishedFile( m_user, nAppID, eRoot, **ppRequest );
	// Removing the entry destroys the request, so this has to follow the making of the job, and
	// the job must not refer to the request afterwards.
	m_mapPublishedFileUpdateRequests.Remove( hUpdate );
	return m_user.StartAPIJob( pJob );
}

void CUserWorkshop::ClearPublishFileUpdateRequests( AppId_t nAppID )
{
	for ( int i : m_mapPublishedFileUpdateRequests.Slots() )
	{
		// k_uAppIdInvalid drops the open requests of every app. Otherwise the comparison is with
		// the app id that was resolved when the request was created.
		if ( nAppID == k_uAppIdInvalid || m_mapPublishedFileUpdateRequests.Element( i )->m_nAppID == nAppID )
			m_mapPublishedFileUpdateRequests.RemoveAt( i );
	}
}

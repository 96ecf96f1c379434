// The calls about published files that need one request, one reply and no local file. None of them changes local state:
// a new subscription arrives as a notice from the service (publishedfilenotices.cpp).

#include "clientdll/workshop/userworkshop.h"

#include "clientdll/engine/tavokengine.h"
#include "clientdll/user/base/noreply.h"
#include "clientdll/user/base/requestjob.h"
#include "clientdll/user/user.h"
#include "clientdll/workshop/workshopjob.h"
#include "public/callbacks/workshop.h"
#include "tavokmessages_clientserver.pb.h"

namespace
{
// Names the job and pairs the message to send with the one expected back; StartQuery adds the
// priority and the timeout, which are the same for each query.
struct Query_t
{
	const char *m_pchJobName;
	EMsg m_eRequest;
	EMsg m_eReply;
};

// Starts a job that sends the request and posts `result` with the reply's result code. If that is k_EResultOK, fnFill
// first completes the record from the reply.
template < class TReply, class TRequest, class TResult >
TavokAPICall_t StartQuery( CUser &user, const Query_t &query, const TRequest &request, TResult result,
	std::type_identity_t< std::function< void( const TReply &reply, TResult &result ) > > fnFill = {} )
{
	// The lambda owns a copy of the result, so ids that the caller put in beforehand are still
	// there when the request fails. It is mutable because that copy is completed in place.
	auto Finish = [&user, result, fnFill]( CBaseAPIJob &job, CProtoBufMsg< TReply > *pReply ) mutable {
		// Without a reply there is no code from the service, so ResultWithoutReply supplies one
		// from the state of the user.
		result.m_eResult = pReply ? EResult( pReply->Body().eresult() ) : ResultWithoutReply( user, k_EResultNotLoggedOn );
		// fnFill runs after the result code is set and before the record is posted, so it can
		// still turn k_EResultOK into an error, as FindEntry does. Queries that expect nothing but
		// a result code leave fnFill empty, hence the test.
		if ( pReply && result.m_eResult == k_EResultOK && fnFill )
			fnFill( pReply->Body(), result );
		job.PostAPIResult( result );
	};
	auto *pJob = new CRequestJob< TRequest, TReply >( &user,
		{ query.m_pchJobName, query.m_eRequest, query.m_eReply, k_EConnectionPriorityMedium, k_cSecWorkshopRequestTimeout },
		Finish );
	// The request is copied into the job before the start, so the caller's local message may go
	// away.
	pJob->Request().Body() = request;
	return user.StartAPIJob( pJob );
}

// Completes a call with k_EResultFail, without asking the service.
template < class TResult >
class CAPIJobRefusal final : public CAPIJob
{
public:
	using CAPIJob::CAPIJob;

private:
	bool BYieldingRunAPIJob() override
	{
		// The braces set the first member, so the result code has to stay the first field of
		// TResult; the remaining fields get their defaults.
		PostAPIResult( TResult{ k_EResultFail } );
		return true;
	}
};

// Makes a request for the given app or, for k_uAppIdInvalid, for the app of the calling pipe. The
// pipe is looked up here, while the game's call is still in progress, and not later in the job.
template < class TRequest >
TRequest RequestForApp( AppId_t nAppID )
{
	TRequest request;
	request.set_app_id( nAppID != k_uAppIdInvalid ? nAppID : GTavokEngine().GetAppIDForCurrentPipe() );
	return request;
}

// A null list adds nothing. A null string inside the list becomes an empty tag, because a
// std::string cannot be made from a null pointer.
void AddTags( const TagList_t *pTags, google::protobuf::RepeatedPtrField< std::string > *pField )
{
	for ( int i = 0; pTags && i < pTags->m_cStrings; i++ )
		pField->Add( pTags->m_ppchStrings[i] ? pTags->m_ppchStrings[i] : "" );
}

// Copies the counts, and the ids of as many entries as the record holds.
template < class TEntries, class TResult >
void FillIDs( const TEntries &entries, uint32 cTotal, TResult &result )
{
	// The limit protects the fixed arrays of the record from a longer reply. The total is passed
	// on unchanged and may be larger: a reply with 3 entries and a total of 120 gives 3 and 120 if
	// the record has room for 3, and the game can ask again from a later start index.
	result.m_cResults = std::min( entries.size(), k_cPublishedFilesPerResult );
	result.m_cTotalResults = cTotal;
	for ( int i = 0; i < result.m_cResults; i++ )
		result.m_rgPublishedFileId[i] = entries[i].published_file_id();
}

// Works for each reply type that has published_files and total_results. Fillers that add a value
// per file call it first, because it sets the m_cResults that bounds their own loops.
constexpr auto FillPublishedFiles = []( const auto &reply, auto &result ) {
	FillIDs( reply.published_files(), reply.total_results(), result );
};

constexpr auto FillSubscribedFiles = []( const auto &reply, EnumerateUserSubscribedFilesResult_t &result ) {
	FillIDs( reply.subscribed_files(), reply.total_results(), result );
	// The times go to the same indexes as the ids. The bound is m_cResults and not the size of the
	// reply, which may exceed the arrays.
	for ( int i = 0; i < result.m_cResults; i++ )
		result.m_rgrtimeSubscribed[i] = reply.subscribed_files( i ).rtime32_subscribed();
};

// Returns the last entry about the file and notes its id in the record; or returns NULL and makes the result "not found".
template < class TEntries, class TResult >
const typename TEntries::value_type *FindEntry( const TEntries &entries, PublishedFileId_t nFileID, TResult &result )
{
	// The test takes the index down before the body uses it: 3 entries are visited as 2, 1, 0, and
	// an empty list not at all. For ids 7, 9, 7 and file 7 the entry at index 2 is returned.
	for ( int i = entries.size(); i-- > 0; )
	{
		if ( entries[i].published_file_id() == nFileID )
		{
			result.m_nPublishedFileId = nFileID;
			return &entries[i];
		}
	}
	// StartQuery posts the record after the filler returns, so the game receives this code
	// although the service answered with k_EResultOK.
	result.m_eResult = k_EResultFileNotFound;
	return NULL;
}

// The size is deduced from the array, so a plain pointer does not compile here. Text that is too
// long for the field is cut.
template < size_t k_cchField >
void CopyText( char ( &rgchField )[k_cchField], const std::string &strText )
{
	Q_strncpy( rgchField, strText.c_str(), k_cchField );
}

// Joins as many tags as fit with commas, and returns whether that was all of them. A tag that is left out leaves its comma.
template < size_t k_cchField >
bool BJoinTags( char ( &rgchField )[k_cchField], const CMsgClientUCMGetPublishedFileDetailsResponse &reply )
{
	// With a field of 10 and the tags "ab", "cde" and "fghijk", the text grows to "ab," and then
	// "ab,cde,", which is 7 characters. The third tag would make 13, so the loop ends with cJoined
	// at 2 of 3 and the method returns false.
	std::string strJoined;
	int cJoined = 0;
	while ( cJoined < reply.tag_size() && strJoined.size() + reply.tag( cJoined ).size() <= k_cchField )
	{
		strJoined += reply.tag( cJoined++ );
		// No comma follows the last tag, nor a text that already fills the field up to its
		// terminator: in a field of 10, that is 9 characters.
		if ( cJoined == reply.tag_size() || strJoined.size() == k_cchField - 1 )
			break;
		// An empty tag at the front gets no comma, so "" and "ab" give "ab"; further on it does,
		// so "ab", "" and "cd" give "ab,,cd".
		if ( !strJoined.empty() )
			strJoined += ',';
	}
	CopyText( rgchField, strJoined );
	return cJoined == reply.tag_size();
}

// Fills either form of the details record. The fields set before the constexpr test must exist in
// both forms under the same names.
template < class TResult >
void FillDetails( const CMsgClientUCMGetPublishedFileDetailsResponse &reply, TResult &result )
{
	result.m_nPublishedFileId = reply.published_file_id();
	result.m_nCreatorAppID = reply.creator_app_id();
	result.m_nConsumerAppID = reply.consumer_app_id();
	CopyText( result.m_rgchTitle, reply.title() );
	CopyText( result.m_rgchDescription, reply.description() );
	result.m_hFile = reply.file_hcontent();
	result.m_hPreviewFile = reply.preview_hcontent();
	result.m_idCreator = CTavokID( uint64( reply.creator_tavok_id() ) );
	result.m_rtimeCreated = reply.rtime32_created();
	result.m_rtimeUpdated = reply.rtime32_updated();
	result.m_nVisibility = reply.visibility();
	result.m_bBanned = reply.banned();
	CopyText( result.m_rgchFileName, reply.filename() );
	result.m_cubFile = reply.file_size();
	result.m_cubPreviewFile = reply.preview_file_size();

	// The old form has no use for this value, which is why it may stay unused, but the call is
	// still needed to fill m_rgchTags.
	[[maybe_unused]] const bool bAllTags = BJoinTags( result.m_rgchTags, reply );
	// A compile-time test, so the old form need not have these three fields.
	if constexpr ( std::is_same_v< TResult, GetPublishedFileDetailsResult_t > )
	{
		result.m_bTagsTruncated = !bAllTags;
		CopyText( result.m_rgchURL, reply.url() );
		result.m_unFileType = reply.file_type();
	}
}

template < class TResult >
TavokAPICall_t StartDetailsQuery( CUser &user, PublishedFileId_t nFileID )
{
	CMsgClientUCMGetPublishedFileDetails request;
	request.set_published_file_id( nFileID );
	// The file id is put into the record up front, so that a failed call still names its file; on
	// success FillDetails overwrites it with the id from the reply.
	return StartQuery< CMsgClientUCMGetPublishedFileDetailsResponse >( user,
		{ "CAPIJobGetPublishedFileDetails", k_EMsgClientUCMGetPublishedFileDetails,
			k_EMsgClientUCMGetPublishedFileDetailsResponse },
		request, TResult{ .m_nPublishedFileId = nFileID }, FillDetails< TResult > );
}
}  // namespace

// Both forms send the same request. The flag decides which record is posted, so it must match the
// one that the caller expects.
TavokAPICall_t CUserWorkshop::GetPublishedFileDetails( PublishedFileId_t nFileID, bool bLongResult )
{
	return bLongResult ? StartDetailsQuery< GetPublishedFileDetailsResult_t >( m_user, nFileID )
					   : StartDetailsQuery< GetPublishedFileDetailsResultOld_t >( m_user, nFileID );
}

TavokAPICall_t CUserWorkshop::DeletePublishedFile( PublishedFileId_t nFileID )
{
	CMsgClientUCMDeletePublishedFile request;
	request.set_published_file_id( nFileID );
	// There is no filler, so the record carries the id given here and the result code from the
	// reply.
	return StartQuery< CMsgClientUCMDeletePublishedFileResponse >( m_user,
		{ "CAPIJobDeletePublishedFile", k_EMsgClientUCMDeletePublishedFile, k_EMsgClientUCMDeletePublishedFileResponse }, request,
		DeletePublishedFileResult_t{ .m_nPublishedFileId = nFileID } );
}

TavokAPICall_t CUserWorkshop::EnumerateUserPublishedFiles( AppId_t nAppID, uint32 iStart, int32 nSortOrder )
{
	// The request type decides the message body, while the start index and sort order go to the
	// service unchecked.
	auto request = RequestForApp< CMsgClientUCMEnumerateUserPublishedFiles >( nAppID );
	request.set_start_index( iStart );
	request.set_sort_order( nSortOrder );
	return StartQuery< CMsgClientUCMEnumerateUserPublishedFilesResponse >( m_user,
		{ "CAPIJobEnumerateUserPublishedFiles", k_EMsgClientUCMEnumerateUserPublishedFiles,
			k_EMsgClientUCMEnumerateUserPublishedFilesResponse },
		request, EnumerateUserPublishedFilesResult_t(), FillPublishedFiles );
}

TavokAPICall_t CUserWorkshop::SubscribePublishedFile( AppId_t nAppID, PublishedFileId_t nFileID )
{
	auto request = RequestForApp< CMsgClientUCMSubscribePublishedFile >( nAppID );
	request.set_published_file_id( nFileID );
	// The record is not given the file id here; the returned call handle is what ties the result
	// to the file.
	return StartQuery< CMsgClientUCMSubscribePublishedFileResponse >( m_user,
		{ "CAPIJobSubscribePublishedFile", k_EMsgClientUCMSubscribePublishedFile, k_EMsgClientUCMSubscribePublishedFileResponse },
		request, SubscribePublishedFileResult_t() );
}

TavokAPICall_t CUserWorkshop::UnsubscribePublishedFile( AppId_t nAppID, PublishedFileId_t nFileID )
{
	auto request = RequestForApp< CMsgClientUCMUnsubscribePublishedFile >( nAppID );
	request.set_published_file_id( nFileID );
	return StartQuery< CMsgClientUCMUnsubscribePublishedFileResponse >( m_user,
		{ "CAPIJobUnsubscribePublishedFile", k_EMsgClientUCMUnsubscribePublishedFile,
			k_EMsgClientUCMUnsubscribePublishedFileResponse },
		request, UnsubscribePublishedFileResult_t() );
}

TavokAPICall_t CUserWorkshop::EnumerateUserSubscribedFiles( AppId_t nAppID, uint32 iStart )
{
	auto request = RequestForApp< CMsgClientUCMEnumerateUserSubscribedFiles >( nAppID );
	request.set_start_index( iStart );
	return StartQuery< CMsgClientUCMEnumerateUserSubscribedFilesResponse >( m_user,
		{ "CAPIJobEnumerateUserSubscribedFiles", k_EMsgClientUCMEnumerateUserSubscribedFiles,
			k_EMsgClientUCMEnumerateUserSubscribedFilesResponse },
		request, EnumerateUserSubscribedFilesResult_t(), FillSubscribedFiles );
}

// Shares the record and the filler with EnumerateUserSubscribedFiles; what differs is the message
// and the start time, which the service receives as given.
TavokAPICall_t CUserWorkshop::EnumerateUserSubscribedFilesWithUpdates( AppId_t nAppID, uint32 iStart, RTime32 rtimeSince )
{
	auto request = RequestForApp< CMsgClientUCMEnumerateUserSubscribedFilesWithUpdates >( nAppID );
	request.set_start_index( iStart );
	request.set_start_time( rtimeSince );
	return StartQuery< CMsgClientUCMEnumerateUserSubscribedFilesWithUpdatesResponse >( m_user,
		{ "CAPIJobEnumerateUserSubscribedFilesWithUpdates", k_EMsgClientUCMEnumerateUserSubscribedFilesWithUpdates,
			k_EMsgClientUCMEnumerateUserSubscribedFilesWithUpdatesResponse },
		request, EnumerateUserSubscribedFilesResult_t(), FillSubscribedFiles );
}

TavokAPICall_t CUserWorkshop::SetUserPublishedFileAction( AppId_t nAppID, PublishedFileId_t nFileID, int32 nAction )
{
	auto request = RequestForApp< CMsgClientUCMSetUserPublishedFileAction >( nAppID );
	request.set_published_file_id( nFileID );
	request.set_action( nAction );
	// File and action are both set up front, because the reply is used for nothing but its result
	// code.
	return StartQuery< CMsgClientUCMSetUserPublishedFileActionResponse >( m_user,
		{ "CAPIJobSetUserPublishedFileAction", k_EMsgClientUCMSetUserPublishedFileAction,
			k_EMsgClientUCMSetUserPublishedFileActionResponse },
		request, SetUserPublishedFileActionResult_t{ .m_nPublishedFileId = nFileID, .m_nAction = nAction } );
}

TavokAPICall_t CUserWorkshop::EnumeratePublishedFilesByUserAction( AppId_t nAppID, int32 nAction, uint32 iStart )
{
	auto request = RequestForApp< CMsgClientUCMEnumeratePublishedFilesByUserAction >( nAppID );
	request.set_start_index( iStart );
	request.set_action( nAction );
	auto Fill = []( const auto &reply, auto &result ) {
		// This must come first: it sets m_cResults, without which the loop would have no valid
		// bound for the action times.
		FillPublishedFiles( reply, result );
		for ( int i = 0; i < result.m_cResults; i++ )
			result.m_rgrtimeOfAction[i] = reply.published_files( i ).rtime_time_stamp();
	};
	return StartQuery< CMsgClientUCMEnumeratePublishedFilesByUserActionResponse >( m_user,
		{ "CAPIJobEnumeratePublishedFilesByUserAction", k_EMsgClientUCMEnumeratePublishedFilesByUserAction,
			k_EMsgClientUCMEnumeratePublishedFilesByUserActionResponse },
		request, EnumeratePublishedFilesByUserActionResult_t(), Fill );
}

TavokAPICall_t CUserWorkshop::EnumerateUserSharedWorkshopFiles(
	AppId_t nAppID, CTavokID idCreator, uint32 iStart, const TagList_t *pRequiredTags, const TagList_t *pExcludedTags )
{
	auto request = RequestForApp< CMsgClientUCMGetPublishedFilesForUser >( nAppID );
	request.set_creator_tavok_id( idCreator.ToUint64() );
	request.set_start_index( iStart );
	// Either list may be null, which leaves that filter empty in the request.
	AddTags( pRequiredTags, request.mutable_required_tags() );
	AddTags( pExcludedTags, request.mutable_excluded_tags() );
	return StartQuery< CMsgClientUCMGetPublishedFilesForUserResponse >( m_user,
		{ "CAPIJobEnumerateUserSharedWorkshopFiles", k_EMsgClientUCMGetPublishedFilesForUser,
			k_EMsgClientUCMGetPublishedFilesForUserResponse },
		request, EnumerateUserSharedWorkshopFilesResult_t(), FillPublishedFiles );
}

TavokAPICall_t CUserWorkshop::EnumeratePublishedWorkshopFiles( AppId_t nAppID, int32 nQueryType, uint32 iStart, uint32 cFiles,
	uint32 cDays, const TagList_t *pTags, const TagList_t *pUserTags )
{
	// More files than the record can hold are refused here, before anything is sent. The game
	// still gets a call handle and learns of the failure through the usual result, so it needs no
	// separate path for it. A count of 0 is passed on.
	if ( cFiles > k_cPublishedFilesPerResult )
		return m_user.StartAPIJob( new CAPIJobRefusal< EnumeratePublishedWorkshopFilesResult_t >( &m_user ) );

	auto request = RequestForApp< CMsgCREEnumeratePublishedFiles >( nAppID );
	request.set_query_type( nQueryType );
	request.set_start_index( iStart );
	request.set_count( cFiles );
	request.set_days( cDays );
	AddTags( pTags, request.mutable_tags() );
	AddTags( pUserTags, request.mutable_user_tags() );
	auto Fill = []( const auto &reply, auto &result ) {
		FillPublishedFiles( reply, result );
		// Scores are matched to ids by index, so both loops have to read the reply in the same
		// order.
		for ( int i = 0; i < result.m_cResults; i++ )
			result.m_rgflScore[i] = reply.published_files( i ).score();
	};
	return StartQuery< CMsgCREEnumeratePublishedFilesResponse >( m_user,
		{ "CAPIJobEnumeratePublishedWorkshopFiles", k_EMsgCREEnumeratePublishedFiles, k_EMsgCREEnumeratePublishedFilesResponse },
		request, EnumeratePublishedWorkshopFilesResult_t(), Fill );
}

TavokAPICall_t CUserWorkshop::GetCREItemVoteSummary( PublishedFileId_t nFileID )
{
	CMsgCREItemVoteSummary request;
	// The message takes a list of files, and this call asks about one. The reply is a list too, so
	// the filler searches it for the file and does not rely on its position.
	request.add_published_file_ids()->set_published_file_id( nFileID );
	auto Fill = [nFileID]( const auto &reply, auto &result ) {
		// If the file is missing from the reply, the counts keep their initial values and the
		// result becomes k_EResultFileNotFound.
		if ( const auto *pSummary = FindEntry( reply.item_vote_summaries(), nFileID, result ) )
		{
			result.m_cVotesFor = pSummary->votes_for();
			result.m_cVotesAgainst = pSummary->votes_against();
			result.m_cReports = pSummary->reports();
			result.m_flScore = pSummary->score();
		}
	};
	return StartQuery< CMsgCREItemVoteSummaryResponse >( m_user,
		{ "CAPIJobGetCREItemVoteSummary", k_EMsgCREItemVoteSummary, k_EMsgCREItemVoteSummaryResponse }, request,
		GetCREItemVoteSummaryResult_t(), Fill );
}

TavokAPICall_t CUserWorkshop::UpdateUserPublishedItemVote( PublishedFileId_t nFileID, bool bVoteUp )
{
	CMsgCREUpdateUserPublishedItemVote request;
	request.set_published_file_id( nFileID );
	request.set_vote_up( bVoteUp );
	// The record names the file but not the direction of the vote, so the game has to remember
	// bVoteUp itself.
	return StartQuery< CMsgCREUpdateUserPublishedItemVoteResponse >( m_user,
		{ "CAPIJobUpdateUserPublishedItemVote", k_EMsgCREUpdateUserPublishedItemVote,
			k_EMsgCREUpdateUserPublishedItemVoteResponse },
		request, UpdateUserPublishedItemVoteResult_t{ .m_nPublishedFileId = nFileID } );
}

TavokAPICall_t CUserWorkshop::GetUserPublishedItemVoteDetails( PublishedFileId_t nFileID )
{
	CMsgCREGetUserPublishedItemVoteDetails request;
	request.add_published_file_ids()->set_published_file_id( nFileID );
	// The id is captured by value because the filler runs in the job, after this method has
	// returned.
	auto Fill = [nFileID]( const auto &reply, auto &result ) {
		if ( const auto *pDetail = FindEntry( reply.user_item_vote_details(), nFileID, result ) )
			result.m_nVote = pDetail->vote();
	};
	return StartQuery< CMsgCREGetUserPublishedItemVoteDetailsResponse >( m_user,
		{ "CAPIJobGetUserPublishedItemVoteDetails", k_EMsgCREGetUserPublishedItemVoteDetails,
			k_EMsgCREGetUserPublishedItemVoteDetailsResponse },
		request, GetUserPublishedItemVoteDetailsResult_t(), Fill );
}

// Leaderboards. The service keeps them; the client remembers the ones that it has found, and every set of entries that it has
// downloaded.

#include "clientdll/friends/userfriends.h"
#include "clientdll/stats/userstats.internal.h"
#include "clientdll/user/base/requestjob.h"
#include "clientdll/user/user.h"
#include "tavokmessages_clientserver.pb.h"

namespace
{
constexpr uint32 k_cSecLogonTimeout = 10;
// The warning in DownloadLeaderboardEntriesForUsers spells this limit out as 100, so the two must
// change together.
constexpr int k_cMaxUsersInDownload = 100;

// Only the client asks for this, so the public enumeration has no name for it.
constexpr auto k_ELeaderboardDataRequestUsers = ELeaderboardDataRequest( 3 );

// A request about a leaderboard of the calling pipe's app.
template < class TRequest, class TReply >
class CLeaderboardJob : public CRequestJob< TRequest, TReply >
{
	using Base_t = CRequestJob< TRequest, TReply >;

public:
	// A job without a handler gets its behaviour from a subclass that overrides
	// BYieldingRunAPIJob, as the three classes below do; FindOrCreateLeaderboard passes a handler
	// instead.
	CLeaderboardJob(
		CBaseUser &owner, const char *pchName, EMsg eRequest, EMsg eReply, typename Base_t::Handler_t fnHandler = {} )
		: Base_t( &owner, { pchName, eRequest, eReply, k_EConnectionPriorityMedium, k_cSecLogonTimeout }, std::move( fnHandler ) )
	{
		// The app is that of the pipe current at this moment, so the job has to be constructed
		// within the game's call and not later, from another job. The id goes both into the
		// routing header and into the body.
		const AppId_t nAppID = GTavokEngine().GetAppIDForCurrentPipe();
		this->Request().SetRoutingAppID( nAppID );
		Body().set_app_id( nAppID );
	}

	// Public, so that the API methods can complete the request between constructing the job and
	// starting it.
	TRequest &Body() { return this->Request().Body(); }
};
}  // namespace

// Asks the service for entries, files them as a new set and posts the handle of that set. Unlike
// the upload and UGC jobs, it does not require the leaderboard to be known: for an unknown one,
// only the update of the entry count is skipped.
class CUserStats::CAPIJobDownloadLeaderboardEntries final
	: public CLeaderboardJob< CMsgClientLBSGetLBEntries, CMsgClientLBSGetLBEntriesResponse >
{
public:
	CAPIJobDownloadLeaderboardEntries( CUserStats &stats, TavokLeaderboard_t hLeaderboard, ELeaderboardDataRequest eRequest )
		: CLeaderboardJob( stats.m_owner, "CAPIJobDownloadLeaderboardEntries", k_EMsgClientLBSGetLBEntries,
			  k_EMsgClientLBSGetLBEntriesResponse ),
		  m_stats( stats ), m_hLeaderboard( hLeaderboard )
	{
		// Narrowing undoes the sign extension of OnLeaderboardFound: the handle 0xFFFFFFFFFFFFFFFE
		// becomes -2 again, the id that the service gave.
		Body().set_leaderboard_id( int32( hLeaderboard ) );
		Body().set_leaderboard_data_request( eRequest );
	}

private:
	bool BYieldingRunAPIJob() override
	{
		// YieldingFetchNames needs the user's friends, so without a user the job ends before it
		// sends anything.
		AssertOrReturn( m_pUser, false );
		const Reply_t *pReply = YieldingAsk();
		if ( !pReply )
		{
			PostAPIResult( LeaderboardEntriesReady_t() );
			return true;
		}

		const CMsgClientLBSGetLBEntriesResponse &reply = pReply->Body();
		// Looked up after the wait, so that no pointer into the map is held while other jobs run.
		Leaderboard_t *pLeaderboard = m_stats.m_mapLeaderboards.FindElement( m_hLeaderboard );
		if ( pLeaderboard && reply.eresult() == k_EResultOK )
			pLeaderboard->m_cEntries = reply.leaderboard_entry_count();

		// The index in the list is the handle that the game receives. Sets must therefore keep
		// their places: if a removal moved later sets, handles already given out would lead to the
		// wrong entries. A reply with an error is filed too, with whatever entries it carries.
		const TavokLeaderboardEntries_t hEntries = m_stats.m_listDownloadedLeaderboardData.AddToTail( ReadEntries( reply ) );
		// Comes before the result is posted, because the game is likely to read the entries as
		// soon as it hears of them.
		YieldingFetchNames( reply );
		PostAPIResult( LeaderboardEntriesReady_t{ m_hLeaderboard, hEntries, reply.entries_size() } );
		return true;
	}

	// Gives the names of unknown players a moment to arrive before the game reads the entries.
	void YieldingFetchNames( const CMsgClientLBSGetLBEntriesResponse &reply )
	{
		// Half a second. The wait is fixed: it neither ends early when the names are there nor
		// goes on when they are not.
		constexpr uint32 k_cMicroSecForNames = 500'000;

		bool bRequested = false;
		// The operator |= does not short-circuit, so the request is made for every entry, even
		// after one has returned true.
		for ( const auto &entry : reply.entries() )
			bRequested |= m_pUser->UserFriends().RequestUserInformation( CTavokID( entry.tavok_id_user() ), false );
		// If no request was needed, the game gets its result without the delay.
		if ( !bRequested )
			return;
		m_pUser->UserFriends().ScheduleRequestFriendsDetails( true );
		BYieldingSleepForTime( k_cMicroSecForNames );
	}

	static DownloadedLBData_t ReadEntries( const CMsgClientLBSGetLBEntriesResponse &reply )
	{
		DownloadedLBData_t data;
		data.m_vecEntries.EnsureCapacity( reply.entries_size() );
		for ( const auto &received : reply.entries() )
		{
			// The details arrive as raw bytes of packed int32 values. Division rounds down, so 10
			// bytes give 2 details and the last 2 bytes are ignored.
			const int32 cDetails = received.details().size() / sizeof( int32 );
			DownloadedLBEntry_t &entry = data.m_vecEntries[data.m_vecEntries.AddToTail()];
			entry.m_record = { CTavokID( received.tavok_id_user() ), received.global_rank(), received.score(), cDetails,
				received.ugc_id() };
			// The vector must have its final size before the bytes are copied straight into its
			// memory.
			entry.m_Details.SetCount( cDetails );
			received.details().copy( reinterpret_cast< char * >( entry.m_Details.Base() ), cDetails * sizeof( int32 ) );
		}
		return data;
	}

	CUserStats &m_stats;
	const TavokLeaderboard_t m_hLeaderboard;
};

// Uploads one score. The handle is checked when the job runs and not in UploadLeaderboardScore, so
// a game that passes a bad one still gets a call handle and a LeaderboardScoreUploaded_t.
class CUserStats::CAPIJobUploadLeaderboardScore final
	: public CLeaderboardJob< CMsgClientLBSSetScore, CMsgClientLBSSetScoreResponse >
{
public:
	CAPIJobUploadLeaderboardScore( CUserStats &stats, TavokLeaderboard_t hLeaderboard )
		: CLeaderboardJob(
			  stats.m_owner, "CAPIJobUploadLeaderboardScore", k_EMsgClientLBSSetScore, k_EMsgClientLBSSetScoreResponse ),
		  m_stats( stats ), m_hLeaderboard( hLeaderboard )
	{
		Body().set_leaderboard_id( int32( hLeaderboard ) );
	}

private:
	bool BYieldingRunAPIJob() override
	{
		// Filled in before anything can fail, so the game gets its handle and score back in every
		// case. Only TakeReply marks a success.
		LeaderboardScoreUploaded_t result{ .m_hLeaderboard = m_hLeaderboard, .m_nScore = Body().score() };
		if ( !m_stats.m_mapLeaderboards.HasElement( m_hLeaderboard ) )
			WarnGame( "Invalid TavokLeaderboard_t handle passed to UploadLeaderboardScore()\n" );
		else if ( const Reply_t *pReply = YieldingAsk() )
			TakeReply( pReply->Body(), result );
		PostAPIResult( result );
		return true;
	}

	void TakeReply( const CMsgClientLBSSetScoreResponse &reply, LeaderboardScoreUploaded_t &result )
	{
		// Found again instead of kept across the wait, as an insertion may move elements. The
		// result is not checked: BYieldingRunAPIJob has seen the leaderboard before asking, and
		// this relies on leaderboards not being removed meanwhile.
		Leaderboard_t &leaderboard = *m_stats.m_mapLeaderboards.FindElement( m_hLeaderboard );
		// Results without a case leave the upload marked as it was, with no warning.
		switch ( reply.eresult() )
		{
		case k_EResultOK:
			leaderboard.m_cEntries = reply.leaderboard_entry_count();
			result.m_bSuccess = true;
			result.m_bScoreChanged = reply.score_changed();
			result.m_nRankNew = reply.global_rank_new();
			result.m_nRankPrevious = reply.global_rank_previous();
			break;
		case k_EResultLimitExceeded:
			WarnGame( "Leaderboard update entry rate limit has been exceeded for leaderboard %s\n", leaderboard.m_sName.Get() );
			break;
		case k_EResultLockingFailed:
			WarnGame( "Already updating leaderboard score for %s. Wait for LeaderboardScoreUploaded_t before calling again\n",
				leaderboard.m_sName.Get() );
			break;
		}
	}

	CUserStats &m_stats;
	const TavokLeaderboard_t m_hLeaderboard;
};

class CUserStats::CAPIJobSetLeaderboardUGC final : public CLeaderboardJob< CMsgClientLBSSetUGC, CMsgClientLBSSetUGCResponse >
{
public:
	CAPIJobSetLeaderboardUGC( CUserStats &stats, TavokLeaderboard_t hLeaderboard, UGCHandle_t hUGC )
		: CLeaderboardJob( stats.m_owner, "CAPIJobSetLeaderboardUGC", k_EMsgClientLBSSetUGC, k_EMsgClientLBSSetUGCResponse ),
		  m_stats( stats ), m_hLeaderboard( hLeaderboard )
	{
		Body().set_leaderboard_id( int32( hLeaderboard ) );
		Body().set_ugc_id( hUGC );
	}

private:
	bool BYieldingRunAPIJob() override
	{
		// Stays in place if the handle is unknown; otherwise the service's answer replaces it.
		EResult eResult = k_EResultInvalidParameter;
		if ( m_stats.m_mapLeaderboards.HasElement( m_hLeaderboard ) )
		{
			const Reply_t *pReply = YieldingAsk();
			// A missing reply is reported as a timeout, whatever the cause.
			eResult = pReply ? EResult( pReply->Body().eresult() ) : k_EResultTimeout;
		}
		else
		{
			WarnGame( "Invalid TavokLeaderboard_t handle passed to SetLeaderboardUGC()\n" );
		}
		PostAPIResult( LeaderboardUGCAttached_t{ eResult, m_hLeaderboard } );
		return true;
	}

	CUserStats &m_stats;
	const TavokLeaderboard_t m_hLeaderboard;
};

TavokAPICall_t CUserStats::FindOrCreateLeaderboard(
	const char *pchName, ELeaderboardSortMethod eSortMethod, ELeaderboardDisplayType eDisplayType )
{
	using Job_t = CLeaderboardJob< CMsgClientLBSFindOrCreateLB, CMsgClientLBSFindOrCreateLBResponse >;
	// The handler runs once the request has ended, with NULL if no reply came. It captures this,
	// so the CUserStats must outlive the job.
	auto *pJob = new Job_t( m_owner, "CAPIJobFindOrCreateLeaderboard", k_EMsgClientLBSFindOrCreateLB,
		k_EMsgClientLBSFindOrCreateLBResponse, [this]( CBaseAPIJob &job, Job_t::Reply_t *pReply ) {
			job.PostAPIResult( pReply ? OnLeaderboardFound( pReply->Body() ) : LeaderboardLookupResult_t() );
		} );
	pJob->Body().set_leaderboard_name( NameOrEmpty( pchName ) );
	pJob->Body().set_leaderboard_sort_method( eSortMethod );
	pJob->Body().set_leaderboard_display_type( eDisplayType );
	// A display type of None means "look only". The service is then told not to create the
	// leaderboard, whatever the sort method is.
	pJob->Body().set_create_if_not_found( eDisplayType != k_ELeaderboardDisplayTypeNone );
	return m_owner.StartAPIJob( pJob );
}

TavokAPICall_t CUserStats::FindLeaderboard( const char *pchName )
{
	// The None display type is what keeps this call from creating anything.
	return FindOrCreateLeaderboard( pchName, k_ELeaderboardSortMethodNone, k_ELeaderboardDisplayTypeNone );
}

// The handle is the service's id, extended with its sign. Of a known leaderboard, only the number of entries changes.
LeaderboardLookupResult_t CUserStats::OnLeaderboardFound( const CMsgClientLBSFindOrCreateLBResponse &reply )
{
	const TavokLeaderboard_t hLeaderboard = int64( reply.leaderboard_id() );
	// An id of 0 counts as not found even if the result is OK. Nothing is filed then, so the
	// getters will not know the handle.
	if ( reply.eresult() != k_EResultOK || hLeaderboard == 0 )
		return { hLeaderboard, false };

	if ( Leaderboard_t *pKnown = m_mapLeaderboards.FindElement( hLeaderboard ) )
		pKnown->m_cEntries = reply.leaderboard_entry_count();
	else
		m_mapLeaderboards.Insert( hLeaderboard,
			{ reply.leaderboard_name().c_str(), reply.leaderboard_entry_count(),
				ELeaderboardSortMethod( reply.leaderboard_sort_method() ),
				ELeaderboardDisplayType( reply.leaderboard_display_type() ) } );
	return { hLeaderboard, true };
}

// Serves the getters below, which answer from memory and never ask the service. A handle is known
// only after a successful find in this client; pchAPIName tells the game's developer which call
// was wrong.
const CUserStats::Leaderboard_t *CUserStats::FindKnownLeaderboard( TavokLeaderboard_t hLeaderboard, const char *pchAPIName ) const
{
	const Leaderboard_t *pLeaderboard = m_mapLeaderboards.FindElement( hLeaderboard );
	if ( !pLeaderboard )
		WarnGame( "Unknown leaderboard handle %lld passed to %s()\n", hLeaderboard, pchAPIName );
	return pLeaderboard;
}

// The pointer leads into the filed leaderboard, not to a copy. An unknown handle gives an empty
// string, not NULL.
const char *CUserStats::GetLeaderboardName( TavokLeaderboard_t hLeaderboard )
{
	const Leaderboard_t *pLeaderboard = FindKnownLeaderboard( hLeaderboard, "GetLeaderboardName" );
	return pLeaderboard ? pLeaderboard->m_sName.Get() : "";
}

// The count is as old as the last successful find, download or upload reply for this leaderboard.
// 0 can mean an empty leaderboard or an unknown handle.
int32 CUserStats::GetLeaderboardEntryCount( TavokLeaderboard_t hLeaderboard )
{
	const Leaderboard_t *pLeaderboard = FindKnownLeaderboard( hLeaderboard, "GetLeaderboardEntryCount" );
	return pLeaderboard ? pLeaderboard->m_cEntries : 0;
}

ELeaderboardSortMethod CUserStats::GetLeaderboardSortMethod( TavokLeaderboard_t hLeaderboard )
{
	const Leaderboard_t *pLeaderboard = FindKnownLeaderboard( hLeaderboard, "GetLeaderboardSortMethod" );
	return pLeaderboard ? pLeaderboard->m_eSortMethod : k_ELeaderboardSortMethodNone;
}

ELeaderboardDisplayType CUserStats::GetLeaderboardDisplayType( TavokLeaderboard_t hLeaderboard )
{
	const Leaderboard_t *pLeaderboard = FindKnownLeaderboard( hLeaderboard, "GetLeaderboardDisplayType" );
	return pLeaderboard ? pLeaderboard->m_eDisplayType : k_ELeaderboardDisplayTypeNone;
}

TavokAPICall_t CUserStats::DownloadLeaderboardEntries(
	TavokLeaderboard_t hLeaderboard, ELeaderboardDataRequest eRequest, int32 nRangeStart, int32 nRangeEnd )
{
	auto *pJob = new CAPIJobDownloadLeaderboardEntries( *this, hLeaderboard, eRequest );
	// A request by users is defined by a list of ids, so the range is left unset.
	if ( eRequest != k_ELeaderboardDataRequestUsers )
	{
		pJob->Body().set_range_start( nRangeStart );
		pJob->Body().set_range_end( nRangeEnd );
	}
	return m_owner.StartAPIJob( pJob );
}

// Returns 0 if the arguments are refused. No job is started then, so no result will follow.
TavokAPICall_t CUserStats::DownloadLeaderboardEntriesForUsers(
	TavokLeaderboard_t hLeaderboard, const CTavokID *prgUsers, int32 cUsers )
{
	if ( cUsers > k_cMaxUsersInDownload )
	{
		WarnGame( "DownloadLeaderboardEntriesForUsers() called with more than 100 users, aborting call\n" );
		return 0;
	}

	// A NULL array counts as empty, whatever cUsers says.
	const std::span users( prgUsers, prgUsers ? cUsers : 0 );
	// All ids are checked before the job is created, so one bad id aborts the call with nothing to
	// undo.
	for ( CTavokID tavokID : users )
	{
		if ( tavokID.IsValid() && tavokID.BIndividualAccount() )
			continue;
		WarnGame(
			"DownloadLeaderboardEntriesForUsers() called with an invalid tavokID %s, aborting call\n", tavokID.FormatText() );
		return 0;
	}

	auto *pJob = new CAPIJobDownloadLeaderboardEntries( *this, hLeaderboard, k_ELeaderboardDataRequestUsers );
	for ( CTavokID tavokID : users )
		pJob->Body().add_tavokids( tavokID.ToUint64() );
	return m_owner.StartAPIJob( pJob );
}

// Copies one entry out of a downloaded set, with no request to the service. pEntry must not be
// NULL; pnDetails may be, if the game does not want the details.
bool CUserStats::GetDownloadedLeaderboardEntry(
	TavokLeaderboardEntries_t hEntries, int32 iEntry, LeaderboardEntryRecord_t *pEntry, int32 *pnDetails, int32 cDetailsMax )
{
	// Index 0 is never a valid handle. With a Count() of 3, the handles 1 and 2 are accepted.
	if ( hEntries == 0 || hEntries >= uint64( m_listDownloadedLeaderboardData.Count() ) )
	{
		WarnGame( "Invalid TavokLeaderboardEntries_t handle %lld passed to GetDownloadedLeaderboardEntry()\n", hEntries );
		return false;
	}

	const CUtlVector< DownloadedLBEntry_t > &vecEntries = m_listDownloadedLeaderboardData[hEntries].m_vecEntries;
	if ( !vecEntries.IsValidIndex( iEntry ) )
	{
		WarnGame( "Out-of-range index %d passed to GetDownloadedLeaderboardEntry() - valid range for this "
				  "hTavokLeaderboardEntries is 0 to %d\n",
			iEntry, vecEntries.Count() - 1 );
		return false;
	}

	const DownloadedLBEntry_t &entry = vecEntries[iEntry];
	*pEntry = entry.m_record;
	// Copies no more than the game's buffer holds or the entry has: of 5 details, a limit of 2
	// gives 2, a limit of 64 gives 5 and a negative limit gives none. The record still states the
	// full number, so the game can tell that some were cut off.
	if ( pnDetails )
		std::copy_n( entry.m_Details.begin(), std::clamp( cDetailsMax, 0, entry.m_Details.Count() ), pnDetails );
	return true;
}

TavokAPICall_t CUserStats::UploadLeaderboardScore(
	TavokLeaderboard_t hLeaderboard, ELeaderboardUploadScoreMethod eMethod, int32 nScore, const int32 *pnDetails, int32 cDetails )
{
	auto *pJob = new CAPIJobUploadLeaderboardScore( *this, hLeaderboard );
	pJob->Body().set_score( nScore );
	pJob->Body().set_upload_score_method( eMethod );
	// Sent as raw bytes, the form that ReadEntries unpacks: 3 details make 12 bytes. They are
	// copied into the request, so the game may reuse its array after the call.
	if ( pnDetails && cDetails > 0 )
		pJob->Body().set_details( pnDetails, cDetails * sizeof( int32 ) );
	return m_owner.StartAPIJob( pJob );
}

// An unknown handle is not refused here; the job reports it as k_EResultInvalidParameter in
// LeaderboardUGCAttached_t.
TavokAPICall_t CUserStats::AttachLeaderboardUGC( TavokLeaderboard_t hLeaderboard, UGCHandle_t hUGC )
{
	return m_owner.StartAPIJob( new CAPIJobSetLeaderboardUGC( *this, hLeaderboard, hUGC ) );
}

// What a game server asks of the service, and the messages that the service sends it unasked.

#include "clientdll/gameserver/gameserver.internal.h"
#include "clientdll/stats/userstats.h"
#include "clientdll/user/base/messagejob.h"
#include "clientdll/user/base/noreply.h"
#include "clientdll/user/base/requestjob.h"
#include "common/log/enum_names.h"
#include "public/rtime.h"
#include "tavokmessages_clientserver.pb.h"

namespace
{
#pragma pack( push, 1 )
struct MsgGSGetPlayStats_t
{
	// A body that carries k_eMsg can be wrapped in a default-constructed CClientMsg, as both
	// senders below do. The other bodies get their message number from the place that uses them.
	static constexpr EMsg k_eMsg = k_EMsgGSGetPlayStats;
	uint8 m_ubUnused;
};

struct MsgGSGetPlayStatsResponse_t
{
	// The result and the three values fill 16 bytes in this order. CAPIJobGSGetGameplayStats
	// reinterprets them as a whole, so a change of order or size here must be matched in
	// GSGameplayStatsResult_t.
	EResult m_eResult;
	uint32 m_rgunValues[3];
};
static_assert( sizeof( MsgGSGetPlayStatsResponse_t ) == 16 );

struct MsgGSGetReputation_t
{
	uint8 m_ubUnused;
};

struct MsgGSGetReputationResponse_t
{
	EResult m_eResult;
	uint32 m_unValue1;
	uint8 m_ubValue2;
	uint32 m_unValue3;
	uint16 m_usValue4;
	uint64 m_ulValue5;
	uint32 m_unValue6;
};
// 4 + 4 + 1 + 4 + 2 + 8 + 4 bytes. This holds only under the one-byte packing. With natural
// alignment on a 64-bit target, padding would make it 40, and the fields after m_ubValue2 would be
// read from the wrong offsets.
static_assert( sizeof( MsgGSGetReputationResponse_t ) == 27 );

struct MsgGSGetUserGroupStatus_t
{
	static constexpr EMsg k_eMsg = k_EMsgGSGetUserGroupStatus;
	CTavokID m_tavokIDUser;
	CTavokID m_tavokIDGroup;
};
static_assert( sizeof( MsgGSGetUserGroupStatus_t ) == 16 );

struct MsgGSGetUserGroupStatusResponse_t
{
	CTavokID m_tavokIDUser;
	CTavokID m_tavokIDGroup;
	uint32 m_unUnused;
	int32 m_nRank;  // 0: not a member; 1 and 2: the owner and the officers
};
static_assert( sizeof( MsgGSGetUserGroupStatusResponse_t ) == 24 );

struct MsgGSPerformHardwareSurvey_t
{
	uint32 m_unUnused;
};
#pragma pack( pop )

// A message for game servers only. For any other user the job asserts and ends.
class CGSMessageJobType final : public CMessageJobType
{
public:
	// The unary plus turns a lambda into a plain function pointer, from which ForGameServer
	// deduces the body type. It therefore works only for lambdas without captures; a handler gets
	// all it needs from its two arguments.
	template < class THandler >
	CGSMessageJobType( const char *pchName, EMsg eMsg, THandler handler, EShortMsg eShortMsg = k_EShortMsgIsDropped )
		: CMessageJobType( pchName, eMsg, ForGameServer( eMsg, +handler, eShortMsg ) )
	{}

private:
	// Wraps a handler for one body type into one that takes any user. The body may be a packed
	// struct or a protobuf message, as the jobs below show.
	template < class TBody >
	static Handler_t ForGameServer( EMsg eMsg, void ( *pfnHandler )( CGameServer &, const TBody & ), EShortMsg eShortMsg )
	{
		return ReadThen< SessionMsg_t< TBody > >( false, eShortMsg, [=]( CBaseUser &owner, auto &msg ) {
			CGameServer *pServer = owner.GetCGameServer();
			AssertMsg( pServer, "CGSClientJob started for msg of type %s, got account type %s", PchMsgNameFromEMsg( eMsg ),
				PchNameFromEAccountType( owner.GetTavokID().GetEAccountType() ) );
			// The assertion above only reports a wrong account type. This test is what keeps the
			// handler from running without a server.
			if ( pServer )
				pfnHandler( *pServer, msg.Body() );
		} );
	}
};

const CGSMessageJobType s_approve( "GSApprove", k_EMsgGSApprove,
	[]( CGameServer &server, const CMsgGSApprove &body ) { server.GetPlayers().OnUserApproved( CTavokID( body.tavok_id() ) ); } );

const CGSMessageJobType s_deny( "GSDeny", k_EMsgGSDeny, []( CGameServer &server, const CMsgGSDeny &body ) {
	server.GetPlayers().OnUserDenied( CTavokID( body.tavok_id() ), body.edeny_reason(), body.deny_string().c_str() );
} );

const CGSMessageJobType s_kick( "GSKick", k_EMsgGSKick, []( CGameServer &server, const CMsgGSKick &body ) {
	server.GetPlayers().OnUserKicked( CTavokID( body.tavok_id() ), body.edeny_reason() );
} );

const CGSMessageJobType s_groupStatus(
	"CClientJobReceiveUserGroupStatus", k_EMsgGSGetUserGroupStatusResponse,
	[]( CGameServer &server, const MsgGSGetUserGroupStatusResponse_t &body ) {
		// Rank 0 gives neither flag, 1 and 2 give both, and 3, for example, gives a member who is
		// not an officer.
		const bool bOfficer = body.m_nRank == 1 || body.m_nRank == 2;
		server.PostCallbackToAll( GSUserGroupStatus_t{ body.m_tavokIDUser, body.m_tavokIDGroup, body.m_nRank != 0, bOfficer } );
	},
	k_EShortMsgReadsZeros );

// The arrival of the message does not decide alone: the server is handed the value of reject(),
// which may be false.
const CGSMessageJobType s_outOfDate( "CGSClientJobReceiveGameServerOutOfDate", k_EMsgGameServerOutOfDate,
	[]( CGameServer &server, const CMsgGameServerOutOfDate &body ) { server.SetRestartRequested( body.reject() ); } );

const CGSMessageJobType s_hardwareSurvey(
	"CGSClientJobReceiveHardwareSurveyRequest", k_EMsgGSPerformHardwareSurvey,
	[]( CGameServer &server, const MsgGSPerformHardwareSurvey_t & ) { server.SendHardwareSurvey(); }, k_EShortMsgReadsZeros );

// Unlike the other requests, this one does not wait for a logon, and its outcome goes to every pipe.
class CAPIJobGSGetGameplayStats final : public CBaseAPIJob
{
public:
	explicit CAPIJobGSGetGameplayStats( CBaseUser *pOwner ) : CBaseAPIJob( pOwner, "CAPIJobGSGetGameplayStats" ) {}

private:
	// YieldingAsk returns a result on every path, so each run posts exactly one callback. True is
	// returned after a failure too, because the callback already carries it.
	bool BYieldingRunAPIJob() override
	{
		m_pBaseUser->PostCallbackToAll( YieldingAsk() );
		return true;
	}

	GSGameplayStatsResult_t YieldingAsk()
	{
		// The reply finds its way back to this job by the job id, which must therefore be in the
		// header before the message is sent.
		m_msgRequest.Hdr().m_jobIdSource = GetJobID();
		if ( !m_pBaseUser->GetCMInterface().BSendClientMsg( m_msgRequest ) )
			return { k_EResultFail };

		IMsgNetPacket *pPacket = NULL;
		if ( !BYieldingWaitForMsg( &pPacket ) )
			return { k_EResultTimeout };

		const EMsg eMsg = pPacket->GetEMsg();
		// With no logon required, the service may answer that the server is logged off. The job
		// has taken that message out of the stream, so it passes the news on to the connection
		// itself. A body that cannot be read counts as k_EResultFail, and the caller gets
		// k_EResultNotLoggedOn either way.
		if ( eMsg == k_EMsgClientLoggedOff )
		{
			CProtoBufMsg< CMsgClientLoggedOff > msg;
			m_pBaseUser->GetCMInterface().RecvMsgClientLoggedOff(
				BReadMsg( msg, pPacket ) ? EResult( msg.Body().eresult() ) : k_EResultFail );
			return { k_EResultNotLoggedOn };
		}

		CClientMsg< MsgGSGetPlayStatsResponse_t > msg( k_EMsgToReceive );
		AssertMsg( eMsg == k_EMsgGSGetPlayStatsResponse, "CAPIJobGSGetGameplayStats: Unexpected message (%s/%d).\n",
			PchMsgNameFromEMsg( eMsg ), eMsg );
		// The assertion only reports; this test rejects a message of another type, and also the
		// right type with a body that cannot be read.
		if ( eMsg != k_EMsgGSGetPlayStatsResponse || !BReadMsg( msg, pPacket ) )
			return { k_EResultFail };
		// The compiler checks that both types have the same size, but not that their fields mean
		// the same in the same order.
		return std::bit_cast< GSGameplayStatsResult_t >( msg.Body() );
	}

	CClientMsg< MsgGSGetPlayStats_t > m_msgRequest;
};

// Fetches a player's stats as a host would, and reports one achievement. If the fetch fails or takes too long, nothing is posted.
class CGSClientJobGetUserAchievementStatus final : public CBaseClientJob
{
public:
	// The game id and the achievement's name are copied, since the job runs on after the caller
	// has returned, and the request and the later lookup must use the same game.
	CGSClientJobGetUserAchievementStatus( CGameServer &server, CTavokID tavokID, const char *pchAchievement )
		: CBaseClientJob( &server, "CGSClientJobGetUserAchievementStatus" ), m_gameID( server.GetGameID() ), m_tavokID( tavokID ),
		  m_strAchievement( pchAchievement )
	{}

private:
	// A tenth of a second between polls, so a fetch is polled about 600 times at most before the
	// time limit.
	static constexpr uint32 k_cMicroSecPoll = 100'000;
	static constexpr int k_cSecTimeout = 60;

	bool BYieldingRunClientJob() override
	{
		CUserStats &stats = *m_pBaseUser->UserStats();
		// Every sleep is measured against this one start, so the limit covers the whole wait and
		// not each poll.
		const CRTime rtStart;
		const TavokAPICall_t hCall = stats.RequestUserStats( m_tavokID, m_gameID );
		GameServerStatsFetched_t fetched;
		bool bFailed = false;
		do
		{
			// The sleep comes before the first look at the result, so even a quick answer costs
			// one interval.
			if ( !BYieldingSleepUnlessExpiredSeconds( k_cMicroSecPoll, rtStart, k_cSecTimeout ) )
				return false;
		} while ( !GTavokEngine().GetAPICallResult( hCall, &fetched, sizeof( fetched ), fetched.k_iCallback, &bFailed ) );
		if ( bFailed )
			return false;

		bool bAchieved = false;
		// A call that completes with another result than k_EResultOK is not a failed call: the
		// callback is still posted, and says that the achievement is not achieved.
		if ( fetched.m_eResult == k_EResultOK )
			stats.GetUserAchievement( m_tavokID, m_gameID, m_strAchievement, &bAchieved, NULL );

		GSUserAchievementStatus_t status{ .m_TavokID = m_tavokID, .m_bAchieved = bAchieved };
		// A name longer than the callback's field is cut, so a game that matches callbacks by name
		// sees only the part that fits.
		Q_strncpy( status.m_rgchAchievement, m_strAchievement, sizeof( status.m_rgchAchievement ) );
		m_pBaseUser->PostCallbackToAll( status );
		return true;
	}

	const CGameID m_gameID;
	const CTavokID m_tavokID;
	const CUtlString m_strAchievement;
};

// Gives the requests below the same priority and the same last setting, so that they differ only
// in name and message numbers.
constexpr RequestType_t GSRequest( const char *pchJobName, EMsg eRequest, EMsg eReply )
{
	return { pchJobName, eRequest, eReply, k_EConnectionPriorityMedium, 10 };
}
}  // namespace

void CGameServer::GetGameplayStats()
{
	StartJob( new CAPIJobGSGetGameplayStats( this ) );
}

TavokAPICall_t CGameServer::GetServerReputation()
{
	// The handler runs once the request has ended, with NULL if there is no reply. It captures the
	// server by pointer, so the server must outlive the job.
	return StartAPIJob( new CRequestJob< MsgGSGetReputation_t, MsgGSGetReputationResponse_t >( this,
		GSRequest( "CAPIJobGSGetServerReputation", k_EMsgGSGetReputation, k_EMsgGSGetReputationResponse ),
		[this]( CBaseAPIJob &job, auto *pReply ) {
			if ( !pReply )
				return job.PostAPIResult( GSServerReputationResult_t{ ResultWithoutReply( *this ) } );

			const MsgGSGetReputationResponse_t &body = pReply->Body();
			// Copied by name, so the callback's struct need not share the packed layout of the
			// message.
			job.PostAPIResult( GSServerReputationResult_t{ .m_eResult = body.m_eResult,
				.m_unValue1 = body.m_unValue1,
				.m_ubValue2 = body.m_ubValue2,
				.m_unValue3 = body.m_unValue3,
				.m_usValue4 = body.m_usValue4,
				.m_ulValue5 = body.m_ulValue5,
				.m_unValue6 = body.m_unValue6 } );
		} ) );
}

TavokAPICall_t CGameServer::AssociateWithClan( CTavokID tavokIDClan )
{
	auto *pJob = new CRequestJob< CMsgGSAssociateWithClan, CMsgGSAssociateWithClanResponse >( this,
		GSRequest( "CAPIJobGSAssociateWithClan", k_EMsgGSAssociateWithClan, k_EMsgGSAssociateWithClanResponse ),
		[this]( CBaseAPIJob &job, auto *pReply ) {
			job.PostAPIResult(
				GSClanAssociationResult_t{ pReply ? EResult( pReply->Body().eresult() ) : ResultWithoutReply( *this ) } );
		} );
	// The body must be complete before StartAPIJob, because the job sends it once it runs.
	pJob->Request().Body().set_tavok_id_clan( tavokIDClan.ToUint64() );
	return StartAPIJob( pJob );
}

TavokAPICall_t CGameServer::ComputeNewPlayerCompatibility( CTavokID tavokIDCandidate )
{
	// The outcome is delivered twice: as the result of the returned call, and as an ordinary
	// callback to the pipe that asked.
	auto *pJob = new CRequestJob< CMsgGSComputeNewPlayerCompatibility, CMsgGSComputeNewPlayerCompatibilityResponse >( this,
		GSRequest( "CAPIJobGSComputeNewPlayerCompatibility", k_EMsgGSComputeNewPlayerCompatibility,
			k_EMsgGSComputeNewPlayerCompatibilityResponse ),
		[=, this]( CBaseAPIJob &job, auto *pReply ) {
			// The candidate's id is captured by value and set even without a reply, so that the
			// caller can tell which question failed. A reply replaces the whole result below.
			GSPlayerCompatibilityResult_t result{ ResultWithoutReply( *this ), 0, 0, 0, tavokIDCandidate };
			if ( pReply )
			{
				const CMsgGSComputeNewPlayerCompatibilityResponse &body = pReply->Body();
				result = { EResult( body.eresult() ), body.ct_dont_like_you(), body.ct_you_dont_like(),
					body.ct_clanmembers_dont_like_you(), tavokIDCandidate };
			}
			job.PostAPIResult( result );
			PostCallbackToPipe( job.GetHTavokPipe(), result );
		} );
	pJob->Request().Body().set_tavok_id_candidate( tavokIDCandidate.ToUint64() );
	return StartAPIJob( pJob );
}

// True means only that the question was sent. The answer comes later to s_groupStatus, which posts
// it with both ids, and these are all that links it to the question. Without a logon nothing is
// queued, and the result is false.
bool CGameServer::RequestUserGroupStatus( CTavokID tavokIDUser, CTavokID tavokIDGroup )
{
	if ( !tavokIDUser.IsValid() || !tavokIDUser.BIndividualAccount() || !tavokIDGroup.IsValid() || !tavokIDGroup.BClanAccount() )
	{
		WarnGame( "invalid parameter user:%s or group:%s passed to RequestUserGroupStatus()\n", tavokIDUser.FormatText(),
			tavokIDGroup.FormatText() );
		return false;
	}

	CClientMsg< MsgGSGetUserGroupStatus_t > msg;
	msg.Body() = { tavokIDUser, tavokIDGroup };
	return GetCMInterface().BSendClientMsgIfLoggedOn( msg );
}

// Returns true even if no job is started, so true does not promise a callback. Bots and guests
// never qualify, because BGetUserGameRecord does not search their list. A player whose verdict is
// pending or timed out does qualify; only a denied one is left out.
bool CGameServer::_BGetUserAchievementStatus( CTavokID tavokID, const char *pchAchievement )
{
	ConnectedUserInfo_t player;
	if ( m_players.BGetUserGameRecord( tavokID, &player ) && player.m_eAuthState != k_EUserAuthStateDenied )
		StartJob( new CGSClientJobGetUserAchievementStatus( *this, tavokID, pchAchievement ) );
	return true;
}

// Profiles, trading and following. Each is one exchange with the service, whose answer is handed on.

#include "clientdll/friends/friendsrequest.h"
#include "clientdll/user/base/noreply.h"
#include "tavokmessages_clientserver.pb.h"

namespace
{
constexpr uint32 k_cSecTradeTimeout = 60;  // the other user has to decide

// A profile is fetched once for each record.
class CAPIJobRequestFriendProfileInfo final
	: public CRequestJob< CMsgClientFriendProfileInfo, CMsgClientFriendProfileInfoResponse >
{
public:
	CAPIJobRequestFriendProfileInfo( CUser *pUser, CTavokID tavokID )
		: CRequestJob( pUser,
			  PatientRequest(
				  "CAPIJobRequestFriendProfileInfo", k_EMsgClientFriendProfileInfo, k_EMsgClientFriendProfileInfoResponse ) ),
		  m_tavokID( tavokID )
	{
		Request().Body().set_tavokid_friend( tavokID.ToUint64() );
	}

private:
	bool BYieldingRunAPIJob() override
	{
		PostAPIResult( FriendProfileInfoResult_t{ m_tavokID, YieldingFetch() } );
		return true;
	}

	EResult YieldingFetch()
	{
		ClFriend_t *pFriend = m_pUser->UserFriends().FindClFriend( m_tavokID );
		if ( !pFriend )
			return k_EResultFail;
		if ( pFriend->m_pkv )
			return k_EResultOK;

		const Reply_t *pReply = YieldingAsk();
		if ( !pReply )
			return k_EResultNoConnection;

		// A complete friends list may have replaced the record meanwhile.
		pFriend = m_pUser->UserFriends().FindClFriend( m_tavokID );
		if ( !pFriend )
			return k_EResultFail;
		if ( pReply->Body().eresult() == k_EResultOK )
			pFriend->m_pkv.Assign( NewProfile( pReply->Body() ) );
		return EResult( pReply->Body().eresult() );
	}

	static KeyValues *NewProfile( const CMsgClientFriendProfileInfoResponse &body )
	{
		KeyValues *pkv = new KeyValues( "" );
		pkv->SetInt( "TimeCreated", body.time_created() );
		pkv->SetString( "RealName", body.real_name().c_str() );
		pkv->SetString( "CityName", body.city_name().c_str() );
		pkv->SetString( "StateName", body.state_name().c_str() );
		pkv->SetString( "CountryName", body.country_name().c_str() );
		pkv->SetString( "Headline", body.headline().c_str() );
		pkv->SetInt( "Playtime", body.recent_playtime() );
		pkv->SetString( "Summary", body.summary().c_str() );
		return pkv;
	}

	const CTavokID m_tavokID;
};

// A request to the follow service. If a reply comes, fnFill copies its values into the result.
template < class TRequest, class TReply, class TResult >
CRequestJob< TRequest, TReply > *NewFollowJob( CUser *pUser, const RequestType_t &type, TResult resultBlank, auto fnFill )
{
	return new CRequestJob< TRequest, TReply >( pUser, type, [=]( CBaseAPIJob &job, auto *pReply ) {
		TResult result = resultBlank;
		if ( pReply )
		{
			result.m_eResult = EResult( pReply->Body().eresult() );
			fnFill( result, pReply->Body() );
		}
		else
			result.m_eResult = ResultWithoutReply( *pUser, k_EResultNotLoggedOn );
		job.PostAPIResult( result );
	} );
}
}  // namespace

TavokAPICall_t CUserFriends::RequestFriendProfileInfo( CTavokID tavokID )
{
	if ( !BIsValidUser( tavokID ) )
		ReportInvalidUser( "GetClFriendByTavokID", tavokID );
	return m_pUser->StartAPIJob( new CAPIJobRequestFriendProfileInfo( m_pUser, tavokID ) );
}

const char *CUserFriends::GetFriendProfileInfo( CTavokID tavokID, const char *pchKey )
{
	const ClFriend_t *pFriend = GetClFriendByTavokID( tavokID );
	return pFriend && pFriend->m_pkv && pchKey ? KeyValues::StringOf( pFriend->m_pkv->FindLiteralKey( pchKey ) ) : "";
}

TavokAPICall_t CUserFriends::RequestTrade( CTavokID tavokID )
{
	auto *pJob = new CRequestJob< CMsgTrading_InitiateTradeRequest, CMsgTrading_InitiateTradeResponse >( m_pUser,
		PatientRequest( "CAPIJobRequestTrade", k_EMsgEconTrading_InitiateTradeRequest, k_EMsgEconTrading_InitiateTradeResult,
			k_cSecTradeTimeout ),
		[tavokID]( CBaseAPIJob &job, auto *pReply ) {
			if ( !pReply )
				return job.PostAPIResult( RequestTradeResult_t{ tavokID, k_ETradeResponseNoReply } );
			const auto &body = pReply->Body();
			job.PostAPIResult(
				RequestTradeResult_t{ tavokID, body.response(), body.trade_request_id(), body.tavokguard_required_days() } );
		} );
	pJob->Request().Body().set_other_tavokid( tavokID.ToUint64() );
	return m_pUser->StartAPIJob( pJob );
}

void CUserFriends::TradeResponse( uint32 unTradeRequestID, bool bAccept )
{
	CProtoBufMsg< CMsgTrading_InitiateTradeResponse > msg( k_EMsgEconTrading_InitiateTradeResponse );
	msg.Body().set_response( bAccept ? k_ETradeResponseAccepted : k_ETradeResponseDeclined );
	msg.Body().set_trade_request_id( unTradeRequestID );
	m_pUser->GetCMInterface().BSendProtoBufMsg( msg );
}

void CUserFriends::CancelTradeRequest( CTavokID tavokID )
{
	CProtoBufMsg< CMsgTrading_CancelTradeRequest > msg( k_EMsgEconTrading_CancelTradeRequest );
	msg.Body().set_other_tavokid( tavokID.ToUint64() );
	m_pUser->GetCMInterface().BSendProtoBufMsg( msg );
}

TavokAPICall_t CUserFriends::GetFollowerCount( CTavokID tavokID )
{
	auto *pJob = NewFollowJob< CMsgFSGetFollowerCount, CMsgFSGetFollowerCountResponse >( m_pUser,
		PatientRequest( "CAPIJobGetFollowerCount", k_EMsgClientFSGetFollowerCount, k_EMsgClientFSGetFollowerCountResponse ),
		FollowerCountResult_t{ .m_tavokID = tavokID },
		[]( auto &result, const auto &body ) { result.m_cFollowers = body.count(); } );
	pJob->Request().Body().set_tavok_id( tavokID.ToUint64() );
	return m_pUser->StartAPIJob( pJob );
}

TavokAPICall_t CUserFriends::IsFollowing( CTavokID tavokID )
{
	auto *pJob = NewFollowJob< CMsgFSGetIsFollowing, CMsgFSGetIsFollowingResponse >( m_pUser,
		PatientRequest( "CAPIJobIsFollowing", k_EMsgClientFSGetIsFollowing, k_EMsgClientFSGetIsFollowingResponse ),
		IsFollowingResult_t{ .m_tavokID = tavokID },
		[]( auto &result, const auto &body ) { result.m_bFollowing = body.is_following(); } );
	pJob->Request().Body().set_tavok_id( tavokID.ToUint64() );
	return m_pUser->StartAPIJob( pJob );
}

TavokAPICall_t CUserFriends::EnumerateFollowingList( uint32 iStart )
{
	auto FillPage = []( FollowingListResult_t &result, const CMsgFSEnumerateFollowingListResponse &body ) {
		if ( result.m_eResult != k_EResultOK )
			return;
		result.m_cTotal = body.total_results();
		result.m_cReturned = std::min< int >( body.tavok_ids_size(), std::size( result.m_rgTavokIDFollowed ) );
		for ( int i = 0; i < result.m_cReturned; i++ )
			result.m_rgTavokIDFollowed[i] = CTavokID( body.tavok_ids( i ) );
	};
	auto *pJob = NewFollowJob< CMsgFSEnumerateFollowingList, CMsgFSEnumerateFollowingListResponse >( m_pUser,
		PatientRequest(
			"CAPIJobEnumerateFollowingList", k_EMsgClientFSEnumerateFollowingList, k_EMsgClientFSEnumerateFollowingListResponse ),
		FollowingListResult_t(), FillPage );
	pJob->Request().Body().set_start_index( iStart );
	return m_pUser->StartAPIJob( pJob );
}

#include "clientdll/user/base/requestjob.h"
#include "clientdll/user/user.internal.h"
#include "common/jobs/jobmgr.h"
#include "tavokmessages_clientserver.pb.h"

using CAPIJobRequestSpecialSurvey = CRequestJob< CMsgClientDPCheckSpecialSurvey, CMsgClientDPCheckSpecialSurveyResponse >;
using CAPIJobSendSpecialSurveyResponse =
	CRequestJob< CMsgClientDPSendSpecialSurveyResponse, CMsgClientDPSendSpecialSurveyResponseReply >;

static constexpr uint32 k_cSecNotificationsLogonWait = 10;

// Copies what both survey replies have in common.
template < class TReply, class TResult >
static void ReadSurveyReply( const TReply &reply, TResult &result )
{
	result.m_eResult = EResult( reply.eresult() );
	if ( !reply.has_token() )
		return;

	AssertAsOrReturn(
		reply.token().size() == sizeof( result.m_Token ), "msgResponse.Body().token().size() == sizeof( callback.m_Token )" );
	memcpy( result.m_Token, reply.token().data(), sizeof( result.m_Token ) );
}

TavokAPICall_t CUser::RequestSpecialSurvey( uint32 unSurveyID )
{
	auto *pJob = new CAPIJobRequestSpecialSurvey( this,
		{ "CAPIJobRequestSpecialSurvey", k_EMsgClientDPCheckSpecialSurvey, k_EMsgClientDPCheckSpecialSurveyResponse },
		[unSurveyID]( CBaseAPIJob &job, CAPIJobRequestSpecialSurvey::Reply_t *pReply ) {
			SpecialSurveyResult_t result{ unSurveyID, k_EResultFail };
			if ( pReply )
			{
				ReadSurveyReply( pReply->Body(), result );
				result.m_unState = pReply->Body().state();
				Q_strncpy( result.m_rgchName, pReply->Body().name().c_str(), sizeof( result.m_rgchName ) );
				Q_strncpy( result.m_rgchCustomURL, pReply->Body().custom_url().c_str(), sizeof( result.m_rgchCustomURL ) );
				result.m_bIncludeSoftware = pReply->Body().include_software();
			}
			job.PostAPIResult( result );
		} );
	pJob->Request().Body().set_survey_id( unSurveyID );
	return StartAPIJob( pJob );
}

TavokAPICall_t CUser::SendSpecialSurveyResponse( uint32 unSurveyID, const void *pvData, int32 cubData )
{
	auto *pJob = new CAPIJobSendSpecialSurveyResponse( this,
		{ "CAPIJobSendSpecialSurveyResponse", k_EMsgClientDPSendSpecialSurveyResponse,
			k_EMsgClientDPSendSpecialSurveyResponseReply },
		[unSurveyID]( CBaseAPIJob &job, CAPIJobSendSpecialSurveyResponse::Reply_t *pReply ) {
			SpecialSurveyResponseResult_t result{ unSurveyID, k_EResultFail };
			if ( pReply )
				ReadSurveyReply( pReply->Body(), result );
			job.PostAPIResult( result );
		} );
	pJob->Request().Body().set_survey_id( unSurveyID );
	pJob->Request().Body().mutable_data()->assign( std::string_view( static_cast< const char * >( pvData ), cubData ) );
	return StartAPIJob( pJob );
}

namespace
{
// Posts no result: the service answers with two messages of its own, each of which becomes a callback.
class CAPIJobRequestNotifications final : public CAPIJob
{
public:
	explicit CAPIJobRequestNotifications( CUser *pUser ) : CAPIJob( pUser, "CAPIJobRequestNotifications" ) {}

private:
	bool BYieldingRunAPIJob() override
	{
		if ( !BYieldingWaitForUserLoggedOn( m_pUser, k_EConnectionPriorityNone, k_cSecNotificationsLogonWait ) ||
			!m_pUser->GetTavokID().BIndividualAccount() )
			return true;

		CProtoBufMsg< CMsgClientRequestItemAnnouncements > msgItems( k_EMsgClientRequestItemAnnouncements );
		m_pUser->GetCMInterface().BSendProtoBufMsg( msgItems );
		CProtoBufMsg< CMsgClientRequestCommentNotifications > msgComments( k_EMsgClientRequestCommentNotifications );
		m_pUser->GetCMInterface().BSendProtoBufMsg( msgComments );
		return true;
	}
};
}  // namespace

void CUser::RequestNotifications()
{
	if ( !GTavokEngine().GetJobMgr().BHasJob( m_jobIDNotifications ) )
		m_jobIDNotifications = StartAPIJob( new CAPIJobRequestNotifications( this ) );
}

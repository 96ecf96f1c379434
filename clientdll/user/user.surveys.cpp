#include "clientdll/user/clientjob.h"
#include "clientdll/user/user.internal.h"
#include "common/jobs/jobmgr.h"
#include "tavokmessages_clientserver.pb.h"

static constexpr uint32 k_cSecSurveyTimeout = 20;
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

namespace
{
class CAPIJobRequestSpecialSurvey final : public CAPIJob
{
public:
	CAPIJobRequestSpecialSurvey( CUser *pUser, uint32 unSurveyID ) : CAPIJob( pUser )
	{
		m_msgRequest.Body().set_survey_id( unSurveyID );
	}

private:
	bool BYieldingRunAPIJob() override
	{
		SpecialSurveyResult_t result{ m_msgRequest.Body().survey_id(), k_EResultFail };
		if ( BYieldingSendProtoBufMsgAndWaitForResponse( m_msgRequest, k_EConnectionPriorityMedium, k_cSecSurveyTimeout, &m_msgReply,
				 k_EMsgClientDPCheckSpecialSurveyResponse ) )
		{
			const CMsgClientDPCheckSpecialSurveyResponse &reply = m_msgReply.Body();
			ReadSurveyReply( reply, result );
			result.m_unState = reply.state();
			Q_strncpy( result.m_rgchName, reply.name().c_str(), sizeof( result.m_rgchName ) );
			Q_strncpy( result.m_rgchCustomURL, reply.custom_url().c_str(), sizeof( result.m_rgchCustomURL ) );
			result.m_bIncludeSoftware = reply.include_software();
		}
		PostAPICallResult( result );
		return true;
	}

	CProtoBufMsg< CMsgClientDPCheckSpecialSurvey > m_msgRequest{ k_EMsgClientDPCheckSpecialSurvey };
	CProtoBufMsg< CMsgClientDPCheckSpecialSurveyResponse > m_msgReply;
};

class CAPIJobSendSpecialSurveyResponse final : public CAPIJob
{
public:
	CAPIJobSendSpecialSurveyResponse( CUser *pUser, uint32 unSurveyID, std::string_view answers ) : CAPIJob( pUser )
	{
		m_msgRequest.Body().set_survey_id( unSurveyID );
		m_msgRequest.Body().mutable_data()->assign( answers );
	}

private:
	bool BYieldingRunAPIJob() override
	{
		SpecialSurveyResponseResult_t result{ m_msgRequest.Body().survey_id(), k_EResultFail };
		if ( BYieldingSendProtoBufMsgAndWaitForResponse( m_msgRequest, k_EConnectionPriorityMedium, k_cSecSurveyTimeout, &m_msgReply,
				 k_EMsgClientDPSendSpecialSurveyResponseReply ) )
			ReadSurveyReply( m_msgReply.Body(), result );
		PostAPICallResult( result );
		return true;
	}

	CProtoBufMsg< CMsgClientDPSendSpecialSurveyResponse > m_msgRequest{ k_EMsgClientDPSendSpecialSurveyResponse };
	CProtoBufMsg< CMsgClientDPSendSpecialSurveyResponseReply > m_msgReply;
};

// Posts no result: the service answers with two messages of its own, each of which becomes a callback.
class CAPIJobRequestNotifications final : public CAPIJob
{
public:
	explicit CAPIJobRequestNotifications( CUser *pUser ) : CAPIJob( pUser ) {}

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

TavokAPICall_t CUser::RequestSpecialSurvey( uint32 unSurveyID )
{
	return StartAPIJob( new CAPIJobRequestSpecialSurvey( this, unSurveyID ) );
}

TavokAPICall_t CUser::SendSpecialSurveyResponse( uint32 unSurveyID, const void *pvData, int32 cubData )
{
	std::string_view answers( static_cast< const char * >( pvData ), cubData );
	return StartAPIJob( new CAPIJobSendSpecialSurveyResponse( this, unSurveyID, answers ) );
}

void CUser::RequestNotifications()
{
	if ( !GTavokEngine().GetJobMgr().BHasJob( m_jobIDNotifications ) )
		m_jobIDNotifications = StartAPIJob( new CAPIJobRequestNotifications( this ) );
}

#pragma once

// The job that sends one request and waits for one reply. Either body may be a struct or a protobuf class.
//
//	TavokAPICall_t CUser::RequestScore( AppId_t nAppID )
//	{
//		auto *pJob = new CRequestJob< CMsgGetScore, CMsgGetScoreResponse >( this,
//			{ "GetScore", k_EMsgClientGetScore, k_EMsgClientGetScoreResponse },
//			[]( CBaseAPIJob &job, CProtoBufMsg< CMsgGetScoreResponse > *pReply ) {
//				job.PostAPIResult( pReply ? Score_t{ k_EResultOK, pReply->Body().score() } : Score_t{ k_EResultTimeout } );
//			} );
//		pJob->Request().Body().set_app_id( nAppID );
//		return StartAPIJob( pJob );
//	}
//
// The handler runs once, inside the job, unless the user is deleted first; so it may capture the user or a component.
// It gets NULL if the user did not log on in time, or no reply came, or the reply had another id or was damaged.

#include "clientdll/user/base/clientjob.h"
#include "clientdll/user/base/clientmsg.h"

#include <functional>

struct RequestType_t
{
	const char *m_pchJobName;  // a literal
	EMsg m_eRequest;
	EMsg m_eReply;
	EConnectionPriority m_ePriority = k_EConnectionPriorityMedium;  // held while the job waits for the logon
	uint32 m_cSecLogonTimeout = 20;
	uint32 m_cSecReplyTimeout = 0;  // 0: the next multiple of 10 above the logon timeout
};

template < class TRequestBody, class TReplyBody >
class CRequestJob : public CAPIJob
{
public:
	using Request_t = SessionMsg_t< TRequestBody >;
	using Reply_t = SessionMsg_t< TReplyBody >;
	using Handler_t = std::function< void( CBaseAPIJob &job, Reply_t *pReply ) >;

	CRequestJob( CBaseUser *pOwner, const RequestType_t &type, Handler_t fnHandler = {} )
		: CAPIJob( pOwner, type.m_pchJobName ), m_type( type ), m_fnHandler( std::move( fnHandler ) )
	{}

	// Fill it in before starting the job.
	Request_t &Request() { return m_msgRequest; }

protected:
	// A job with steps before or after the request overrides this in place of giving a handler, and calls YieldingAsk.
	bool BYieldingRunAPIJob() override
	{
		Reply_t *pReply = YieldingAsk();
		m_fnHandler( *this, pReply );
		return pReply != NULL;
	}

	[[nodiscard]] Reply_t *YieldingAsk()
	{
		if ( !BYieldingSendRequest( m_msgRequest, m_type.m_ePriority, m_type.m_cSecLogonTimeout ) )
			return NULL;
		if ( m_type.m_cSecReplyTimeout != 0 )
			SetWaitLimit( m_type.m_cSecReplyTimeout );
		return BYieldingWaitForReply( &m_msgReply, m_type.m_eReply ) ? &m_msgReply : NULL;
	}

private:
	const RequestType_t m_type;
	const Handler_t m_fnHandler;
	Request_t m_msgRequest{ m_type.m_eRequest };
	Reply_t m_msgReply = MsgToReceive< Reply_t >();
};

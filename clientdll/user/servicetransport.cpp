#include "clientdll/user/servicetransport.h"

#include "clientdll/cm/cminterface.h"
#include "clientdll/user/user.h"
#include "common/jobs/job.h"
#include "tavokmessages_clientserver.pb.h"

static bool BReport( ETransportError *peError, ETransportError eError, bool bSuccess = false )
{
	if ( peError )
		*peError = eError;
	return bSuccess;
}

// Sends a one-way call for k_GIDNil, and otherwise asks for a reply to that job.
static ETransportError SendCall( CUser &user, const char *pchMethod, const google::protobuf::Message &request, JobID_t jobID )
{
	CProtoBufMsg< CMsgClientServiceMethod > msg( k_EMsgClientServiceMethod );
	if ( !request.IsInitialized() || !request.SerializeToString( msg.Body().mutable_serialized_method() ) )
		return k_ETransportErrorSerializeFailed;

	msg.Body().set_method_name( pchMethod );
	msg.Body().set_one_way( jobID == k_GIDNil );
	if ( jobID != k_GIDNil )
		msg.SetSourceJobID( jobID );
	return user.GetCMInterface().BSendProtoBufMsgIfLoggedOn( msg ) ? k_ETransportErrorNone : k_ETransportErrorNotSent;
}

bool CClientUnifiedServiceTransport::BYieldingSendMethod( const char *pchMethod, const google::protobuf::Message &request,
	google::protobuf::Message *pResponse, ETransportError *peError )
{
	AssertOrReturn( g_pJobCur != NULL, BReport( peError, k_ETransportErrorOther ) );
	if ( ETransportError eError = SendCall( m_user, pchMethod, request, GJobCur().GetJobID() ); eError != k_ETransportErrorNone )
		return BReport( peError, eError );

	// The wait may be the job's last, so no message object lives across it.
	IMsgNetPacket *pPacket = NULL;
	if ( !GJobCur().BYieldingWaitForMsg( &pPacket ) )
		return BReport( peError, k_ETransportErrorNoReply );

	CProtoBufMsg< CMsgClientServiceMethodResponse > msgReply( pPacket );
	GJobCur().ReleaseNetPacket( pPacket );
	if ( msgReply.GetEMsg() != k_EMsgClientServiceMethodResponse || !msgReply.BIsValid() )
		return BReport( peError, k_ETransportErrorNoReply );
	if ( msgReply.Body().method_name() != pchMethod ||
		!pResponse->ParseFromString( msgReply.Body().serialized_method_response() ) )
		return BReport( peError, k_ETransportErrorOther );
	return BReport( peError, ETransportError( msgReply.GetTransportError() ), msgReply.GetEResult() == k_EResultOK );
}

bool CClientUnifiedServiceTransport::BSendNotification(
	const char *pchMethod, const google::protobuf::Message &body, ETransportError *peError )
{
	ETransportError eError = SendCall( m_user, pchMethod, body, k_GIDNil );
	return BReport(
		peError, eError == k_ETransportErrorNotSent ? k_ETransportErrorOther : eError, eError == k_ETransportErrorNone );
}

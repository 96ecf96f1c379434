// What the CM says about the servers behind it. Both messages may come before the logon, and to any kind of user.

#include "clientdll/cm/cminterface.h"
#include "clientdll/engine/tavokengine.h"
#include "clientdll/user/base/messagejob.h"
#include "clientdll/user/base/sessiontickets.h"
#include "common/jobs/jobmgr.h"
#include "tavokmessages_clientserver.pb.h"

namespace
{
#pragma pack( push, 1 )
struct MsgClientServerUnavailable_t
{
	JobID_t m_jobIDSent;  // the job whose request was not served
	EMsg m_eMsgSent;
	EServerType m_eServerTypeUnavailable;  // 0 if none is named
};
#pragma pack( pop )

void OnServersAvailable( CBaseUser &user, CProtoBufMsg< CMsgClientServersAvailable > &msg )
{
	const CMsgClientServersAvailable &body = msg.Body();
	uint32 eAuthServerType =
		body.has_server_type_for_auth_services() ? body.server_type_for_auth_services() : uint32( k_EServerTypeUDS );

	CUtlVector< EServerType > vecServerTypes;
	bool bAuthServerChanged = false;
	for ( const auto &available : body.server_types_available() )
	{
		vecServerTypes.AddToTail( EServerType( available.server() ) );
		bAuthServerChanged |= available.server() == eAuthServerType && available.changed();
	}
	user.GetCMInterface().SetAvailableServices( vecServerTypes );

	// A new authentication server knows none of the user's tickets.
	if ( bAuthServerChanged )
		user.GetSessionTickets().SendAuthListIfLoggedOn();
}

void OnServerUnavailable( CBaseUser &user, CClientMsg< MsgClientServerUnavailable_t > &msg )
{
	// Without the account server there is no logon, so the session tries that again.
	if ( msg.Body().m_eServerTypeUnavailable == k_EServerTypeAM )
		user.GetCMInterface().HandleLogOnFailure( k_EResultServiceUnavailable );
	if ( msg.Body().m_eServerTypeUnavailable != 0 )
		GTavokEngine().GetJobMgr().BTimeOutWaitForMsg( msg.Body().m_jobIDSent );
}

const CMessageJobType s_serversAvailable( "CClientJobServersAvailable", k_EMsgClientServersAvailable, OnServersAvailable );
const CMessageJobType s_serverUnavailable(
	"CClientJobServerUnavailable", k_EMsgClientServerUnavailable, OnServerUnavailable, k_EShortMsgReadsZeros );
}  // namespace

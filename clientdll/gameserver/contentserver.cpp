/*
 * Runs the kind of user that logs on as a content server, asks the service about a user and a
 * content ID, and passes on the verdicts. Requests leave through SendClientContentAuthRequest,
 * while approvals and denials arrive through two static job types and go out as callbacks. No list
 * of open requests is kept here, so a listener has to match a verdict by the IDs in it.
 */
#include "clientdll/gameserver/contentserver.h"

#include "clientdll/cm/cminterface.h"
#include "clientdll/engine/tavokengine.h"
#include "clientdll/user/base/messagejob.h"
#include "common/log/enum_names.h"
#include "common/log/loggroups.h"
#include "public/callbacks/gameserver.h"

namespace
{
constexpr uint32 k_cubMaxLogFile = 128 * 1024;
constexpr int k_nLogLevel = 3;

#pragma pack( push, 1 )
// May be followed by an extension: a uint64 and a uint8.
struct MsgCSUserContentRequest_t
{
	static constexpr EMsg k_eMsg = k_EMsgCSUserContentRequest;
	uint64 m_ulTavokID;
	uint32 m_unContentID;
};

struct MsgCSContentApprove_t
{
	uint64 m_ulTavokID;
	uint32 m_unContentID;
};

struct MsgCSContentDeny_t
{
	uint64 m_ulTavokID;
	uint32 m_unContentID;
	uint32 m_eDenyReason;
};
#pragma pack( pop )

// The callback record has the bytes of the message's body. Another kind of user gets it too, after the assertion.
template < class TRecord, class TBody >
void RelayVerdict( CBaseUser &user, CClientMsg< TBody > &msg )
{
	AssertMsg( user.GetCContentServer(), "CCSClientJob started for msg of type %s, got account type %s",
		PchMsgNameFromEMsg( msg.GetEMsg() ), PchNameFromEAccountType( user.GetTavokID().GetEAccountType() ) );
	// std::bit_cast compiles only if both types have the same size, so a field added to just one
	// of them breaks the build. An approval has 8 + 4 = 12 bytes, a denial 16.
	user.PostCallbackToAll( std::bit_cast< TRecord >( msg.Body() ) );
}

const CMessageJobType s_approve(
	"CSApprove", k_EMsgCSUserContentApprove, RelayVerdict< CSContentApproved_t, MsgCSContentApprove_t > );
const CMessageJobType s_deny( "CSDeny", k_EMsgCSUserContentDeny, RelayVerdict< CSContentDenied_t, MsgCSContentDeny_t > );
}  // namespace

CContentServer::CContentServer( HTavokUser hTavokUser )
	: CBaseUser( hTavokUser ), m_ContentServerLog( "contentserver_log", k_ELogGroupClient, k_cubMaxLogFile, k_nLogLevel )
{
	m_ContentServerLog.Log( "Log session started\n" );
}

CContentServer::~CContentServer()
{
	if ( m_ContentServerLog.BIsOpen() )
		m_ContentServerLog.Log( "Log session ended", true );
}

void CContentServer::LogOn( uint32 unContentServerID )
{
	CTavokID tavokID( unContentServerID, 0, GTavokEngine().GetConnectedUniverse(), k_EAccountTypeContentServer );
	// The ID has to be in place before LogOn below, which is called whether or not it was set
	// here.
	if ( GetCMInterface().BMakeReadyForLogOn() )
		GetCMInterface().SetTavokID( tavokID );
	GetCMInterface().LogOn();
	RaiseConnectionPriority( k_EConnectionPriorityHigh );
}

uint32 CContentServer::RaiseConnectionPriority( EConnectionPriority ePriority )
{
	return CBaseUser::RaiseConnectionPriority( ePriority );
}

bool CContentServer::SendClientContentAuthRequest(
	CTavokID tavokID, uint32 unContentID, bool bWithExtension, uint64 ulExtension, bool bExtensionFlag )
{
	CClientMsg< MsgCSUserContentRequest_t > msg;
	msg.Body() = { tavokID.ToUint64(), unContentID };
	if ( bWithExtension )
	{
		// Order and widths matter, as no field says that an extension follows. It adds 8 + 1 bytes
		// to a body of 12, which makes 21.
		msg.AddUintData( ulExtension );
		msg.AddUintData( uint8( bExtensionFlag ) );
	}
	// The result concerns the sending only. The verdict comes later, as a callback.
	return GetCMInterface().BSendClientMsgIfLoggedOn( msg );
}

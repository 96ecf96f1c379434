#include "clientdll/gameserver/gamecoordinator.h"

#include "clientdll/user/base/messagejob.h"
#include "clientdll/user/user.internal.h"
#include "core0/system.h"
#include "core1/validate.h"
#include "public/callbacks/gameserver.h"
#include "tavokmessages_clientserver.pb.h"

#include <algorithm>

namespace
{
// Hosts can read a setting's flags. The library itself gives this bit no meaning.
constexpr int64 k_nFlagsGCNameOverride = int64( 1 ) << 47;
ConVar s_GCNameOverride(
	"@GCNameOverride", "", k_nFlagsGCNameOverride, "The game coordinator to talk to, in place of the app's usual one" );

#pragma pack( push, 1 )
struct MsgClientGCMsgFailed_t
{
	AppId_t m_unAppID;
};
#pragma pack( pop )

void OnMessageFromCoordinator( CBaseUser &user, CProtoBufMsg< CMsgGCClient > &msg )
{
	const CMsgGCClient &body = msg.Body();
	if ( body.gcname() == s_GCNameOverride.GetString() )
		user.GetGameCoordinator().OnMessageReceived( body.appid(), body.msgtype(), body.payload().data(), body.payload().size() );
}

void OnMessageFailed( CBaseUser &user, CClientMsg< MsgClientGCMsgFailed_t > &msg )
{
	user.PostCallbackToApp( msg.Body().m_unAppID, GCSendFailed_t() );
}

const CMessageJobType s_received( "CClientJobGCMessageReceived", k_EMsgClientFromGC, OnMessageFromCoordinator );
const CMessageJobType s_failed( "CClientJobGCMessageFailed", k_EMsgClientGCMsgFailed, OnMessageFailed );

AppId_t OrAppOfCurrentPipe( AppId_t unAppID )
{
	return unAppID != k_uAppIdInvalid ? unAppID : GTavokEngine().GetAppIDForCurrentPipe();
}

EGCResult RefuseMessage( const char *pchWhy )
{
	if ( g_bAPIDebuggingActive )
		APIWarning( "ITavokGameCoordinator::SendMessage %s.", pchWhy );
	return k_EGCResultInvalidMessage;
}
}  // namespace

EGCResult CClientGameCoordinator::SendMessage( AppId_t unAppID, uint32 unMsgType, const void *pvData, int32 cubData )
{
	unAppID = OrAppOfCurrentPipe( unAppID );
	if ( unAppID == k_uAppIdInvalid )
		return RefuseMessage( "for invalid AppID" );
	if ( cubData <= 0 )
		return RefuseMessage( "does not accept length 0 messages" );

	CProtoBufMsg< CMsgGCClient > msg( k_EMsgClientToGC );
	msg.Body().set_appid( unAppID );
	msg.Body().set_msgtype( unMsgType );
	msg.Body().set_payload( pvData, cubData );
	if ( *s_GCNameOverride.GetString() )
		msg.Body().set_gcname( s_GCNameOverride.GetString() );
	if ( m_pUser->GetCMInterface().BSendProtoBufMsgIfLoggedOn( msg ) )
		return k_EGCResultOK;

	// A game may repeat its message in every frame. While the service refuses its clients, they must not try at that rate.
	if ( m_stNextHurriedReconnect.GetMicroSecsPassed() >= 0 )
	{
		m_stNextHurriedReconnect.SetToServerTimePlus( int64( WeakRandomFloat( 5, 15 ) * 1'000'000 ) );
		m_pUser->GetCMInterface().ScheduleImmediateReconnect();
	}
	return k_EGCResultNotLoggedOn;
}

void CClientGameCoordinator::OnMessageReceived( AppId_t unAppID, uint32 unMsgType, const void *pvData, uint32 cubData )
{
	// A running app may have no queue: if two copies of it run, the end of either copy unregisters the app.
	CUser *pClientUser = m_pUser->GetCUser();
	if ( !m_mapMessageQueues.HasElement( unAppID ) &&
		!( pClientUser && pClientUser->BIsGameRunning( CGameID::FromAppID( unAppID ) ) ) )
		return;

	CGCMessage message{ unMsgType, {} };
	message.m_memory.SetFromArray( static_cast< const uint8 * >( pvData ), cubData );
	Queue_t &queue = m_mapMessageQueues.FindOrInsert( unAppID );
	queue.AddToTail( std::move( message ) );
	m_pUser->PostCallbackToApp( unAppID, GCMessageQueued_t{ uint32( queue.Element( queue.Head() ).m_memory.Count() ) } );
}

void CClientGameCoordinator::OnAccountChanged( CTavokID )
{
	for ( auto &[unAppID, queue] : m_mapMessageQueues )
		queue.RemoveAll();
}

// Returns NULL if no message waits for the app.
CClientGameCoordinator::Queue_t *CClientGameCoordinator::FindQueueWithMessages( AppId_t unAppID )
{
	Queue_t *pQueue = m_mapMessageQueues.FindElement( OrAppOfCurrentPipe( unAppID ) );
	return pQueue && !pQueue->IsEmpty() ? pQueue : NULL;
}

bool CClientGameCoordinator::IsMessageAvailable( AppId_t unAppID, uint32 *pcubMsgSize )
{
	const Queue_t *pQueue = FindQueueWithMessages( unAppID );
	*pcubMsgSize = pQueue ? pQueue->Element( pQueue->Head() ).m_memory.Count() : 0;
	return pQueue != NULL;
}

EGCResult CClientGameCoordinator::RetrieveMessage(
	AppId_t unAppID, uint32 *punMsgType, void *pvDest, int32 cubDest, uint32 *pcubMsgSize )
{
	*pcubMsgSize = 0;
	Queue_t *pQueue = FindQueueWithMessages( unAppID );
	if ( !pQueue )
		return k_EGCResultNoMessage;
	if ( pQueue->Element( pQueue->Head() ).m_memory.Count() > cubDest )
		return k_EGCResultBufferTooSmall;

	const CGCMessage message = pQueue->PopHead();
	*punMsgType = message.m_unMsgType;
	*pcubMsgSize = message.m_memory.Count();
	std::ranges::copy( message.m_memory, static_cast< uint8 * >( pvDest ) );
	return k_EGCResultOK;
}

DEFINE_VALIDATE( CClientGameCoordinator, m_mapMessageQueues )

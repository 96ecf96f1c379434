// From an interface call on a pipe to the object that implements the interface, and API debug text on its way back.

#include "clientdll/apps/info/userappinfo.h"
#include "clientdll/apps/userappmanager.h"
#include "clientdll/cloud/userremotestorage.h"
#include "clientdll/content/builder/depotbuilder.h"
#include "clientdll/engine/config/configstore.h"
#include "clientdll/engine/tavokengine.h"
#include "clientdll/friends/userfriends.h"
#include "clientdll/gameserver/clientgamestats.h"
#include "clientdll/gameserver/contentserver.h"
#include "clientdll/gameserver/gamecoordinator.h"
#include "clientdll/gameserver/gameserver.h"
#include "clientdll/ipc/remoting.h"
#include "clientdll/p2p/clientnetworkingapi.h"
#include "clientdll/screenshots/userscreenshots.h"
#include "clientdll/stats/userstats.h"
#include "clientdll/user/user.h"
#include "clientdll/voice/clientaudio.h"
#include "clientdll/web/clienthttp.h"
#include "common/ipc/pipes.h"

#include <mutex>

namespace
{
// The kinds of user that the table of interfaces names.
enum class EOwner
{
	unknown,  // no interface has this id
	none,
	any,
	CUser,
	CGameServer,
	CContentServer,
};

EOwner GetOwnerOfInterface( uint8 nInterface )
{
	switch ( nInterface )
	{
#define OWNER_CASE( nID, Interface, User, Object )                                                                               \
	case nID:                                                                                                                    \
		return EOwner::User;
		FOR_EACH_REMOTED_INTERFACE( OWNER_CASE )
#undef OWNER_CASE
	default:
		return EOwner::unknown;
	}
}

bool BIsUserOfKind( CBaseUser &user, EOwner eOwner )
{
	return eOwner == EOwner::any || ( eOwner == EOwner::CUser && user.GetCUser() ) ||
		( eOwner == EOwner::CGameServer && user.GetCGameServer() ) ||
		( eOwner == EOwner::CContentServer && user.GetCContentServer() );
}

// The reply to a call that nobody can serve: its caller reads 0 for every result. Without a reply, a game that calls with the
// handle of its game server, or of a user that is gone, would stand still for 180 seconds.
bool BReplyWithoutResults( CUtlBuffer &bufOut )
{
	bufOut.PutUnsignedChar( k_EClientCommandInterface );
	return true;
}

// The user is of the kind that owns the interface. Each component has its line here.
void DispatchToUser( uint8 nInterface, CBaseUser &user, CUtlBuffer &bufIn, CUtlBuffer &bufOut )
{
	switch ( nInterface )
	{
	case IClientUser::k_nInterfaceID:
		return DispatchIClientUser( user.GetCUser(), bufIn, bufOut );
	case IClientBilling::k_nInterfaceID:
		return DispatchIClientBilling( user.GetCUser(), bufIn, bufOut );
	case IClientMatchmaking::k_nInterfaceID:
		return DispatchIClientMatchmaking( user.GetCUser(), bufIn, bufOut );
	case IClientFriends::k_nInterfaceID:
		return DispatchIClientFriends( &user.GetCUser()->UserFriends(), bufIn, bufOut );
	case IClientApps::k_nInterfaceID:
		return DispatchIClientApps( &user.GetCUser()->GetAppInfo(), bufIn, bufOut );
	case IClientUserStats::k_nInterfaceID:
		return DispatchIClientUserStats( user.UserStats(), bufIn, bufOut );
	case IClientNetworking::k_nInterfaceID:
		return DispatchIClientNetworking( &user.GetClientNetworkingAPI(), bufIn, bufOut );
	case IClientAppManager::k_nInterfaceID:
		return DispatchIClientAppManager( &user.GetCUser()->GetAppManager(), bufIn, bufOut );
	case IClientGameServer::k_nInterfaceID:
		return DispatchIClientGameServer( user.GetCGameServer(), bufIn, bufOut );
	case IClientGameServerStats::k_nInterfaceID:
		return DispatchIClientGameServerStats( user.UserStats(), bufIn, bufOut );
	case IClientContentServer::k_nInterfaceID:
		return DispatchIClientContentServer( user.GetCContentServer(), bufIn, bufOut );
	case IClientGameCoordinator::k_nInterfaceID:
		return DispatchIClientGameCoordinator( &user.GetGameCoordinator(), bufIn, bufOut );
	case IClientGameStats::k_nInterfaceID:
		return DispatchIClientGameStats( &user.GetGameStats(), bufIn, bufOut );
	case IClientRemoteStorage::k_nInterfaceID:
		return DispatchIClientRemoteStorage( &user.GetCUser()->GetRemoteStorage(), bufIn, bufOut );
	case IClientScreenshots::k_nInterfaceID:
		return DispatchIClientScreenshots( &user.GetCUser()->GetScreenshots(), bufIn, bufOut );
	case IClientDepotBuilder::k_nInterfaceID:
		return DispatchIClientDepotBuilder( &user.GetCUser()->GetDepotBuilder(), bufIn, bufOut );
	case IClientConfigStore::k_nInterfaceID:
		return DispatchIClientConfigStore( &user.GetConfigStore(), bufIn, bufOut );
	case IClientAudio::k_nInterfaceID:
		return DispatchIClientAudio( &user.GetCUser()->GetClientAudio(), bufIn, bufOut );
	case IClientHTTP::k_nInterfaceID:
		return DispatchIClientHTTP( &user.GetClientHTTP(), bufIn, bufOut );
	default:
		// A new interface of the table lacks its line above.
		AssertMsg( false, "Interface type not found" );
		BReplyWithoutResults( bufOut );
	}
}

bool BDispatchUserCall( uint8 nInterface, CBaseUser &user, CUtlBuffer &bufIn, CUtlBuffer &bufOut )
{
	const EOwner eOwner = GetOwnerOfInterface( nInterface );
	AssertAsOrReturn( eOwner != EOwner::unknown, "Interface type not found", true );
	if ( !BIsUserOfKind( user, eOwner ) )
	{
		AssertMsg( nInterface == IClientApps::k_nInterfaceID, "Narrowing inPtr to toClass returned NULL." );
		return BReplyWithoutResults( bufOut );
	}

	DispatchToUser( nInterface, user, bufIn, bufOut );
	return true;
}
}  // namespace

bool CTavokEngine::HandleInterfaceCall( CUtlBuffer &bufIn, CUtlBuffer &bufOut )
{
	const uint8 nInterface = bufIn.GetUnsignedChar();
	const HTavokUser hUser = bufIn.GetInt();
	if ( nInterface == IClientUtils::k_nInterfaceID )
	{
		AssertAs( hUser == k_hTavokUserInvalid,
			"( k_EClientInterfaceUtils == ubClientInterface && hTavokUser == 0 ) || "
			"( k_EClientInterfaceUtils != ubClientInterface )" );
		DispatchIClientUtils( this, bufIn, bufOut );
		return true;
	}

	CBaseUser *pBaseUser = FindUser( hUser );
	AssertOrReturn( pBaseUser, BReplyWithoutResults( bufOut ) );

	m_pUserBeingServed = pBaseUser;
	SendPendingAPIDebugText();
	const bool bReply = BDispatchUserCall( nInterface, *pBaseUser, bufIn, bufOut );
	m_pUserBeingServed = NULL;
	return bReply;
}

void CTavokEngine::SetAPIDebuggingActive( bool bActive, bool bVerbose )
{
	g_bAPIDebuggingVerbose = bActive && bVerbose;
	g_bAPIDebuggingActive = bActive;

	std::lock_guard lock( m_mutexAPIDebug );
	m_hAPIDebuggingPipe = bActive ? GetServicedPipe() : k_hTavokPipeInvalid;
}

void CTavokEngine::SpewAPIDebugText( const char *pchText )
{
	std::lock_guard lock( m_mutexAPIDebug );
	if ( m_hAPIDebuggingPipe == k_hTavokPipeInvalid )
		return;

	// Text can follow a reply only. Outside the calls of one of the pipe's users, it waits for the next such call.
	if ( !ThreadInMainThread() || GetCurrentServerPipe() != m_hAPIDebuggingPipe || !m_pUserBeingServed )
	{
		m_strPendingAPIDebugText += pchText;
		return;
	}

	CServerPipe *pServerPipe = GetServerPipe( m_hAPIDebuggingPipe );
	if ( pServerPipe && !BIsNotRunning() && m_pUserBeingServed->BHasServerPipe( m_hAPIDebuggingPipe ) )
		pServerPipe->AddDebugText( pchText );
}

void CTavokEngine::SendPendingAPIDebugText()
{
	std::lock_guard lock( m_mutexAPIDebug );
	if ( !m_strPendingAPIDebugText.IsEmpty() && GetCurrentServerPipe() == m_hAPIDebuggingPipe )
		SpewAPIDebugText( CUtlString( std::move( m_strPendingAPIDebugText ) ) );
}

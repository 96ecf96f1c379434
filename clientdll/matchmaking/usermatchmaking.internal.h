#pragma once

// What the source files of CUserMatchmaking share.

#include "clientdll/cm/cminterface.h"
#include "clientdll/engine/tavokengine.h"
#include "clientdll/engine/warngame.h"
#include "clientdll/friends/userfriends.h"
#include "clientdll/matchmaking/usermatchmaking.h"
#include "clientdll/user/base/requestjob.h"
#include "clientdll/user/user.h"
#include "public/callbacks/matchmaking.h"
#include "tavokmessages_clientserver.pb.h"

// The service routes a lobby message by the app id in its header.
template < class TMsg >
void AddressToApp( TMsg &msg, AppId_t nAppID )
{
	msg.SetRoutingAppID( nAppID );
	msg.Body().set_app_id( nAppID );
}

template < class TMsg >
bool CUserMatchmaking::BSend( TMsg &msg, CTavokID tavokIDLobby )
{
	AddressToApp( msg, m_nAppID );
	msg.Body().set_tavok_id_lobby( tavokIDLobby.ToUint64() );
	return m_user.GetCMInterface().BSendProtoBufMsgIfLoggedOn( msg );
}

// Games of the first interface versions have no call handles, so each result is also posted as a callback.
inline void PostLobbyResult( CUser &user, CBaseAPIJob &job, const CTavokCallback &result )
{
	job.PostAPIResult( result );
	user.PostCallbackToPipe( job.GetHTavokPipe(), result );
}

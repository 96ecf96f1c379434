#pragma once

// For the entries that feed the networking API of a running engine.

#include "clientdll/engine/tavokengine.h"
#include "clientdll/p2p/clientnetworkingapi.h"
#include "clientdll/user/base/baseuser.h"
#include "interfaces/iclientnetworking.h"
#include "tests/fixture/memorytransport.h"
#include "tests/fixture/world.h"
#include "tests/support/spewcapture.h"

// Runs a function of ( CClientNetworkingAPI &, SNetListenSocket_t ) on the main loop, with a fresh listen socket on the
// virtual port 7 of app 0.
template < class TFunc >
bool BWithListenSocket( TFunc fn )
{
	CWorld::Shared();
	static CUseMemoryTransport s_memoryTransport;
	static CClient s_client = CClient::Local();

	IClientNetworking &networking = s_client.Get( &IClientEngine::GetIClientNetworking );
	const SNetListenSocket_t hListen = networking.CreateListenSocket( 7, 0, 0, true );
	bool bResult = false;
	CSpewCapture spew;
	OnEngine( [&] { bResult = fn( GTavokEngine().FindUser( s_client.GetUser() )->GetClientNetworkingAPI(), hListen ); } );
	networking.DestroyListenSocket( hListen, false );
	s_client.TakeCallbackIDs();
	return bResult;
}

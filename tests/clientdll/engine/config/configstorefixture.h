#pragma once

#include "clientdll/engine/config/configstore.h"
#include "clientdll/engine/tavokengine.h"
#include "clientdll/user/base/baseuser.h"
#include "public/callbacks/configstore.h"
#include "tests/fixture/world.h"
#include "tests/support/matchers.h"
#include "tests/support/spewcapture.h"

#include <filesystem>

constexpr EConfigStore k_eInstall = k_EConfigStoreInstall;
constexpr EConfigStore k_eRoaming = k_EConfigStoreUserRoaming;
constexpr EConfigStore k_eLocal = k_EConfigStoreUserLocal;

// The stores of a client's user, through its pipe.
inline IClientConfigStore &StoreOf( const CClient &client )
{
	return client.Get( &IClientEngine::GetIClientConfigStore );
}

// The engine's own object for them, on the main loop.
inline void OnStore( const CClient &client, const std::function< void( CConfigStore & ) > &fn )
{
	OnEngine( [&] { fn( GTavokEngine().FindUser( client.GetUser() )->GetConfigStore() ); } );
}

// Starts an engine whose user is logged on.
inline CClient LoggedOn( const std::string &strAccount = "alice" )
{
	CClient client = CClient::Local();
	client.LogOn( strAccount );
	return client;
}

// A file in the config folder of the service's first account.
inline std::string UserFile( const std::string &strName )
{
	return BasePath( "userdata/1001/config/" + strName );
}

class CConfigStoreWorld : public testing::Test, public CWorld
{
protected:
	CConfigStoreWorld() { Service( "account alice" ); }
};

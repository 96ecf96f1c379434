#pragma once

// The world of the tests of CUser: the accounts "alice" and "bob", and a user interface with a user who is logged off.

#include "clientdll/engine/tavokengine.h"
#include "clientdll/user/user.h"
#include "core1/convar.h"
#include "public/callbacks/chat.h"
#include "public/callbacks/billing.h"
#include "public/callbacks/configstore.h"
#include "public/callbacks/user.h"
#include "tests/fixture/world.h"
#include "tests/support/matchers.h"
#include "tests/support/spewcapture.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

inline constexpr CGameID k_game = CGameID::FromAppID( 480 );

// Calls a function with the engine's own user object, on the main loop.
inline void OnUser( const std::function< void( CUser & ) > &fn )
{
	OnEngine( [&] { fn( *GTavokEngine().FindFirstClientUser() ); } );
}

// What a method of IClientUser that fills a buffer gives; "(false)" if it fails.
inline std::string StringFrom( const CClient &client, bool ( IClientUser::*pfnGet )( char *, int32 ) )
{
	char rgch[1024] = {};
	return ( client.User().*pfnGet )( rgch, sizeof( rgch ) ) ? rgch : "(false)";
}

// Takes a client's callbacks and returns their ids, without those that come by themselves: when the settings are saved,
// and in a user's first frame.
inline std::vector< int > TakeIDs( CClient &client )
{
	std::vector< int > vecIDs = client.TakeCallbackIDs();
	std::erase( vecIDs, int( ConfigStoreChanged_t::k_iCallback ) );
	std::erase( vecIDs, int( PushToTalkKeyChanged_t::k_iCallback ) );
	return vecIDs;
}

inline void RunCommand( const char *pchLine )
{
	CConCommandArgs args;
	args.Tokenize( pchLine );
	static_cast< ConCommand * >( FindConCommandBase( args.GetCommand() ) )->Dispatch( 0, args );
}

class CUserWorld : public testing::Test, public CWorld
{
protected:
	// Also waits for the messages that follow a logon, and drops their callbacks.
	void LogOn( const std::string &strAccount )
	{
		m_ui.LogOn( strAccount );
		Settle();
		m_ui.TakeCallbackIDs();
	}

	IClientUser &User() const { return m_ui.User(); }
	IClientBilling &Billing() const { return m_ui.Get( &IClientEngine::GetIClientBilling ); }

	const CTavokID m_idAlice{ std::stoull( Service( "account alice" ) ) };
	const CTavokID m_idBob{ std::stoull( Service( "account bob" ) ) };
	CClient m_ui = CClient::Global();
};

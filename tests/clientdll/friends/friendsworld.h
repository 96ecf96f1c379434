#pragma once

// The world of the tests of friends and chat: alice's user interface, which shows friends, and the accounts "bob" and
// "carol", whom the service plays.

#include "clientdll/friends/userfriends.h"
#include "public/callbacks/friends.h"
#include "tests/clientdll/user/userworld.h"
#include "tests/support/files.h"

#include <filesystem>

inline constexpr AppId_t k_nGame = 480;

inline IClientFriends &FriendsOf( const CClient &client )
{
	return client.Get( &IClientEngine::GetIClientFriends );
}

inline std::string Text( CTavokID tavokID )
{
	return std::to_string( tavokID.ToUint64() );
}

inline void PrintTo( const CTavokID &tavokID, std::ostream *pStream )
{
	*pStream << tavokID.FormatText();
}

// A request for friendship waits for a picture, and the blank one comes with the installation.
inline void InstallBlankAvatars()
{
	std::filesystem::copy( BuiltPath( "graphics" ), HomePath( "graphics" ),
		std::filesystem::copy_options::recursive | std::filesystem::copy_options::skip_existing );
}

// Takes the changes of one user that have been announced, as one mask.
inline uint32 TakeChanges( CClient &client, CTavokID tavokID )
{
	uint32 unChanges = 0;
	for ( const PersonaStateChange_t &change : client.TakeAll< PersonaStateChange_t >() )
		unChanges |= change.m_tavokID == tavokID ? change.m_unChangeFlags : 0;
	return unChanges;
}

class CFriendsWorld : public CUserWorld
{
protected:
	CFriendsWorld()
	{
		InstallBlankAvatars();
		User().SetSelfAsPrimaryChatDestination();
	}

	// The second round trip brings the service's answer to the user's status.
	void SignIn( const std::string &strAccount = "alice" )
	{
		m_ui.LogOn( strAccount );
		Settle();
		Settle();
		m_ui.TakeCallbackIDs();
	}

	// Runs a command of the service, and waits until the client has handled what it sent.
	void Play( const std::string &strCommand )
	{
		Service( strCommand );
		Settle();
	}

	// The same, for a command that makes the client assert. Returns what the client has printed.
	std::string PlayAndListen( const std::string &strCommand )
	{
		CSpewCapture spew;
		Play( strCommand );
		return spew.Take();
	}

	// Breaks the connection, calls the function, and lets the client come back.
	void Reconnect( const std::function< void() > &fnMeanwhile )
	{
		Service( "once ClientLogon hold; usual" );
		const int cLogons = std::stoi( Service( "count ClientLogon" ) );
		Service( "drop" );
		m_ui.WaitFor< TavokServersDisconnected_t >();
		fnMeanwhile();
		AdvanceUntil( [&] { return std::stoi( Service( "count ClientLogon" ) ) > cLogons; }, 3000, 0.5 );
		Service( "release ClientLogon" );
		m_ui.WaitFor< TavokServersConnected_t >();
	}

	CTavokID ID( const std::string &strCommand ) { return CTavokID( std::stoull( Service( strCommand ) ) ); }
	IClientFriends &Friends() const { return FriendsOf( m_ui ); }

	void StartGame()
	{
		OnUser( []( CUser &user ) { user.GetRunningGames().UpdateClientGame( { CGameID::FromAppID( k_nGame ) } ); } );
	}

	const CTavokID m_idCarol = ID( "account carol" );
};

// The smallest host: a client process that logs a player on, and runs a game. docs/embedding.md tells what else a host does.
//
//	g++ -m32 -std=c++20 host.cpp $( pkg-config --cflags --libs tavokclient ) -o host
//	./host alice 10 ./game      reads the password from the standard input
//
// "tavok.cfg" and "tavok_dev.cfg" in the working directory point it at a service.

#include "interfaces/iclientengine.h"
#include "interfaces/iclientfriends.h"
#include "interfaces/iclientremotestorage.h"
#include "interfaces/iclientuser.h"
#include "interfaces/iclientutils.h"
#include "public/callbacks/billing.h"
#include "public/callbacks/session.h"
#include "public/client_capi.h"

#include <chrono>
#include <future>
#include <iostream>
#include <stdlib.h>
#include <string.h>
#include <string>

using namespace std::chrono_literals;

// The engine, which runs on a thread of this process, and its user. Games of the same machine attach to them.
class CSession
{
public:
	CSession()
		: m_pEngine( static_cast< IClientEngine * >( CreateInterface( "CLIENTENGINE_INTERFACE_VERSION002", nullptr ) ) ),
		  m_hUser( m_pEngine->CreateGlobalUser( &m_hPipe ) )
	{}

	~CSession()
	{
		m_pEngine->ReleaseUser( m_hPipe, m_hUser );
		m_pEngine->BReleaseTavokPipe( m_hPipe );
		m_pEngine->BShutdownIfAllPipesClosed();
	}

	IClientUser &User() const { return *m_pEngine->GetIClientUser( m_hUser, m_hPipe, "" ); }
	IClientFriends &Friends() const { return *m_pEngine->GetIClientFriends( m_hUser, m_hPipe, "" ); }
	IClientRemoteStorage &Storage() const { return *m_pEngine->GetIClientRemoteStorage( m_hUser, m_hPipe, "" ); }
	IClientUtils &Utils() const { return *m_pEngine->GetIClientUtils( m_hPipe, "" ); }

	// Runs one frame. A real host shows its user what has happened.
	void TakeCallbacks()
	{
		std::this_thread::sleep_for( 10ms );
		for ( CallbackMsg_t msg; Tavok_BGetCallback( m_hPipe, &msg ); Tavok_FreeLastCallback( m_hPipe ) )
		{
			if ( msg.m_iCallback == LicensesUpdated_t::k_iCallback )
				m_bReady = true;
			if ( msg.m_iCallback == TavokServerConnectFailure_t::k_iCallback )
				memcpy( &m_failure, msg.m_pubParam, sizeof( m_failure ) );
		}
	}

	// Waits until the service has accepted the logon and told what the player owns.
	bool BLogOn( const char *pchAccount, const char *pchPassword )
	{
		User().SetLoginInformation( pchAccount, pchPassword, false );
		User().LogOn( false, CTavokID( 0, Utils().GetConnectedUniverse(), k_EAccountTypeIndividual ) );
		while ( !m_bReady && m_failure.m_eResult == EResult() )
			TakeCallbacks();
		return m_bReady;
	}

	EResult GetFailure() const { return m_failure.m_eResult; }

	// Brings the game's files of the cloud and of this machine into line.
	void SynchronizeCloud( AppId_t unAppID, bool bDownload )
	{
		Storage().SynchronizeApp( unAppID, bDownload, !bDownload );
		while ( Storage().IsAppSyncInProgress( unAppID ) )
			TakeCallbacks();
	}

private:
	IClientEngine *const m_pEngine;
	HTavokPipe m_hPipe = 0;
	const HTavokUser m_hUser;
	bool m_bReady = false;
	TavokServerConnectFailure_t m_failure;
};

int main( int argc, char **argv )
{
	std::string strPassword;
	if ( argc != 4 || !getline( std::cin, strPassword ) )
	{
		std::cerr << "use: host ACCOUNT APPID COMMAND, with the password on the standard input\n";
		return 2;
	}

	CSession session;
	if ( !session.BLogOn( argv[1], strPassword.c_str() ) )
	{
		std::cerr << "The logon failed with result " << session.GetFailure() << ".\n";
		return 1;
	}

	// Without a pipe that takes chats, friends see the player offline.
	session.User().SetSelfAsPrimaryChatDestination();
	session.Friends().SetPersonaState( k_EPersonaStateOnline );

	const AppId_t unAppID = strtoul( argv[2], nullptr, 10 );
	session.SynchronizeCloud( unAppID, true );
	const std::string strCommand = "export TavokAppId=" + std::to_string( unAppID ) + "; " + argv[3];
	const auto game = std::async( std::launch::async, [&] { return system( strCommand.c_str() ); } );
	while ( game.wait_for( 0s ) != std::future_status::ready )
		session.TakeCallbacks();
	session.SynchronizeCloud( unAppID, false );
	return 0;
}

// The smallest host: a client process that logs a player on, and runs a game. docs/embedding.md tells what else a host does.
//
//	g++ -m32 -std=c++20 host.cpp $( pkg-config --cflags --libs tavokclient ) -o host
//	./host alice 10 ./game      reads the password from the standard input, and later which saves to keep
//
// "tavok.cfg" and "tavok_dev.cfg" in the working directory point it at a service.

#include "interfaces/iclientengine.h"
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

// The app whose cloud files are the client's own, such as the favorite servers: @AppIDClient in "tavok_dev.cfg".
constexpr AppId_t k_unClientApp = 900001;

static std::string ReadLine()
{
	std::string strLine;
	getline( std::cin, strLine );
	return strLine;
}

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
		// The last messages must reach the service before the user is released. One of them shows friends that the player leaves.
		User().LogOff();
		while ( m_bConnected )
			TakeCallbacks();

		m_pEngine->ReleaseUser( m_hPipe, m_hUser );
		m_pEngine->BReleaseTavokPipe( m_hPipe );
		m_pEngine->BShutdownIfAllPipesClosed();
	}

	IClientUser &User() const { return *m_pEngine->GetIClientUser( m_hUser, m_hPipe, "" ); }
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
			if ( msg.m_iCallback == TavokServersConnected_t::k_iCallback )
				m_bConnected = true;
			if ( msg.m_iCallback == TavokServersDisconnected_t::k_iCallback )
				m_bConnected = false;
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

	// Runs a function that takes its time, and takes callbacks meanwhile.
	template < class Function >
	auto Await( Function Run )
	{
		auto result = std::async( std::launch::async, Run );
		while ( result.wait_for( 0s ) != std::future_status::ready )
			TakeCallbacks();
		return result.get();
	}

	// Brings the app's files of the cloud and of this machine into line.
	void SynchronizeCloud( AppId_t unAppID, bool bDownload )
	{
		Storage().SynchronizeApp( unAppID, bDownload, !bDownload );
		WaitForCloud( unAppID );
	}

	// The same for a game's saves. If they have changed on both sides, none is transferred until the player has chosen one.
	void SynchronizeSaves( AppId_t unAppID, bool bDownload )
	{
		if ( Storage().GetRemoteStorageSyncState( unAppID ) == k_ERemoteStorageSyncStateDisabled )
			return;  // the game has no cloud, or the player has switched it off
		do
			SynchronizeCloud( unAppID, bDownload );
		while ( BResolveConflict( unAppID ) );
	}

private:
	void WaitForCloud( AppId_t unAppID )
	{
		while ( Storage().IsAppSyncInProgress( unAppID ) )
			TakeCallbacks();
	}

	// Returns false if there is no conflict, or no answer. The next synchronization then asks again.
	bool BResolveConflict( AppId_t unAppID )
	{
		if ( Storage().GetRemoteStorageSyncState( unAppID ) != k_ERemoteStorageSyncStateConflict )
			return false;

		std::cout << "This computer and the cloud both have new saves. Which shall stay, \"here\" or \"cloud\"?" << std::endl;
		const std::string strAnswer = Await( ReadLine );
		if ( strAnswer != "here" && strAnswer != "cloud" )
			return false;

		Storage().ResolveSyncConflict( unAppID, strAnswer == "here" );
		WaitForCloud( unAppID );
		return true;
	}

	IClientEngine *const m_pEngine;
	HTavokPipe m_hPipe = 0;
	const HTavokUser m_hUser;
	bool m_bReady = false;
	bool m_bConnected = false;
	TavokServerConnectFailure_t m_failure;
};

int main( int argc, char **argv )
{
	const std::string strPassword = argc == 4 ? ReadLine() : "";
	if ( strPassword.empty() )  // a logon without one would wait for it without end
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

	// Friends see the player offline until some host takes the chats.
	session.User().SetSelfAsPrimaryChatDestination();

	const AppId_t unAppID = strtoul( argv[2], nullptr, 10 );
	session.SynchronizeCloud( k_unClientApp, true );
	session.SynchronizeSaves( unAppID, true );
	const std::string strCommand = "export TavokAppId=" + std::to_string( unAppID ) + "; " + argv[3];
	session.Await( [&] { return system( strCommand.c_str() ); } );
	session.Await( [] { std::this_thread::sleep_for( 1s ); } );  // until the service has the game's last stats
	session.SynchronizeSaves( unAppID, false );
	session.SynchronizeCloud( k_unClientApp, false );
	return 0;
}

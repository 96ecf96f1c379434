// The smallest game. It attaches to the client that runs on this machine, lists the player's friends, saves to the cloud and
// unlocks an achievement. docs/embedding.md walks through it.
//
//	g++ -m32 -std=c++20 game.cpp $( pkg-config --cflags --libs tavokclient ) -o game
//	TavokAppId=10 ./game

#include "public/callbacks/stats.h"
#include "public/client_capi.h"
#include "published/itavokclient.h"
#include "published/itavokfriends.h"
#include "published/itavokremotestorage.h"
#include "published/itavokuserstats.h"

#include <chrono>
#include <optional>
#include <stdio.h>
#include <string.h>
#include <thread>

// The game's pipe to the client, and the player behind it.
class CConnection
{
public:
	CConnection()
		: m_pClient( static_cast< ITavokClient012 * >( CreateInterface( ITavokClient012::k_pchInterfaceVersion, nullptr ) ) ),
		  m_hPipe( m_pClient->CreateTavokPipe() ), m_hUser( m_hPipe ? m_pClient->ConnectToGlobalUser( m_hPipe ) : 0 )
	{}

	~CConnection()
	{
		if ( m_hUser )
			m_pClient->ReleaseUser( m_hPipe, m_hUser );
		if ( m_hPipe )
			m_pClient->BReleaseTavokPipe( m_hPipe );
		m_pClient->BShutdownIfAllPipesClosed();
	}

	bool BAttached() const { return m_hUser != 0; }

	template < class Interface >
	Interface &Get() const
	{
		return *static_cast< Interface * >(
			m_pClient->GetITavokGenericInterface( m_hUser, m_hPipe, Interface::k_pchInterfaceVersion ) );
	}

	// Runs frames until a callback of this kind comes, for half a minute at most. A real game does not wait: it empties
	// the pipe once a frame, and switches on m_iCallback.
	template < class Callback >
	std::optional< Callback > WaitFor() const
	{
		std::optional< Callback > record;
		for ( int iFrame = 0; iFrame < 3000 && !record; iFrame++ )
		{
			std::this_thread::sleep_for( std::chrono::milliseconds( 10 ) );
			for ( CallbackMsg_t msg; Tavok_BGetCallback( m_hPipe, &msg ); Tavok_FreeLastCallback( m_hPipe ) )
			{
				if ( msg.m_iCallback == Callback::k_iCallback )
					memcpy( &record.emplace(), msg.m_pubParam, sizeof( Callback ) );
			}
		}
		return record;
	}

private:
	ITavokClient012 *const m_pClient;
	const HTavokPipe m_hPipe;
	const HTavokUser m_hUser;
};

static void ListFriends( ITavokFriends &friends )
{
	printf( "Playing as %s\n", friends.GetPersonaName() );
	const int cFriends = friends.GetFriendCount( k_EFriendFlagFriend );
	for ( int i = 0; i < cFriends; i++ )
		printf( "Friend: %s\n", friends.GetFriendPersonaName( friends.GetFriendByIndex( i, k_EFriendFlagFriend ) ) );
}

// The file is on the disk when FileWrite returns. The client uploads it when it next synchronizes the game.
static bool BSave( ITavokRemoteStorage &storage )
{
	const char szSave[] = "level 2";
	return storage.FileWrite( "progress.sav", szSave, strlen( szSave ) );
}

// Stats must be fetched once before they can be changed.
static bool BUnlock( const CConnection &connection, const char *pchAchievement )
{
	ITavokUserStats &stats = connection.Get< ITavokUserStats >();
	stats.RequestCurrentStats();
	const auto fetched = connection.WaitFor< UserStatsFetched_t >();
	if ( !fetched || fetched->m_eResult != k_EResultOK || !stats.SetAchievement( pchAchievement ) || !stats.StoreStats() )
		return false;

	const auto committed = connection.WaitFor< UserStatsCommitted_t >();
	return committed && committed->m_eResult == k_EResultOK;
}

static int Fail( const char *pchWhy )
{
	fprintf( stderr, "%s\n", pchWhy );
	return 1;
}

int main()
{
	const CConnection connection;
	if ( !connection.BAttached() )
		return Fail( "No client is running." );

	ListFriends( connection.Get< ITavokFriends >() );
	if ( !BSave( connection.Get< ITavokRemoteStorage >() ) )
		return Fail( "The game could not be saved." );
	printf( "Saved\n" );
	if ( !BUnlock( connection, "WINNER" ) )
		return Fail( "The achievement could not be unlocked." );
	printf( "Unlocked WINNER\n" );
	return 0;
}

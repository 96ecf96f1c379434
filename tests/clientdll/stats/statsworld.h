#pragma once

// The world of the stats tests: the accounts "alice" and "bob", and a game with a small schema.

#include "interfaces/iclientuserstats.h"
#include "public/callbacks/stats.h"
#include "tests/fixture/world.h"
#include "tests/support/matchers.h"
#include "tests/support/spewcapture.h"

#include <optional>

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

inline constexpr AppId_t k_nApp = 10;
inline constexpr CGameID k_gameID = CGameID::FromAppID( k_nApp );
inline constexpr CGameID k_gameIDOfPipe;

// A game's pipe, with the calls that most stories make.
class CGame : public CClient
{
public:
	explicit CGame( const CClient &ui, AppId_t nAppID = k_nApp ) : CClient( ui.NewPipe( nAppID ) ) {}

	IClientUserStats &Stats() const { return Get( &IClientEngine::GetIClientUserStats ); }

	// These two wait for the callback, and return its result.
	EResult Request( CGameID gameID = k_gameIDOfPipe )
	{
		EXPECT_TRUE( Stats().RequestCurrentStats( gameID ) );
		return WaitFor< UserStatsFetched_t >().m_eResult;
	}
	EResult Store()
	{
		EXPECT_TRUE( Stats().StoreStats( k_gameIDOfPipe ) );
		return WaitFor< UserStatsCommitted_t >().m_eResult;
	}

	template < class T = int32 >
	std::optional< T > Stat( const char *pchName ) const
	{
		T value;
		return Stats().GetStat( k_gameIDOfPipe, pchName, &value ) ? std::optional( value ) : std::nullopt;
	}
	bool Set( const char *pchName, auto value ) const { return Stats().SetStat( k_gameIDOfPipe, pchName, value ); }
	bool Unlock( const char *pchName ) const { return Stats().SetAchievement( k_gameIDOfPipe, pchName ); }

	// In the form of the service's command "unlocked".
	std::string Unlocked() const
	{
		std::string strNames;
		for ( uint32 i = 0; i < Stats().GetNumAchievements( k_gameIDOfPipe ); i++ )
		{
			const std::string strName = Stats().GetAchievementName( k_gameIDOfPipe, i );
			if ( Achievement( strName.c_str() ).first )
				strNames += ( strNames.empty() ? "" : " " ) + strName;
		}
		return strNames.empty() ? "-" : strNames;
	}
	RTime32 UnlockTime( const char *pchName ) const { return Achievement( pchName ).second; }

private:
	std::pair< bool, RTime32 > Achievement( const char *pchName ) const
	{
		bool bAchieved = false;
		RTime32 rtUnlocked = 0;
		return Stats().GetAchievement( k_gameIDOfPipe, pchName, &bAchieved, &rtUnlocked ) ? std::pair( bAchieved, rtUnlocked )
																						  : std::pair( false, 0u );
	}
};

// Gives a new user this account's id without any connection to the service.
inline void StartOffline( CClient &ui, CTavokID tavokID )
{
	ui.Utils().SetOfflineMode( true );
	ui.User().LogOn( false, tavokID );
}

inline std::string ValuesFile( CTavokID tavokID )
{
	return BasePath( "appcache/stats/UserGameStats_" + std::to_string( tavokID.GetAccountID() ) + "_10.bin" );
}

inline std::string SchemaFile()
{
	return BasePath( "appcache/stats/UserGameStatsSchema_10.bin" );
}

// For stories that start their own clients.
class CStatsWorld : public testing::Test, public CWorld
{
protected:
	CStatsWorld()
	{
		Service( "stat 10 1 kills max=1000 incrementonly=1 resolution_method=2" );
		Service( "stat 10 2 speed type=FLOAT" );
		Service( "stat 10 3 coins" );
		Service( "stat 10 4 steps" );
		Service( "achievement 10 8 0 WINNER" );
		Service( "achievement 10 8 1 EXPLORER" );
		Service( "achievement 10 8 2 WALKER progress={ value={ operation=statvalue operand1=steps } min_val=5 max_val=100 }" );
		Service( "achievement 10 8 3 COLLECTOR" );
	}

	const CTavokID m_idAlice{ std::stoull( Service( "account alice" ) ) };
	const CTavokID m_idBob{ std::stoull( Service( "account bob" ) ) };
};

// Alice is logged on, and her game has not yet asked for its stats.
class CPlayingWorld : public CStatsWorld
{
protected:
	CPlayingWorld()
	{
		m_ui.LogOn( "alice" );
		Settle();
	}

	IClientUserStats &Stats() const { return m_game.Stats(); }

	// Returns the API warnings that a call prints.
	std::string WarningsOf( const std::function< void() > &fnCall )
	{
		CSpewCapture spew;
		m_ui.Utils().SetAPIDebuggingActive( true, false );
		fnCall();
		m_ui.Utils().SetAPIDebuggingActive( false, false );
		return spew.Take();
	}

	CClient m_ui = CClient::Local();
	CGame m_game{ m_ui };
};

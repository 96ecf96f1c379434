// The story in a loop, in engines that live through all rounds, with drops of all connections and kills of games at random.
// It plays a few rounds by default. tests/soak runs it for minutes, through TAVOK_SOAK_MINUTES; TAVOK_SOAK_SEED chooses
// the mishaps.

#include "tests/clientdll/whole/story.h"
#include "tests/support/machine.h"
#include "tests/support/trialsize.h"

#include <algorithm>
#include <random>

namespace
{
// Pools and caches fill in the first third of the rounds. The second third is the level that the last must keep.
constexpr size_t k_cMinRounds = 6;

struct Gauge_t
{
	const char *m_pchName;
	int64 Vitals_t::*m_pValue;
	int64 m_nAllowedGrowth;
};

constexpr Gauge_t k_rgGauges[] = {
#ifndef SANITIZED_BUILD  // a sanitizer has an allocator of its own, which holds freed memory back
	{ "heap KB", &Vitals_t::m_cKBHeap, 512 },
	{ "resident KB", &Vitals_t::m_cKBResident, 8192 },  // such a late thread brings a heap of its own
#endif
	{ "descriptors", &Vitals_t::m_cDescriptors, 0 },
	{ "threads", &Vitals_t::m_cThreads, 3 },  // pools start their few threads on demand, which may first come late
	{ "jobs", &Vitals_t::m_cJobs, 0 },
};

double AllowedFrameSeconds()
{
#ifdef SANITIZED_BUILD
	return 0.5;
#else
	return BEmulated() ? 0.5 : 0.05;
#endif
}

class Soak : public CStory
{
protected:
	void PlayRound()
	{
		StudioReleasesABuild();
		OperatorInstallsItAndRunsTheServer();
		PerhapsDrop();
		PlayersBecomeFriends();
		while ( !BPlayMatch() )
			GamesEnd();

		for ( Player_t *pPlayer : m_rgpPlayers )
		{
			PerhapsDrop();
			PerhapsBreakAnUpload( *pPlayer );
			UploadSaveAndScreenshot( *pPlayer );
			ExpectThatServiceAndDiskAgree( *pPlayer );
		}
		UndoRound();
		ReadVitals();
	}

	// Prints the table, and fails the test for whatever has not stayed level.
	void Judge()
	{
		printf(
			"\n%zu rounds, %d drops, %d kills of games, %d assertions\n", m_cRounds, m_cDrops, m_cKills, g_cRemoteAssertions );
		printf( "%-8s %-12s %12s %12s %12s\n", "engine", "", "first third", "second third", "last third" );
		for ( const auto &[strEngine, vecVitals] : m_mapVitals )
		{
			for ( const Gauge_t &gauge : k_rgGauges )
				JudgeGauge( strEngine, vecVitals, gauge );
			JudgeFrames( strEngine, vecVitals );
		}
	}

	const int m_cMinutes = FromEnvironment( "TAVOK_SOAK_MINUTES", 0 );
	size_t m_cRounds = 0;

private:
	// Returns false if a game was killed.
	bool BPlayMatch()
	{
		for ( Player_t *pPlayer : m_rgpPlayers )
			StartGame( *pPlayer );
		PerhapsDoomAGame();
		try
		{
			PlayersMeetInALobby();
			for ( Player_t *pPlayer : m_rgpPlayers )
			{
				PerhapsDrop();
				FindTheServerAndGetIn( *pPlayer );
			}
			PlayersConnectToEachOther();
			PerhapsDrop();
			PlayersTalkAndExchangePackets();
			PlayersLeaveTheLobby();
			for ( Player_t *pPlayer : m_rgpPlayers )
			{
				PerhapsDrop();
				WinSaveAndTakeAScreenshot( *pPlayer );
			}
			return true;
		}
		catch ( const KilledDuringCall_t & )
		{
			m_cKills++;
			return false;
		}
	}

	void PerhapsDrop()
	{
		if ( m_random() % 10 != 0 )
			return;
		m_cDrops++;
		ServiceDropsEveryConnection();
	}

	// The line to the cloud file server breaks in the middle of the save. The next upload has to make up for that.
	void PerhapsBreakAnUpload( Player_t &player )
	{
		if ( m_random() % 4 != 0 )
			return;
		m_cDrops++;
		Service( "after 1 5204 drop" );
		const int cPiecesBefore = std::stoi( Service( "count ClientUFSUploadFileChunk" ) );
		player.m_client->Call< &CPlayerClient::BeginUploadingSaves >();
		WaitForMessages( "ClientUFSUploadFileChunk", cPiecesBefore + 2 );
		EXPECT_EQ( player.m_client->Call< &CPlayerClient::FinishUploadingSaves >( true ), k_EResultTimeout );
	}

	// The kill comes within 3 ms of the start of a call, so the engine often has a request of that game under way.
	void PerhapsDoomAGame()
	{
		constexpr int k_cCallsOfAMatch = 12;  // each game gets at least so many, so the kill falls inside the match
		if ( m_random() % 2 != 0 )
			return;
		Player_t &player = *m_rgpPlayers[m_random() % 2];
		const int cCallsBefore = m_random() % k_cCallsOfAMatch;
		player.m_game->KillDuringCall( cCallsBefore, std::chrono::microseconds( m_random() % 3000 ) );
	}

	// Takes back what the players have gained. So every round does the same work, and nothing has a reason to grow.
	void UndoRound()
	{
		for ( Player_t *pPlayer : m_rgpPlayers )
		{
			pPlayer->m_game->Call< &CGame::SetAchievement >( k_pchAchievement, false );
			pPlayer->m_client->Call< &CPlayerClient::DeleteScreenshots >();
			EXPECT_EQ( Service( "unlocked " + pPlayer->m_strName + " 480" ), "-" );
			WaitForService( "screenshot-list " + pPlayer->m_strName, "-" );
		}
		GamesEnd();
		m_alice.m_client->Call< &CPlayerClient::RemoveFriend >( m_bob.m_id );
		m_alice.m_client->Call< &CPlayerClient::WaitForRelationship >( m_bob.m_id, k_EFriendRelationshipNone );
		m_bob.m_client->Call< &CPlayerClient::WaitForRelationship >( m_alice.m_id, k_EFriendRelationshipNone );
		Service( "forget" );
	}

	void ReadVitals()
	{
		printf( "round %3zu", ++m_cRounds );
		ForEachEngine( [&]( const char *pchName, auto &program ) {
			const Vitals_t vitals = program.template Call< &CEngineHost::ReadVitals >();
			m_mapVitals[pchName].push_back( vitals );
			printf( " | %s %lld KB %lld fd %lld thr %lld jobs %.0f ms", pchName, vitals.m_cKBHeap, vitals.m_cDescriptors,
				vitals.m_cThreads, vitals.m_cJobs, vitals.m_flLongestFrame * 1000 );
		} );
		printf( "\n" );
		fflush( stdout );
	}

	// A single reading may catch something that is about to end. So it takes a leak to fail: even the lowest reading of the
	// last third lies above the median of the second.
	static void JudgeGauge( const std::string &strEngine, const std::vector< Vitals_t > &vecVitals, const Gauge_t &gauge )
	{
		std::vector< int64 > rgvecThirds[3];
		for ( size_t i = 0; i < vecVitals.size(); i++ )
			rgvecThirds[i * 3 / vecVitals.size()].push_back( vecVitals[i].*gauge.m_pValue );

		printf( "%-8s %-12s", strEngine.c_str(), gauge.m_pchName );
		for ( std::vector< int64 > &vecThird : rgvecThirds )
		{
			std::ranges::sort( vecThird );
			printf( " %12s", ( std::to_string( vecThird.front() ) + '-' + std::to_string( vecThird.back() ) ).c_str() );
		}
		printf( "\n" );

		const int64 nLevel = rgvecThirds[1][rgvecThirds[1].size() / 2];
		EXPECT_LE( rgvecThirds[2].front(), nLevel + gauge.m_nAllowedGrowth ) << strEngine << ": " << gauge.m_pchName;
	}

	// The quick form runs beside other tests, where even processor time can jump. So it forgives one round.
	void JudgeFrames( const std::string &strEngine, std::vector< Vitals_t > vecVitals ) const
	{
		std::ranges::sort( vecVitals, std::greater(), &Vitals_t::m_flLongestFrame );
		printf( "%-8s longest frame %.1f ms\n", strEngine.c_str(), vecVitals[0].m_flLongestFrame * 1000 );
		EXPECT_LT( vecVitals[m_cMinutes == 0 ? 1 : 0].m_flLongestFrame, AllowedFrameSeconds() ) << strEngine;
	}

	std::mt19937 m_random{ unsigned( FromEnvironment( "TAVOK_SOAK_SEED", 1 ) ) };
	int m_cDrops = 0;
	int m_cKills = 0;
	std::map< std::string, std::vector< Vitals_t > > m_mapVitals;  // by engine: one reading for each round
};
}  // namespace

TEST_F( Soak, EnginesStayLevelThroughDropsAndKills )
{
	LogOn( m_alice );
	LogOn( m_bob );
	const auto end = std::chrono::steady_clock::now() + std::chrono::minutes( m_cMinutes );
	while ( !HasFailure() && ( m_cRounds < k_cMinRounds || std::chrono::steady_clock::now() < end ) )
		PlayRound();
	if ( m_cRounds >= k_cMinRounds )
		Judge();
}

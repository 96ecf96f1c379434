#include "bench/compare.h"
#include "clientdll/engine/config/configstore.h"
#include "tests/fixture/world.h"

#include <chrono>

namespace
{
constexpr int k_cKeysPerIteration = 20'000;

// Reads and then writes a value of each friend, in no order. The store saves nothing: a flush is a cost of its own,
// at most twice a second.
template < int cFriends >
void ReadAndWriteFriendValues( benchmark::State &state )
{
	std::vector< std::string > vecKeys;
	for ( int i = 0; i < cFriends; i++ )
		vecKeys.push_back( "friends\\" + std::to_string( 1'000'000 + i * 37 ) + "\\avatar" );

	CWorld::Shared();
	CClient client = CClient::Local();
	OnEngine( [&] {
		CConfigStore store;
		store.SetDiskSaveEnabled( false );
		for ( const std::string &strKey : vecKeys )
			store.SetInt( k_EConfigStoreUserLocal, strKey.c_str(), 0 );

		for ( auto _ : state )
		{
			auto start = std::chrono::steady_clock::now();
			for ( int i = 0; i < k_cKeysPerIteration; i++ )
			{
				const char *pchKey = vecKeys[i * 7919 % cFriends].c_str();
				store.SetInt( k_EConfigStoreUserLocal, pchKey, store.GetInt( k_EConfigStoreUserLocal, pchKey, 0 ) + 1 );
			}
			state.SetIterationTime( std::chrono::duration< double >( std::chrono::steady_clock::now() - start ).count() );
		}
	} );
}
}  // namespace

BENCH_AGAINST( "CConfigStore read and write among 20,000 friends", ReadAndWriteFriendValues< 20'000 >, "among 2,000",
	ReadAndWriteFriendValues< 2'000 >, 2.0, k_EBenchClockManual );

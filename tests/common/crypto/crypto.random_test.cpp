#include "common/crypto/crypto.h"
#include "core0/validator.h"
#include "tests/common/crypto/crypto_output.h"
#include "tests/support/spewcapture.h"

#include <fcntl.h>
#include <latch>
#include <set>
#include <sys/resource.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

namespace
{
constexpr int k_cThreads = 8;

std::string Draw( uint32 cub = 16 )
{
	return OutputWithCapacity( cub, []( uint8 *pub, uint32 *pcub ) {
		return CCrypto::GenerateRandomBlock( pub, *pcub );
	} ).value();
}

// Differs from call to call by its IV alone.
std::string Envelope( std::string_view plaintext = "same" )
{
	const std::string strKey( k_nSymmetricKeyLen, 'k' );
	return Apply( CCrypto::SymmetricEncrypt, plaintext, strKey, CCrypto::GetSymmetricEncryptedSize( plaintext.size() ) ).value();
}

[[noreturn]] void ExitWhileThreadsDraw()
{
	static std::latch s_allDrawing( k_cThreads );
	auto DrawForEver = [] {
		const std::string strLong( 20000, 'x' );
		Envelope( strLong );
		s_allDrawing.count_down();
		for ( ;; )
		{
			Draw();
			Envelope();
			Envelope( strLong );
		}
	};
	for ( int i = 0; i < k_cThreads; i++ )
		std::thread( DrawForEver ).detach();

	s_allDrawing.wait();
	exit( 0 );
}
}  // namespace

TEST( CryptoRandom, FillsExactlyWhatIsAskedFor )
{
	EXPECT_EQ( Draw( 0 ), "" );
	EXPECT_NE( Draw( 23 ).substr( 16 ), Draw( 23 ).substr( 16 ) );

	const std::string strMany = Draw( 100000 );
	EXPECT_EQ( std::set< char >( strMany.begin(), strMany.end() ).size(), 256u );

	Salt_t first = {}, second = {};
	EXPECT_TRUE( CCrypto::GenerateSalt( &first ) && CCrypto::GenerateSalt( &second ) );
	EXPECT_NE( AsString( first.m_rgub ), AsString( second.m_rgub ) );
}

TEST( CryptoRandom, KeepsAGeneratorUntilItIsFreed )
{
	CCrypto::FreeRandomGenerators();
	EXPECT_EQ( CCrypto::GetIdleRandomGeneratorCount(), 0 );
	Draw();
	Envelope();
	EXPECT_EQ( CCrypto::GetIdleRandomGeneratorCount(), 1 );

	CValidator validator;
	CCrypto::ValidateStatics( validator, "CCrypto" );
	EXPECT_EQ( CCrypto::GetIdleRandomGeneratorCount(), 1 );

	// The first walk has claimed it, so a second claim is reported.
	CSpewCapture spew;
	CCrypto::ValidateStatics( validator, "CCrypto" );
	EXPECT_NE( spew.Take(), "" );
}

TEST( CryptoRandom, ThreadsNeverShareBytes )
{
	constexpr size_t k_cRounds = 2000;
	CCrypto::FreeRandomGenerators();

	std::set< std::string > rgsetDrawn[k_cThreads];
	std::vector< std::jthread > vecThreads;
	for ( std::set< std::string > &setDrawn : rgsetDrawn )
	{
		vecThreads.emplace_back( [&setDrawn] {
			for ( size_t i = 0; i < k_cRounds; i++ )
				setDrawn.insert( { Draw(), Envelope() } );
		} );
	}
	vecThreads.clear();

	std::set< std::string > setAll;
	for ( std::set< std::string > &setDrawn : rgsetDrawn )
		setAll.merge( setDrawn );
	EXPECT_EQ( setAll.size(), 2 * k_cRounds * k_cThreads );
	EXPECT_LE( CCrypto::GetIdleRandomGeneratorCount(), k_cThreads );
}

TEST( CryptoRandom, WorksInAProcessThatIsOutOfDescriptors )
{
	// The sanitizer needs a pipe to check a type that it meets for the first time.
	Draw();
	Envelope();
	CCrypto::FreeRandomGenerators();

	rlimit before;
	ASSERT_EQ( getrlimit( RLIMIT_NOFILE, &before ), 0 );
	const rlimit none = { 0, before.rlim_max };
	ASSERT_EQ( setrlimit( RLIMIT_NOFILE, &none ), 0 );
	const int fdRefused = open( "/dev/urandom", O_RDONLY | O_CLOEXEC );
	const std::set< std::string > setDrawn = { Draw(), Draw(), Envelope(), Envelope() };
	ASSERT_EQ( setrlimit( RLIMIT_NOFILE, &before ), 0 );

	EXPECT_EQ( fdRefused, -1 );
	EXPECT_EQ( setDrawn.size(), 4u );
	EXPECT_EQ( CCrypto::GetIdleRandomGeneratorCount(), 0 );
}

TEST( CryptoRandom, AForkedChildDoesNotRepeatItsParent )
{
	Envelope();
	int rgfdPipe[2];
	ASSERT_EQ( pipe( rgfdPipe ), 0 );
	const pid_t pidChild = fork();
	ASSERT_GE( pidChild, 0 );

	const std::string strMine = Envelope();
	if ( pidChild == 0 )
		_exit( write( rgfdPipe[1], strMine.data(), strMine.size() ) < 0 );

	close( rgfdPipe[1] );
	std::string strChilds( strMine.size(), 0 );
	EXPECT_EQ( read( rgfdPipe[0], strChilds.data(), strChilds.size() ), std::ssize( strChilds ) );
	EXPECT_NE( strChilds, strMine );
	close( rgfdPipe[0] );
	waitpid( pidChild, NULL, 0 );
}

TEST( CryptoRandom, TheProcessMayExitWhileEightThreadsDraw )
{
	for ( int i = 0; i < 20; i++ )
		ASSERT_EXIT( ExitWhileThreadsDraw(), testing::ExitedWithCode( 0 ), "" );
}

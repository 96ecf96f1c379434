/*
 * Runs one entry, chosen by name on the command line, against its samples and then against random
 * changes of them until the time is up. Entries put themselves into a shared map from their
 * constructors, before main starts. BFeed keeps the current input in s_strInput, from which the
 * signal handler writes NAME.crash when the process dies. The exit code is 0 if some changed input
 * was accepted, 1 if none was or a sample was refused, and 2 for an unknown name.
 */
#include "tests/fuzz/fuzz.h"
#include "tests/support/machine.h"

#include "core0/dbg.h"

#include <algorithm>
#include <chrono>
#include <fcntl.h>
#include <filesystem>
#include <map>
#include <memory>
#include <random>
#include <signal.h>
#include <string.h>
#include <sys/resource.h>
#include <unistd.h>

// Freed blocks count against the limit while they are in quarantine, so that is kept small.
extern "C" __attribute__( ( visibility( "default" ) ) ) const char *__asan_default_options()
{
	// abort_on_error turns a report into SIGABRT, which SaveInputAndDie handles, so the input is
	// kept.
	return "hard_rss_limit_mb=512:max_allocation_size_mb=512:quarantine_size_mb=32:abort_on_error=1";
}

extern "C" __attribute__( ( visibility( "default" ) ) ) const char *__ubsan_default_options()
{
	return "print_stacktrace=1:abort_on_error=1";
}

namespace
{
struct Entry_t
{
	CFuzzEntry::SamplesFunc_t m_pfnSamples;
	CFuzzEntry::ReadFunc_t m_pfnRead;
};

std::map< std::string, Entry_t > &Entries()
{
	// A static inside a function is built on first use, so entries in other source files can
	// register in whatever order their constructors run.
	static std::map< std::string, Entry_t > s_mapEntries;
	return s_mapEntries;
}

std::string s_strCrashFile;
std::string s_strInput;

void SaveInputAndDie( int nSignal )
{
	int fd = open( s_strCrashFile.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0644 );
	if ( write( fd, s_strInput.data(), s_strInput.size() ) < 0 )
		_exit( 1 );
	// With the default action back in place, the raised signal ends the process as it would have
	// without the handler.
	signal( nSignal, SIG_DFL );
	raise( nSignal );
}

bool BFeed( const Entry_t &entry, std::string strInput )
{
	s_strInput = std::move( strInput );
	// A block of exactly the input's size lets a sanitizer see a read one byte past the end, which
	// the string's own terminator would hide.
	auto pubExact = std::make_unique_for_overwrite< uint8[] >( s_strInput.size() );
	memcpy( pubExact.get(), s_strInput.data(), s_strInput.size() );
	alarm( 60 );  // an endless loop ends like a crash
	return entry.m_pfnRead( pubExact.get(), s_strInput.size() );
}

class CMutator
{
public:
	CMutator( const std::vector< std::string > &vecSamples, unsigned nSeed ) : m_vecSamples( vecSamples ), m_random( nSeed ) {}

	std::string Next()
	{
		std::string str = AnySample();
		// One to four changes. An emptied string ends the loop, because Change needs at least one
		// byte: Below( 0 ) would divide by zero.
		for ( int cChanges = 1 + Below( 4 ); cChanges > 0 && !str.empty(); cChanges-- )
			Change( str );
		return str;
	}

private:
	size_t Below( size_t n ) { return m_random() % n; }
	const std::string &AnySample() { return m_vecSamples[Below( m_vecSamples.size() )]; }

	// Headers and directories lie at the ends, so half of the changes go there.
	size_t AnyPlace( size_t cub )
	{
		// For 1000 bytes iNearEnd is 0 to 63. A quarter of the picks use it from the front and a
		// quarter from the back, giving 999 down to 936.
		size_t iNearEnd = Below( std::min< size_t >( cub, 64 ) );
		return Below( 2 ) ? Below( cub ) : Below( 2 ) ? iNearEnd : cub - 1 - iNearEnd;
	}

	void Change( std::string &str )
	{
		static constexpr uint32 k_rgunEdges[] = { 0, 1, 0x7F, 0x80, 0xFF, 0x7FFF, 0xFFFF, 0x7FFFFFFF, 0x80000000, 0xFFFFFFFF };
		size_t iPlace = AnyPlace( str.size() );
		size_t cubRest = str.size() - iPlace;
		switch ( Below( 8 ) )
		{
		case 0:
		case 1:
			str[iPlace] ^= 1 << Below( 8 );
			break;
		case 2:
			str[iPlace] = static_cast< char >( m_random() );
			break;
		case 3:
			// Writes the first 1, 2 or 4 bytes of an edge value, cut short where the string ends.
			memcpy(
				&str[iPlace], &k_rgunEdges[Below( std::size( k_rgunEdges ) )], std::min< size_t >( cubRest, 1 << Below( 3 ) ) );
			break;
		case 4:
			str.resize( iPlace );
			break;
		case 5:
			str.erase( iPlace, 1 + Below( 16 ) );
			break;
		case 6:
			str.insert( iPlace, str.substr( iPlace, 1 + Below( cubRest ) ) );
			break;
		default:
			const std::string &strOther = AnySample();
			// Keeps the front and appends the tail of some sample. The tail may start at that
			// sample's very end and so be empty; one further and replace would throw.
			str.replace( iPlace, cubRest, strOther, Below( strOther.size() + 1 ) );
		}
	}

	const std::vector< std::string > &m_vecSamples;
	// The same seed and samples give the same sequence of inputs; the clock decides how far it
	// gets.
	std::mt19937 m_random;
};

int Fuzz( const char *pchName, const Entry_t &entry, double flSeconds, unsigned nSeed )
{
	std::vector< std::string > vecSamples = entry.m_pfnSamples();
	for ( size_t i = 0; i < vecSamples.size(); i++ )
	{
		if ( !BFeed( entry, vecSamples[i] ) )
		{
			printf( "%s: sample %zu is refused as it stands\n", pchName, i );
			return 1;
		}
	}

	CMutator mutator( vecSamples, nSeed );
	unsigned long long cInputs = 0;
	unsigned long long cAccepted = 0;
	auto timeEnd = std::chrono::steady_clock::now() + std::chrono::duration< double >( flSeconds );
	for ( ; std::chrono::steady_clock::now() < timeEnd; cInputs++ )
		cAccepted += BFeed( entry, mutator.Next() );
	alarm( 0 );

	printf( "%s, seed %u: %llu inputs, %llu accepted\n", pchName, nSeed, cInputs, cAccepted );
	return cAccepted > 0 ? 0 : 1;
}
}  // namespace

CFuzzEntry::CFuzzEntry( const char *pchName, SamplesFunc_t pfnSamples, ReadFunc_t pfnRead )
{
	Entries()[pchName] = { pfnSamples, pfnRead };
}

int main( int argc, char **argv )
{
	if ( argc < 2 || !Entries().contains( argv[1] ) )
	{
		printf( "usage: %s NAME [SECONDS [SEED]], where NAME is one of\n", argv[0] );
		for ( const auto &[strName, entry] : Entries() )
			printf( "  %s\n", strName.c_str() );
		return 2;
	}

	// Readers report what they refuse, and here that is nearly everything.
	SpewOutputFunc( []( int nSpewType, const char *pchText ) {
		if ( nSpewType == k_ESpewError )
			fputs( pchText, stderr );
	} );
	s_strCrashFile = std::filesystem::absolute( std::string( argv[1] ) + ".crash" );  // an entry may change the folder
	signal( SIGABRT, SaveInputAndDie );
	signal( SIGALRM, SaveInputAndDie );
#ifndef SANITIZED_BUILD
	signal( SIGSEGV, SaveInputAndDie );
	// AddressSanitizer reserves far more address space than 512 MiB and reports SIGSEGV itself, so
	// the limit and that handler are for plain builds.
	const rlimit limit = { 512 << 20, 512 << 20 };
	setrlimit( RLIMIT_AS, &limit );
#endif
	return Fuzz( argv[1], Entries()[argv[1]], argc > 2 ? atof( argv[2] ) : 3.0, argc > 3 ? atoi( argv[3] ) : 1 );
}

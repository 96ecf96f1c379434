#pragma once

// Runs a lambda in a new process of this same program: a game, a user interface, a second engine.
//
//	CHostProcess game( []( AppId_t unAppID, std::string strName ) {
//		CClient client = CClient::Attach( unAppID );
//		TellParent( "attached" );
//		EXPECT_EQ( HearParent(), "go on" );
//	}, 480u, std::string( "Alice" ) );
//	EXPECT_EQ( game.Hear(), "attached" );
//	game.Tell( "go on" );
//	game.Join();
//
// The program is started anew, not forked, so the child has no engine and no threads; it inherits the environment and the
// working directory. The lambda cannot capture: it takes strings and plain values as arguments. EXPECT and ASSERT work in it.

#include "tests/support/process.h"

#include <string.h>
#include <tuple>
#include <type_traits>

class CHostProcess
{
public:
	template < class TBody, class... TArgs >
	explicit CHostProcess( TBody, const TArgs &...args )
		: m_process( CommandLineFor( &Enter< TBody, TArgs... >, { ToBytes( args )... } ) )
	{
		static_assert( std::is_empty_v< TBody >, "the lambda runs in another process: pass arguments, capture nothing" );
	}

	// One line to the child's HearParent, and one from its TellParent. Hear throws if the child ends or stays silent.
	void Tell( const std::string &strLine ) { m_process.WriteLine( strLine ); }
	std::string Hear() { return m_process.ReadLine(); }

	// Waits for the child's end, and throws if anything in it has failed. A child that is not joined is killed.
	void Join();

	// As kill -9.
	void Kill() { m_process.Kill(); }

	pid_t GetProcessId() const { return m_process.GetProcessId(); }

	// For main: if this process was started by a CHostProcess, runs the lambda and returns true.
	static bool BRunIfChild( int argc, char **argv );

private:
	using Entry_t = void ( * )( const std::string *rgstrArgs );

	static std::vector< std::string > CommandLineFor( Entry_t pfnEntry, const std::vector< std::string > &vecArgs );

	static std::string ToBytes( const std::string &str ) { return str; }

	template < class T >
	static std::string ToBytes( const T &value )
	{
		static_assert( std::is_trivially_copyable_v< T > && !std::is_pointer_v< std::decay_t< T > >, "pass a std::string" );
		return std::string( reinterpret_cast< const char * >( &value ), sizeof( value ) );
	}

	static void FromBytes( const std::string &strBytes, std::string &str ) { str = strBytes; }

	template < class T >
	static void FromBytes( const std::string &strBytes, T &value )
	{
		memcpy( static_cast< void * >( &value ), strBytes.data(), sizeof( value ) );
	}

	template < class TBody, class... TArgs >
	static void Enter( const std::string *rgstrArgs )
	{
		std::tuple< TArgs... > args;
		std::apply( [&]( auto &...arg ) { ( FromBytes( *rgstrArgs++, arg ), ... ); }, args );
		std::apply( TBody(), args );
	}

	CChildProcess m_process;
};

// Runs a lambda in a new process to its end: one run of a client.
template < class TBody, class... TArgs >
void RunHostProcess( TBody body, const TArgs &...args )
{
	CHostProcess( body, args... ).Join();
}

// For the child. HearParent returns "" once the parent has called Join.
void TellParent( const std::string &strLine );
std::string HearParent();

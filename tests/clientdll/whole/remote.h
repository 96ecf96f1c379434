#pragma once

// An object that lives in a process of its own, so that one story can direct many programs:
//
//	CRemote< CGame > game( machine );                            // runs CGame( machine ) in a new process
//	CTavokID idLobby = game.Call< &CGame::CreateLobby >();       // returns when the method has returned
//
// Arguments and results are strings or plain values. A call throws if the process ends or an EXPECT in it fails.

#include "core0/dbg.h"
#include "tests/support/hostprocess.h"
#include "tests/support/standin.h"

#include <atomic>
#include <chrono>
#include <gtest/gtest.h>
#include <sstream>
#include <thread>
#include <utility>

// Thrown by the call during which KillDuringCall has struck.
struct KilledDuringCall_t
{};

// The assertions that all remote processes have reported so far, also those that were killed later.
inline int g_cRemoteAssertions = 0;

template < class TObject >
class CRemote
{
public:
	template < class... TArgs >
	explicit CRemote( const TArgs &...args ) : m_process( []( TArgs... args ) { Serve( args... ); }, args... )
	{
		HearReply();
	}

	template < auto pfnMethod >
	auto Call( const auto &...args )
	{
		return CallAs< pfnMethod >( pfnMethod, args... );
	}

	// Destroys the object, and waits for the end of its process.
	void Quit() { m_process.Join(); }

	void Kill()
	{
		m_process.Kill();
		m_bKilled = true;
	}
	bool BWasKilled() const { return m_bKilled; }

	// Lets this many calls pass. The process is killed that long after the next one has begun.
	void KillDuringCall( int cCallsBefore, std::chrono::microseconds delay )
	{
		m_cCallsBeforeKill = cCallsBefore;
		m_delayOfKill = delay;
	}

private:
	using Entry_t = std::string ( * )( TObject &object, std::istream &arguments );

	// A function has another address in every process, but always the same distance from this one.
	static uintptr_t Origin() { return reinterpret_cast< uintptr_t >( &HearParent ); }

	// A value as one word of a line.
	template < class T >
	static std::string ToWord( const T &value )
	{
		if constexpr ( std::is_same_v< T, std::string > )
			return ' ' + CStandIn::Data( value );
		else
			return ToWord( std::string( reinterpret_cast< const char * >( &value ), sizeof( value ) ) );
	}

	template < class T >
	static T FromWord( std::istream &line )
	{
		std::string strWord;
		line >> strWord;
		const std::string strBytes = CStandIn::BytesOf( strWord );
		if constexpr ( std::is_same_v< T, std::string > )
			return strBytes;
		else
		{
			static_assert( std::is_trivially_copyable_v< T > && !std::is_pointer_v< T > );
			T value;
			memcpy( static_cast< void * >( &value ), strBytes.data(), sizeof( value ) );
			return value;
		}
	}

	template < auto pfnMethod, class TResult, class TClass, class... TParams >
	TResult CallAs( TResult ( TClass::* )( TParams... ), const std::decay_t< TParams > &...args )
	{
		const Entry_t pfnEntry = []( TObject &object, [[maybe_unused]] std::istream &arguments ) {
			const std::tuple< TObject &, std::decay_t< TParams >... > call{ object,
				FromWord< std::decay_t< TParams > >( arguments )... };
			if constexpr ( std::is_void_v< TResult > )
				return std::apply( pfnMethod, call ), std::string();
			else
				return ToWord( std::apply( pfnMethod, call ) );
		};
		m_process.Tell( ( ToWord( reinterpret_cast< uintptr_t >( pfnEntry ) - Origin() ) + ... + ToWord( args ) ) );

		if ( m_cCallsBeforeKill >= 0 && m_cCallsBeforeKill-- == 0 )
		{
			std::this_thread::sleep_for( m_delayOfKill );
			Kill();
			throw KilledDuringCall_t();
		}

		std::istringstream reply = HearReply();
		if constexpr ( !std::is_void_v< TResult > )
			return FromWord< TResult >( reply );
	}

	// A reply has the number of new assertions, whether an EXPECT has failed, and then the result.
	std::istringstream HearReply()
	{
		std::istringstream reply( m_process.Hear() );
		g_cRemoteAssertions += FromWord< int >( reply );
		if ( FromWord< bool >( reply ) )
			throw std::runtime_error( "an expectation has failed in another process" );
		return reply;
	}

	// The rest runs in the other process.

	static void Reply( const std::string &strResult )
	{
		TellParent( ToWord( s_cNewAssertions.exchange( 0 ) ) + ToWord( testing::Test::HasFailure() ) + strResult );
	}

	static void Serve( const auto &...args )
	{
		SpewOutputFunc( []( int nSpewType, const char *pchText ) {
			s_cNewAssertions += nSpewType == k_ESpewAssert;
			fputs( pchText, stderr );
		} );

		{
			TObject object( args... );
			Reply( "" );
			for ( std::string strLine; !( strLine = HearParent() ).empty(); )
			{
				std::istringstream line( strLine );
				const Entry_t pfnEntry = reinterpret_cast< Entry_t >( Origin() + FromWord< uintptr_t >( line ) );
				Reply( pfnEntry( object, line ) );
			}
		}
		EXPECT_EQ( s_cNewAssertions, 0 ) << "assertions after the last call";
	}

	static inline std::atomic< int > s_cNewAssertions = 0;

	CHostProcess m_process;
	bool m_bKilled = false;
	int m_cCallsBeforeKill = -1;
	std::chrono::microseconds m_delayOfKill{};
};

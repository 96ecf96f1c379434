#include "clientdll/engine/internalcallbacks.h"

#include "tests/support/matchers.h"
#include "tests/support/spewcapture.h"

#include <functional>
#include <memory>

namespace
{
struct Ping_t
{
	static constexpr int k_iCallback = 9001;
	char m_ch = '!';
};

std::string s_strHeard;

// Notes its name and the payload whenever it is called.
struct Listener_t
{
	Listener_t( HTavokUser hUser, char chName ) : m_chName( chName )
	{
		m_callback.reset( new CInternalCallback< Listener_t, Ping_t >( hUser, this, &Listener_t::OnPing ) );
	}

	void OnPing( Ping_t *pPing )
	{
		s_strHeard += { m_chName, pPing->m_ch };
		if ( m_fnOnce )
			std::exchange( m_fnOnce, nullptr )();
	}

	char m_chName;
	std::function< void() > m_fnOnce;
	std::unique_ptr< CInternalCallback< Listener_t, Ping_t > > m_callback;
};

void Post( HTavokUser hUser, char ch = '!', int iCallback = Ping_t::k_iCallback )
{
	Ping_t ping = { ch };
	GInternalCallbackManager().DispatchCallback( { hUser, iCallback, reinterpret_cast< uint8 * >( &ping ), sizeof( ping ) } );
}

std::string TakeHeard()
{
	return std::exchange( s_strHeard, "" );
}
}  // namespace

TEST( InternalCallbacks, ReachTheListenersOfTheirUserInOrderAndUserZeroReachesAll )
{
	Listener_t a( 2, 'a' ), b( 1, 'b' ), c( 2, 'c' );
	Post( 2 );
	EXPECT_EQ( TakeHeard(), "a!c!" );
	Post( 0 );
	EXPECT_EQ( TakeHeard(), "a!c!b!" );
	Post( 3 );
	Post( 2, '!', 9002 );
	Post( 0, '!', 9002 );
	EXPECT_EQ( TakeHeard(), "" );

	a.m_callback.reset();
	Post( 2 );
	EXPECT_EQ( TakeHeard(), "c!" );
}

TEST( InternalCallbacks, AListenerMayRegisterOthersWhileItRuns )
{
	Listener_t a( 1, 'a' );
	std::vector< std::unique_ptr< Listener_t > > vecLater;
	a.m_fnOnce = [&] {
		// Enough new entries that the map has to move.
		for ( HTavokUser hUser = 100; hUser >= 1; hUser-- )
			vecLater.push_back( std::make_unique< Listener_t >( hUser, 'n' ) );
	};
	Post( 1 );
	EXPECT_EQ( TakeHeard(), "a!n!" );
}

TEST( InternalCallbacks, PostingFromAListenerIsReportedAndStillDelivered )
{
	Listener_t a( 1, 'a' ), b( 1, 'b' );
	a.m_fnOnce = [] { Post( 1, '?' ); };

	CSpewCapture spew;
	Post( 1 );
	EXPECT_EQ( TakeHeard(), "a!a?b?b!" );
	EXPECT_THAT( spew.Take(), testing::HasSubstr( "Re-entering DispatchCallback, this is dangerous." ) );
	Post( 1 );
	EXPECT_EQ( spew.Take(), "" );
}

#pragma once

// A world with the account "alice" and a user interface, and a way in to its user's session.

#include "clientdll/cm/cminterface.h"
#include "clientdll/engine/tavokengine.h"
#include "clientdll/user/base/baseuser.h"
#include "tests/fixture/world.h"
#include "tests/support/matchers.h"
#include "tests/support/spewcapture.h"

using testing::AllOf;
using testing::ElementsAre;
using testing::Ge;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Le;
using testing::Not;

// Calls the function on the main loop with the client's session, and returns its result.
template < class TFunction >
auto OnSession( const CClient &client, TFunction fn )
{
	using Result_t = std::invoke_result_t< TFunction, CCMInterface & >;
	auto Call = [&] { return std::invoke( fn, GTavokEngine().FindUser( client.GetUser() )->GetCMInterface() ); };
	if constexpr ( std::is_void_v< Result_t > )
	{
		OnEngine( Call );
	}
	else
	{
		std::remove_cvref_t< Result_t > result = {};
		OnEngine( [&] { result = Call(); } );
		return result;
	}
}

// Spares a story the wait for the reconnect that is scheduled.
inline void ReconnectNow( CClient &client )
{
	ASSERT_TRUE( client.User().BTryingToLogin() );
	OnSession( client, &CCMInterface::ScheduleImmediateReconnect );
}

inline EResult WaitForConnectFailure( CClient &client )
{
	return client.WaitFor< TavokServerConnectFailure_t >().m_eResult;
}

inline EResult WaitForDisconnect( CClient &client )
{
	return client.WaitFor< TavokServersDisconnected_t >().m_eResult;
}

class CSessionFixture : public testing::Test, public CWorld
{
protected:
	explicit CSessionFixture( const std::vector< std::string > &vecServiceSettings = {} ) : CWorld( vecServiceSettings ) {}

	template < class TFunction >
	auto Session( TFunction fn )
	{
		return OnSession( m_ui, fn );
	}

	int Count( int nMsg ) { return std::stoi( Service( "count " + std::to_string( nMsg ) ) ); }

	// Moves the clocks past the longest reconnect delay, and checks that the session has stayed offline.
	void ExpectNoReconnect()
	{
		Advance( 1400 );
		EXPECT_EQ( m_ui.User().GetLogonState(), k_ELogonStateNotLoggedOn );
		EXPECT_FALSE( m_ui.User().BTryingToLogin() );
		EXPECT_FALSE( m_ui.BHasCallback( BeginLogonRetry_t::k_iCallback ) );
	}

	const std::string m_strAliceID = Service( "account alice number=7" );
	CClient m_ui = CClient::Global();
};

// For stories that hold over both transports.
class CTransportFixture : public CSessionFixture, public testing::WithParamInterface< EConnectionType >
{
protected:
	CTransportFixture()
	{
		Session( []( CCMInterface &session ) { session.ForceConnectionType( GetParam() ); } );
	}

	static bool BOverUDP() { return GetParam() == k_EConnectionTypeUDP; }
};

#define INSTANTIATE_FOR_BOTH_TRANSPORTS( suite )                                                                                 \
	INSTANTIATE_TEST_SUITE_P( Over, suite, testing::Values( k_EConnectionTypeTCP, k_EConnectionTypeUDP ),                        \
		[]( const auto &transport ) { return transport.param == k_EConnectionTypeTCP ? "TCP" : "UDP"; } )

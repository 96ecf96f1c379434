// Packets from a connection manager, given to a logged-on session with all its jobs.

#include "clientdll/cm/cminterface.h"
#include "clientdll/engine/tavokengine.h"
#include "clientdll/user/base/baseuser.h"
#include "tests/fixture/world.h"
#include "tests/fuzz/fuzz.h"
#include "tests/support/packets.h"

static std::vector< std::string > Samples()
{
	// Python evaluates this list into packets. The last entry wraps two packets in one, so that
	// unpacking is covered as well.
	return PacketsFromPython( R"([
		proto( 751, field( 1, 1 ) + field( 3, 9 ) ), client( 755, u32( 9 ) * 2 ), client( 764, bytes( 28 ) ), client( 773, bytes( 16 ) ),
		proto( 774, field( 1, 1 ) ), proto( 779, field( 1, 3 ) + field( 2, b'token' * 4 ) * 5 ), client( 848, u32( 1 ) ),
		proto( 783, field( 1, 0x0A000001 ) * 3 + field( 2, 27017 ) * 3 ), client( 863 ), client( 5403, u32( 1 ) ),
		proto( 880, b''.join( field( 1, field( 1, role ) + field( 2, 9 ) + field( 3, 9 ) ) for role in ( 21, 35, 36, 43, 43 ) ) ),
		proto( 5411, fixed64( 1, 5 ) + fixed64( 2, 480 ) + field( 3, 9 ) + field( 4, 9 ) + field( 5, b'token' ) ),
		proto( 5480, field( 1, field( 1, 4 ) + field( 2, 1 ) ) * 2 ), proto( 5501, field( 1, field( 1, 41 ) + field( 2, 1 ) ) ),
		proto( 768, field( 1, b'Alice' ) + field( 2, b'DE' ) ), proto( 780, field( 1, 1 ) + field( 2, field( 1, 10 ) ) * 2 ),
		multi( proto_multi, parts( client( 764, bytes( 28 ) ), proto( 774, field( 1, 0 ) ) ) ) ])" );
}

// Keeps one client for all inputs and brings its session back to the logged-on state before each
// of them.
static CClient &LoggedOnClient()
{
	// The account is made once, and before the first logon that names it.
	static const std::string s_strAccount = CWorld::Shared().Service( "account alice" );
	static CClient s_client = CClient::Global();

	// An input may have ended the session, or its logon state.
	if ( !s_client.User().BLoggedOn() )
	{
		// The packet before may have left the session in any logon state. Logging off and waiting
		// for the state to settle gives LogOn a known start, and the callbacks of the old session
		// are dropped before the new one begins.
		s_client.User().LogOff();
		WaitUntil( [] { return s_client.User().GetLogonState() == k_ELogonStateNotLoggedOn; } );
		s_client.TakeCallbackIDs();
		s_client.LogOn( "alice" );
	}
	// Drops what the logon or the previous input left behind, so that callbacks do not pile up
	// over a long run.
	s_client.TakeCallbackIDs();
	return s_client;
}

static bool BReceive( const uint8 *pubData, uint32 cubData )
{
	const HTavokUser hUser = LoggedOnClient().GetUser();
	bool bHasHeader = false;
	// The lambda writes to bHasHeader by reference, so it must have finished before the value is
	// returned.
	OnEngine( [&] {
		// This separate parse only decides whether the input counts as valid. The session gets the
		// same bytes below in any case, with or without a proper header.
		bHasHeader = ReceivePacket( BytesOf( pubData, cubData ) ) != NULL;
		CNetPacket *pPacket = CNetPacket::Alloc();
		pPacket->Init( k_hConnectionOfTests, pubData, cubData );
		GTavokEngine().FindUser( hUser )->GetCMInterface().RecvPkt( pPacket );
		// Gives up the reference that Alloc returned, so the packet must not be used after this.
		pPacket->Release();
	} );
	return bHasHeader;
}

static CFuzzEntry s_entry( "session", Samples, BReceive );

// The service's messages about friends, clans and chat, given to a user who is in a chat room.

#include "clientdll/cm/cminterface.h"
#include "clientdll/engine/tavokengine.h"
#include "clientdll/user/base/baseuser.h"
#include "tests/fixture/world.h"
#include "tests/fuzz/fuzz.h"
#include "tests/support/packets.h"

// The first sample enters the room.
static std::vector< std::string > Samples()
{
	return PacketsFromPython( R"(( lambda user, clan, room, member, id: [
		client( 807, id( room ) + bytes( 8 ) + u32( 2 ) + bytes( 17 ) + u32( 1 ) + u32( 1 ) + b'Room\0' + member + u32( 9 ) ),
		client( 799, id( user ) + id( room ) + u32( 1 ) + b'hello\0' ), client( 814, id( room ) + id( user ) + u32( 5 ) + u32( 1 ) ),
		client( 802, id( room ) + u32( 1 ) + id( user ) + u32( 1 ) + id( user ) + member ), client( 802, id( room ) + u32( 2 ) + member ),
		client( 802, id( room ) + u32( 1 ) + id( user ) + u32( 8 ) + id( user ) ), client( 4026, id( room ) + u32( 1 ) + u32( 1 ) ),
		client( 808, id( clan ) + id( user ) ), client( 5489, u32( 1 ) + id( 10 ) + u32( 2 ) + id( user ) * 2 ),
		proto( 767, field( 2, fixed64( 1, user ) + field( 2, 2 ) ) + field( 2, fixed64( 1, clan ) + field( 2, 3 ) ) ),
		proto( 767, field( 1, 1 ) + field( 2, fixed64( 1, user ) + field( 2, 0 ) ) + field( 2, fixed64( 1, clan ) + field( 2, 4 ) ) ),
		proto( 766, field( 1, 0xFDF ) + field( 2, fixed64( 1, user ) + field( 2, 1 ) + field( 15, b'Bob' ) + fixed64( 25, clan ) +
			field( 31, bytes( 20 ) ) + field( 50, 1 ) + field( 60, b'\0gamedata\0\7lobby\0' + id( room ) + b'\x08\x08' ) ) ),
		proto( 822, fixed64( 1, clan ) + field( 4, field( 1, b'Club' ) ) + field( 6, fixed64( 1, 5 ) + field( 3, b'Party' ) ) ),
		proto( 5553, field( 3, field( 1, 1 ) + field( 2, b'Team' ) ) + field( 4, fixed64( 1, user ) + field( 2, 1 ) ) ),
		proto( 7503, field( 1, fixed64( 1, user ) + field( 2, b'\0RP\0\1map\0harbour\0\x08\x08' ) ) ),
		proto( 5427, fixed64( 1, user ) + field( 2, 1 ) + field( 4, b'hello' ) ) ] )(
		0x0210000100000005, 0x0270000000000006, 0x0280000000000007,
		b'\0MessageObject\0\7TavokID\0\5\0\0\0\1\0\x10\2\2Details\0\1\0\0\0\x08\x08', lambda n: n.to_bytes( 8, 'little' ) ))" );
}

static void Deliver( HTavokUser hUser, std::string_view bytes )
{
	CNetPacket *pPacket = CNetPacket::Alloc();
	pPacket->Init( k_hConnectionOfTests, reinterpret_cast< const uint8 * >( bytes.data() ), bytes.size() );
	GTavokEngine().FindUser( hUser )->GetCMInterface().RecvPkt( pPacket );
	pPacket->Release();
}

static bool BReceive( const uint8 *pubData, uint32 cubData )
{
	static const std::string s_strEnter = Samples()[0];
	static const std::string s_strAccount = CWorld::Shared().Service( "account chatter" );
	static CClient s_client = CClient::Local();

	// An input may have ended the session.
	if ( !s_client.User().BLoggedOn() )
	{
		s_client.User().LogOff();
		WaitUntil( [] { return s_client.User().GetLogonState() == k_ELogonStateNotLoggedOn; } );
		s_client.TakeCallbackIDs();
		s_client.LogOn( "chatter" );
	}

	const std::string strInput = BytesOf( pubData, cubData );
	bool bHasHeader = false;
	OnEngine( [&] {
		bHasHeader = ReceivePacket( strInput ) != NULL;
		Deliver( s_client.GetUser(), s_strEnter );
		Deliver( s_client.GetUser(), strInput );
	} );
	s_client.TakeCallbackIDs();
	return bHasHeader;
}

static CFuzzEntry s_entry( "friends", Samples, BReceive );

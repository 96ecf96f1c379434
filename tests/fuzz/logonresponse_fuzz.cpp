/*
 * Turns the input into a received packet, converts it to a CMsgClientLogonResponse and accepts it
 * when the result is valid and its eresult is k_EResultOK.
 */
#include "common/messages/messagetranslation.h"
#include "tests/fuzz/fuzz.h"
#include "tests/support/bytes.h"
#include "tests/support/packets.h"

#include "tavokmessages_clientserver.pb.h"

static std::vector< std::string > Samples()
{
	// The first three samples differ in their tail: nothing, the four bytes 'flag', or all five of
	// 'flags'.
	return PacketsFromPython( "[ client( 751, pack( 'iii8xII', 1, 9, 30, 4, 5 ) + b'flags'[:size] ) for size in ( 0, 4, 5 ) ]"
							  " + [ proto( 751, field( 1, 1 ) + field( 2, 9 ) + field( 8, b'example' ), field( 2, 14 ) ) ]" );
}

static bool BRead( const uint8 *pubData, uint32 cubData )
{
	FreeReleasedPackets();
	const MsgPacketPtr_t pPacket = ReceivePacket( AsString( pubData, cubData ) );
	CProtoBufMsg< CMsgClientLogonResponse > msg;
	return pPacket && BConvertMsgClientLogonResponse( pPacket.get(), msg ) && msg.BIsValid() &&
		msg.Body().eresult() == k_EResultOK;
}

static CFuzzEntry s_entry( "logonresponse", Samples, BRead );

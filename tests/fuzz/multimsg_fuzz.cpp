/*
 * Delivers the input to a recording receiver, counts it as unpacked when more than one message
 * comes out, and checks that no packet stays alive.
 */
#include "tests/fuzz/fuzz.h"
#include "tests/support/packets.h"

static std::vector< std::string > Samples()
{
	return PacketsFromPython( R"([
		multi( form, parts( proto( 751, field( 1, 1 ) ), client( 767, b'friend' * 40 ), nested( inner, depth, proto( 768 ) ) ), compress )
		for form in FORMS for inner, depth in zip( FORMS, [ 1, 7 ] ) for compress in COMPRESSIONS ])" );
}

static bool BUnpack( const uint8 *pubData, uint32 cubData )
{
	CRecordingReceiver receiver;
	receiver.Deliver( { reinterpret_cast< const char * >( pubData ), cubData } );
	const bool bUnpacked = receiver.Take().size() > 1;

	// Released packets are freed first, so that the count shows those still held.
	FreeReleasedPackets();
	if ( CNetPacket::GetLivePacketCount() != 0 )
		Error( "A packet was not released\n" );
	return bUnpacked;
}

static CFuzzEntry s_entry( "multimsg", Samples, BUnpack );

/*
 * Reads the input as a packet twice, once in the client form and once in the plain form, and
 * accepts it if either reading works. BRead sets a target job ID, writes the packet to bytes and
 * reads it back, then goes through the body as protobuf or as a struct with trailing strings and
 * numbers.
 */
#include "common/messages/msgbase.h"
#include "common/messages/msgprotobuf.h"
#include "tests/fuzz/fuzz.h"
#include "tests/support/packets.h"

#include "tavokmessages_base.pb.h"

#pragma pack( push, 1 )
struct MsgFuzzed_t
{
	uint8 m_rgub[16];
};
#pragma pack( pop )

static std::vector< std::string > Samples()
{
	return PacketsFromPython( R"([
		plain( 1303, bytes( 16 ) + b'text\0' + u32( 5 ), 1, 2 ),
		client( 799, bytes( 16 ) + b'one\0' + u32( 5 ) + b'two\0' + u32( 6 ), 1, 2, 3, 4 ),
		proto( 703 ),
		proto( 146, field( 1, 6 ) + field( 2, b'bytes' ),
			fixed64( 1, 3 ) + field( 2, -4 ) + fixed64( 11, 1 ) + field( 12, b'Job.Name' ) + field( 99, b'unknown' ) ) ])" );
}

template < class TMsg >
static void ReadAsStruct( IMsgNetPacket *pPacket )
{
	TMsg msg( pPacket );
	const MsgFuzzed_t body = msg.Body();
	// The body's last byte sets the size, from 8 to 263, so the input decides whether a string
	// fits.
	std::vector< char > vecText( body.m_rgub[15] + 8 );
	CUtlString strText;
	uint32 unNumber;
	// A string that the fixed buffer refuses is tried again as a CUtlString.
	while ( ( msg.BReadStr( vecText.data(), vecText.size() ) || msg.BReadStr( &strText ) ) && msg.BReadUintData( &unNumber ) )
	{}
	if ( !msg.BIsTooShort() && msg.CubReadRemaining() < 0 )
		Error( "Read past the packet's end\n" );
}

static bool BRead( std::string_view bytes, bool bClientPacket )
{
	MsgPacketPtr_t pPacket = ReceivePacket( bytes, bClientPacket );
	if ( !pPacket )
		return false;

	constexpr JobID_t k_jobId = 0x1122334455667788;
	pPacket->SetTargetJobID( k_jobId );
	MsgPacketPtr_t pRewritten = ReceivePacket( BytesOf( *pPacket ), bClientPacket );
	// Message number and job ID must survive the round trip.
	if ( !pRewritten || pRewritten->GetEMsg() != pPacket->GetEMsg() || pRewritten->GetTargetJobID() != k_jobId )
		Error( "A rewritten packet does not read back\n" );

	std::string strForwarded;
	if ( pPacket->GetEMsgFormatType() == k_EMsgFormatTypeProtocolBuffer )
		CProtoBufMsg< CMsgMulti >( pPacket.get() ).SerializeToString( &strForwarded );
	else if ( bClientPacket )
		ReadAsStruct< CClientMsg< MsgFuzzed_t > >( pPacket.get() );
	else
		ReadAsStruct< CMsg< MsgFuzzed_t > >( pPacket.get() );
	return true;
}

static bool BClassify( const uint8 *pubData, uint32 cubData )
{
	const std::string_view bytes( reinterpret_cast< const char * >( pubData ), cubData );
	// Both results are taken before the ||, so the plain reading also runs when the client reading
	// succeeds.
	const bool bAsClient = BRead( bytes, true );
	const bool bAsPlain = BRead( bytes, false );
	FreeReleasedPackets();
	return bAsClient || bAsPlain;
}

static CFuzzEntry s_entry( "netpacket", Samples, BClassify );

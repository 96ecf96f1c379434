/*
 * Times two paths of the message code against the bare libraries below them: unpacking a
 * multi-message of 10,000 parts against zlib, and building and sending a small protobuf message
 * against protobuf alone. The first pair measures its own processor time and hands it to the
 * library, because the yardstick adds a fixed allowance for each part. In the second pair both
 * sides fill their message with FillMessage and send it to CSizeCheckingHandler, so they have to
 * arrive at the same size.
 */
#include "bench/compare.h"
#include "common/messages/msgprotobuf.h"
#include "common/messages/netconnectionbuffer.h"
#include "tests/support/packets.h"

#include "tavokmessages_base.pb.h"

#include <zlib.h>

namespace
{
constexpr int k_cParts = 10000;
constexpr double k_flSecondsAllowedPerPart = 100e-9;

// Small parts that differ, as the states of many friends do: the block, its zlib stream, and the multi-message.
const std::vector< std::string > &MultiSample()
{
	// Made once, at the first call. The users rely on the order: 0 is the block, 1 its zlib
	// stream, 2 the multi-message.
	static const std::vector< std::string > s_vecSample = PacketsFromPython(
		"( lambda block: [ block, zlib.compress( block ), multi( proto_multi, block, zlib.compress ) ] )( parts( *[ "
		"proto( 766, fixed64( 1, i * 2654435761 % 2**32 ) + field( 2, b'friend %d' % i ), fixed64( 1, 77 ) + field( 2, 5 ) ) "
		"for i in range( " +
		std::to_string( k_cParts ) + " ) ] ) )" );
	return s_vecSample;
}

// Of this thread's processor time, so that the yardstick's allowance can be added to it.
double ProcessorSeconds()
{
	timespec now;
	clock_gettime( CLOCK_THREAD_CPUTIME_ID, &now );
	return now.tv_sec + now.tv_nsec * 1e-9;
}

void InflateWithAllowance( benchmark::State &state )
{
	const std::string &strBlock = MultiSample()[0];
	const std::string &strZipped = MultiSample()[1];
	std::vector< Bytef > vecRestored( strBlock.size() );
	for ( auto _ : state )
	{
		const double flStart = ProcessorSeconds();
		// Holds the room on the way in and the restored size on the way out, so it is set anew for
		// each call.
		uLongf cubRestored = vecRestored.size();
		if ( uncompress( vecRestored.data(), &cubRestored, reinterpret_cast< const Bytef * >( strZipped.data() ),
				 strZipped.size() ) != Z_OK )
			Error( "The block was not restored\n" );
		// The allowance comes to 10,000 times 100 ns, which is 1 ms an iteration on top of the
		// measured inflating.
		state.SetIterationTime( ProcessorSeconds() - flStart + k_cParts * k_flSecondsAllowedPerPart );
	}
}

struct CCountingReceiver : CRecordingReceiver
{
	void RecvPkt( CNetPacket * ) override { m_cParts++; }
	int64 m_cParts = 0;
};

// With the freeing of the parts, which a later frame does.
void UnpackMultiMsg( benchmark::State &state )
{
	MsgPacketPtr_t pMulti = ReceivePacket( MultiSample()[2] );
	CCountingReceiver receiver;
	for ( auto _ : state )
	{
		const double flStart = ProcessorSeconds();
		CNetConnectionBuffer::MultiplexMultiMsg( pMulti.get(), &receiver );
		FreeReleasedPackets();
		state.SetIterationTime( ProcessorSeconds() - flStart );
	}

	// Server time has run far ahead. The next main loop sets it back, and a packet that was still queued would never be due.
	pMulti.reset();
	FreeReleasedPackets();
	// Every iteration unpacks the same packet, so 50 iterations must have delivered 500,000 parts.
	if ( receiver.m_cParts != state.iterations() * k_cParts )
		Error( "Parts were lost\n" );
}

constexpr uint32 k_cubMessage = 200;
// The length is chosen to fit k_cubMessage: the prefix takes 8 of the 200 bytes, which leaves 192
// for header and body together. Whoever changes a field in FillMessage has to adjust one of the
// two constants.
const std::string k_strPayload( 166, 'p' );

void FillMessage( CMsgProtoBufHeader &header, CMsgMulti &body )
{
	header.set_tavokid( 77 );
	header.set_client_sessionid( 5 );
	header.set_jobid_source( 1234 );
	body.set_size_unzipped( 1000 );
	body.set_message_body( k_strPayload );
}

struct CSizeCheckingHandler final : IProtoBufMsg::IProtoBufSendHandler
{
	bool BAsyncSend( EMsg, const uint8 *pubData, uint32 cubData ) override
	{
		benchmark::DoNotOptimize( pubData );
		if ( cubData != k_cubMessage )
			Error( "The message has %u bytes\n", cubData );
		return true;
	}
	bool BAsyncSendDatagram( EMsg, const uint8 *, uint32 ) override { return false; }
};

void SerializeBare( benchmark::State &state )
{
	CSizeCheckingHandler handler;
	for ( auto _ : state )
	{
		CMsgProtoBufHeader header;
		CMsgMulti body;
		FillMessage( header, body );

		uint8 rgubPacket[k_cubMessage];
		const uint32 rgunPrefix[] = { k_EMsgClientLogon | k_unEMsgProtoBufFlag, uint32( header.ByteSizeLong() ) };
		// ByteSizeLong also stores the sizes within each message, and
		// SerializeWithCachedSizesToArray relies on them. Both calls must therefore come after the
		// last change to a field and before the writing.
		const uint32 cubPacket = sizeof( rgunPrefix ) + rgunPrefix[1] + body.ByteSizeLong();
		memcpy( rgubPacket, rgunPrefix, sizeof( rgunPrefix ) );
		// The inner call writes the header and returns the address behind its last byte, which is
		// where the body starts.
		body.SerializeWithCachedSizesToArray( header.SerializeWithCachedSizesToArray( rgubPacket + sizeof( rgunPrefix ) ) );
		handler.BAsyncSend( k_EMsgClientLogon, rgubPacket, cubPacket );
	}
}

void BuildAndSendProtoBufMsg( benchmark::State &state )
{
	CSizeCheckingHandler handler;
	for ( auto _ : state )
	{
		CProtoBufMsg< CMsgMulti > msg( k_EMsgClientLogon );
		FillMessage( msg.Hdr(), msg.Body() );
		msg.BAsyncSendInternal( handler );
	}
}
}  // namespace

// Both sides call SetIterationTime, which only counts with the manual clock.
BENCH_AGAINST( "MultiplexMultiMsg, 10,000 parts", UnpackMultiMsg, "inflate + 100 ns a part", InflateWithAllowance, 1.5,
	k_EBenchClockManual );
BENCH_SHORT_AGAINST(
	"CProtoBufMsg of 200 bytes, built and serialized", BuildAndSendProtoBufMsg, "bare protobuf", SerializeBare, 2.0 );

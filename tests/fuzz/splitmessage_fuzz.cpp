// An input is a run of datagrams, each behind one byte for its sender and two for its size.

#include "common/net/splitmessage.h"
#include "tests/fuzz/fuzz.h"
#include "tests/support/packets.h"

static std::vector< std::string > Samples()
{
	return PacketsFromPython( R"([
		b''.join( struct.pack( '<BHiI', 0, 8 + len( rest ), -2, id ) + rest
			for n in reversed( range( count ) ) for step in [ -( -len( whole ) // count ) ]
			for rest in [ bytes( [ n << 4 | count ] if nine else [ count, n ] ) + whole[ n * step : ( n + 1 ) * step ] ] )
		for size, count in [ ( 3, 2 ), ( 40, 5 ), ( 1600, 15 ) ] for single in [ u32( 2**32 - 1 ) + b'rules' * size ]
		for nine, id, whole in [ ( True, 7, single ), ( False, 7, single ),
			( False, 2**31 + 7, u32( len( single ) ) + u32( zlib.crc32( single ) ) + __import__( 'bz2' ).compress( single, 1 ) ) ] ])" );
}

static bool BJoin( const uint8 *pubData, uint32 cubData )
{
	constexpr size_t k_cubFraming = 3;

	CSplitMessageJoiner joiner;
	bool bJoined = false;
	for ( std::span input( pubData, cubData ); input.size() >= k_cubFraming; )
	{
		const netadr_t adrFrom( 0x7F000001, input[0] );
		const size_t cubDatagram = std::min< size_t >( input[1] | input[2] << 8, input.size() - k_cubFraming );
		input = input.subspan( k_cubFraming );

		// In a block of its own, so that a read past its end is seen.
		const std::vector< uint8 > vecDatagram( input.begin(), input.begin() + cubDatagram );
		input = input.subspan( cubDatagram );
		CMsgBuffer message;
		bJoined |= joiner.BAddPart( vecDatagram, adrFrom, &message );
	}
	return bJoined;
}

static CFuzzEntry s_entry( "splitmessage", Samples, BJoin );

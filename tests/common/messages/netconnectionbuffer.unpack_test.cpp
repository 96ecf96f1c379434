#include "common/messages/netconnectionbuffer.h"
#include "tests/support/matchers.h"
#include "tests/support/packets.h"
#include "tests/support/spewcapture.h"

using testing::HasSubstr;

namespace
{
constexpr const char *k_pchPartTooLong = "cubSubPacket claims to be larger than remaining data, discarding message.";
constexpr const char *k_pchNotLarger = "unzipped data isn't larger than zipped data - bad packet.";
constexpr const char *k_pchNotUnzipped = "Assertion Failed: false";

struct Case_t
{
	const char *m_pchPacket;  // sees `form`, and the packets `a`, `b` and `long`, whose ids are 701, 702 and 703
	std::vector< uint32 > m_vecDelivered;
	std::vector< const char * > m_vecReports = {};
};

std::vector< uint32 > TakeIds( CRecordingReceiver &receiver )
{
	std::vector< uint32 > vecIds;
	for ( const MsgPacketPtr_t &pMsg : receiver.Take() )
		vecIds.push_back( pMsg->GetEMsg() );
	return vecIds;
}

int CountReports( std::string_view spew )
{
	int cReports = 0;
	for ( size_t i = 0; ( i = spew.find( "Assertion Failed", i ) ) != spew.npos; i++ )
		cReports++;
	return cReports;
}

// Each case is followed by a sound multi-message, which must not suffer from it.
void Try( const std::string &strForm, const std::vector< Case_t > &vecCases )
{
	std::string strList;
	for ( const Case_t &test : vecCases )
		strList += test.m_pchPacket + std::string( ", " );
	const std::vector< std::string > vecPackets = PacketsFromPython( "( lambda form, a, b, long: [ " + strList +
		"nested( form, 8, b ) ] )( " + strForm + ", client( 701 ), proto( 702 ), proto( 703, bytes( 1000 ) ) )" );

	CSpewCapture spew;
	CRecordingReceiver receiver( false );
	for ( size_t i = 0; i < vecCases.size(); i++ )
	{
		SCOPED_TRACE( strForm + ": " + vecCases[i].m_pchPacket );
		receiver.Deliver( vecPackets[i] );
		EXPECT_EQ( TakeIds( receiver ), vecCases[i].m_vecDelivered );

		receiver.Deliver( vecPackets.back() );
		EXPECT_THAT( TakeIds( receiver ), testing::ElementsAre( 702 ) );

		const std::string strReports = spew.Take();
		EXPECT_EQ( CountReports( strReports ), int( vecCases[i].m_vecReports.size() ) ) << strReports;
		for ( const char *pchReport : vecCases[i].m_vecReports )
			EXPECT_THAT( strReports, HasSubstr( pchReport ) );
	}
}

void TryBothForms( const std::vector< Case_t > &vecCases )
{
	Try( "struct_multi", vecCases );
	Try( "proto_multi", vecCases );
}
}  // namespace

TEST( MultiMsg, DeliversItsPartsInOrderInEveryFormAndCompression )
{
	const std::string strParts = "[ proto( 751, field( 1, 1 ), field( 2, 77 ) ), client( 767, b'friend' * 200 ), proto( 768 ), "
								 "proto( 780, b'licence' * 200 ), client( 783 ) ]";
	const std::vector< std::string > vecParts = PacketsFromPython( strParts );
	const std::vector< std::string > vecMultis =
		PacketsFromPython( "[ multi( form, parts( *p[:3], multi( form, parts( *p[3:] ), compress ) ), compress ) "
						   "for p in [ " +
			strParts + " ] for form in FORMS for compress in COMPRESSIONS ]" );
	ASSERT_EQ( vecMultis.size(), 8u );

	CRecordingReceiver receiver;
	for ( const std::string &strMulti : vecMultis )
	{
		receiver.Deliver( strMulti, 21 );
		FreeReleasedPackets();

		std::vector< std::string > vecDelivered;
		for ( const MsgPacketPtr_t &pMsg : receiver.Take() )
		{
			EXPECT_EQ( pMsg->GetHConnection(), 21u );
			vecDelivered.push_back( BytesOf( *pMsg ) );
		}
		EXPECT_EQ( vecDelivered, vecParts );
	}
}

TEST( MultiMsg, DamageCostsThePartsFromThereOn )
{
	TryBothForms( {
		{ "form( b'' )", {} },
		{ "form( parts( a, b ), 0 )", { 701, 702 } },
		{ "form( parts( a, b, a )[:-1] )", { 701, 702 }, { k_pchPartTooLong } },
		{ "form( parts( a, b ) + b'xyz' )", { 701, 702 }, { k_pchPartTooLong } },
		{ "form( parts( a ) + u32( 0xFFFFFFFC ) + parts( b ) )", { 701 }, { k_pchPartTooLong } },
		{ "form( parts( a, u32( PROTOBUF_FLAG | 703 ) + u32( 1 ), b ) )", { 701, 702 } },
		{ "form( parts( a, b'', b ) )", { 701, 702 }, { "Assertion Failed: cubData" } },
	} );
	Try( "struct_multi", { { "form( b'' )[:23]", {}, { "!cubPkt || ( cubPkt >= ( cubHdr + cubStruct ) )" } } } );
	Try( "proto_multi", { { "form( parts( a ) ) + b'\\xff'", { 701 }, { "Failed parsing ProtoBuf body CMsgMulti" } } } );
}

TEST( MultiMsg, ClaimedSizeMustBeTheTrueOne )
{
	TryBothForms( {
		{ "form( zlib.compress( parts( long ) ), 1012 )", { 703 } },
		{ "form( zlib.compress( parts( long ) ), 1011 )", {}, { k_pchNotUnzipped } },
		{ "form( gzip_member( parts( long ) ), 1013 )", {}, { k_pchNotUnzipped } },
		{ "form( zip_archive( parts( long ) ), 1013 )", {}, { k_pchNotUnzipped } },
		{ "form( bytes( 100 ), 100 )", {}, { k_pchNotLarger } },
		{ "form( b'', 100 )", {}, { k_pchNotLarger } },
		{ "form( bytes( 1000000 ), 2**30 )", {}, { "very large (1073741824).", "(1073:1).", k_pchNotUnzipped } },
		{ "form( bytes( 1000000 ), 2**30 + 1 )", {}, { "very large (1073741825).", "(1073:1)." } },
	} );
}

TEST( MultiMsg, UnusualSizesAreReportedAndPass )
{
	Try( "struct_multi",
		{
			{ "with_ratio( form, 150, a )", { 701 } },
			{ "with_ratio( form, 151, a )", { 701 }, { "MultiplexMultiMsg: claimed compression ratio is suspect (151:1)." } },
			{ "multi( form, parts( a + bytes( 11000000 - 40 ) ), zlib.compress )", { 701 },
				{ "MultiplexMultiMsg: msg.Body().m_cubUnzipped very large (11000000).", "ratio is suspect" } },
		} );
	Try( "proto_multi",
		{
			{ "with_ratio( form, 250, a )", { 701 } },
			{ "with_ratio( form, 251, a )", { 701 }, { "MultiplexMultiMsg: claimed compression ratio is suspect (251:1)." } },
			{ "multi( form, parts( a + bytes( 11000000 - 40 ) ), zlib.compress )", { 701 },
				{ "MultiplexMultiMsg: msg.Body().size_unzipped() very large (11000000).", "ratio is suspect" } },
		} );
}

TEST( MultiMsg, NestsEightDeepAndNoDeeper )
{
	TryBothForms( {
		{ "form( parts( a, nested( form, 7, long ), b ) )", { 701, 703, 702 } },
		{ "form( parts( a, nested( form, 8, long ), b ) )", { 701, 702 }, { "nested more than 8 deep" } },
		{ "form( parts( a, nested( form, 2000, long ), b ) )", { 701, 702 }, { "nested more than 8 deep" } },
	} );
}

TEST( MultiMsg, StopsAtAMillionLivePackets )
{
	struct CCountingReceiver : CRecordingReceiver
	{
		void RecvPkt( CNetPacket * ) override { m_cParts++; }
		int m_cParts = 0;
	} receiver;
	auto Unpack = [&]( const char *pchPacket ) {
		receiver.m_cParts = 0;
		CNetConnectionBuffer::MultiplexMultiMsg( ReceivePacket( PacketFromPython( pchPacket ), false ).get(), &receiver );
		FreeReleasedPackets();
		return receiver.m_cParts;
	};

	CSpewCapture spew;
	FreeReleasedPackets();
	EXPECT_NEAR( Unpack( "multi( struct_multi, parts( b'x' ) * 1100000 )" ), 1000000, 100 );
	EXPECT_EQ( CountReports( spew.Take() ), 1 );
	EXPECT_EQ( Unpack( "multi( struct_multi, parts( b'x' ) * 3 )" ), 3 );
}

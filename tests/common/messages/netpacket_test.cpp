#include "common/log/logger.h"
#include "common/messages/netpacket.h"
#include "core0/memalloc.h"
#include "public/servertime.h"
#include "tests/support/matchers.h"
#include "tests/support/packets.h"
#include "tests/support/spewcapture.h"

using testing::HasSubstr;

TEST( NetPacket, IsClassifiedByItsFirstWordAndItsSize )
{
	constexpr int k_nBad = -1;
	const struct
	{
		const char *m_pchPacket;
		bool m_bClientPacket;
		int m_nFormat;
		const char *m_pchLogged = "";
	} k_rgCases[] = {
		{ "proto( 0 )", true, k_EMsgFormatTypeProtocolBuffer },
		{ "proto( 9, header = bytes( 12 ) )", false, k_EMsgFormatTypeProtocolBuffer },
		{ "client( 9 )", true, k_EMsgFormatTypeClientStruct },
		{ "client( 9 )[:35]", false, k_EMsgFormatTypeStruct },
		{ "plain( 9 )", false, k_EMsgFormatTypeStruct },
		{ "proto( 9, header = bytes( range( 13 ) ) )[:20]", false, k_nBad,
			"Bad packet received: EMsg would be 2147483657, next 12 bytes: 0D 00 00 00 00 01 02 03 04 05 06 07\n" },
		{ "u32( PROTOBUF_FLAG ) + u32( 0xFFFFFFFC )", true, k_nBad, "Bad packet received: EMsg would be 2147483648\n" },
		{ "client( 9 )[:35]", true, k_nBad,
			"Bad packet received: EMsg would be 9, next 12 bytes: 24 02 00 FF FF FF FF FF FF FF FF FF\n" },
		{ "plain( 9 )[:16]", false, k_nBad, "Bad packet received: EMsg would be 9\n" },
		{ "plain( 9 )[:5]", false, k_nBad, "Bad packet received: EMsg would be 9\n" },
		{ "plain( 9 )[:4]", false, k_nBad },
	};

	CLogger::ActivateLogGroup( k_ELogGroupNetwork, 4, 4 );
	CSpewCapture spew;
	for ( const auto &test : k_rgCases )
	{
		SCOPED_TRACE( test.m_pchPacket );
		MsgPacketPtr_t pMsg = ReceivePacket( PacketFromPython( test.m_pchPacket ), test.m_bClientPacket );
		EXPECT_EQ( pMsg ? pMsg->GetEMsgFormatType() : k_nBad, test.m_nFormat );
		EXPECT_EQ( spew.Take(), test.m_pchLogged );
	}
	CLogger::ActivateLogGroup( k_ELogGroupNetwork, 0, 0 );
}

TEST( NetPacket, ReadsAndRewritesBothClientHeaders )
{
	const std::vector< std::string > vecPackets = PacketsFromPython( R"([
		client( 757, b'body', 1, 2, 3, 4 ),
		client( 757, b'body', 11, 12, 13, -14 ),
		proto( 757, b'body', fixed64( 1, 3 ) + field( 2, 4 ) + fixed64( 10, 2 ) + fixed64( 11, 1 ) ),
		proto( 757, b'body', fixed64( 1, 13 ) + field( 2, -14 ) + fixed64( 10, 12 ) + fixed64( 11, 11 ) ) ])" );

	for ( int i : { 0, 2 } )
	{
		MsgPacketPtr_t pMsg = ReceivePacket( vecPackets[i] );
		EXPECT_EQ( pMsg->GetEMsg(), k_EMsgClientLoggedOff );
		EXPECT_EQ( pMsg->GetHConnection(), k_hConnectionOfTests );
		EXPECT_EQ( pMsg->GetTargetJobID(), 1u );
		EXPECT_EQ( pMsg->GetSourceJobID(), 2u );
		EXPECT_EQ( pMsg->GetTavokID(), CTavokID( 3 ) );
		EXPECT_EQ( pMsg->GetSessionID(), 4 );
		EXPECT_FALSE( pMsg->BHasTargetJobName() );

		const uint8 *pubBefore = pMsg->PubData();
		pMsg->SetTargetJobID( 11 );
		pMsg->SetSourceJobID( 12 );
		pMsg->SetTavokID( CTavokID( 13 ) );
		EXPECT_EQ( pMsg->PubData(), pubBefore ) << "a header that keeps its size is written in place";
		pMsg->SetSessionID( -14 );
		EXPECT_EQ( BytesOf( *pMsg ), vecPackets[i + 1] );
		pMsg->SetSessionID( 4 );
		EXPECT_EQ( pMsg->CubData(), vecPackets[i].size() );
		EXPECT_TRUE( BytesOf( *pMsg ).ends_with( "body" ) );
	}
}

TEST( NetPacket, PlainHeaderHasJobsButNoSession )
{
	MsgPacketPtr_t pMsg = ReceivePacket( PacketFromPython( "plain( 1303, b'body', 1, 2 )" ), false );
	EXPECT_EQ( pMsg->GetTargetJobID(), 1u );
	EXPECT_EQ( pMsg->GetSourceJobID(), 2u );
	EXPECT_EQ( pMsg->GetTargetJobName(), nullptr );

	CSpewCapture spew;
	pMsg->SetTavokID( CTavokID( 5 ) );
	pMsg->SetSessionID( 5 );
	EXPECT_EQ( pMsg->GetTavokID(), CTavokID() );
	EXPECT_EQ( pMsg->GetSessionID(), 0 );
	const std::string strReports = spew.Take();
	for ( std::string strMethod : { "SetTavokID", "SetSessionID", "GetTavokID", "GetSessionID" } )
		EXPECT_THAT( strReports, HasSubstr( "CStructNetPacket->" + strMethod + "() not valid." ) );

	pMsg->SetTargetJobID( 8 );
	EXPECT_EQ( BytesOf( *pMsg ), PacketFromPython( "plain( 1303, b'body', 8, 2 )" ) );
}

TEST( NetPacket, KeepsWhatParsedOfADamagedHeader )
{
	MsgPacketPtr_t pMsg =
		ReceivePacket( PacketFromPython( "proto( 146, b'', field( 3, 440 ) + field( 12, b'Job' ) + b'\\xff' )" ) );
	ASSERT_TRUE( pMsg );
	EXPECT_EQ( pMsg->GetRoutingAppID(), 440u );
	EXPECT_TRUE( pMsg->BHasTargetJobName() );
	EXPECT_STREQ( pMsg->GetTargetJobName(), "Job" );
	EXPECT_EQ( pMsg->GetTargetJobID(), k_GIDNil );
}

class NetPacketLifetime : public testing::Test
{
protected:
	void SetUp() override
	{
		FreeReleasedPackets();
		m_cLiveBefore = CNetPacket::GetLivePacketCount();
	}

	int CountLiveAfter( int cMicroSeconds )
	{
		CSTime::UpdateServerTime( cMicroSeconds );
		CNetPacket::ProcessDeferredDeletes();
		return CNetPacket::GetLivePacketCount() - m_cLiveBefore;
	}

	int m_cLiveBefore = 0;
};

TEST_F( NetPacketLifetime, KeptPartOutlivesTheReceiveBuffer )
{
	std::string strReceiveBuffer = PacketFromPython( "struct_multi( parts( proto( 757, b'kept' ), b'bad' ) )" );
	CRecordingReceiver receiver;
	receiver.Deliver( strReceiveBuffer );
	MsgPacketPtr_t pKept = std::move( receiver.Take().at( 0 ) );
	std::ranges::fill( strReceiveBuffer, 'x' );

	EXPECT_EQ( CountLiveAfter( 149999 ), 3 );
	EXPECT_EQ( CountLiveAfter( 1 ), 1 );

	pKept->SetTargetJobID( 42 );
	EXPECT_EQ( BytesOf( *pKept ), PacketFromPython( "proto( 757, b'kept', fixed64( 11, 42 ) )" ) );

	pKept.reset();
	EXPECT_EQ( CountLiveAfter( -1000000 ), 1 );
	EXPECT_EQ( CountLiveAfter( 1000000 + 149999 ), 1 );
	EXPECT_EQ( CountLiveAfter( 1 ), 0 );
}

TEST_F( NetPacketLifetime, CopiesBorrowedBytesOnceAndOwnedOnesNever )
{
	const uint8 rgubBorrowed[] = "borrowed";
	CNetPacket *pBorrowing = CNetPacket::Alloc();
	pBorrowing->Init( 1, rgubBorrowed, sizeof( rgubBorrowed ) );
	EXPECT_EQ( pBorrowing->PubData(), rgubBorrowed );
	pBorrowing->AddRef();
	const uint8 *pubCopy = pBorrowing->PubData();
	EXPECT_NE( pubCopy, rgubBorrowed );
	pBorrowing->AddRef();
	EXPECT_EQ( pBorrowing->PubData(), pubCopy );
	for ( int i = 0; i < 3; i++ )
		pBorrowing->Release();
	EXPECT_EQ( CountLiveAfter( 100000 ), 1 );

	void *pvOwned = g_pMemAllocTavok->Alloc( 4 );
	CNetPacket *pOwning = CNetPacket::Alloc();
	pOwning->Init( 1, pvOwned, 4, pvOwned );
	pOwning->AddRef();
	EXPECT_EQ( pOwning->PubData(), pvOwned );
	pOwning->Release();
	pOwning->Release();

	EXPECT_EQ( CountLiveAfter( 50000 ), 1 );
	EXPECT_EQ( CountLiveAfter( 100000 ), 0 );
}

TEST_F( NetPacketLifetime, OneTakenUpTooLateIsReportedAndKept )
{
	CNetPacket *pOwning = ReceivePacket( PacketFromPython( "proto( 757, bytes( range( 20 ) ) )" ) )->GetCNetPacket();
	CNetPacket *pBorrowing = CNetPacket::Alloc();
	pBorrowing->Init( 1, std::string( 100, 'x' ).data(), 100 );
	pBorrowing->Release();

	pOwning->AddRef();
	pBorrowing->AddRef();
	CSpewCapture spew;
	EXPECT_EQ( CountLiveAfter( 150000 ), 2 );
	const std::string strReports = spew.Take();
	EXPECT_THAT( strReports,
		HasSubstr( "CNetPacket::ReallyRelease() [k_EMsgClientLoggedOff] [28] - f502008000000000000102030405060708090a0b" ) );
	EXPECT_THAT( strReports, HasSubstr( "CNetPacket::ReallyRelease() [100] - null" ) );

	pBorrowing->Release();
	pOwning->Release();
	pOwning->AddRef();
	pOwning->Release();
	EXPECT_EQ( CountLiveAfter( 150000 ), 0 );
	EXPECT_EQ( spew.Take(), "" );
}

#include "common/messages/netconnectionbuffer.batch.h"

#include "common/jobs/workthreadpool.h"
#include "common/messages/msgprotobuf.h"
#include "core0/validator.h"
#include "core1/convar.h"
#include "tests/support/bytes.h"
#include "tests/support/files.h"
#include "tests/support/matchers.h"
#include "tests/support/packets.h"
#include "tests/support/process.h"
#include "tests/support/spewcapture.h"

#include "tavokmessages_clientserver.pb.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace
{
class MsgBatching : public testing::Test
{
protected:
	~MsgBatching() override { MsgLimit().Revert(); }

	static ConVar &MsgLimit() { return *static_cast< ConVar * >( FindConCommandBase( "@NetConnectionBufferMsgLimit" ) ); }

	bool BBuffer( std::string_view packet, bool bProtoBuf = false, HConnection hConnection = 1 )
	{
		return m_buffer.SendBufferedClientPacket(
			k_EMsgClientLoggedOff, hConnection, Bytes( packet ), packet.size(), true, bProtoBuf );
	}

	std::vector< std::string > TakeSent()
	{
		std::vector< std::string > vecSent;
		for ( const SentPacket_t &packet : m_sender.Take() )
			vecSent.push_back( packet.m_strBytes );
		return vecSent;
	}

	// The batch of this one packet, after its way through a pool.
	std::string SendThroughPool( std::string_view packet, bool bProtoBuf, bool bCompress )
	{
		std::unique_ptr< CBufferBase > pBatch = CBufferBase::Create( bProtoBuf );
		pBatch->m_bCompress = bCompress;
		pBatch->AddPacket( Bytes( packet ), packet.size() );

		CWorkThreadPool pool( "Batches" );
		pool.SetThreadCount( 1 );
		EXPECT_TRUE( pool.BHandOverWorkItem( new CWorkItemBufferedPacket( std::move( pBatch ), 1, &m_buffer ) ) );
		while ( pool.BHasPendingWork() )
			ThreadSleep( 1 );
		pool.BDispatchCompletedWorkItems( CCycleTimer(), NULL );
		pool.ShutdownWorkThreads();
		return TakeSent().at( 0 );
	}

	CRecordingSender m_sender;
	CNetConnectionBuffer m_buffer;
};
}  // namespace

TEST_F( MsgBatching, EachConnectionHasABatchInTheFormOfItsFirstPacket )
{
	CProtoBufMsg< CMsgClientLoggedOff > msg( k_EMsgClientLoggedOff );
	msg.Body().set_eresult( 6 );
	EXPECT_TRUE( BBuffer( "one", false, 1 ) && msg.BAsyncSendBuffered( m_buffer, 2 ) );
	EXPECT_TRUE( BBuffer( "two", true, 1 ) && BBuffer( "three", false, 2 ) && BBuffer( "four", false, 3 ) );
	CValidator validator;
	m_buffer.Validate( validator, "m_buffer" );

	m_buffer.FlushConnection( 9 );
	EXPECT_THAT( TakeSent(), IsEmpty() );
	m_buffer.FlushConnection( 2 );
	const SentPacket_t sent = m_sender.Take().at( 0 );
	EXPECT_EQ( sent.m_eMsg, k_EMsgMulti );
	EXPECT_EQ( sent.m_hConnection, 2u );
	EXPECT_EQ( sent.m_strBytes, PacketFromPython( "proto_multi( parts( proto( 757, field( 1, 6 ) ), b'three' ) )" ) );

	m_buffer.Flush();
	m_buffer.Flush();
	EXPECT_EQ( TakeSent(), PacketsFromPython( "[ struct_multi( parts( b'one', b'two' ) ), struct_multi( parts( b'four' ) ) ]" ) );
}

TEST_F( MsgBatching, APacketThatDoesNotFitSendsTheBatchAndBeginsTheNext )
{
	// The bytes of the first packet, of the second, and whether they share a batch.
	const std::tuple< size_t, size_t, bool > rgCases[] = { { 31996, 767, true }, { 31996, 768, false }, { 40000, 1, false } };
	for ( const auto &[cubFirst, cubSecond, bShared] : rgCases )
	{
		BBuffer( std::string( cubFirst, '\0' ), false );
		BBuffer( std::string( cubSecond, '\0' ), true );
		m_buffer.Flush();
		const char *pchBatches = bShared ? "[ struct_multi( parts( bytes( %zu ), bytes( %zu ) ) ) ]"
										 : "[ struct_multi( parts( bytes( %zu ) ) ), proto_multi( parts( bytes( %zu ) ) ) ]";
		EXPECT_TRUE( TakeSent() == PacketsFromPython( CFormatBuffer< 128 >( pchBatches, cubFirst, cubSecond ).Get() ) )
			<< cubSecond;
	}

	for ( int i = 0; i < 501; i++ )
		BBuffer( "x" );
	EXPECT_THAT( TakeSent(), ElementsAre( PacketFromPython( "struct_multi( parts( b'x' ) * 500 )" ) ) );
}

TEST_F( MsgBatching, AHugePacketIsDropped )
{
	CSpewCapture spew;
	EXPECT_TRUE( BBuffer( std::string( 6291456, 'x' ) ) );
	EXPECT_FALSE( BBuffer( std::string( 6291457, 'x' ) ) );
	EXPECT_THAT( spew.Take(), HasSubstr( "sending huge packet 6291457 bytes -- dropping" ) );
	EXPECT_TRUE( TakeSent().empty() );
}

TEST_F( MsgBatching, ALimitOfOneTurnsItOff )
{
	MsgLimit().SetValue( 1 );
	EXPECT_TRUE( BBuffer( "alone" ) );
	EXPECT_FALSE( BBuffer( "nowhere", false, k_hConnectionInvalid ) );
	EXPECT_THAT( TakeSent(), ElementsAre( "alone" ) );
}

TEST_F( MsgBatching, AWorkerCompressesWhereItPays )
{
	const std::string strHeader = PacketFromPython( "client( 757 )" );
	const auto Packet = [&]( std::string strBody ) { return strBody.replace( 0, strHeader.size(), strHeader ); };

	// With its length the packet of 1020 bytes makes a block of 1024.
	const std::tuple< std::string, bool, bool > rgCases[] = {
		{ Packet( std::string( 1019, 'a' ) ), true, false },
		{ Packet( std::string( 1020, 'a' ) ), false, false },
		{ Packet( RandomBytes( 1020 ) ), true, false },
		{ Packet( std::string( 1020, 'a' ) ), true, true },
	};
	EXPECT_EQ( m_buffer.GetCompressionRatio(), 1.0f );
	for ( const auto &[strPacket, bWanted, bCompressed] : rgCases )
	{
		for ( bool bProtoBuf : { false, true } )
		{
			const std::string strBatch = SendThroughPool( strPacket, bProtoBuf, bWanted );
			EXPECT_EQ( strBatch.find( strPacket ) == std::string::npos, bCompressed );
			EXPECT_EQ( m_buffer.GetCompressionRatio() < 1.0f, bCompressed );

			CRecordingReceiver receiver;
			receiver.Deliver( strBatch );
			const std::vector< MsgPacketPtr_t > vecParts = receiver.Take();
			ASSERT_EQ( vecParts.size(), 1u );
			EXPECT_EQ( AsString( vecParts[0]->PubData(), vecParts[0]->CubData() ), strPacket );
		}
	}
}

TEST_F( MsgBatching, ACompressedBatchIsAnArchiveBehindItsPlainSize )
{
	const std::string strBatch = SendThroughPool( std::string( 2000, 'a' ), false, true );
	const std::string strFront = PacketFromPython( "struct_multi( b'', 2004 )" );
	ASSERT_TRUE( strBatch.starts_with( strFront ) );

	CTempDir dir;
	WriteWholeFile( dir.Path( "batch.zip" ), strBatch.substr( strFront.size() ) );
	EXPECT_EQ( OutputOf( "unzip -p " + dir.Path( "batch.zip" ) + " z" ), PacketFromPython( "parts( b'a' * 2000 )" ) );
}

TEST_F( MsgBatching, TheBatchingRatioIsBatchesForEachPacket )
{
	EXPECT_EQ( m_buffer.GetBatchingRatio(), 1.0f );
	std::unique_ptr< CBufferBase > pBatch = CBufferBase::Create( false );
	for ( int i = 0; i < 4; i++ )
		pBatch->AddPacket( Bytes( "x" ), 1 );

	CWorkItem *pItem = new CWorkItemBufferedPacket( std::move( pBatch ), 1, &m_buffer );
	pItem->DispatchCompletedWorkItem( NULL );
	pItem->Release();
	EXPECT_EQ( m_buffer.GetBatchingRatio(), 0.25f );
}

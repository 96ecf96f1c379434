// How messages find jobs, start jobs, and are answered.

#include "tests/common/jobs/jobfixture.h"

#include "common/jobs/jobtype.h"
#include "common/messages/msgbase.h"
#include "common/messages/msgprotobuf.h"
#include "tests/support/bytes.h"

#include "tavokmessages_base.pb.h"

using testing::HasSubstr;

namespace
{
// Ids that no part of the system has a job type for.
constexpr EMsg k_EMsgReply = EMsg( 60000 );
constexpr EMsg k_EMsgNews = EMsg( 60001 );
constexpr EMsg k_EMsgMoreNews = EMsg( 60002 );
constexpr EMsg k_EMsgUnserved = EMsg( 60003 );

constexpr int k_nFieldTargetJob = 11;
constexpr int k_nFieldTargetJobName = 12;
static_assert( k_nFieldTargetJob == CMsgProtoBufHeader::kJobidTargetFieldNumber );
static_assert( k_nFieldTargetJobName == CMsgProtoBufHeader::kTargetJobNameFieldNumber );

std::string ProtoMsg( uint32 eMsg, JobID_t jobIDTarget, const char *pchJobName = "", const char *pchBody = "b''" )
{
	CFormatBuffer< 64 > name( *pchJobName ? "field( %d, b'%s' )" : "b''", k_nFieldTargetJobName, pchJobName );
	return PacketFromPython( CFormatBuffer< 256 >(
		"proto( %u, %s, fixed64( %d, %llu ) + %s )", eMsg, pchBody, k_nFieldTargetJob, jobIDTarget, name.Get() )
								 .Get() );
}
}  // namespace

class JobMessages : public CJobFixture
{
public:
	// Started by messages, and logs its name.
	class CJobNews : public CJob
	{
	public:
		explicit CJobNews( JobMessages *pOwner ) : CJob( pOwner->m_jobMgr ), m_pOwner( pOwner ) {}

	private:
		bool BYieldingRunJobFromMsg( IMsgNetPacket *pPacket ) override
		{
			BYieldingYield();
			m_pOwner->m_strLog += GetName() + ( ':' + std::to_string( pPacket->GetEMsg() ) + ' ' );
			return true;
		}

		JobMessages *m_pOwner;
	};

protected:
	// What was sent, as "connection:bytes".
	std::vector< std::string > TakeSent()
	{
		std::vector< std::string > vecSent;
		for ( const SentPacket_t &packet : m_sender.Take() )
			vecSent.push_back( Sent( packet.m_hConnection, packet.m_strBytes ) );
		return vecSent;
	}
	static std::string Sent( HConnection hConnection, const std::string &strBytes )
	{
		return std::to_string( hConnection ) + ':' + Hex( strBytes );
	}
};

static CJobTypeRegistration s_news( "News", k_EMsgNews, CreateJob< JobMessages::CJobNews, JobMessages > );
static CJobTypeRegistration s_moreNews( "News", k_EMsgMoreNews, CreateJob< JobMessages::CJobNews, JobMessages > );
static CJobTypeRegistration s_named( "Named", EMsg( 60004 ), CreateJob< JobMessages::CJobNews, JobMessages > );
static CJobTypeRegistration s_hub( "Hub", k_EMsgHubConnect, CreateJob< JobMessages::CJobNews, JobMessages > );
static CJobTypeRegistration s_unserved( "Unserved", k_EMsgUnserved, []( void *, void * ) -> CJob * { return NULL; } );

TEST_F( JobMessages, AJobHoldsItsPacketsUntilItReleasesThemOrEnds )
{
	JobID_t jobID = Start( [&]( CJob &job ) {
		IMsgNetPacket *rgpPackets[2];
		uint32 cReceived = 9;
		EXPECT_TRUE( job.BYieldingWaitForMsgs( &cReceived, 0, rgpPackets ) );
		EXPECT_TRUE( job.BYieldingWaitForMsgs( &cReceived, 2, rgpPackets ) );
		EXPECT_EQ( cReceived, 2u );
		job.ReleaseNetPacket( rgpPackets[0] );
		job.BYieldingYield();
	} );
	MsgPacketPtr_t pFirst = ReceivePacket( PlainMsg( k_EMsgReply, jobID ), false );
	MsgPacketPtr_t pSecond = ReceivePacket( PlainMsg( k_EMsgReply, jobID ), false );
	EXPECT_TRUE( BRoutePacket( m_jobMgr, pFirst.get(), NULL ) );
	EXPECT_EQ( pFirst->GetRefCount(), 2 );
	EXPECT_TRUE( BRoutePacket( m_jobMgr, pSecond.get(), NULL ) );
	EXPECT_EQ( pFirst->GetRefCount(), 1 );
	EXPECT_EQ( pSecond->GetRefCount(), 2 );
	Frame();
	EXPECT_EQ( pSecond->GetRefCount(), 1 );
}

TEST_F( JobMessages, ThePeersFailureEndsTheWait )
{
	JobID_t jobID = Start( [&]( CJob &job ) {
		IMsgNetPacket *rgpPackets[3];
		uint32 cReceived = 0;
		EXPECT_FALSE( job.BYieldingWaitForMsgs( &cReceived, 3, rgpPackets ) );
		EXPECT_EQ( cReceived, 1u );
		EXPECT_EQ( rgpPackets[1]->GetEMsg(), k_EMsgDestJobFailed );
		EXPECT_EQ( rgpPackets[2], nullptr );
	} );
	BRoute( PlainMsg( k_EMsgReply, jobID ) );
	BRoute( PlainMsg( 113, jobID ) );
}

TEST_F( JobMessages, AKeepAliveStartsTheLimitAnewAndIsNotSeen )
{
	JobID_t jobID = Start( [&]( CJob &job ) {
		IMsgNetPacket *pPacket = NULL;
		EXPECT_FALSE( job.BYieldingWaitForMsg( &pPacket ) );
		EXPECT_EQ( pPacket, nullptr );
	} );
	Frame( 19000000 );
	EXPECT_TRUE( BRoute( PlainMsg( 123, jobID, 55 ) ) );
	Frame( 20000000 );
	EXPECT_TRUE( m_jobMgr.BHasJob( jobID ) );
	Frame( 1 );
	EXPECT_THAT( TakeSent(), testing::IsEmpty() );
}

TEST_F( JobMessages, AProtobufReplyMustBeTheExpectedOneAndReadable )
{
	const struct
	{
		uint32 m_eMsg;
		const char *m_pchMethod, *m_pchBody;
		bool m_bAccepted;
		const char *m_pchReport;
	} rgCases[] = {
		{ k_EMsgReply, "News.Get", "field( 1, 77 )", true, "" },
		{ 757, "News.Get", "b''", false, "expected msg 60000 but received 757" },
		{ k_EMsgReply, "", "b''", false, "expected service method News.Get but received an empty service method" },
		{ k_EMsgReply, "news.get", "b''", false, "expected service method News.Get but received service method news.get" },
		{ k_EMsgReply, "News.Get", "b'\\x12\\x7f'", false, "" },
	};
	CSpewCapture spew;
	for ( const auto &reply : rgCases )
	{
		CProtoBufMsg< CMsgMulti > msg;
		Result_t result;
		JobID_t jobID =
			StartWait( &result, [&]( CJob &job ) { return job.BYieldingWaitForMsg( &msg, k_EMsgReply, "News.Get" ); } );
		BRoute( ProtoMsg( reply.m_eMsg, jobID, reply.m_pchMethod, reply.m_pchBody ) );
		EXPECT_EQ( result, reply.m_bAccepted ) << reply.m_pchBody;
		EXPECT_EQ( msg.Body().size_unzipped(), reply.m_bAccepted ? 77u : 0u );
		EXPECT_THAT( spew.Take(), HasSubstr( reply.m_pchReport ) );
	}
}

TEST_F( JobMessages, StructRepliesFillTheirMessages )
{
	JobID_t jobID = Start( [&]( CJob &job ) {
		CMsg< MsgByte_t > msg( k_EMsgToReceive );
		EXPECT_TRUE( job.BYieldingWaitForMsg( &msg, k_EMsgReply ) );
		EXPECT_EQ( msg.Body().m_ubValue, 'a' );

		CClientMsg< MsgByte_t > msgClient( k_EMsgToReceive );
		EXPECT_TRUE( job.BYieldingWaitForMsg( &msgClient, k_EMsgReply ) );
		EXPECT_EQ( msgClient.Body().m_ubValue, 'b' );
		EXPECT_FALSE( job.BYieldingWaitForMsg( &msgClient, k_EMsgNews ) );
	} );
	std::string strClientReply = PacketFromPython( "client( 60000, b'b', " + std::to_string( jobID ) + " )" );
	BRoute( PlainMsg( k_EMsgReply, jobID ) + 'a' );
	BRoute( strClientReply, k_hConnectionOfTests, true );

	CSpewCapture spew;
	BRoute( strClientReply, k_hConnectionOfTests, true );
	EXPECT_THAT( spew.Take(), HasSubstr( "expected client msg 60001 but received 60000" ) );
}

TEST_F( JobMessages, SendersThatGotNoAnswerAreToldOnceOnTheirLastConnection )
{
	JobID_t jobID = Start( [&]( CJob &job ) {
		for ( int i = 0; i < 4; i++ )
			BWaitForAnyMsg( job );
		CMsg< MsgByte_t > msgAnswer( k_EMsgReply );
		msgAnswer.Hdr().m_jobIdTarget = 22;
		EXPECT_TRUE( CJob::BJobAsyncSend( &msgAnswer.Hdr(), msgAnswer.CubPkt(), 3 ) );
	} );
	BRoute( PlainMsg( k_EMsgReply, jobID, 11 ), 3 );
	BRoute( PlainMsg( k_EMsgReply, jobID, 22 ), 3 );
	BRoute( PlainMsg( k_EMsgReply, jobID ), 3 );
	BRoute( PlainMsg( k_EMsgReply, jobID, 11 ), 5 );
	EXPECT_THAT( TakeSent(),
		testing::ElementsAre( Sent( 3, PlainMsg( k_EMsgReply, 22 ) + '\0' ), "5:710000000b00000000000000ffffffffffffffff00" ) );
}

TEST_F( JobMessages, AForwardedRequestIsAnsweredToItsFirstSender )
{
	JobID_t jobID = Start( [&]( CJob &job ) {
		CMsg< MsgByte_t > msg( k_EMsgToReceive );
		EXPECT_TRUE( job.BYieldingWaitForMsg( &msg, k_EMsgNews ) && job.BYieldingForwardMsgAndReply( &msg, 5 ) );
	} );
	BRoute( PlainMsg( k_EMsgNews, jobID, 11 ) + 'q', 3 );
	BRoute( PlainMsg( k_EMsgReply, jobID ) + 'a', 5 );
	EXPECT_THAT( TakeSent(),
		testing::ElementsAre(
			Sent( 5, PlainMsg( k_EMsgNews, jobID, jobID ) + 'q' ), Sent( 3, PlainMsg( k_EMsgReply, 11 ) + 'a' ) ) );
}

TEST_F( JobMessages, AMessageThatNoJobWaitsForStartsOneOfItsType )
{
	constexpr JobID_t k_jobIDGone = 5;
	const struct
	{
		std::string m_strPacket;
		bool m_bConsumed;
		const char *m_pchStarted;
	} rgCases[] = {
		{ PlainMsg( k_EMsgNews, k_GIDNil ), true, "News:60001 " },
		{ PlainMsg( k_EMsgMoreNews, k_jobIDGone ), true, "News:60002 " }, { PlainMsg( k_EMsgReply, k_GIDNil ), false, "" },
		{ PlainMsg( k_EMsgReply, k_jobIDGone ), true, "" },
		{ ProtoMsg( k_EMsgHubConnect, k_GIDNil, "Named" ), true, "Named:124 " },
		{ ProtoMsg( k_EMsgHubConnect, k_GIDNil, "named" ), true, "Hub:124 " },
		{ ProtoMsg( k_EMsgClientSessionToken, k_GIDNil, "Named" ), false, "" },  // an id that is not routed by name
	};
	for ( const auto &msg : rgCases )
	{
		SCOPED_TRACE( Hex( msg.m_strPacket ) );
		EXPECT_EQ( BRoute( msg.m_strPacket ), msg.m_bConsumed );
		Frame();
		EXPECT_EQ( std::exchange( m_strLog, "" ), msg.m_pchStarted );
	}
	EXPECT_EQ( m_jobMgr.CountOrphanMessages( k_EMsgReply ), 1 );
	EXPECT_FALSE( BRoutePacket( m_jobMgr, ReceivePacket( rgCases[0].m_strPacket, false ).get(), this, k_EServerTypeInvalid ) );

	CSpewCapture spew;
	EXPECT_FALSE( BRoute( PlainMsg( k_EMsgUnserved, k_GIDNil ) ) );
	EXPECT_THAT( spew.Take(), HasSubstr( "Job factory did not create CJob for message 60003" ) );
}

TEST_F( JobMessages, AMessageAtTheWrongTimeOrFromTheWrongSenderIsNotDelivered )
{
	CSpewCapture spew;
	JobID_t jobID = Start( [&]( CJob &job ) {
		job.BYieldingSleepOneFrame();
		job.SetWaitingOnMessageFrom( 4 );
		EXPECT_TRUE( BWaitForAnyMsg( job ) );
	} );
	MsgPacketPtr_t pPacket = ReceivePacket( PlainMsg( k_EMsgClientLoggedOff, jobID ), false );
	EXPECT_TRUE( BRoutePacket( m_jobMgr, pPacket.get(), NULL ) );
	EXPECT_THAT( spew.Take(), HasSubstr( "received unexpected message k_EMsgClientLoggedOff when paused for sleep for time" ) );

	Frame( 1 );
	BRoutePacket( m_jobMgr, pPacket.get(), NULL, k_EServerTypeInvalid, 3 );
	EXPECT_THAT( spew.Take(), HasSubstr( "failed to correctly set CJob::SetWaitingOnMessageFrom()" ) );
	EXPECT_TRUE( m_jobMgr.BHasJob( jobID ) );
	BRoutePacket( m_jobMgr, pPacket.get(), NULL, k_EServerTypeInvalid, 4 );
	EXPECT_EQ( spew.Take(), "" );
}

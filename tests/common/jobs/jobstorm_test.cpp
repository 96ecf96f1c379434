// Five thousand jobs at once, against jobstorm.py over TCP: replies in any order, late or never, then threads and
// locks, and in the middle of that a log-off that deletes jobs wherever they stand.

#include "tests/common/jobs/jobfixture.h"

#include "common/jobs/joblock.h"
#include "common/jobs/jobtype.h"
#include "common/messages/msgbase.h"
#include "core1/filedescriptor.h"
#include "tests/support/files.h"
#include "tests/support/machine.h"
#include "tests/support/process.h"

#include <arpa/inet.h>
#include <random>
#include <thread>

using namespace std::chrono_literals;

namespace
{
constexpr int k_cJobs = 5000;
// These are started by messages that come in over the connection, the other 4,500 by the test
// itself.
constexpr int k_cJobsStartedByMsg = 500;
// With 5,000 jobs, some 312 share each lock, so that long lines form.
constexpr int k_cLocks = 16;
constexpr int k_cLaps = 3;

constexpr EMsg k_EMsgRequest = EMsg( 61000 );
constexpr EMsg k_EMsgPeerReply = EMsg( 61001 );
constexpr EMsg k_EMsgAnswer = EMsg( 61002 );
constexpr EMsg k_EMsgStartJob = EMsg( 61003 );
constexpr EMsg k_EMsgRound = EMsg( 61004 );  // asks the peer for what is due, and comes back behind it
constexpr EMsg k_EMsgEnd = EMsg( 61005 );

// What a job wants the peer to do with its request. The value travels as the one-byte body of the
// request, so the order here must agree with the peer's script.
enum EWish : uint8
{
	k_EWishReply,
	k_EWishSilence,
	k_EWishKeepAlive,  // and the reply a round later
	k_EWishFailure,
	k_EWishQuestion,
	k_EWishQuestionToIgnore,
	k_EWishCount,
};

// The network of the storm: packets behind their lengths on one connection.
class CPeerConnection final : public IPacketSender
{
public:
	CPeerConnection( CJobLoop &loop, int nPort, void *pvContext ) : m_loop( loop ), m_pvContext( pvContext )
	{
		sockaddr_in address = { AF_INET, htons( nPort ), { htonl( INADDR_LOOPBACK ) }, {} };
		EXPECT_EQ( connect( m_socket.Get(), reinterpret_cast< sockaddr * >( &address ), sizeof( address ) ), 0 );
		m_loop.WatchDescriptor( m_socket.Get() );
		m_loop.GetFrameFunctionMgr()->Register( &m_frameFunction );
		// From here on, what jobs send arrives in BAsyncSend, until the destructor takes the
		// sender away.
		SetPacketSender( this );
	}
	~CPeerConnection()
	{
		SetPacketSender( NULL );
		m_loop.UnwatchDescriptor( m_socket.Get() );
	}

	bool BAsyncSendDatagram( HConnection, const void *, uint32 ) override { return false; }
	// Only queues the packet behind its four-byte length, so 40 bytes of data add 44 to
	// m_strUnsent. BFrameFuncRun does the sending, and a full socket does not hold up the job.
	bool BAsyncSend( EMsg, HConnection hConnection, const void *pubData, uint32 cubData ) override
	{
		EXPECT_EQ( hConnection, k_hConnectionOfTests );
		m_strUnsent += BytesOf( &cubData, sizeof( cubData ) ) + BytesOf( pubData, cubData );
		return true;
	}

	// Sends a header without a body. The temporary packet lasts until the call ends, which is
	// enough because BAsyncSend copies the bytes.
	void SendSignal( EMsg eMsg )
	{
		BAsyncSend( eMsg, k_hConnectionOfTests, PlainMsg( eMsg, k_GIDNil ).data(), sizeof( MsgHdr_t ) );
	}

	bool BRunRound()
	{
		// Cleared before sending, since the flag may still be set from the round before and would
		// end the wait at once. TCP keeps the order, so packets that the peer sent ahead of the
		// round message are routed before it.
		m_bRoundOver = false;
		SendSignal( k_EMsgRound );
		return m_loop.BRunUntil( [&] { return m_bRoundOver; } );
	}

private:
	bool BFrameFuncRun( const CCycleTimer & )
	{
		// The socket may take only part of the data, or none and return -1, which counts as 0
		// here. Whatever was not sent stays for the next frame.
		m_strUnsent.erase( 0,
			std::max< ssize_t >(
				0, send( m_socket.Get(), m_strUnsent.data(), m_strUnsent.size(), MSG_DONTWAIT | MSG_NOSIGNAL ) ) );

		char rgchReceived[4096];
		m_strUnread.append(
			rgchReceived, std::max< ssize_t >( 0, recv( m_socket.Get(), rgchReceived, sizeof( rgchReceived ), MSG_DONTWAIT ) ) );
		while ( BRouteNextPacket() )
			;
		return false;
	}

	bool BRouteNextPacket()
	{
		uint32 cubPacket = 0;
		// With fewer than four bytes unread the length is incomplete, but then the sum below is at
		// least 4 and the packet is left for later.
		m_strUnread.copy( reinterpret_cast< char * >( &cubPacket ), sizeof( cubPacket ) );
		if ( m_strUnread.size() < sizeof( cubPacket ) + cubPacket )
			return false;

		MsgPacketPtr_t pPacket = ReceivePacket( m_strUnread.substr( sizeof( cubPacket ), cubPacket ), false );
		m_strUnread.erase( 0, sizeof( cubPacket ) + cubPacket );
		m_bRoundOver = pPacket->GetEMsg() == k_EMsgRound;
		// The round message belongs to no job, so routing must return false for it; for any other
		// packet it must return true.
		EXPECT_EQ( BRoutePacket( m_loop.GetJobMgr(), pPacket.get(), m_pvContext ), !m_bRoundOver );
		return true;
	}

	CJobLoop &m_loop;
	void *m_pvContext;
	CFileDescriptor m_socket{ socket( AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0 ) };
	CFrameFunction< CPeerConnection > m_frameFunction{ "CPeerConnection", k_EFrameTypeRunOnce, this,
		&CPeerConnection::BFrameFuncRun };
	std::string m_strUnsent;
	std::string m_strUnread;
	bool m_bRoundOver = false;
};

// What the jobs and the test share. The plain counters are changed by jobs on the loop's thread;
// m_rgcThreadsUnderLock is atomic because pool threads change it.
struct Storm_t
{
	CJobLoop m_loop;
	CLock m_rgLocks[k_cLocks];
	std::atomic< int > m_rgcThreadsUnderLock[k_cLocks] = {};
	std::vector< JobID_t > m_vecJobs;
	int m_cThroughWithPeer = 0;
	int m_cLaps = 0;
	int m_cFinished = 0;
};

class CStormJob : public CJob
{
public:
	// The size of m_vecJobs before the job adds itself becomes m_iJob, so jobs are numbered from 0
	// in the order of their creation.
	explicit CStormJob( Storm_t *pStorm )
		: CJob( pStorm->m_loop.GetJobMgr(), "CStormJob" ), m_storm( *pStorm ), m_iJob( m_storm.m_vecJobs.size() )
	{
		m_storm.m_vecJobs.push_back( GetJobID() );
	}

private:
	// Only jobs that the test starts ask the peer; those started by a message go straight to
	// BYieldingWork. Wishes go round by number: job 7 takes 7 % 6 = 1, silence.
	bool BYieldingRunJob( void * ) override
	{
		YieldingAskPeer( EWish( m_iJob % k_EWishCount ) );
		return BYieldingWork();
	}
	bool BYieldingRunJobFromMsg( IMsgNetPacket * ) override { return BYieldingWork(); }

	static void Send( EMsg eMsg, JobID_t jobIDTarget, JobID_t jobIDSource, char chBody )
	{
		std::string strPacket = PlainMsg( eMsg, jobIDTarget, jobIDSource ) + chBody;
		EXPECT_TRUE(
			BJobAsyncSend( reinterpret_cast< const MsgHdr_t * >( strPacket.data() ), strPacket.size(), k_hConnectionOfTests ) );
	}

	void YieldingAskPeer( EWish eWish )
	{
		Send( k_EMsgRequest, k_GIDNil, GetJobID(), eWish );
		bool bReplied = BYieldingWaitForMsg( &m_msgReply, k_EMsgPeerReply );
		EXPECT_EQ( bReplied, eWish != k_EWishSilence && eWish != k_EWishFailure ) << "wish " << int( eWish );
		// Silence and failure both end the wait without a reply. The timeout flag tells them
		// apart: it must be set after silence and clear after a failure.
		EXPECT_EQ( bool( GetStatusFlags() & k_EJobStatusMsgTimedOut ), eWish == k_EWishSilence ) << "wish " << int( eWish );

		// The question names its sender's job as the source, and the answer goes there. For
		// k_EWishQuestionToIgnore nothing is sent, and the peer has to get a failure notice
		// instead.
		if ( bReplied && eWish == k_EWishQuestion )
			Send( k_EMsgAnswer, m_msgReply.Hdr().m_jobIdSource, k_GIDNil, 0 );
		if ( bReplied && ( eWish == k_EWishReply || eWish == k_EWishKeepAlive ) )
		{
			// Ties the reply to this job: another job's reply would pass only if the two IDs
			// differed by a multiple of 251.
			EXPECT_EQ( m_msgReply.Body().m_ubValue, GetJobID() % 251 );
		}
	}

	bool BYieldingWork()
	{
		m_storm.m_cThroughWithPeer++;
		EXPECT_TRUE( BYieldingWaitForWorkItemCompletion() );  // for all to start together

		for ( int iLap = 0; iLap < k_cLaps; iLap++ )
		{
			EXPECT_TRUE( BYieldingCallThreadFunc( &CStormJob::ThreadCount ) );
			// Odd jobs come back after a yield, even ones after a sleep that grows with their
			// number, so the jobs drift apart.
			EXPECT_TRUE( m_iJob % 2 ? BYieldingYield() : BYieldingSleepForTime( 1 + m_iJob ) );

			// Takes the next lock in each lap: job 15 uses locks 15, 0 and 1.
			m_iLock = ( m_iJob + iLap ) % k_cLocks;
			// Held while the thread call below is waited for, so a job can be deleted as the owner
			// of a lock. The test checks at the end that no lock stayed behind.
			CScopedJobLock lock( &m_storm.m_rgLocks[m_iLock] );
			EXPECT_TRUE( BYieldingCallThreadFunctor( CreateFunctor( &CStormJob::ThreadUnderLock, this ) ) );
			m_storm.m_cLaps++;
		}
		// Each lap calls ThreadCount twice, once directly and once through ThreadUnderLock: 6
		// calls in three laps.
		EXPECT_EQ( m_cThreadCalls, 2 * k_cLaps );
		m_storm.m_cFinished++;
		return true;
	}

	// Slow enough for a deletion to meet it.
	void ThreadCount()
	{
		std::this_thread::sleep_for( 20us );
		// Needs no atomic, since the job makes one thread call at a time and waits for it.
		m_cThreadCalls++;
	}

	void ThreadUnderLock()
	{
		// The old value must be 0. If a lock passed on while a deleted job's thread was still at
		// work, the next owner's thread would find 1.
		EXPECT_EQ( m_storm.m_rgcThreadsUnderLock[m_iLock]++, 0 );
		ThreadCount();
		m_storm.m_rgcThreadsUnderLock[m_iLock]--;
	}

	Storm_t &m_storm;
	const int m_iJob;
	int m_iLock = 0;
	int m_cThreadCalls = 0;
	CMsg< MsgByte_t > m_msgReply{ k_EMsgToReceive };
};

// Lets a k_EMsgStartJob message create a job. The Storm_t comes from the context that
// CPeerConnection passes along when it routes a packet.
CJobTypeRegistration s_stormJob( "CStormJob", k_EMsgStartJob, CreateJob< CStormJob, Storm_t > );

// Deletes up to so many jobs, picked by chance, and counts them by what they were waiting for.
void DeleteSomeJobs( Storm_t &storm, std::mt19937 &random, int cPicks, std::map< EJobPauseReason, int > &mapDeleted )
{
	for ( int i = 0; i < cPicks; i++ )
	{
		// m_vecJobs keeps the IDs of jobs that are gone, so a pick may find no job and then
		// deletes nothing.
		if ( CJob *pJob = storm.m_loop.GetJobMgr().FindJob( storm.m_vecJobs[random() % storm.m_vecJobs.size()] ) )
		{
			// Has to be read before the job is deleted.
			mapDeleted[pJob->GetPauseReason()]++;
			CJob::DeleteJob( pJob );
		}
	}
}

// Counts the jobs from 0 to 4499 whose number leaves eWish when divided by 6, rounding up. For
// silence that is (4500 - 1 + 5) / 6 = 750.
int CountWishes( EWish eWish )
{
	return ( k_cJobs - k_cJobsStartedByMsg - eWish + k_EWishCount - 1 ) / k_EWishCount;
}
}  // namespace

TEST( JobStorm, EveryJobGetsItsOwnReplyAndEverySenderItsAnswer )
{
#ifdef __SANITIZE_ADDRESS__
	SKIP_IF_EMULATED( "beside the sanitizer's memory, the 2 GB under qemu do not hold the stacks of 5,000 jobs" );
#endif
	// Stops the clocks, so that timeouts come from the moves below and not from a slow machine.
	Plat_MoveClocks( 0, 0 );
	Storm_t storm;
	CJobLoop &loop = storm.m_loop;
	CJobMgr &jobMgr = loop.GetJobMgr();
	jobMgr.SetThreadPoolSize( 4 );
	CChildProcess peer( { k_pchPython, SourcePath( "tests/common/jobs/jobstorm.py" ) } );
	CPeerConnection connection( loop, std::stoi( peer.ReadLine() ), &storm );

	// Created before the loop runs a frame, so these jobs get the numbers 0 to 4499, on which
	// CountWishes relies.
	for ( int i = 0; i < k_cJobs - k_cJobsStartedByMsg; i++ )
		( new CStormJob( &storm ) )->StartJob();

	// Keep-alives come after 15 seconds, so their jobs outlast the others' 20.
	Plat_MoveClocks( 0, 15 );
	ASSERT_TRUE( connection.BRunRound() );
	EXPECT_EQ( jobMgr.CountJobs(), k_cJobs );
	EXPECT_EQ( jobMgr.GetStats().m_cJobsTimedOut, 0u );
	// Makes 21 seconds in all: the 750 silent jobs are past their 20, while a keep-alive has
	// extended the wait of the others that are still without a reply.
	Plat_MoveClocks( 0, 6 );
	ASSERT_TRUE( connection.BRunRound() );
	EXPECT_EQ( jobMgr.GetStats().m_cJobsTimedOut, uint64( CountWishes( k_EWishSilence ) ) );
	ASSERT_EQ( storm.m_cThroughWithPeer, k_cJobs );

	Plat_MoveClocks( 1, 0 );
	std::mt19937 random( 1 );
	std::map< EJobPauseReason, int > mapDeleted;
	// No pool thread is involved: the test itself reports a completed work item to each job, which
	// ends the wait at the start of BYieldingWork.
	for ( JobID_t jobID : storm.m_vecJobs )
		jobMgr.BRouteWorkItemCompleted( jobID, false, true, false );
	DeleteSomeJobs( storm, random, 100, mapDeleted );

	// One pick for every five laps spreads the deletions over the whole storm, however fast the machine is.
	int cPicks = 0;
	ASSERT_TRUE( loop.BRunUntil(
		[&] {
			for ( ; cPicks < storm.m_cLaps / 5; cPicks++ )
				DeleteSomeJobs( storm, random, 1, mapDeleted );
			// A deleted job's work item may still be in the pool, so an empty job list alone is
			// not the end.
			return jobMgr.CountJobs() == 0 && !jobMgr.BHasPendingWorkItems();
		},
		300s ) );

	int cDeleted = 0;
	for ( auto [ePauseReason, cJobs] : mapDeleted )
		cDeleted += cJobs;
	// Every job must have either finished or been counted as deleted, so none got lost.
	EXPECT_EQ( storm.m_cFinished + cDeleted, k_cJobs );
	for ( EJobPauseReason ePauseReason : { k_EJobPauseReasonYield, k_EJobPauseReasonWaitingForLock, k_EJobPauseReasonWorkItem } )
		EXPECT_GT( mapDeleted[ePauseReason], 0 ) << ePauseReason;
	for ( const CLock &lock : storm.m_rgLocks )
		EXPECT_FALSE( lock.BIsLocked() || lock.GetWaitingCount() );
	printf( "%d jobs finished; deleted %d in line for a lock, %d waiting for a thread, %d others\n", storm.m_cFinished,
		mapDeleted[k_EJobPauseReasonWaitingForLock], mapDeleted[k_EJobPauseReasonWorkItem],
		mapDeleted[k_EJobPauseReasonYield] + mapDeleted[k_EJobPauseReasonSleepForTime] );

	connection.SendSignal( k_EMsgEnd );
	ASSERT_TRUE( loop.BRunUntil( [&] { return peer.BHasLine(); } ) );
	// The 500 start messages get no answer from their jobs, and 750 questions are ignored on
	// purpose: 1250 notices.
	EXPECT_EQ(
		peer.ReadLine(), std::to_string( k_cJobsStartedByMsg + CountWishes( k_EWishQuestionToIgnore ) ) + " failure notices" );

	FreeReleasedPackets();
	EXPECT_EQ( CNetPacket::GetLivePacketCount(), 0 );

	// Spares the leak checker a slow search of the empty stacks.
	Coroutine_ReleaseThreadMemory();
}

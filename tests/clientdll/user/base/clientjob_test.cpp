// The messages here are replies in real life, so no component registers a job for them.

#include "clientdll/cm/cminterface.h"
#include "clientdll/user/base/messagejob.h"
#include "clientdll/user/base/requestjob.h"
#include "common/jobs/jobmgr.h"
#include "common/jobs/jobthread.h"
#include "tavokmessages_clientserver.pb.h"
#include "tests/clientdll/user/userworld.h"
#include "tests/fixture/blockedpool.h"

namespace
{
constexpr int k_nNoReply = -1;

struct Number_t
{
	static constexpr int k_iCallback = 9002;
	int32 m_nValue = 0;
};

#pragma pack( push, 1 )
struct MsgNumber_t
{
	int32 m_nValue;
};
#pragma pack( pop )

using CMsgNumber = CMsgClientRequestAccountDataResponse;  // its field 1 serves as the number

void OnNumberForClientUser( CUser &user, CProtoBufMsg< CMsgNumber > &msg )
{
	user.PostCallbackToAll( Number_t{ int32( msg.Body().action() ) } );
	CProtoBufMsg< CMsgNumber > msgReply( k_EMsgClientRequestAccountData );
	BSendReply( user, msg, msgReply );
}

void OnNumberForAnyUser( CBaseUser &user, CClientMsg< MsgNumber_t > &msg )
{
	user.PostCallbackToAll( Number_t{ msg.Body().m_nValue } );
}

const CMessageJobType s_protobuf( "TestProtoBuf", EMsg( 5550 ), OnNumberForClientUser );
const CMessageJobType s_struct( "TestStruct", EMsg( 5484 ), OnNumberForAnyUser );
const CMessageJobType s_lenient( "TestLenient", EMsg( 5455 ), OnNumberForAnyUser, k_EShortMsgReadsZeros );
const CUICallbackJobType s_toUI( "TestToUI", EMsg( 5449 ), []( const MsgNumber_t &body ) { return Number_t{ body.m_nValue }; } );

int32 NumberOf( const CMsgNumber &body )
{
	return body.action();
}

int32 NumberOf( const MsgNumber_t &body )
{
	return body.m_nValue;
}

template < class TBody >
CBaseAPIJob *NewRequest( CBaseUser &user, const RequestType_t &type )
{
	return new CRequestJob< TBody, TBody >( &user, type, [&user]( CBaseAPIJob &, auto *pReply ) {
		user.PostCallbackToAll( Number_t{ pReply ? NumberOf( pReply->Body() ) : k_nNoReply } );
	} );
}

class CThreadWorkJob final : public CAPIJob
{
public:
	using CAPIJob::CAPIJob;

private:
	bool BYieldingRunAPIJob() override
	{
		m_pUser->PostCallbackToAll( Number_t{ BYieldingRunOnThread( [] { return true; } ) } );
		return true;
	}
};

class ClientJob : public CUserWorld
{
protected:
	template < class TBody >
	void Ask( const RequestType_t &type )
	{
		OnUser( [&]( CUser &user ) { user.StartAPIJob( NewRequest< TBody >( user, type ) ); } );
	}

	std::vector< int > TakeNumbers( CClient &client )
	{
		std::vector< int > vecNumbers;
		for ( const Number_t &number : client.TakeAll< Number_t >() )
			vecNumbers.push_back( number.m_nValue );
		return vecNumbers;
	}

	double SecondsUntilAnswered()
	{
		double flSeconds = AdvanceUntil( [&] { return m_ui.BHasCallback( Number_t::k_iCallback ); }, 100, 5 );
		EXPECT_THAT( TakeNumbers( m_ui ), ElementsAre( k_nNoReply ) );
		return flSeconds;
	}

	ENetQOSLevel GetQoSLevel()
	{
		ENetQOSLevel eLevel = {};
		OnUser( [&]( CUser &user ) { eLevel = user.GetCMInterface().GetConnectionQoSLevel(); } );
		return eLevel;
	}

	static constexpr RequestType_t k_protobufRequest = { "TestRequest", EMsg( 5549 ), EMsg( 5550 ), k_EConnectionPriorityHigh };
	static constexpr RequestType_t k_structRequest = { "TestRequest", EMsg( 5483 ), EMsg( 5484 ) };
};
}  // namespace

// As during an install, which can use all threads for minutes.
TEST_F( ClientJob, WorkWaitsForAFreeThreadLongerThanForAReply )
{
	{
		CBlockedPool pool;
		OnUser( []( CUser &user ) { user.StartAPIJob( new CThreadWorkJob( &user ) ); } );
		for ( int i = 0; i < 16; i++ )
			Advance( 5 );
	}
	EXPECT_EQ( m_ui.WaitFor< Number_t >().m_nValue, 1 );
}

TEST_F( ClientJob, ARequestGetsOnlyAWholeReplyOfTheExpectedKind )
{
	const struct
	{
		bool m_bProtoBuf;
		const char *m_pchScript;
		int m_nExpected;
	} rgCases[] = {
		{ true, "reply ClientRequestAccountDataResponse 1=7", 7 },
		{ true, "reply ClientRequestAccountDataResponse", 0 },
		{ true, "reply ClientRequestAccountDataResponse 1=7 hex:1aff", k_nNoReply },
		{ true, "reply ClientEmailChangeResponse4 1=7", k_nNoReply },
		{ true, "reply ClientRequestAccountDataResponse struct u32:7", k_nNoReply },
		{ false, "reply ClientVerifyPasswordResponse struct u32:7", 7 },
		{ false, "reply ClientVerifyPasswordResponse struct u16:7", k_nNoReply },
		{ false, "reply ClientRequestChangeMailResponse struct u32:7", k_nNoReply },
		{ false, "reply ClientVerifyPasswordResponse 1=7 3=\"long enough to pass for a header and a body\"", k_nNoReply },
	};
	LogOn( "alice" );
	CSpewCapture spew;
	for ( const auto &test : rgCases )
	{
		Service( std::string( test.m_bProtoBuf ? "once ClientRequestAccountData " : "once ClientVerifyPassword " ) +
			test.m_pchScript );
		test.m_bProtoBuf ? Ask< CMsgNumber >( k_protobufRequest ) : Ask< MsgNumber_t >( k_structRequest );
		EXPECT_EQ( m_ui.WaitFor< Number_t >().m_nValue, test.m_nExpected ) << test.m_pchScript;
	}
}

TEST_F( ClientJob, ARequestWaitsForTheLogonAndTheAvailableServers )
{
	const ENetQOSLevel eIdle = GetQoSLevel();
	Service( "mute ClientServersAvailable" );
	Service( "on ClientRequestAccountData reply ClientRequestAccountDataResponse 1=7" );
	Ask< CMsgNumber >( k_protobufRequest );
	WaitUntil( [&] { return GetQoSLevel() != eIdle; } );

	m_ui.LogOn( "alice" );
	Advance( 1 );
	Settle();
	EXPECT_EQ( Service( "count ClientRequestAccountData" ), "0" );
	EXPECT_EQ( GetQoSLevel(), eIdle );

	Service( "send ClientServersAvailable 1={ 1=5 }" );
	EXPECT_EQ( m_ui.WaitFor< Number_t >().m_nValue, 7 );
}

TEST_F( ClientJob, ARequestOfOneAccountDoesNotGoOutUnderAnother )
{
	Service( "on ClientRequestAccountData reply ClientRequestAccountDataResponse 1=7" );
	LogOn( "alice" );
	m_ui.LogOff();
	Ask< CMsgNumber >( k_protobufRequest );
	WaitForFrame();
	m_ui.LogOn( "bob" );
	EXPECT_EQ( m_ui.WaitFor< Number_t >().m_nValue, k_nNoReply );
	EXPECT_EQ( Service( "count ClientRequestAccountData" ), "0" );
}

TEST_F( ClientJob, TheWaitsForLogonAndReplyEachHaveTheirLimit )
{
	Ask< CMsgNumber >( k_protobufRequest );
	WaitForFrame();
	EXPECT_NEAR( SecondsUntilAnswered(), 22.5, 2.5 );

	LogOn( "alice" );
	Service( "on ClientRequestAccountData silence" );
	int cRequests = 0;
	for ( auto [cSecLogon, cSecReply, cSecExpected] : { std::array{ 20u, 0u, 30u }, { 10u, 0u, 20u }, { 60u, 10u, 10u } } )
	{
		Ask< CMsgNumber >( { "TestRequest", EMsg( 5549 ), EMsg( 5550 ), k_EConnectionPriorityMedium, cSecLogon, cSecReply } );
		WaitForMessages( "ClientRequestAccountData", ++cRequests );
		EXPECT_NEAR( SecondsUntilAnswered(), cSecExpected + 2.5, 2.5 );
	}
}

TEST_F( ClientJob, JobsEndSilentlyWithTheirUserAndGiveTheirPriorityBack )
{
	const ENetQOSLevel eIdle = GetQoSLevel();
	Ask< CMsgNumber >( k_protobufRequest );
	WaitUntil( [&] { return GetQoSLevel() != eIdle; } );
	OnUser( []( CUser &user ) {
		user.StartAPIJob( NewRequest< MsgNumber_t >( user, k_structRequest ) );
		user.CBaseUser::KillDependentJobs();
		EXPECT_FALSE( GTavokEngine().GetJobMgr().BJobExists( "TestRequest" ) );
	} );
	EXPECT_EQ( GetQoSLevel(), eIdle );
	EXPECT_THAT( TakeNumbers( m_ui ), IsEmpty() );
}

TEST_F( ClientJob, AMessageReachesItsHandlerOnlyIfItIsWhole )
{
	LogOn( "alice" );
	Service( "on ClientRequestAccountData silence" );
	CClient game = m_ui.NewPipe( 480 );
	CSpewCapture spew;
	for ( const char *pchMessage : { "5550 source=77 1=1", "5550 1=2 hex:1aff", "5550 struct u32:3", "5484 struct u32:4",
			  "5484 struct u16:5", "5455 struct u16:6", "5449 struct u32:7", "5449 struct u8:8" } )
		Service( std::string( "send " ) + pchMessage );
	Settle();
	EXPECT_THAT( TakeNumbers( m_ui ), ElementsAre( 1, 4, 6, 7 ) );
	EXPECT_THAT( TakeNumbers( game ), ElementsAre( 1, 4, 6 ) );
	EXPECT_EQ( Service( "field ClientRequestAccountData 0 target" ), "77" );
	EXPECT_EQ( Service( "count DestJobFailed" ), "0" );
}

TEST_F( ClientJob, AHandlerForTheClientUserDoesNotRunForAGameServer )
{
	m_ui.Release();
	CClient server = CClient::Local( k_EAccountTypeAnonGameServer );
	OnEngine( [&] {
		CTavokID idBlank( 0, 0, k_EUniverseBeta, k_EAccountTypeAnonGameServer );
		CCMInterface &session = GTavokEngine().FindUser( server.GetUser() )->GetCMInterface();
		session.SetTavokID( idBlank );
		session.LogOn();
	} );
	server.WaitFor< TavokServersConnected_t >();

	CSpewCapture spew;
	Service( "send ClientRequestAccountDataResponse 1=1" );
	Service( "send ClientVerifyPasswordResponse struct u32:2" );
	Settle();
	EXPECT_THAT( TakeNumbers( server ), ElementsAre( 2 ) );
	EXPECT_THAT( spew.Take(),
		HasSubstr( "CClientJob started for msg of type k_EMsgClientRequestAccountDataResponse, got account type Anonymous Game "
				   "Server" ) );
}

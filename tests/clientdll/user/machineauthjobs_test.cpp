#include "tests/clientdll/user/userworld.h"

#include <filesystem>

namespace fs = std::filesystem;

namespace
{
class MachineAuth : public CUserWorld
{
protected:
	// Sends a request of the service, and returns the field numbers of the reply.
	std::string Ask( int nRequest, const std::string &strFields )
	{
		const std::string strReply = std::to_string( nRequest + 1 );
		Service( "forget" );
		Service( "send " + std::to_string( nRequest ) + " source=77 " + strFields );
		WaitForMessages( nRequest + 1 );
		EXPECT_EQ( Service( "field " + strReply + " 0 target" ), "77" );
		EXPECT_EQ( Service( "field " + strReply + " 0 2" ), "8" );
		return Service( "fields " + strReply + " 0" );
	}

	EResult ChangeLock( uint32 unOption, int nResult = k_EResultOK )
	{
		Service( "once ClientRequestMachineAuth reply ClientRequestMachineAuthResponse 1=" + std::to_string( nResult ) );
		User().ChangeTwoFactorAuthOptions( unOption );
		return m_ui.WaitFor< TwoFactorAuthOptionsResult_t >().m_eResult;
	}
};
}  // namespace

TEST_F( MachineAuth, ASentryFileWrittenInPartsReplacesTheGuardCode )
{
	LogOn( "alice" );
	const std::string strDigest = Service( "sentry alice content=hex:0011aabb*100 parts=2" );
	WaitForMessages( "ClientUpdateMachineAuthResponse", 2 );
	EXPECT_EQ( Service( "bytes ClientUpdateMachineAuthResponse 1 4" ), strDigest );
	EXPECT_EQ( fs::file_size( BasePath( "sentry" ) ), 400u );
	EXPECT_EQ( fs::status( BasePath( "sentry" ) ).permissions(), fs::perms( 0600 ) );

	EXPECT_EQ( Ask( 5539, "1=sentry 2=5 3=1" ), "2 3 4" );
	EXPECT_EQ( Service( "bytes ClientReadMachineAuthResponse 0 4" ), strDigest );

	m_ui.LogOff();
	Service( "account alice guard-code=ABCDE" );
	m_ui.LogOn( "alice" );
	EXPECT_EQ( Service( "bytes ClientLogon -1 83" ), strDigest );
}

TEST_F( MachineAuth, RefusesNamesAndRangesOutOfBounds )
{
	LogOn( "alice" );
	WriteWholeFile( HomePath( "x" ), "private" );
	for ( std::string strName : { "\"../x\"", "\"..\\\\x\"", "\"..\"", "\".\"", "\"\"", "\"x\\0y\"" } )
	{
		EXPECT_EQ( Ask( 5537, "1=" + strName + " 3=3 4=abc" ), "2" ) << strName;
		EXPECT_EQ( Ask( 5539, "1=" + strName ), "2" ) << strName;
	}
	for ( std::string strRange : { "2=4294967290 3=10", "2=2147483640 3=7" } )
		EXPECT_EQ( Ask( 5537, "1=x 4=0123456789abc " + strRange ), "2" ) << strRange;
	EXPECT_EQ( Ask( 5539, "1=x" ), "2" );
	EXPECT_EQ( ReadWholeFile( HomePath( "x" ) ), "private" );

	WriteWholeFile( BasePath( "x" ), "before" );
	EXPECT_EQ( Ask( 5537, "1=x 2=1 3=2 4=EFG" ), "2 3 4 7" );
	EXPECT_EQ( Ask( 5537, "1=x 2=8 3=4 4=ab" ), "2 3 4 7" );
	EXPECT_EQ( ReadWholeFile( BasePath( "x" ) ), std::string( "bEFore\0\0ab\0\0", 12 ) );
	EXPECT_EQ(
		Service( "field ClientUpdateMachineAuthResponse 0 3" ) + ' ' + Service( "field ClientUpdateMachineAuthResponse 0 7" ),
		"12 4" );
}

TEST_F( MachineAuth, LockingNamesTheSentryFileAndChangesFlagsOnlyOnSuccess )
{
	LogOn( "alice" );
	EXPECT_EQ( ChangeLock( 1, k_EResultAccessDenied ), k_EResultAccessDenied );
	EXPECT_EQ( Service( "fields ClientRequestMachineAuth -1" ) + " result=" + Service( "field ClientRequestMachineAuth -1 2" ),
		"1 2 6 result=2" );
	EXPECT_FALSE( User().BAccountLocked() );

	Ask( 5537, "1=key 3=3 4=abc" );
	EXPECT_EQ( ChangeLock( 1 ), k_EResultOK );
	EXPECT_EQ( Service( "field ClientRequestMachineAuth -1 1" ), "key" );
	EXPECT_EQ( Service( "bytes ClientRequestMachineAuth -1 4" ), "a9993e364706816aba3e25717850c26c9cd0d89d" );
	EXPECT_TRUE( User().BAccountLocked() );

	fs::remove( BasePath( "key" ) );
	EXPECT_EQ( ChangeLock( 2 ), k_EResultOK );
	EXPECT_EQ( Service( "field ClientRequestMachineAuth -1 2" ), "9" );
	EXPECT_FALSE( User().BAccountLocked() );
	EXPECT_TRUE( User().BAccountShouldShowLockUI() );

	User().ChangeTavokGuardOptions( 3, true );
	EXPECT_EQ( m_ui.WaitFor< GuardOptionsResult_t >().m_eResult, k_EResultOK );
	EXPECT_EQ( Service( "get alice guard-provider" ) + ' ' + Service( "get alice guard-by-default" ), "3 1" );
}

TEST_F( MachineAuth, OneTimePasswordsNeedThePretendedProvider )
{
	LogOn( "alice" );
	User().ChangeTwoFactorAuthOptions( 8 );
	EXPECT_EQ( m_ui.WaitFor< OTPSetupResult_t >().m_eResult, k_EResultHardwareNotCapableOfIPT );
	Settle();
	EXPECT_EQ( Service( "count ClientRequestMachineAuth" ), "0" );

	EXPECT_EQ( Ask( 5537, "1=x 3=1 4=a 5=0 6=device 7=hex:73656300726574ff" ), "2 8 9 10" );
	EXPECT_EQ(
		Service( "field ClientUpdateMachineAuthResponse 0 10" ) + ' ' + Service( "field ClientUpdateMachineAuthResponse 0 9" ),
		"device 0" );
	EXPECT_EQ( m_ui.WaitFor< OTPState_t >().m_unStateFlags, k_EOTPStateDataStored | k_EOTPStateNoProvider );
	EXPECT_FALSE( fs::exists( BasePath( "x" ) ) );
	Advance( 1 );
	EXPECT_THAT( ReadWholeFile( BasePath( "userdata/1001/config/localconfig.vdf" ) ),
		testing::AllOf( HasSubstr( "SharedData" ), Not( HasSubstr( "73656300" ) ) ) );

	// The value is the CRC-32 of the SHA-1 of "1001".
	for ( auto [pchSwitches, pchExpected] :
		{ std::pair( "", "1001 1 676798466" ), { "-pretend_ipt_bad", "1001 1 676798467" }, { "-pretend_not_ipt", "1001 0 0" } } )
	{
		SetCommandLine( std::string( "-tcp -pretend_ipt " ) + pchSwitches );
		EXPECT_EQ( ChangeLock( 8 ), k_EResultOK );
		EXPECT_EQ( Service( "field ClientRequestMachineAuth -1 8" ) + ' ' + Service( "field ClientRequestMachineAuth -1 7" ) +
				' ' + Service( "field ClientRequestMachineAuth -1 10" ),
			pchExpected );
	}
	EXPECT_TRUE( User().BAccountHasIPTConfig() );
	EXPECT_EQ( ChangeLock( 2 ), k_EResultOK );
	EXPECT_FALSE( User().BAccountHasIPTConfig() );
}

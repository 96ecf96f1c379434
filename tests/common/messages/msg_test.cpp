#include "common/messages/msg.h"
#include "core1/convar.h"
#include "tests/support/matchers.h"
#include "tests/support/spewcapture.h"

using testing::HasSubstr;

static const std::string k_strTitle =
	"EMsg  MessageName                                    Times Sent     Bytes Sent    PerSend       %\n";
static const std::string k_strRule =
	"----- ---------------------------------------------- ---------- -------------- ---------- -------\n";

TEST( MessageList, KnowsNamesFlagsAndServers )
{
	const char *pchName = NULL;
	int eServerType = 0;
	EXPECT_EQ( GMessageList()->GetMessageFlags( 6601, &pchName, &eServerType ), 0x3Fu );
	EXPECT_STREQ( pchName, "k_EMsgClientMMSCreateLobby" );
	EXPECT_EQ( eServerType, 42 );

	EXPECT_TRUE( GMessageList()->BGetMessage( 5514, NULL, k_EMsgFlagClientReceivable ) );
	EXPECT_FALSE( GMessageList()->BGetMessage( 5514, NULL, k_EMsgFlagJobNameRouting ) );
	EXPECT_FALSE( GMessageList()->BGetMessage( 6803, &pchName, -1 ) );
	EXPECT_STREQ( pchName, "k_EMsgNonStdMsgHTTPClient" );

	for ( uint32 eMsg : { 1u, 7368u, 5514 | k_unEMsgProtoBufFlag } )
	{
		eServerType = 99;
		EXPECT_EQ( GMessageList()->GetMessageFlags( eMsg, &pchName, &eServerType ), 0u );
		EXPECT_STREQ( pchName, "Unknown" );
		EXPECT_EQ( eServerType, 99 );
	}
}

TEST( MessageList, ReportsADoubledIdAndKeepsTheLaterRow )
{
	MsgInfo_t rgInfos[] = { { EMsg( 5 ), "first", 1, k_EServerTypeInvalid }, { EMsg( 5 ), "second", 2, k_EServerTypeInvalid } };
	CSpewCapture spew;
	CMessageList list( rgInfos, 2 );
	EXPECT_THAT( spew.Take(), HasSubstr( "duplicate hash for second (colliding with first)- needs to be renamed" ) );
	EXPECT_EQ( list.GetMessageFlags( 5 ), 2u );
}

TEST( MessageList, PrintsWhatWasSent )
{
	MsgInfo_t rgInfos[] = {
		{ EMsg( 10 ), "ten", 2, k_EServerTypeInvalid },
		{ EMsg( 11 ), "eleven", 2, k_EServerTypeInvalid },
		{ EMsg( 12 ), "twelve", 2, k_EServerTypeInvalid },
	};
	CMessageList list( rgInfos, 3 );
	CSpewCapture spew;
	auto Printed = [&]( bool bShowAll, bool bByCount, bool bSinceReset ) {
		list.PrintStats( bShowAll, bByCount, bSinceReset );
		return spew.Take();
	};
	auto Table = []( const char *pchLines ) { return k_strTitle + k_strRule + pchLines + k_strRule; };

	EXPECT_EQ( Printed( false, false, false ), Table( "" ) );
	EXPECT_THAT( Printed( true, false, false ), HasSubstr( "0    0.0%\n   11 eleven" ) );

	list.TrackSend( 10, 3000000000 );
	list.TrackSend( 11, 2000000000 );
	list.TrackSend( 99, 1 );
	list.EnableSinceResetStats( true );
	list.TrackSend( 10, 3000000000 );
	list.EnableSinceResetStats( false );
	list.TrackSend( 11, 0 );

	EXPECT_EQ( Printed( false, false, false ),
		Table( "   10 ten                                                     2     6000000000 3000000000   75.0%\n"
			   "   11 eleven                                                  2     2000000000 1000000000   25.0%\n" ) );
	EXPECT_EQ( Printed( false, true, false ),
		Table( "   11 eleven                                                  2     2000000000 1000000000   50.0%\n"
			   "   10 ten                                                     2     6000000000 3000000000   50.0%\n" ) );
	EXPECT_EQ( Printed( false, false, true ),
		Table( "   10 ten                                                     1     3000000000 3000000000  100.0%\n" ) );

	list.EnableSinceResetStats( true );
	EXPECT_EQ( Printed( false, false, true ), Table( "" ) );
}

TEST( MessageHeaders, DescribeThemselves )
{
	const MsgHdr_t hdr = { k_EMsgDestJobFailed, 1, 2 };
	EXPECT_STREQ( hdr.GetHeaderDescription(), "msg k_EMsgDestJobFailed, job source 2, job target 1" );

	ExtendedClientMsgHdr_t hdrClient;
	hdrClient.m_jobIdSource = 5;
	hdrClient.m_tavokId = CTavokID( 77, EUniverse( 1 ), k_EAccountTypeIndividual );
	EXPECT_STREQ(
		hdrClient.GetHeaderDescription(), "client msg Unknown, job source 5, job target 18446744073709551615, TavokID [U:1:77]" );
}

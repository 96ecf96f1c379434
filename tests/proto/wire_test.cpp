#include "tavokmessages_clientserver.pb.h"

#include <gtest/gtest.h>

using namespace std::string_literals;

TEST( Wire, AnEmptyHeaderReadsAsNoJobAndFailure )
{
	CMsgProtoBufHeader header;
	EXPECT_EQ( header.SerializeAsString(), "" );
	ASSERT_TRUE( header.ParseFromString( "" ) );
	EXPECT_EQ( header.jobid_source(), ~0ull );
	EXPECT_EQ( header.jobid_target(), ~0ull );
	EXPECT_EQ( header.messageid(), ~0ull );
	EXPECT_EQ( header.eresult(), 2 );
	EXPECT_EQ( header.transport_error(), 1 );
}

TEST( Wire, AFieldSetToItsDefaultIsSent )
{
	CMsgProtoBufHeader header;
	header.set_jobid_target( ~0ull );
	header.set_routing_appid( 0 );
	EXPECT_EQ( header.SerializeAsString(), "\x18\x00\x59\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF"s );
}

TEST( Wire, ANegativeNumberTakesTenBytes )
{
	CMsgProtoBufHeader header;
	header.set_client_sessionid( -2 );
	EXPECT_EQ( header.SerializeAsString(), "\x10\xFE\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF\x01"s );
}

TEST( Wire, UnknownFieldsAreKeptAndWrittenLast )
{
	const std::string strField5 = "\x2A\x02hi";
	const std::string strResult = "\x68\x01";

	CMsgProtoBufHeader header;
	ASSERT_TRUE( header.ParseFromString( strField5 + strResult ) );
	EXPECT_EQ( header.SerializeAsString(), strResult + strField5 );

	CMsgClientHeartBeat heartBeat;
	ASSERT_TRUE( heartBeat.ParseFromString( strField5 + strResult ) );
	EXPECT_EQ( heartBeat.SerializeAsString(), strField5 + strResult );
}

TEST( Wire, AFieldOfAnotherWireTypeCountsAsUnknown )
{
	const std::string strResultAsText = "\x6A\x01x";
	const std::string strAppID = "\x18\x07";

	CMsgProtoBufHeader header;
	ASSERT_TRUE( header.ParseFromString( strResultAsText + strAppID ) );
	EXPECT_FALSE( header.has_eresult() );
	EXPECT_EQ( header.SerializeAsString(), strAppID + strResultAsText );
}

TEST( Wire, NumbersAreReadPackedButWrittenOneByOne )
{
	CMsgClientCMList list;
	ASSERT_TRUE( list.ParseFromString( "\x12\x02\x05\x06\x10\x07" ) );
	EXPECT_EQ( list.SerializeAsString(), "\x10\x05\x10\x06\x10\x07" );
}

TEST( Wire, FieldsGoOutByNumberWhateverTheirPlaceInTheSchema )
{
	CMsgGameServerData data;
	data.set_name( "n" );
	data.set_app_id( 7 );
	EXPECT_EQ( data.SerializeAsString(), "\x30\x07\xB2\x01\x01n"s );
}

// Names come from games and players in any encoding. Built without NDEBUG, the classes complain of each.
TEST( Wire, TextThatIsNoUTF8PassesInSilence )
{
	CMsgGameServerData data;
	data.set_name( "caf\xE9" );
	testing::internal::CaptureStderr();
	CMsgGameServerData received;
	EXPECT_TRUE( received.ParseFromString( data.SerializeAsString() ) );
	EXPECT_EQ( testing::internal::GetCapturedStderr(), "" );
	EXPECT_EQ( received.name(), "caf\xE9" );
}

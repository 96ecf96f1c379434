#include "tests/common/messages/messagetranslation_cases.h"

#include "common/log/logger.h"
#include "core1/convar.h"
#include "tests/support/matchers.h"
#include "tests/support/process.h"
#include "tests/support/spewcapture.h"

#include <sstream>

using testing::HasSubstr;

namespace
{
constexpr CTavokID k_tavokIdSender( 5, k_EUniversePublic, k_EAccountTypeIndividual );
constexpr const char *k_pchTooShort = "!cubPkt || ( cubPkt >= ( cubHdr + cubStruct ) )";

// A logon response from a server, with this much behind its fixed body.
std::string LogonResponse( const std::string &strVarData )
{
	return PacketFromPython( "client( 751, pack( 'iii8sII', 1, 9, 30, b'not used', 0x0A000001, 0x4F000000 ) + " + strVarData +
		", target=11, source=12, account=0x0110000100000005, session=14 )" );
}

std::string DecodeRaw( const google::protobuf::Message &message )
{
	std::string strFields = OutputOf( "protoc --decode_raw", message.SerializeAsString() );
	std::ranges::replace( strFields, '\n', ' ' );
	return strFields;
}

class MessageTranslation : public testing::Test
{
protected:
	MessageTranslation() { SwitchDumps( 1 ); }
	~MessageTranslation() override { SwitchDumps( 0 ); }

	static void SwitchDumps( int nOn )
	{
		static_cast< ConVar * >( FindConCommandBase( "@bMsgErrorDump" ) )->SetValue( nOn );
		CLogger::ActivateLogGroup( k_ELogGroupNetwork, 5 * nOn, 0 );
	}

	// The dumps and reports since the last call, each behind " | ".
	std::string TakeReports()
	{
		constexpr std::string_view k_failed = "Assertion Failed: ";
		std::istringstream spew( m_spew.Take() );
		std::string strReports;
		for ( std::string strLine; std::getline( spew, strLine ); )
		{
			if ( const size_t iFailed = strLine.find( k_failed ); iFailed != strLine.npos )
				strReports += " | " + strLine.substr( iFailed + k_failed.size() );
			else if ( strLine.find( "Packet dump" ) != strLine.npos )
				strReports += " | dump";
		}
		return strReports;
	}

	// In the words of TranslationCase_t::m_pchRemarks.
	std::string Remarks( const Converted_t &converted, uint32 nEMsgIn )
	{
		const IProtoBufMsg &msg = *converted.m_pMsg;
		if ( msg.GetTavokID() != k_tavokIdSender || msg.GetSessionID() != 14 || msg.GetSourceJobID() != 12 ||
			msg.GetHConnection() != k_hConnectionOfTests )
			return "no header";

		std::string strRemarks;
		if ( msg.GetEMsg() != nEMsgIn )
			strRemarks += " | id " + std::to_string( msg.GetEMsg() );
		if ( msg.GetTargetJobID() != 11 )
			strRemarks += " | job " + std::to_string( msg.GetTargetJobID() );
		if ( !converted.m_bResult )
			strRemarks += " | refused";
		return ( strRemarks + TakeReports() ).erase( 0, strlen( " | " ) );
	}

	CSpewCapture m_spew;
};
}  // namespace

TEST_F( MessageTranslation, LogonResponseHasFlagsOnlyWhenMoreThanFourBytesFollow )
{
	const std::pair< const char *, std::string > rgCases[] = { { "b''", "0" }, { "u32( 70000 )", "0" },
		{ "u32( 70000 ) + b'.'", "70000" } };
	for ( const auto &[pchVarData, strFlags] : rgCases )
	{
		SCOPED_TRACE( pchVarData );
		CProtoBufMsg< CMsgClientLogonResponse > msg;
		EXPECT_TRUE( BConvertMsgClientLogonResponse( ReceivePacket( LogonResponse( pchVarData ) ).get(), msg ) );
		FreeReleasedPackets();

		std::string strPacket;
		msg.SerializeToString( &strPacket );
		EXPECT_EQ( strPacket.substr( 0, 4 ), PacketFromPython( "u32( 751 | PROTOBUF_FLAG )" ) );
		EXPECT_EQ( msg.GetHConnection(), k_hConnectionOfTests );
		EXPECT_EQ( DecodeRaw( msg.Hdr() ), "1: 0x0110000100000005 2: 14 10: 0x000000000000000c 11: 0x000000000000000b " );
		EXPECT_EQ( DecodeRaw( msg.Body() ), "1: 1 2: 9 3: 30 4: 167772161 5: 0x4f000000 6: " + strFlags + " " );
	}
	EXPECT_EQ( TakeReports(), "" );
}

TEST_F( MessageTranslation, LogonResponseInProtoBufFormIsLeftAsItCame )
{
	const std::string strPacket = PacketFromPython( "proto( 751, field( 1, 5 ) + field( 7, 4 ), field( 2, 14 ) )" );
	CProtoBufMsg< CMsgClientLogonResponse > msg;
	EXPECT_TRUE( BConvertMsgClientLogonResponse( ReceivePacket( strPacket ).get(), msg ) );

	std::string strAgain;
	msg.SerializeToString( &strAgain );
	EXPECT_EQ( strAgain, strPacket );
	EXPECT_EQ( msg.Body().cell_id(), 4u );
}

TEST_F( MessageTranslation, ShortLogonResponseIsReportedAndEndsInZeros )
{
	CProtoBufMsg< CMsgClientLogonResponse > msg;
	EXPECT_TRUE( BConvertMsgClientLogonResponse( ReceivePacket( LogonResponse( "b''" ).substr( 0, 36 + 5 ) ).get(), msg ) );
	EXPECT_EQ( DecodeRaw( msg.Body() ), "1: 1 2: 9 3: 0 4: 0 5: 0x00000000 6: 0 " );
	EXPECT_THAT( TakeReports(), HasSubstr( k_pchTooShort ) );
}

TEST_F( MessageTranslation, OldBodiesBecomeTheirNewOnes )
{
	const std::vector< std::string > vecPackets = TranslationCasePackets();
	for ( size_t i = 0; i < vecPackets.size(); i++ )
	{
		const TranslationCase_t &test = k_rgTranslationCases[i];
		SCOPED_TRACE( testing::Message() << test.m_nEMsg << ": " << test.m_pchOldBody );
		const Converted_t converted = test.m_pfnConvert( ReceivePacket( vecPackets[i] ).get() );
		EXPECT_EQ( converted.m_pMsg->GetGenericBody()->ShortDebugString(), test.m_pchNewBody );
		EXPECT_EQ( Remarks( converted, test.m_nEMsg ), test.m_pchRemarks );
	}
}

TEST_F( MessageTranslation, NewBodiesAreBoundWhateverTheirID )
{
	const std::vector< std::string > vecPackets = TranslationCasePackets();
	for ( size_t i = 0; i < vecPackets.size(); i++ )
	{
		const TranslationCase_t &test = k_rgTranslationCases[i];
		const Converted_t converted = test.m_pfnConvert( ReceivePacket( vecPackets[i] ).get() );
		converted.m_pMsg->SetEMsg( k_EMsgClientHeartBeat );
		std::string strPacket, strAgain;
		converted.m_pMsg->SerializeToString( &strPacket );

		const Converted_t bound = test.m_pfnConvert( ReceivePacket( strPacket ).get() );
		bound.m_pMsg->SerializeToString( &strAgain );
		EXPECT_TRUE( bound.m_bResult && strAgain == strPacket ) << test.m_nEMsg << ": " << test.m_pchOldBody;
	}
}

TEST_F( MessageTranslation, ListsArePaddedWithinBoundsAndDumpedOnce )
{
	CProtoBufMsg< CMsgClientUFSLoginRequest > msgLogin;
	BConvertMsgClientUFSLoginRequest(
		ReceivePacket( PacketFromPython( "client( 5213, pack( '8xi', -1 ) + u32( 7 ) * 2000 + b'..' )" ) ).get(), msgLogin );
	EXPECT_EQ( msgLogin.Body().apps_size(), 2000 + 1024 );
	EXPECT_EQ( TakeReports(), " | dump" );

	CProtoBufMsg< CMsgClientMMSGetLobbyList > msgLobbies;
	BConvertMsgClientMMSGetLobbyList(
		ReceivePacket( PacketFromPython( "client( 6607, pack( '16xi8x', 2**31 - 1 ) + bytes( 10 ) * 2000 )" ) ).get(),
		msgLobbies );
	EXPECT_EQ( msgLobbies.Body().filters_size(), 2000 + 1024 );
	EXPECT_EQ( TakeReports(), " | dump" );
}

TEST_F( MessageTranslation, OtherMessagesAreRefusedAsLogonsAndReportedOnce )
{
	const MsgPacketPtr_t pPacket = ReceivePacket( PacketFromPython( "client( 757, bytes( 200 ) )" ) );
	CProtoBufMsg< CMsgClientLogon > msg;
	EXPECT_FALSE( CAM::BConvertDeprecatedLogonMsg( pPacket.get(), msg ) );
	EXPECT_EQ( TakeReports(),
		" | Invalid logon message type (k_EMsgClientLoggedOff) handed to BConvertMsgClientLogonRequest, code bug." );
	EXPECT_FALSE( CAM::BConvertDeprecatedLogonMsg( pPacket.get(), msg ) );
	EXPECT_EQ( TakeReports(), "" );

	EXPECT_EQ( msg.Body().ShortDebugString(), "was_converted_deprecated_msg: true" );
	EXPECT_EQ( msg.GetEMsg(), k_EMsgInvalid );
}

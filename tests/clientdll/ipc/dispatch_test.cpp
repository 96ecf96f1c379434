// Dispatchers against requests that no proxy would write, and the trace.

#include "tests/support/matchers.h"

#include "common/ipc/interfacemap.trace.h"
#include "common/ipc/ipcclient.h"
#include "interfaces/all.h"
#include "tests/fixture/world.h"
#include "tests/recording/recordingengine.h"
#include "tests/support/bytes.h"
#include "tests/support/hexbytes.h"
#include "tests/support/spewcapture.h"

#include <filesystem>
#include <malloc.h>
#include <random>
#include <thread>

using testing::ContainsRegex;
using testing::HasSubstr;
using testing::Not;

namespace
{
constexpr const char *k_pchTrailer = "0100000000";

struct Function_t
{
	uint8 m_nInterface;
	uint32 m_unFunction;
};

// Returns the reply in hexadecimal. The request lies in a block of exactly its size, at an odd address.
std::string Dispatch( CRecordingComponents &components, Function_t function, const std::string &strArguments )
{
	std::string strRequest = '\0' + AsString( reinterpret_cast< uint8 * >( &function.m_unFunction ), 4 ) + strArguments;
	std::vector< char > vecRequest( strRequest.begin(), strRequest.end() );
	CUtlBuffer bufRequest( vecRequest.data() + 1, int( vecRequest.size() - 1 ), CUtlBuffer::READ_ONLY ), bufReply;
	components.BDispatch( function.m_nInterface, bufRequest, bufReply );
	return Hex( { static_cast< char * >( bufReply.Base() ), size_t( bufReply.TellPut() ) } );
}

// Tries every function id on every interface, without arguments.
std::vector< Function_t > FindFunctions()
{
	CRecordingComponents components;
	std::vector< Function_t > vecFunctions;
	for ( uint8 nInterface = 0; nInterface < 32; nInterface++ )
	{
		for ( uint32 unFunction = 0; unFunction < 3000; unFunction++ )
		{
			std::string strReply = Dispatch( components, { nInterface, unFunction }, "" );
			if ( !components.m_recorder.Take().empty() )
				vecFunctions.push_back( { nInterface, unFunction } );
			else if ( !strReply.empty() && strReply != k_pchTrailer )
				ADD_FAILURE() << "the unknown function " << unFunction << " is answered with " << strReply;
		}
	}
	return vecFunctions;
}

// Words that are 0, small, at a border or random, cut anywhere. Small ones begin at 0x21: read at a wrong offset, a lower
// number would be a capacity of hundreds of megabytes, which is allowed and only slow.
std::string HostileArguments( std::mt19937 &random )
{
	const uint32 rgunBorders[] = { 0x7FFFFFFF, 0x80000000, 0xFFFFFFFF, 0x40000000, 0x21000000 };
	std::string strArguments;
	for ( int cWords = random() % 60; cWords > 0; cWords-- )
	{
		const uint32 rgunChoices[] = { 0, 0x21 + uint32( random() % 32 ), rgunBorders[random() % 5],
			uint32( random() ) | 0x21212121 };
		strArguments += AsString( reinterpret_cast< const uint8 * >( &rgunChoices[random() % 4] ), 4 );
	}
	return strArguments.substr( 0, random() % ( strArguments.size() + 1 ) );
}

bool BIsServedForAClientUser( uint8 nInterface )
{
	return nInterface != IClientGameServer::k_nInterfaceID && nInterface != IClientGameServerStats::k_nInterfaceID &&
		nInterface != IClientContentServer::k_nInterfaceID;
}

CUtlBuffer &CallRaw(
	CIPCClient &client, HTavokPipe hPipe, HTavokUser hUser, Function_t function, const std::string &strArguments )
{
	CUtlBuffer bufRequest;
	bufRequest.PutUnsignedChar( k_EClientCommandInterface );
	bufRequest.PutUnsignedChar( function.m_nInterface );
	bufRequest.PutInt( function.m_nInterface == IClientUtils::k_nInterfaceID ? 0 : hUser );
	bufRequest.PutUnsignedInt( function.m_unFunction );
	bufRequest.Put( strArguments.data(), int( strArguments.size() ) );
	return client.CallInterfaceFunction( hPipe, bufRequest, "any", "any" );
}

// Calls each function on the global engine with hostile arguments, while a second client goes on being served.
void Attack( const std::vector< Function_t > &vecFunctions, HTavokUser hUser,
	const std::function< void( std::string_view ) > &fnCheckReply )
{
	CClient game = CClient::Attach();
	std::atomic< int > cServed = 0;
	std::jthread neighbour( [&]( std::stop_token stop ) {
		for ( ; !stop.stop_requested(); cServed++ )
			game.Utils().GetAppID();
	} );

	CIPCClient attacker;
	HTavokPipe hPipe = attacker.ConnectToServer( k_pchEnginePipeName, true );
	std::mt19937 random( 1 );
	for ( Function_t function : vecFunctions )
	{
		for ( int iRound = 0; iRound < 10; iRound++ )
		{
			std::string strArguments = iRound > 0 ? HostileArguments( random ) : "";
			SCOPED_TRACE( std::to_string( function.m_unFunction ) + " with " + Hex( strArguments ) );
			CUtlBuffer &bufReply = CallRaw( attacker, hPipe, hUser, function, strArguments );
			ASSERT_EQ( bufReply.GetUnsignedChar(), k_EClientCommandInterface );
			bufReply.SeekGet( CUtlBuffer::SEEK_HEAD, 0 );
			ASSERT_NO_FATAL_FAILURE( fnCheckReply( bufReply.PeekRemaining() ) );
			bufReply.Purge();
		}
	}
	EXPECT_GT( cServed, 1 );
}

class Hostile : public testing::Test, public CWorld
{};

class Trace : public testing::Test, public CWorld
{
protected:
	Trace()
	{
		std::filesystem::create_directories( BasePath( "logs" ) );
		SetIPCLogging( "Test", "1", BasePath().c_str(), false );
	}

	std::string FinishLog()
	{
		StopIPCLogging();
		return ReadWholeFile( BasePath( "logs/ipc_Test.log" ) );
	}

	CSpewCapture m_spew;
	CRecordingEngine m_engine;
	CClient m_game = CClient::Attach();
};
}  // namespace

TEST( Dispatch, ExactlyTheListedFunctionsReachAMethod )
{
	EXPECT_EQ( FindFunctions().size(), 901u );
}

TEST( Dispatch, TheFirstArgumentThatDoesNotFitEndsTheRequest )
{
	struct Case_t
	{
		Function_t m_function;
		const char *m_pchArguments;
		const char *m_pchCall;
	};
	const Case_t rgCases[] = {
		{ { 1, 57 }, "", "SetConfigInt( 0, NULL, 0 )" },
		{ { 1, 57 }, "01000000 02 6100 05000000 FFFF", "SetConfigInt( 1, \"a\", 5 )" },
		{ { 1, 57 }, "01000000 09 6100 05000000", "SetConfigInt( 1, NULL, 0 )" },
		{ { 1, 57 }, "01000000 02 6162 05000000", "SetConfigInt( 1, NULL, 0 )" },  // its last byte is no NUL
		{ { 1, 57 }, "01000000 FF 6162 05050505", "SetConfigInt( 1, NULL, 0 )" },
		{ { 1, 561 }, "01000000 0101010101", "NotifyAppMicroTxnAuthResponse( 1, 0, false )" },  // a byte would still fit
		{ { 1, 198 }, "01000000 02000000 03000000 040000", "TrackNatTraversalStat( NULL )" },
		{ { 1, 24 }, "02 0700000000000000", "LogOn( true, id:7 )" },
		{ { 13, 2258 }, "01000000 00000000 00 03000000 7879", "FileWrite( 1, 0, NULL, NULL )" },
		{ { 12, 2131 }, "0700000000000000 20000000 02000000 01000000", "SendP2PPacket( id:7, NULL, 0, 0 )" },
		{ { 8, 1738 }, "01000040 01 01000000", "RequestAppInfoUpdate( NULL, true )" },  // four times the count wraps to 4
		{ { 11, 2018 }, "0100000000000000 02000000 03000000 01000000 04000000", "UploadLeaderboardScore( 1, 2, 3, <04000000> )" },
		{ { 13, 2470 }, "01000000 0700000000000000 00000000 02000000 02 6100 09 00000000",
			"EnumerateUserSharedWorkshopFiles( 1, id:7, 0, {}, {} )" },
		{ { 13, 2451 }, "0100000000000000 FFFFFF7F 00", "UpdatePublishedFileTags( 1, {} )" },
		{ { 1, 590 }, "03000000 0805", "GetClientAppListResponse_AddApp( pointer )" },  // and no assertion
	};
	CRecordingComponents components;
	for ( const Case_t &each : rgCases )
	{
		Dispatch( components, each.m_function, HexBytes( each.m_pchArguments ) );
		EXPECT_EQ( components.m_recorder.Take(), each.m_pchCall ) << each.m_pchArguments;
	}
}

TEST( Dispatch, ABufferAbove512MiBIsRefused )
{
	constexpr Function_t k_getInstalledApps = { 17, 1790 }, k_getAppInstallDir = { 17, 1781 };
	struct Case_t
	{
		Function_t m_function;
		const char *m_pchArguments;
		const char *m_pchCall;
	};
	const Case_t rgCases[] = {
		{ k_getAppInstallDir, "01000000 00000020", "GetAppInstallDir( 1, [536870912] )" },
		{ k_getAppInstallDir, "01000000 01000020", "" },
		{ k_getAppInstallDir, "01000000 FFFFFFFF", "GetAppInstallDir( 1, [0] )" },
		{ k_getInstalledApps, "00000008", "GetInstalledApps( [134217728] )" }, { k_getInstalledApps, "01000008", "" },
		{ k_getInstalledApps, "01000040", "" },  // four times this wraps to 4
	};
	CRecordingComponents components;
	for ( const Case_t &each : rgCases )
	{
		std::string strReply = Dispatch( components, each.m_function, HexBytes( each.m_pchArguments ) );
		EXPECT_EQ( components.m_recorder.Take(), each.m_pchCall );
		EXPECT_EQ( strReply == k_pchTrailer, *each.m_pchCall == '\0' ) << strReply;
	}
}

TEST_F( Hostile, NoRequestHarmsADispatcherOrShowsItsMemory )
{
	// From here on the C library fills new blocks with 0x5A and freed ones with 0xA5. The address sanitizer uses 0xBE.
	mallopt( M_PERTURB, 0xA5 );
	const std::vector< Function_t > vecFunctions = FindFunctions();
	CSpewCapture spew;  // of messages that do not parse
	CRecordingEngine engine;
	engine.m_recorder.m_bWriteOuts = false;
	engine.m_recorder.m_nResult = INT32_MAX;  // buffers that the result counts are sent whole

	Attack( vecFunctions, CRecordingEngine::k_hUser, [&]( std::string_view reply ) {
		ASSERT_TRUE( reply.ends_with( HexBytes( k_pchTrailer ) ) );
		ASSERT_EQ( reply.find_first_of( "\x5A\xA5\xBE" ), reply.npos );
		ASSERT_THAT( engine.m_recorder.Take(), Not( HasSubstr( "misaligned" ) ) );
	} );
}

TEST_F( Hostile, TheRealComponentsSurviveAnyArguments )
{
	// Left out: what starts programs, or writes and removes files where its arguments say.
	std::vector< Function_t > vecFunctions = FindFunctions();
	std::erase_if( vecFunctions, []( Function_t function ) {
		constexpr uint32 k_unRunInstallScript = 358, k_unSpawnProcess = 379;
		uint8 nInterface = function.m_nInterface;
		return function.m_unFunction == k_unRunInstallScript || function.m_unFunction == k_unSpawnProcess ||
			nInterface == IClientAppManager::k_nInterfaceID || nInterface == IClientDepotBuilder::k_nInterfaceID ||
			nInterface == IClientAudio::k_nInterfaceID || !BIsServedForAClientUser( nInterface );
	} );

	CSpewCapture spew;  // components report bad arguments by assertions
	CClient ui = CClient::Global();
	Attack( vecFunctions, ui.GetUser(), []( std::string_view ) {} );
}

TEST_F( Trace, ShowsArgumentsResultAndOutValues )
{
	IClientFriends &friends = m_game.Get( &IClientEngine::GetIClientFriends );
	const CTavokID tavokID( 12345, k_EUniversePublic, k_EAccountTypeIndividual );
	const char *rgpchTags[] = { "a" };
	const TagList_t tags{ rgpchTags, 1 };
	const int32 rgnDetails[] = { 8, 9 };

	friends.SetRichPresence( 7001, "status", NULL );
	friends.SetVoiceSpeakerVolume( 0.5f );
	friends.GetFriendPersonaName( tavokID );
	m_game.User().GetUserDataFolder( CGameID( 9 ), NULL, 4 );
	m_game.User().SetTavok2Ticket( "ab", 2 );
	m_game.User().SetTavok2Ticket( NULL, 0 );
	m_game.Get( &IClientEngine::GetIClientRemoteStorage ).UpdatePublishedFileTags( 1, &tags );
	m_game.Get( &IClientEngine::GetIClientUserStats ).UploadLeaderboardScore( 1, {}, -1, rgnDetails, 2 );
	m_game.Get( &IClientEngine::GetIClientGameStats ).ReportString( 1, 2, "%s%s", "hid", "den" );

	const std::string strLog = FinishLog();
	EXPECT_THAT( strLog, ContainsRegex( "[0-9]{8} game:[0-9]+ > IClientFriends::SetRichPresence" ) );
	EXPECT_THAT( strLog, ContainsRegex( "SetTavok2Ticket\\( 2, 0x0x[0-9a-f]+, \\)\n" ) );
	for ( const char *pchLine : {
			  "SetRichPresence( 7001, \"status\", NULL, ) = 1, \n",
			  "SetVoiceSpeakerVolume( 1056964608, )\n",
			  "GetFriendPersonaName( [U:1:12345], ) = \"result\", \n",
			  "GetUserDataFolder( 9, 4, ) = 1, \"abcd\", \n",  // the buffer has no NUL
			  "SetTavok2Ticket( 0, )\n",
			  "UpdatePublishedFileTags( data(8 bytes), data(8 bytes), ) = 1, \n",
			  "UploadLeaderboardScore( data(8 bytes), 0, 4294967295, 2, 8, ) = data(8 bytes), \n",
			  "ReportString( data(8 bytes), 2, \"%s%s\", )\n",
		  } )
		EXPECT_THAT( strLog, HasSubstr( pchLine ) );
}

TEST_F( Trace, NeverShowsASecret )
{
	// The recorder fills buffers with the same text.
	const char *pchSecret = "abcdefgh";
	IClientUser &user = m_game.User();
	user.LogOnWithPassword( true, "alice", pchSecret );
	user.AckGuestPass( pchSecret );
	user.SetPasswordFromTavok2( pchSecret );
	user.SetLoginInformation( pchSecret, pchSecret, true );
	user.GetCurrentWebAuthToken( NULL, 8 );
	user.CreateAccount( pchSecret, pchSecret, pchSecret, 0, pchSecret, pchSecret );
	user.ResetPassword( pchSecret, pchSecret, pchSecret, pchSecret, pchSecret );
	user.ChangePassword( pchSecret, pchSecret );
	user.ChangeEmail( pchSecret, pchSecret );
	user.ChangeSecretQuestionAndAnswer( pchSecret, 0, pchSecret, pchSecret );
	user.RequestForgottenPasswordEmail( pchSecret, pchSecret );
	user.RequestOAuthTokenForApp( pchSecret );
	user.GetOAuthTokenForApp( NULL, 8, NULL );
	user.RequestChangeEmail( pchSecret, 0 );
	user.ChangePasswordWithCode( pchSecret, pchSecret, pchSecret );
	user.ChangeEmailWithCode( pchSecret, pchSecret, pchSecret, true );
	user.ChangeSecretQuestionAndAnswerWithCode( pchSecret, pchSecret, pchSecret, pchSecret );
	user.VerifyPassword( pchSecret );
	user.Set2ndFactorAuthCode( pchSecret, true );
	m_game.Get( &IClientEngine::GetIClientGameServer ).LogOn( "server", pchSecret );
	m_game.Get( &IClientEngine::GetIClientFriends ).NotifyGameServerChangeRequested( "server", pchSecret );
	m_game.Get( &IClientEngine::GetIClientAppManager ).BCacheBetaPassword( 1, "beta", pchSecret );
	m_game.Get( &IClientEngine::GetIClientAppManager ).BuildInstaller( "project", "folder", "beta", pchSecret );
	m_game.Get( &IClientEngine::GetIClientHTTP ).SetHTTPRequestHeaderValue( 1, "Cookie", pchSecret );
	m_game.Get( &IClientEngine::GetIClientHTTP ).SetHTTPRequestGetOrPostParameter( 1, "access_token", pchSecret );

	const std::string strLog = FinishLog();
	EXPECT_THAT( strLog, Not( HasSubstr( pchSecret ) ) );
	EXPECT_THAT( strLog, HasSubstr( "LogOnWithPassword( 1, \"alice\", \"XXXX\", )\n" ) );
	EXPECT_THAT( strLog, HasSubstr( "GetOAuthTokenForApp( 8, ) = 1, \"XXXX\", 3, \n" ) );
	EXPECT_THAT( m_engine.m_recorder.Take(), HasSubstr( "VerifyPassword( \"abcdefgh\" )" ) );
}

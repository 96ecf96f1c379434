#include "tests/clientdll/whole/programs.h"

#include "interfaces/iclientmatchmakingservers.h"
#include "public/callbacks/auth.h"
#include "public/callbacks/billing.h"
#include "public/callbacks/cloud.h"
#include "public/callbacks/matchmaking.h"
#include "public/callbacks/p2p.h"
#include "public/callbacks/screenshots.h"
#include "public/callbacks/stats.h"
#include "core1/filedescriptor.h"
#include "tests/clientdll/builder/studio.h"
#include "tests/fixture/frameprobe.h"
#include "tests/support/pictures.h"

#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <malloc.h>
#include <netinet/in.h>
#include <sched.h>
#include <unistd.h>

namespace fs = std::filesystem;

namespace
{
constexpr CGameID k_gameID = CGameID::FromAppID( k_nGame );

CClient StartEngine( const std::string &strMachine, EAccountType eAccountType )
{
	UseMachine( strMachine );
	fs::copy( BuiltPath( "graphics" ), HomePath( "graphics" ), fs::copy_options::recursive | fs::copy_options::skip_existing );
	return eAccountType == k_EAccountTypeIndividual ? CClient::Global() : CClient::Local( eAccountType );
}

// Takes on the home folder, the pipe address and the /dev/shm of an engine, and attaches as a game whose process it watches.
CClient AttachGame( const Machine_t &machine )
{
	const std::string strMounts = "/proc/" + std::to_string( machine.m_pidEngine ) + "/ns/mnt";
	const CFileDescriptor mounts( open( strMounts.c_str(), O_RDONLY | O_CLOEXEC ) );
	if ( unshare( CLONE_FS ) != 0 || setns( mounts.Get(), CLONE_NEWNS ) != 0 )
		throw std::runtime_error( "cannot enter the machine of the engine" );
	setenv( "HOME", machine.m_rgchHome, 1 );
	setenv( "Tavok3Master", machine.m_rgchPipeAddress, 1 );
	fs::current_path( machine.m_rgchHome );

	CClient client = CClient::Attach();
	EXPECT_EQ( client.Utils().SetAppIDForCurrentPipe( k_nGame, true ), k_nGame );
	return client;
}

uint16 FindFreeUDPPort()
{
	const CFileDescriptor probe( socket( AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0 ) );
	sockaddr_in address = {};
	address.sin_family = AF_INET;
	socklen_t cubAddress = sizeof( address );
	sockaddr *pAddress = reinterpret_cast< sockaddr * >( &address );
	if ( bind( probe.Get(), pAddress, cubAddress ) != 0 || getsockname( probe.Get(), pAddress, &cubAddress ) != 0 )
		throw std::runtime_error( "no UDP port is free" );
	return ntohs( address.sin_port );
}

int64 CountEntries( const char *pchFolder )
{
	return std::distance( fs::directory_iterator( pchFolder ), {} );
}
}  // namespace

CEngineHost::CEngineHost( const std::string &strMachine, EAccountType eAccountType )
	: m_client( StartEngine( strMachine, eAccountType ) ), m_pFrameProbe( std::make_unique< CFrameProbe >() )
{}

CEngineHost::~CEngineHost() = default;

Machine_t CEngineHost::GetMachine()
{
	Machine_t machine = { getpid(), "", "" };
	HomePath().copy( machine.m_rgchHome, sizeof( machine.m_rgchHome ) - 1 );
	PipeAddress().copy( machine.m_rgchPipeAddress, sizeof( machine.m_rgchPipeAddress ) - 1 );
	return machine;
}

std::string CEngineHost::ReadBaseFile( const std::string &strName )
{
	return ReadWholeFile( BasePath( strName ) );
}

void CEngineHost::ComeBackAfterDrop()
{
	m_client.WaitFor< TavokServersDisconnected_t >();
	AdvanceUntil( [&] { return m_client.BHasCallback( BeginLogonRetry_t::k_iCallback ); }, 60, 3 );

	// The service answers in real time, so the clocks no longer run ahead.
	m_client.WaitFor< TavokServersConnected_t >();
	m_client.TakeAll< BeginLogonRetry_t >();
}

Vitals_t CEngineHost::ReadVitals()
{
	m_client.TakeCallbackIDs();  // those that nobody waits for would count as memory
	Vitals_t vitals = {};
	vitals.m_flLongestFrame = m_pFrameProbe->TakeLongest();
	OnEngine( [&] { vitals.m_cJobs = GTavokEngine().GetJobMgr().CountJobs(); } );
	vitals.m_cDescriptors = CountEntries( "/proc/self/fd" );
	vitals.m_cThreads = CountEntries( "/proc/self/task" );

	const struct mallinfo2 heap = mallinfo2();
	vitals.m_cKBHeap = ( heap.uordblks + heap.hblkhd ) / 1024;
	int64 cPages = 0, cPagesResident = 0;
	std::ifstream( "/proc/self/statm" ) >> cPages >> cPagesResident;
	vitals.m_cKBResident = cPagesResident * getpagesize() / 1024;
	return vitals;
}

CStudioTool::CStudioTool( const std::string &strAccount ) : CEngineHost( strAccount, k_EAccountTypeIndividual )
{
	m_client.LogOn( strAccount );
}

void CStudioTool::Release( const std::string &strFolder )
{
	fs::remove_all( "content" );
	fs::copy( strFolder, "content", fs::copy_options::recursive );

	const CStudio studio( m_client, k_nServerDepot );
	const HDepotBuild hRegister = studio->RegisterAppBuild( k_nGame, false, "release" );
	ASSERT_TRUE( studio.BCompletes( hRegister ) );
	const uint32 unBuildID = studio->GetRegisteredBuildID( hRegister );
	const Built_t built = studio.Build( k_EDepotBuildFlagMakePublic, "", unBuildID );
	ASSERT_TRUE( built.BCompleted() ) << built.m_strLog;
	const HDepotBuild hFinish = studio->FinishAppBuild( k_nGame, unBuildID, "", true, 0 );
	EXPECT_TRUE( studio.BCompletes( hFinish ) );
	studio->CloseDepotBuildHandle( hRegister );
	studio->CloseDepotBuildHandle( hFinish );
}

CDedicatedServer::CDedicatedServer( const std::string &strInstallFolder )
	: CEngineHost( "server", k_EAccountTypeAnonGameServer ), m_strInstallFolder( strInstallFolder )
{
	EXPECT_TRUE( m_server.InitGameServer( 0, 27015, FindFreeUDPPort(), k_EServerFlagDedicated, k_nGame, "1.0" ) );
	m_server.SetProduct( "harbour" );
	m_server.SetModDir( "harbour" );
	m_server.SetGameDescription( "A Game" );
	m_server.SetServerName( "The operator's server" );
	m_server.SetMaxPlayerCount( 8 );
	m_server.EnableHeartbeats( true );
	m_server.LogOnAnonymous();
	m_client.WaitFor< TavokServersConnected_t >();
}

void CDedicatedServer::LoadMap()
{
	m_server.SetMapName( ReadWholeFile( m_strInstallFolder + "/cfg/map.txt" ).c_str() );
}

void CDedicatedServer::Admit( CTavokID idPlayer, const std::string &strTicket )
{
	m_mapVerdicts[idPlayer.ToUint64()] = -1;
	ASSERT_EQ( m_server.BeginAuthSession( strTicket.data(), strTicket.size(), idPlayer ), k_EBeginAuthSessionResultOK );
	WaitForApproval( idPlayer );
}

void CDedicatedServer::WaitForApproval( CTavokID idPlayer )
{
	const int &nVerdict = m_mapVerdicts.at( idPlayer.ToUint64() );
	auto BApproved = [&] {
		for ( const auto &response : m_client.TakeAll< ValidateAuthTicketResponse_t >() )
			m_mapVerdicts[response.m_TavokID.ToUint64()] = response.m_eAuthSessionResponse;
		return nVerdict == 0;
	};
	EXPECT_TRUE( BWaitUntil( BApproved ) ) << "the verdict is " << nVerdict;
}

void CDedicatedServer::DismissAll()
{
	for ( const auto &[ulPlayer, nVerdict] : std::exchange( m_mapVerdicts, {} ) )
		m_server.EndAuthSession( CTavokID( ulPlayer ) );
	m_client.TakeAll< ValidateAuthTicketResponse_t >();
	ConnectedUserInfo_t info;
	EXPECT_FALSE( m_server.EnumerateConnectedUsers( 0, &info ) );
}

CPlayerClient::CPlayerClient( const std::string &strAccount ) : CEngineHost( strAccount, k_EAccountTypeIndividual )
{
	m_client.User().SetSelfAsPrimaryChatDestination();
	m_client.LogOn( strAccount );
	m_client.WaitFor< LicensesUpdated_t >();
	for ( AppId_t nAppID : { k_nGame, k_nScreenshotApp } )
	{
		m_storage.LoadLocalFileInfoCache( nAppID );
		WaitForCloud();
	}
}

void CPlayerClient::AddFriend( CTavokID idOther )
{
	EXPECT_TRUE( m_friends.AddFriend( idOther ) );
}

void CPlayerClient::RemoveFriend( CTavokID idOther )
{
	EXPECT_TRUE( m_friends.RemoveFriend( idOther ) );
}

void CPlayerClient::WaitForRelationship( CTavokID idOther, EFriendRelationship eRelationship )
{
	WaitUntil( [&] { return m_friends.GetFriendRelationship( idOther ) == eRelationship; }, "the relationship" );
}

void CPlayerClient::WaitUntilFriendPlays( CTavokID idFriend )
{
	FriendGamePlayed_t played;
	WaitUntil( [&] { return m_friends.GetFriendGamePlayed( idFriend, &played ); }, "the friend's game" );
	EXPECT_EQ( played.m_gameID, k_gameID );
}

void CPlayerClient::WaitUntilNoGameRuns()
{
	AdvanceUntil( [&] { return !m_client.User().BIsAnyGameRunning(); }, 60 );
}

void CPlayerClient::WaitForCloud()
{
	WaitUntil( [&] { return !m_storage.IsAppSyncInProgress( k_nGame ) && !m_storage.IsAppSyncInProgress( k_nScreenshotApp ); },
		"the end of the synchronization" );
}

void CPlayerClient::BeginUploadingSaves()
{
	WaitForCloud();
	m_client.TakeAll< RemoteStorageAppSyncedServer_t >();
	EXPECT_TRUE( m_storage.SynchronizeApp( k_nGame, false, true ) );
}

EResult CPlayerClient::FinishUploadingSaves( bool bLetTimeOut )
{
	if ( bLetTimeOut )
		AdvanceUntil( [&] { return m_client.BHasCallback( RemoteStorageAppSyncedServer_t::k_iCallback ); }, 120, 5 );
	const EResult eResult = m_client.WaitFor< RemoteStorageAppSyncedServer_t >().m_eResult;
	WaitForCloud();
	return eResult;
}

std::vector< ScreenshotHandle > CPlayerClient::ListScreenshots( uint64 *phLastUploaded )
{
	std::vector< ScreenshotHandle > vecHandles( m_screenshots.GetLocalScreenshotCount( k_gameID ) );
	uint64 hUploaded = 0;
	for ( size_t i = 0; i < vecHandles.size(); i++ )
	{
		uint32 nWidth, nHeight, nPermissions;
		RTime32 rtCreated;
		char rgchCaption[64];
		bool bSpoiler;
		EXPECT_TRUE( m_screenshots.GetLocalScreenshot( k_gameID, i, &vecHandles[i], &nWidth, &nHeight, &rtCreated, &nPermissions,
			&hUploaded, rgchCaption, sizeof( rgchCaption ), &bSpoiler ) );
	}
	if ( phLastUploaded )
		*phLastUploaded = hUploaded;
	return vecHandles;
}

void CPlayerClient::BatchAllScreenshots()
{
	m_screenshots.StartBatch( k_gameID );
	for ( ScreenshotHandle hScreenshot : ListScreenshots() )
		EXPECT_TRUE( m_screenshots.AddToBatch( hScreenshot ) );
}

uint64 CPlayerClient::UploadScreenshots()
{
	constexpr int k_nPublic = 8;
	BatchAllScreenshots();
	const auto result = m_client.WaitForResult< ScreenshotBatchResult_t >( m_screenshots.UploadBatch( k_nPublic ) );
	EXPECT_EQ( result.m_cSucceeded, result.m_cTotal );
	uint64 hUploaded;
	ListScreenshots( &hUploaded );
	return hUploaded;
}

std::string CPlayerClient::ReadLastScreenshot()
{
	char rgchPath[1024] = "";
	const std::vector< ScreenshotHandle > vecHandles = ListScreenshots();
	EXPECT_TRUE(
		m_screenshots.ResolvePath( k_gameID, vecHandles.at( vecHandles.size() - 1 ), false, rgchPath, sizeof( rgchPath ) ) );
	return ReadWholeFile( rgchPath );
}

void CPlayerClient::DeleteScreenshots()
{
	BatchAllScreenshots();
	const auto result = m_client.WaitForResult< ScreenshotBatchResult_t >( m_screenshots.DeleteBatch( true ) );
	EXPECT_EQ( result.m_cSucceeded, result.m_cTotal );
	WaitForCloud();
}

CGame::CGame( const Machine_t &machine ) : m_client( AttachGame( machine ) ) {}

CTavokID CGame::CreateLobbyAndInvite( CTavokID idGuest )
{
	const auto created = m_client.WaitForResult< LobbyCreated_t >( m_matchmaking.CreateLobby( k_ELobbyTypeFriendsOnly, 2 ) );
	EXPECT_EQ( created.m_eResult, k_EResultOK );
	m_idLobby = created.m_tavokIDLobby;
	EXPECT_TRUE( m_matchmaking.InviteUserToLobby( m_idLobby, idGuest ) );
	return m_idLobby;
}

void CGame::FollowInvitation( CTavokID idLobby )
{
	while ( m_idLobby != idLobby )
		m_idLobby = m_client.WaitFor< LobbyInvite_t >().m_tavokIDLobby;
	EXPECT_EQ( m_client.WaitForResult< LobbyEnter_t >( m_matchmaking.JoinLobby( m_idLobby ) ).m_eResponse, 1 );
	EXPECT_EQ( m_matchmaking.GetNumLobbyMembers( m_idLobby ), 2 );
}

void CGame::Say( const std::string &strText )
{
	EXPECT_TRUE( m_matchmaking.SendLobbyChatMsg( m_idLobby, strText.data(), strText.size() ) );
}

std::string CGame::HearFrom( CTavokID idMember )
{
	LobbyChatMsg_t message;
	while ( message.m_tavokIDSender != idMember )
		message = m_client.WaitFor< LobbyChatMsg_t >();

	char rgchText[256];
	CTavokID idSender;
	EChatEntryType eType;
	const int cchText =
		m_matchmaking.GetLobbyChatEntry( m_idLobby, message.m_iChatID, &idSender, rgchText, sizeof( rgchText ), &eType );
	return std::string( rgchText, cchText );
}

void CGame::LeaveLobby()
{
	m_matchmaking.LeaveLobby( m_idLobby );
}

std::string CGame::BrowseServers()
{
	struct List_t final : ITavokMatchmakingServerListResponse
	{
		void OnServerReplied( HServerListQuery, int32 iServer ) override { m_vecReplied.push_back( iServer ); }
		void OnServerNoReply( HServerListQuery, int32 ) override {}
		void OnListRefreshDone( HServerListQuery, int32 ) override { m_bDone = true; }

		std::vector< int > m_vecReplied;
		bool m_bDone = false;
	} list;

	IClientMatchmakingServers &browser = *CClient::Engine().GetIClientMatchmakingServers(
		m_client.GetUser(), m_client.GetPipe(), IClientMatchmakingServers::k_pchInterfaceVersion );
	MatchMakingKeyValuePair_t *pNoFilters = NULL;  // without a pointer to this, the list would be one of all apps
	const HServerListQuery hList = browser.BeginInternetServerQuery( k_nGame, &pNoFilters, 0, &list );
	WaitUntil( [&] { return CClient::Engine().RunFrame(), list.m_bDone; }, "the server list" );

	std::string strMaps;
	for ( int iServer : list.m_vecReplied )
		strMaps.append( strMaps.empty() ? "" : " " ).append( browser.GetServerQueryItem( hList, iServer )->m_szMap );
	browser.ReleaseServerQuery( hList );
	return strMaps;
}

std::string CGame::GetTicket()
{
	WaitUntil( [&] { return m_client.User().BGameConnectTokensAvailable(); }, "a connect token" );
	char rgchTicket[1024];
	uint32 cubTicket = 0;
	const HAuthTicket hTicket = m_client.User().GetAuthSessionTicket( rgchTicket, sizeof( rgchTicket ), &cubTicket );
	EXPECT_EQ( m_client.WaitFor< GetAuthSessionTicketResponse_t >().m_hAuthTicket, hTicket );
	return std::string( rgchTicket, cubTicket );
}

void CGame::SendPacket( CTavokID idPeer, const std::string &strPacket )
{
	EXPECT_TRUE( m_networking.SendP2PPacket( idPeer, strPacket.data(), strPacket.size(), k_EP2PSendTypeReliable, 0 ) );
}

void CGame::AcceptSession( CTavokID idPeer )
{
	EXPECT_EQ( m_client.WaitFor< P2PSessionIncoming_t >().m_tavokIDRemote, idPeer );
	EXPECT_TRUE( m_networking.AcceptP2PSessionWithUser( idPeer ) );
}

std::string CGame::ReadPacket( CTavokID idPeer )
{
	uint32 cubPacket = 0;
	WaitUntil( [&] { return m_networking.IsP2PPacketAvailable( &cubPacket, 0 ); }, "a packet" );
	std::string strPacket( cubPacket, '\0' );
	CTavokID idSender;
	EXPECT_TRUE( m_networking.ReadP2PPacket( strPacket.data(), strPacket.size(), &cubPacket, &idSender, 0 ) );
	EXPECT_EQ( idSender, idPeer );
	return strPacket;
}

void CGame::FetchStats()
{
	m_client.TakeAll< UserStatsFetched_t >();
	EXPECT_TRUE( m_stats.RequestCurrentStats( k_gameID ) );
	EXPECT_EQ( m_client.WaitFor< UserStatsFetched_t >().m_eResult, k_EResultOK );
}

void CGame::SetAchievement( const std::string &strName, bool bUnlocked )
{
	FetchStats();
	EXPECT_TRUE(
		bUnlocked ? m_stats.SetAchievement( k_gameID, strName.c_str() ) : m_stats.ClearAchievement( k_gameID, strName.c_str() ) );
	EXPECT_TRUE( m_stats.StoreStats( k_gameID ) );
	EXPECT_EQ( m_client.WaitFor< UserStatsCommitted_t >().m_eResult, k_EResultOK );
}

bool CGame::BHasAchievement( const std::string &strName )
{
	FetchStats();
	bool bUnlocked = false;
	RTime32 rtUnlocked;
	EXPECT_TRUE( m_stats.GetAchievement( k_gameID, strName.c_str(), &bUnlocked, &rtUnlocked ) );
	return bUnlocked;
}

void CGame::Save( const std::string &strSave )
{
	IClientRemoteStorage &storage = m_client.Get( &IClientEngine::GetIClientRemoteStorage );
	EXPECT_EQ(
		storage.FileWrite( 0, k_ERemoteStorageFileRootDefault, k_pchSaveFile, strSave.data(), strSave.size() ), k_EResultOK );
}

void CGame::TakeScreenshot( int nWidth, int nHeight )
{
	const std::string strPixels = TestPicture( nWidth, nHeight, 3 ).m_strPixels;
	const ScreenshotHandle hScreenshot = m_client.Get( &IClientEngine::GetIClientScreenshots )
											 .WriteScreenshot( k_gameID, strPixels.data(), strPixels.size(), nWidth, nHeight );
	ScreenshotSaved_t saved;
	while ( saved.m_hScreenshot != hScreenshot )  // that of a killed game may come first
		saved = m_client.WaitFor< ScreenshotSaved_t >();
	EXPECT_EQ( saved.m_eResult, k_EResultOK );
}

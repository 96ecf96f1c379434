#include "clientdll/user/runninggames.h"

#include "clientdll/apps/info/userappinfo.h"
#include "clientdll/apps/userappmanager.h"
#include "clientdll/gameserver/gamecoordinator.h"
#include "clientdll/stats/userstats.h"
#include "clientdll/user/base/sessiontickets.h"
#include "clientdll/user/user.internal.h"
#include "clientdll/friends/userfriends.h"
#include "common/ipc/pipes.h"
#include "common/ipc/tavokservice.h"
#include "common/log/enum_names.h"
#include "core0/plattime.h"
#include "core0/process.h"
#include "core1/validate.h"
#include "public/callbacks/utils.h"
#include "public/rtime.h"
#include "tavokmessages_clientserver.pb.h"

#include <algorithm>

static constexpr int k_cchMaxExtraInfo = 63;
static constexpr int k_cchMaxModName = 127;
static constexpr int k_cchMaxCommandLine = 4095;
static constexpr uint32 k_msLivenessCheckInterval = 250;
static constexpr int k_cMaxOverlayRestarts = 5;
static constexpr int64 k_cMicroSecGamesPlayedDelay = 50'000;

// NULL without the outside service, and for a game whose process is not known.
static IClientProcessMonitor *GetProcessMonitor( uint32 unProcessID )
{
	return unProcessID != 0 ? GetTavokService()->GetProcessMonitor() : NULL;
}

static void StartWatchingProcess( uint32 unProcessID )
{
	if ( IClientProcessMonitor *pMonitor = GetProcessMonitor( unProcessID ) )
		pMonitor->RegisterProcess( unProcessID );
}

static void StopWatchingProcess( uint32 unProcessID )
{
	if ( IClientProcessMonitor *pMonitor = GetProcessMonitor( unProcessID ) )
		pMonitor->UnregisterProcess( unProcessID );
}

// Each returns whether the value was different before.
template < class T >
static bool BChange( T &value, const T &valueNew )
{
	return std::exchange( value, valueNew ) != valueNew;
}

static bool BChangeBytes( CUtlVector< uint8 > &vec, std::span< const uint8 > bytes )
{
	if ( std::ranges::equal( vec, bytes ) )
		return false;
	vec.SetFromArray( bytes.data(), bytes.size() );
	return true;
}

static CUtlString Cut( const char *pch, int cchMax )
{
	return CUtlString( pch, strnlen( pch, cchMax ) );
}

// The first game whose member has this value, or NULL.
template < class TVector, class T >
static auto *FindGame( TVector &vecGames, T CClientGame::*pMember, const T &value )
{
	auto *pGame = std::ranges::find( vecGames, value, pMember );
	return pGame != vecGames.end() ? pGame : nullptr;
}

void CClientGame::Init( uint32 unProcessID )
{
	m_rtimeStarted = CRTime::RTime32TimeCur();
	AssertAsOrReturn( unProcessID != ThreadGetCurrentProcessId(), "CClientGame::Init: passed own procID as game procID" );
	m_unProcessID = unProcessID;
}

void CClientGame::Validate( CValidator &validator, const char * )
{
	ValidateOwned( m_strExtraInfo, m_strCommandLine, m_vecProcessIDs, m_Token, m_vecDataBlob );
}

// A mod runs on its app's program, so it counts as the app. Shortcuts have no app, and each is a game of its own.
static bool BSameGame( CGameID gameID, CGameID gameIDOther )
{
	if ( gameID.GetType() == k_EGameIDTypeShortcut && gameIDOther.GetType() == k_EGameIDTypeShortcut )
		return gameID == gameIDOther;
	return gameID.AppID() == gameIDOther.AppID();
}

CRunningGames::CRunningGames( CUser &user ) : CUserPart( user ), m_user( user ) {}

int CRunningGames::FindClientGame( CGameID gameID, uint32 unIPServer, uint16 usPortServer ) const
{
	bool bAnyApp = !gameID.IsValid();
	int iLastSame = -1;
	for ( int i = 0; i < Count(); i++ )
	{
		const CClientGame &game = m_VecClientGame[i];
		bool bSame = BSameGame( game.m_gameID, gameID );
		if ( ( bSame || bAnyApp ) && game.m_server.BHasAddress( unIPServer, usPortServer ) )
			return i;
		if ( bSame )
			iLastSame = i;
	}
	return iLastSame;
}

const CClientGame *CRunningGames::FindGameOnServer() const
{
	const CClientGame *pGame =
		std::ranges::find_if( *this, []( const CClientGame &game ) { return game.m_server.m_tavokID.IsValid(); } );
	return pGame != end() ? pGame : NULL;
}

CGameID CRunningGames::GetCurrentGameID() const
{
	if ( const CClientGame *pGame = FindGameOnServer() )
		return pGame->m_gameID;
	return Count() > 0 ? m_VecClientGame[0].m_gameID : CGameID();
}

CTavokID CRunningGames::GetCurrentGameServerID() const
{
	const CClientGame *pGame = FindGameOnServer();
	return pGame ? pGame->m_server.m_tavokID : CTavokID();
}

bool CRunningGames::AddGameForPipe(
	uint32 unProcessID, CGameID gameID, const char *pchExtraInfo, const char *pchCommandLine, HTavokPipe hPipe )
{
	AssertAs( m_user.GetTavokID().BIndividualAccount(), "GetTavokID().BIndividualAccount()" );
	int cGamesBefore = Count();
	UpdateClientGame( { gameID, unProcessID, pchExtraInfo, pchCommandLine, hPipe } );
	const bool bAdded = Count() != cGamesBefore;
	if ( bAdded )
	{
		PostRunningChanged( gameID, unProcessID, false );
		StartPlaySession( gameID.AppID() );
		StartWatchingProcess( unProcessID );
	}

	// An installer has an engine of its own. If its environment names the app that it updates, it must not wait for its own end.
	if ( unProcessID != ThreadGetCurrentProcessId() )
		m_user.GetAppManager().SetAppRunning( gameID.AppID(), true );
	return bAdded;
}

// A mod runs on its app's program, which knows only the app id. That must not turn the record back into the plain app.
static bool BUpdateGameID( CClientGame &game, CGameID gameID )
{
	bool bIsModOfApp = game.m_gameID.GetType() == k_EGameIDTypeMod && game.m_gameID.AppID() == gameID.AppID();
	return gameID.IsValid() && !bIsModOfApp && BChange( game.m_gameID, gameID );
}

static void UpdateProcess( CClientGame &game, uint32 unProcessID )
{
	if ( unProcessID == 0 || unProcessID == game.m_unProcessID || unProcessID == ThreadGetCurrentProcessId() )
		return;
	StopWatchingProcess( std::exchange( game.m_unProcessID, unProcessID ) );
	StartWatchingProcess( unProcessID );
}

// Returns whether the server was a different one before. Forgets the players of the former server, because the user knew them
// only through it. They are recorded as players of this game, so call it while the game is still listed.
static bool BChangeServer( CUser &user, CClientGame &game, const GameServerInfo_t &server )
{
	const CTavokID tavokIDFormer = game.m_server.m_tavokID;
	if ( tavokIDFormer.BGameServerAccount() && tavokIDFormer != server.m_tavokID )
		user.UserFriends().RemoveClFriendSource( tavokIDFormer );
	return BChange( game.m_server, server );
}

bool CRunningGames::UpdateClientGame( const ClientGameUpdate_t &update )
{
	int iGame = FindClientGame( update.m_gameID, update.m_server.m_unIP, update.m_server.m_usPort );
	bool bChanged = iGame < 0;
	if ( bChanged )
	{
		iGame = m_VecClientGame.AddToTail();
		m_VecClientGame[iGame].Init( update.m_unProcessID );
		m_user.GetGameCoordinator().RegisterApp( update.m_gameID.AppID() );
	}

	CClientGame &game = m_VecClientGame[iGame];
	bChanged |= BUpdateGameID( game, update.m_gameID );
	if ( update.m_pchExtraInfo )
		bChanged |= BChange( game.m_strExtraInfo, Cut( update.m_pchExtraInfo, k_cchMaxExtraInfo ) );
	if ( update.m_pchCommandLine )
		game.m_strCommandLine = Cut( update.m_pchCommandLine, k_cchMaxCommandLine );
	if ( update.m_hPipe != k_hTavokPipeInvalid )
		game.m_hPipe = update.m_hPipe;
	UpdateProcess( game, update.m_unProcessID );
	if ( !update.m_server.BHasAddress( 0, 0 ) || update.m_server.m_tavokID != CTavokID() )
	{
		bChanged |= BChangeServer( m_user, game, update.m_server );
		bChanged |= BChangeBytes( game.m_Token, update.m_token );
	}
	else if ( update.m_server.m_bAdvertised && game.m_server.m_bAdvertised )
	{
		bChanged |= BChangeServer( m_user, game, {} );
	}
	if ( !bChanged )
		return false;

	Msg( "Game update: AppID %u \"%s\", ProcID %u, IP %s:%u\n", game.m_gameID.AppID(), game.m_strExtraInfo.Get(),
		game.m_unProcessID, PchNameFromIP( game.m_server.m_unIP ), game.m_server.m_usPort );
	ScheduleGamesPlayedUpdate();
	return true;
}

void CRunningGames::RemoveClientGame( int iGame )
{
	BChangeServer( m_user, m_VecClientGame[iGame], {} );
	CClientGame game = std::move( m_VecClientGame[iGame] );
	m_VecClientGame.Remove( iGame );

	// The tickets of a mod are recorded under its app, because a pipe has only an app id.
	m_user.GetSessionTickets().EndAuthSessionsForPipe( CGameID::FromAppID( game.m_gameID.AppID() ), game.m_hPipe );
	PostRunningChanged( game.m_gameID, game.m_unProcessID, true );
	EndPlaySession( game.m_gameID.AppID() );
	Msg( "Game removed: AppID %u \"%s\", ProcID %u \n", game.m_gameID.AppID(), game.m_strExtraInfo.Get(), game.m_unProcessID );
	StopWatchingProcess( game.m_unProcessID );
	m_user.GetAppManager().SetAppRunning( game.m_gameID.AppID(), false );
	if ( game.m_gameID.IsValid() )
		m_user.UserStats()->StartStoreStatsJob( m_user.GetTavokID(), game.m_gameID, true, false );
	m_user.GetGameCoordinator().UnregisterApp( game.m_gameID.AppID() );
	ScheduleGamesPlayedUpdate();
}

void CRunningGames::RemoveGameOfProcess( uint32 unProcessID )
{
	for ( int i = Count() - 1; i >= 0; i-- )
	{
		if ( m_VecClientGame[i].m_unProcessID == unProcessID )
			return RemoveClientGame( i );
	}
}

// A game that named a game server but never registered is known only by its pipe.
static bool BProcessHasEnded( const CUser &user, CClientGame &game )
{
	if ( game.m_unProcessID == 0 )
		return game.m_hPipe != k_hTavokPipeInvalid && !user.BHasServerPipe( game.m_hPipe );

	uint32 msNow = Plat_MSTime();
	if ( msNow - game.m_msLastIsRunningCheck < k_msLivenessCheckInterval )
		return false;
	game.m_msLastIsRunningCheck = msNow;
	return !ThreadIsProcessActive( game.m_unProcessID );
}

// The record follows the process that registered last. If that was an editor or a second copy, the game itself takes it over.
static bool BPassToOtherProcess( const CUser &user, CClientGame &game )
{
	const CServerPipe *pServerPipe = GTavokEngine().FindPipeOfApp( game.m_gameID.AppID(), user );
	if ( !pServerPipe )
		return false;
	game.m_hPipe = pServerPipe->GetHandle();
	UpdateProcess( game, pServerPipe->GetClientProcessID() );
	return true;
}

// The engine starts a new overlay for a game that has none. After five crashes the dead id stays, which stops that.
static void ReleaseDeadOverlay( CClientGame &game )
{
	if ( game.m_unOverlayProcessID == 0 || game.m_cOverlayRestarts >= k_cMaxOverlayRestarts )
		return;
	if ( ThreadIsProcessActive( game.m_unOverlayProcessID ) || !ThreadIsProcessActive( game.m_unProcessID ) )
		return;
	game.m_unOverlayProcessID = 0;
	game.m_cOverlayRestarts++;
}

bool CRunningGames::CheckGamesAlive()
{
	for ( int i = Count() - 1; i >= 0; i = std::min( i, Count() ) - 1 )
	{
		CClientGame &game = m_VecClientGame[i];
		if ( !BProcessHasEnded( m_user, game ) )
			ReleaseDeadOverlay( game );
		else if ( !BPassToOtherProcess( m_user, game ) )
			RemoveClientGame( i );
	}
	return Count() > 0;
}

bool CRunningGames::SignalGamesToShutDown()
{
	bool bPosted = false;
	for ( const CClientGame &game : m_VecClientGame )
		bPosted |= m_user.PostCallbackToPipe( game.m_hPipe, TavokShutdown_t() );
	return bPosted;
}

void CRunningGames::PostRunningChanged( CGameID gameID, uint32 unProcessID, bool bEnded )
{
	m_user.PostCallbackToUI( GameRunningChanged_t{ gameID.AppID(), unProcessID, bEnded, gameID.ToUint64() } );
}

void CRunningGames::StartPlaySession( AppId_t nAppID )
{
	AccountValues_t &account = m_user.GetAccountValues();
	if ( !account.FindMinutesPlayed( nAppID ) )
		account.m_vecAppMinutesPlayed.AddToTail( { nAppID } );
	account.FindMinutesPlayed( nAppID )->m_rtimeSessionStart = CRTime::RTime32TimeCur();
}

void CRunningGames::EndPlaySession( AppId_t nAppID )
{
	AppMinutesPlayed_t *pPlayed = m_user.GetAccountValues().FindMinutesPlayed( nAppID );
	if ( !pPlayed || pPlayed->m_rtimeSessionStart == k_RTime32Nil )
		return;

	uint32 cMinutes = pPlayed->GetMinutesOfSession();
	pPlayed->m_cMinutesForever += cMinutes;
	pPlayed->m_cMinutesLastTwoWeeks += cMinutes;
	pPlayed->m_rtimeSessionStart = k_RTime32Nil;
	m_user.PostCallbackToUI( AppMinutesPlayedChanged_t{ nAppID } );
}

void CRunningGames::SetGameServerTavokID( CGameID gameID, CTavokID tavokIDOld, CTavokID tavokIDNew )
{
	int iGame = FindClientGame( gameID );
	if ( iGame < 0 || ( tavokIDOld.IsValid() && tavokIDOld != m_VecClientGame[iGame].m_server.m_tavokID ) )
		return;

	GameServerInfo_t server = m_VecClientGame[iGame].m_server;
	server.m_tavokID = tavokIDNew;
	BChangeServer( m_user, m_VecClientGame[iGame], server );
	ScheduleGamesPlayedUpdate();
}

void CRunningGames::UpdateGameServerTavokID( CGameID gameID, const GameServerInfo_t &server, std::span< const uint8 > token )
{
	for ( CClientGame &game : m_VecClientGame )
	{
		if ( game.m_gameID == gameID && game.m_server.BHasAddress( server.m_unIP, server.m_usPort ) &&
			std::ranges::equal( game.m_Token, token ) )
			game.m_server.m_tavokID = server.m_tavokID;
	}
}

bool CRunningGames::BLeaveGameServer( uint32 unIPServer, uint16 usPortServer )
{
	int iGame = FindClientGame( CGameID(), unIPServer, usPortServer );
	if ( iGame < 0 )
		return false;
	BChangeServer( m_user, m_VecClientGame[iGame], {} );
	ScheduleGamesPlayedUpdate();
	return true;
}

void CRunningGames::SetGameDataBlob( CGameID gameID, const void *pvData, uint32 cubData )
{
	int iGame = FindClientGame( gameID );
	if ( iGame >= 0 && BChangeBytes( m_VecClientGame[iGame].m_vecDataBlob, { static_cast< const uint8 * >( pvData ), cubData } ) )
		ScheduleGamesPlayedUpdate();
}

void CRunningGames::SetGameRichPresenceConnect( AppId_t nAppID, uint32 unValue )
{
	for ( CClientGame &game : m_VecClientGame )
	{
		if ( game.m_gameID.AppID() == nAppID && BChange( game.m_unRichPresenceConnect, unValue ) )
			ScheduleGamesPlayedUpdate();
	}
}

void CRunningGames::ScheduleGamesPlayedUpdate()
{
	// A game server drops a player whom the service does not see, so the session reconnects sooner while one is played on.
	bool bOnServer = std::ranges::any_of(
		*this, []( const CClientGame &game ) { return game.m_server.m_unIP != 0 || game.m_server.m_tavokID.IsValid(); } );
	m_user.GetCMInterface().SetKeepConnected( bOnServer, false );

	if ( !m_ScheduledSendGamesPlayed.BIsScheduled() )
		m_ScheduledSendGamesPlayed.Schedule( k_cMicroSecGamesPlayedDelay );
}

// A mod that the service knows has an app of its own, which is not the app that it runs on. For any other mod, returns "".
static CUtlString GetModName( CUser &user, CGameID gameID )
{
	AppId_t nModAppID = user.GetAppInfo().GetInternalAppIDFromGameID( gameID );
	return nModAppID != k_uAppIdInvalid ? Cut( user.GetAppInfoValue( nModAppID, "name" ).Get(), k_cchMaxModName ) : CUtlString();
}

void CRunningGames::SendGamesPlayed()
{
	CProtoBufMsg< CMsgClientGamesPlayed > msg( k_EMsgClientGamesPlayedWithDataBlob );
	for ( const CClientGame &game : m_VecClientGame )
	{
		CUtlString strModName;
		if ( game.m_gameID.GetType() == k_EGameIDTypeMod )
			strModName = GetModName( m_user, game.m_gameID );

		CMsgClientGamesPlayed::GamePlayed *pPlayed = msg.Body().add_games_played();
		pPlayed->set_game_id( game.m_gameID.ToUint64() );
		pPlayed->set_game_extra_info( strModName.IsEmpty() ? game.m_strExtraInfo.Get() : strModName.Get() );
		pPlayed->set_process_id( game.m_unProcessID );
		pPlayed->set_tavok_id_gs( game.m_server.m_tavokID.ToUint64() );
		pPlayed->set_game_ip_address( game.m_server.m_unIP );
		pPlayed->set_game_port( game.m_server.m_usPort );
		pPlayed->set_is_secure( game.m_server.m_bSecure );
		pPlayed->mutable_token()->assign( game.m_Token.begin(), game.m_Token.end() );
		if ( !game.m_vecDataBlob.IsEmpty() )
			pPlayed->set_game_data_blob( game.m_vecDataBlob.Base(), game.m_vecDataBlob.Count() );
	}
	m_user.GetCMInterface().BSendProtoBufMsgIfLoggedOn( msg );
}

bool CRunningGames::BSetOverlayPIDForGame( uint32 unGamePID, CGameID gameID, uint32 unOverlayPID )
{
	if ( unGamePID == ThreadGetCurrentProcessId() )
	{
		AssertAs( false, "CUser::BSetOverlayPIDForGame: passed own procID as game procID" );
		unGamePID = 0;
	}

	CClientGame *pGame = std::ranges::find_if(
		m_VecClientGame, [&]( const CClientGame &game ) { return game.m_gameID == gameID && game.m_unProcessID == unGamePID; } );
	if ( pGame == m_VecClientGame.end() )
		pGame = FindGame( m_VecClientGame, &CClientGame::m_gameID, gameID );
	if ( !pGame )
		return false;

	pGame->m_unProcessID = unGamePID;
	pGame->m_unOverlayProcessID = unOverlayPID;
	return true;
}

bool CRunningGames::SetOverlayStateForProcess( uint32 unProcessID, uint32 eState )
{
	CClientGame *pGame = FindGame( m_VecClientGame, &CClientGame::m_unProcessID, unProcessID );
	if ( pGame )
		pGame->m_eOverlayState = eState;
	return pGame != NULL;
}

uint32 CRunningGames::GetOverlayStateForProcess( uint32 unProcessID ) const
{
	const CClientGame *pGame = FindGame( m_VecClientGame, &CClientGame::m_unProcessID, unProcessID );
	return pGame ? pGame->m_eOverlayState : 0;
}

uint32 CRunningGames::GetProcessIDForPipe( HTavokPipe hPipe ) const
{
	const CClientGame *pGame = FindGame( m_VecClientGame, &CClientGame::m_hPipe, hPipe );
	return pGame ? pGame->m_unProcessID : 0;
}

const CUtlVector< uint32 > *CRunningGames::GetGameProcessIDs( CGameID gameID ) const
{
	const CClientGame *pGame = FindGame( m_VecClientGame, &CClientGame::m_gameID, gameID );
	return pGame ? &pGame->m_vecProcessIDs : NULL;
}

bool CRunningGames::AddGameProcessID( CGameID gameID, uint32 unProcessID )
{
	CClientGame *pGame = FindGame( m_VecClientGame, &CClientGame::m_gameID, gameID );
	if ( pGame )
		pGame->m_vecProcessIDs.AddToTail( unProcessID );
	return pGame != NULL;
}

void CRunningGames::Print() const
{
	for ( const CClientGame &game : m_VecClientGame )
	{
		Msg( " - AppID %u, GameID %s, ProcessID %u, IP:Port %s:%u \n   commandline \"%s\" \n   extra info \"%s\"  \n"
			 "   dwLastIsRunningCheck %u \n",
			game.m_gameID.AppID(), game.m_gameID.FormatText(), game.m_unProcessID, PchNameFromIP( game.m_server.m_unIP ),
			game.m_server.m_usPort, game.m_strCommandLine.Get(), game.m_strExtraInfo.Get(), game.m_msLastIsRunningCheck );
	}
}

DEFINE_VALIDATE( CRunningGames, m_VecClientGame )

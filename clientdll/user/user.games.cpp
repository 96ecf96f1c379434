#include "clientdll/user/user.internal.h"

// The bit of an app's "check_ipc_appid" that refuses a pipe unless the app is running already.
static constexpr int k_nCheckIPCAppIDMustBeRunning = 2;

static void PrintRunningGamesCommand( uintptr_t, CConCommandArgs &, ConCommand * )
{
	GTavokEngine().RunOnMainLoop( [] {
		if ( CUser *pUser = GTavokEngine().FindFirstClientUser() )
			pUser->GetRunningGames().Print();
	} );
}
static ConCommand s_commandGamesRunning(
	"games_running", PrintRunningGamesCommand, "displays information about running games tracked by Tavok " );

CGameID CUser::GetRunningGameID( uint32 iGame )
{
	return iGame < NumGamesRunning() ? m_runningGames.GetClientGame( iGame ).m_gameID : CGameID();
}

bool CUser::BGetAppMinutesPlayed( AppId_t nAppID, int32 *pcMinutesForever, int32 *pcMinutesLastTwoWeeks )
{
	const AppMinutesPlayed_t *pPlayed = m_account.FindMinutesPlayed( nAppID );
	if ( !pPlayed )
		return false;

	*pcMinutesForever = pPlayed->m_cMinutesForever + pPlayed->GetMinutesOfSession();
	*pcMinutesLastTwoWeeks = pPlayed->m_cMinutesLastTwoWeeks + pPlayed->GetMinutesOfSession();
	return true;
}

bool CUser::BIsAppOverlayEnabled( AppId_t nAppID )
{
	auto BSwitchedOff = [this]( EUserConfigSection eSection, const char *pchKey ) {
		int32 nEnabled = 0;
		return BGetUserConfigInt( eSection, pchKey, &nEnabled ) && nEnabled == 0;
	};
	if ( BSwitchedOff( k_EUserConfigSectionSystem, "EnableGameOverlay" ) ||
		BSwitchedOff( k_EUserConfigSectionApps, CFormatBuffer< 32 >( "%d\\OverlayAppEnable", int32( nAppID ) ) ) )
		return false;
	return nAppID == k_uAppIdInvalid || Q_atoi( GetAppInfoValue( nAppID, "extended/DisableOverlay" ) ) != 1;
}

bool CUser::BGetGuideURL( AppId_t nAppID, char *pchURL, int32 cchURL )
{
	if ( !m_licenses.BOwnsAppOrDepot( nAppID ) )
		return false;

	CUtlString strURL = GetAppInfoValue( nAppID, "extended/GuideURL" );
	Q_strncpy( pchURL, strURL, cchURL );
	return !strURL.IsEmpty();
}

bool CUser::BCheckIPCAppID( CGameID gameID )
{
	int nChecks = Q_atoi( GetAppInfoValue( gameID.AppID(), "config/check_ipc_appid" ) );
	return !( nChecks & k_nCheckIPCAppIDMustBeRunning ) || BIsGameRunning( CGameID::FromAppID( gameID.AppID() ) );
}

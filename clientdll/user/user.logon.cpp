#include "clientdll/cloud/clientcloudschedule.h"
#include "clientdll/cloud/userremotestorage.h"
#include "clientdll/content/download/csinterface.h"
#include "clientdll/gameserver/gamecoordinator.h"
#include "clientdll/p2p/clientnetworkingapi.h"
#include "clientdll/screenshots/userscreenshots.h"
#include "clientdll/user/user.internal.h"
#include "clientdll/friends/userfriends.h"
#include "clientdll/workshop/subscribedfilemanager.h"
#include "common/settings/deployment.h"

// The id that a person's account has until the logon response brings its account id.
CTavokID CUser::GetProvisionalTavokID() const
{
	return CTavokID( 0, GTavokEngine().GetConnectedUniverse(), k_EAccountTypeIndividual );
}

// The user's stores stay with the account that they were loaded for, so they are saved and unloaded when that changes.
void CUser::SetSessionAccount( CTavokID tavokID )
{
	if ( tavokID != GetTavokID() )
		GetConfigStore().FlushToDisk( true );
	GetCMInterface().SetTavokID( tavokID );
	GetParts().TurnTo( GetTavokID() );
	ClaimCloudStorage();
}

// The roaming store can be used as soon as the session has an id, and must not find another account's cloud files then.
void CUser::ClaimCloudStorage()
{
	if ( !m_pRemoteStorage->BClaimForCurrentAccount() )
		return;

	m_pScreenshots->OnAccountChanged();
	m_pCloudSchedule->ResetThrottles();
	m_pRemoteStorage->LoadLocalFileInfoCache( g_AppIDClient.GetInt() );
}

void CUser::LogOn( bool, CTavokID tavokID )
{
	// A session that is ending would refuse the logon. Without a network, that could take ten seconds.
	if ( GetCMInterface().GetSessionState() >= k_ESessionStateLoggingOff )
		GetCMInterface().LogOff();

	// Older games call LogOn although the account is logged on. The live session must keep its id and its state.
	if ( GetCMInterface().GetSessionState() <= k_ESessionStateHeldBack )
	{
		m_pUserFriends->OnLogOnStarted();
		SetSessionAccount( tavokID );
		LoadAccount();
		TellHostCrashHandler( tavokID );
		m_bGuardCodeTried = true;
	}
	GetCMInterface().LogOn();
}

void CUser::LogOnWithPassword( bool bInteractive, const char *pchAccountName, const char *pchPassword )
{
	if ( !GetCMInterface().BAccountInUse() )
	{
		SetSessionAccountName( pchAccountName );
		GetCMInterface().SetPassword( pchPassword );
		ForgetLoginKey();
	}
	LogOn( bInteractive, GetProvisionalTavokID() );
}

void CUser::LogOnAndCreateNewTavokAccountIfNeeded( bool bInteractive )
{
	if ( !GetCMInterface().BAccountInUse() )
	{
		SetSessionAccountName( "" );
		GetCMInterface().SetPassword( "" );
		GetCMInterface().SetCreateAccountIfNeeded();
	}
	LogOn( bInteractive, GetProvisionalTavokID() );
}

void CUser::LogOnAsAnonymousUser( const char *pchAccountName )
{
	// As in LogOn, a live session keeps its account. The interface refuses the second logon.
	if ( GetCMInterface().GetSessionState() <= k_ESessionStateHeldBack )
	{
		m_heldMessages.DropAll();
		SetSessionAccount( CTavokID( 0, 0, GTavokEngine().GetConnectedUniverse(), k_EAccountTypeAnonUser ) );
		GetCMInterface().SetAccountName( pchAccountName );
		GetCMInterface().SetTavok2Ticket( NULL, 0 );
	}
	GetCMInterface().LogOn();
}

void CUser::LogOff()
{
	m_pCloudSchedule->Stop();
	CBaseUser::LogOff();
	GetParts().Tell( &CUserPart::OnSignedOut );
}

// Reads what is stored for the session's account. Nothing is stored for the provisional id.
void CUser::LoadUserConfig()
{
	if ( !GetTavokID().BIndividualAccount() || GetAccountID() == 0 )
		return;

	ClaimCloudStorage();
	m_favorites.LoadFavorites();
	m_pDownloadManager->LoadDownloadRates();
	m_pRemoteStorage->LoadLocalFileInfoCache( g_AppIDClient.GetInt() );
	GetParts().Tell( &CUserPart::LoadAccount );
}

// Prepares a logon of the session's account, as far as its id is known.
void CUser::LoadAccount()
{
	m_unAccountIDLoaded = 0;
	LoadUserConfig();
	if ( !GetTavokID().BIndividualAccount() || !GetTavokID().IsValid() )
		return;

	m_unAccountIDLoaded = GetAccountID();
	m_pUserFriends->FindOrCreateClFriend( GetTavokID() )->ClearRelationship();
}

// If the values belong to another account than the session's, drops them.
void CUser::ClaimAccountValues()
{
	bool bKeepEmail = std::exchange( m_bEmailSetSinceLogoff, false );
	if ( m_account.m_tavokID.IsValid() && m_account.m_tavokID.GetAccountID() != GetAccountID() )
	{
		AccountValues_t former = std::exchange( m_account, {} );
		if ( bKeepEmail )
			m_account.m_sEmail = former.m_sEmail;
		SetCurrentSessionToken( 0 );
		DropIssuedAuthTickets();
		GetClientNetworkingAPI().EndConnections();
	}
	m_account.m_tavokID = GetTavokID();
}

void CUser::OnLogonAccepted()
{
	if ( !GetTavokID().BIndividualAccount() )
		return;

	ClaimAccountValues();
	GetParts().TurnTo( GetTavokID() );
	m_heldMessages.DropOtherAccounts( GetTavokID() );

	// At a first logon, and after a refused one, LogOn did not know the account's id.
	if ( m_unAccountIDLoaded != GetAccountID() )
	{
		GetConfigStore().FlushToDisk( true );
		LoadAccount();
	}
	m_pUserFriends->OnLogonAccepted();
}

void CUser::OnTavokServersConnected( TavokServersConnected_t * )
{
	if ( GetTavokID().GetEAccountType() == k_EAccountTypeAnonUser )
		return;

	Assert( BLoggedOn() );
	m_heldMessages.SendAll();
	if ( BHasChatDestination() )
		m_pUserFriends->ChangeStatus();
	SendUIMode();
	m_pCloudSchedule->Start();
}

void CUser::OnLoggedOn()
{
	m_VecConnectToken.RemoveAll();
	if ( GetTavokID().BAnonAccount() )
	{
		if ( BUsePICS() )
			m_licenses.GrantAnonymousLicense();
		return;
	}

	CSubscribedFileManager &subscribedFiles = m_pRemoteStorage->GetSubscribedFileManager();
	subscribedFiles.ScheduleFirstEnumeration();
	subscribedFiles.RetryFailedDownloads();
	if ( BIsAnyGameRunning() )
		m_runningGames.ScheduleGamesPlayedUpdate();

	// A new session knows none of the user's tickets, and a list that fell due while the user was logged off was dropped.
	if ( !m_bAuthListSent && ( BHasClientAuthInstances() || GetCMInterface().BHasAvailableServices() ) )
	{
		ScheduleClientAuthListUpdate( false );
		m_bAuthListSent = true;
	}
}

void CUser::OnTavokServersDisconnected( TavokServersDisconnected_t * )
{
	m_bAuthListSent = false;
}

CTavokID CUser::GetConsoleTavokID()
{
	return GetCMInterface().GetConsoleTavokID();
}

bool CUser::GetEmailDomainFromLogonFailure( char *pchDomain, int32 cchDomain )
{
	Q_strncpy( pchDomain, GetCMInterface().GetEmailDomain(), cchDomain );
	return true;
}

bool CUser::BIsBehindNAT()
{
	return GetCMInterface().GetPublicIP() != GetCMInterface().GetPrivateIP();
}

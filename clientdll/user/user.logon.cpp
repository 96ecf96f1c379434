#include "clientdll/cloud/clientcloudschedule.h"
#include "clientdll/cloud/userremotestorage.h"
#include "clientdll/user/base/sessiontickets.h"
#include "clientdll/user/user.internal.h"
#include "clientdll/friends/userfriends.h"
#include "clientdll/workshop/userworkshop.h"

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
	ClaimAccount();
}

// Call it when the session has been given an id, and the stores have been saved. Drops what belongs to a former account, and
// reads what is stored for this one.
void CUser::ClaimAccount()
{
	if ( GetParts().BTurnTo( GetTavokID() ) )
	{
		const AccountValues_t former = std::exchange( m_account, {} );
		if ( m_bEmailSetSinceLogoff )
			m_account.m_sEmail = former.m_sEmail;
		SetCurrentSessionToken( 0 );
	}
	LoadUserConfig();
}

// Reads what is stored for the session's account, unless the parts have it. Nothing is stored for the provisional id.
void CUser::LoadUserConfig()
{
	if ( !GetTavokID().BIndividualAccount() || GetAccountID() == 0 || GetAccountID() == m_unAccountIDLoaded )
		return;

	m_unAccountIDLoaded = GetAccountID();
	GetParts().Tell( &CUserPart::LoadAccount );
	m_pUserFriends->FindOrCreateClFriend( GetTavokID() )->ClearRelationship();
}

void CUser::LogOn( bool, CTavokID tavokID )
{
	// Older games call LogOn although the account is logged on.
	if ( GetCMInterface().BMakeReadyForLogOn() )
	{
		m_pUserFriends->OnLogOnStarted();
		m_unAccountIDLoaded = 0;  // each logon reads it anew
		SetSessionAccount( tavokID );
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
		GetTavokIDForAccountName( pchAccountName );  // the session may be connecting with the id of another account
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
	if ( GetCMInterface().BMakeReadyForLogOn() )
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
	CBaseUser::LogOff();
	GetParts().Tell( &CUserPart::OnSignedOut );
}

void CUser::OnLogonAccepted()
{
	if ( !GetTavokID().BIndividualAccount() )
		return;

	// At a first logon, and after a refused one, the service's response brings the account's id.
	if ( m_unAccountIDLoaded != GetAccountID() )
	{
		GetConfigStore().FlushToDisk( true );
		ClaimAccount();
	}
	m_bEmailSetSinceLogoff = false;
	m_heldMessages.DropOtherAccounts( GetTavokID() );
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
	GetSessionTickets().OnLoggedOn();
	if ( GetTavokID().BAnonAccount() )
	{
		if ( BUsePICS() )
			m_licenses.GrantAnonymousLicense();
		return;
	}

	CSubscribedFileManager &subscribedFiles = m_pWorkshop->GetSubscribedFileManager();
	subscribedFiles.ScheduleFirstEnumeration();
	subscribedFiles.RetryFailedDownloads();
	if ( BIsAnyGameRunning() )
		m_runningGames.ScheduleGamesPlayedUpdate();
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

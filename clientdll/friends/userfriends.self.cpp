// The user's own name and state, auto-away, and signing in to friends.

#include "clientdll/friends/userfriends.internal.h"
#include "clientdll/user/base/clientjob.h"
#include "common/ids/namechecks.h"
#include "common/messages/msgprotobuf.h"
#include "core1/zprofscope.h"
#include "tavokmessages_clientserver.pb.h"

namespace
{
constexpr uint32 k_cSecIdleUntilAway = 300;
constexpr uint32 k_cSecIdleUntilSnooze = 7200;

// Posts the result of a change of name. If it is not given a result, it sends the name and waits for the service's answer.
class CAPIJobSetPersonaName : public CAPIJob
{
public:
	CAPIJobSetPersonaName( CUser *pUser, std::optional< EResult > eResult )
		: CAPIJob( pUser, "CAPIJobSetPersonaName" ), m_eResult( eResult )
	{}

private:
	bool BYieldingRunAPIJob() override
	{
		const EResult eResult = m_eResult ? *m_eResult : YieldingSendName();
		const bool bSuccess = eResult == k_EResultOK || eResult == k_EResultDuplicateRequest;
		PostAPIResult( SetPersonaNameResponse_t{
			.m_bSuccess = bSuccess, .m_bLocalSuccess = bSuccess || eResult == k_EResultNotLoggedOn, .m_eResult = eResult } );

		if ( !m_msgReply.Body().player_name().empty() )
			m_pUser->UserFriends().AdoptPersonaName( m_msgReply.Body().player_name().c_str() );
		return true;
	}

	EResult YieldingSendName()
	{
		// Since the call, a change of state may have sent the name without asking for an answer.
		const EResult eSent =
			m_pUser->GetCMInterface().ChangeStatus( m_pUser->UserFriends().GetPersonaState(), m_sName, true, GetJobID() );
		if ( eSent != k_EResultOK )
			return eSent;
		if ( BYieldingWaitForReply( &m_msgReply, k_EMsgClientPersonaChangeResponse ) )
			return m_msgReply.Body().has_result() ? EResult( m_msgReply.Body().result() ) : k_EResultFail;

		m_msgReply.Body().Clear();  // a damaged reply may have left a name
		return k_EResultTimeout;
	}

	const std::optional< EResult > m_eResult;
	const CUtlString m_sName = m_pUser->UserFriends().GetPersonaName();  // the service may tell another one before the job runs
	CProtoBufMsg< CMsgPersonaChangeResponse > m_msgReply;
};
}  // namespace

TavokAPICall_t CUserFriends::SetPersonaNameEx( const char *pchName, bool bNeedAPICall )
{
	auto Finish = [&]( EResult eResult ) {
		return bNeedAPICall ? m_pUser->StartAPIJob( new CAPIJobSetPersonaName( m_pUser, eResult ) ) : 0;
	};
	if ( !pchName || !*pchName )
		return Finish( k_EResultInvalidName );
	if ( !BPassFriendsActionGate() )
		return Finish( k_EResultLimitExceeded );
	if ( BChatRestricted() )
		return Finish( k_EResultInsufficientPrivilege );

	if ( !BTakePersonaName( pchName, BMarkPersonaNameChosen() ) )
		return Finish( k_EResultDuplicateRequest );
	if ( !m_pUser->BLoggedOn() )
		m_state.m_bNameChosenLoggedOff = true;
	else if ( m_state.m_eNextAccountName == k_EAccountNameTakeAndSend )
		m_state.m_eNextAccountName = k_EAccountNameIgnore;

	if ( bNeedAPICall )
		return m_pUser->StartAPIJob( new CAPIJobSetPersonaName( m_pUser, std::nullopt ) );

	// Another computer may have changed the name since this client last sent it, so even the same name is news.
	ChangeStatus( true );
	return 0;
}

void CUserFriends::AdoptPersonaName( const char *pchName )
{
	BTakePersonaName( pchName, BMarkPersonaNameChosen() );
}

void CUserFriends::OnOwnNameReported( const char *pchName )
{
	if ( *pchName )
		BTakePersonaName( pchName, false );
}

void CUserFriends::OnLogonAccepted()
{
	const bool bChosen = std::exchange( m_state.m_bNameChosenLoggedOff, false );
	m_state.m_eNextAccountName = bChosen ? k_EAccountNameIgnore : k_EAccountNameTakeAndSend;
}

void CUserFriends::OnAccountNameReceived( const char *pchName )
{
	const EAccountName eName = std::exchange( m_state.m_eNextAccountName, k_EAccountNameTake );
	if ( !*pchName )
		return SetDefaultPersonaName();
	if ( eName == k_EAccountNameIgnore )
		return;

	AdoptPersonaName( pchName );
	if ( eName == k_EAccountNameTakeAndSend && m_pUser->BHasChatDestination() )
		ChangeStatus();
}

void CUserFriends::SetDefaultPersonaName()
{
	// An account message without a name can be a mere update.
	if ( !m_state.m_sPersonaName.IsEmpty() && m_state.m_sPersonaName != k_szUnknownName )
		return;

	const CUtlString &sEmail = m_pUser->GetAccountValues().m_sEmail;
	if ( sEmail.IsEmpty() )
	{
		BTakePersonaName( k_szUnknownName, false );
		return;
	}

	char rgchName[64];
	CopyString( rgchName, sEmail );
	rgchName[strcspn( rgchName, "@" )] = '\0';
	if ( BTakePersonaName( rgchName, false ) )
		ChangeStatus();
}

bool CUserFriends::IsPersonaNameSet()
{
	return m_pUser->GetAccountFlags() & k_EAccountFlagsPersonaSet;
}

// Returns true if the account had only a default name until now.
bool CUserFriends::BMarkPersonaNameChosen()
{
	const bool bFirst = !IsPersonaNameSet();
	m_pUser->SetAccountFlags( m_pUser->GetAccountFlags() | k_EAccountFlagsPersonaSet );
	return bFirst;
}

// Changes the name on this client. Returns false if it is the present name, unless that was only a default.
bool CUserFriends::BTakePersonaName( const char *pchName, bool bFirstChosenName )
{
	CUtlString sName = pchName;
	BSanitizePersonaName( &sName );
	if ( !BUpdate( m_state.m_sPersonaName, sName ) && !bFirstChosenName )
		return false;

	const CTavokID tavokID = m_pUser->GetTavokID();
	if ( tavokID.IsValid() )
	{
		m_pUser->PostCallbackToAll( PersonaStateChange_t{ tavokID, k_EPersonaChangeName } );
		if ( ClFriend_t *pSelf = FindClFriend( tavokID ) )
		{
			pSelf->m_sPersonaName = sName;
			AddPersonaNameHistory( pSelf->m_TavokID, sName );
		}
	}
	m_pUser->SetUserConfigString( k_EUserConfigSectionFriends, "PersonaName", sName );
	return true;
}

void CUserFriends::SetFacebookInfo( uint64 ulFacebookID, const char *pchFacebookName )
{
	Assert( ulFacebookID != 0 );
	m_state.m_ulFacebookID = ulFacebookID;
	m_state.m_sFacebookName = pchFacebookName;
}

bool CUserFriends::NotifyUIOfMenuChange( bool b1, bool b2, bool b3, bool b4 )
{
	m_pUser->PostCallbackToUI( FriendsMenuChange_t{ { b1, b2, b3, b4 } } );
	return true;
}

void CUserFriends::ChangeStatus( bool bForce )
{
	m_pUser->GetCMInterface().ChangeStatus( m_state.m_ePersonaState, GetPersonaName(), bForce );
}

EPersonaState CUserFriends::GetPersonaState()
{
	return m_pUser->BLoggedOn() ? m_state.m_ePersonaState : k_EPersonaStateOffline;
}

void CUserFriends::SetPersonaState( EPersonaState ePersonaState )
{
	if ( BPassFriendsActionGate() )
		SetPersonaStateInternal( ePersonaState, false );
}

void CUserFriends::SetPersonaStateInternal( EPersonaState ePersonaState, bool bAuto )
{
	m_state.m_bAutoAway = bAuto;
	if ( !BUpdate( m_state.m_ePersonaState, ePersonaState ) )
		return;

	ChangeStatus();
	if ( !bAuto )
		m_pUser->SetUserConfigInt( k_EUserConfigSectionFriends, "PersonaStateDesired", ePersonaState );
	if ( ePersonaState == k_EPersonaStateOffline )
		OnFriendsSignOut();
}

void CUserFriends::CheckForAutoAway()
{
	m_AutoAwayTimer.Schedule( k_cMicroSecPerSecond );
	if ( m_pUser->BLoggedOn() )
		ApplyIdleTime( GTavokEngine().GetSecondsSinceComputerActive() );
}

void CUserFriends::ApplyIdleTime( uint32 cSecIdle )
{
	ZPROF_SCOPE( "CUserFriends::CheckForAutoAway", ClientDLL );
	if ( !m_state.m_bAutoAway )
	{
		if ( cSecIdle > k_cSecIdleUntilAway && m_state.m_ePersonaState == k_EPersonaStateOnline )
			SetPersonaStateInternal( k_EPersonaStateAway, true );
	}
	else if ( cSecIdle < k_cSecIdleUntilAway )
		SetPersonaStateInternal( k_EPersonaStateOnline, false );
	else if ( cSecIdle > k_cSecIdleUntilSnooze && m_state.m_ePersonaState == k_EPersonaStateAway )
		SetPersonaStateInternal( k_EPersonaStateSnooze, true );
}

void CUserFriends::OnFriendsSignIn()
{
	// The report can be older than the user's wish to be offline. Joining the rooms again would undo that wish.
	if ( m_state.m_bSignedInToFriends || m_state.m_ePersonaState == k_EPersonaStateOffline )
		return;

	m_chatRooms.RejoinChatRooms();
	m_state.m_bSignedInToFriends = true;
	SendPersonaFeedSubscriptions();
	m_richPresence.OnFriendsSignIn();
	PostOutstandingRequestFriendshipCallbacks();  // those that came while the user was offline
}

void CUserFriends::OnFriendsSignOut()
{
	// An invisible user is not signed in, but sees the players of his game server until the connection ends.
	if ( std::exchange( m_state.m_bSignedInToFriends, false ) || !m_pUser->BLoggedOn() )
	{
		ZPROF_SCOPE( "CUserFriends::OnFriendsSignOut", ClientDLL );
		MarkFriendsOffline();
		m_chatRooms.EmptyChatRooms();
	}
	m_chatRooms.ResetChatRoomsJoinedState();
}

void CUserFriends::MarkFriendsOffline()
{
	for ( const auto &[tavokID, pFriend] : m_state.m_mapFriends )
	{
		pFriend->SetPersonaState( k_EPersonaStateOffline );
		pFriend->SetOnGameServer( false );
		PostPersonaStateCallback( pFriend.get() );
	}

	for ( int i : m_state.m_mapClFriendSources.Indices() )
	{
		const CTavokID tavokIDSource = m_state.m_mapClFriendSources.Key( i );
		if ( tavokIDSource.BGameServerAccount() )
			RemoveClFriendSource( tavokIDSource );
	}
}

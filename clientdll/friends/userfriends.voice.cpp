// The front of the voice system: its life, the calls that are more than a forward, and what it reports back.

#include "clientdll/friends/userfriends.internal.h"
#include "clientdll/p2p/tracker.h"
#include "clientdll/voice/p2pvoicemodule.h"
#include "core1/zprofscope.h"

namespace
{
// LoadVoiceSettings divides by 255, so this default becomes a speaker volume of about 0.502.
constexpr int32 k_nDefaultReceiveVolume = 128;  // of 255
constexpr int32 k_nDefaultPushToTalkKey = 1;

// The default applies only when the read fails. A stored 0 is returned as 0.
int32 GetConfigInt( CUser &user, EUserConfigSection eSection, const char *pchKey, int32 nDefault )
{
	int32 nValue = 0;
	return user.BGetUserConfigInt( eSection, pchKey, &nValue ) ? nValue : nDefault;
}

// Moves the totals of live connections when one takes (+1) or loses (-1) a type. Type 0 is no connection.
void CountConnectionType( CCMInterface &session, int eType, int32 nDelta )
{
	// The total is kept by watching type 0, and the sign is turned round because leaving "no
	// connection" means that a connection was gained. A change from 0 to 2 adds 1 to the total and
	// 1 to relay; from 2 to 1 it moves 1 from relay to direct and leaves the total alone; from 1
	// to 0 it takes 1 from direct and 1 from the total. Types other than 0, 1 and 2 count nowhere.
	if ( eType == 0 )
		session.GetClientStats().AddClientStat( k_EClientStatP2PVoiceConnections, -nDelta );
	else if ( eType == 1 )
		session.GetClientStats().AddClientStat( k_EClientStatP2PConnectionsDirect, nDelta );
	else if ( eType == 2 )
		session.GetClientStats().AddClientStat( k_EClientStatP2PConnectionsRelay, nDelta );
}
}  // namespace

// With voice disabled in the engine the pointer stays null, which is why the methods below test it
// before each use.
void CUserFriends::AttachVoiceSystem()
{
	// A second attach would overwrite the only pointer through which DetachVoiceSystem can release
	// the first system.
	AssertOrReturn( !m_pVoiceSystem );
	if ( GTavokEngine().BP2PVoiceEnabled() )
		m_pVoiceSystem = GetP2PVoiceModule().CreateP2PVoiceSystem( m_pUser, this );
}

void CUserFriends::DetachVoiceSystem()
{
	// The member is cleared before the release begins, so a call that comes back into this object
	// meanwhile finds no voice system instead of one that is being torn down.
	GetP2PVoiceModule().ReleaseP2PVoiceSystem( std::exchange( m_pVoiceSystem, nullptr ) );
}

// Without a voice system this returns before the push-to-talk settings too, so those keep the
// values they had.
void CUserFriends::LoadVoiceSettings()
{
	if ( !m_pVoiceSystem )
		return;
	// The stored volume runs from 0 to 255 and the voice system takes a fraction. The divisor must
	// stay a float: an integer division would turn every value from 0 to 254 into 0.
	SetVoiceSpeakerVolume(
		GetConfigInt( *m_pUser, k_EUserConfigSectionFriends, "VoiceReceiveVolume", k_nDefaultReceiveVolume ) / 255.0f );
	m_state.m_bUsePushToTalk = GetConfigInt( *m_pUser, k_EUserConfigSectionSystem, "UsePushToTalk", 0 ) != 0;
	m_state.m_nPushToTalkKey = GetConfigInt( *m_pUser, k_EUserConfigSectionSystem, "PushToTalkKey", k_nDefaultPushToTalkKey );
}

void CUserFriends::RunFrame()
{
	ZPROF_SCOPE( "UserFriends().RunFrame()", ClientDLL );
	if ( !m_pVoiceSystem )
		return;

	// The library cannot read the keyboard on this platform, so the key counts as held.
	if ( BUpdate( m_bPushToTalkKeyDown, true ) )
		m_pUser->PostCallbackToUI( PushToTalkKeyChanged_t{ true } );

	// Both addresses are read again in each frame, so a change in the CM interface reaches the
	// voice system with the next frame.
	netadr_t adrSTUN, adrRelay;
	m_pUser->GetCMInterface().GetSTUNServerAddress( &adrSTUN );
	m_pUser->GetCMInterface().GetRelayServerAddress( &adrRelay );
	// The first argument is the key state negated. As the key counts as held, it is false here.
	m_pVoiceSystem->RunFrame( !m_bPushToTalkKeyDown, adrSTUN, adrRelay );
}

void CUserFriends::OnP2PIntroducerMessage( CTavokID tavokIDHeader, const MsgClientP2PIntroducerData_t &body )
{
	if ( m_pVoiceSystem )
		m_pVoiceSystem->OnIntroducerMessageReceived( tavokIDHeader, body );
}

// Without a voice system no VoiceCallPlaced_t is posted, so a caller must not wait for one.
void CUserFriends::VoiceCall( CTavokID tavokIDLocal, CTavokID tavokIDFriend )
{
	if ( !m_pVoiceSystem )
		return;

	const HVoiceCall hCall = m_pVoiceSystem->VoiceCall( tavokIDLocal, tavokIDFriend );
	m_pUser->PostCallbackToUI( VoiceCallPlaced_t{ tavokIDLocal, tavokIDFriend, hCall } );
}

// The handle 0 also stands for the lack of a voice system. The local side of the search is this
// user's own ID.
HVoiceCall CUserFriends::FindFriendVoiceChatHandle( CTavokID tavokIDFriend )
{
	return m_pVoiceSystem ? m_pVoiceSystem->FindFriendVoiceChatHandle( m_pUser->GetTavokID(), tavokIDFriend ) : 0;
}

// The ID is ignored: speaking is tracked for each pipe, and the pipe is the one that makes the
// call.
void CUserFriends::SetInGameVoiceSpeaking( CTavokID, bool bSpeaking )
{
	SetPipeSpeaking( GetCallingPipe(), bSpeaking );
}

// The user counts as speaking while at least one pipe does. If pipes 1 and 2 both speak and 1
// stops, the list still holds 2 and the voice system is told true again; when 2 stops as well, the
// list is empty and it is told false.
void CUserFriends::SetPipeSpeaking( HTavokPipe hPipe, bool bSpeaking )
{
	if ( !m_pVoiceSystem )
		return;

	// Removing first keeps each pipe in the list at most once. Otherwise two starts and one stop
	// would leave an entry behind, and the user would go on speaking.
	m_vecInGameVoiceSpeakingPipes.FindAndRemove( hPipe );
	if ( bSpeaking )
		m_vecInGameVoiceSpeakingPipes.AddToTail( hPipe );

	// The state is read before and after the call, so the UI hears only of a real change. Inside
	// the branch the two readings differ, hence !bWasSpeaking is the new state.
	const bool bWasSpeaking = IsInGameVoiceSpeaking();
	m_pVoiceSystem->SetInGameVoiceSpeaking( !m_vecInGameVoiceSpeakingPipes.IsEmpty() );
	if ( IsInGameVoiceSpeaking() != bWasSpeaking )
		m_pUser->PostCallbackToUI( InGameVoiceSpeakingChanged_t{ !bWasSpeaking } );
}

// Writes the same section and key that LoadVoiceSettings reads, and updates the cached copy at
// once, so no reload is needed. Unlike the load, it works without a voice system.
void CUserFriends::SetPushToTalkEnabled( bool bEnable )
{
	m_pUser->SetUserConfigInt( k_EUserConfigSectionSystem, "UsePushToTalk", bEnable );
	m_state.m_bUsePushToTalk = bEnable;
}

void CUserFriends::SetPushToTalkKey( int32 nKey )
{
	m_pUser->SetUserConfigInt( k_EUserConfigSectionSystem, "PushToTalkKey", nKey );
	m_state.m_nPushToTalkKey = nKey;
}

// pchMethod serves only the warning text. While logged off the call ends silently, before the room
// is looked up, so the warning means an unknown room and not a lost connection.
void CUserFriends::SendChatRoomVoiceAction( const char *pchMethod, CTavokID tavokIDChat, CTavokID tavokID, EChatAction eAction )
{
	if ( !m_pUser->BLoggedOn() )
		return;
	if ( GetClChatRoomByTavokID( tavokIDChat ) )
		BSendChatAction( tavokIDChat, tavokID, eAction );
	else
		WarnGame( "%s() passed unknown chat room %s\n", pchMethod, tavokIDChat.FormatText() );
}

void CUserFriends::StartChatRoomVoiceSpeaking( CTavokID tavokIDChat, CTavokID tavokID )
{
	SendChatRoomVoiceAction( "StartChatRoomVoiceSpeaking", tavokIDChat, tavokID, k_EChatActionStartVoiceSpeaking );
}

void CUserFriends::EndChatRoomVoiceSpeaking( CTavokID tavokIDChat, CTavokID tavokID )
{
	SendChatRoomVoiceAction( "EndChatRoomVoiceSpeaking", tavokIDChat, tavokID, k_EChatActionEndVoiceSpeaking );
}

// Built anew from the members' flags at each call; an unknown room gives an empty list. The slot
// methods below all rest on this list, so they agree with each other as long as no flag changes in
// between.
CUtlVector< CTavokID > CUserFriends::ListChatRoomSpeakers( CTavokID tavokIDChat )
{
	CUtlVector< CTavokID > vecSpeakers;
	if ( const ClChatRoom_t *pRoom = GetClChatRoomByTavokID( tavokIDChat ) )
	{
		for ( int i : pRoom->m_mapChatMembers.Slots() )
		{
			if ( pRoom->m_mapChatMembers.Element( i ).m_bVoiceSpeaker )
				vecSpeakers.AddToTail( pRoom->m_mapChatMembers.Key( i ) );
		}
	}
	return vecSpeakers;
}

int32 CUserFriends::GetChatRoomVoiceTotalSlotCount( CTavokID tavokIDChat )
{
	return GetClChatRoomByTavokID( tavokIDChat ) ? ClChatRoom_t::k_cVoiceSlots : 0;
}

int32 CUserFriends::GetChatRoomVoiceUsedSlotCount( CTavokID tavokIDChat )
{
	return ListChatRoomSpeakers( tavokIDChat ).Count();
}

// A slot is only a position in the current list and not a lasting place. With speakers A, B and C,
// slot 1 is B; once A stops, slot 1 is C. An index out of range gives a default ID.
CTavokID CUserFriends::GetChatRoomVoiceUsedSlot( CTavokID tavokIDChat, int32 iSlot )
{
	const CUtlVector< CTavokID > vecSpeakers = ListChatRoomSpeakers( tavokIDChat );
	return vecSpeakers.IsValidIndex( iSlot ) ? vecSpeakers[iSlot] : CTavokID();
}

// For an unknown room this compares 0 < 0, so it has no available slot.
bool CUserFriends::BChatRoomHasAvailableVoiceSlots( CTavokID tavokIDChat )
{
	return GetChatRoomVoiceUsedSlotCount( tavokIDChat ) < GetChatRoomVoiceTotalSlotCount( tavokIDChat );
}

bool CUserFriends::BIsChatRoomVoiceSpeaking( CTavokID tavokIDChat, CTavokID tavokID )
{
	const ClChatMember_t *pMember = GetClChatMember( tavokIDChat, tavokID );
	return pMember && pMember->m_bVoiceSpeaker;
}

// Membership is tested before the voice system, so an unknown room or member is reported as such
// even when there is no voice at all.
int32 CUserFriends::GetChatRoomVoiceStatus( CTavokID tavokIDChat, CTavokID tavokID )
{
	if ( !GetClChatMember( tavokIDChat, tavokID ) )
		return GetClChatRoomByTavokID( tavokIDChat ) ? k_nVoiceStatusUnknownMember : k_nVoiceStatusUnknownRoom;
	return m_pVoiceSystem ? m_pVoiceSystem->GetChatRoomVoiceStatus( tavokIDChat, tavokID ) : k_nVoiceStatusNoVoice;
}

float CUserFriends::GetChatRoomPeakSample( CTavokID tavokIDChat, CTavokID tavokID, bool bIncoming )
{
	return m_pVoiceSystem ? m_pVoiceSystem->GetChatRoomPeakSample( tavokIDChat, tavokID, bIncoming ) : 1.0f;
}

float CUserFriends::GetVoiceMicrophoneVolume()
{
	return m_pVoiceSystem ? m_pVoiceSystem->GetVoiceMicrophoneVolume() : 1.0f;
}

float CUserFriends::GetVoiceSpeakerVolume()
{
	return m_pVoiceSystem ? m_pVoiceSystem->GetVoiceSpeakerVolume() : 1.0f;
}

// This method and the microphone methods below go to the shared voice object, not to
// m_pVoiceSystem, so they do not depend on whether this user has a voice system attached.
void CUserFriends::ReinitAudio()
{
	if ( GetP2PVoiceSingleton() && GetP2PVoiceSingleton()->ReinitAudio() )
		m_pUser->PostCallbackToUI( AudioDeviceChanged_t() );
}

void CUserFriends::SetAutoReflectVoice( bool bReflect )
{
	if ( GetP2PVoiceSingleton() )
		GetP2PVoiceSingleton()->SetAutoReflectVoice( bReflect );
}

// Without the shared object the setting is dropped; nothing here remembers it for later.
void CUserFriends::SetMicBoost( bool bBoost )
{
	if ( GetP2PVoiceSingleton() )
		GetP2PVoiceSingleton()->SetMicBoost( bBoost );
}

// False means either that the boost is off or that there is no shared voice object.
bool CUserFriends::GetMicBoost()
{
	return GetP2PVoiceSingleton() && GetP2PVoiceSingleton()->GetMicBoost();
}

bool CUserFriends::HasHardwareMicBoost()
{
	return GetP2PVoiceSingleton() && GetP2PVoiceSingleton()->HasHardwareMicBoost();
}

const char *CUserFriends::GetMicDeviceName()
{
	return GetP2PVoiceSingleton() ? GetP2PVoiceSingleton()->GetMicDeviceName() : "";
}

void CUserFriends::SendIntroducerMessage( const void *pvData, uint32 cubData )
{
	m_pUser->SendMsgWithPayload( k_EIntroducerRoutingVoice, pvData, cubData );
}

// Nothing about the call is kept here. The UI has to remember hCall to match it with a later
// VoiceCallEnded_t.
void CUserFriends::OnIncomingVoiceCall( HVoiceCall hCall, CTavokID tavokIDRemote, CTavokID tavokIDChat, bool bReply )
{
	m_pUser->PostCallbackToUI( IncomingVoiceCall_t{ hCall, tavokIDRemote, tavokIDChat, bReply } );
}

void CUserFriends::OnVoiceCallEnded( HVoiceCall hCall, uint32 unCode )
{
	m_pUser->PostCallbackToUI( VoiceCallEnded_t{ hCall, unCode } );
}

void CUserFriends::OnVoiceResumeRequested( HVoiceCall hCall )
{
	m_pUser->PostCallbackToUI( VoiceResumeRequested_t{ hCall } );
}

void CUserFriends::OnChatRoomVoiceStatus( CTavokID tavokIDChat, CTavokID tavokIDMember )
{
	m_pUser->PostCallbackToUI( ChatRoomVoiceStatusChanged_t{ tavokIDChat, tavokIDMember } );
}

// Only the side that placed a call reports it.
void CUserFriends::ReportVoiceCallStats( HVoiceCall, const VoiceCallStats_t &stats )
{
	// The test relies on the numeric order of the outcomes: one that is added outside this range
	// goes unreported.
	if ( stats.m_eOutcome < k_EVoiceCallOutcomeConnected || stats.m_eOutcome > k_EVoiceCallOutcomeNoCandidates )
		return;
	const NatTraversalStat_t stat{ { stats.m_eOutcome, stats.m_eLocalNATType, stats.m_eRemoteNATType }, stats.m_ubFlags };
	m_pUser->TrackNatTraversalStat( &stat );
}

// Only the two ignore flags refuse a call. The caller need not be a friend.
bool CUserFriends::BAcceptCallFrom( CTavokID tavokIDRemote )
{
	return !HasFriend( tavokIDRemote, k_EFriendFlagIgnored | k_EFriendFlagIgnoredFriend );
}

// The old type is taken off and the new one added, so a report with two equal types cancels out.
void CUserFriends::OnP2PConnectionTypeChanged( int eNewType, int eOldType )
{
	CountConnectionType( m_pUser->GetCMInterface(), eOldType, -1 );
	CountConnectionType( m_pUser->GetCMInterface(), eNewType, +1 );
}

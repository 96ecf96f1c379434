#include "clientdll/friends/friendsvoice.h"

#include "clientdll/friends/userfriends.internal.h"
#include "clientdll/p2p/tracker.h"
#include "clientdll/voice/p2pvoicemodule.h"
#include "core1/validate.h"
#include "core1/zprofscope.h"

namespace
{
constexpr int32 k_nDefaultReceiveVolume = 128;  // of 255
constexpr int32 k_nDefaultPushToTalkKey = 1;

int32 GetConfigInt( CUser &user, EUserConfigSection eSection, const char *pchKey, int32 nDefault )
{
	int32 nValue = 0;
	return user.BGetUserConfigInt( eSection, pchKey, &nValue ) ? nValue : nDefault;
}

// Moves the totals of live connections when one takes (+1) or loses (-1) a type. Type 0 is no connection.
void CountConnectionType( CCMInterface &session, int eType, int32 nDelta )
{
	if ( eType == 0 )
		session.GetClientStats().AddClientStat( k_EClientStatP2PVoiceConnections, -nDelta );
	else if ( eType == 1 )
		session.GetClientStats().AddClientStat( k_EClientStatP2PConnectionsDirect, nDelta );
	else if ( eType == 2 )
		session.GetClientStats().AddClientStat( k_EClientStatP2PConnectionsRelay, nDelta );
}
}  // namespace

CFriendsVoice::CFriendsVoice( CUser &user ) : CUserPart( user ), m_user( user ) {}

CFriendsVoice::~CFriendsVoice()
{
	Assert( !m_pVoiceSystem );
}

void CFriendsVoice::AttachVoiceSystem()
{
	AssertOrReturn( !m_pVoiceSystem );
	if ( GTavokEngine().BP2PVoiceEnabled() )
		m_pVoiceSystem = GetP2PVoiceModule().CreateP2PVoiceSystem( &m_user, this );
}

void CFriendsVoice::DetachVoiceSystem()
{
	GetP2PVoiceModule().ReleaseP2PVoiceSystem( std::exchange( m_pVoiceSystem, nullptr ) );
}

void CFriendsVoice::OnAccountChanged( CTavokID )
{
	m_bUsePushToTalk = false;
	m_nPushToTalkKey = 0;
}

void CFriendsVoice::LoadAccount()
{
	if ( !m_pVoiceSystem )
		return;
	m_pVoiceSystem->SetVoiceSpeakerVolume(
		GetConfigInt( m_user, k_EUserConfigSectionFriends, "VoiceReceiveVolume", k_nDefaultReceiveVolume ) / 255.0f );
	m_bUsePushToTalk = GetConfigInt( m_user, k_EUserConfigSectionSystem, "UsePushToTalk", 0 ) != 0;
	m_nPushToTalkKey = GetConfigInt( m_user, k_EUserConfigSectionSystem, "PushToTalkKey", k_nDefaultPushToTalkKey );
}

void CFriendsVoice::RunFrame()
{
	ZPROF_SCOPE( "UserFriends().RunFrame()", ClientDLL );
	if ( !m_pVoiceSystem )
		return;

	// The library cannot read the keyboard on this platform, so the key counts as held.
	if ( BUpdate( m_bPushToTalkKeyDown, true ) )
		m_user.PostCallbackToUI( PushToTalkKeyChanged_t{ true } );

	netadr_t adrSTUN, adrRelay;
	m_user.GetCMInterface().GetSTUNServerAddress( &adrSTUN );
	m_user.GetCMInterface().GetRelayServerAddress( &adrRelay );
	m_pVoiceSystem->RunFrame( !m_bPushToTalkKeyDown, adrSTUN, adrRelay );
}

void CFriendsVoice::OnP2PIntroducerMessage( CTavokID tavokIDHeader, const MsgClientP2PIntroducerData_t &body )
{
	if ( m_pVoiceSystem )
		m_pVoiceSystem->OnIntroducerMessageReceived( tavokIDHeader, body );
}

void CFriendsVoice::VoiceCall( CTavokID tavokIDLocal, CTavokID tavokIDFriend )
{
	if ( !m_pVoiceSystem )
		return;

	const HVoiceCall hCall = m_pVoiceSystem->VoiceCall( tavokIDLocal, tavokIDFriend );
	m_user.PostCallbackToUI( VoiceCallPlaced_t{ tavokIDLocal, tavokIDFriend, hCall } );
}

HVoiceCall CFriendsVoice::FindFriendVoiceChatHandle( CTavokID tavokIDFriend )
{
	return m_pVoiceSystem ? m_pVoiceSystem->FindFriendVoiceChatHandle( m_user.GetTavokID(), tavokIDFriend ) : 0;
}

void CFriendsVoice::SetInGameVoiceSpeaking( CTavokID, bool bSpeaking )
{
	SetPipeSpeaking( GetCallingPipe(), bSpeaking );
}

void CFriendsVoice::SetPipeSpeaking( HTavokPipe hPipe, bool bSpeaking )
{
	if ( !m_pVoiceSystem )
		return;

	m_vecInGameVoiceSpeakingPipes.FindAndRemove( hPipe );
	if ( bSpeaking )
		m_vecInGameVoiceSpeakingPipes.AddToTail( hPipe );

	const bool bWasSpeaking = IsInGameVoiceSpeaking();
	m_pVoiceSystem->SetInGameVoiceSpeaking( !m_vecInGameVoiceSpeakingPipes.IsEmpty() );
	if ( IsInGameVoiceSpeaking() != bWasSpeaking )
		m_user.PostCallbackToUI( InGameVoiceSpeakingChanged_t{ !bWasSpeaking } );
}

void CFriendsVoice::SetPushToTalkEnabled( bool bEnable )
{
	m_user.SetUserConfigInt( k_EUserConfigSectionSystem, "UsePushToTalk", bEnable );
	m_bUsePushToTalk = bEnable;
}

void CFriendsVoice::SetPushToTalkKey( int32 nKey )
{
	m_user.SetUserConfigInt( k_EUserConfigSectionSystem, "PushToTalkKey", nKey );
	m_nPushToTalkKey = nKey;
}

float CFriendsVoice::GetChatRoomPeakSample( CTavokID tavokIDChat, CTavokID tavokID, bool bIncoming )
{
	return m_pVoiceSystem ? m_pVoiceSystem->GetChatRoomPeakSample( tavokIDChat, tavokID, bIncoming ) : 1.0f;
}

float CFriendsVoice::GetVoiceMicrophoneVolume()
{
	return m_pVoiceSystem ? m_pVoiceSystem->GetVoiceMicrophoneVolume() : 1.0f;
}

float CFriendsVoice::GetVoiceSpeakerVolume()
{
	return m_pVoiceSystem ? m_pVoiceSystem->GetVoiceSpeakerVolume() : 1.0f;
}

void CFriendsVoice::ReinitAudio()
{
	if ( GetP2PVoiceSingleton() && GetP2PVoiceSingleton()->ReinitAudio() )
		m_user.PostCallbackToUI( AudioDeviceChanged_t() );
}

void CFriendsVoice::SetAutoReflectVoice( bool bReflect )
{
	if ( GetP2PVoiceSingleton() )
		GetP2PVoiceSingleton()->SetAutoReflectVoice( bReflect );
}

void CFriendsVoice::SetMicBoost( bool bBoost )
{
	if ( GetP2PVoiceSingleton() )
		GetP2PVoiceSingleton()->SetMicBoost( bBoost );
}

bool CFriendsVoice::GetMicBoost()
{
	return GetP2PVoiceSingleton() && GetP2PVoiceSingleton()->GetMicBoost();
}

bool CFriendsVoice::HasHardwareMicBoost()
{
	return GetP2PVoiceSingleton() && GetP2PVoiceSingleton()->HasHardwareMicBoost();
}

const char *CFriendsVoice::GetMicDeviceName()
{
	return GetP2PVoiceSingleton() ? GetP2PVoiceSingleton()->GetMicDeviceName() : "";
}

void CFriendsVoice::SendIntroducerMessage( const void *pvData, uint32 cubData )
{
	m_user.SendMsgWithPayload( k_EIntroducerRoutingVoice, pvData, cubData );
}

void CFriendsVoice::OnIncomingVoiceCall( HVoiceCall hCall, CTavokID tavokIDRemote, CTavokID tavokIDChat, bool bReply )
{
	m_user.PostCallbackToUI( IncomingVoiceCall_t{ hCall, tavokIDRemote, tavokIDChat, bReply } );
}

void CFriendsVoice::OnVoiceCallEnded( HVoiceCall hCall, uint32 unCode )
{
	m_user.PostCallbackToUI( VoiceCallEnded_t{ hCall, unCode } );
}

void CFriendsVoice::OnVoiceResumeRequested( HVoiceCall hCall )
{
	m_user.PostCallbackToUI( VoiceResumeRequested_t{ hCall } );
}

void CFriendsVoice::OnChatRoomVoiceStatus( CTavokID tavokIDChat, CTavokID tavokIDMember )
{
	m_user.PostCallbackToUI( ChatRoomVoiceStatusChanged_t{ tavokIDChat, tavokIDMember } );
}

// Only the side that placed a call reports it.
void CFriendsVoice::ReportVoiceCallStats( HVoiceCall, const VoiceCallStats_t &stats )
{
	if ( stats.m_eOutcome < k_EVoiceCallOutcomeConnected || stats.m_eOutcome > k_EVoiceCallOutcomeNoCandidates )
		return;
	const NatTraversalStat_t stat{ { stats.m_eOutcome, stats.m_eLocalNATType, stats.m_eRemoteNATType }, stats.m_ubFlags };
	m_user.TrackNatTraversalStat( &stat );
}

bool CFriendsVoice::BAcceptCallFrom( CTavokID tavokIDRemote )
{
	return !m_user.UserFriends().HasFriend( tavokIDRemote, k_EFriendFlagIgnored | k_EFriendFlagIgnoredFriend );
}

void CFriendsVoice::OnP2PConnectionTypeChanged( int eNewType, int eOldType )
{
	CountConnectionType( m_user.GetCMInterface(), eOldType, -1 );
	CountConnectionType( m_user.GetCMInterface(), eNewType, +1 );
}

DEFINE_VALIDATE( CFriendsVoice, m_vecInGameVoiceSpeakingPipes )

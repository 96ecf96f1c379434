#include "clientdll/voice/multiuservoicechat.h"

#include "clientdll/voice/p2pvoicesystem.h"
#include "core1/validate.h"

#include <algorithm>

CVoiceMultiUserChat::CVoiceMultiUserChat( CP2PVoiceSystem &system, CTavokID tavokIDChatRoom, CTavokID tavokIDLocalUser )
	: m_system( system ), m_TavokIDChatRoom( tavokIDChatRoom ), m_TavokIDLocalUser( tavokIDLocalUser )
{}

CVoiceMultiUserChat::~CVoiceMultiUserChat()
{
	GVoiceEngine().StopMicrophone( this );
}

void CVoiceMultiUserChat::AddMember( CTavokID tavokID )
{
	if ( tavokID != m_TavokIDLocalUser )
		m_mapMembers.FindOrInsert( tavokID );
}

void CVoiceMultiUserChat::RemoveMember( CTavokID tavokID )
{
	DisconnectFromMember( tavokID );
	m_mapMembers.Remove( tavokID );
}

void CVoiceMultiUserChat::OnMemberStartedSpeaking( CTavokID tavokID )
{
	if ( tavokID == m_TavokIDLocalUser )
	{
		if ( std::exchange( m_bLocalUserSpeaking, true ) && GVoiceEngine().IsMicrophoneActive() )
			return;
		GVoiceEngine().StartMicrophone( this );
		ConnectToSpeakingMembers();
	}
	else if ( MUCMember_t *pMember = m_mapMembers.FindElement( tavokID ) )
	{
		pMember->m_bSpeaking = true;
		ConnectToSpeakingMembers();
		RefreshStatus( tavokID, *pMember );
	}
}

void CVoiceMultiUserChat::OnMemberStoppedSpeaking( CTavokID tavokID )
{
	if ( tavokID == m_TavokIDLocalUser )
	{
		m_bLocalUserSpeaking = false;
		GVoiceEngine().StopMicrophone( this );
	}
	else if ( MUCMember_t *pMember = m_mapMembers.FindElement( tavokID ) )
	{
		pMember->m_bSpeaking = false;
		RefreshStatus( tavokID, *pMember );
	}
}

void CVoiceMultiUserChat::OnMemberCameOnline( CTavokID tavokID )
{
	if ( tavokID == m_TavokIDLocalUser )
		ConnectToSpeakingMembers();
	else if ( m_mapMembers.HasElement( tavokID ) )
		ConnectToMember( tavokID );
}

void CVoiceMultiUserChat::OnMemberGoneOffline( CTavokID tavokID )
{
	if ( !m_bLocalUserSpeaking )
		return;
	if ( tavokID != m_TavokIDLocalUser )
		return DisconnectFromMember( tavokID );

	for ( const auto &[tavokIDMember, member] : m_mapMembers )
		DisconnectFromMember( tavokIDMember );
}

void CVoiceMultiUserChat::ConnectToSpeakingMembers()
{
	for ( auto &[tavokID, member] : m_mapMembers )
	{
		if ( member.m_bSpeaking )
			ConnectToMember( tavokID );
	}
}

void CVoiceMultiUserChat::ConnectToMember( CTavokID tavokID )
{
	if ( !m_bLocalUserSpeaking || GetCallTo( tavokID ) )
		return;

	m_system.ChatRoomVoiceCall( m_TavokIDChatRoom, m_TavokIDLocalUser, tavokID );
	RefreshStatus( tavokID, *m_mapMembers.FindElement( tavokID ) );
}

void CVoiceMultiUserChat::DisconnectFromMember( CTavokID tavokID )
{
	if ( CVoiceClient *pCall = GetCallTo( tavokID ) )
		pCall->HangUp( "DisconnectFromMember" );
}

void CVoiceMultiUserChat::TestPeerDisconnect( CTavokID tavokID )
{
	AssertOrReturn( tavokID != m_TavokIDLocalUser );
	if ( CVoiceClient *pCall = GetCallTo( tavokID ) )
		pCall->TestVoiceDisconnect();
}

void CVoiceMultiUserChat::OnCallEnded( CTavokID tavokID )
{
	if ( MUCMember_t *pMember = m_mapMembers.FindElement( tavokID ) )
		RefreshStatus( tavokID, *pMember );
}

CVoiceClient *CVoiceMultiUserChat::GetCallTo( CTavokID tavokID ) const
{
	return m_system.FindCall( { m_TavokIDLocalUser, tavokID, m_TavokIDChatRoom } );
}

bool CVoiceMultiUserChat::IsMemberSpeaking( CTavokID tavokID ) const
{
	const MUCMember_t *pMember = m_mapMembers.FindElement( tavokID );
	return pMember ? pMember->m_bSpeaking : tavokID == m_TavokIDLocalUser && m_bLocalUserSpeaking;
}

EMemberVoiceStatus CVoiceMultiUserChat::GetMemberVoiceStatus( CTavokID tavokID ) const
{
	if ( tavokID == m_TavokIDLocalUser )
	{
		if ( !m_bLocalUserSpeaking )
			return k_EMemberVoiceStatusNotSpeaking;
		const bool bHeard = GVoiceEngine().BVoiceThisFrame() && !m_system.IsVoiceCalibrating();
		return bHeard ? k_EMemberVoiceStatusHeard : k_EMemberVoiceStatusSilent;
	}

	const MUCMember_t *pMember = m_mapMembers.FindElement( tavokID );
	if ( !pMember )
		return k_EMemberVoiceStatusNotMember;
	if ( !pMember->m_bSpeaking )
		return k_EMemberVoiceStatusNotSpeaking;
	if ( !m_bLocalUserSpeaking )
		return k_EMemberVoiceStatusLocalUserNotSpeaking;

	const CVoiceClient *pCall = GetCallTo( tavokID );
	if ( !pCall )
		return pMember->m_bWasConnected ? k_EMemberVoiceStatusConnectionLost : k_EMemberVoiceStatusNeverConnected;
	if ( !pCall->BCanReceive() || !pCall->BCanSend() )
		return k_EMemberVoiceStatusConnecting;
	return pCall->BHasReceivedVoice() ? k_EMemberVoiceStatusHeard : k_EMemberVoiceStatusSilent;
}

float CVoiceMultiUserChat::GetMemberPeakSample( CTavokID tavokID, bool bIncoming ) const
{
	if ( tavokID == CTavokID() )
	{
		float flPeak = 0;
		for ( const auto &[tavokIDMember, member] : m_mapMembers )
			flPeak = std::max( flPeak, GetMemberPeakSample( tavokIDMember, bIncoming ) );
		return flPeak;
	}
	if ( GetMemberVoiceStatus( tavokID ) == k_EMemberVoiceStatusNotMember )
		return 1;

	const CVoiceClient *pCall = GetCallTo( tavokID );
	return pCall ? pCall->GetPeakSample( bIncoming ) : 0;
}

void CVoiceMultiUserChat::RunFrame( double flNow )
{
	m_flNow = flNow;
	for ( auto &[tavokID, member] : m_mapMembers )
	{
		const CVoiceClient *pCall = member.m_bWasConnected ? NULL : GetCallTo( tavokID );
		const bool bJustConnected = pCall && pCall->BCanReceive();
		member.m_bWasConnected |= bJustConnected;
		if ( bJustConnected || flNow > member.m_flStatusTime + 1.0 )
			RefreshStatus( tavokID, member );
	}
}

void CVoiceMultiUserChat::RefreshStatus( CTavokID tavokID, MUCMember_t &member )
{
	const EMemberVoiceStatus eStatus = GetMemberVoiceStatus( tavokID );
	member.m_flStatusTime = m_flNow;
	if ( std::exchange( member.m_eStatus, eStatus ) != eStatus )
		m_system.GetHelper().OnChatRoomVoiceStatus( m_TavokIDChatRoom, tavokID );
}

DEFINE_VALIDATE( CVoiceMultiUserChat, m_mapMembers )

/*
 * Keeps voice calls and chat rooms, and passes requests on to them by handle or ID. Calls live in
 * m_Clients, rooms in m_ChatRooms; a request for an unknown one does nothing or returns a default.
 * RunFrame drives it all: it dispatches the queued packets, hands the microphone's payload to the
 * calls, and runs calls and rooms. A call that ends is only listed in m_DeadClients, and
 * PurgeDeadClients destroys it later, so loops over m_Clients stay valid when a call hangs up
 * inside them.
 */
#include "clientdll/voice/p2pvoicesystem.h"

#include "clientdll/voice/voicelog.h"
#include "core0/plattime.h"
#include "core1/interface.h"
#include "core1/validate.h"
#include "corestd/commandline.h"

#include <functional>

static CCommandLineParam s_paramVoiceRelay( "-voicerelay", "Only allow 'relay' connections for voice (testing)." );

static constexpr double k_flMinSecondsBetweenFrames = 0.02;
static constexpr HVoiceCall k_hVoiceCallCalibration = -1;

static void *CreateVoiceSystemInterface()
{
	return static_cast< IP2PVoiceSystem * >( new CP2PVoiceSystem );
}
static CInterfaceRegistration s_registerVoiceSystem( CreateVoiceSystemInterface, IP2PVoiceSystem::k_pchInterfaceVersion );

// Command and QueryOr invoke a method of a call or a room, unless the pointer is NULL.
static void Command( auto *pObject, auto pfnMethod, auto... args )
{
	if ( pObject )
		std::invoke( pfnMethod, pObject, args... );
}

template < class T >
static T QueryOr( T defaultValue, auto *pObject, auto pfnMethod, auto... args )
{
	// The default's type is the type of the result, which is why callers write 0.0f or -1.0f: with
	// a plain 0 a peak of 0.7 would come back as 0.
	return pObject ? std::invoke( pfnMethod, pObject, args... ) : defaultValue;
}

bool CP2PVoiceSystem::Init( IP2PVoiceHelper *pHelper, const netadr_t &adrSTUN, const netadr_t &adrRelay )
{
	GVoiceEngine().AddVoiceSystem( this );
	m_pHelper = pHelper;
	m_adrSTUN = adrSTUN;
	m_adrRelay = adrRelay;
	m_flLastFrameTime = Plat_FloatTime();
	m_bRelayOnly = s_paramVoiceRelay.BIsPresent();
	return true;
}

void CP2PVoiceSystem::Shutdown()
{
	// Withdraws the microphone request made under this object's address, which must not outlast
	// the object.
	EnableVoiceCalibration( false );
	m_pCalibrationClient.reset();

	// Calls that ended earlier go first, so the loop hangs up only live ones. The hang-ups do not
	// remove anything from m_Clients; the second purge does.
	PurgeDeadClients();
	for ( auto &[hCall, pCall] : m_Clients )
		pCall->HangUp( "Shutdown" );
	PurgeDeadClients();
	Assert( m_Clients.Count() == 0 );

	// The engine must forget the system before it is deleted, or it would call a dead object when
	// the audio devices change.
	GVoiceEngine().RemoveVoiceSystem( this );
	delete this;
}

void CP2PVoiceSystem::RunFrame( bool bHoldMicrophone, const netadr_t &adrSTUN, const netadr_t &adrRelay )
{
	m_adrSTUN = adrSTUN;
	m_adrRelay = adrRelay;

	// A busy main loop runs more frames than are needed here. But the microphone's payload lasts for one frame only.
	const CUtlBuffer &bufMicrophone = *GVoiceEngine().GetMicrophoneBuffer();
	const double flNow = Plat_FloatTime();
	if ( flNow - m_flLastFrameTime < k_flMinSecondsBetweenFrames && bufMicrophone.TellPut() == 0 )
		return;
	m_flLastFrameTime = flNow;

	// The queue is moved into a temporary first, so a packet that arrives while these are
	// dispatched waits for a later frame instead of changing the list under the loop.
	for ( const CUtlVector< uint8 > &vecPayload : decltype( m_Packets )( std::move( m_Packets ) ) )
		DispatchTrackerPayload( vecPayload );

	// Holding the microphone or speaking in a game only stops the sending: the calls still run,
	// and calibration below still gets the payload.
	const bool bTransmit = !m_bInGameVoiceSpeaking && !bHoldMicrophone && bufMicrophone.TellPut() > 0;
	for ( auto &[hCall, pCall] : m_Clients )
	{
		if ( bTransmit )
			pCall->QueueVoicePayload( bufMicrophone );
		pCall->RunFrame( flNow );
	}
	for ( auto &[tavokIDChat, pRoom] : m_ChatRooms )
		pRoom->RunFrame( flNow );

	PurgeDeadClients();
	RunCalibration( bufMicrophone );
}

void CP2PVoiceSystem::PurgeDeadClients()
{
	for ( CVoiceClient *pCall : m_DeadClients )
	{
		// The call is still listed as dead here, so OnHangUp returns at once if this hang-up leads
		// back to it: nothing is reported twice, and the list does not grow under the loop.
		pCall->HangUp( "PurgeDeadClients" );
		m_Clients.Remove( pCall->GetHandle() );
	}
	m_DeadClients.RemoveAll();
}

// Marks a call as ended and reports it, but leaves it in m_Clients, because the caller may be a
// method of that very call or a loop over the calls. The end of a friend's call goes to the
// helper; that of a room call goes to its room, and nothing is reported if the room is gone.
void CP2PVoiceSystem::OnHangUp( CVoiceClient *pCall, EVoiceHangUpCode eCode )
{
	if ( m_DeadClients.HasElement( pCall ) )
		return;

	m_DeadClients.AddToTail( pCall );
	const VoiceCallParties_t &parties = pCall->GetParties();
	VoiceLog( parties.m_tavokIDRemote, "CP2PVoiceSystem::OnHangUp( %d )\n", eCode );
	if ( !parties.BChatRoom() )
	{
		m_pHelper->ReportVoiceCallStats( pCall->GetHandle(), pCall->GetStats() );
		m_pHelper->OnVoiceCallEnded( pCall->GetHandle(), eCode );
	}
	else if ( CVoiceMultiUserChat *pRoom = GetChatRoom( parties.m_tavokIDChatRoom ) )
	{
		m_pHelper->ReportVoiceCallStats( pCall->GetHandle(), pCall->GetStats() );
		pRoom->OnCallEnded( parties.m_tavokIDRemote );
	}
}

void CP2PVoiceSystem::OnUserCameOnline( CTavokID tavokID )
{
	for ( auto &[tavokIDChat, pRoom] : m_ChatRooms )
		pRoom->OnMemberCameOnline( tavokID );
}

void CP2PVoiceSystem::OnUserGoneOffline( CTavokID tavokID )
{
	for ( auto &[hCall, pCall] : m_Clients )
		pCall->OnUserGoneOffline( tavokID );
	for ( auto &[tavokIDChat, pRoom] : m_ChatRooms )
		pRoom->OnMemberGoneOffline( tavokID );
}

void CP2PVoiceSystem::EnableVoiceCalibration( bool bEnable )
{
	// The client is made later, by RunCalibration, and ending calibration does not destroy it; the
	// flag alone then makes the reported peak 0.
	m_bCalibrating = bEnable;
	if ( bEnable )
		GVoiceEngine().StartMicrophone( this );
	else
		GVoiceEngine().StopMicrophone( this );
}

void CP2PVoiceSystem::RunCalibration( const CUtlBuffer &bufMicrophone )
{
	if ( !m_bCalibrating || !GVoiceEngine().InitAudio() )
		return;

	// Made on first use, once InitAudio has the devices ready, and made again if
	// ReleaseAudioOutputStreams has dropped it.
	if ( !m_pCalibrationClient )
		m_pCalibrationClient =
			std::make_unique< CVoiceClient >( *this, k_hVoiceCallCalibration, VoiceCallParties_t(), false, m_flLastFrameTime );
	m_pCalibrationClient->FeedLocalVoice( bufMicrophone );
}

float CP2PVoiceSystem::GetVoiceCalibrationSamplePeak()
{
	return m_bCalibrating && m_pCalibrationClient ? m_pCalibrationClient->GetPeakSample( true ) : 0;
}

void CP2PVoiceSystem::CreateAudioOutputStreams()
{
	for ( auto &[hCall, pCall] : m_Clients )
		pCall->CreateAudioOutputStream();
	Command( m_pCalibrationClient.get(), &CVoiceClient::CreateAudioOutputStream );
}

void CP2PVoiceSystem::ReleaseAudioOutputStreams()
{
	for ( auto &[hCall, pCall] : m_Clients )
		pCall->ReleaseAudioOutputStream();
	m_pCalibrationClient.reset();
}

void CP2PVoiceSystem::SendStateMessagesNow()
{
	for ( auto &[hCall, pCall] : m_Clients )
		pCall->SendStateMessageNow();
}

CVoiceClient *CP2PVoiceSystem::GetVoiceClient( HVoiceCall hCall ) const
{
	const auto *ppCall = m_Clients.FindElement( hCall );
	return ppCall ? ppCall->get() : NULL;
}

CVoiceClient *CP2PVoiceSystem::FindCall( const VoiceCallParties_t &parties ) const
{
	for ( const auto &[hCall, pCall] : m_Clients )
	{
		// All three IDs must match, so a friend call and a room call between the same two users
		// are different calls. One that has ended does not count, so the same people can call
		// again before it is purged.
		if ( pCall->GetParties() == parties && !m_DeadClients.HasElement( pCall.get() ) )
			return pCall.get();
	}
	return NULL;
}

CVoiceClient *CP2PVoiceSystem::CreateCall( const VoiceCallParties_t &parties )
{
	// Handles count up, so that a stale one finds nothing rather than a newer call.
	const HVoiceCall hCall = m_hNextCall++;
	m_Clients.Insert(
		hCall, std::make_unique< CVoiceClient >( *this, hCall, parties, GVoiceEngine().BAutoReflectVoice(), m_flLastFrameTime ) );
	return GetVoiceClient( hCall );
}

// A user without a microphone or a speaker can place a call too.
HVoiceCall CP2PVoiceSystem::PlaceCall( const VoiceCallParties_t &parties )
{
	PurgeDeadClients();
	// A call that is already under way between the same parties is used again, and its handle
	// returned, instead of a second one being made.
	CVoiceClient *pCall = FindCall( parties );
	if ( !pCall )
	{
		GVoiceEngine().InitAudio();
		pCall = CreateCall( parties );
	}
	pCall->Call( m_adrSTUN, m_adrRelay );
	return pCall->GetHandle();
}

HVoiceCall CP2PVoiceSystem::VoiceCall( CTavokID tavokIDLocal, CTavokID tavokIDFriend )
{
	return PlaceCall( { tavokIDLocal, tavokIDFriend, CTavokID() } );
}

HVoiceCall CP2PVoiceSystem::ChatRoomVoiceCall( CTavokID tavokIDChat, CTavokID tavokIDLocal, CTavokID tavokIDMember )
{
	return PlaceCall( { tavokIDLocal, tavokIDMember, tavokIDChat } );
}

HVoiceCall CP2PVoiceSystem::FindFriendVoiceChatHandle( CTavokID tavokIDLocal, CTavokID tavokIDFriend )
{
	return QueryOr( 0, FindCall( { tavokIDLocal, tavokIDFriend, CTavokID() } ), &CVoiceClient::GetHandle );
}

bool CP2PVoiceSystem::VoiceIsValid( HVoiceCall hCall )
{
	CVoiceClient *pCall = GetVoiceClient( hCall );
	// Until the purge an ended call can still be looked up, and the other methods still reach it;
	// this one already reports it as invalid.
	return pCall && !m_DeadClients.HasElement( pCall );
}

void CP2PVoiceSystem::StartTalking( HVoiceCall hCall )
{
	if ( CVoiceClient *pCall = GetVoiceClient( hCall ) )
	{
		pCall->StartTalking();
		m_hTalkingCall = hCall;
	}
}

void CP2PVoiceSystem::VoiceAnswer( HVoiceCall hCall )
{
	Command( GetVoiceClient( hCall ), &CVoiceClient::Answer );
}

void CP2PVoiceSystem::VoiceHangUp( HVoiceCall hCall )
{
	// A call through a member pointer gets no default arguments, so the hang-up code is spelled
	// out here.
	Command( GetVoiceClient( hCall ), &CVoiceClient::HangUp, "VoiceHangUp", k_EVoiceHangUpNormal );
}

void CP2PVoiceSystem::VoicePutOnHold( HVoiceCall hCall, bool bHold )
{
	Command( GetVoiceClient( hCall ), &CVoiceClient::PutOnHold, bHold );
}

void CP2PVoiceSystem::SendResumeRequest( HVoiceCall hCall )
{
	Command( GetVoiceClient( hCall ), &CVoiceClient::SendResumeRequest );
}

void CP2PVoiceSystem::EndTalking( HVoiceCall hCall )
{
	Command( GetVoiceClient( hCall ), &CVoiceClient::EndTalking );
}

void CP2PVoiceSystem::TestVoiceDisconnect( HVoiceCall hCall )
{
	Command( GetVoiceClient( hCall ), &CVoiceClient::TestVoiceDisconnect );
}

int32 CP2PVoiceSystem::GetCallState( HVoiceCall hCall )
{
	return QueryOr( 0, GetVoiceClient( hCall ), &CVoiceClient::GetCallState );
}

bool CP2PVoiceSystem::BVoiceIsLocalOnHold( HVoiceCall hCall )
{
	return QueryOr( false, GetVoiceClient( hCall ), &CVoiceClient::BIsLocalOnHold );
}

bool CP2PVoiceSystem::BVoiceIsRemoteOnHold( HVoiceCall hCall )
{
	return QueryOr( false, GetVoiceClient( hCall ), &CVoiceClient::BIsRemoteOnHold );
}

bool CP2PVoiceSystem::BCanSend( HVoiceCall hCall )
{
	return QueryOr( false, GetVoiceClient( hCall ), &CVoiceClient::BCanSend );
}

bool CP2PVoiceSystem::BCanReceive( HVoiceCall hCall )
{
	return QueryOr( false, GetVoiceClient( hCall ), &CVoiceClient::BCanReceive );
}

float CP2PVoiceSystem::TimeSinceLastVoiceDataReceived( HVoiceCall hCall )
{
	// -1 marks an unknown call, since 0 would mean that data arrived just now.
	return QueryOr( -1.0f, GetVoiceClient( hCall ), &CVoiceClient::TimeSinceLastVoiceDataReceived );
}

float CP2PVoiceSystem::TimeSinceLastVoiceDataSend( HVoiceCall hCall )
{
	return QueryOr( -1.0f, GetVoiceClient( hCall ), &CVoiceClient::TimeSinceLastVoiceDataSend );
}

float CP2PVoiceSystem::GetEstimatedBitsPerSecond( HVoiceCall hCall, bool bIncoming )
{
	return QueryOr( 0.0f, GetVoiceClient( hCall ), &CVoiceClient::GetEstimatedBitsPerSecond, bIncoming );
}

float CP2PVoiceSystem::GetPeakSample( HVoiceCall hCall, bool bIncoming )
{
	return QueryOr( 0.0f, GetVoiceClient( hCall ), &CVoiceClient::GetPeakSample, bIncoming );
}

CVoiceMultiUserChat *CP2PVoiceSystem::GetChatRoom( CTavokID tavokIDChat ) const
{
	const auto *ppRoom = m_ChatRooms.FindElement( tavokIDChat );
	return ppRoom ? ppRoom->get() : NULL;
}

void CP2PVoiceSystem::AddChatRoom( CTavokID tavokIDChat, CTavokID tavokIDLocal )
{
	if ( !GetChatRoom( tavokIDChat ) )
		m_ChatRooms.Insert( tavokIDChat, std::make_unique< CVoiceMultiUserChat >( *this, tavokIDChat, tavokIDLocal ) );
}

void CP2PVoiceSystem::RemoveChatRoom( CTavokID tavokIDChat )
{
	if ( !GetChatRoom( tavokIDChat ) )
		return;

	// The room is removed last, so that OnHangUp can still find it and tell it of each ended call.
	// A hang-up leaves m_Clients unchanged, which keeps this loop valid.
	for ( auto &[hCall, pCall] : m_Clients )
	{
		if ( pCall->GetParties().m_tavokIDChatRoom == tavokIDChat && VoiceIsValid( hCall ) )
			VoiceHangUp( hCall );
	}
	m_ChatRooms.Remove( tavokIDChat );
}

int CP2PVoiceSystem::AddChatRoomMember( CTavokID tavokIDChat, CTavokID tavokIDMember )
{
	CVoiceMultiUserChat *pRoom = GetChatRoom( tavokIDChat );
	Command( pRoom, &CVoiceMultiUserChat::AddMember, tavokIDMember );
	return pRoom ? 0 : -1;
}

void CP2PVoiceSystem::RemoveChatRoomMember( CTavokID tavokIDChat, CTavokID tavokIDMember )
{
	Command( GetChatRoom( tavokIDChat ), &CVoiceMultiUserChat::RemoveMember, tavokIDMember );
}

void CP2PVoiceSystem::OnChatRoomMemberStartedSpeaking( CTavokID tavokIDChat, CTavokID tavokIDMember )
{
	// The devices are opened on demand, when somebody speaks. If they cannot be made ready, the
	// room is not told of the speaker.
	if ( GVoiceEngine().InitAudio() )
		Command( GetChatRoom( tavokIDChat ), &CVoiceMultiUserChat::OnMemberStartedSpeaking, tavokIDMember );
}

void CP2PVoiceSystem::OnChatRoomMemberStoppedSpeaking( CTavokID tavokIDChat, CTavokID tavokIDMember )
{
	Command( GetChatRoom( tavokIDChat ), &CVoiceMultiUserChat::OnMemberStoppedSpeaking, tavokIDMember );
}

void CP2PVoiceSystem::ChatRoomVoiceRetryConnections( CTavokID tavokIDChat )
{
	Command( GetChatRoom( tavokIDChat ), &CVoiceMultiUserChat::ConnectToSpeakingMembers );
}

void CP2PVoiceSystem::TestChatRoomPeerDisconnect( CTavokID tavokIDChat, CTavokID tavokIDMember )
{
	Command( GetChatRoom( tavokIDChat ), &CVoiceMultiUserChat::TestPeerDisconnect, tavokIDMember );
}

int32 CP2PVoiceSystem::GetChatRoomVoiceStatus( CTavokID tavokIDChat, CTavokID tavokIDMember )
{
	return QueryOr(
		k_nVoiceStatusUnknownRoom, GetChatRoom( tavokIDChat ), &CVoiceMultiUserChat::GetMemberVoiceStatus, tavokIDMember );
}

float CP2PVoiceSystem::GetChatRoomPeakSample( CTavokID tavokIDChat, CTavokID tavokIDMember, bool bIncoming )
{
	return QueryOr( 1.0f, GetChatRoom( tavokIDChat ), &CVoiceMultiUserChat::GetMemberPeakSample, tavokIDMember, bIncoming );
}

bool CP2PVoiceSystem::BIsChatRoomMember( CTavokID tavokIDChat, CTavokID tavokID )
{
	// Relies on the order of the status constants: k_nVoiceStatusUnknownRoom must not exceed
	// k_nVoiceStatusUnknownMember, or everybody would count as a member of a room that does not
	// exist.
	return GetChatRoomVoiceStatus( tavokIDChat, tavokID ) > k_nVoiceStatusUnknownMember;
}

bool CP2PVoiceSystem::IsChatRoomMemberSpeaking( CTavokID tavokIDChat, CTavokID tavokID ) const
{
	return QueryOr( false, GetChatRoom( tavokIDChat ), &CVoiceMultiUserChat::IsMemberSpeaking, tavokID );
}

void CP2PVoiceSystem::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "CP2PVoiceSystem", this, pchName );
	ValidateOwned( m_Packets, m_Clients );
	for ( auto &[hCall, pCall] : m_Clients )
		ValidateOwned( pCall );
	ValidateOwned( m_DeadClients, m_ChatRooms );
	for ( auto &[tavokIDChat, pRoom] : m_ChatRooms )
		ValidateOwned( pRoom );
	ValidateOwned( m_pCalibrationClient );
}

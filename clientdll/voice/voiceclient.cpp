// A call's states, its way to the peer, and its sound.

#include "clientdll/voice/voiceclient.h"

#include "clientdll/voice/p2pvoicesystem.h"
#include "clientdll/voice/voicelog.h"
#include "core1/convar.h"
#include "core1/validate.h"

// Takes a call through its states and carries its sound from the decoder to the speakers. Calls
// and answers change the state through SetCallState, which also switches the tone, drops the
// socket on the way back to Waiting and makes a state record due. RunFrame drives the rest: it
// sets the clock that the other methods read, sends gathered candidates, services the socket, and
// then moves decoded samples to the output stream. A hang-up can happen inside that frame, so code
// that runs after a message has been read must not count on m_pSocket.
static ConVar s_voiceOutputFile(
	"voice_outputfile", "", FCVAR_NONE, "causes output from voice system to be written out to the specified file" );

static constexpr uint32 k_cMillisecondsSocketTimeout = 30000;
static constexpr double k_flSecondsUntilAutoAnswer = 1.0;
static constexpr double k_flSecondsBetweenRateUpdates = 0.25;
static constexpr uint16 k_usPortUnreachable = 27014;

static const char *NameOfCallState( ECallState eState )
{
	// The order must follow ECallState, whose first value is 1: eCallStateRinging is 3 and so
	// picks index 2. A new state needs its name here, or the index runs past the end.
	static constexpr const char *k_rgpchNames[] = { "eCallStateWaiting", "eCallStateDialing", "eCallStateRinging",
		"eCallStateInCall" };
	return k_rgpchNames[eState - eCallStateWaiting];
}

CVoiceClient::CVoiceClient(
	CP2PVoiceSystem &system, HVoiceCall hCall, const VoiceCallParties_t &parties, bool bReflect, double flNow )
	: m_system( system ), m_hCall( hCall ), m_parties( parties ), m_bReflect( bReflect ), m_bVerboseLog( BVoiceLogRequested() ),
	  m_flNow( flNow ), m_Decoder( flNow )
{
	m_Decoder.SetOutputSampleRate( k_nVoiceSampleRate );
	// Needs m_bReflect, which the initializer list has already set: a reflecting call gets no
	// stream.
	CreateAudioOutputStream();
}

CVoiceClient::~CVoiceClient()
{
	Assert( !m_pSocket );
	// HangUp normally leaves nothing to destroy here. This covers builds in which the Assert does
	// nothing, and the microphone is released in either case.
	DestroySocket();
	EndTalking();
}

void CVoiceClient::Call( const netadr_t &adrSTUN, const netadr_t &adrRelay )
{
	if ( m_eCallState != eCallStateWaiting )
		return VoiceLog( m_parties.m_tavokIDRemote, "Can only initiate call while in waiting mode\n" );

	m_adrSTUN = adrSTUN;
	m_adrRelay = adrRelay;
	// CreateSocket passes pointers to m_adrSTUN and m_adrRelay, so both must be filled in first.
	CreateSocket();

	char szSTUN[k_cchNetAdrMax], szRelay[k_cchNetAdrMax];
	adrSTUN.ToString( szSTUN, sizeof( szSTUN ) );
	adrRelay.ToString( szRelay, sizeof( szRelay ) );
	VoiceLog( m_parties.m_tavokIDRemote, "Using STUN: %s Relay: %s\n", szSTUN, szRelay );

	m_bPlacedByUs = true;
	m_nLocalNATType = GVoiceEngine().GetNATType();
	m_nRemoteNATType = 0;
	SetCallState( eCallStateDialing );
}

// May also arrive when the call is no longer Waiting. Then the addresses and NAT types are
// renewed, but an existing socket and the current state are kept.
void CVoiceClient::OnIncomingCall( uint32 eRemoteNATType, const netadr_t &adrSTUN, const netadr_t &adrRelay )
{
	m_nLocalNATType = GVoiceEngine().GetNATType();
	m_nRemoteNATType = eRemoteNATType;
	m_adrSTUN = adrSTUN;
	m_adrRelay = adrRelay;
	if ( !m_pSocket )
		CreateSocket();
	if ( m_eCallState == eCallStateWaiting )
		SetCallState( eCallStateRinging );
}

void CVoiceClient::CreateSocket()
{
	GVoiceEngine().InitP2P();
	m_pSocket = g_pJingleWrapper->CreateSocket( P2PSOCKET_UDP, m_parties.m_tavokIDLocal.FormatText(),
		m_parties.m_tavokIDRemote.FormatText(), &m_adrSTUN, &m_adrRelay, 0 );
	m_pSocket->SetNotify( this );
	m_pSocket->SetTimeout( k_cMillisecondsSocketTimeout );
}

void CVoiceClient::DestroySocket()
{
	if ( m_pSocket )
		g_pJingleWrapper->DestroySocket( std::exchange( m_pSocket, nullptr ), true );

	// The peer would take a candidate that is sent after the hang-up for a new call.
	m_LocalCandidates.Purge();
	m_ReflectedPackets.Purge();
}

void CVoiceClient::Answer()
{
	// An automatic answer that comes due after a hang-up ends here, because the call is Waiting
	// again.
	if ( m_eCallState != eCallStateDialing && m_eCallState != eCallStateRinging )
		return;

	VoiceLog( m_parties.m_tavokIDRemote, "[%d] call answered\n", m_hCall );
	SetCallState( eCallStateInCall );
}

void CVoiceClient::ScheduleAutoAnswer()
{
	m_flAutoAnswerTime = m_flNow + k_flSecondsUntilAutoAnswer;
}

// Anybody who knows a room's id can call its users. Such a caller is not refused, because the news that they have
// joined may still be on its way; but nobody hears them until it has come.
void CVoiceClient::CheckAutoAnswer()
{
	if ( !m_flAutoAnswerTime || m_flNow < *m_flAutoAnswerTime )
		return;
	// A caller who is not yet a member is checked again a second later: due at 11.0, then at about
	// 12.0, and so on until the room lists them or the call ends.
	if ( m_parties.BChatRoom() && !m_system.BIsChatRoomMember( m_parties.m_tavokIDChatRoom, m_parties.m_tavokIDRemote ) )
		return ScheduleAutoAnswer();

	m_flAutoAnswerTime.reset();
	Answer();
}

// The state changes first, so the socket and the tone are gone by the time the system hears of it.
// The call object still exists on return, but callers should leave at once, as those in this class
// do.
void CVoiceClient::HangUp( const char *pchReason, EVoiceHangUpCode eCode )
{
	VoiceLog( m_parties.m_tavokIDRemote, "[%d] hanging up (%s)\n", m_hCall, pchReason );
	SetCallState( eCallStateWaiting );
	m_system.OnHangUp( this, eCode );
}

void CVoiceClient::OnUserGoneOffline( CTavokID tavokID )
{
	if ( m_eCallState != eCallStateWaiting && ( tavokID == m_parties.m_tavokIDLocal || tavokID == m_parties.m_tavokIDRemote ) )
		HangUp( "OnUserGoneOffline" );
}

void CVoiceClient::TestVoiceDisconnect()
{
	if ( m_pSocket )
		HangUp( "TestVoiceDisconnect()" );
}

void CVoiceClient::SetCallState( ECallState eState )
{
	// Setting the same state again has no effect: no tone restarts and no extra state record is
	// sent.
	if ( std::exchange( m_eCallState, eState ) == eState )
		return;

	VoiceLog( m_parties.m_tavokIDRemote, "[%d] state now = %s\n", m_hCall, NameOfCallState( eState ) );
	// Reads m_eCallState, so the new state must already be stored.
	UpdateTone();
	if ( eState == eCallStateWaiting )
		DestroySocket();
	SendStateMessageNow();
}

void CVoiceClient::UpdateTone()
{
	// The old tone stops before a new one is chosen, so a call plays at most one. Stopping through
	// m_eTone works even though the state has already changed.
	if ( m_eTone )
		GVoiceEngine().StopSound( *std::exchange( m_eTone, std::nullopt ) );
	if ( m_bReflect || m_parties.BChatRoom() || m_eCallState == eCallStateWaiting || m_eCallState == eCallStateInCall )
		return;

	m_eTone = m_eCallState == eCallStateDialing ? k_ENotificationSoundDialing : k_ENotificationSoundRinging;
	GVoiceEngine().PlaySound( *m_eTone );
}

void CVoiceClient::RunFrame( double flNow )
{
	m_flNow = flNow;
	m_Decoder.SetTime( flNow );
	// Comes before ServiceSocket, so that an answer given now can reach the peer in this same
	// frame.
	CheckAutoAnswer();
	SendLocalCandidates();

	if ( m_pSocket )
	{
		// Stays true once both directions have worked, even if the link fails later. GetStats
		// therefore reports whether the call ever connected, and whether it was relayed at that
		// moment.
		if ( !m_bConnected && BCanSend() && BCanReceive() )
		{
			m_bConnected = true;
			m_bRelayed = m_pSocket->BIsRelayed();
		}
		if ( m_pSocket->IsDead() )
			return HangUp( "m_pSocket->IsDead()", k_EVoiceHangUpNoConnection );
		ServiceSocket();
		// May hang up and destroy the socket. The steps below run all the same and do without it.
		ReadMessages();
	}

	UpdateRates();
	m_Decoder.DecayPeak();
	ServiceVoiceMixer();

	const bool bShouldQueue = BShouldQueueVoicePayload();
	if ( std::exchange( m_bLoggedShouldQueue, bShouldQueue ) != bShouldQueue )
		VoiceLog( m_parties.m_tavokIDRemote, "[%d] BShouldQueueVoicePayload() is now %d\n", m_hCall, bShouldQueue );
}

void CVoiceClient::UpdateRates()
{
	const double flSeconds = m_flNow - m_flLastRateUpdate;
	if ( flSeconds < k_flSecondsBetweenRateUpdates )
		return;

	m_flLastRateUpdate = m_flNow;
	// Converts bytes to bits and starts the count again: 500 bytes in 0.25 s give 16,000 bits per
	// second. Dividing by the real interval keeps the rate right when frames are long.
	for ( Traffic_t *pTraffic : { &m_sent, &m_received } )
		pTraffic->m_flBitsPerSecond = float( 8.0 * std::exchange( pTraffic->m_cubSinceRateUpdate, 0 ) / flSeconds );
}

void CVoiceClient::NotifyLocalCandidate( IP2PSocket *, const Candidate &candidate )
{
	VoiceLog( m_parties.m_tavokIDRemote, "%s Got local %s %s:%d\n", m_parties.m_tavokIDLocal.FormatText(),
		candidate.m_pchType.Get(), candidate.m_pchAddress.Get(), candidate.m_usPort );
	// Only collects. The next RunFrame sends the candidate, so the socket's callback does not call
	// into the system.
	m_LocalCandidates.AddToTail( candidate );
	m_LocalCandidates.Tail().m_eNATType = GVoiceEngine().GetNATType();
}

void CVoiceClient::OnP2PStateChanged( IP2PSocket *, EP2PConnectionState eNewState, EP2PConnectionState eOldState )
{
	m_system.GetHelper().OnP2PConnectionTypeChanged( eNewState, eOldState );
}

void CVoiceClient::SendLocalCandidates()
{
	const auto &[tavokIDLocal, tavokIDRemote, tavokIDChatRoom] = m_parties;
	// The loop owns the list it walks. A candidate that is gathered meanwhile goes into the member
	// and waits for the next frame.
	for ( Candidate &candidate : CUtlVector< Candidate >( std::move( m_LocalCandidates ) ) )
	{
		VoiceLog( tavokIDRemote, "ProcessCandidates: %s L %s --> %s sending %s:%d\n", candidate.m_pchType.Get(),
			tavokIDLocal.FormatText(), tavokIDRemote.FormatText(), candidate.m_pchAddress.Get(), candidate.m_usPort );
		if ( BApplyRelayOnlyRule( candidate, "local" ) )
		{
			m_system.AddLocalCandidate(
				tavokIDLocal, tavokIDRemote, m_eCallState == eCallStateDialing, tavokIDChatRoom, candidate, m_adrRelay );
		}
	}
}

void CVoiceClient::AddRemoteCandidates( CUtlVector< Candidate > &vecCandidates )
{
	Assert( m_pSocket );
	if ( !m_pSocket )
		return HangUp( "!m_pSocket", k_EVoiceHangUpNoConnection );

	// Each call replaces the earlier candidates instead of adding to them.
	m_pSocket->ClearRemoteCandidates();
	for ( Candidate &candidate : vecCandidates )
	{
		VoiceLog( m_parties.m_tavokIDRemote, "AddRemoteCandidates: %s %s <-- %s received %s:%d\n", candidate.m_pchType.Get(),
			m_parties.m_tavokIDLocal.FormatText(), m_parties.m_tavokIDRemote.FormatText(), candidate.m_pchAddress.Get(),
			candidate.m_usPort );
		if ( BApplyRelayOnlyRule( candidate, "remote" ) )
			m_pSocket->AddRemoteCandidate( candidate );
	}
	m_pSocket->ConnectToRemoteCandidates();
	// Counts what the peer offered, even if the relay rule dropped all of it. GetStats uses this
	// to tell a failed connection from a peer who sent no candidates.
	m_bHasRemoteCandidates |= !vecCandidates.IsEmpty();
}

// With "-voicerelay", a direct candidate gets a port on which nobody listens. Returns false if it must be dropped.
bool CVoiceClient::BApplyRelayOnlyRule( Candidate &candidate, const char *pchSide ) const
{
	if ( !m_system.BRelayOnly() || candidate.m_pchType == k_szCandidateTypeRelay )
		return true;

	const CUtlString &strProtocol = candidate.m_pchProtocol;
	const bool bKnownProtocol = strProtocol == "udp" || strProtocol == "tcp" || strProtocol == "ssltcp";
	VoiceLog( m_parties.m_tavokIDRemote, "%s non-relay %s candidate\n", bKnownProtocol ? "Munging" : "Skipping", pchSide );
	// A known protocol keeps its candidate with this port, so a direct "udp" one is still passed
	// on but leads nowhere. Any other protocol returns false and the caller leaves the candidate
	// out.
	candidate.m_usPort = k_usPortUnreachable;
	return bKnownProtocol;
}

void CVoiceClient::StartTalking()
{
	GVoiceEngine().StartMicrophone( this );
}

void CVoiceClient::EndTalking()
{
	GVoiceEngine().StopMicrophone( this );
}

void CVoiceClient::CreateAudioOutputStream()
{
	if ( !m_pAudioOutputStream && !m_bReflect )
		m_pAudioOutputStream = GVoiceEngine().CreateOutputStream();
}

void CVoiceClient::FeedLocalVoice( const CUtlBuffer &bufMicrophone )
{
	DecodeVoice( bufMicrophone.Base(), bufMicrophone.TellPut() );
	// Plays the sound at once instead of waiting for the mixer's turn in RunFrame.
	ServiceVoiceMixer();
}

EVoiceResult CVoiceClient::DecodeVoice( const void *pvPayload, int cubPayload )
{
	// A hold by either side mutes the payload but still reads it. The queued bytes tell the
	// decoder how much sound is waiting, which decides whether silence may be left out.
	const EVoiceResult eResult = m_Decoder.DecodePayload( pvPayload, cubPayload, m_parties.m_tavokIDRemote,
		m_bLocalHold || m_bRemoteHold, m_pAudioOutputStream ? m_pAudioOutputStream->GetQueuedBytes() : 0 );
	// Playback waits until a full stream buffer's worth has been decoded since the call began,
	// which gives it a cushion against uneven arrival.
	if ( eResult == k_EVoiceResultOK && m_pAudioOutputStream &&
		m_Decoder.GetTotalBytesDecoded() >= m_pAudioOutputStream->GetBufferSize() )
	{
		if ( !std::exchange( m_bMixing, true ) && m_bVerboseLog )
			VoiceLog( m_parties.m_tavokIDRemote, "Enough voice data received, ready to mix\n" );
	}
	return eResult;
}

// Moves decoded samples to the output stream, for as long as it takes them.
void CVoiceClient::ServiceVoiceMixer()
{
	if ( !m_bMixing )
		return;

	CCircularBuffer &audio = m_Decoder.GetDecodedAudio();
	// The stream can be released in the middle of a call. Old samples are thrown away, so a new
	// stream does not start with stale sound.
	if ( !m_pAudioOutputStream )
	{
		VoiceLog( {}, "ServiceVoiceMixer() failed due to no sound driver\n" );
		return audio.Flush();
	}

	IAudioOutputStream &stream = *m_pAudioOutputStream;
	// With a minimum of 0, the loop below would go on with an empty ring for as long as the stream
	// accepted buffers.
	const int unReceiveBufferMinSize = std::max( stream.GetMinWriteBytes(), 1 );
	while ( audio.GetReadAvailable() >= unReceiveBufferMinSize && stream.BCanWrite() )
	{
		void *pvBuffer = stream.GetWriteBuffer();
		const int unBytesTransferred = audio.Read( pvBuffer, stream.GetBufferSize() );
		m_VoiceOutputFile.Append( s_voiceOutputFile.GetString(), pvBuffer, unBytesTransferred );
		stream.SetVolume( m_system.GetVoiceSpeakerVolume() );
		stream.CommitWrite( pvBuffer, unBytesTransferred );
		// Comes after CommitWrite, so the buffer taken from the stream has been handed back even
		// if this returns.
		AssertOrReturn( unBytesTransferred >= unReceiveBufferMinSize );
	}
	// With a minimum of 1000 bytes and 600 left, mixing stops until DecodeVoice turns it on again.
	// If the stream was merely full, it goes on next frame.
	m_bMixing = audio.GetReadAvailable() >= unReceiveBufferMinSize;
}

float CVoiceClient::GetPeakSample( bool bIncoming ) const
{
	if ( bIncoming )
		return m_Decoder.GetPeak();
	// During calibration the microphone is not sent to the peer, so its level is not shown as
	// outgoing voice.
	return m_system.IsVoiceCalibrating() ? 0 : GVoiceEngine().GetMicrophonePeak();
}

VoiceCallStats_t CVoiceClient::GetStats() const
{
	VoiceCallStats_t stats;
	// Only the side that placed the call reports an outcome; the other leaves the default.
	if ( m_bPlacedByUs && m_bConnected )
		stats.m_eOutcome = k_EVoiceCallOutcomeConnected;
	else if ( m_bPlacedByUs )
		stats.m_eOutcome = m_bHasRemoteCandidates ? k_EVoiceCallOutcomeNoConnection : k_EVoiceCallOutcomeNoCandidates;
	stats.m_eLocalNATType = m_nLocalNATType;
	stats.m_eRemoteNATType = m_nRemoteNATType;
	// Bit 0 means a chat room and bit 1 a relayed connection, so a relayed chat room call gives 1
	// | 2 = 3.
	stats.m_ubFlags = m_parties.BChatRoom() | m_bRelayed << 1;
	return stats;
}

void CVoiceClient::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "CVoiceClient", this, pchName );
	ValidateOwned( m_Decoder, m_LocalCandidates, m_QueuedVoicePayload, m_ReflectedPackets );
	// Each waiting message owns memory of its own, which validating the outer list does not cover.
	for ( Reflected_t &reflected : m_ReflectedPackets )
		ValidateOwned( reflected.m_vecMessage );
	ValidateOwned( m_pAudioOutputStream );
}

// The records that two peers of a call exchange. voiceclient.h shows their layout.

#include "clientdll/voice/p2pvoicesystem.h"
#include "clientdll/voice/voiceclient.h"
#include "clientdll/voice/voicelog.h"
#include "core0/system.h"

namespace
{
// Writes and reads the records of a call. Once a frame ServiceSocket sends what is due: the state
// record, the microphone's queued payload and any reflected voice. ReadMessages then splits each
// datagram into records; state records update the hold flags and volumes that decide whether voice
// is sent, and voice records pass the sequence check on their way to the decoder. Sent and
// reflected voice share one sequence counter. A record that breaks the protocol hangs up, which
// destroys the socket, so the reading loops test m_pSocket again before each step.
constexpr uint8 k_iVoiceProtocolVersion = 5;

enum ECommand : uint8
{
	MSG_HANGUP = 0,
	MSG_STATE = 1,
	MSG_VOICE = 2,
};

enum EStateFlags : uint8
{
	VC_STATEFLAG_IN_CALL = 1,
	VC_STATEFLAG_ON_HOLD = 2,
	VC_STATEFLAG_RESUME_REQUEST = 4,
	// The first unused bit, not a flag. ReadStateRecord accepts values up to 7 and hangs up on 8
	// or more, so a peer without a newly added flag would end the call on receiving it.
	VC_STATEFLAG_LAST = 8,
};

constexpr int MAX_VOICE_PAYLOAD_BYTES = 5120;  // a payload that is sent stays below this
// Larger than what this side sends: 8191 bytes are still accepted, and 8192 end the call.
constexpr int k_cubMaxReceivedPayload = 8191;

constexpr double k_flSecondsBetweenStateMessages = 2.0;
constexpr double k_flSecondsBetweenVoiceMessages = 0.05;
constexpr double k_flSecondsBetweenResumeRequests = 1.0;
constexpr double k_flSecondsUntilReflection = 0.5;

// Nothing is reflected to a peer who holds the call, so a peer who goes on talking would fill the memory.
constexpr int k_cMaxReflectedPackets = 256;

uint8 VolumeToByte( float flVolume )
{
	// Limits the value before the cast, since converting a float outside the range of uint8 is
	// undefined. The fraction is cut off: 0.5 becomes 127, and 1.5 becomes 255.
	return flVolume > 1 ? 255 : flVolume > 0 ? uint8( flVolume * 255 ) : 0;
}
}  // namespace

void CVoiceClient::PutOnHold( bool bHold )
{
	// Only a real change makes a record due; the peer then learns of it at the next ServiceSocket
	// instead of up to 2 s later.
	if ( std::exchange( m_bLocalHold, bHold ) != bHold )
		SendStateMessageNow();
}

// The request travels with the next state record.
void CVoiceClient::SendResumeRequest()
{
	// Counts from the last request that was sent. After one at 10.0, another at 10.5 is ignored
	// and one at 11.5 is taken.
	if ( m_flNow > m_flLastResumeRequestTime + k_flSecondsBetweenResumeRequests )
		m_bResumeRequestPending = true;
}

void CVoiceClient::ServiceSocket()
{
	const bool bCanSend = m_pSocket->CanSend();
	if ( std::exchange( m_bLoggedCanSend, bCanSend ) != bCanSend )
		VoiceLog( m_parties.m_tavokIDRemote, "m_pSocket->CanSend() is now %d\n", bCanSend );
	// Nothing is marked as sent on this path, so an overdue state record goes out as soon as the
	// socket is ready. Reflected voice would be stale by then and is dropped.
	if ( !bCanSend )
		return m_ReflectedPackets.Purge();

	if ( m_flNow >= m_flNextStateMessageTime )
		SendStateMessage();
	if ( BShouldQueueVoicePayload() && m_flNow >= m_flNextVoiceSendTime )
		SendQueuedVoice();

	// All entries wait equally long and the oldest is first, so when the first is not due, none
	// is.
	while ( !m_bRemoteHold && !m_ReflectedPackets.IsEmpty() && m_flNow >= m_ReflectedPackets[0].m_flSendTime )
	{
		const CUtlVector< uint8 > &vecMessage = m_ReflectedPackets[0].m_vecMessage;
		m_pSocket->Send( vecMessage.Base(), vecMessage.Count(), P2PSOCKET_UDP, true );
		// Ends the life of vecMessage, which refers to this entry.
		m_ReflectedPackets.Remove( 0 );
	}
}

void CVoiceClient::SendStateMessage()
{
	if ( !std::exchange( m_bLoggedStateMessage, true ) )
		VoiceLog( m_parties.m_tavokIDRemote, "Sending state message\n" );

	// The in-call flag is how a dialing peer learns that the call was answered.
	uint8 ubFlags = ( m_eCallState == eCallStateInCall ? VC_STATEFLAG_IN_CALL : 0 ) | ( m_bLocalHold ? VC_STATEFLAG_ON_HOLD : 0 );
	// Taken and cleared in one step, so one request marks one record. The time is noted here
	// because SendResumeRequest measures its pause from the sending.
	if ( std::exchange( m_bResumeRequestPending, false ) )
	{
		ubFlags |= VC_STATEFLAG_RESUME_REQUEST;
		m_flLastResumeRequestTime = m_flNow;
	}

	const uint8 rgubRecord[] = { k_iVoiceProtocolVersion, MSG_STATE, ubFlags,
		VolumeToByte( m_bReflect ? m_flRemoteMicrophoneVolume : m_system.GetVoiceSpeakerVolume() ),
		VolumeToByte( m_system.GetVoiceMicrophoneVolume() ) };
	m_pSocket->Send( rgubRecord, sizeof( rgubRecord ), P2PSOCKET_UDP, true );
	m_flNextStateMessageTime = m_flNow + k_flSecondsBetweenStateMessages;
}

// Decides both whether microphone data is queued and whether the queue is sent. The remote speaker
// volume starts at 1, so voice need not wait for the peer's first state record; a volume of 0
// stops it.
bool CVoiceClient::BShouldQueueVoicePayload() const
{
	if ( m_eCallState != eCallStateInCall || m_bReflect || m_bLocalHold || m_bRemoteHold || m_flRemoteSpeakerVolume <= 0 )
		return false;
	if ( m_system.IsVoiceCalibrating() || !GVoiceEngine().IsMicrophoneActive() )
		return false;
	if ( !m_parties.BChatRoom() )
		return m_system.GetTalkingCall() == m_hCall;
	return m_system.IsChatRoomMemberSpeaking( m_parties.m_tavokIDChatRoom, m_parties.m_tavokIDLocal ) &&
		m_system.IsChatRoomMemberSpeaking( m_parties.m_tavokIDChatRoom, m_parties.m_tavokIDRemote );
}

void CVoiceClient::QueueVoicePayload( const CUtlBuffer &bufMicrophone )
{
	if ( !BShouldQueueVoicePayload() )
	{
		if ( m_bVerboseLog )
			VoiceLog( {}, "Purging queued voice payload\n" );
		// Clears what was queued earlier too, so that old speech is not sent when the call may
		// talk again.
		return m_QueuedVoicePayload.Clear();
	}

	// Keeps the newest sound: with 5000 bytes queued and 200 arriving, the 5000 go and the 200
	// stay. A single payload of 5120 bytes or more is still queued, and SendQueuedVoice discards
	// it.
	if ( m_QueuedVoicePayload.TellPut() + bufMicrophone.TellPut() >= MAX_VOICE_PAYLOAD_BYTES )
	{
		VoiceLog( {}, "overflow, purging existing queued voice payload\n" );
		m_QueuedVoicePayload.Clear();
	}
	m_QueuedVoicePayload.Put( bufMicrophone.Base(), bufMicrophone.TellPut() );
}

void CVoiceClient::SendQueuedVoice()
{
	const int cubPayload = m_QueuedVoicePayload.TellPut();
	// Leaves m_flNextVoiceSendTime alone, so the first payload after a pause goes out without
	// delay.
	if ( cubPayload == 0 )
		return;

	// One long frame of raw samples can be too large. A part of it would be a bad payload, for which the peer hangs up.
	Assert( m_QueuedVoicePayload.TellPut() < MAX_VOICE_PAYLOAD_BYTES );
	if ( cubPayload >= MAX_VOICE_PAYLOAD_BYTES )
	{
		VoiceLog( m_parties.m_tavokIDRemote, "m_QueuedVoicePayload.TellPut() >= MAX_VOICE_PAYLOAD_BYTES\n" );
		return m_QueuedVoicePayload.Clear();
	}

	if ( !std::exchange( m_bLoggedFirstSend, true ) || m_bVerboseLog )
		VoiceLog( m_parties.m_tavokIDRemote, "Sending voice data (%d bytes)\n", cubPayload );
	// Copies the payload, so the queue can be cleared before the send.
	const CUtlVector< uint8 > vecMessage = MakeVoiceMessage( m_QueuedVoicePayload.Base(), cubPayload );
	m_QueuedVoicePayload.Clear();

	const int cubSent = m_pSocket->Send( vecMessage.Base(), vecMessage.Count(), P2PSOCKET_UDP, true );
	if ( cubSent < vecMessage.Count() )
		VoiceLog( m_parties.m_tavokIDRemote, "m_pSocket->Send() failed, sent %d / %d bytes\n", cubSent, vecMessage.Count() );
	// Includes the six header bytes: a payload of 200 counts as 206.
	m_sent.m_cubSinceRateUpdate += vecMessage.Count();
	m_sent.m_flLastTime = m_flNow;
	m_flNextVoiceSendTime = m_flNow + k_flSecondsBetweenVoiceMessages;
}

// Takes the next sequence number.
CUtlVector< uint8 > CVoiceClient::MakeVoiceMessage( const void *pvPayload, int cubPayload )
{
	// Sent as it lies in memory, so the order and sizes of the fields are the wire format. The
	// assertion catches padding. The length fits 16 bits, as callers pass at most 8191 bytes, and
	// the sequence wraps from 65535 to 0, which BAcceptSequence allows for.
	const struct
	{
		uint8 m_nVersion;
		ECommand m_eCommand;
		uint16 m_nSequence;
		uint16 m_cubPayload;
	} header = { k_iVoiceProtocolVersion, MSG_VOICE, m_nNextSendSequence++, uint16( cubPayload ) };
	static_assert( sizeof( header ) == 6 );

	CUtlVector< uint8 > vecMessage( 0, sizeof( header ) + cubPayload );
	vecMessage.AddCountToTail( sizeof( header ), reinterpret_cast< const uint8 * >( &header ) );
	vecMessage.AddCountToTail( cubPayload, static_cast< const uint8 * >( pvPayload ) );
	return vecMessage;
}

// Any record may end the call, which takes the socket away. A record that is cut short is dropped.
void CVoiceClient::ReadMessages()
{
	CUtlVector< uint8 > vecMessage;
	while ( m_pSocket && m_pSocket->GetMessage( &vecMessage ) )
	{
		const float flLoss = m_system.GetTestPacketLoss();
		// A test loss of 0 drops nothing; 0.25 drops about a quarter of the datagrams, with all
		// their records.
		if ( vecMessage.IsEmpty() || ( flLoss > 0 && flLoss >= WeakRandomFloat( 0, 1 ) ) )
			continue;

		CUtlBuffer buf( vecMessage.Base(), vecMessage.Count(), CUtlBuffer::READ_ONLY );
		// Reading past the end makes the buffer invalid, which ends this datagram but not the
		// call.
		while ( m_pSocket && buf.IsValid() && buf.GetBytesRemaining() > 0 )
			ReadRecord( buf );
	}
}

void CVoiceClient::ReadRecord( CUtlBuffer &buf )
{
	if ( buf.GetUnsignedChar() != k_iVoiceProtocolVersion )
		return HangUp( "proto != k_iVoiceProtocolVersion", k_EVoiceHangUpProtocolError );

	const uint8 eCommand = buf.GetUnsignedChar();
	// Without this test, a missing command byte could be acted on as if the peer had sent it.
	if ( !buf.IsValid() )
		return;

	switch ( eCommand )
	{
	case MSG_HANGUP:
		return HangUp( "MSG_HANGUP" );
	case MSG_STATE:
		return ReadStateRecord( buf );
	case MSG_VOICE:
		return ReadVoiceRecord( buf );
	default:
		return HangUp( "bad cmd", k_EVoiceHangUpProtocolError );
	}
}

void CVoiceClient::ReadStateRecord( CUtlBuffer &buf )
{
	const uint8 ubFlags = buf.GetUnsignedChar();
	if ( ubFlags >= VC_STATEFLAG_LAST )
		return HangUp( "ubRaw >= VC_STATEFLAG_LAST", k_EVoiceHangUpProtocolError );

	const float flSpeakerVolume = buf.GetUnsignedChar() / 255.0f;
	const float flMicrophoneVolume = buf.GetUnsignedChar() / 255.0f;
	// Both volumes are read before anything is stored, so a short record leaves the hold flag and
	// volumes as they were.
	if ( !buf.IsValid() )
		return;

	m_bRemoteHold = ubFlags & VC_STATEFLAG_ON_HOLD;
	m_flRemoteMicrophoneVolume = flMicrophoneVolume;
	if ( std::exchange( m_flRemoteSpeakerVolume, flSpeakerVolume ) != flSpeakerVolume && m_bReflect )
		SendStateMessageNow();

	// Only a dialing call moves on. A ringing one waits for its own Answer, whatever the peer
	// says.
	if ( ( ubFlags & VC_STATEFLAG_IN_CALL ) && m_eCallState == eCallStateDialing )
	{
		VoiceLog( m_parties.m_tavokIDRemote, "[%d] Transitioning to incall state\n", m_hCall );
		SetCallState( eCallStateInCall );
	}
	// The request does not lift the hold; the helper is told and the decision lies elsewhere.
	if ( ( ubFlags & VC_STATEFLAG_RESUME_REQUEST ) && m_bLocalHold )
		m_system.GetHelper().OnVoiceResumeRequested( m_hCall );
}

void CVoiceClient::ReadVoiceRecord( CUtlBuffer &buf )
{
	const uint16 nSequence = buf.GetUnsignedShort();
	const int cubPayload = buf.GetUnsignedShort();
	if ( cubPayload > k_cubMaxReceivedPayload )
		return HangUp( "count >= MAX_VOICE_PAYLOAD_BYTES", k_EVoiceHangUpProtocolError );

	// Taken before SeekGet moves on to the next record. The seek also fails if the payload claims
	// more bytes than are left, and the pointer is then not used.
	const uint8 *pubPayload = static_cast< const uint8 * >( buf.Base() ) + buf.TellGet();
	if ( !buf.IsValid() || !buf.SeekGet( CUtlBuffer::SEEK_CURRENT, cubPayload ) )
		return;

	// Noted before the sequence check, so duplicates and voice that is not played still count as
	// traffic.
	m_received.m_flLastTime = m_flNow;
	m_received.m_cubSinceRateUpdate += buf.TellMaxPut();

	// A caller is not heard until the call is answered. A callee is, because the state record that says so may come late.
	if ( !BAcceptSequence( nSequence ) || m_eCallState == eCallStateRinging )
		return;

	const EVoiceResult eResult = DecodeVoice( pubPayload, cubPayload );
	// These two results end the call; others do not.
	if ( eResult == k_EVoiceResultDataCorrupted )
		return HangUp( "bad voice payload", k_EVoiceHangUpProtocolError );
	if ( eResult == k_EVoiceResultUnsupportedCodec )
		return HangUp( "unsupported codec", k_EVoiceHangUpUnsupportedCodec );

	// Reached only if the payload did not end the call, so the socket still exists. The copy gets
	// a sequence number of its own instead of the peer's.
	if ( m_bReflect && m_eCallState == eCallStateInCall && m_pSocket->CanSend() &&
		m_ReflectedPackets.Count() < k_cMaxReflectedPackets )
		m_ReflectedPackets.AddToTail( { m_flNow + k_flSecondsUntilReflection, MakeVoiceMessage( pubPayload, cubPayload ) } );
}

// Refuses duplicates and late arrivals. A refused number also becomes the last one, so a jump costs only one record.
bool CVoiceClient::BAcceptSequence( uint16 nSequence )
{
	// After 10, 12 is accepted; a late 11 is refused but remembered, and 13 passes. After a jump
	// from 40000 down to 5, only the 5 is lost, because 6 is compared with 5.
	const std::optional< uint16 > nLast = std::exchange( m_nLastReceivedSequence, nSequence );
	// The first record is always accepted. At the wrap, 65535 may be followed by 0, or by 1 if the
	// 0 was lost.
	if ( !nLast || nSequence > *nLast || ( *nLast == UINT16_MAX && nSequence <= 1 ) )
		return true;

	if ( m_system.GetVerbosity() < 2 )
		return false;
	if ( nSequence == *nLast )
		Msg( "[%d] Got duplicate voice payload [%u], ignoring\n", m_hCall, nSequence );
	else
		Msg( "[%d] Got out of order voice payload [%u:%u], ignoring\n", m_hCall, nSequence, *nLast );
	return false;
}

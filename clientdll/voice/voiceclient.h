#pragma once

// One voice call: between two friends, or to one member of a chat room. The voice system owns it and runs its frame.
//
//	Waiting ─ Call ─────────── Dialing ─ the peer answers ─ InCall
//	        └ OnIncomingCall ─ Ringing ─ Answer ─────────── InCall
//
// HangUp leads from any state back to Waiting, for good. The object stays until the system's next purge, so a call may
// hang up in the middle of its own frame; but then it has no socket any more.
//
// The peers exchange datagrams. Each holds one or more records, which begin with the protocol version and a command:
//
//	5 0                                                hang up. This side says goodbye through the socket instead.
//	5 1  u8 flags, u8 speaker, u8 microphone volume    state; on each change, and every 2 s
//	5 2  u16 sequence, u16 length, voice payload       voice; at most every 50 ms

#include "clientdll/p2p/p2psocket.h"
#include "clientdll/voice/p2pvoice.h"

class CP2PVoiceSystem;

// Hosts see these numbers.
enum ECallState : int32
{
	eCallStateWaiting = 1,
	eCallStateDialing = 2,
	eCallStateRinging = 3,
	eCallStateInCall = 4,
};

// Why a call has ended, as VoiceCallEnded_t reports it.
enum EVoiceHangUpCode : uint32
{
	k_EVoiceHangUpNormal = 0,
	k_EVoiceHangUpNoConnection = 3,
	k_EVoiceHangUpProtocolError = 5,
	k_EVoiceHangUpUnsupportedCodec = 7,
};

// Who talks to whom. One system has at most one live call for each value.
struct VoiceCallParties_t
{
	bool operator==( const VoiceCallParties_t & ) const = default;
	bool BChatRoom() const { return m_tavokIDChatRoom != CTavokID(); }

	CTavokID m_tavokIDLocal;
	CTavokID m_tavokIDRemote;
	CTavokID m_tavokIDChatRoom;  // zero for a call between two friends
};

class CVoiceClient final : public IP2PLocalCandidatesNotify
{
public:
	// A reflecting call plays nothing and records nothing: it sends the peer's voice back half a second later.
	CVoiceClient( CP2PVoiceSystem &system, HVoiceCall hCall, const VoiceCallParties_t &parties, bool bReflect, double flNow );
	~CVoiceClient();

	HVoiceCall GetHandle() const { return m_hCall; }
	const VoiceCallParties_t &GetParties() const { return m_parties; }
	ECallState GetCallState() const { return m_eCallState; }

	// Setting the call up and ending it (voiceclient.cpp).
	void Call( const netadr_t &adrSTUN, const netadr_t &adrRelay );
	void OnIncomingCall( uint32 eRemoteNATType, const netadr_t &adrSTUN, const netadr_t &adrRelay );
	void AddRemoteCandidates( CUtlVector< Candidate > &vecCandidates );  // may change them
	void Answer();
	void HangUp( const char *pchReason, EVoiceHangUpCode eCode = k_EVoiceHangUpNormal );
	void OnUserGoneOffline( CTavokID tavokID );
	void TestVoiceDisconnect();

	// Answers in one second. A call from a chat room is not answered until the room has the caller as a member.
	void ScheduleAutoAnswer();

	void RunFrame( double flNow );

	// Request and release the microphone.
	void StartTalking();
	void EndTalking();

	// While either side holds the call, no voice is sent or played. A resume request asks the peer to stop holding it.
	void PutOnHold( bool bHold );
	void SendResumeRequest();
	bool BIsLocalOnHold() const { return m_bLocalHold; }
	bool BIsRemoteOnHold() const { return m_bRemoteHold; }

	void SendStateMessageNow() { m_flNextStateMessageTime = m_flNow; }

	// Takes the microphone's payload of this frame. It is dropped unless the peer is meant to hear it.
	void QueueVoicePayload( const CUtlBuffer &bufMicrophone );

	// For calibration: plays the microphone's payload as if a peer had sent it.
	void FeedLocalVoice( const CUtlBuffer &bufMicrophone );

	void CreateAudioOutputStream();
	void ReleaseAudioOutputStream() { m_pAudioOutputStream.reset(); }

	bool BCanSend() const { return m_pSocket && m_pSocket->BIsWritable(); }
	bool BCanReceive() const { return m_pSocket && m_pSocket->BIsReadable(); }
	bool BHasReceivedVoice() const { return m_Decoder.BHasReceivedData(); }
	float TimeSinceLastVoiceDataReceived() const { return float( m_flNow - m_received.m_flLastTime ); }
	float TimeSinceLastVoiceDataSend() const { return float( m_flNow - m_sent.m_flLastTime ); }
	float GetEstimatedBitsPerSecond( bool bIncoming ) const { return ( bIncoming ? m_received : m_sent ).m_flBitsPerSecond; }
	float GetPeakSample( bool bIncoming ) const;
	VoiceCallStats_t GetStats() const;

	void Validate( CValidator &validator, const char *pchName );

	// The socket calls these two.
	void NotifyLocalCandidate( IP2PSocket *pSocket, const Candidate &candidate ) override;
	void OnP2PStateChanged( IP2PSocket *pSocket, EP2PConnectionState eNewState, EP2PConnectionState eOldState ) override;

private:
	// Voice records in one direction.
	struct Traffic_t
	{
		double m_flLastTime = 0;
		uint32 m_cubSinceRateUpdate = 0;
		float m_flBitsPerSecond = 0;
	};

	struct Reflected_t
	{
		double m_flSendTime;
		CUtlVector< uint8 > m_vecMessage;
	};

	void CreateSocket();
	void DestroySocket();
	void SetCallState( ECallState eState );
	void UpdateTone();
	void CheckAutoAnswer();
	void SendLocalCandidates();
	bool BApplyRelayOnlyRule( Candidate &candidate, const char *pchSide ) const;
	void UpdateRates();
	EVoiceResult DecodeVoice( const void *pvPayload, int cubPayload );
	void ServiceVoiceMixer();

	// The messages (voiceclient.protocol.cpp).
	void ServiceSocket();
	void SendStateMessage();
	bool BShouldQueueVoicePayload() const;
	void SendQueuedVoice();
	CUtlVector< uint8 > MakeVoiceMessage( const void *pvPayload, int cubPayload );
	void ReadMessages();
	void ReadRecord( CUtlBuffer &buf );
	void ReadStateRecord( CUtlBuffer &buf );
	void ReadVoiceRecord( CUtlBuffer &buf );
	bool BAcceptSequence( uint16 nSequence );

	CP2PVoiceSystem &m_system;
	const HVoiceCall m_hCall;
	const VoiceCallParties_t m_parties;
	const bool m_bReflect;
	const bool m_bVerboseLog;
	double m_flNow;

	ECallState m_eCallState = eCallStateWaiting;
	std::optional< ENotificationSound > m_eTone;  // the dial or ring tone that this call is playing
	std::optional< double > m_flAutoAnswerTime;

	IP2PSocket *m_pSocket = NULL;
	netadr_t m_adrSTUN;
	netadr_t m_adrRelay;
	CUtlVector< Candidate > m_LocalCandidates;  // gathered, and not yet sent

	// For GetStats.
	bool m_bPlacedByUs = false;
	bool m_bConnected = false;
	bool m_bRelayed = false;
	bool m_bHasRemoteCandidates = false;
	uint32 m_nLocalNATType = 0;
	uint32 m_nRemoteNATType = 0;

	// What state records carry.
	double m_flNextStateMessageTime = -1;
	bool m_bLocalHold = false;
	bool m_bRemoteHold = false;
	bool m_bResumeRequestPending = false;
	double m_flLastResumeRequestTime = 0;
	float m_flRemoteSpeakerVolume = 1;
	float m_flRemoteMicrophoneVolume = 1;

	// Outgoing voice.
	CUtlBuffer m_QueuedVoicePayload;
	CUtlVector< Reflected_t > m_ReflectedPackets;  // oldest first
	double m_flNextVoiceSendTime = 0;
	uint16 m_nNextSendSequence = 0;

	// Incoming voice.
	std::optional< uint16 > m_nLastReceivedSequence;
	CVoiceDecoder m_Decoder;
	bool m_bMixing = false;  // enough has been decoded to start playing
	std::unique_ptr< IAudioOutputStream > m_pAudioOutputStream;
	CWaveFileWriter m_VoiceOutputFile{ "voice output" };

	Traffic_t m_sent;
	Traffic_t m_received;
	double m_flLastRateUpdate = 0;

	// What the log has already said.
	bool m_bLoggedCanSend = false;
	bool m_bLoggedShouldQueue = false;
	bool m_bLoggedFirstSend = false;
	bool m_bLoggedStateMessage = false;
};

#pragma once

// The interfaces between the friends component and voice chat.
//
//	IP2PVoiceSingleton    one for the process: the microphone and the audio devices
//	IP2PVoiceSystem       one for each client user: its calls and its voice chat rooms. CFriendsVoice owns it.
//	IP2PVoiceHelper       CFriendsVoice, as the voice system sees it
//
// All calls are made on the main loop. The objects come from the module of p2pvoicemodule.h.

#include "core1/netadr.h"
#include "public/tavokid.h"

class CUtlBuffer;
class CValidator;
struct Candidate;
struct MsgClientP2PIntroducerData_t;

enum EVoiceCallOutcome : uint32
{
	k_EVoiceCallOutcomeIncoming = 1,  // the other side placed the call
	k_EVoiceCallOutcomeConnected = 2,
	k_EVoiceCallOutcomeNoConnection = 3,  // although the other side sent candidates
	k_EVoiceCallOutcomeNoCandidates = 4,
};

struct VoiceCallStats_t
{
	EVoiceCallOutcome m_eOutcome = k_EVoiceCallOutcomeIncoming;
	uint32 m_eLocalNATType = 0;
	uint32 m_eRemoteNATType = 0;
	uint8 m_ubFlags = 0;  // bit 0: a call in a chat room; bit 1: through a relay
};

// Results of GetChatRoomVoiceStatus that the friends component also gives by itself.
constexpr int32 k_nVoiceStatusNoVoice = 0;
constexpr int32 k_nVoiceStatusUnknownRoom = 1;
constexpr int32 k_nVoiceStatusUnknownMember = 2;

class IP2PVoiceHelper
{
public:
	// Passes at most 1,450 bytes to another client, by way of the service.
	virtual void SendIntroducerMessage( const void *pvData, uint32 cubData ) = 0;

	// Each of these four becomes a callback for the user interface.
	virtual void OnIncomingVoiceCall( HVoiceCall hCall, CTavokID tavokIDRemote, CTavokID tavokIDChat, bool bReply ) = 0;
	virtual void OnVoiceCallEnded( HVoiceCall hCall, uint32 unCode ) = 0;
	virtual void OnVoiceResumeRequested( HVoiceCall hCall ) = 0;
	virtual void OnChatRoomVoiceStatus( CTavokID tavokIDChat, CTavokID tavokIDMember ) = 0;

	virtual void ReportVoiceCallStats( HVoiceCall hCall, const VoiceCallStats_t &stats ) = 0;
	virtual bool BAcceptCallFrom( CTavokID tavokIDRemote ) = 0;

	// The types are 0 for no connection, 1 for a direct one and 2 for one through a relay.
	virtual void OnP2PConnectionTypeChanged( int eNewType, int eOldType ) = 0;

protected:
	~IP2PVoiceHelper() = default;
};

// For an unknown call handle or room, a command does nothing and a query returns a default.
class IP2PVoiceSystem
{
public:
	static constexpr const char *k_pchInterfaceVersion = "p2pvoice002";

	virtual bool Init( IP2PVoiceHelper *pHelper, const netadr_t &adrSTUN, const netadr_t &adrRelay ) = 0;
	virtual void Shutdown() = 0;  // hangs up every call, and deletes the system
	virtual void RunFrame( bool bHoldMicrophone, const netadr_t &adrSTUN, const netadr_t &adrRelay ) = 0;
	virtual void SetVerbosity( int nVerbosity ) = 0;

	// Nobody has checked the body's length field yet.
	virtual void OnIntroducerMessageReceived( CTavokID tavokIDHeader, const MsgClientP2PIntroducerData_t &body ) = 0;
	virtual void AddLocalCandidate( CTavokID tavokIDLocal, CTavokID tavokIDRemote, bool bDialing, CTavokID tavokIDChat,
		const Candidate &candidate, const netadr_t &adrRelay ) = 0;

	virtual HVoiceCall VoiceCall( CTavokID tavokIDLocal, CTavokID tavokIDFriend ) = 0;
	virtual void VoiceHangUp( HVoiceCall hCall ) = 0;
	virtual void SetVoiceSpeakerVolume( float flVolume ) = 0;
	virtual void SetVoiceMicrophoneVolume( float flVolume ) = 0;
	virtual void SetAutoAnswer( bool bAutoAnswer ) = 0;
	virtual void VoiceAnswer( HVoiceCall hCall ) = 0;
	virtual void VoicePutOnHold( HVoiceCall hCall, bool bHold ) = 0;
	virtual bool BVoiceIsLocalOnHold( HVoiceCall hCall ) = 0;
	virtual bool BVoiceIsRemoteOnHold( HVoiceCall hCall ) = 0;
	virtual void SetDoNotDisturb( bool bDoNotDisturb ) = 0;
	virtual void EnableVoiceNotificationSounds( bool bEnable ) = 0;
	virtual void EnableVoiceCalibration( bool bEnable ) = 0;
	virtual bool IsVoiceCalibrating() = 0;
	virtual float GetVoiceCalibrationSamplePeak() = 0;
	virtual void StartTalking( HVoiceCall hCall ) = 0;
	virtual void EndTalking( HVoiceCall hCall ) = 0;
	virtual bool VoiceIsValid( HVoiceCall hCall ) = 0;
	virtual int32 GetCallState( HVoiceCall hCall ) = 0;
	virtual float GetVoiceMicrophoneVolume() = 0;
	virtual float GetVoiceSpeakerVolume() = 0;
	virtual float TimeSinceLastVoiceDataReceived( HVoiceCall hCall ) = 0;
	virtual float TimeSinceLastVoiceDataSend( HVoiceCall hCall ) = 0;
	virtual bool BCanSend( HVoiceCall hCall ) = 0;
	virtual bool BCanReceive( HVoiceCall hCall ) = 0;
	virtual float GetEstimatedBitsPerSecond( HVoiceCall hCall, bool bIncoming ) = 0;
	virtual float GetPeakSample( HVoiceCall hCall, bool bIncoming ) = 0;
	virtual void SendResumeRequest( HVoiceCall hCall ) = 0;

	virtual void AddChatRoom( CTavokID tavokIDChat, CTavokID tavokIDLocal ) = 0;
	virtual void RemoveChatRoom( CTavokID tavokIDChat ) = 0;
	virtual int AddChatRoomMember( CTavokID tavokIDChat, CTavokID tavokIDMember ) = 0;
	virtual void RemoveChatRoomMember( CTavokID tavokIDChat, CTavokID tavokIDMember ) = 0;
	virtual void OnChatRoomMemberStartedSpeaking( CTavokID tavokIDChat, CTavokID tavokIDMember ) = 0;
	virtual void OnChatRoomMemberStoppedSpeaking( CTavokID tavokIDChat, CTavokID tavokIDMember ) = 0;
	virtual int32 GetChatRoomVoiceStatus( CTavokID tavokIDChat, CTavokID tavokIDMember ) = 0;
	virtual float GetChatRoomPeakSample( CTavokID tavokIDChat, CTavokID tavokIDMember, bool bIncoming ) = 0;

	virtual void SetPortTypes( uint32 unPortTypes ) = 0;
	virtual void SetInGameVoiceSpeaking( bool bSpeaking ) = 0;
	virtual bool IsInGameVoiceSpeaking() = 0;
	virtual void ChatRoomVoiceRetryConnections( CTavokID tavokIDChat ) = 0;
	virtual bool VoiceIsAvailable() = 0;
	virtual void TestVoiceDisconnect( HVoiceCall hCall ) = 0;
	virtual void TestChatRoomPeerDisconnect( CTavokID tavokIDChat, CTavokID tavokIDMember ) = 0;
	virtual void TestVoicePacketLoss( float flFraction ) = 0;
	virtual void OnUserCameOnline( CTavokID tavokID ) = 0;
	virtual void OnUserGoneOffline( CTavokID tavokID ) = 0;
	virtual void Validate( CValidator &validator, const char *pchName ) = 0;
	virtual HVoiceCall FindFriendVoiceChatHandle( CTavokID tavokIDLocal, CTavokID tavokIDFriend ) = 0;

protected:
	~IP2PVoiceSystem() = default;
};

class IP2PVoiceSingleton
{
public:
	static constexpr const char *k_pchInterfaceVersion = "p2pvoicesingleton002";

	// Called before the first voice system is created, and after the last one has gone.
	virtual bool Init() = 0;
	virtual void Shutdown() = 0;

	virtual void MicrophoneThink() = 0;  // the frame
	virtual bool ReinitAudio() = 0;      // returns true if the microphone is now another device
	virtual void SetNATType( int eNATType ) = 0;
	virtual void SetAutoReflectVoice( bool bReflect ) = 0;
	virtual void StartMicrophone( const void *pvRequester ) = 0;
	virtual void StopMicrophone( const void *pvRequester ) = 0;
	virtual bool IsMicrophoneActive() = 0;
	virtual CUtlBuffer *GetMicrophoneBuffer() = 0;
	virtual CUtlBuffer *GetMicrophoneBufferRaw() = 0;
	virtual int DecompressVoice( CTavokID tavokIDSender, const void *pvData, int cubData, void *pvOut, int cubOut,
		uint32 *pcubWritten, uint32 nSampleRate ) = 0;
	virtual void ResetDecoders() = 0;
	virtual bool SetMicBoost( bool bBoost ) = 0;
	virtual bool GetMicBoost() = 0;
	virtual bool HasHardwareMicBoost() = 0;
	virtual const char *GetMicDeviceName() = 0;

protected:
	~IP2PVoiceSingleton() = default;
};

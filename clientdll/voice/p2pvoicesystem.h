#pragma once

// The calls and the voice chat rooms of one user. The friends component drives it through the interfaces of ip2pvoice.h.
//
// Placing a call creates a socket, and each address of that socket goes to the other user as an introducer message
// (clientdll/p2p/tracker.h). The first such message makes the other user's system create a ringing call, or refuse with
// a nack. The ringing call sends its own addresses back, so the two are connected before anybody answers.
//
// Introducer messages are only queued when they arrive, and a call that has hung up is only listed as dead. Both are
// dealt with in the next frame, so that no call appears or disappears under another operation.

#include "clientdll/voice/multiuservoicechat.h"
#include "clientdll/voice/voiceclient.h"

// Local candidates that are not sent to peers, for trying out the other ways: the bits of SetPortTypes.
enum EVoicePortTypes : uint32
{
	k_EVoicePortTypeNoLocalUDP = 0x1,
	k_EVoicePortTypeNoSTUN = 0x2,
	k_EVoicePortTypeNoRelay = 0x4,
	k_EVoicePortTypeNoTCP = 0x8,
};

class CP2PVoiceSystem final : public IP2PVoiceSystem
{
public:
	// Life and frame (p2pvoicesystem.cpp). The helper must outlive the system.
	bool Init( IP2PVoiceHelper *pHelper, const netadr_t &adrSTUN, const netadr_t &adrRelay ) override;
	void Shutdown() override;
	void RunFrame( bool bHoldMicrophone, const netadr_t &adrSTUN, const netadr_t &adrRelay ) override;
	void Validate( CValidator &validator, const char *pchName ) override;
	void OnUserCameOnline( CTavokID tavokID ) override;
	void OnUserGoneOffline( CTavokID tavokID ) override;

	// Settings.
	void SetVerbosity( int nVerbosity ) override { m_nVerbosity = nVerbosity; }
	void SetAutoAnswer( bool bAutoAnswer ) override { m_bAutoAnswer = bAutoAnswer; }
	void SetDoNotDisturb( bool bDoNotDisturb ) override { m_bDoNotDisturb = bDoNotDisturb; }
	void EnableVoiceNotificationSounds( bool ) override {}  // they are always on
	void SetPortTypes( uint32 unPortTypes ) override { m_nPortTypes = unPortTypes; }
	void TestVoicePacketLoss( float flFraction ) override { m_flTestPacketLoss = flFraction; }
	void SetVoiceSpeakerVolume( float flVolume ) override { m_flSpeakerVolume = flVolume; }
	float GetVoiceSpeakerVolume() override { return m_flSpeakerVolume; }
	void SetVoiceMicrophoneVolume( float flVolume ) override { GVoiceEngine().SetMicrophoneVolume( flVolume ); }
	float GetVoiceMicrophoneVolume() override { return GVoiceEngine().GetMicrophoneVolume(); }
	bool VoiceIsAvailable() override { return GVoiceEngine().BMicrophoneAvailable(); }

	// While the user talks inside a game, the calls do not get the microphone.
	void SetInGameVoiceSpeaking( bool bSpeaking ) override { m_bInGameVoiceSpeaking = bSpeaking; }
	bool IsInGameVoiceSpeaking() override { return m_bInGameVoiceSpeaking; }

	// While calibrating, the user hears the own microphone, and nobody else does.
	void EnableVoiceCalibration( bool bEnable ) override;
	bool IsVoiceCalibrating() override { return m_bCalibrating; }
	float GetVoiceCalibrationSamplePeak() override;

	// Calls. If there is already a call between the two users, VoiceCall returns its handle.
	HVoiceCall VoiceCall( CTavokID tavokIDLocal, CTavokID tavokIDFriend ) override;
	HVoiceCall FindFriendVoiceChatHandle( CTavokID tavokIDLocal, CTavokID tavokIDFriend ) override;
	bool VoiceIsValid( HVoiceCall hCall ) override;
	void StartTalking( HVoiceCall hCall ) override;  // of the calls between friends, only this one gets the microphone

	// Passed to the CVoiceClient.
	void VoiceAnswer( HVoiceCall hCall ) override;
	void VoiceHangUp( HVoiceCall hCall ) override;
	void VoicePutOnHold( HVoiceCall hCall, bool bHold ) override;
	void SendResumeRequest( HVoiceCall hCall ) override;
	void EndTalking( HVoiceCall hCall ) override;
	void TestVoiceDisconnect( HVoiceCall hCall ) override;
	int32 GetCallState( HVoiceCall hCall ) override;
	bool BVoiceIsLocalOnHold( HVoiceCall hCall ) override;
	bool BVoiceIsRemoteOnHold( HVoiceCall hCall ) override;
	bool BCanSend( HVoiceCall hCall ) override;
	bool BCanReceive( HVoiceCall hCall ) override;
	float TimeSinceLastVoiceDataReceived( HVoiceCall hCall ) override;
	float TimeSinceLastVoiceDataSend( HVoiceCall hCall ) override;
	float GetEstimatedBitsPerSecond( HVoiceCall hCall, bool bIncoming ) override;
	float GetPeakSample( HVoiceCall hCall, bool bIncoming ) override;

	// Chat rooms; most of these are passed to the CVoiceMultiUserChat. AddChatRoomMember returns 0, or -1 for an unknown room.
	void AddChatRoom( CTavokID tavokIDChat, CTavokID tavokIDLocal ) override;
	void RemoveChatRoom( CTavokID tavokIDChat ) override;
	int AddChatRoomMember( CTavokID tavokIDChat, CTavokID tavokIDMember ) override;
	void RemoveChatRoomMember( CTavokID tavokIDChat, CTavokID tavokIDMember ) override;
	void OnChatRoomMemberStartedSpeaking( CTavokID tavokIDChat, CTavokID tavokIDMember ) override;
	void OnChatRoomMemberStoppedSpeaking( CTavokID tavokIDChat, CTavokID tavokIDMember ) override;
	void ChatRoomVoiceRetryConnections( CTavokID tavokIDChat ) override;
	void TestChatRoomPeerDisconnect( CTavokID tavokIDChat, CTavokID tavokIDMember ) override;
	int32 GetChatRoomVoiceStatus( CTavokID tavokIDChat, CTavokID tavokIDMember ) override;
	float GetChatRoomPeakSample( CTavokID tavokIDChat, CTavokID tavokIDMember, bool bIncoming ) override;

	// Introducer messages (p2pvoicesystem.signalling.cpp).
	void OnIntroducerMessageReceived( CTavokID tavokIDHeader, const MsgClientP2PIntroducerData_t &body ) override;
	void AddLocalCandidate( CTavokID tavokIDLocal, CTavokID tavokIDRemote, bool bDialing, CTavokID tavokIDChat,
		const Candidate &candidate, const netadr_t &adrRelay ) override;

	// For the calls and the rooms.
	IP2PVoiceHelper &GetHelper() const { return *m_pHelper; }
	CVoiceClient *FindCall( const VoiceCallParties_t &parties ) const;  // NULL if there is none, or it has hung up
	HVoiceCall ChatRoomVoiceCall( CTavokID tavokIDChat, CTavokID tavokIDLocal, CTavokID tavokIDMember );
	void OnHangUp( CVoiceClient *pCall, EVoiceHangUpCode eCode );
	bool BIsChatRoomMember( CTavokID tavokIDChat, CTavokID tavokID );
	bool IsChatRoomMemberSpeaking( CTavokID tavokIDChat, CTavokID tavokID ) const;
	HVoiceCall GetTalkingCall() const { return m_hTalkingCall; }
	int GetVerbosity() const { return m_nVerbosity; }
	float GetTestPacketLoss() const { return m_flTestPacketLoss; }
	bool BRelayOnly() const { return m_bRelayOnly; }

	// For the voice engine. Each applies to all calls.
	void CreateAudioOutputStreams();
	void ReleaseAudioOutputStreams();
	void SendStateMessagesNow();

private:
	CVoiceClient *GetVoiceClient( HVoiceCall hCall ) const;  // NULL for an unknown handle
	CVoiceClient *CreateCall( const VoiceCallParties_t &parties );
	HVoiceCall PlaceCall( const VoiceCallParties_t &parties );
	void PurgeDeadClients();
	void RunCalibration( const CUtlBuffer &bufMicrophone );
	CVoiceMultiUserChat *GetChatRoom( CTavokID tavokIDChat ) const;

	void DispatchTrackerPayload( std::span< const uint8 > payload );
	void OnConnectionNack( std::span< const uint8 > payload );
	void OnRemoteCandidates( std::span< const uint8 > payload );
	CVoiceClient *AcceptCall( const VoiceCallParties_t &parties, bool bPeerDialing );
	bool BIsCandidateFilteredOut( CTavokID tavokIDLocal, CTavokID tavokIDRemote, const Candidate &candidate ) const;

	IP2PVoiceHelper *m_pHelper = NULL;
	netadr_t m_adrSTUN;
	netadr_t m_adrRelay;
	double m_flLastFrameTime = 0;
	CUtlVector< CUtlVector< uint8 > > m_Packets;  // introducer payloads, in the order of arrival

	CUtlMap< HVoiceCall, std::unique_ptr< CVoiceClient > > m_Clients;
	CUtlVector< CVoiceClient * > m_DeadClients;  // they are still in m_Clients
	HVoiceCall m_hNextCall = 100;
	HVoiceCall m_hTalkingCall = 0;
	CUtlMap< CTavokID, std::unique_ptr< CVoiceMultiUserChat > > m_ChatRooms;

	bool m_bCalibrating = false;
	std::unique_ptr< CVoiceClient > m_pCalibrationClient;  // a call without a socket

	int m_nVerbosity = 0;
	bool m_bAutoAnswer = false;
	bool m_bDoNotDisturb = false;
	bool m_bInGameVoiceSpeaking = false;
	bool m_bRelayOnly = false;
	uint32 m_nPortTypes = 0;
	float m_flSpeakerVolume = 0.5f;
	float m_flTestPacketLoss = 0;
};

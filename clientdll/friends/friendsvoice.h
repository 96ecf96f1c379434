#pragma once

// Voice between friends, as the user interface and games use it. The class owns the user's voice system, which makes the calls.
//
//	VoiceCall( tavokIDLocal, tavokIDFriend )  ─ VoiceCallPlaced_t brings the call's handle
//	VoiceHangUp( hCall )                      ─ VoiceCallEnded_t
//
// An interface method that only passes its arguments to the voice system, such as VoiceHangUp, stands in no class:
// interfaces.tbl names the voice system as the part that serves it. Without a voice system it does nothing, and returns 0 or
// false.
//
// Push-to-talk is a setting of the account. Which games' pipes speak is not, and so outlasts a change of account.

#include "clientdll/user/base/userpart.h"
#include "clientdll/voice/ip2pvoice.h"

class CUser;

class CFriendsVoice final : public CUserPart, public IP2PVoiceHelper
{
public:
	explicit CFriendsVoice( CUser &user );
	~CFriendsVoice();  // the voice system must have been detached

	// There is no voice system if the engine forbids one or none can be made.
	void AttachVoiceSystem();
	void DetachVoiceSystem();
	IP2PVoiceSystem *GetVoiceSystem() const { return m_pVoiceSystem; }

	// From another user's voice system. The service has passed it on.
	void OnP2PIntroducerMessage( CTavokID tavokIDHeader, const MsgClientP2PIntroducerData_t &body );

	// The rest of this section serves IClientFriends.
	void VoiceCall( CTavokID tavokIDLocal, CTavokID tavokIDFriend );
	HVoiceCall FindFriendVoiceChatHandle( CTavokID tavokIDFriend );
	void SetInGameVoiceSpeaking( CTavokID tavokIDUnused, bool bSpeaking );  // on while any pipe says so
	bool IsInGameVoiceSpeaking() { return m_pVoiceSystem && m_pVoiceSystem->IsInGameVoiceSpeaking(); }

	void SetPushToTalkEnabled( bool bEnable );
	bool IsPushToTalkEnabled() { return m_bUsePushToTalk; }
	void SetPushToTalkKey( int32 nKey );
	int32 GetPushToTalkKey() { return m_nPushToTalkKey; }
	bool IsPushToTalkKeyDown() { return m_bPushToTalkKeyDown; }

	// Without a voice system these return 1.
	float GetVoiceMicrophoneVolume();
	float GetVoiceSpeakerVolume();
	float GetChatRoomPeakSample( CTavokID tavokIDChat, CTavokID tavokID, bool bIncoming );

	// Passed to the IP2PVoiceSingleton of the process.
	void ReinitAudio();
	void SetAutoReflectVoice( bool bReflect );
	void SetMicBoost( bool bBoost );
	bool GetMicBoost();
	bool HasHardwareMicBoost();
	const char *GetMicDeviceName();

	void Validate( CValidator &validator, const char *pchName );

private:
	// CUserPart
	void OnAccountChanged( CTavokID tavokIDFormer ) override;
	void LoadAccount() override;
	void OnPipeReleased( HTavokPipe hPipe ) override { SetPipeSpeaking( hPipe, false ); }
	void RunFrame() override;
	void Shutdown() override { DetachVoiceSystem(); }

	// IP2PVoiceHelper: what the voice system reports
	void SendIntroducerMessage( const void *pvData, uint32 cubData ) override;
	void OnIncomingVoiceCall( HVoiceCall hCall, CTavokID tavokIDRemote, CTavokID tavokIDChat, bool bReply ) override;
	void OnVoiceCallEnded( HVoiceCall hCall, uint32 unCode ) override;
	void OnVoiceResumeRequested( HVoiceCall hCall ) override;
	void OnChatRoomVoiceStatus( CTavokID tavokIDChat, CTavokID tavokIDMember ) override;
	void ReportVoiceCallStats( HVoiceCall hCall, const VoiceCallStats_t &stats ) override;
	bool BAcceptCallFrom( CTavokID tavokIDRemote ) override;
	void OnP2PConnectionTypeChanged( int eNewType, int eOldType ) override;

	void SetPipeSpeaking( HTavokPipe hPipe, bool bSpeaking );

	CUser &m_user;
	IP2PVoiceSystem *m_pVoiceSystem = NULL;
	CUtlVector< HTavokPipe > m_vecInGameVoiceSpeakingPipes;
	bool m_bUsePushToTalk = false;
	int32 m_nPushToTalkKey = 0;
	bool m_bPushToTalkKeyDown = false;
};

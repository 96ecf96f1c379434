#pragma once

// The voice side of one chat room. There is no server in between: the local user has one call to each member, while
// both of them are "speaking". Speaking here means taking part in the room's voice chat, not making a sound.
//
// The voice system owns the room and the calls. Either side of a call may have placed it. An operation on a user who is not
// a member does nothing.

#include "clientdll/voice/ip2pvoice.h"
#include "public/core1/utlmap.h"

#include <optional>

class CP2PVoiceSystem;
class CVoiceClient;

// Hosts see these numbers. The values 0 to 2 are defined in ip2pvoice.h.
enum EMemberVoiceStatus : int32
{
	k_EMemberVoiceStatusNotMember = k_nVoiceStatusUnknownMember,
	k_EMemberVoiceStatusNotSpeaking = 3,
	k_EMemberVoiceStatusSilent = 4,  // the local user is silent in this frame, or no voice has come from the member yet
	k_EMemberVoiceStatusHeard = 5,
	k_EMemberVoiceStatusLocalUserNotSpeaking = 6,
	k_EMemberVoiceStatusConnecting = 7,
	k_EMemberVoiceStatusNeverConnected = 8,
	k_EMemberVoiceStatusConnectionLost = 9,
};

class CVoiceMultiUserChat
{
public:
	CVoiceMultiUserChat( CP2PVoiceSystem &system, CTavokID tavokIDChatRoom, CTavokID tavokIDLocalUser );
	~CVoiceMultiUserChat();

	// The local user is never added. Removing a member hangs up the call to that member.
	void AddMember( CTavokID tavokID );
	void RemoveMember( CTavokID tavokID );

	// These also take the local user's id. While the local user is speaking, the microphone is on.
	void OnMemberStartedSpeaking( CTavokID tavokID );
	void OnMemberStoppedSpeaking( CTavokID tavokID );  // the calls stay
	void OnMemberCameOnline( CTavokID tavokID );
	void OnMemberGoneOffline( CTavokID tavokID );
	bool IsMemberSpeaking( CTavokID tavokID ) const;
	EMemberVoiceStatus GetMemberVoiceStatus( CTavokID tavokID ) const;

	// With the id 0, returns the highest peak of all members. For a user who is not a member it returns 1.
	float GetMemberPeakSample( CTavokID tavokID, bool bIncoming ) const;

	// Places the calls that are missing.
	void ConnectToSpeakingMembers();
	void DisconnectFromMember( CTavokID tavokID );
	void TestPeerDisconnect( CTavokID tavokID );
	void OnCallEnded( CTavokID tavokID );

	// Reports each change of a member's status, at most a second late.
	void RunFrame( double flNow );

	void Validate( CValidator &validator, const char *pchName );

private:
	struct MUCMember_t
	{
		bool m_bSpeaking = false;
		bool m_bWasConnected = false;
		std::optional< EMemberVoiceStatus > m_eStatus;  // as last reported
		double m_flStatusTime = -1;
	};

	CVoiceClient *GetCallTo( CTavokID tavokID ) const;
	void ConnectToMember( CTavokID tavokID );
	void RefreshStatus( CTavokID tavokID, MUCMember_t &member );

	CP2PVoiceSystem &m_system;
	const CTavokID m_TavokIDChatRoom;
	const CTavokID m_TavokIDLocalUser;
	CUtlMap< CTavokID, MUCMember_t > m_mapMembers;
	bool m_bLocalUserSpeaking = false;
	double m_flNow = 0;
};

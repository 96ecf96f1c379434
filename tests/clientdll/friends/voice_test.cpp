// The voice front of the friends component, against a voice system that records its calls.

#include "clientdll/user/base/baseusermessages.h"
#include "clientdll/voice/p2pvoicemodule.h"
#include "tests/clientdll/friends/friendsworld.h"

#include <sstream>

namespace
{
std::vector< std::string > s_vecCalls;  // main loop only

std::ostream &operator<<( std::ostream &stream, CTavokID tavokID )
{
	return stream << tavokID.GetAccountID();
}

// Notes a call as "Name 1 2". Every query returns 7, or true. The arguments are copies, because no reference can be bound to a
// member of a packed message.
int Record( const char *pchName, auto... args )
{
	std::ostringstream stream;
	stream << pchName;
	( ( stream << ' ' << args ), ... );
	s_vecCalls.push_back( stream.str() );
	return 7;
}

#define RECORD( Result, Name, parameters, ... )                                                                                  \
	Result Name parameters override                                                                                              \
	{                                                                                                                            \
		return Result( Record( #Name __VA_OPT__(, ) __VA_ARGS__ ) );                                                             \
	}

// clang-format off
class CRecordingVoiceSystem final : public IP2PVoiceSystem
{
public:
	void RunFrame( bool, const netadr_t &, const netadr_t & ) override {}
	void Validate( CValidator &, const char * ) override {}
	void SetInGameVoiceSpeaking( bool bSpeaking ) override { m_bSpeaking = bSpeaking; }
	bool IsInGameVoiceSpeaking() override { return m_bSpeaking; }
	RECORD( bool, Init, ( IP2PVoiceHelper *, const netadr_t &, const netadr_t & ) )
	RECORD( void, OnIntroducerMessageReceived, ( CTavokID, const MsgClientP2PIntroducerData_t &body ), body.m_cubDataLen )
	RECORD( void, AddLocalCandidate, ( CTavokID, CTavokID, bool, CTavokID, const Candidate &, const netadr_t & ) )
	RECORD( HVoiceCall, VoiceCall, ( CTavokID a, CTavokID b ), a, b )
	RECORD( void, Shutdown, () )
	RECORD( void, SetVerbosity, ( int a ), a )
	RECORD( void, VoiceHangUp, ( HVoiceCall a ), a )
	RECORD( void, SetVoiceSpeakerVolume, ( float a ), a )
	RECORD( void, SetVoiceMicrophoneVolume, ( float a ), a )
	RECORD( void, SetAutoAnswer, ( bool a ), a )
	RECORD( void, VoiceAnswer, ( HVoiceCall a ), a )
	RECORD( void, VoicePutOnHold, ( HVoiceCall a, bool b ), a, b )
	RECORD( bool, BVoiceIsLocalOnHold, ( HVoiceCall a ), a )
	RECORD( bool, BVoiceIsRemoteOnHold, ( HVoiceCall a ), a )
	RECORD( void, SetDoNotDisturb, ( bool a ), a )
	RECORD( void, EnableVoiceNotificationSounds, ( bool a ), a )
	RECORD( void, EnableVoiceCalibration, ( bool a ), a )
	RECORD( bool, IsVoiceCalibrating, () )
	RECORD( float, GetVoiceCalibrationSamplePeak, () )
	RECORD( void, StartTalking, ( HVoiceCall a ), a )
	RECORD( void, EndTalking, ( HVoiceCall a ), a )
	RECORD( bool, VoiceIsValid, ( HVoiceCall a ), a )
	RECORD( int32, GetCallState, ( HVoiceCall a ), a )
	RECORD( float, GetVoiceMicrophoneVolume, () )
	RECORD( float, GetVoiceSpeakerVolume, () )
	RECORD( float, TimeSinceLastVoiceDataReceived, ( HVoiceCall a ), a )
	RECORD( float, TimeSinceLastVoiceDataSend, ( HVoiceCall a ), a )
	RECORD( bool, BCanSend, ( HVoiceCall a ), a )
	RECORD( bool, BCanReceive, ( HVoiceCall a ), a )
	RECORD( float, GetEstimatedBitsPerSecond, ( HVoiceCall a, bool b ), a, b )
	RECORD( float, GetPeakSample, ( HVoiceCall a, bool b ), a, b )
	RECORD( void, SendResumeRequest, ( HVoiceCall a ), a )
	RECORD( void, AddChatRoom, ( CTavokID a, CTavokID b ), a, b )
	RECORD( void, RemoveChatRoom, ( CTavokID a ), a )
	RECORD( int, AddChatRoomMember, ( CTavokID a, CTavokID b ), a, b )
	RECORD( void, RemoveChatRoomMember, ( CTavokID a, CTavokID b ), a, b )
	RECORD( void, OnChatRoomMemberStartedSpeaking, ( CTavokID a, CTavokID b ), a, b )
	RECORD( void, OnChatRoomMemberStoppedSpeaking, ( CTavokID a, CTavokID b ), a, b )
	RECORD( int32, GetChatRoomVoiceStatus, ( CTavokID a, CTavokID b ), a, b )
	RECORD( float, GetChatRoomPeakSample, ( CTavokID a, CTavokID b, bool c ), a, b, c )
	RECORD( void, SetPortTypes, ( uint32 a ), a )
	RECORD( void, ChatRoomVoiceRetryConnections, ( CTavokID a ), a )
	RECORD( bool, VoiceIsAvailable, () )
	RECORD( void, TestVoiceDisconnect, ( HVoiceCall a ), a )
	RECORD( void, TestChatRoomPeerDisconnect, ( CTavokID a, CTavokID b ), a, b )
	RECORD( void, TestVoicePacketLoss, ( float a ), a )
	RECORD( void, OnUserCameOnline, ( CTavokID a ), a )
	RECORD( void, OnUserGoneOffline, ( CTavokID a ), a )
	RECORD( HVoiceCall, FindFriendVoiceChatHandle, ( CTavokID a, CTavokID b ), a, b )

private:
	bool m_bSpeaking = false;
};

class CRecordingVoiceEngine final : public IP2PVoiceSingleton
{
public:
	void MicrophoneThink() override {}
	CUtlBuffer *GetMicrophoneBuffer() override { return NULL; }
	CUtlBuffer *GetMicrophoneBufferRaw() override { return NULL; }
	const char *GetMicDeviceName() override { return "Recorder"; }
	bool Init() override { return Record( "engine Init" ); }
	void Shutdown() override { Record( "engine Shutdown" ); }
	RECORD( int, DecompressVoice, ( CTavokID, const void *, int, void *, int, uint32 *, uint32 ) )
	RECORD( bool, ReinitAudio, () )
	RECORD( void, SetNATType, ( int a ), a )
	RECORD( void, SetAutoReflectVoice, ( bool a ), a )
	RECORD( void, StartMicrophone, ( const void * a ), a )
	RECORD( void, StopMicrophone, ( const void * a ), a )
	RECORD( bool, IsMicrophoneActive, () )
	RECORD( void, ResetDecoders, () )
	RECORD( bool, SetMicBoost, ( bool a ), a )
	RECORD( bool, GetMicBoost, () )
	RECORD( bool, HasHardwareMicBoost, () )
};
// clang-format on

void *RecordingFactory( const char *pchVersion, int * )
{
	static CRecordingVoiceSystem s_system;
	static CRecordingVoiceEngine s_engine;
	if ( strcmp( pchVersion, IP2PVoiceSystem::k_pchInterfaceVersion ) == 0 )
		return static_cast< IP2PVoiceSystem * >( &s_system );
	return static_cast< IP2PVoiceSingleton * >( &s_engine );
}

// The account ids of alice and bob are 1001 and 1002.
class VoiceFront : public CFriendsWorld
{
protected:
	VoiceFront()
	{
		OnUser( []( CUser &user ) {
			user.UserFriends().GetVoice().DetachVoiceSystem();
			GetP2PVoiceModule().Load( RecordingFactory );
			user.UserFriends().GetVoice().AttachVoiceSystem();
		} );
	}

	static std::vector< std::string > TakeCalls()
	{
		std::vector< std::string > vecCalls;
		OnEngine( [&] { vecCalls.swap( s_vecCalls ); } );
		return vecCalls;
	}
};

TEST_F( VoiceFront, StartsWithTheUserAndTakesTheAccountsSettings )
{
	EXPECT_THAT( TakeCalls(), ElementsAre( "engine Init", "Init" ) );
	EXPECT_TRUE( m_ui.WaitFor< PushToTalkKeyChanged_t >().m_bDown );
	SignIn();
	EXPECT_THAT( TakeCalls(), ElementsAre( "SetVoiceSpeakerVolume 0.501961", "OnUserCameOnline 1001" ) );
	EXPECT_EQ( Friends().GetPushToTalkKey(), 1 );

	Friends().SetPushToTalkKey( 42 );
	User().SetConfigInt( k_EUserConfigSectionFriends, "VoiceReceiveVolume", 255 );
	m_ui.LogOff();
	SignIn();
	EXPECT_THAT( TakeCalls(), ElementsAre( "OnUserGoneOffline 1001", "SetVoiceSpeakerVolume 1", "OnUserCameOnline 1001" ) );
	EXPECT_EQ( Friends().GetPushToTalkKey(), 42 );

	OnUser( []( CUser &user ) { user.UserFriends().GetVoice().DetachVoiceSystem(); } );
	EXPECT_THAT( TakeCalls(), ElementsAre( "Shutdown", "engine Shutdown" ) );
	EXPECT_EQ( Friends().GetVoiceSpeakerVolume(), 1.0f );
	EXPECT_EQ( Friends().GetPeakSample( 3, true ), 0.0f );
}

TEST_F( VoiceFront, PassesCallsOnWithTheirArguments )
{
	SignIn();
	TakeCalls();
	Friends().VoiceCall( m_idAlice, m_idBob );
	EXPECT_EQ( m_ui.WaitFor< VoiceCallPlaced_t >().m_hCall, 7 );
	Friends().VoicePutOnHold( 3, true );
	EXPECT_EQ( Friends().GetEstimatedBitsPerSecond( 4, false ), 7.0f );
	EXPECT_EQ( Friends().GetVoiceMicrophoneVolume(), 7.0f );
	EXPECT_EQ( Friends().FindFriendVoiceChatHandle( m_idBob ), 7 );
	Friends().TestVoicePacketLoss( 0.25f );
	Friends().SetMicBoost( true );
	Friends().ReinitAudio();
	m_ui.WaitFor< AudioDeviceChanged_t >();
	EXPECT_STREQ( Friends().GetMicDeviceName(), "Recorder" );
	Play( "send ClientP2PIntroducerMessage struct id:bob u32:1 hex:00*1450 u32:12" );
	EXPECT_THAT( TakeCalls(),
		ElementsAre( "VoiceCall 1001 1002", "VoicePutOnHold 3 1", "GetEstimatedBitsPerSecond 4 0", "GetVoiceMicrophoneVolume",
			"FindFriendVoiceChatHandle 1001 1002", "TestVoicePacketLoss 0.25", "SetMicBoost 1", "ReinitAudio",
			"OnIntroducerMessageReceived 12" ) );
}

TEST_F( VoiceFront, WhatTheSystemReportsReachesTheUserInterfaceOrTheService )
{
	Service( "relation alice carol 5" );
	SignIn();
	Service( "on ClientP2PIntroducerMessage silence" );
	OnUser( [&]( CUser &user ) {
		IP2PVoiceHelper &helper = user.UserFriends().GetVoice();
		EXPECT_TRUE( helper.BAcceptCallFrom( m_idBob ) );
		EXPECT_FALSE( helper.BAcceptCallFrom( m_idCarol ) );
		helper.OnIncomingVoiceCall( 100, m_idBob, {}, true );
		helper.OnVoiceCallEnded( 100, 2 );
		helper.OnVoiceResumeRequested( 100 );
		helper.OnChatRoomVoiceStatus( {}, m_idBob );
		helper.SendIntroducerMessage( "abc", 3 );
		helper.ReportVoiceCallStats( 100, { k_EVoiceCallOutcomeIncoming } );
		helper.ReportVoiceCallStats( 100, { k_EVoiceCallOutcomeNoCandidates } );
	} );
	Settle();
	EXPECT_THAT( m_ui.TakeCallbackIDs(), testing::IsSupersetOf( { 824, 825, 826, 827 } ) );
	EXPECT_EQ( Service( "field ClientP2PIntroducerMessage 0 u32@8" ), "1" );
	EXPECT_EQ( Service( "count ClientNatTraversalStatEvent" ), "1" );
	EXPECT_EQ( Service( "field ClientNatTraversalStatEvent 0 u32@0" ), "4" );
}

TEST_F( VoiceFront, FollowsTheMembersAndSpeakersOfARoom )
{
	const CTavokID idRoom = ID( "room Lounge" );
	const std::string strRoom = " " + std::to_string( idRoom.GetAccountID() );
	Service( "room-enter " + Text( idRoom ) + " bob" );
	SignIn();
	Service( "mute ClientPersonaState" );
	TakeCalls();
	Friends().JoinChatRoom( idRoom );
	m_ui.WaitFor< ChatRoomEnterResult_t >();
	Friends().StartChatRoomVoiceSpeaking( idRoom, m_idAlice );
	EXPECT_TRUE( m_ui.WaitFor< ChatRoomVoiceSpeaking_t >().m_bSpeaking );
	Play( "room-act " + Text( idRoom ) + " bob 5 bob" );
	EXPECT_EQ( Friends().GetChatRoomVoiceUsedSlotCount( idRoom ), 2 );
	EXPECT_EQ( Friends().GetChatRoomVoiceStatus( idRoom, m_idCarol ), k_nVoiceStatusUnknownMember );
	Friends().LeaveChatRoom( idRoom );

	const std::string strAlice = strRoom + " 1001", strBob = strRoom + " 1002";
	EXPECT_THAT( TakeCalls(),
		ElementsAre( "AddChatRoom" + strAlice, "AddChatRoomMember" + strBob, "AddChatRoomMember" + strAlice,
			"OnChatRoomMemberStartedSpeaking" + strAlice, "OnChatRoomMemberStartedSpeaking" + strBob,
			"RemoveChatRoomMember" + strBob, "RemoveChatRoomMember" + strAlice, "OnChatRoomMemberStoppedSpeaking" + strAlice,
			"RemoveChatRoom" + strRoom ) );
}

TEST_F( VoiceFront, InGameVoiceIsOnWhileAnyGameSpeaks )
{
	CClient gameA = m_ui.NewPipe( k_nGame ), gameB = m_ui.NewPipe( 481 );
	for ( CClient *pGame : { &gameA, &gameA, &gameB } )
		FriendsOf( *pGame ).SetInGameVoiceSpeaking( {}, true );
	FriendsOf( gameA ).SetInGameVoiceSpeaking( {}, false );
	EXPECT_EQ( m_ui.TakeAll< InGameVoiceSpeakingChanged_t >().size(), 1u );
	gameB.Release();
	EXPECT_FALSE( m_ui.WaitFor< InGameVoiceSpeakingChanged_t >().m_bSpeaking );
}
}  // namespace

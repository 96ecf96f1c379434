// Calls between client processes: through the friends interface, the service and the real transport.

#include "tests/support/matchers.h"

#include "clientdll/engine/tavokengine.h"
#include "clientdll/friends/userfriends.h"
#include "clientdll/user/user.h"
#include "interfaces/iclientaudio.h"
#include "interfaces/iclientfriends.h"
#include "public/callbacks/chat.h"
#include "tests/fixture/world.h"
#include "tests/support/voice.h"

#include <chrono>

using namespace testing;

namespace
{
// The numbers that GetCallState is compared with in these tests. The side that calls sees dialing
// until the peer answers, and the side that is called sees ringing until it answers.
enum
{
	dialing = 2,
	ringing = 3,
	inCall = 4
};

// The user of this process, who is online.
class CPhone
{
public:
	// The devices are installed before the logon, so the client meets them from its start. Passing
	// false skips both, and WithoutAMicrophoneEveryCallIsRefused relies on that.
	explicit CPhone( const std::string &strAccount, bool bWithDevices = true )
	{
		if ( bWithDevices )
		{
			CTestMicrophone::Install( true );
			InstallAudioLibrary();
		}
		m_ui.LogOn( strAccount );
		m_ui.User().SetSelfAsPrimaryChatDestination();
		m_friends.SetPersonaState( k_EPersonaStateOnline );
	}

	// The handle comes from the VoiceCallPlaced_t callback and not from VoiceCall itself, so this
	// blocks until the callback has arrived.
	HVoiceCall Call( CTavokID idFriend )
	{
		m_friends.VoiceCall( m_ui.User().GetTavokID(), idFriend );
		return m_ui.WaitFor< VoiceCallPlaced_t >().m_hCall;
	}

	void WaitUntilInCall( HVoiceCall hCall )
	{
		// Both conditions are needed, because RunCaller starts to talk right afterwards and the
		// transport must be able to carry voice by then.
		WaitUntil( [&] { return m_friends.GetCallState( hCall ) == inCall && m_friends.BCanSend( hCall ); }, "the call" );
	}

	void SpeakInRoom( CTavokID idRoom )
	{
		m_friends.JoinChatRoom( idRoom );
		// A speaking slot can be asked for only once the room is known here. A slot count above
		// zero shows that, and the last wait then shows that the slot was granted.
		WaitUntil( [&] { return m_friends.GetChatRoomVoiceTotalSlotCount( idRoom ) > 0; }, "the room" );
		m_friends.StartChatRoomVoiceSpeaking( idRoom, m_ui.User().GetTavokID() );
		WaitUntil( [&] { return m_friends.BIsChatRoomVoiceSpeaking( idRoom, m_ui.User().GetTavokID() ); }, "a voice slot" );
	}

	// Must stay above m_friends, whose initialiser uses it: members are initialised in the order
	// of their declaration.
	CClient m_ui = CClient::Local();
	IClientFriends &m_friends = m_ui.Get( &IClientEngine::GetIClientFriends );
};

// A friend on another machine, who calls this process's user and then does what he is told.
void RunCaller( std::string strAccount, CTavokID idCallee )
{
	UseMachine( strAccount );
	CPhone phone( strAccount );
	const HVoiceCall hCall = phone.Call( idCallee );
	phone.WaitUntilInCall( hCall );
	phone.m_friends.StartTalking( hCall );
	// StartCallFromBob waits for this word, so the parent goes on only when the caller is
	// connected and talking.
	TellParent( "talking" );

	// Each order is answered with "done" after it has been carried out, so an order that waits
	// holds up the parent as well. An empty string ends the loop.
	for ( std::string strOrder; !( strOrder = HearParent() ).empty(); TellParent( "done" ) )
	{
		// The tone of the test microphone is all that changes. At 0 Hz the device keeps running
		// but delivers silence, and the call does not notice a change of device.
		if ( strOrder == "speak" || strOrder == "be quiet" )
			CTestMicrophone::s_nHertz = strOrder == "speak" ? 440 : 0;
		else if ( strOrder == "see the hold" )
			WaitUntil( [&] { return phone.m_friends.BVoiceIsRemoteOnHold( hCall ); } );
		else if ( strOrder == "ask to resume" )
			phone.m_friends.SendResumeRequest( hCall );
		else if ( strOrder == "fall silent" )
			WaitUntil( [&] { return phone.m_friends.TimeSinceLastVoiceDataSend( hCall ) > 0.6; } );
		else if ( strOrder == "see the end" )
			phone.m_ui.WaitFor< VoiceCallEnded_t >();
	}
}

// Waits until a stream has played a tone after the moment of this call, and returns the seconds that it took.
double WaitForTone(
	double flHertz = 440, int nStream = 1, const std::function< void() > &fnStart = [] {} )
{
	// Counted before fnStart runs, so that sound which was already played can't satisfy the wait.
	const size_t cBefore = Heard( nStream ).size();
	const auto start = std::chrono::steady_clock::now();
	fnStart();
	WaitUntil(
		[&] {
			const Samples_t samples = Heard( nStream );
			// The last 640 samples are judged only when at least 640 are new. With 1000 samples
			// heard before, the check starts at 1640 and looks at samples 1000 to 1639 or later
			// ones.
			return samples.size() >= cBefore + 640 &&
				ShareOfTone( Samples_t( samples.end() - 640, samples.end() ), flHertz ) > 0.7;
		},
		"the tone" );
	return std::chrono::duration< double >( std::chrono::steady_clock::now() - start ).count();
}

class Calls : public Test, public CWorld
{
protected:
	Calls() : CWorld( { "own-hosts=1" } ) { Service( "friends alice bob" ); }

	// The service answers with the id as a decimal number; std::stoull throws if the text does not
	// start with one.
	CTavokID IDFrom( const std::string &strCommand ) { return CTavokID( uint64( std::stoull( Service( strCommand ) ) ) ); }

	void StartCallFromBob()
	{
		// Alice must be online before Bob's process starts, since Bob calls as soon as he has
		// logged on.
		m_alice.emplace( "alice" );
		m_bob.emplace( []( CTavokID idAlice ) { RunCaller( "bob", idAlice ); }, m_idAlice );
		const IncomingVoiceCall_t call = m_alice->m_ui.WaitFor< IncomingVoiceCall_t >();
		// The first call of a process gets handle 100. Eve's rigged client below counts on the
		// same number.
		EXPECT_THAT( call, FieldsAre( 100, m_idBob, CTavokID(), false, _ ) );
		m_hCall = call.m_hCall;
		EXPECT_EQ( Friends().GetCallState( m_hCall ), ringing );
		EXPECT_EQ( Friends().FindFriendVoiceChatHandle( m_idBob ), m_hCall );
		Friends().VoiceAnswer( m_hCall );
		ASSERT_EQ( m_bob->Hear(), "talking" );
	}

	void OrderBob( const char *pchOrder )
	{
		m_bob->Tell( pchOrder );
		ASSERT_EQ( m_bob->Hear(), "done" );
	}

	IClientFriends &Friends() { return m_alice->m_friends; }

	// These run after the CWorld base is built, which Service needs, and before the constructor's
	// body, so both accounts have been asked for when the body makes them friends.
	const CTavokID m_idAlice = IDFrom( "account alice" ), m_idBob = IDFrom( "account bob" );
	std::optional< CPhone > m_alice;
	std::optional< CHostProcess > m_bob;
	HVoiceCall m_hCall = 0;
};
}  // namespace

TEST_F( Calls, AToneArrivesWithinHalfASecondUnlessHeldOrMuted )
{
	StartCallFromBob();

	// A busy machine may delay any one attempt.
	double flDelay = 1;
	// The delay starts at 1 so that the loop is entered. The first attempt below half a second
	// ends it, and only twenty slow ones in a row fail the test.
	for ( int i = 0; i < 20 && flDelay >= 0.5; i++ )
	{
		OrderBob( "be quiet" );
		// Bob's client must have sent no voice for 0.6 seconds, or the rest of the previous tone
		// would be measured instead of a new one.
		OrderBob( "fall silent" );
		flDelay = WaitForTone( 440, 1, [&] { OrderBob( "speak" ); } );
	}
	EXPECT_LT( flDelay, 0.5 );
	RecordProperty( "milliseconds", int( flDelay * 1000 ) );
	EXPECT_GT( Friends().GetPeakSample( m_hCall, true ), 0 );

	Friends().VoicePutOnHold( m_hCall, true );
	// Bob's microphone keeps its 440 Hz tone from here on. The count may therefore stay the same
	// only because the hold stops the voice.
	const size_t cHeardBeforeHold = Heard().size();
	OrderBob( "see the hold" );
	OrderBob( "ask to resume" );
	EXPECT_EQ( m_alice->m_ui.WaitFor< VoiceResumeRequested_t >().m_hCall, m_hCall );
	OrderBob( "fall silent" );
	EXPECT_EQ( Heard().size(), cHeardBeforeHold );
	Friends().VoicePutOnHold( m_hCall, false );
	WaitForTone();

	Friends().SetVoiceSpeakerVolume( 0 );
	// Bob still speaks, so he can fall silent only if his client learns that Alice's volume is 0
	// and stops sending.
	OrderBob( "fall silent" );
	Friends().SetVoiceSpeakerVolume( 1 );
	WaitForTone();

	Friends().VoiceHangUp( m_hCall );
	EXPECT_THAT( m_alice->m_ui.WaitFor< VoiceCallEnded_t >(), FieldsAre( m_hCall, 0 ) );
	OrderBob( "see the end" );
	WaitForMessages( "ClientNatTraversalStatEvent" );  // the caller reports how the connection went
	m_bob->Join();
}

TEST_F( Calls, ARelayCarriesACall )
{
	Service( "set candidates=relay" );
	StartCallFromBob();
	WaitForTone( 440, 1, [&] { OrderBob( "speak" ); } );
	// The tone alone would not show which way the voice went; the service's own count shows that
	// the relay carried it.
	EXPECT_NE( Service( "get relayed" ), "0" );
}

TEST_F( Calls, ACallEndsWhenThePeerDies )
{
	StartCallFromBob();
	m_bob->Kill();
	EXPECT_THAT( m_alice->m_ui.WaitFor< VoiceCallEnded_t >(), FieldsAre( m_hCall, 0 ) );  // the service says that he is offline
	EXPECT_FALSE( Friends().VoiceIsValid( m_hCall ) );
}

TEST_F( Calls, ACallThatNeverConnectsTimesOut )
{
	m_alice.emplace( "alice" );
	const HVoiceCall hCall = m_alice->Call( m_idBob );
	WaitForMessages( "ClientP2PIntroducerMessage" );
	Settle();
	EXPECT_EQ( Friends().GetCallState( hCall ), dialing );
	// The lower bound of 10 catches a client that gives up on an unanswered call too early.
	EXPECT_GT( AdvanceUntil( [&] { return !Friends().VoiceIsValid( hCall ); }, 40, 2 ), 10 );
	EXPECT_THAT( m_alice->m_ui.WaitFor< VoiceCallEnded_t >(), FieldsAre( hCall, 3 ) );
}

TEST_F( Calls, WithoutAMicrophoneEveryCallIsRefused )
{
	m_alice.emplace( "alice", false );
	RunHostProcess(
		[]( CTavokID idAlice ) {
			UseMachine( "bob" );
			CPhone phone( "bob" );
			const HVoiceCall hCall = phone.Call( idAlice );
			EXPECT_THAT( phone.m_ui.WaitFor< VoiceCallEnded_t >(), FieldsAre( hCall, 0 ) );
		},
		m_idAlice );
	// The refusal comes from Alice's client by itself, without her being told of a call.
	EXPECT_FALSE( m_alice->m_ui.BHasCallback( IncomingVoiceCall_t::k_iCallback ) );
	EXPECT_FALSE( Friends().VoiceIsAvailable() );

	IClientAudio &audio = m_alice->m_ui.Get( &IClientEngine::GetIClientAudio );
	audio.StartVoiceRecording();
	WaitForFrame();
	EXPECT_EQ( audio.GetAvailableVoice( NULL, NULL, 16000 ), 3u );
}

TEST_F( Calls, ARoomHearsItsMembersButNoStranger )
{
	// Only Alice and Bob were made friends, and the service is never told that Eve joins the room.
	const CTavokID idRoom = IDFrom( "room lounge" ), idEve = IDFrom( "account eve" );
	m_alice.emplace( "alice" );
	m_alice->SpeakInRoom( idRoom );

	// Eve's client is rigged: it believes that she is in the room, and it talks without waiting for an answer.
	CHostProcess eve(
		[]( CTavokID idRoom, CTavokID idEve, CTavokID idAlice ) {
			UseMachine( "eve" );
			CPhone phone( "eve" );
			CTestMicrophone::s_nHertz = 1500;
			// This goes straight to the voice system, past the friends interface that SpeakInRoom
			// uses, so Eve needs neither the service's consent to join nor a slot.
			OnEngine( [&] {
				IP2PVoiceSystem &system = *GTavokEngine().FindFirstClientUser()->UserFriends().GetVoiceSystem();
				system.AddChatRoom( idRoom, idEve );
				system.AddChatRoomMember( idRoom, idAlice );
				system.OnChatRoomMemberStartedSpeaking( idRoom, idAlice );
				system.OnChatRoomMemberStartedSpeaking( idRoom, idEve );
				system.VoiceAnswer( 100 );
			} );
			// Keeps the process and its call alive until the parent joins it at the end of the
			// test.
			HearParent();
		},
		idRoom, idEve, m_idAlice );
	const IncomingVoiceCall_t call = m_alice->m_ui.WaitFor< IncomingVoiceCall_t >();
	EXPECT_EQ( call.m_tavokIDRemote, idEve );
	// Shows that Eve's data really reaches Alice. Without it, the empty stream at the end could
	// simply mean that nothing had arrived.
	WaitUntil( [&] { return Friends().GetEstimatedBitsPerSecond( call.m_hCall, true ) > 0; }, "Eve's voice" );

	CHostProcess bob(
		[]( CTavokID idRoom ) {
			UseMachine( "bob" );
			CPhone phone( "bob" );
			CTestMicrophone::s_nHertz = 440;
			phone.SpeakInRoom( idRoom );
			HearParent();
		},
		idRoom );
	// Eve's call came first and has stream 1, so Bob is heard on stream 2.
	WaitForTone( 440, 2 );
	EXPECT_EQ( Friends().GetChatRoomVoiceStatus( idRoom, m_idBob ), 5 );
	Advance( 2 );
	EXPECT_EQ( Friends().GetCallState( call.m_hCall ), ringing );
	EXPECT_THAT( Heard( 1 ), IsEmpty() );

	// Leaving must drop the ringing call of a stranger too, not only the calls of members.
	Friends().LeaveChatRoom( idRoom );
	WaitUntil( [] { return !CTestMicrophone::s_bOn; }, "the microphone to stop" );
	EXPECT_FALSE( Friends().VoiceIsValid( call.m_hCall ) );
	eve.Join();
	bob.Join();
}

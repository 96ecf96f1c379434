// The voice engine and a voice system, with the test in the place of the network and the friends component.

#include "tests/support/matchers.h"

#include "core1/convar.h"
#include "corestd/commandline.h"
#include "tests/support/bytes.h"
#include "tests/support/hexbytes.h"
#include "tests/support/spewcapture.h"
#include "tests/support/voicerig.h"
#include "tests/support/workingdir.h"

using namespace testing;

namespace
{
void Set( const char *pchName, const char *pchValue )
{
	// The cast is not checked, so the name must belong to an existing variable and not to a
	// command.
	static_cast< ConVar * >( FindConCommandBase( pchName ) )->SetValue( pchValue );
}

// Samples pass through unchanged, unless a test says otherwise.
class Voice : public Test, CWorkingDir, public CVoiceRig
{
protected:
	Voice()
	{
		InstallAudioLibrary();
		// Without the preprocessor, and with quality 3, voice leaves as raw records, and that lets
		// the tests compare whole payloads byte by byte.
		Set( "voice_preprocess", "0" );
		Set( "voice_quality", "3" );
	}

	// Runs a frame and returns its payload.
	std::string Capture( const Samples_t &samples )
	{
		Frame( samples );
		return Contents( m_engine.GetMicrophoneBuffer() );
	}

	static std::string Contents( const CUtlBuffer *pBuffer )
	{
		// Copies only what has been written so far, not the whole allocation.
		return AsString( static_cast< const uint8 * >( pBuffer->Base() ), pBuffer->TellPut() );
	}

	// Speaks for a frame, and returns whether the newest socket was sent voice.
	bool BVoiceIsSent()
	{
		Socket().m_sent.clear();
		Frame( k_loud );
		// A message of voice begins with the bytes 5 and 2, while one that tells the call's state
		// begins with 5 and 1 and must not count here.
		return std::ranges::any_of( Socket().m_sent, []( const std::string &str ) { return str.starts_with( "\5\2" ); } );
	}

	void JoinRoomWithBob()
	{
		m_pSystem->AddChatRoom( k_idRoom, k_idMe );
		m_pSystem->AddChatRoomMember( k_idRoom, k_idMe );
		m_pSystem->AddChatRoomMember( k_idRoom, k_idBob );
	}

	// Each is a frame of 800 samples, or 0.05 seconds at 16000 Hz. The level of 1000 counts as
	// voice, and the level of 7 does not.
	const Samples_t k_loud = Samples_t( 800, 1000 ), k_quiet = Samples_t( 800, 7 );
	CP2PVoiceSingleton &m_engine = GVoiceEngine();
};
using Microphone = Voice;
using Call = Voice;
using Signalling = Voice;
using Room = Voice;

Samples_t operator+( Samples_t first, const Samples_t &second )
{
	first.insert( first.end(), second.begin(), second.end() );
	return first;
}
}  // namespace

TEST_F( Microphone, StaysOnForHalfASecondAfterTheLastRequester )
{
	// The addresses identify the requesters; the values don't matter.
	const int a = 1, b = 2;  // two requesters
	m_engine.StartMicrophone( &a );
	m_engine.StartMicrophone( &a );
	// Changes nothing, as b has asked for nothing. The second start by a does not count twice
	// either: one stop by a is enough later.
	m_engine.StopMicrophone( &b );
	Wait( 1 );
	EXPECT_TRUE( CTestMicrophone::s_bOn );

	m_engine.StopMicrophone( &a );
	Wait( 0.4 );
	// A new request within the half second keeps the device running, and its end starts the half
	// second again. After 0.4 + 0.45 seconds the microphone is thus still on, and it goes off 0.05
	// later, having been started only once.
	m_engine.StartMicrophone( &b );
	m_engine.StopMicrophone( &b );
	Wait( 0.45 );
	EXPECT_TRUE( m_engine.IsMicrophoneActive() );
	EXPECT_EQ( CTestMicrophone::s_cStarts, 1 );
	Wait( 0.05 );
	EXPECT_FALSE( m_engine.IsMicrophoneActive() || CTestMicrophone::s_bOn );

	// A stop that nobody needed must not look like a running device to the next start.
	m_engine.StopMicrophone( &a );
	m_engine.StartMicrophone( &a );
	EXPECT_TRUE( CTestMicrophone::s_bOn );
}

TEST_F( Microphone, SendsSpurtsWithTheirBeginningAndTheirPauses )
{
	Plat_MoveClocks( 0, 400 * 86400.0 );  // a float could no longer tell one frame from the next
	m_engine.StartMicrophone( this );
	// A spurt starts with the 1600 samples that came before the voice was noticed, so that the
	// beginning of a word is not cut off. Here nothing had been captured yet, and they are zeros.
	EXPECT_EQ( Capture( k_loud ), RawPayload( Samples_t( 1600 ) + k_loud ) );
	EXPECT_NEAR( m_engine.GetMicrophonePeak(), 1000 / 32768.0, 1e-6 );
	for ( int i = 0; i < 8; i++ )
		EXPECT_EQ( Capture( k_quiet ), RawPayload( k_quiet ) ) << i;
	// Quiet frames follow the voice unchanged for 0.4 seconds. The ninth goes out as a record of
	// silence, with 0x0320 = 800 samples, and after it nothing is sent.
	EXPECT_EQ( Capture( k_quiet ), HexBytes( "00 2003" ) );
	EXPECT_EQ( Contents( m_engine.GetMicrophoneBufferRaw() ), std::string( 800, 0 ) );

	EXPECT_EQ( Capture( Samples_t( 1000, 8 ) ), "" );
	EXPECT_FALSE( m_engine.BVoiceThisFrame() );
	// The lead-in is always the latest 1600 samples: the 1000 from the frame that was not sent,
	// and the last 600 from the quiet frame before it.
	EXPECT_EQ( Capture( k_loud ), RawPayload( Samples_t( 600, 7 ) + Samples_t( 1000, 8 ) + k_loud ) );
	EXPECT_TRUE( m_engine.BVoiceThisFrame() );
}

TEST_F( Microphone, FindsVoiceByAverageOrByPeak )
{
	m_engine.StartMicrophone( this );
	// A frame is voice from an average of 328 or from a peak of 4915, with the sign ignored. The
	// last two rows have one sample each, and there only the peak decides: an average of 4914
	// would have been plenty.
	const std::pair< Samples_t, bool > rgCases[] = { { Samples_t( 100, 327 ), false }, { Samples_t( 100, -328 ), true },
		{ Samples_t( 99 ) + Samples_t{ 4914 }, false }, { Samples_t( 99 ) + Samples_t{ -4915 }, true }, { { 4914 }, false },
		{ { 4915 }, true } };
	for ( const auto &[samples, bVoice] : rgCases )
	{
		EXPECT_EQ( !Capture( samples ).empty(), bVoice ) << samples.back();
		// Lets the previous spurt run out. Otherwise the quiet frames that follow voice would be
		// sent too and would look like voice in the next row.
		Wait( 1 );
	}
}

TEST_F( Microphone, TheRawBufferLosesNothingWhileTheEncoderCollects )
{
	Set( "voice_quality", "1" );  // any other value than 3 means the codec
	Set( "voice_preprocess", "1" );
	Set( "voice_minavg", "0" );
	m_engine.StartMicrophone( this );

	std::string strPayload, strRaw;
	for ( int i = 0; i < 10; i++ )
	{
		// The third argument continues the tone where the last frame ended. 700 samples are not a
		// whole number of chunks, so the encoder keeps a rest from frame to frame.
		strPayload += Capture( Tone( 700, 440, 700 * i ) );
		strRaw += Contents( m_engine.GetMicrophoneBufferRaw() );
	}
	EXPECT_THAT( strPayload, StartsWith( RateRecord() + '\4' ) );

	Samples_t decoded( 16000 );
	uint32 cubDecoded;
	ASSERT_EQ(
		m_engine.DecompressVoice( k_idMe, strPayload.data(), strPayload.size(), decoded.data(), 32000, &cubDecoded, 16000 ), 0 );
	// The raw buffer must hold exactly what the payloads decode to, even in frames in which the
	// encoder only collected.
	EXPECT_EQ( strRaw.size(), cubDecoded );
	// 7000 samples and a lead-in of 1600 went in. The encoder holds back fewer than 1600 of them,
	// so at least 7001 have come out.
	EXPECT_GE( cubDecoded / 2, 7000u );  // the pre-roll makes up for what still waits
	EXPECT_GT( ShareOfTone( decoded ), 0.8 );
}

TEST_F( Microphone, RecordsToAFileAndPlaysFromOne )
{
	CSpewCapture spew;
	Set( "mic_outputfile", "made/mic.wav" );
	m_engine.StartMicrophone( this );
	Frame( k_loud );
	Frame( k_quiet );
	m_engine.ReinitAudio();
	Frame( k_loud );
	// The file holds the two frames from before ReinitAudio: 0x0c80 = 3200 bytes of samples, and
	// 0x0ca4 = 3236 in the outer size, which adds the 36 bytes of header that follow it. The third
	// frame is not in it.
	EXPECT_EQ( ReadWholeFile( "made/mic.wav" ),
		"RIFF" + HexBytes( "a40c0000" ) + "WAVEfmt " + HexBytes( "10000000 0100 0100 803e0000 007d0000 0200 1000" ) + "data" +
			HexBytes( "800c0000" ) + BytesOf( k_loud + k_quiet ) );

	Set( "mic_inputfile", "made/mic.wav" );
	EXPECT_EQ( Capture( {} ), RawPayload( k_loud + k_quiet + k_loud + k_quiet + k_loud ) );
	// The file has run to its end: its 800 quiet samples are followed by its first loud one again.
	EXPECT_EQ( Capture( {} ), RawPayload( k_quiet + Samples_t{ 1000 } ) );
	EXPECT_THAT( spew.Take(),
		AllOf( HasSubstr( "loaded voice input file made/mic.wav, 1600 samples (0.1 seconds)\n" ),
			HasSubstr( "made/mic.wav looped\n" ) ) );

	WriteWholeFile( "empty.wav", "RIFF" );
	// A file that can't be played gives no voice at all. The loud frame from the device must not
	// take its place.
	for ( const char *pchFile : { "empty.wav", "missing.wav" } )
	{
		Set( "mic_inputfile", pchFile );
		EXPECT_EQ( Capture( k_loud ), "" );
	}
}

TEST_F( Microphone, CalibrationPlaysItBackAndKeepsItFromCalls )
{
	m_pSystem->StartTalking( AnswerCallFromBob() );
	// At full volume the samples that are played equal those captured, so they can be compared
	// directly.
	m_pSystem->SetVoiceSpeakerVolume( 1 );
	m_pSystem->EnableVoiceCalibration( true );
	// Bob is in the call and talking is on, so only the calibration keeps this voice from him.
	EXPECT_FALSE( BVoiceIsSent() );
	// Stream 1 belongs to the call; calibration plays on a stream of its own.
	EXPECT_EQ( Heard( 2 ), Samples_t( 1600 ) + k_loud );
	EXPECT_NEAR( m_pSystem->GetVoiceCalibrationSamplePeak(), 1000 / 32768.0, 1e-6 );

	m_pSystem->EnableVoiceCalibration( false );
	EXPECT_EQ( m_pSystem->GetVoiceCalibrationSamplePeak(), 0 );
	EXPECT_TRUE( BVoiceIsSent() );
}

TEST_F( Voice, KeepsTheDecodersOfTheLatestSpeakers )
{
	// A decoder that is new takes these 1,001 samples for 11,025 Hz, and makes more of them.
	const auto BRemembersRate = [&]( uint32 unSpeaker, const std::string &strFirst = "" ) {
		const std::string strPayload = strFirst + DataRecord( 3, BytesOf( Samples_t( 1001 ) ) );
		uint32 cubNeeded;
		// Without a buffer the call returns 4 and reports the size that it needs. For 1001 samples
		// that is 2002 bytes if the speaker's rate is still known, and about 2900 if the default
		// rate is assumed.
		EXPECT_EQ(
			m_engine.DecompressVoice( CTavokID( unSpeaker ), strPayload.data(), strPayload.size(), NULL, 0, &cubNeeded, 16000 ),
			4 );
		return cubNeeded == 2002;
	};
	for ( uint32 unSpeaker = 1; unSpeaker <= 256; unSpeaker++ )
		BRemembersRate( unSpeaker, RateRecord() );
	// This use makes speaker 1 the most recent, so speaker 2 is now the oldest. Speaker 257 then
	// takes the place of 2, while 1 and 3 keep their decoders.
	EXPECT_TRUE( BRemembersRate( 1 ) );
	EXPECT_FALSE( BRemembersRate( 257 ) );
	EXPECT_TRUE( BRemembersRate( 1 ) && BRemembersRate( 3 ) );
	EXPECT_FALSE( BRemembersRate( 2 ) );
}

TEST_F( Voice, TheLogTellsOfCallsButNotOfPasswords )
{
	CSpewCapture spew;
	// Must come before Init, which is where the log is set up from the command line.
	CommandLine()->CreateCmdLine( "-log_voice" );
	m_engine.Init();
	m_pSystem->SetPortTypes( k_EVoicePortTypeNoRelay );
	AnswerCallFromBob();
	Candidate candidate = MakeCandidate();
	// A name from outside may contain printf directives. The log must show them as they are, so
	// the text may only ever be an argument and not the format.
	candidate.m_pchUsername = "%s%n";
	Socket().m_pNotify->NotifyLocalCandidate( &Socket(), candidate );
	Frame();
	EXPECT_THAT( ReadWholeFile( "logs/voice_log.txt" ),
		AllOf( HasSubstr( "][U:1:2] : [100] state now = eCallStateRinging\n" ), HasSubstr( "local %s%n\n" ),
			Not( HasSubstr( "secret" ) ) ) );
	EXPECT_THAT( spew.Take(), HasSubstr( "\n[100] call answered\n" ) );
}

TEST_F( Signalling, SendsCandidatesAndTakesARefusal )
{
	const HVoiceCall hCall = m_pSystem->VoiceCall( k_idMe, k_idBob );
	// Calling the same friend again gives the running call instead of a second one.
	EXPECT_EQ( m_pSystem->VoiceCall( k_idMe, k_idBob ), hCall );
	EXPECT_EQ( m_pSystem->GetCallState( hCall ), eCallStateDialing );
	Socket().m_bConnected = false;
	Socket().m_pNotify->NotifyLocalCandidate( &Socket(), MakeCandidate() );
	// The candidate is not sent when it is reported but in the next frame.
	Frame();
	ASSERT_EQ( m_vecIntroducerSent.size(), 1u );
	const std::string strSent = m_vecIntroducerSent[0];
	// The header has 49 bytes. After two leading bytes come the ids of the caller and the callee,
	// then 16 bytes that are zero here, at offset 34 whether the sender is dialing, and at offset
	// 47 the length of the candidates behind it.
	EXPECT_EQ( strSent.substr( 0, 49 ),
		HexBytes( "0000 0100000001001001 0200000001001001 0000000000000000 0000000000000000 01 1c11 0000 0100000a 03000000" ) +
			U16( strSent.size() - 49 ) );

	Introduce( '\1' + strSent.substr( 1, 33 ) );  // with the ids in this side's order, it is about no call
	EXPECT_EQ( TakeEvents(), "" );
	// A refusal that names Bob first and this user second is about the call, and ends it.
	Introduce( HexBytes( "0100 0200000001001001 0100000001001001" ) + std::string( 16, 0 ) );
	EXPECT_EQ( TakeEvents(), "ended 100 with 0; " );
	EXPECT_EQ( m_lastStats.m_eOutcome, k_EVoiceCallOutcomeNoCandidates );
	EXPECT_THAT( TakeAudioEvents(), EndsWith( "play resource/voice_dialing.wav\nstop resource/voice_dialing.wav\n" ) );
	EXPECT_EQ( m_pSystem->GetCallState( hCall ), 0 );
	// For a call that is gone, the state is 0 and the time is -1, not an error.
	EXPECT_EQ( m_pSystem->TimeSinceLastVoiceDataSend( hCall ), -1 );
}

TEST_F( Signalling, ExchangesNATTypesForTheStatistics )
{
	m_engine.SetNATType( 3 );
	const HVoiceCall hCall = m_pSystem->VoiceCall( k_idMe, k_idBob );
	Socket().m_bConnected = false;
	Socket().m_pNotify->NotifyLocalCandidate( &Socket(), MakeCandidate() );
	Frame();
	ASSERT_EQ( m_vecIntroducerSent.size(), 1u );
	const std::string strBlob = m_vecIntroducerSent[0].substr( 49 );
	// The candidates are read back from the payload, as the NAT type travels inside each of them
	// and not in the header.
	const CUtlVector< Candidate > vecSent = CandidatesFromBlob( { Bytes( strBlob ), strBlob.size() } );
	ASSERT_EQ( vecSent.Count(), 1 );
	EXPECT_EQ( vecSent[0].m_eNATType, 3 );

	std::string strReply = CallFrom( k_idBob );
	strReply[34] = 0;  // Bob is not dialing
	Introduce( strReply );
	m_pSystem->VoiceHangUp( hCall );
	EXPECT_EQ( TakeEvents(), "reply 100; ended 100 with 0; " );
	// The 3 is the type that was set above. The 4 is Bob's and can only have come from the
	// candidate in his reply.
	EXPECT_THAT( m_lastStats, FieldsAre( k_EVoiceCallOutcomeNoConnection, 3, 4, 0 ) );
}

TEST_F( Signalling, RefusesWithANack )
{
	const auto ExpectNack = [&]( const std::string &strCall ) {
		Introduce( strCall );
		// A refusal is a 1 followed by the next 33 bytes of the call, so the ids stay in the order
		// in which the caller sent them. The exchange also clears the list for the next case.
		EXPECT_THAT( std::exchange( m_vecIntroducerSent, {} ), ElementsAre( '\1' + strCall.substr( 1, 33 ) ) );
		EXPECT_EQ( TakeEvents(), "" );
	};
	WriteWholeFile( "audio_broken", "" );
	ExpectNack( CallFrom( k_idBob ) );
	// The audio library is tried twice, and both tries fail because of the marker file. It is
	// removed afterwards so that the later refusals have causes of their own.
	EXPECT_EQ( TakeAudioEvents(), "init 0 16000 16 1\nshutdown\ninit 1 16000 16 1\nshutdown\n" );
	std::filesystem::remove( "audio_broken" );

	ExpectNack( CallFrom( k_idIgnored ) );
	ExpectNack( CallFrom( k_idBob, k_idRoom ) );

	// Bob replies to a call that has been hung up meanwhile.
	std::string strReply = CallFrom( k_idBob );
	// A reply says that its sender is not dialing. No call here matches it, so it must not start
	// to ring as a new one.
	strReply[34] = 0;
	ExpectNack( strReply );
	m_pSystem->SetDoNotDisturb( true );
	ExpectNack( CallFrom( k_idBob ) );
}

TEST_F( Signalling, SurvivesDamagedPayloads )
{
	CSpewCapture spew;
	const std::string strCall = CallFrom( k_idBob );
	// Among these are a header that lacks its last byte, a refusal of 33 bytes instead of 34, and
	// candidates that are one byte longer or shorter than their stated length.
	for ( const std::string &strPayload :
		{ std::string(), strCall.substr( 0, 9 ), '\1' + strCall.substr( 1, 32 ), strCall.substr( 0, 48 ), strCall + 'x',
			strCall.substr( 0, strCall.size() - 1 ), '\0' + strCall.substr( 1 ), '\3' + strCall.substr( 1 ) } )
		Introduce( strPayload );
	// The size that is claimed exceeds the data. The length field is made to agree with it, so
	// that only a check of the claimed size itself can refuse the payload.
	for ( uint32 cubClaimed : { 1451u, 0x7FFFFFFFu, 0xFFFFFFFFu } )
		Introduce( strCall.substr( 0, 47 ) + U16( cubClaimed - 49 ), cubClaimed );
	EXPECT_EQ( TakeEvents(), "" );

	// A whole candidate, and one that is cut short.
	const std::string strBlob = strCall.substr( 49 ) + strCall.substr( 49, 20 );
	// The stated length covers both, so the payload as a whole is valid: the call rings with the
	// complete candidate, and the cut one is left out.
	Introduce( strCall.substr( 0, 47 ) + U16( strBlob.size() ) + strBlob );
	EXPECT_EQ( TakeEvents(), "incoming 100; " );
	EXPECT_THAT( Socket().m_remoteCandidates, ElementsAre( MakeCandidate() ) );
}

TEST_F( Signalling, FiltersCandidatesByKind )
{
	m_pSystem->VoiceCall( k_idMe, k_idBob );
	const Candidate rgCandidates[] = { MakeCandidate( "local", "udp" ), MakeCandidate( "local", "tcp" ),
		MakeCandidate( "stun", "udp" ), MakeCandidate( "relay", "udp" ), MakeCandidate( "relay", "ssltcp" ) };
	// Each bit forbids one kind: 1 is local UDP, 2 is STUN, 4 is any relay, and 8 is TCP, which
	// includes ssltcp. A digit of the result tells whether the candidate in that place was sent.
	for ( auto [unMask, pchExpected] :
		{ std::pair( 0, "11111" ), { 1, "01111" }, { 2, "11011" }, { 4, "11100" }, { 8, "10110" } } )
	{
		m_pSystem->SetPortTypes( unMask );
		std::string strSent;
		for ( const Candidate &candidate : rgCandidates )
		{
			Socket().m_pNotify->NotifyLocalCandidate( &Socket(), candidate );
			Frame();
			// Taking the list away each time makes the count belong to this candidate alone.
			strSent += std::to_string( std::exchange( m_vecIntroducerSent, {} ).size() );
		}
		EXPECT_EQ( strSent, pchExpected );
	}

	CommandLine()->CreateCmdLine( "-voicerelay" );
	RestartSystem();
	for ( const Candidate &candidate : { MakeCandidate( "relay" ), MakeCandidate( "local", "" ), MakeCandidate( "stun" ) } )
		Introduce( CallFrom( k_idBob, {}, candidate ) );
	EXPECT_THAT(
		Socket().m_remoteCandidates, ElementsAre( Field( &Candidate::m_usPort, 5000 ), Field( &Candidate::m_usPort, 27014 ) ) );
}

TEST_F( Call, IsHeardFromItsFirstRecordButOnlyOnceAnswered )
{
	m_pSystem->SetVoiceSpeakerVolume( 1 );
	Introduce( CallFrom( k_idBob ) );
	EXPECT_THAT( TakeAudioEvents(), EndsWith( "play resource/voice_ringing.wav\n" ) );
	// Voice that arrives while the call still rings is noted as received but not played, which is
	// why the stream below holds only the quiet frame.
	Receive( VoiceRecord( 0, RawPayload( k_loud ) ) );
	EXPECT_EQ( m_pSystem->TimeSinceLastVoiceDataReceived( 100 ), 0 );
	m_pSystem->VoiceAnswer( 100 );
	EXPECT_EQ( TakeAudioEvents(), "stop resource/voice_ringing.wav\n" );
	Receive( VoiceRecord( 1, RawPayload( k_quiet ) ) );
	EXPECT_EQ( Heard( 1 ), k_quiet );

	// The side that dials hears voice that overtakes the answer.
	CSpewCapture spew;
	Set( "voice_outputfile", "heard.wav" );
	const HVoiceCall hCall = m_pSystem->VoiceCall( k_idMe, k_idIgnored );
	// This call has had no message about its state yet, and the first record of voice is played
	// all the same.
	Receive( VoiceRecord( 0, RawPayload( k_loud ) ) );
	EXPECT_EQ( Heard( 2 ), k_loud );
	Receive( HexBytes( "0501 01 ff ff" ) );
	EXPECT_EQ( m_pSystem->GetCallState( hCall ), eCallStateInCall );

	TakeEvents();
	RestartSystem();
	EXPECT_EQ( TakeEvents(), "ended 100 with 0; ended 101 with 0; " );
	EXPECT_EQ( m_lastStats.m_eOutcome, k_EVoiceCallOutcomeConnected );
	// Offset 40 of the file is the size of the sample data: 0x0640 = 1600 bytes for 800 samples.
	// The first call's voice came before the variable was set and is not in the file.
	EXPECT_EQ( ReadWholeFile( "heard.wav" ).substr( 40 ), HexBytes( "40060000" ) + BytesOf( k_loud ) );
}

TEST_F( Call, DropsDuplicateLateAndLostRecords )
{
	AnswerCallFromBob();
	const auto BIsHeard = [&]( int nSequence ) {
		const size_t cBefore = Heard().size();
		Receive( VoiceRecord( nSequence, RawPayload( k_loud ) ) );
		return Heard().size() > cBefore;
	};
	// Normally a number must be higher than the newest one, so the repeated 0 and the late 0 after
	// 5 are dropped. 1 is taken even after 65535, while 2 is not.
	for ( auto [nSequence, bHeard] : { std::pair( 0, true ), { 0, false }, { 5, true }, { 0, false }, { 1, true },
			  { 65535, true }, { 1, true }, { 65535, true }, { 2, false } } )
		EXPECT_EQ( BIsHeard( nSequence ), bHeard ) << nSequence;

	m_pSystem->TestVoicePacketLoss( 1 );
	EXPECT_FALSE( BIsHeard( 3 ) );
}

TEST_F( Call, EndsAtABadRecordAndReadsNoFurther )
{
	// Each row has a record and the events that it must cause. The sizes 8188 and 8189 lie on both
	// sides of a limit: with the three bytes in front of the data, a payload of 8191 bytes is
	// accepted and one of 8192 ends the call.
	const std::pair< std::string, const char * > rgCases[] = {
		{ HexBytes( "0500" ), "ended 100 with 0; " },
		{ HexBytes( "0401 01 ff ff" ), "ended 100 with 5; " },
		{ HexBytes( "0503" ), "ended 100 with 5; " },
		{ HexBytes( "0501 07 ff ff" ), "" },
		{ HexBytes( "0501 08 ff ff" ), "ended 100 with 5; " },
		{ VoiceRecord( 1, DataRecord( 3, std::string( 8188, 0 ) ) ), "" },
		{ VoiceRecord( 1, DataRecord( 3, std::string( 8189, 0 ) ) ), "ended 100 with 5; " },
		{ VoiceRecord( 1, RateRecord( 0 ) + HexBytes( "00 0a00" ) ), "ended 100 with 5; " },
		{ VoiceRecord( 1, "\2" ), "ended 100 with 7; " },
		{ VoiceRecord( 1, DataRecord( 1, "old" ) ), "" },
	};
	for ( const auto &[strRecord, pchEvents] : rgCases )
	{
		// A new system for each row starts the handles at 100 again, and no row meets a call that
		// an earlier one has ended.
		RestartSystem();
		AnswerCallFromBob();
		TakeEvents();
		Socket().m_incoming = { strRecord + VoiceRecord( 2, "" ), VoiceRecord( 3, "" ) };
		Frame();
		EXPECT_EQ( TakeEvents(), pchEvents ) << Hex( strRecord.substr( 0, 12 ) );
		// When the bad record ends the call, the second message must stay unread. Otherwise both
		// messages are taken.
		EXPECT_EQ( Socket().m_incoming.size(), pchEvents[0] ? 1u : 0u );
	}

	// A record that is cut short changes nothing.
	for ( const char *pchRecord : { "", "05", "0501", "0501 03 ff", "0502 0900", "0502 0900 0400 020202" } )
		Receive( HexBytes( pchRecord ) );
	EXPECT_EQ( TakeEvents(), "" );
	// One of the cut records had the flag for a hold, which must not take effect before the record
	// is complete.
	EXPECT_FALSE( m_pSystem->BVoiceIsRemoteOnHold( 100 ) );

	Socket().m_bDead = true;
	Frame();
	EXPECT_EQ( TakeEvents(), "ended 100 with 3; " );
}

TEST_F( Call, SendsVoiceOnlyWhenThePeerIsMeantToHearIt )
{
	const HVoiceCall hCall = AnswerCallFromBob();
	// Answering a call is not enough to send; talking has to be switched on as well.
	EXPECT_FALSE( BVoiceIsSent() );
	m_pSystem->StartTalking( hCall );
	Frame( k_loud );
	EXPECT_EQ( Socket().m_sent.back(), VoiceRecord( 0, RawPayload( Samples_t( 1600 ) + k_loud ) ) );
	Frame( k_loud );
	EXPECT_EQ( Socket().m_sent.back(), VoiceRecord( 1, RawPayload( k_loud ) ) );

	// In turn: a hold on this side, speaking in a game, a hold by the peer, which is bit 2 of his
	// state, and a speaker volume of 0 on his side. Any volume above 0, even 1 of 255, lets the
	// voice through.
	const std::function< void( bool ) > rgfnObstacles[] = {
		[&]( bool bOn ) { m_pSystem->VoicePutOnHold( hCall, bOn ); },
		[&]( bool bOn ) { m_pSystem->SetInGameVoiceSpeaking( bOn ); },
		[&]( bool bOn ) { Receive( HexBytes( bOn ? "0501 03 ff ff" : "0501 01 ff ff" ) ); },
		[&]( bool bOn ) { Receive( HexBytes( bOn ? "0501 01 00 ff" : "0501 01 01 ff" ) ); },
	};
	for ( const auto &fnObstacle : rgfnObstacles )
	{
		fnObstacle( true );
		EXPECT_FALSE( BVoiceIsSent() );
		fnObstacle( false );
		EXPECT_TRUE( BVoiceIsSent() );
	}

	for ( int i = 0; i < 10; i++ )
		Frame( k_loud );
	// A message has 1612 bytes: 1600 of samples, 6 for the rate and data records around them, and
	// 6 for the voice record's own header.
	EXPECT_NEAR( m_pSystem->GetEstimatedBitsPerSecond( hCall, false ), 1612 * 8 / 0.0501, 10 );

	// While the way is blocked, the queue starts again rather than grow beyond one message.
	Socket().m_bConnected = false;
	for ( int i = 0; i < 3; i++ )
		Frame( k_loud );
	Socket().m_bConnected = true;
	Frame( k_quiet );
	// The first 6 bytes are the kind, the number and the length. What follows is only the latest
	// frame, so nothing from the blocked time is delivered late.
	EXPECT_EQ( Socket().m_sent.back().substr( 6 ), RawPayload( k_quiet ) );

	// The call's end releases the microphone.
	m_pSystem->VoiceHangUp( hCall );
	EXPECT_FALSE( m_pSystem->VoiceIsValid( hCall ) );
	// Longer than the half second for which the microphone stays on after its last requester.
	Wait( 0.6 );
	EXPECT_FALSE( CTestMicrophone::s_bOn );
}

TEST_F( Call, LosesNoVoiceWhenFramesFollowQuickly )
{
	m_pSystem->StartTalking( AnswerCallFromBob() );
	Frame( k_loud );
	for ( int i = 0; i < 3; i++ )
		Frame( k_loud, 1, 0.005 );
	Frame();
	// Frames that are 5 ms apart are too close for a message each. Their payloads wait and go out
	// together, under a single sequence number.
	EXPECT_EQ( Socket().m_sent.back(), VoiceRecord( 1, RawPayload( k_loud ) + RawPayload( k_loud ) + RawPayload( k_loud ) ) );
}

TEST_F( Call, TellsThePeerItsState )
{
	// Lets the time pass and returns all that was sent in it, as hex. The list is emptied, so each
	// check sees only its own span.
	const auto SentWithin = [&]( double flSeconds ) {
		Wait( flSeconds );
		std::string strSent;
		for ( const std::string &strMessage : std::exchange( Socket().m_sent, {} ) )
			strSent += Hex( strMessage ) + ' ';
		return strSent;
	};
	Plat_MoveClocks( 0, 400 * 86400.0 );
	m_pSystem->SetAutoAnswer( true );
	Introduce( CallFrom( k_idBob ) );
	// The first byte after 0501 holds flags, and the next two are the speaker and microphone
	// volumes. The answer comes by itself after a second: flag 1 is missing at 0.9 and set 0.1
	// later.
	EXPECT_EQ( SentWithin( 0.9 ), "0501007fff " );
	EXPECT_EQ( SentWithin( 0.1 ), "0501017fff " );
	m_pSystem->SetVoiceMicrophoneVolume( 0.25f );
	EXPECT_EQ( SentWithin( 0.05 ), "0501017f3f " );
	m_pSystem->VoicePutOnHold( 100, true );
	EXPECT_EQ( SentWithin( 0.05 ), "0501037f3f " );
	m_pSystem->SendResumeRequest( 100 );
	// The request to resume is flag 4 on top of the hold. It is withdrawn by itself, so a second
	// message without it follows within the 4.1 seconds.
	EXPECT_EQ( SentWithin( 4.1 ), "0501077f3f 0501037f3f " );

	// This side still holds the call, so the voice is not played, but the peer's flag 4 is
	// reported as a wish to resume.
	Receive( VoiceRecord( 0, RawPayload( k_loud ) ) + HexBytes( "0501 05 ff ff" ) );
	EXPECT_EQ( TakeEvents(), "incoming 100; resume 100; " );
	EXPECT_THAT( Heard(), IsEmpty() );
	m_pSystem->OnUserGoneOffline( k_idBob );
	EXPECT_EQ( TakeEvents(), "ended 100 with 0; " );
}

TEST_F( Call, KeepsPlayingWhenTheDevicesAreRestarted )
{
	AnswerCallFromBob();
	Set( "voice_outputdevice", "1" );
	Receive( VoiceRecord( 0, RawPayload( k_loud ) ) );
	EXPECT_THAT( Heard( 1 ), IsEmpty() );
	// The call goes on in a new stream, which is the second one. The samples are halved because
	// the speaker volume is at its default.
	EXPECT_EQ( Heard( 2 ), Samples_t( 800, 500 ) );
}

TEST_F( Call, AReflectorAnswersAndSendsTheVoiceBack )
{
	m_engine.SetAutoReflectVoice( true );
	Introduce( CallFrom( k_idBob ) );
	Receive( VoiceRecord( 7, RawPayload( k_loud ) ) );
	Wait( 0.45 );
	// The reflector has answered without a user, but after 0.45 seconds it has not yet sent the
	// voice back. It does so 0.05 later, numbered from its own 0 and not from the 7 that came in.
	EXPECT_THAT( Socket().m_sent, ElementsAre( HexBytes( "0501 01 ff ff" ) ) );
	Wait( 0.05 );
	EXPECT_EQ( Socket().m_sent.back(), VoiceRecord( 0, RawPayload( k_loud ) ) );
	EXPECT_THAT( Heard(), IsEmpty() );
}

TEST_F( Room, ReportsEachStepOfAMembersCall )
{
	EXPECT_EQ( m_pSystem->GetChatRoomVoiceStatus( k_idRoom, k_idBob ), 1 );
	EXPECT_EQ( m_pSystem->AddChatRoomMember( k_idRoom, k_idBob ), -1 );
	JoinRoomWithBob();
	Frame();
	m_pSystem->OnChatRoomMemberStartedSpeaking( k_idRoom, k_idBob );
	EXPECT_EQ( TakeEvents(), "status 3; status 6; " );
	// No connection is made for a member who speaks while this user does not.
	EXPECT_THAT( m_transport.m_sockets, IsEmpty() );

	m_pSystem->OnChatRoomMemberStartedSpeaking( k_idRoom, k_idMe );
	m_pSystem->TestChatRoomPeerDisconnect( k_idRoom, k_idBob );
	EXPECT_EQ( TakeEvents(), "status 4; status 8; " );
	m_pSystem->ChatRoomVoiceRetryConnections( k_idRoom );
	Socket().m_bConnected = false;
	Wait( 1.1 );
	Socket().m_bConnected = true;
	Receive( HexBytes( "0501 01 ff ff" ) );
	Receive( VoiceRecord( 0, RawPayload( k_loud ) ) );
	EXPECT_NEAR( m_pSystem->GetChatRoomPeakSample( k_idRoom, CTavokID(), true ), 1000 / 32768.0, 1e-6 );
	// For somebody who is not in the room the answer is 1, not 0.
	EXPECT_EQ( m_pSystem->GetChatRoomPeakSample( k_idRoom, k_idIgnored, true ), 1 );
	Wait( 3 );
	EXPECT_EQ( TakeEvents(), "status 4; status 7; status 4; status 5; " );

	EXPECT_TRUE( BVoiceIsSent() );
	EXPECT_EQ( m_pSystem->GetChatRoomVoiceStatus( k_idRoom, k_idMe ), 5 );
	m_pSystem->OnChatRoomMemberStoppedSpeaking( k_idRoom, k_idBob );
	EXPECT_FALSE( BVoiceIsSent() );
	m_pSystem->OnChatRoomMemberStartedSpeaking( k_idRoom, k_idBob );
	m_pSystem->OnUserGoneOffline( k_idBob );
	m_pSystem->OnUserCameOnline( k_idBob );
	// Bob stops and speaks again without passing through status 4, so the connection was kept
	// meanwhile. Only his going offline closes it, and his return starts a new one.
	EXPECT_EQ( TakeEvents(), "status 3; status 5; status 9; status 4; " );
	EXPECT_EQ( m_lastStats.m_ubFlags, 1 );

	// The connection is lost, and Bob's side is the first to call again.
	m_pSystem->TestChatRoomPeerDisconnect( k_idRoom, k_idBob );
	Introduce( CallFrom( k_idBob, k_idRoom ) );
	Wait( 1.1 );
	// Handles 100 to 102 went to the earlier calls. Bob's call is taken as the new connection,
	// without a second one from this side.
	EXPECT_EQ( TakeEvents(), "status 9; incoming 103; status 4; " );

	m_pSystem->RemoveChatRoom( k_idRoom );
	Wait( 0.6 );
	EXPECT_TRUE( Socket().m_bDestroyed );
	EXPECT_FALSE( CTestMicrophone::s_bOn );
	// Calls in a room must neither ring nor play the dialing sound.
	EXPECT_THAT( TakeAudioEvents(), Not( HasSubstr( "play" ) ) );
}

TEST_F( Room, ACallerIsHeardOnlyWhileAMember )
{
	m_pSystem->AddChatRoom( k_idRoom, k_idMe );
	Introduce( CallFrom( k_idBob, k_idRoom ) );
	Wait( 5 );
	Receive( HexBytes( "0501 01 ff ff" ) + VoiceRecord( 0, RawPayload( k_loud ) ) );
	EXPECT_THAT( Heard(), IsEmpty() );
	// The caller is not refused, since word of his joining may still be on its way. His call waits
	// unheard until he is a member.
	EXPECT_THAT( m_vecIntroducerSent, IsEmpty() );

	m_pSystem->AddChatRoomMember( k_idRoom, k_idBob );
	// Gives the waiting call time to be answered, which happens without a new introduction from
	// Bob.
	Wait( 1 );
	Receive( VoiceRecord( 1, RawPayload( k_loud ) ) );
	EXPECT_EQ( Heard().size(), 800u );

	m_pSystem->RemoveChatRoomMember( k_idRoom, k_idBob );
	EXPECT_TRUE( Socket().m_bDestroyed );

	Introduce( CallFrom( k_idBob, k_idRoom ) );
	EXPECT_FALSE( Socket().m_bDestroyed );
	// A call that is still waiting for its caller's membership must be closed with the room as
	// well.
	m_pSystem->RemoveChatRoom( k_idRoom );
	EXPECT_TRUE( Socket().m_bDestroyed );
}

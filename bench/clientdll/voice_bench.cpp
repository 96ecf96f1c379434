// A minute of speech, in frames of 50 ms, from the microphone to the listener's samples.

#include "bench/compare.h"
#include "clientdll/voice/p2pvoice.h"
#include "tests/support/voice.h"

#include <opus.h>
#include <speex/speex_preprocess.h>

namespace
{
// 960,000 samples. Both step sizes divide this without a remainder, into 1,200 frames of 800 and
// 3,000 packets of 320, so neither loop runs past the end of the speech.
constexpr int k_cSamplesInAll = 60 * 16000;
constexpr int k_cSamplesPerFrame = 800;
constexpr int k_cSamplesPerPacket = 320;

// Made on the first call. Both benchmarks call it once before their timed loop, so that making the
// tone is not timed.
const Samples_t &Speech()
{
	static const Samples_t s_samples = Tone( k_cSamplesInAll );
	return s_samples;
}

// Lets the count differ by up to one percent, 9,600 samples or 0.6 s, in either direction. A
// larger gap marks the run as failed, since a path that drops speech would look fast.
void CheckSamplesHeard( benchmark::State &state, int cSamples )
{
	if ( abs( cSamples - k_cSamplesInAll ) > k_cSamplesInAll / 100 )
		state.SkipWithError( "not all of the speech came through" );
}

// Returns the number of samples decoded.
int SpeakAndListen( CP2PVoiceSingleton &engine )
{
	int cSamplesHeard = 0;
	for ( auto it = Speech().begin(); it != Speech().end(); it += k_cSamplesPerFrame )
	{
		// Replaces the frame before it, so one call of MicrophoneThink finds 800 new samples.
		CTestMicrophone::s_samples.assign( it, it + k_cSamplesPerFrame );
		engine.MicrophoneThink();

		const CUtlBuffer &bufPayload = *engine.GetMicrophoneBuffer();
		// Room for half a second, ten times what one frame brings.
		int16 rgsHeard[8000];
		uint32 cubHeard;
		engine.DecompressVoice(
			CTavokID(), bufPayload.Base(), bufPayload.TellPut(), rgsHeard, sizeof( rgsHeard ), &cubHeard, 16000 );
		// cubHeard counts bytes, and a sample has two.
		cSamplesHeard += cubHeard / 2;
	}
	return cSamplesHeard;
}

void VoiceEngine( benchmark::State &state )
{
	Speech();
	CTestMicrophone::Install( false );
	CP2PVoiceSingleton engine;
	engine.StartMicrophone( &state );
	for ( auto _ : state )
		CheckSamplesHeard( state, SpeakAndListen( engine ) );
}

// With the settings of the voice engine.
void BareLibraries( benchmark::State &state )
{
	Speech();
	// Speex takes packets of one fixed size. 320 samples are 20 ms at 16 kHz, which is also a
	// frame length that Opus accepts.
	SpeexPreprocessState *pPreprocessor = speex_preprocess_state_init( k_cSamplesPerPacket, 16000 );
	for ( auto [nRequest, nValue] : { std::pair( SPEEX_PREPROCESS_SET_AGC, 1 ), { SPEEX_PREPROCESS_SET_AGC_MAX_GAIN, 15 },
			  { SPEEX_PREPROCESS_SET_DENOISE, 1 }, { SPEEX_PREPROCESS_SET_DEREVERB, 1 },
			  { SPEEX_PREPROCESS_SET_NOISE_SUPPRESS, -30 } } )
		speex_preprocess_ctl( pPreprocessor, nRequest, &nValue );
	// This request reads a float through its pointer, where those in the loop above read an int,
	// so it cannot join them.
	float flLevel = 32000;
	speex_preprocess_ctl( pPreprocessor, SPEEX_PREPROCESS_SET_AGC_LEVEL, &flLevel );

	OpusEncoder *pEncoder = opus_encoder_create( 16000, 1, OPUS_APPLICATION_VOIP, NULL );
	opus_encoder_ctl( pEncoder, OPUS_SET_BITRATE( 25000 ) );
	opus_encoder_ctl( pEncoder, OPUS_SET_COMPLEXITY( 2 ) );
	opus_encoder_ctl( pEncoder, OPUS_SET_DTX( 1 ) );
	OpusDecoder *pDecoder = opus_decoder_create( 16000, 1, NULL );

	for ( auto _ : state )
	{
		int cSamplesHeard = 0;
		for ( int i = 0; i < k_cSamplesInAll; i += k_cSamplesPerPacket )
		{
			int16 rgsSamples[k_cSamplesPerPacket];
			uint8 rgubPacket[1500];
			// The preprocessor works in place and the decoder writes to the same array, so the
			// shared speech has to be copied first.
			std::copy_n( &Speech()[i], k_cSamplesPerPacket, rgsSamples );
			speex_preprocess_run( pPreprocessor, rgsSamples );
			const int cubPacket = opus_encode( pEncoder, rgsSamples, k_cSamplesPerPacket, rgubPacket, sizeof( rgubPacket ) );
			// Returns samples, not bytes, and a negative number on an error, which lowers the sum
			// that is checked below.
			cSamplesHeard += opus_decode( pDecoder, rgubPacket, cubPacket, rgsSamples, k_cSamplesPerPacket, 0 );
		}
		CheckSamplesHeard( state, cSamplesHeard );
	}

	opus_decoder_destroy( pDecoder );
	opus_encoder_destroy( pEncoder );
	speex_preprocess_state_destroy( pPreprocessor );
}
}  // namespace

BENCH_AGAINST( "encode and decode 60 s of voice", VoiceEngine, "Opus and speexdsp alone", BareLibraries, 1.3 );

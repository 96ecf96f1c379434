/*
 * Decodes arbitrary bytes as a voice payload with a new decoder for each input. The samples
 * combine rate records with compressed and raw data.
 */
#include "clientdll/voice/voice_decoder.h"
#include "tests/fuzz/fuzz.h"
#include "tests/support/bytes.h"
#include "tests/support/voice.h"

using namespace std::literals;

static std::vector< std::string > Samples()
{
	uint8 rgubChunks[1000];
	const int cubChunks =
		CreateInitializedVoiceCodec( 16000 )->Compress( Tone( 960 ).data(), 960, rgubChunks, sizeof( rgubChunks ), true );
	return { RateRecord() + DataRecord( 4, AsString( rgubChunks, cubChunks ) ) + "\0\x40\1"s,
		RateRecord( 8000 ) + DataRecord( 3, BytesOf( Tone( 20 ) ) ) + "\12xy", DataRecord( 4, "\0\0\0\0"s ) };
}

static bool BDecodePayload( const uint8 *pubData, uint32 cubData )
{
	CVoiceDecoder decoder( 0 );
	// The length picks the rate, so that an input always repeats the same run: 101 bytes give
	// 16000, 100 bytes give 50000.
	decoder.SetOutputSampleRate( cubData % 2 ? 16000 : 50000 );
	return decoder.DecodePayload( pubData, cubData, CTavokID(), false, 0 ) == k_EVoiceResultOK;
}

static CFuzzEntry s_entry( "voicepayload", Samples, BDecodePayload );

// The codec, and the decoder of voice payloads.

#include "tests/support/matchers.h"

#include "clientdll/voice/voice_decoder.h"
#include "core1/convar.h"
#include "tests/support/bytes.h"
#include "tests/support/hexbytes.h"
#include "tests/support/spewcapture.h"
#include "tests/support/voice.h"

using namespace testing;

namespace
{
std::string Compress( IVoiceCodec &codec, const Samples_t &samples, bool bFinal = false )
{
	// The result is empty while the codec is still collecting input, and the tests use that to
	// find its threshold.
	uint8 rgubOut[8001];
	return AsString( rgubOut, codec.Compress( samples.data(), int( samples.size() ), rgubOut, sizeof( rgubOut ), bFinal ) );
}

Samples_t Decompress( IVoiceCodec &codec, const std::string &strChunks, size_t cSamplesRoom = 50000 )
{
	// The -1 filling makes samples stand out that the codec counts but does not write. The room is
	// given to the codec in bytes, two for each sample, while its result counts samples.
	Samples_t samples( cSamplesRoom, -1 );
	samples.resize( codec.Decompress( Bytes( strChunks ), int( strChunks.size() ), samples.data(), int( 2 * cSamplesRoom ) ) );
	return samples;
}

class Decoder : public Test
{
protected:
	Decoder() { m_decoder.SetOutputSampleRate( 16000 ); }

	EVoiceResult Decode( const std::string &strPayload, bool bMute = false, int cubQueued = 0 )
	{
		return m_decoder.DecodePayload( strPayload.data(), int( strPayload.size() ), CTavokID(), bMute, cubQueued );
	}

	Samples_t Take()
	{
		// Reading empties the ring, so what one check leaves behind can't be counted by the next.
		Samples_t samples( m_decoder.GetDecodedAudio().GetReadAvailable() / 2 );
		m_decoder.GetDecodedAudio().Read( samples.data(), int( 2 * samples.size() ) );
		return samples;
	}

	// The clock starts at 100, and the peak test below measures its second from there.
	CVoiceDecoder m_decoder{ 100.0 };
};
}  // namespace

TEST( Codec, EncodesWholePacketsOnceItHasATenthOfASecond )
{
	auto pEncoder = CreateInitializedVoiceCodec( 16000 ), pDecoder = CreateInitializedVoiceCodec( 16000 );
	// The threshold is 1600 samples. 1599 give nothing; 11 more make 1610, of which 1600 are
	// encoded and 10 stay; 1589 bring that to 1599, and one more completes the next batch.
	EXPECT_EQ( Compress( *pEncoder, Tone( 1599 ) ), "" );
	EXPECT_EQ( Decompress( *pDecoder, Compress( *pEncoder, Tone( 11 ) ) ).size(), 1600u );
	EXPECT_EQ( Compress( *pEncoder, Tone( 1589 ) ), "" );
	EXPECT_EQ( Decompress( *pDecoder, Compress( *pEncoder, Tone( 1 ) ) ).size(), 1600u );

	// The end of a spurt flushes, and leaves the codec as new.
	const std::string strLast = Compress( *pEncoder, Tone( 700 ), true );
	EXPECT_THAT( strLast, EndsWith( "\xFF\xFF" ) );
	// Of the 700 samples two whole chunks of 320 are sent, and the remaining 60 are dropped.
	EXPECT_EQ( Decompress( *pDecoder, strLast ).size(), 640u );
	EXPECT_EQ( Compress( *pEncoder, Tone( 1600 ) ), Compress( *CreateInitializedVoiceCodec( 16000 ), Tone( 1600 ) ) );
}

TEST( Codec, CarriesAToneToEveryOutputRate )
{
	const std::string strChunks = Compress( *CreateInitializedVoiceCodec( 16000 ), Tone( 8000 ) );
	EXPECT_LT( strChunks.size(), 2500u );
	for ( int nRate : { 8000, 16000, 32000, 44000 } )
	{
		const Samples_t samples = Decompress( *CreateInitializedVoiceCodec( nRate ), strChunks );
		EXPECT_EQ( int( samples.size() ), nRate / 2 );
		EXPECT_GT( ShareOfTone( samples, 440, nRate ), 0.9 ) << nRate;
	}
}

TEST( Codec, PausesAndForeignPacketsBecomeSilence )
{
	auto pCodec = CreateInitializedVoiceCodec( 16000 );
	EXPECT_THAT( Compress( *pCodec, Samples_t( 8000 ) ), EndsWith( HexBytes( "0000 0000" ) ) );
	// The result is 320 samples and not 640, because nothing behind the end mark ffff is decoded.
	EXPECT_EQ( Decompress( *pCodec, HexBytes( "0000 ffff 0000" ) ), Samples_t( 320 ) );
	for ( unsigned nSeed = 1; nSeed <= 50; nSeed++ )
		EXPECT_EQ( Decompress( *pCodec, U16( 40 ) + RandomBytes( 40, nSeed ) ), Samples_t( 320 ) );
}

TEST( Codec, StopsAtACutChunkAndAtAFullBuffer )
{
	auto pCodec = CreateInitializedVoiceCodec( 16000 );
	CSpewCapture spew;
	// The second chunk claims three bytes and has two, so only the first one counts. In the next
	// case a single byte is left where a length needs two.
	EXPECT_EQ( Decompress( *pCodec, HexBytes( "0000 0300 0102" ) ).size(), 320u );
	EXPECT_EQ( Decompress( *pCodec, HexBytes( "0000 00" ) ).size(), 320u );
	// Two chunks need room for 640 samples. With 639 the second is left out whole rather than cut.
	EXPECT_EQ( Decompress( *pCodec, HexBytes( "0000 0000" ), 639 ).size(), 320u );
	EXPECT_THAT( spew.Take(), HasSubstr( "Assertion Failed" ) );
}

TEST_F( Decoder, JudgesEachKindOfRecord )
{
	// A record starts with its kind, and numbers follow with the low byte first: 00 800c is
	// silence of 0x0c80, or 3200, samples. What was decoded before a bad record stays, as the row
	// with result 5 and one sample shows.
	const struct
	{
		std::string m_strRecords;
		int m_nResult;
		size_t m_cSamples;
	} rgCases[] = {
		{ "", 0, 0 },
		{ HexBytes( "00 800c" ), 0, 3200 },
		{ HexBytes( "00 ffff" ), 0, 16000 },  // more than the working buffer, and more than the ring
		{ HexBytes( "0a 1234 03 0500 0100020003" ), 0, 2 },
		{ DataRecord( 3, std::string( 16384, 1 ) ), 0, 8192 },
		{ DataRecord( 3, std::string( 16385, 1 ) ), 5, 0 },
		{ DataRecord( 3, std::string( 65535, 1 ) ), 5, 0 },
		{ HexBytes( "01 0000" ), 0, 0 },
		{ HexBytes( "01 0100 00  00 0100" ), 1, 0 },
		{ HexBytes( "02" ), 7, 0 },
		{ HexBytes( "04 0200 0000" ), 0, 320 },
		{ HexBytes( "04 0300 0000" ), 5, 0 },
		{ HexBytes( "00 0100  07" ), 5, 1 },
		{ HexBytes( "0c 0000" ), 5, 0 },
		{ HexBytes( "00 01" ), 5, 0 },
		{ HexBytes( "03" ), 5, 0 },
		{ HexBytes( "0a 00" ), 5, 0 },
		{ HexBytes( "0b 80" ), 5, 0 },
		{ RateRecord( 0 ) + HexBytes( "00 0a00" ), 5, 0 },
		{ RateRecord( 999 ), 5, 0 },
		{ RateRecord( 1000 ) + HexBytes( "00 0b00" ), 0, 160 },
		{ RateRecord( 50000 ), 0, 0 },
		{ RateRecord( 50001 ), 5, 0 },
	};
	for ( const auto &row : rgCases )
	{
		SCOPED_TRACE( Hex( row.m_strRecords.substr( 0, 12 ) ) );
		// The leading rate record undoes the rate that an earlier row has set, so the rows do not
		// depend on their order.
		EXPECT_EQ( int( Decode( RateRecord() + row.m_strRecords ) ), row.m_nResult );
		EXPECT_EQ( Take().size(), row.m_cSamples );
	}
}

TEST_F( Decoder, StopsMakingSilenceOnceTheRingIsFull )
{
	// At 1000 Hz the 65535 samples of silence would become more than a million at the output rate.
	// The bound of 64000 bytes is twice what the ring holds, so the work must stop soon after the
	// ring is full.
	for ( int nRate : { 1000, 16000, 50000 } )
	{
		const int64 cubBefore = m_decoder.GetTotalBytesDecoded();
		Decode( RateRecord( nRate ) + HexBytes( "00 ffff" ) );
		EXPECT_LT( m_decoder.GetTotalBytesDecoded() - cubBefore, 2 * 32000 ) << nRate;
		EXPECT_EQ( Take().size(), 16000u ) << nRate;
	}
}

TEST_F( Decoder, SkipsSilenceWhenTheListenerIsBehind )
{
	const std::string strSilence = RateRecord() + HexBytes( "00 6400" );
	// Silence is skipped from 6400 waiting bytes on, which is 0.2 seconds at 16000 Hz, so a
	// listener who is behind can catch up. One sample less and it is still added.
	Decode( strSilence, false, 6398 );
	EXPECT_EQ( Take().size(), 100u );
	Decode( strSilence, false, 6400 );
	EXPECT_EQ( Take().size(), 0u );
	// Audio that is already in the ring counts as well: the tone takes 8000 bytes, so the silence
	// behind it is dropped although the caller reports nothing queued.
	Decode( RawPayload( Tone( 4000 ) ) + strSilence );
	EXPECT_EQ( Take(), Tone( 4000 ) );
}

TEST_F( Decoder, ResamplesFromTheDefaultRateUntilOneIsNamed )
{
	// Tone makes its samples for 16000 Hz, so the pitch is raised by 16000 / 11025 to come out as
	// 440 Hz when they are taken for 11025. 2205 samples are 0.2 seconds, hence about 3200 in the
	// output.
	Decode( DataRecord( 3, BytesOf( Tone( 2205, 440.0 * 16000 / 11025 ) ) ) );
	const Samples_t samples = Take();
	EXPECT_NEAR( samples.size(), 3200, 2 );
	EXPECT_GT( ShareOfTone( samples ), 0.95 );

	m_decoder = CVoiceDecoder( 0 );
	m_decoder.SetOutputSampleRate( 16000 );
	Decode( RateRecord( 12000 ) + DataRecord( 3, BytesOf( { 0, 400, 800 } ) ) + DataRecord( 3, BytesOf( { 0, -400 } ) ) );
	// The step is 12000 / 16000 = 0.75. The next position, 2.25, lies past the last sample at 2,
	// and the excess of 0.25 is where the second record starts.
	EXPECT_THAT( Take(), ElementsAre( 0, 300, 600, -100 ) );  // at 0, 0.75 and 1.5; then at 0.25
}

TEST_F( Decoder, AChunkLastsTwentyMillisecondsAfterTheRateHasChanged )
{
	// A chunk must give about 320 output samples, or 20 ms, whichever rate was named before it.
	// The tolerance allows for samples lost at the edges of the resampling.
	for ( int nRate : { 48000, 4000, 16000 } )
	{
		EXPECT_EQ( Decode( RateRecord( nRate ) + DataRecord( 4, U16( 0 ) ) ), k_EVoiceResultOK );
		EXPECT_NEAR( Take().size(), 320, 5 ) << nRate;
	}
}

TEST_F( Decoder, KeepsThePeakForASecondAndAddsNothingWhileMuted )
{
	EXPECT_EQ( Decode( RawPayload( { 5, -16384 } ), true ), k_EVoiceResultOK );
	EXPECT_TRUE( m_decoder.BHasReceivedData() );
	EXPECT_THAT( Take(), IsEmpty() );

	Decode( RawPayload( { 5, -16384 } ) );
	// The peak of 16384 / 32768 was set at time 100, so it still stands at exactly 101 and is gone
	// just after.
	for ( auto [flNow, flPeak] : { std::pair( 101.0, 0.5f ), std::pair( 101.01, 0.0f ) } )
	{
		m_decoder.SetTime( flNow );
		m_decoder.DecayPeak();
		EXPECT_EQ( m_decoder.GetPeak(), flPeak );
	}
}

TEST_F( Decoder, AmplifiesQuietSpeechOnlyWithoutThePreprocessor )
{
	static_cast< ConVar * >( FindConCommandBase( "voice_autogain" ) )->SetValue( 1 );
	Decode( RawPayload( Samples_t( 512, 100 ) ) );
	EXPECT_EQ( Take(), Samples_t( 512, 100 ) );

	g_voicePreprocess.SetValue( 0 );
	Decode( RawPayload( Samples_t( 512, 100 ) ) );
	const Samples_t samples = Take();
	EXPECT_EQ( samples[127], 100 );
	// The gain rises evenly from 1 to 10. Sample 127 is unchanged, sample 192 is halfway with 5.5,
	// and the last one has the full 10.
	EXPECT_EQ( samples[192], 550 );
	EXPECT_EQ( samples[511], 1000 );

	Decode( RawPayload( { 30000, -30000 } ) );
	// The amplified values no longer fit in 16 bits and must stop at the limits instead of
	// wrapping to the other sign.
	EXPECT_THAT( Take(), ElementsAre( 32767, -32768 ) );
}

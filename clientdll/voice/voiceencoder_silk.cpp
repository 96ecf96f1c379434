/*
 * Codes 16-bit samples as length-prefixed SILK packets and turns such a stream back into samples.
 * Init comes first, because it sets the rate and sizes the two state blocks that ResetState then
 * initializes. Compress collects samples in m_bufOverflowBytes and passes whole packets to
 * EncodeChunk, while Decompress walks the chunks and decodes straight into the caller's buffer.
 * The two directions have separate states but a common reset, so the end of a talk spurt in one
 * direction also restarts the other and drops the samples that wait.
 */
#include "clientdll/voice/silklayer.h"
#include "clientdll/voice/voicecodec.h"
#include "core1/utlbuffer.h"
#include "public/core1/utlvector.h"
#include "core1/validate.h"

#include <algorithm>

namespace
{
constexpr uint16 k_usEndOfSpurt = 0xFFFF;
constexpr int k_cubChunkLength = sizeof( uint16 );

class VoiceEncoder_SILK final : public IVoiceCodec
{
public:
	bool Init( int nQuality, int nSampleRate ) override;
	// The object has to come from new, and the caller must not touch it afterwards.
	void Release() override { delete this; }
	int Compress( const int16 *psSamples, int cSamples, uint8 *pubOut, int cubOut, bool bFinal ) override;
	int Decompress( const uint8 *pubIn, int cubIn, int16 *psOut, int cubOut ) override;
	bool ResetState() override;
	void Validate( CValidator &validator, const char *pchName ) override;

private:
	// A packet lasts 1/50 of a second: 320 samples, or 640 bytes, at a rate of 16000.
	int GetSamplesPerPacket() const { return m_nSampleRate / 50; }
	int EncodeChunk( const int16 *psSamples, uint8 *pubOut, int cubOut );

	int m_nSampleRate = 0;
	CUtlVector< uint8 > m_vecEncoderState;
	SpeechEncoderControl_t m_encControl;
	CUtlBuffer m_bufOverflowBytes;  // samples that wait for the next Compress
	CUtlVector< uint8 > m_vecDecoderState;
	SpeechDecoderControl_t m_decControl;
};

bool VoiceEncoder_SILK::Init( int, int samplerate )
{
	// A multiple of 4000 divides evenly by 50 and by 10, so that both the packet and the 100 ms
	// threshold are whole numbers of samples.
	Assert( samplerate % 4000 == 0 );
	m_nSampleRate = samplerate;

	int32 cubState = 0;
	int ret = SKP_Silk_SDK_Get_Encoder_Size( &cubState );
	Assert( ret == 0 );
	m_vecEncoderState.SetCount( cubState );

	ret = SKP_Silk_SDK_Get_Decoder_Size( &cubState );
	AssertMsg( ret == 0, "SKP_Silk_SDK_Get_Decoder_Size returned %d", ret );
	m_vecDecoderState.SetCount( cubState );
	return ResetState();
}

bool VoiceEncoder_SILK::ResetState()
{
	m_bufOverflowBytes.Clear();
	// Before Init there is no state to initialize, and clearing the buffer is all there is to do.
	if ( m_vecEncoderState.IsEmpty() )
		return true;

	int ret = SKP_Silk_SDK_InitEncoder( m_vecEncoderState.Base(), &m_encControl );
	Assert( ret == 0 );
	ret = SKP_Silk_SDK_InitDecoder( m_vecDecoderState.Base() );
	AssertMsg( ret == 0, "SKP_Silk_SDK_InitDecoder returned %d", ret );
	return true;
}

int VoiceEncoder_SILK::Compress( const int16 *psSamples, int cSamples, uint8 *pubOut, int cubOut, bool bFinal )
{
	m_bufOverflowBytes.Put( psSamples, cSamples * sizeof( int16 ) );
	const int cSamplesWaiting = m_bufOverflowBytes.TellPut() / sizeof( int16 );
	if ( cSamplesWaiting < m_nSampleRate / 10 && !bFinal )
		return 0;

	const int16 *psWaiting = static_cast< const int16 * >( m_bufOverflowBytes.Base() );
	// With 1700 samples waiting at a rate of 16000, 100 are left over and 1600 become five
	// packets.
	const int cSamplesLeftOver = cSamplesWaiting % GetSamplesPerPacket();
	const int cSamplesEncoded = cSamplesWaiting - cSamplesLeftOver;
	int cubWritten = 0;
	for ( int i = 0; i < cSamplesEncoded; i += GetSamplesPerPacket() )
		cubWritten += EncodeChunk( psWaiting + i, pubOut + cubWritten, cubOut - cubWritten );

	// The unfinished packet becomes the whole content of the buffer, so the samples of the next
	// call follow on from it without a gap.
	m_bufOverflowBytes.CopyBuffer( psWaiting + cSamplesEncoded, cSamplesLeftOver * sizeof( int16 ) );
	if ( !bFinal )
		return cubWritten;

	ResetState();
	if ( cubOut - cubWritten <= k_cubChunkLength )
		return cubWritten;
	memcpy( pubOut + cubWritten, &k_usEndOfSpurt, k_cubChunkLength );
	return cubWritten + k_cubChunkLength;
}

// Returns the chunk's size.
int VoiceEncoder_SILK::EncodeChunk( const int16 *psSamples, uint8 *pubOut, int cubOut )
{
	AssertOrReturn( cubOut >= k_cubChunkLength, 0 );
	// Filled in for each packet, since ResetState hands the same struct to
	// SKP_Silk_SDK_InitEncoder and values set once in Init might not survive that.
	m_encControl = { .m_nSampleRate = m_nSampleRate,
		.m_nMaxInternalSampleRate = 16000,
		.m_cSamplesPerPacket = GetSamplesPerPacket(),
		.m_nBitRate = 25000,
		.m_nComplexity = 2,
		.m_bDTX = true };

	// On entry this is the room for the packet, on return its size. The limit keeps the conversion
	// to int16 in range: room for 40000 bytes is passed as 32767.
	int16 cubPacket = int16( std::min( cubOut - k_cubChunkLength, INT16_MAX ) );
	const int ret = SKP_Silk_SDK_Encode(
		m_vecEncoderState.Base(), &m_encControl, psSamples, GetSamplesPerPacket(), pubOut + k_cubChunkLength, &cubPacket );
	Assert( ret == 0 );
	// The length goes in last because it is known only after encoding. If the encoder produces no
	// bytes for silence, the chunk is just the length 0.
	memcpy( pubOut, &cubPacket, k_cubChunkLength );
	return k_cubChunkLength + cubPacket;
}

int VoiceEncoder_SILK::Decompress( const uint8 *pubIn, int cubIn, int16 *psOut, int cubOut )
{
	if ( cubIn <= 0 )
		return 0;

	m_decControl.m_nSampleRate = m_nSampleRate;
	CUtlBuffer buf( pubIn, cubIn, CUtlBuffer::READ_ONLY );
	int cSamplesWritten = 0;
	while ( buf.GetBytesRemaining() > 0 )
	{
		const int cubPacket = buf.GetUnsignedShort();
		if ( cubPacket == k_usEndOfSpurt )
		{
			ResetState();
			break;
		}

		// In samples, not bytes. With cubOut 1000 and 320 samples written, 500 - 320 = 180 are
		// left, too few for another packet at a rate of 16000.
		const int cSamplesRoom = cubOut / int( sizeof( int16 ) ) - cSamplesWritten;
		// IsValid covers a length field that is itself cut short, the comparison a packet that is.
		AssertOrReturn( buf.IsValid() && cubPacket <= buf.GetBytesRemaining(), cSamplesWritten );
		AssertOrReturn( cSamplesRoom >= GetSamplesPerPacket(), cSamplesWritten );

		int16 *psFrame = psOut + cSamplesWritten;
		// Silence is laid down first, so a chunk of length 0 needs no decoding and simply counts
		// as one packet of samples.
		std::fill_n( psFrame, GetSamplesPerPacket(), 0 );
		int16 cSamples = int16( std::min( cSamplesRoom, INT16_MAX ) );
		const bool bDecoded = cubPacket > 0 &&
			SKP_Silk_SDK_Decode(
				m_vecDecoderState.Base(), &m_decControl, false, pubIn + buf.TellGet(), cubPacket, psFrame, &cSamples ) == 0;
		Assert( m_decControl.moreInternalDecoderFrames == 0 );
		cSamplesWritten += bDecoded ? cSamples : GetSamplesPerPacket();
		// The decoder read from pubIn directly, so the buffer has to be moved past the packet by
		// hand.
		buf.SeekGet( CUtlBuffer::SEEK_CURRENT, cubPacket );
	}
	return cSamplesWritten;
}

DEFINE_VALIDATE( VoiceEncoder_SILK, m_vecEncoderState, m_vecDecoderState, m_bufOverflowBytes )
}  // namespace

IVoiceCodec *CreateVoiceCodecSILK()
{
	return new VoiceEncoder_SILK;
}

CReleasePtr< IVoiceCodec > CreateInitializedVoiceCodec( int nSampleRate )
{
	constexpr int k_nQuality = 5;
	CReleasePtr< IVoiceCodec > pCodec( CreateVoiceCodecSILK() );
	// On failure, reset calls Release through the deleter, and the caller gets an empty pointer.
	if ( !pCodec->Init( k_nQuality, nSampleRate ) )
		pCodec.reset();
	return pCodec;
}

/*
 * Encodes and decodes mono speech with libopus, one packet of 20 ms at a time, behind the
 * interface that the voice codec calls. The caller asks for a state's size, allocates it,
 * initializes it and then passes it to every call. The encoder is really started by the first
 * Encode, and again whenever its settings differ from those in use. Encode puts the mark before
 * the data of libopus, and Decode checks and skips it before decoding at the fixed rate and
 * converting to the rate asked for.
 */
#include "clientdll/voice/silklayer.h"

#include "clientdll/voice/voiceformat.h"

#include <algorithm>
#include <new>
#include <opus.h>
#include <string.h>
#include <utility>

namespace
{
constexpr uint8 k_rgubPacketMark[] = { 'T', 'v' };
constexpr int k_cubPacketMark = sizeof( k_rgubPacketMark );
// Samples per packet are the rate divided by this: 8000 / 50 = 160.
constexpr int k_cPacketsPerSecond = 50;

// During a pause, libopus writes packets of at most this size. They need not be sent.
constexpr int k_cubMaxPausePacket = 2;

// libopus decodes at five rates only, so it always runs at ours and other rates are resampled.
constexpr int k_cSamplesDecoded = k_nVoiceSampleRate / k_cPacketsPerSecond;

// The state of libopus follows this record. It is set up by the first Encode, which brings the settings.
struct alignas( 8 ) EncoderState_t
{
	// The alignment makes the record's size a multiple of 8, so the libopus state behind it is
	// aligned as long as the caller's block is.
	OpusEncoder *Opus() { return reinterpret_cast< OpusEncoder * >( this + 1 ); }

	// Default values mean that no encoder is running. They never equal usable settings, because
	// Encode refuses packets of 0 samples before it compares.
	SpeechEncoderControl_t m_controlInUse;
};

int StartEncoder( EncoderState_t &state, const SpeechEncoderControl_t &control )
{
	// Cleared first and set only at the end, so that a failure halfway makes the next Encode start
	// over.
	state.m_controlInUse = {};
	if ( int nResult = opus_encoder_init( state.Opus(), control.m_nSampleRate, 1, OPUS_APPLICATION_VOIP ) )
		return nResult;

	// A limit of 12000 gives narrowband, and 16000 or more gives wideband.
	const std::pair< int, opus_int32 > rgSettings[] = {
		{ OPUS_SET_MAX_BANDWIDTH_REQUEST,
			control.m_nMaxInternalSampleRate < 16000 ? OPUS_BANDWIDTH_NARROWBAND : OPUS_BANDWIDTH_WIDEBAND },
		{ OPUS_SET_BITRATE_REQUEST, control.m_nBitRate },
		{ OPUS_SET_PACKET_LOSS_PERC_REQUEST, control.m_nPacketLossPercent },
		{ OPUS_SET_COMPLEXITY_REQUEST, control.m_nComplexity },
		{ OPUS_SET_INBAND_FEC_REQUEST, control.m_bInBandFEC },
		{ OPUS_SET_DTX_REQUEST, control.m_bDTX },
	};
	// opus_encoder_ctl takes variable arguments, so the table holds the values as opus_int32, the
	// type libopus reads.
	for ( const auto &[nRequest, nValue] : rgSettings )
	{
		if ( int nResult = opus_encoder_ctl( state.Opus(), nRequest, nValue ) )
			return nResult;
	}
	state.m_controlInUse = control;
	return OPUS_OK;
}
}  // namespace

int SKP_Silk_SDK_Get_Encoder_Size( int32 *pcubState )
{
	*pcubState = sizeof( EncoderState_t ) + opus_encoder_get_size( 1 );
	return OPUS_OK;
}

// Constructs only the record and hands the default settings to the caller to fill in. The libopus
// part stays uninitialized until Encode.
int SKP_Silk_SDK_InitEncoder( void *pvState, SpeechEncoderControl_t *pControl )
{
	*pControl = ( new ( pvState ) EncoderState_t )->m_controlInUse;
	return OPUS_OK;
}

int SKP_Silk_SDK_Encode( void *pvState, const SpeechEncoderControl_t *pControl, const int16 *psSamples, int cSamples,
	uint8 *pubPacket, int16 *pcubPacket )
{
	// The size is set to 0 before anything can fail, so an error never leaves the room standing
	// there as a packet size. A room of 1024 leaves 1022 bytes for libopus.
	const int cubRoom = std::exchange( *pcubPacket, 0 ) - k_cubPacketMark;
	if ( cubRoom <= 0 || cSamples <= 0 || cSamples != pControl->m_cSamplesPerPacket )
		return OPUS_BAD_ARG;

	EncoderState_t &state = *static_cast< EncoderState_t * >( pvState );
	if ( state.m_controlInUse != *pControl )
	{
		if ( int nResult = StartEncoder( state, *pControl ) )
			return nResult;
	}

	const int cubEncoded = opus_encode( state.Opus(), psSamples, cSamples, pubPacket + k_cubPacketMark, cubRoom );
	// This also catches errors, which are negative: -1 is returned as -1, while a pause packet of
	// 1 byte gives success with a size of 0.
	if ( cubEncoded <= k_cubMaxPausePacket )
		return std::min( cubEncoded, OPUS_OK );

	memcpy( pubPacket, k_rgubPacketMark, k_cubPacketMark );
	*pcubPacket = int16( k_cubPacketMark + cubEncoded );
	return OPUS_OK;
}

int SKP_Silk_SDK_Get_Decoder_Size( int32 *pcubState )
{
	*pcubState = opus_decoder_get_size( 1 );
	return OPUS_OK;
}

int SKP_Silk_SDK_InitDecoder( void *pvState )
{
	return opus_decoder_init( static_cast< OpusDecoder * >( pvState ), k_nVoiceSampleRate, 1 );
}

int SKP_Silk_SDK_Decode( void *pvState, SpeechDecoderControl_t *pControl, bool bLost, const uint8 *pubPacket, int cubPacket,
	int16 *psSamples, int16 *pcSamples )
{
	pControl->moreInternalDecoderFrames = 0;
	const int cSamplesOut = pControl->m_nSampleRate / k_cPacketsPerSecond;
	// The room is replaced by 0 first, so all failures report no samples. A rate of 11025 needs
	// room for 220 samples, and a rate below 50 is refused.
	if ( std::exchange( *pcSamples, 0 ) < cSamplesOut || cSamplesOut <= 0 )
		return OPUS_BAD_ARG;
	// A packet of just the mark is refused as well, because libopus takes a length of 0 as a lost
	// packet.
	if ( !bLost && ( cubPacket <= k_cubPacketMark || memcmp( pubPacket, k_rgubPacketMark, k_cubPacketMark ) != 0 ) )
		return OPUS_INVALID_PACKET;

	// The last sample is there twice, so that the resampler has a right neighbour for every position.
	int16 rgsDecoded[k_cSamplesDecoded + 1];
	// No data makes libopus conceal the loss. A packet of another duration than 20 ms is refused,
	// since the count would not match.
	if ( opus_decode( static_cast< OpusDecoder * >( pvState ), bLost ? NULL : pubPacket + k_cubPacketMark,
			 bLost ? 0 : cubPacket - k_cubPacketMark, rgsDecoded, k_cSamplesDecoded, 0 ) != k_cSamplesDecoded )
		return OPUS_INVALID_PACKET;
	rgsDecoded[k_cSamplesDecoded] = rgsDecoded[k_cSamplesDecoded - 1];

	// Each packet starts at position 0 again. If 320 decoded samples become 960, the step is 1/3
	// and the last position 319.67, which needs the doubled sample at index 320.
	double flPos = 0;
	if ( cSamplesOut == k_cSamplesDecoded )
		std::copy_n( rgsDecoded, cSamplesOut, psSamples );
	else
		ResampleLinear( rgsDecoded, double( k_cSamplesDecoded ) / cSamplesOut, &flPos, { psSamples, size_t( cSamplesOut ) } );
	*pcSamples = int16( cSamplesOut );
	return OPUS_OK;
}

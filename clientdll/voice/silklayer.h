#pragma once

// The six calls through which voice uses a speech codec, implemented on libopus. Each returns 0 on success. A packet
// holds 20 ms of speech. The caller allocates the states, in the sizes that the two Size calls give.
//
// Only builds of this project can read these packets. Each begins with a mark of two bytes, and a packet without the
// mark is refused: libopus would accept a third of all foreign packets, and play them as noise.

#include "core0/platform.h"

struct SpeechEncoderControl_t
{
	bool operator==( const SpeechEncoderControl_t & ) const = default;

	int32 m_nSampleRate = 0;  // of the input: 8, 12, 16, 24 or 48 kHz
	int32 m_nMaxInternalSampleRate = 0;
	int32 m_cSamplesPerPacket = 0;
	int32 m_nBitRate = 0;
	int32 m_nPacketLossPercent = 0;
	int32 m_nComplexity = 0;
	bool m_bInBandFEC = false;  // a packet also carries a rough copy of the one before
	bool m_bDTX = false;        // a pause in speech gives packets of 0 bytes
};

struct SpeechDecoderControl_t
{
	int32 m_nSampleRate = 0;              // of the output
	int32 moreInternalDecoderFrames = 0;  // set by the decoder: how many frames of the packet it has not delivered
};

int SKP_Silk_SDK_Get_Encoder_Size( int32 *pcubState );
int SKP_Silk_SDK_InitEncoder( void *pvState, SpeechEncoderControl_t *pControl );

// *pcubPacket is the room before the call, and the packet's size after it.
int SKP_Silk_SDK_Encode( void *pvState, const SpeechEncoderControl_t *pControl, const int16 *psSamples, int cSamples,
	uint8 *pubPacket, int16 *pcubPacket );

int SKP_Silk_SDK_Get_Decoder_Size( int32 *pcubState );
int SKP_Silk_SDK_InitDecoder( void *pvState );

// *pcSamples is the room before the call, and the number of samples after it. With bLost the packet is not read, and
// the decoder guesses its sound.
int SKP_Silk_SDK_Decode( void *pvState, SpeechDecoderControl_t *pControl, bool bLost, const uint8 *pubPacket, int cubPacket,
	int16 *psSamples, int16 *pcSamples );

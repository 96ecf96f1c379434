#pragma once

// What voice looks like inside this library: mono, 16-bit signed samples, 16,000 a second. Between processes it travels
// as a voice payload, which is a sequence of records. A record is a type byte and a body; numbers are little-endian.

#include "public/types/voice.h"

#include <span>

inline constexpr int k_nVoiceSampleRate = 16000;

// The limits for a rate that a peer or a game names.
constexpr bool BIsValidSampleRate( uint32 nSampleRate )
{
	return nSampleRate >= 1000 && nSampleRate <= 50000;
}

// The types of record.
enum EVoiceChunk : uint8
{
	VOICECHUNK_SILENT = 0,       // u16 number of samples
	VOICECHUNK_OLD_CODEC = 1,    // u16 length, bytes. There is no decoder for it.
	VOICECHUNK_UNSUPPORTED = 2,  // its length is unknown, so nothing after it can be read
	VOICECHUNK_RAW = 3,          // u16 length, samples
	VOICECHUNK_ENCODED = 4,      // u16 length, the output of IVoiceCodec::Compress
	VOICECHUNK_IGNORED = 10,     // two bytes
	VOICECHUNK_SAMPLE_RATE = 11  // u16 rate of the records that follow
};

// Changes the sample rate by linear interpolation. Reading starts at the position *pflPos of the input and advances by
// flStep (input rate / output rate) for each sample written. It stops when the output is full, or when the position has
// reached the last input sample. Returns the number of samples written.
inline int ResampleLinear( std::span< const int16 > in, double flStep, double *pflPos, std::span< int16 > out )
{
	const double flEnd = double( in.size() ) - 1;
	double flPos = *pflPos;
	size_t cWritten = 0;
	for ( ; flPos < flEnd && cWritten < out.size(); flPos += flStep )
	{
		const int i = int( flPos );
		out[cWritten++] = int16( in[i] + ( in[i + 1] - in[i] ) * ( flPos - i ) );
	}
	*pflPos = flPos;
	return int( cWritten );
}

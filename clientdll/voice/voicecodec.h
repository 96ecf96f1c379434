#pragma once

// Compresses speech, and expands it again. The compressed stream is a sequence of chunks: a u16 length, then one packet
// of silklayer.h with 20 ms of speech. The length 0 stands for 20 ms of silence. The length 0xFFFF ends a talk spurt,
// and resets the codec on both sides.

#include "core0/platform.h"

#include <memory>

class CValidator;

class IVoiceCodec
{
public:
	virtual ~IVoiceCodec() = default;

	// Call it once, before anything else. The quality is not used.
	virtual bool Init( int nQuality, int nSampleRate ) = 0;
	virtual void Release() = 0;  // deletes the codec

	// Returns the number of bytes written. Samples are held back until there are 100 ms of them, and so is what does not
	// fill a packet. bFinal ends the talk spurt: whole packets are written at once, and the rest is dropped.
	virtual int Compress( const int16 *psSamples, int cSamples, uint8 *pubOut, int cubOut, bool bFinal ) = 0;

	// Returns the number of samples written. It stops at a chunk that is cut short or for which there is no room. A
	// packet that cannot be decoded becomes silence.
	virtual int Decompress( const uint8 *pubIn, int cubIn, int16 *psOut, int cubOut ) = 0;

	virtual bool ResetState() = 0;
	virtual void Validate( CValidator &validator, const char *pchName ) = 0;
};

IVoiceCodec *CreateVoiceCodecSILK();

// Owns an object that is deleted by its Release method.
struct ReleaseDeleter_t
{
	void operator()( auto *pObject ) const { pObject->Release(); }
};
template < class T >
using CReleasePtr = std::unique_ptr< T, ReleaseDeleter_t >;

// Creates a codec and calls its Init. Returns NULL if that fails.
CReleasePtr< IVoiceCodec > CreateInitializedVoiceCodec( int nSampleRate );

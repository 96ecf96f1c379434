#pragma once

// Turns the voice payloads of one speaker (voiceformat.h) into samples at the owner's rate, which collect in a ring.
// A payload may be hostile: it can do no more than fill the ring.

#include "clientdll/voice/voicecodec.h"
#include "clientdll/voice/voiceformat.h"
#include "core1/circularbuffer.h"
#include "public/tavokid.h"

class ConVar;
class CUtlBuffer;

// "voice_preprocess": the microphone's sound is cleaned and levelled before it is encoded.
extern ConVar g_voicePreprocess;

// Amplifies quiet speech, at most ten times. The level of each block of samples sets the gain that the next block
// gradually reaches.
class CAutoGain
{
public:
	void ProcessSamples( std::span< int16 > samples );

private:
	void StartNextBlock();

	// The block so far.
	int m_cSamples = 0;
	int m_nSumOfMagnitudes = 0;
	int m_nPeak = 0;

	float m_flTargetGain = 1;

	// Fixed-point numbers, in which 128 means 1.
	int m_nGain = 128;
	int m_nGainStep = 0;
};

class CVoiceDecoder
{
public:
	explicit CVoiceDecoder( double flNow );

	void SetTime( double flNow ) { m_flNow = flNow; }
	void SetOutputSampleRate( int nSampleRate ) { m_nOutputSampleRate = nSampleRate; }

	// Decodes records until one fails. With bMute they are read but add nothing. Silence is left out while the ring and
	// the cubOutputQueued bytes in the owner's output stream last 0.2 s or more; that is how a listener catches up.
	EVoiceResult DecodePayload( const void *pvData, int cubData, CTavokID tavokIDSender, bool bMute, int cubOutputQueued );

	// It holds 32,000 bytes. When it is full, the oldest samples are overwritten.
	CCircularBuffer &GetDecodedAudio() { return *m_pDecodedAudio; }
	int64 GetTotalBytesDecoded() const { return m_cubDecodedTotal; }
	bool BHasReceivedData() const { return m_bReceivedData; }

	// The level of the latest record, from 0 to 1. DecayPeak sets it to 0 when that record is over a second old.
	float GetPeak() const { return m_flPeak; }
	void DecayPeak();

	void Validate( CValidator &validator, const char *pchName );

private:
	// What stays the same for all records of one payload.
	struct Payload_t
	{
		CTavokID m_tavokIDSender;
		bool m_bMute;
		int m_cubOutputQueued;
	};

	EVoiceResult ReadRecord( CUtlBuffer &buf, const Payload_t &payload );
	void SetInputSampleRate( int nSampleRate );
	void AddSilence( int cSamples, const Payload_t &payload );
	EVoiceResult AddAudio( EVoiceChunk eType, const uint8 *pubData, int cubData, const Payload_t &payload );
	bool BWantsAudio( bool bEmpty, const Payload_t &payload );
	bool BEnsureCodec();
	void AddSamples( std::span< int16 > samples );
	void WriteToRing( const int16 *psSamples, int cSamples );

	CReleasePtr< IVoiceCodec > m_pDecoderSILK;  // created for the first encoded record at the current input rate
	CAutoGain m_AutoGain;
	std::unique_ptr< CCircularBuffer, decltype( &FreeCircularBuffer ) > m_pDecodedAudio;
	double m_flResamplePos = 0;
	double m_flNow;
	float m_flPeak = 0;
	double m_flPeakTime = 0;
	int64 m_cubDecodedTotal = 0;
	int m_nInputSampleRate = 11025;
	int m_nOutputSampleRate = 11025;
	bool m_bReceivedData = false;

	// Without "-log_voice", each kind of record is logged once.
	bool m_bVerbose;
	bool m_bLoggedSilence = false;
	bool m_bLoggedVoice = false;
};

/*
 * Turns voice payloads from the network into samples in a ring buffer at the output rate. A
 * payload is a row of records, each with a type byte and a 16-bit value, and DecodePayload handles
 * them in order until the data ends or one fails. Raw, encoded and silent records all end in
 * AddSamples, which applies the optional gain, notes the peak, resamples and writes to the ring.
 * The input rate, the codec and the resampling position last from one payload to the next, so
 * payloads must be passed in the order of the stream.
 */
#include "clientdll/voice/voice_decoder.h"

#include "clientdll/voice/voicelog.h"
#include "core1/convar.h"
#include "core1/utlbuffer.h"
#include "core1/validate.h"

#include <algorithm>
#include <math.h>

ConVar g_voicePreprocess( "voice_preprocess", "1", FCVAR_NONE, "enables voice cleanup on incoming microphone data" );
static ConVar s_voiceAutoGain( "voice_autogain", "0" );

static constexpr int k_cubDecodedAudio = 32000;
static constexpr int k_cubMaxRecordAudio = 16384;
// 16384 bytes are 8192 samples. This sizes the buffer in AddAudio, which is why raw records above
// that length are refused.
static constexpr int k_cSamplesMaxRecord = k_cubMaxRecordAudio / sizeof( int16 );
static constexpr double k_flMaxLatencyForSilence = 0.2;

static constexpr int k_cSamplesGainBlock = 128;
// Gains are kept as whole numbers in units of 1/128, so 128 leaves a sample unchanged.
static constexpr int k_nGainShift = 7;
static constexpr float k_flMaxGain = 10;
static constexpr float k_flPeakWeight = 0.5f;  // a block's level lies this far from its average towards its peak

// Measures each sample before changing it, and applies a gain that comes from earlier blocks. The
// counters are members, so a block can begin in one call and end in another.
void CAutoGain::ProcessSamples( std::span< int16 > samples )
{
	for ( int16 &sSample : samples )
	{
		m_nSumOfMagnitudes += abs( sSample );
		m_nPeak = std::max( m_nPeak, abs( sSample ) );

		const int nGain = m_nGain + m_nGainStep * m_cSamples;
		// The clamp keeps loud samples at the limit instead of letting them wrap around to the
		// opposite sign.
		sSample = int16( std::clamp( ( nGain * sSample ) >> k_nGainShift, INT16_MIN, INT16_MAX ) );
		if ( ++m_cSamples == k_cSamplesGainBlock )
			StartNextBlock();
	}
}

// Sets up the ramp for the next block, from the previous target to the new one. With an average of
// 2000 and a peak of 10000, the level is 6000 and the target gain 32767 / 6000 = 5.46. Coming from
// 1, the ramp starts at 128 with a step of 4.46 * 128 / 127, cut to 4. It ends at 636 instead of
// 699, but the block after that starts from the exact target.
void CAutoGain::StartNextBlock()
{
	const int nAverage = m_nSumOfMagnitudes / k_cSamplesGainBlock;
	const float flLevel = float( m_nPeak - nAverage ) * k_flPeakWeight + float( nAverage );
	const float flPreviousGain = m_flTargetGain;
	// A block of pure zeros has level 0, and gets the largest gain rather than a division by zero.
	m_flTargetGain = flLevel > 0 ? std::min( k_flMaxGain, INT16_MAX / flLevel ) : k_flMaxGain;

	m_nGain = int( flPreviousGain * ( 1 << k_nGainShift ) );
	m_nGainStep = int( ( m_flTargetGain - flPreviousGain ) * ( 1 << k_nGainShift ) / ( k_cSamplesGainBlock - 1 ) );
	m_cSamples = m_nSumOfMagnitudes = m_nPeak = 0;
}

CVoiceDecoder::CVoiceDecoder( double flNow )
	: m_pDecodedAudio( AllocateCircularBuffer( k_cubDecodedAudio ), FreeCircularBuffer ), m_flNow( flNow ),
	  m_bVerbose( BVoiceLogRequested() )
{}

// The peak keeps its value for a second after the last samples and then drops to 0 at once, so a
// meter does not stay up when a stream stops.
void CVoiceDecoder::DecayPeak()
{
	if ( m_flNow > m_flPeakTime + 1.0 )
		m_flPeak = 0;
}

EVoiceResult CVoiceDecoder::DecodePayload(
	const void *pvData, int cubData, CTavokID tavokIDSender, bool bMute, int cubOutputQueued )
{
	if ( cubData <= 0 )
		return k_EVoiceResultOK;

	CUtlBuffer buf( pvData, cubData, CUtlBuffer::READ_ONLY );
	EVoiceResult eResult = k_EVoiceResultOK;
	// Each pass reads at least the type byte, so the loop ends. Records before a bad one have
	// already taken effect; those behind it are lost.
	while ( eResult == k_EVoiceResultOK && buf.GetBytesRemaining() > 0 )
		eResult = ReadRecord( buf, { tavokIDSender, bMute, cubOutputQueued } );
	return eResult;
}

EVoiceResult CVoiceDecoder::ReadRecord( CUtlBuffer &buf, const Payload_t &payload )
{
	const EVoiceChunk eType = EVoiceChunk( buf.GetUnsignedChar() );
	// The value is a number of samples, a number of bytes or a rate, depending on the type.
	const int nValue = buf.GetUnsignedShort();
	switch ( eType )
	{
	case VOICECHUNK_SILENT:
		if ( !buf.IsValid() )
			break;
		AddSilence( nValue, payload );
		return k_EVoiceResultOK;

	// A record of the old codec takes the same path. If it is neither empty nor muted, AddAudio
	// reports that there is no decoder.
	case VOICECHUNK_OLD_CODEC:
	case VOICECHUNK_RAW:
	case VOICECHUNK_ENCODED:
	{
		// The address is taken before the seek, which both skips the data and checks that it is
		// there. Only raw data needs the size limit, because it is copied as it is, while the
		// codec is told the room.
		const uint8 *pubData = static_cast< const uint8 * >( buf.Base() ) + buf.TellGet();
		if ( !buf.IsValid() || !buf.SeekGet( CUtlBuffer::SEEK_CURRENT, nValue ) ||
			( eType == VOICECHUNK_RAW && nValue > k_cubMaxRecordAudio ) )
			break;
		const EVoiceResult eResult = AddAudio( eType, pubData, nValue, payload );
		if ( eResult == k_EVoiceResultOK && ( !std::exchange( m_bLoggedVoice, true ) || m_bVerbose ) )
			VoiceLog( payload.m_tavokIDSender, "Received voice data from remote end (%d samples)\n", nValue / 2 );
		return eResult;
	}

	case VOICECHUNK_UNSUPPORTED:
		return k_EVoiceResultUnsupportedCodec;

	// No data follows the value here, so there is nothing to skip.
	case VOICECHUNK_IGNORED:
		if ( !buf.IsValid() )
			break;
		return k_EVoiceResultOK;

	case VOICECHUNK_SAMPLE_RATE:
		if ( !BIsValidSampleRate( nValue ) )
			break;
		SetInputSampleRate( nValue );
		return k_EVoiceResultOK;

	// The length of an unknown record cannot be known, so the rest of the payload cannot be read
	// either.
	default:
		VoiceLog( payload.m_tavokIDSender, "bad nPayloadType %d", eType );
		return k_EVoiceResultDataCorrupted;
	}

	VoiceLog( payload.m_tavokIDSender, "bad voice payload" );
	return k_EVoiceResultDataCorrupted;
}

// A codec keeps the rate for which it was created. If its samples were taken for another rate, they would play at the
// wrong speed, and a hostile payload could have each of them stretched fifty times.
void CVoiceDecoder::SetInputSampleRate( int nSampleRate )
{
	// Repeating the current rate keeps the codec, and with it the history it needs for smooth
	// sound.
	if ( std::exchange( m_nInputSampleRate, nSampleRate ) != nSampleRate )
		m_pDecoderSILK.reset();
}

void CVoiceDecoder::AddSilence( int cSamples, const Payload_t &payload )
{
	const double flLatency =
		( double( m_pDecodedAudio->GetReadAvailable() ) + payload.m_cubOutputQueued ) / 2 / m_nInputSampleRate;
	// Silence can be dropped without being missed, so this is where a stream that has fallen
	// behind catches up.
	if ( flLatency >= k_flMaxLatencyForSilence )
	{
		VoiceLog( payload.m_tavokIDSender, "Throwing away %d silence samples since latency is already %.2f sec)\n", cSamples,
			flLatency );
	}
	else if ( BWantsAudio( cSamples == 0, payload ) )
	{
		// Add no more silence than the ring buffer can hold, because the rest would only cost time.
		const int64 cubWhenFilled = m_cubDecodedTotal + k_cubDecodedAudio;
		int16 rgsZeros[1000];
		// 2500 samples go in as pieces of 1000, 1000 and 500.
		for ( int cLeft = cSamples; cLeft > 0 && m_cubDecodedTotal < cubWhenFilled; cLeft -= std::size( rgsZeros ) )
		{
			const std::span piece( rgsZeros, std::min< size_t >( cLeft, std::size( rgsZeros ) ) );
			// AddSamples may change its samples in place, so the zeros are written anew for each
			// piece.
			std::ranges::fill( piece, 0 );
			AddSamples( piece );
		}
	}

	if ( !std::exchange( m_bLoggedSilence, true ) || m_bVerbose )
		VoiceLog( payload.m_tavokIDSender, "Received silence data from remote end (%d samples)\n", cSamples );
}

EVoiceResult CVoiceDecoder::AddAudio( EVoiceChunk eType, const uint8 *pubData, int cubData, const Payload_t &payload )
{
	// Muted audio counts as success, so that the records behind it, such as a change of rate, are
	// still read.
	if ( !BWantsAudio( cubData == 0, payload ) )
		return k_EVoiceResultOK;

	int16 rgsSamples[k_cSamplesMaxRecord];
	size_t cSamples = cubData / sizeof( int16 );
	if ( eType == VOICECHUNK_RAW )
	{
		// Copied rather than cast, because the data may start at an odd address. An odd last byte
		// is not counted: 641 bytes give 320 samples.
		memcpy( rgsSamples, pubData, cubData );
	}
	else if ( eType == VOICECHUNK_ENCODED && BEnsureCodec() )
	{
		cSamples = m_pDecoderSILK->Decompress( pubData, cubData, rgsSamples, sizeof( rgsSamples ) );
	}
	else
	{
		VoiceLog( payload.m_tavokIDSender, "No decoder available, abandoning voice\n" );
		return k_EVoiceResultNotInitialized;
	}

	AddSamples( { rgsSamples, cSamples } );
	return k_EVoiceResultOK;
}

// Notes that a record with audio has come, and returns whether it must be decoded.
bool CVoiceDecoder::BWantsAudio( bool bEmpty, const Payload_t &payload )
{
	// Set for empty and muted records too, as it tells that the sender is active and not that
	// anything was played.
	m_bReceivedData = true;
	if ( !bEmpty && payload.m_bMute )
		VoiceLog( payload.m_tavokIDSender, "Ignoring incoming data due to bMute\n" );
	return !bEmpty && !payload.m_bMute;
}

bool CVoiceDecoder::BEnsureCodec()
{
	// Created by the first encoded record, and again after a change of rate has dropped it.
	if ( !m_pDecoderSILK )
		m_pDecoderSILK = CreateInitializedVoiceCodec( m_nInputSampleRate );
	AssertMsg( m_pDecoderSILK, "Unable to init decoder\n" );
	return m_pDecoderSILK != NULL;
}

void CVoiceDecoder::AddSamples( std::span< int16 > samples )
{
	// The gain changes the samples in place before the peak is taken, so the peak shows what will
	// be heard.
	if ( !g_voicePreprocess.GetBool() && s_voiceAutoGain.GetBool() )
		m_AutoGain.ProcessSamples( samples );

	int nPeak = 0;
	for ( int16 sSample : samples )
		nPeak = std::max( nPeak, abs( sSample ) );
	// The magnitude of -32768 is computed as an int, so the result is at most 1.0. Each call
	// replaces the peak, even by a lower one.
	m_flPeak = float( nPeak ) / 32768;
	m_flPeakTime = m_flNow;

	if ( m_nInputSampleRate == m_nOutputSampleRate )
		return WriteToRing( samples.data(), int( samples.size() ) );

	const double flStep = double( m_nInputSampleRate ) / m_nOutputSampleRate;
	int16 rgsResampled[1024];
	// m_flResamplePos moves on with each full buffer, until the input is used up and 0 samples
	// come back.
	while ( int cSamples = ResampleLinear( samples, flStep, &m_flResamplePos, rgsResampled ) )
		WriteToRing( rgsResampled, cSamples );
	// Only the fraction is kept, say 0.25 of 320.25, so the next samples continue at the same
	// phase.
	m_flResamplePos -= floor( m_flResamplePos );
}

void CVoiceDecoder::WriteToRing( const int16 *psSamples, int cSamples )
{
	// Counts what the ring reports as written, not what was offered. AddSilence uses this total to
	// know when to stop.
	m_cubDecodedTotal += m_pDecodedAudio->Write( psSamples, cSamples * sizeof( int16 ) );
}

void CVoiceDecoder::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "CVoiceDecoder", this, pchName );
	ValidateOwned( m_pDecoderSILK );
	validator.ClaimMemory( m_pDecodedAudio.get() );
}

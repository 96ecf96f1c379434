#pragma once

// What voice needs and this machine lacks: a microphone, a sound library, and sounds to put through them.

#include "clientdll/voice/capturedevice.h"
#include "core0/plattime.h"
#include "tests/support/files.h"

#include <algorithm>
#include <atomic>
#include <filesystem>
#include <math.h>
#include <string.h>
#include <utility>
#include <vector>

using Samples_t = std::vector< int16 >;

// A tone that swells four times a second. A steady one would be removed as background noise.
inline Samples_t Tone( size_t cSamples, double flHertz = 440, size_t iFirst = 0 )
{
	Samples_t samples( cSamples );
	for ( size_t i = 0; i < cSamples; i++ )
	{
		const double flAngle = 2 * M_PI * double( iFirst + i ) / 16000;
		samples[i] = int16( ( 9000 - 7000 * cos( 4 * flAngle ) ) * sin( flHertz * flAngle ) );
	}
	return samples;
}

// The share of the sound's energy that lies near a frequency, from 0 to 1. A sound that is nearly silent gives 0.
inline double ShareOfTone( const Samples_t &samples, double flHertz = 440, int nSampleRate = 16000 )
{
	const size_t cBlock = nSampleRate / 50;
	double flTone = 0, flAll = 0;
	for ( size_t iBlock = 0; iBlock + cBlock <= samples.size(); iBlock += cBlock )
	{
		double flCos = 0, flSin = 0;
		for ( size_t i = 0; i < cBlock; i++ )
		{
			const double flSample = samples[iBlock + i], flAngle = 2 * M_PI * flHertz * double( i ) / nSampleRate;
			flCos += flSample * cos( flAngle );
			flSin += flSample * sin( flAngle );
			flAll += flSample * flSample;
		}
		flTone += 2 * ( flCos * flCos + flSin * flSin ) / double( cBlock );
	}
	return flAll > 1e7 ? flTone / flAll : 0;
}

inline std::string BytesOf( const Samples_t &samples )
{
	return std::string( reinterpret_cast< const char * >( samples.data() ), 2 * samples.size() );
}

inline Samples_t SamplesOf( std::string_view bytes )
{
	Samples_t samples( bytes.size() / 2 );
	std::copy_n( bytes.data(), 2 * samples.size(), reinterpret_cast< char * >( samples.data() ) );
	return samples;
}

inline std::string U16( size_t n )
{
	return { char( n ), char( n >> 8 ) };
}

// Records of a voice payload.
inline std::string RateRecord( int nSampleRate = 16000 )
{
	return '\13' + U16( nSampleRate );
}

inline std::string DataRecord( char nType, const std::string &strData )
{
	return nType + U16( strData.size() ) + strData;
}

inline std::string RawPayload( const Samples_t &samples )
{
	return RateRecord() + DataRecord( 3, BytesOf( samples ) );
}

// The capture device of this process. It delivers what a test has put into s_samples, or else, if it is live, a tone or
// silence at the pace of the clock.
class CTestMicrophone final : public IVoiceRecord
{
public:
	static void Install( bool bLive )
	{
		s_bLive = bLive;
		CreateVoiceRecord = []() -> IVoiceRecord * { return new CTestMicrophone; };
	}

	static inline Samples_t s_samples;               // main loop only
	static inline std::atomic< int > s_nHertz = 0;   // of the live tone; 0 is silence
	static inline std::atomic< int > s_cStarts = 0;  // calls of Start
	static inline std::atomic< bool > s_bOn = false;

	void Release() override { delete this; }
	void Stop() override { s_bOn = false; }
	void Update() override {}

	void Start() override
	{
		s_bOn = true;
		s_cStarts++;
		m_flLastRead = Plat_FloatTime();
	}

	int GetMicData( int16 *psSamples, int cSamplesMax, uint32 *pnCursor ) override
	{
		if ( s_bLive && s_samples.empty() )
		{
			const double flSeconds = Plat_FloatTime() - m_flLastRead;
			m_flLastRead += flSeconds;
			s_samples = Tone( size_t( std::min< double >( flSeconds * 16000, cSamplesMax ) ), s_nHertz, *pnCursor );
		}

		const int cSamples = std::min< int >( cSamplesMax, s_samples.size() );
		std::copy_n( s_samples.begin(), cSamples, psSamples );
		s_samples.erase( s_samples.begin(), s_samples.begin() + cSamples );
		*pnCursor += cSamples;
		return cSamples;
	}

private:
	static inline bool s_bLive = false;
	double m_flLastRead = 0;
};

// Puts tests/programs/standins/libaudio.cpp into the working directory, where the library looks for it.
inline void InstallAudioLibrary()
{
	std::filesystem::create_symlink( BuiltPath( "standins/libaudio.so" ), "libaudio.so" );
}

// What the process's Nth output stream has played so far.
inline Samples_t Heard( int nStream = 1 )
{
	const std::string strFile = "audio_stream_" + std::to_string( nStream ) + ".wav";
	const std::string strWave = std::filesystem::exists( strFile ) ? ReadWholeFile( strFile ) : "";
	return SamplesOf( std::string_view( strWave ).substr( std::min< size_t >( 44, strWave.size() ) ) );
}

// The lines that the audio library has noted since the last call.
inline std::string TakeAudioEvents()
{
	const std::string strEvents = std::filesystem::exists( "audio_events.txt" ) ? ReadWholeFile( "audio_events.txt" ) : "";
	std::filesystem::remove( "audio_events.txt" );
	return strEvents;
}

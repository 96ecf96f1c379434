// The voice engine's microphone: who wants it, and how a frame of samples becomes a voice payload.

#include "clientdll/p2p/p2psocket.h"
#include "clientdll/voice/p2pvoice.h"
#include "clientdll/voice/p2pvoicesystem.h"
#include "core0/plattime.h"
#include "core1/convar.h"
#include "core1/zprofscope.h"

#include <algorithm>
#include <math.h>
#include <speex/speex_preprocess.h>

static ConVar s_micInputFile(
	"mic_inputfile", "", FCVAR_NONE, "causes voice data to be read from the specified file instead of from the microphone" );
static ConVar s_micOutputFile(
	"mic_outputfile", "", FCVAR_NONE, "causes microphone data to be written out to the specified file" );

// A frame holds voice if its average level reaches "voice_minavg" (in percent of full scale), or if its peak reaches
// "voice_minabs" (as a fraction of full scale).
static ConVar s_voiceMinAverage( "voice_minavg", "1.0" );
static ConVar s_voiceMinPeak( "voice_minabs", "0.15" );

static constexpr int k_nFullScale = 32768;
static constexpr int k_cSamplesMaxFrame = 4000;
static constexpr int k_cSamplesPreRoll = 1600;  // a spurt begins 100 ms before its first voice, so that no syllable is cut
static constexpr double k_flSecondsTrailing = 0.4;
static constexpr double k_flSecondsUntilStop = 0.5;

static void KeepNewest( CUtlVector< int16 > &vecSamples, int cSamples )
{
	if ( vecSamples.Count() > cSamples )
		vecSamples.RemoveCount( 0, vecSamples.Count() - cSamples );
}

void CP2PVoiceSingleton::StartMicrophone( const void *pvRequester )
{
	if ( m_bAutoReflectVoice )
		return;
	InitVoiceComponents();
	if ( !BMicrophoneAvailable() || m_vecMicrophoneActive.HasElement( pvRequester ) )
		return;

	const bool bCapturing = IsMicrophoneActive();
	m_vecMicrophoneActive.AddToTail( pvRequester );
	m_flMicrophoneStopTime.reset();
	if ( bCapturing )
		return;

	m_nCaptureCursor = 0;
	StartCapture();
}

void CP2PVoiceSingleton::StartCapture()
{
	if ( !BMicrophoneAvailable() )
		return;

	m_pEncodeCodecHighestQuality->ResetState();
	m_vecSamplesHeldByEncoder.RemoveAll();
	m_pVoiceRecord->Start();
}

void CP2PVoiceSingleton::StopMicrophone( const void *pvRequester )
{
	if ( m_vecMicrophoneActive.FindAndRemove( pvRequester ) && m_vecMicrophoneActive.IsEmpty() && BMicrophoneAvailable() )
		m_flMicrophoneStopTime = Plat_FloatTime();
}

bool CP2PVoiceSingleton::IsMicrophoneActive()
{
	return m_bAutoReflectVoice || !m_vecMicrophoneActive.IsEmpty() || m_flMicrophoneStopTime;
}

void CP2PVoiceSingleton::MicrophoneThink()
{
	if ( m_pVoiceRecord )
		CaptureFrame();
	if ( m_bP2PInitialized )
		g_pJingleWrapper->Think();
}

void CP2PVoiceSingleton::CaptureFrame()
{
	ZPROF_SCOPE( "CP2PVoiceSingleton::MicrophoneThink()", P2P );
	m_flCurrentTime = Plat_FloatTime();
	if ( m_flMicrophoneStopTime && m_flCurrentTime > *m_flMicrophoneStopTime + k_flSecondsUntilStop )
	{
		m_flMicrophoneStopTime.reset();
		m_pVoiceRecord->Stop();
	}
	m_pVoiceRecord->Update();

	m_micBuffer.Clear();
	m_micBufferRaw.Clear();
	m_bVoiceThisFrame = false;
	if ( m_flCurrentTime > m_flLastReadTime + 1.0 )
		m_flPeakLevel = 0;
	if ( IsMicrophoneActive() )
		CompressMicrophoneData();
}

void CP2PVoiceSingleton::CompressMicrophoneData()
{
	ZPROF_SCOPE( "GetMicrophoneData", P2P );
	m_flPeakLevel = 0;
	m_flLastReadTime = m_flCurrentTime;
	AssertOrReturn( m_eVoiceQuality != VOICECHUNK_SILENT );

	int16 rgsSamples[k_cSamplesMaxFrame];
	const int cLeftOver = m_vecSamplesMicDataLeftOver.Count();
	std::ranges::copy( m_vecSamplesMicDataLeftOver, rgsSamples );
	const int cCaptured = cLeftOver + GetMicrophoneData( std::span( rgsSamples ).subspan( cLeftOver ) );

	int cSamples, nPeak;
	const bool bVoice = PreprocessAndDetectVoice( { rgsSamples, size_t( cCaptured ) }, &cSamples, &nPeak ) && cSamples > 0;
	m_vecSamplesMicDataLeftOver.SetFromArray( rgsSamples + cSamples, cCaptured - cSamples );

	CUtlVector< int16 > &vecPreRoll = m_vecSamplesMicDataPrevFrame;
	if ( !bVoice && ( m_eTalkState == k_ETalkStateIdle || m_eTalkState == k_ETalkStateEnded ) )
	{
		vecPreRoll.AddCountToTail( cSamples, rgsSamples );
		KeepNewest( vecPreRoll, k_cSamplesPreRoll );
		if ( std::exchange( m_eTalkState, k_ETalkStateIdle ) == k_ETalkStateEnded && cSamples > 0 )
			WriteSilenceRecord( cSamples );
		return;
	}

	if ( m_eTalkState == k_ETalkStateIdle )
	{
		if ( vecPreRoll.IsEmpty() )
			vecPreRoll.SetCount( k_cSamplesPreRoll );
		vecPreRoll.AddCountToTail( cSamples, rgsSamples );
		KeepNewest( vecPreRoll, k_cSamplesMaxFrame - cLeftOver );
		cSamples = vecPreRoll.Count();
		std::ranges::copy( vecPreRoll, rgsSamples );
		vecPreRoll.RemoveAll();
	}

	if ( bVoice )
		m_flLastVoiceTime = m_flCurrentTime;
	const bool bFinal = m_flCurrentTime > m_flLastVoiceTime + k_flSecondsTrailing;
	m_eTalkState = bVoice ? k_ETalkStateTalking : bFinal ? k_ETalkStateEnded : k_ETalkStateTrailing;
	WriteVoiceRecord( { rgsSamples, size_t( cSamples ) }, bFinal );
	m_flPeakLevel = float( nPeak ) / k_nFullScale;
}

int CP2PVoiceSingleton::GetMicrophoneData( std::span< int16 > samples )
{
	if ( s_micInputFile.GetString()[0] )
		return m_InputFile.Read( s_micInputFile.GetString(), m_flCurrentTime, samples );

	const int cSamples = m_pVoiceRecord->GetMicData( samples.data(), int( samples.size() ), &m_nCaptureCursor );
	m_OutputFile.Append( s_micOutputFile.GetString(), samples.data(), cSamples * sizeof( int16 ) );
	return cSamples;
}

// Cleans the samples in place, except for a rest that is too short for the preprocessor. All of them count for the level.
bool CP2PVoiceSingleton::PreprocessAndDetectVoice( std::span< int16 > samples, int *pcProcessed, int *pnPeak )
{
	const int cSamples = int( samples.size() );
	*pcProcessed = cSamples;
	AssertOnce( m_pSpeexPreprocessState != NULL );
	if ( m_pSpeexPreprocessState && g_voicePreprocess.GetBool() )
	{
		*pcProcessed -= cSamples % k_cSamplesPreprocessed;
		for ( int i = 0; i < *pcProcessed; i += k_cSamplesPreprocessed )
			speex_preprocess_run( m_pSpeexPreprocessState.get(), &samples[i] );
	}

	int nSum = 0, nPeak = 0;
	for ( int16 sSample : samples )
	{
		nSum += abs( sSample );
		nPeak = std::max( nPeak, abs( sSample ) );
	}
	*pnPeak = nPeak;

	const double flAveragePercent = cSamples >= 2 ? 100.0 * nSum / cSamples / k_nFullScale : 0;
	return flAveragePercent >= s_voiceMinAverage.GetFloat() ||
		float( nPeak ) >= truncf( s_voiceMinPeak.GetFloat() * k_nFullScale );
}

void CP2PVoiceSingleton::WriteVoiceRecord( std::span< const int16 > samples, bool bFinal )
{
	uint8 rgubEncoded[k_cSamplesMaxFrame * sizeof( int16 ) + 1];
	const void *pvData = samples.data();
	int cubData = int( samples.size_bytes() );
	if ( m_eVoiceQuality == VOICECHUNK_ENCODED )
	{
		pvData = rgubEncoded;
		cubData = m_pEncodeCodecHighestQuality->Compress(
			samples.data(), int( samples.size() ), rgubEncoded, sizeof( rgubEncoded ), bFinal );
	}

	// The encoder returns something only every 100 ms. The raw samples wait with it, so that both buffers hold the same sound.
	m_vecSamplesHeldByEncoder.AddCountToTail( int( samples.size() ), samples.data() );
	if ( cubData == 0 )
		return;

	m_bVoiceThisFrame = true;
	m_micBuffer.PutUnsignedChar( VOICECHUNK_SAMPLE_RATE );
	m_micBuffer.PutUnsignedShort( k_nVoiceSampleRate );
	m_micBuffer.PutUnsignedChar( m_eVoiceQuality );
	m_micBuffer.PutUnsignedShort( uint16( cubData ) );
	m_micBuffer.Put( pvData, cubData );
	m_micBufferRaw.Put( m_vecSamplesHeldByEncoder.Base(), m_vecSamplesHeldByEncoder.Count() * sizeof( int16 ) );
	m_vecSamplesHeldByEncoder.RemoveAll();
}

// The raw buffer gets one byte for each sample, so the pause is half as long there.
void CP2PVoiceSingleton::WriteSilenceRecord( int cSamples )
{
	static constexpr uint8 k_rgubZeros[k_cSamplesMaxFrame] = {};
	m_micBuffer.PutUnsignedChar( VOICECHUNK_SILENT );
	m_micBuffer.PutUnsignedShort( uint16( cSamples ) );
	m_micBufferRaw.Put( k_rgubZeros, cSamples );
}

void CP2PVoiceSingleton::SetMicrophoneVolume( float flVolume )
{
	Assert( flVolume >= 0.0f && flVolume <= 1.0f );
	if ( std::exchange( m_flMicrophoneVolume, flVolume ) == flVolume )
		return;

	if ( m_pMixerControls )
		m_pMixerControls->SetValue_Float( k_EMixerControlMicVolume, flVolume );
	OnGainLevelChanged();
	for ( CP2PVoiceSystem *pSystem : m_vecSystems )
		pSystem->SendStateMessagesNow();
}

float CP2PVoiceSingleton::GetMicrophoneVolume() const
{
	float flVolume = 1;
	return m_pMixerControls && m_pMixerControls->GetValue_Float( k_EMixerControlMicVolume, &flVolume ) ? flVolume
																									   : m_flMicrophoneVolume;
}

bool CP2PVoiceSingleton::SetMicBoost( bool bBoost )
{
	return m_pMixerControls && m_pMixerControls->SetValue_Float( k_EMixerControlMicBoost, bBoost ? 1.0f : 0.0f );
}

bool CP2PVoiceSingleton::GetMicBoost()
{
	float flBoost = 0;
	return m_pMixerControls && m_pMixerControls->GetValue_Float( k_EMixerControlMicBoost, &flBoost ) && flBoost > 0;
}

bool CP2PVoiceSingleton::HasHardwareMicBoost()
{
	float flBoost;
	return m_pMixerControls && m_pMixerControls->GetValue_Float( k_EMixerControlMicBoost, &flBoost );
}

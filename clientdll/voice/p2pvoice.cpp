// The voice engine's life, its devices, and decoding for games.

#include "clientdll/voice/p2pvoice.h"

#include "clientdll/engine/tavokengine.h"
#include "clientdll/p2p/p2psocket.h"
#include "clientdll/voice/p2pvoicesystem.h"
#include "clientdll/voice/voicelog.h"
#include "core1/convar.h"
#include "core1/interface.h"
#include "core1/validate.h"

#include <math.h>
#include <speex/speex_preprocess.h>

// Statics of one file are constructed from top to bottom and destroyed in reverse. So the engine
// exists before the registration and the console variables below, whose callbacks reach into it,
// and it outlives them.
static CP2PVoiceSingleton s_voiceEngine;

CP2PVoiceSingleton &GVoiceEngine()
{
	return s_voiceEngine;
}

static void *GetVoiceEngineInterface()
{
	return static_cast< IP2PVoiceSingleton * >( &s_voiceEngine );
}
static CInterfaceRegistration s_registerVoiceEngine( GetVoiceEngineInterface, IP2PVoiceSingleton::k_pchInterfaceVersion );

// A host sets a variable on a thread of its own, while the main loop may be using the devices.
static void ApplySetting( const std::function< void() > &fnApply )
{
	if ( g_pTavokEngine )
		g_pTavokEngine->RunOnMainLoop( fnApply );
	else
		fnApply();
}

static void OnOutputDeviceChanged( ConVar *, const char * )
{
	ApplySetting( [] {
		if ( s_voiceEngine.BAudioReady() )
			s_voiceEngine.ReinitAudio();
	} );
}

static void OnMicAutoGainChanged( ConVar *, const char * )
{
	ApplySetting( [] { s_voiceEngine.OnGainLevelChanged(); } );
}

static ConVar s_voiceOutputDevice( "voice_outputdevice", "0", FCVAR_NONE, "0=>Miles 1=>XAudio2", OnOutputDeviceChanged );
static ConVar s_micAutoGain(
	"mic_autogain", "16000", FCVAR_NONE, "automatic gain control level for microphone input", OnMicAutoGainChanged );
static ConVar s_voiceQuality( "voice_quality", "4" );

bool CP2PVoiceSingleton::Init()
{
	m_pMixerControls.reset( CreateMixerControls() );
	Assert( m_pMixerControls );
	OpenVoiceLog();
	return true;
}

void CP2PVoiceSingleton::Shutdown()
{
	if ( std::exchange( m_bP2PInitialized, false ) )
		g_pJingleWrapper->Shutdown();
	ShutdownAudio( false );
	CloseVoiceLog();

	// A later Init must find the microphone off and idle.
	m_vecMicrophoneActive.Purge();
	m_flMicrophoneStopTime.reset();
	m_eTalkState = k_ETalkStateIdle;
	m_InputFile = {};
}

void CP2PVoiceSingleton::InitP2P()
{
	// The flag records the attempt, not its success: a transport that failed to start is not tried
	// again until Shutdown has cleared the flag.
	if ( std::exchange( m_bP2PInitialized, true ) )
		return;

	VoiceLog( {}, "Initializing P2P system...\n" );
	if ( g_pJingleWrapper->Init( NULL ) )
		VoiceLog( {}, ".. P2P system successfully initialized\n" );
	else
		VoiceLog( {}, ".. P2P system failed to initialize\n" );
}

bool CP2PVoiceSingleton::BAudioReady() const
{
	return m_pVoiceOutputDevice && m_pVoiceOutputDevice->IsActive() && BHasVoiceComponents();
}

// Each part is created only if it is missing, so a call after a failure retries just what is
// lacking. A missing preprocessor ends it early, though the devices stay open. A missing capture
// device does not: the calls still get their output streams, and only the final BAudioReady
// returns false.
bool CP2PVoiceSingleton::InitAudio()
{
	if ( BAudioReady() )
		return true;

	const bool bComponents = InitVoiceComponents();
	if ( !m_pSoundDevice && ( m_pSoundDevice = OpenAudioDevice( false, k_nVoiceSampleRate, 1 ) ) )
	{
		m_rgpNotificationSounds[k_ENotificationSoundRinging].reset(
			m_pSoundDevice->CreateSound( "resource/voice_ringing.wav", true ) );
		m_rgpNotificationSounds[k_ENotificationSoundDialing].reset(
			m_pSoundDevice->CreateSound( "resource/voice_dialing.wav", true ) );
	}
	if ( !m_pVoiceOutputDevice )
		m_pVoiceOutputDevice = OpenAudioDevice( true, k_nVoiceSampleRate, 1 );
	if ( !bComponents )
		return false;

	for ( CP2PVoiceSystem *pSystem : m_vecSystems )
		pSystem->CreateAudioOutputStreams();
	if ( !m_vecMicrophoneActive.IsEmpty() )
		StartCapture();
	VoiceLog( {}, "... %sall components successfully initialized.\n", BAudioReady() ? "" : "failed to initialize " );
	return BAudioReady();
}

// Creates what capturing needs. Returns whether there is a preprocessor; a missing capture device is no failure.
bool CP2PVoiceSingleton::InitVoiceComponents()
{
	if ( BHasVoiceComponents() )
		return true;

	InitEncoder();
	if ( !m_pMixerControls )
		m_pMixerControls.reset( CreateMixerControls() );
	if ( !m_pVoiceRecord )
	{
		m_pVoiceRecord.reset( CreateVoiceRecord() );
		// The microphone can be requested before there is a recorder. The request waits in
		// m_vecMicrophoneActive and is honoured here.
		if ( !m_vecMicrophoneActive.IsEmpty() )
			StartCapture();
	}
	return ConfigurePreprocess();
}

bool CP2PVoiceSingleton::InitEncoder()
{
	if ( !m_pEncodeCodecHighestQuality )
	{
		// Read only when an encoder is created, so a changed voice_quality has no effect while the
		// present one lives, and ReinitAudio keeps it. Values other than VOICECHUNK_RAW mean
		// encoded.
		m_eVoiceQuality = s_voiceQuality.GetInt() == VOICECHUNK_RAW ? VOICECHUNK_RAW : VOICECHUNK_ENCODED;
		m_pEncodeCodecHighestQuality = CreateInitializedVoiceCodec( k_nVoiceSampleRate );
	}
	return m_pEncodeCodecHighestQuality != NULL;
}

bool CP2PVoiceSingleton::ConfigurePreprocess()
{
	// Speex reads the value through an untyped pointer, so its type must match the request: an int
	// for the switches and limits, a float for the gain level. The auto parameter preserves
	// whichever the caller passes.
	const auto Set = [this](
						 int nRequest, auto value ) { speex_preprocess_ctl( m_pSpeexPreprocessState.get(), nRequest, &value ); };
	if ( !m_pSpeexPreprocessState )
	{
		m_pSpeexPreprocessState.reset( speex_preprocess_state_init( k_cSamplesPreprocessed, k_nVoiceSampleRate ) );
		if ( !m_pSpeexPreprocessState )
			return false;

		Set( SPEEX_PREPROCESS_SET_VAD, 1 );
		Set( SPEEX_PREPROCESS_SET_AGC, 1 );
		Set( SPEEX_PREPROCESS_SET_AGC_MAX_GAIN, 15 );  // dB
		Set( SPEEX_PREPROCESS_SET_DENOISE, 1 );
		Set( SPEEX_PREPROCESS_SET_DEREVERB, 1 );
		Set( SPEEX_PREPROCESS_SET_NOISE_SUPPRESS, -30 );  // dB
	}

	// The level runs from the base level at volume 0 to twice as much at volume 1, in steps of 1,000.
	const float flBaseLevel = float( s_micAutoGain.GetInt() );
	// With a base of 16,000 and a volume of 0.53, 8.48 is cut to 8, and the level becomes 24,000.
	Set( SPEEX_PREPROCESS_SET_AGC_LEVEL, flBaseLevel + 1000 * truncf( GetMicrophoneVolume() * flBaseLevel / 1000 ) );
	return true;
}

void CP2PVoiceSingleton::PreprocessDeleter_t::operator()( SpeexPreprocessState *pState ) const
{
	speex_preprocess_state_destroy( pState );
}

void CP2PVoiceSingleton::OnGainLevelChanged()
{
	// Without this test a changed setting would create the preprocessor. Nothing is lost by
	// waiting, since ConfigurePreprocess reads the current level when it creates one.
	if ( m_pSpeexPreprocessState )
		ConfigurePreprocess();
}

// With bKeepCodec the encoder, the decoders and the buffered samples survive, so that a change of
// device does not lose their state. Shutdown passes false and drops them all.
void CP2PVoiceSingleton::ShutdownAudio( bool bKeepCodec )
{
	if ( !bKeepCodec )
	{
		ResetDecoders();
		m_vecSamplesMicDataLeftOver.Purge();
		m_vecSamplesMicDataPrevFrame.Purge();
		m_vecSamplesHeldByEncoder.Purge();
		m_pEncodeCodecHighestQuality.reset();
	}

	// Without a device no frame empties the buffers, and their last payload would be sent again and again.
	m_pMixerControls.reset();
	m_pVoiceRecord.reset();
	m_micBuffer.Purge();
	m_micBufferRaw.Purge();
	m_bVoiceThisFrame = false;

	// Streams and sounds are released before the devices that made them.
	for ( CP2PVoiceSystem *pSystem : m_vecSystems )
		pSystem->ReleaseAudioOutputStreams();
	for ( auto &pSound : m_rgpNotificationSounds )
		pSound.reset();
	m_pSoundDevice.reset();
	m_pVoiceOutputDevice.reset();
	m_pSpeexPreprocessState.reset();
	m_OutputFile.Close();
}

// Returns whether the microphone's name changed, not whether audio works again.
bool CP2PVoiceSingleton::ReinitAudio()
{
	VoiceLog( {}, "CP2PVoiceSingleton::ReinitAudio()\n" );
	const bool bWasActive = IsMicrophoneActive();
	// Kept as a string because ShutdownAudio destroys the mixer controls that supply the name.
	const CUtlString strDeviceBefore = GetMicDeviceName();

	ShutdownAudio( true );
	InitAudio();
	// InitAudio starts capturing only while somebody requests the microphone. This also restarts a
	// device that was still running on after the last requester left, with the cursor back at the
	// start for the new recorder.
	if ( bWasActive && m_pVoiceRecord )
	{
		m_nCaptureCursor = 0;
		m_pVoiceRecord->Start();
	}
	return m_pMixerControls && Q_stricmp( strDeviceBefore, GetMicDeviceName() ) != 0;
}

std::unique_ptr< IAudioOutputStream > CP2PVoiceSingleton::CreateOutputStream()
{
	return std::unique_ptr< IAudioOutputStream >( m_pVoiceOutputDevice ? m_pVoiceOutputDevice->CreateOutputStream() : NULL );
}

void CP2PVoiceSingleton::PlaySound( ENotificationSound eSound )
{
	if ( InitAudio() && m_rgpNotificationSounds[eSound] )
		m_rgpNotificationSounds[eSound]->Play( false );
}

void CP2PVoiceSingleton::StopSound( ENotificationSound eSound )
{
	if ( InitAudio() && m_rgpNotificationSounds[eSound] )
		m_rgpNotificationSounds[eSound]->Stop();
}

int CP2PVoiceSingleton::DecompressVoice(
	CTavokID tavokIDSender, const void *pvData, int cubData, void *pvOut, int cubOut, uint32 *pcubWritten, uint32 nSampleRate )
{
	*pcubWritten = 0;
	CVoiceDecoder &decoder = GetUserDecoder( tavokIDSender );
	CCircularBuffer &audio = decoder.GetDecodedAudio();
	decoder.SetOutputSampleRate( nSampleRate );
	// Whatever an earlier call left unread is dropped, so the output holds this payload alone.
	audio.Flush();
	if ( const EVoiceResult eResult = decoder.DecodePayload( pvData, cubData, tavokIDSender, false, 0 ) )
		return eResult;

	*pcubWritten = audio.GetReadAvailable();
	// If 4,096 bytes were decoded and cubOut is 2,048, nothing is copied and *pcubWritten says
	// 4,096. The next call flushes that audio, so the caller must pass the payload again with a
	// larger buffer.
	if ( cubOut < audio.GetReadAvailable() )
		return k_EVoiceResultBufferTooSmall;
	audio.Read( pvOut, cubOut );
	return k_EVoiceResultOK;
}

// At the limit a new sender costs a scan for the smallest m_nLastUse; a sender who is already
// known evicts nobody. The reference holds only until a later call evicts the entry or
// ResetDecoders empties the map, so use it at once.
CVoiceDecoder &CP2PVoiceSingleton::GetUserDecoder( CTavokID tavokIDSender )
{
	if ( m_mapUserDecoders.Count() == k_cMaxUserDecoders && !m_mapUserDecoders.HasElement( tavokIDSender ) )
	{
		int iOldest = m_mapUserDecoders.FirstInorder();
		for ( int i : m_mapUserDecoders.Slots() )
		{
			if ( m_mapUserDecoders.Element( i ).m_nLastUse < m_mapUserDecoders.Element( iOldest ).m_nLastUse )
				iOldest = i;
		}
		m_mapUserDecoders.RemoveAt( iOldest );
	}

	UserDecoder_t &entry = m_mapUserDecoders.FindOrInsert( tavokIDSender );
	if ( !entry.m_pDecoder )
		entry.m_pDecoder = std::make_unique< CVoiceDecoder >( m_flCurrentTime );
	entry.m_nLastUse = ++m_cDecoderUses;
	return *entry.m_pDecoder;
}

void CP2PVoiceSingleton::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "CP2PVoiceSingleton", this, pchName );
	ValidateOwned( m_vecSystems, m_pEncodeCodecHighestQuality, m_pMixerControls );
	validator.ClaimMemory( m_pVoiceRecord.get() );
	ValidateOwned( m_vecMicrophoneActive, m_vecSamplesMicDataLeftOver, m_vecSamplesMicDataPrevFrame, m_vecSamplesHeldByEncoder,
		m_micBuffer, m_micBufferRaw, m_InputFile, m_mapUserDecoders );
	for ( auto &[tavokID, entry] : m_mapUserDecoders )
		ValidateOwned( entry.m_pDecoder );
	if ( m_bP2PInitialized )
		g_pJingleWrapper->Validate( validator, "g_pJingleWrapper" );
}

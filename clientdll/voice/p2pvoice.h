#pragma once

// Voice chat. Start here.
//
//	microphone ─ CP2PVoiceSingleton ─ CP2PVoiceSystem ─ CVoiceClient ═ P2P socket ═ CVoiceClient ─ CVoiceDecoder ─ speaker
//	                                └ CClientAudio ─ a game, which carries the payloads to other players by itself
//
// CP2PVoiceSingleton, the voice engine, owns what a process has only once: the microphone with its encoder, the audio
// devices, and the decoders that serve games. In each frame it turns what was captured into a voice payload
// (voiceformat.h). Whoever wants that payload must copy it in the same frame:
//
//	engine.StartMicrophone( this );
//	Send( *engine.GetMicrophoneBuffer() );    // in each frame; it is empty while nobody speaks
//	engine.StopMicrophone( this );
//
// This platform has no capture device (capturedevice.h). So InitAudio fails, incoming calls are refused, and nothing is
// recorded; only the decoding for games works. Everything here runs on the main loop.
//
// Next: p2pvoicesystem.h sets calls up, voiceclient.h is one call, multiuservoicechat.h a chat room, and clientaudio.h
// the interface for games.

#include "clientdll/voice/audiolibrary.h"
#include "clientdll/voice/capturedevice.h"
#include "clientdll/voice/ip2pvoice.h"
#include "clientdll/voice/voice_decoder.h"
#include "clientdll/voice/wavefile.h"
#include "core1/utlbuffer.h"
#include "public/core1/utlmap.h"

#include <optional>

class CP2PVoiceSystem;
struct SpeexPreprocessState_;

enum ENotificationSound
{
	k_ENotificationSoundRinging = 0,
	k_ENotificationSoundDialing = 1,
	k_cNotificationSounds
};

class CP2PVoiceSingleton final : public IP2PVoiceSingleton
{
public:
	// A payload names its own speaker, so one player could claim any number of them. The decoder that was unused for the
	// longest time makes room for a new one.
	static constexpr int k_cMaxUserDecoders = 256;

	// Life and devices (p2pvoice.cpp).
	bool Init() override;
	void Shutdown() override;
	void Validate( CValidator &validator, const char *pchName );

	// Systems register so that their calls can be told when the audio devices come and go.
	void AddVoiceSystem( CP2PVoiceSystem *pSystem ) { m_vecSystems.AddToTail( pSystem ); }
	void RemoveVoiceSystem( CP2PVoiceSystem *pSystem ) { m_vecSystems.FindAndRemove( pSystem ); }

	// Starts the P2P transport, once until the next Shutdown. From then on MicrophoneThink drives it.
	void InitP2P();

	// Creates whatever is missing, and returns whether this process can now both capture and play voice.
	bool InitAudio();
	bool ReinitAudio() override;
	bool BAudioReady() const;

	// Returns NULL without an output device.
	std::unique_ptr< IAudioOutputStream > CreateOutputStream();
	void PlaySound( ENotificationSound eSound );
	void StopSound( ENotificationSound eSound );

	void SetNATType( int eNATType ) override { m_eNATType = eNATType; }
	int GetNATType() const { return m_eNATType; }

	// A mode for test partners: calls are answered at once, and send back the voice that they receive.
	void SetAutoReflectVoice( bool bReflect ) override { m_bAutoReflectVoice = bReflect; }
	bool BAutoReflectVoice() const { return m_bAutoReflectVoice; }

	// Decoding for games. The result is an EVoiceResult. If the buffer is too small, *pcubWritten is the size needed.
	int DecompressVoice( CTavokID tavokIDSender, const void *pvData, int cubData, void *pvOut, int cubOut, uint32 *pcubWritten,
		uint32 nSampleRate ) override;
	void ResetDecoders() override { m_mapUserDecoders.Purge(); }

	// The microphone (p2pvoice.capture.cpp). It is on while anybody requests it, and for half a second longer.
	void StartMicrophone( const void *pvRequester ) override;
	void StopMicrophone( const void *pvRequester ) override;
	bool IsMicrophoneActive() override;
	bool BMicrophoneAvailable() const { return m_pVoiceRecord && m_pEncodeCodecHighestQuality; }

	void MicrophoneThink() override;

	// The result of the latest MicrophoneThink: a voice payload, and the samples that it was made of.
	CUtlBuffer *GetMicrophoneBuffer() override { return &m_micBuffer; }
	CUtlBuffer *GetMicrophoneBufferRaw() override { return &m_micBufferRaw; }
	bool BVoiceThisFrame() const { return m_bVoiceThisFrame; }
	float GetMicrophonePeak() const { return m_flPeakLevel; }

	// The volume runs from 0 to 1. It sets the level to which the preprocessor amplifies speech.
	void SetMicrophoneVolume( float flVolume );
	float GetMicrophoneVolume() const;
	void OnGainLevelChanged();

	bool SetMicBoost( bool bBoost ) override;
	bool GetMicBoost() override;
	bool HasHardwareMicBoost() override;
	const char *GetMicDeviceName() override { return m_pMixerControls ? m_pMixerControls->GetMixerName() : ""; }

private:
	static constexpr int k_cSamplesPreprocessed = 320;  // the preprocessor takes 20 ms at a time

	// A talk spurt is a stretch of speech with its short pauses. Between spurts nothing is sent.
	enum ETalkState
	{
		k_ETalkStateIdle,
		k_ETalkStateTalking,
		k_ETalkStateTrailing,  // silent, but for less than 0.4 s: still sent
		k_ETalkStateEnded,     // the next silent frame becomes a silence record
	};

	struct UserDecoder_t
	{
		std::unique_ptr< CVoiceDecoder > m_pDecoder;
		uint64 m_nLastUse = 0;
	};

	struct PreprocessDeleter_t
	{
		void operator()( SpeexPreprocessState_ *pState ) const;
	};

	bool BHasVoiceComponents() const { return BMicrophoneAvailable() && m_pMixerControls && m_pSpeexPreprocessState; }
	bool InitVoiceComponents();
	bool InitEncoder();
	void ShutdownAudio( bool bKeepCodec );
	CVoiceDecoder &GetUserDecoder( CTavokID tavokIDSender );

	bool ConfigurePreprocess();
	void StartCapture();
	void CaptureFrame();
	int GetMicrophoneData( std::span< int16 > samples );
	bool PreprocessAndDetectVoice( std::span< int16 > samples, int *pcProcessed, int *pnPeak );
	void CompressMicrophoneData();
	void WriteVoiceRecord( std::span< const int16 > samples, bool bFinal );
	void WriteSilenceRecord( int cSamples );

	CUtlVector< CP2PVoiceSystem * > m_vecSystems;
	bool m_bP2PInitialized = false;
	int m_eNATType = 0;
	bool m_bAutoReflectVoice = false;
	double m_flCurrentTime = 0;  // of the latest frame with a capture device

	CReleasePtr< IVoiceRecord > m_pVoiceRecord;
	CReleasePtr< IMixerControls > m_pMixerControls;
	std::unique_ptr< SpeexPreprocessState_, PreprocessDeleter_t > m_pSpeexPreprocessState;
	CReleasePtr< IVoiceCodec > m_pEncodeCodecHighestQuality;
	EVoiceChunk m_eVoiceQuality = VOICECHUNK_SILENT;  // raw or encoded, once there is an encoder
	float m_flMicrophoneVolume = 1;                   // used if the mixer has no volume control
	uint32 m_nCaptureCursor = 0;

	CUtlVector< const void * > m_vecMicrophoneActive;  // the requesters
	std::optional< double > m_flMicrophoneStopTime;    // when the last requester left, until the device is stopped

	ETalkState m_eTalkState = k_ETalkStateIdle;
	double m_flLastReadTime = 0;
	double m_flLastVoiceTime = 0;
	CUtlVector< int16 > m_vecSamplesMicDataLeftOver;   // too few for the preprocessor
	CUtlVector< int16 > m_vecSamplesMicDataPrevFrame;  // the latest silence, with which the next spurt begins
	CUtlVector< int16 > m_vecSamplesHeldByEncoder;     // given to the encoder since it last returned something

	CUtlBuffer m_micBuffer;
	CUtlBuffer m_micBufferRaw;
	bool m_bVoiceThisFrame = false;
	float m_flPeakLevel = 0;

	CVoiceInputFile m_InputFile;
	CWaveFileWriter m_OutputFile{ "microphone" };

	CAudioDevicePtr m_pVoiceOutputDevice;
	CAudioDevicePtr m_pSoundDevice;
	CReleasePtr< IAudioSound > m_rgpNotificationSounds[k_cNotificationSounds];

	CUtlMap< CTavokID, UserDecoder_t > m_mapUserDecoders;
	uint64 m_cDecoderUses = 0;
};

// The one voice engine. Code outside this folder uses GetP2PVoiceSingleton of p2pvoicemodule.h.
CP2PVoiceSingleton &GVoiceEngine();

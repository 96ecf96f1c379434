#pragma once

// IClientAudio, which serves two unrelated purposes. Each client user has one.
//
// Voice for games. A game records its player, carries the packets to the other players by itself, and has them decoded:
//
//	pAudio->StartVoiceRecording();
//	if ( pAudio->GetCompressedVoice( rgubPacket, sizeof( rgubPacket ), &cubPacket ) == k_EVoiceResultOK )    // each frame
//		SendToOtherPlayers( rgubPacket, cubPacket );
//	pAudio->DecompressVoice( rgubPacket, cubPacket, rgsSamples, sizeof( rgsSamples ), &cubSamples, 16000 );  // over there
//
// A packet is the speaker's id, a voice payload (voiceformat.h), and the CRC-32 of both.
//
// A music player for the user interface: songs with their tags and covers, and a playlist that is kept in a file.

#include "clientdll/user/base/userpart.h"
#include "clientdll/voice/audiolibrary.h"
#include "clientdll/voice/voiceformat.h"
#include "core1/utlqueue.h"
#include "public/core1/utlstring.h"
#include "public/core1/utlvector.h"
#include "interfaces/iclientaudio.h"
#include "public/rtime.h"

#include <optional>

class CUser;

class CClientAudio final : public IClientAudio, public CUserPart
{
public:
	explicit CClientAudio( CUser &user );  // loads the playlist

	// For the user.
	void PrintVoiceUsage();
	void Validate( CValidator &validator, const char *pchName );

	// Voice (clientaudio.cpp). Recording goes on for half a second after it is stopped. At most 8,192 bytes of payload wait for
	// the game; beyond that the oldest frames are dropped.
	void StartVoiceRecording() override;
	void StopVoiceRecording() override;
	void ResetVoiceRecording() override;  // also forgets the decoders of all speakers, for all users
	EVoiceResult GetAvailableVoice( uint32 *pcubCompressed, uint32 *pcubRaw, uint32 nSampleRate ) override;

	// Takes whole frames, as many as fit. A frame that is taken in one form is gone in the other form too.
	EVoiceResult GetVoice( bool bWantCompressed, void *pvDest, int32 cubDest, uint32 *pcubWritten, bool bWantRaw, void *pvRawDest,
		int32 cubRawDest, uint32 *pcubRawWritten, uint32 nSampleRate ) override;
	EVoiceResult GetCompressedVoice( void *pvDest, int32 cubDest, uint32 *pcubWritten ) override;

	// If the buffer is too small, *pcubWritten is the size needed.
	EVoiceResult DecompressVoice(
		const void *pvPacket, int32 cubPacket, void *pvDest, int32 cubDest, uint32 *pcubWritten, uint32 nSampleRate ) override;
	uint32 GetVoiceOptimalSampleRate() override { return k_nVoiceSampleRate; }

	// Songs (clientaudio.music.cpp). Each GetAudioHandle makes a new handle, or returns -1 for a file that is not audio.
	uint32 GetAudioHandle( const char *pchFile ) override;
	bool GetAudioDetails(
		uint32 hSong, char *pchArtist, int32 cchArtist, char *pchTitle, int32 cchTitle, char *pchAlbum, int32 cchAlbum ) override;

	// GetAudioArtSize decodes the front cover of an MPEG file; GetAudioArtImage then copies it, as RGBA.
	bool GetAudioArtSize( uint32 hSong, uint32 *pnWidth, uint32 *pnHeight ) override;
	bool GetAudioArtImage( uint32 hSong, void *pvImage, int32 cubImage ) override;

	// Each posts a callback of public/callbacks/music.h; the last three also when there is nothing to do.
	bool PlayAudio( uint32 hSong ) override;
	void StopAudio() override;
	void PauseAudio() override;
	void UnPauseAudio() override;

	// The playlist. Adding and removing save it in "tavokplaylist.m3u" in the working directory. Loading appends.
	uint32 GetPlayListCount() override { return m_vecPlayOrder.Count(); }
	bool AddSongToPlaylist( uint32 hSong ) override;
	bool RemoveSongFromPlaylist( uint32 hSong ) override;
	void ShufflePlayList() override;
	bool SaveCurrentPlaylistToFile( const char *pchFile ) override;  // refuses an empty playlist
	bool LoadPlaylistFromFile( const char *pchFile ) override;

	// The value is only kept for the user interface.
	void SetPlayOrder( uint32 ePlayOrder ) override { m_ePlayOrder = ePlayOrder; }
	uint32 GetPlayMode() override { return m_ePlayOrder; }

	// The player has no libraries of files.
	uint32 GetFileSourceCount() override { return 0; }
	uint32 AddLocalFileSource( const char * ) override { return k_hInvalid; }
	uint32 AddSMBFileSource( const char * ) override { return k_hInvalid; }
	uint32 AddITunesFileSource( const char * ) override { return k_hInvalid; }
	bool RemoveFileSource( uint32 ) override { return false; }

private:
	static constexpr uint32 k_hInvalid = UINT32_MAX;

	void OnAccountChanged( CTavokID ) override {}  // a recording belongs to its pipe
	void OnPipeReleased( HTavokPipe hPipe ) override;
	void RunFrame() override { CheckMicrophone(); }
	void CheckMicrophone();

	// The voice engine's output of one frame.
	struct VoiceChunk_t
	{
		void Validate( CValidator &validator, const char *pchName );

		CUtlVector< uint8 > m_vecPayload;
		CUtlVector< uint8 > m_vecRaw;
	};

	struct AudioEntry_t
	{
		void Validate( CValidator &validator, const char *pchName );

		CUtlString m_strFile;
		CUtlString m_strArtist;
		CUtlString m_strAlbum;
		CUtlString m_strTitle;
		CUtlVector< uint8 > m_vecCoverRGBA;
	};

	EVoiceResult GetVoiceState() const;
	void DropVoiceChunks( int cChunks );
	int WritePacket( void *pvDest, int cubDest, uint32 *pcubWritten ) const;
	int WriteRawVoice( void *pvDest, int cubDest, uint32 *pcubWritten, uint32 nSampleRate ) const;
	bool BIsSong( uint32 hSong ) const { return hSong < uint32( m_vecAudioEntries.Count() ); }

	CUser &m_user;

	bool m_bRecording = false;
	std::optional< double > m_flRecordingStopTime;  // for half a second after a stop
	HTavokPipe m_hRecordPipe = -1;
	CRTime m_rtimeLastGetVoiceCall;
	CUtlQueue< VoiceChunk_t > m_qVoiceChunks;
	uint32 m_cubVoiceDataStored = 0;
	uint32 m_cubRawVoiceDataStored = 0;

	CUtlVector< AudioEntry_t > m_vecAudioEntries;  // a song's handle is its index
	CUtlVector< uint32 > m_vecPlayOrder;
	CUtlString m_PlaylistFile = "tavokplaylist.m3u";
	uint32 m_ePlayOrder = 0;
	uint32 m_hCurrentSong = k_hInvalid;
	CAudioDevicePtr m_pMusicDevice;
	std::unique_ptr< IAudioSound > m_pSound;  // after its device, so that it is deleted first
};

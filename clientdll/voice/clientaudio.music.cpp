// The music player.

#include "clientdll/user/user.h"
#include "clientdll/voice/clientaudio.h"
#include "common/images/jpegloader_common.h"
#include "core1/fileio.h"
#include "core1/utlbuffer.h"
#include "core1/validate.h"
#include "public/callbacks/music.h"

#include <stdlib.h>
#include <taglib/attachedpictureframe.h>
#include <taglib/fileref.h>
#include <taglib/id3v2tag.h>
#include <taglib/mpegfile.h>

static constexpr uint32 k_cubMinCoverImage = 100;
static constexpr int k_cchMinPlaylistLine = 5;

// Decodes the first front cover that is a JPEG picture.
static bool BLoadFrontCover( const char *pchFile, CUtlBuffer &bufRGBA, int *pnWidth, int *pnHeight )
try
{
	using CPictureFrame = TagLib::ID3v2::AttachedPictureFrame;
	TagLib::MPEG::File file( pchFile );
	if ( !file.isValid() || !file.ID3v2Tag() )
		return false;

	for ( const TagLib::ID3v2::Frame *pFrame : file.ID3v2Tag()->frameList( "APIC" ) )
	{
		// A frame that TagLib could not parse has the same id, but another class.
		const auto *pPictureFrame = dynamic_cast< const CPictureFrame * >( pFrame );
		const TagLib::ByteVector picture = pPictureFrame ? pPictureFrame->picture() : TagLib::ByteVector();
		if ( picture.size() < k_cubMinCoverImage )
		{
			Msg( "Invalid APIC image in mp3" );
			continue;
		}

		bufRGBA.Clear();
		if ( pPictureFrame->type() == CPictureFrame::FrontCover &&
			ConvertJpegToRGBA(
				reinterpret_cast< const uint8 * >( picture.data() ), picture.size(), bufRGBA, pnWidth, pnHeight, NULL ) &&
			*pnWidth >= 1 && *pnHeight >= 1 && int64( *pnWidth ) * *pnHeight * 4 <= bufRGBA.TellPut() )
			return true;
	}
	return false;
}
catch ( const std::exception & )
{
	return false;
}

uint32 CClientAudio::GetAudioHandle( const char *pchFile )
try
{
	if ( !pchFile )
		return k_hInvalid;

	const TagLib::FileRef file( pchFile );
	if ( file.isNull() || !file.tag() )
		return k_hInvalid;

	const TagLib::Tag &tag = *file.tag();
	return m_vecAudioEntries.AddToTail( { pchFile, tag.artist().to8Bit( true ).c_str(), tag.album().to8Bit( true ).c_str(),
		tag.title().to8Bit( true ).c_str(), {} } );
}
catch ( const std::exception & )
{
	return k_hInvalid;
}

bool CClientAudio::GetAudioDetails(
	uint32 hSong, char *pchArtist, int32 cchArtist, char *pchTitle, int32 cchTitle, char *pchAlbum, int32 cchAlbum )
{
	if ( !BIsSong( hSong ) )
		return false;

	const auto Copy = []( char *pchDest, int32 cchDest, const char *pchText ) {
		if ( pchDest && cchDest > 0 )
			Q_strncpy( pchDest, pchText, cchDest );
	};
	const AudioEntry_t &entry = m_vecAudioEntries[hSong];
	Copy( pchArtist, cchArtist, entry.m_strArtist );
	Copy( pchTitle, cchTitle, entry.m_strTitle );
	Copy( pchAlbum, cchAlbum, entry.m_strAlbum );
	return true;
}

bool CClientAudio::GetAudioArtSize( uint32 hSong, uint32 *pnWidth, uint32 *pnHeight )
{
	CUtlBuffer bufRGBA;
	int nWidth, nHeight;
	if ( !BIsSong( hSong ) || !BLoadFrontCover( m_vecAudioEntries[hSong].m_strFile, bufRGBA, &nWidth, &nHeight ) )
		return false;

	m_vecAudioEntries[hSong].m_vecCoverRGBA.SetFromArray( static_cast< const uint8 * >( bufRGBA.Base() ), bufRGBA.TellPut() );
	if ( pnWidth )
		*pnWidth = nWidth;
	if ( pnHeight )
		*pnHeight = nHeight;
	return true;
}

bool CClientAudio::GetAudioArtImage( uint32 hSong, void *pvImage, int32 cubImage )
{
	if ( !BIsSong( hSong ) )
		return false;

	const CUtlVector< uint8 > &vecRGBA = m_vecAudioEntries[hSong].m_vecCoverRGBA;
	if ( pvImage )
		std::copy_n( vecRGBA.Base(), std::clamp( cubImage, 0, vecRGBA.Count() ), static_cast< uint8 * >( pvImage ) );
	return true;
}

bool CClientAudio::PlayAudio( uint32 hSong )
{
	if ( !BIsSong( hSong ) )
		return false;
	if ( !m_pMusicDevice )
		m_pMusicDevice = OpenAudioDevice( false, 44100, 2 );
	if ( !m_pMusicDevice )
		return false;

	StopAudio();
	m_pSound.reset( m_pMusicDevice->CreateSound( m_vecAudioEntries[hSong].m_strFile, true ) );
	if ( !m_pSound )
		return false;

	m_pSound->Play( true );
	m_hCurrentSong = hSong;
	m_user.PostCallbackToUI( SongStarted_t{ m_hCurrentSong } );
	return true;
}

void CClientAudio::StopAudio()
{
	if ( m_pSound && m_pSound->IsActive() )
		m_pSound->Stop();
	m_user.PostCallbackToUI( SongStopped_t{ m_hCurrentSong } );
}

void CClientAudio::PauseAudio()
{
	if ( m_pSound && m_pSound->IsPlaying() )
		m_pSound->Pause();
	m_user.PostCallbackToUI( SongPaused_t{ m_hCurrentSong } );
}

void CClientAudio::UnPauseAudio()
{
	if ( m_pSound && m_pSound->IsPaused() )
		m_pSound->Resume();
	m_user.PostCallbackToUI( SongResumed_t{ m_hCurrentSong } );
}

bool CClientAudio::AddSongToPlaylist( uint32 hSong )
{
	if ( !BIsSong( hSong ) )
		return false;

	m_vecPlayOrder.AddToTail( hSong );
	SaveCurrentPlaylistToFile( m_PlaylistFile );
	return true;
}

bool CClientAudio::RemoveSongFromPlaylist( uint32 hSong )
{
	if ( !BIsSong( hSong ) )
		return false;

	// An empty playlist cannot be saved, and the old file would bring its last song back.
	const bool bRemoved = m_vecPlayOrder.FindAndRemove( hSong );
	if ( bRemoved && m_vecPlayOrder.IsEmpty() )
		BDeleteFile( m_PlaylistFile );
	else
		SaveCurrentPlaylistToFile( m_PlaylistFile );
	return true;
}

void CClientAudio::ShufflePlayList()
{
	for ( int i = 1; i < m_vecPlayOrder.Count(); i++ )
		std::swap( m_vecPlayOrder[i], m_vecPlayOrder[rand() % ( i + 1 )] );
}

// The file has one absolute path in each line, and a NUL at its end.
bool CClientAudio::SaveCurrentPlaylistToFile( const char *pchFile )
{
	if ( !pchFile || m_vecPlayOrder.IsEmpty() )
		return false;

	CUtlBuffer buf;
	for ( uint32 hSong : m_vecPlayOrder )
	{
		const CPathString path( m_vecAudioEntries[hSong].m_strFile );
		if ( !path.BValid() )
			continue;
		buf.Put( path.GetFullPath(), Q_strlen( path.GetFullPath() ) );
		buf.PutChar( '\n' );
	}
	buf.PutChar( '\0' );
	return BCreateParentDirectories( pchFile ) && BReplaceFile( buf, pchFile );
}

bool CClientAudio::LoadPlaylistFromFile( const char *pchFile )
{
	CUtlBuffer buf;
	if ( !pchFile || !BLoadFileIntoBuffer( pchFile, buf, true ) )
		return false;

	char szLine[4096];
	while ( buf.GetLine( szLine, sizeof( szLine ) ) )
	{
		const uint32 hSong = Q_strlen( szLine ) >= k_cchMinPlaylistLine ? GetAudioHandle( szLine ) : k_hInvalid;
		if ( hSong != k_hInvalid )
			m_vecPlayOrder.AddToTail( hSong );
	}
	return !m_vecPlayOrder.IsEmpty();
}

void CClientAudio::AudioEntry_t::Validate( CValidator &validator, const char * )
{
	ValidateOwned( m_strFile, m_strArtist, m_strAlbum, m_strTitle, m_vecCoverRGBA );
}

// Stands in for the audio library. It plays nothing, and leaves these files in the working directory:
//
//	audio_events.txt     one line for each thing done to a device or a sound: "play resource/voice_ringing.wav"
//	audio_stream_N.wav   what was committed to the process's Nth output stream (from 1), at the volume that was set
//
// A device fails to start if the file "audio_broken" exists. A sound whose name holds "unplayable" cannot be created.

#include "clientdll/voice/audiolibrary.h"

#include <fstream>
#include <stdint.h>
#include <string>
#include <unistd.h>

namespace
{
void Note( const std::string &strEvent )
{
	std::ofstream( "audio_events.txt", std::ios::app ) << strEvent << '\n';
}

class CStream final : public IAudioOutputStream
{
public:
	CStream()
	{
		static int s_cStreams = 0;
		m_file.open( "audio_stream_" + std::to_string( ++s_cStreams ) + ".wav", std::ios::binary );
		Write( "RIFF\xFF\xFF\xFF\xFFWAVEfmt \x10\0\0\0\1\0\1\0\x80\x3E\0\0\0\x7D\0\0\2\0\x10\0data\xFF\xFF\xFF\xFF", 44 );
	}

	bool BCanWrite() override { return true; }
	int GetMinWriteBytes() override { return 320; }
	int GetBufferSize() override { return sizeof( m_rgsBuffer ); }
	void *GetWriteBuffer() override { return m_rgsBuffer; }
	void SetVolume( float flVolume ) override { m_flVolume = flVolume; }
	int GetQueuedBytes() override { return 0; }
	void Unused() override {}
	void Validate( CValidator &, const char * ) override {}

	void CommitWrite( void *pvBuffer, int cubWritten ) override
	{
		for ( int i = 0; i < cubWritten / 2; i++ )
			m_rgsBuffer[i] = int16_t( m_rgsBuffer[i] * m_flVolume );
		Write( static_cast< const char * >( pvBuffer ), cubWritten );
	}

private:
	void Write( const char *pchData, int cubData ) { m_file.write( pchData, cubData ).flush(); }

	std::ofstream m_file;
	int16_t m_rgsBuffer[320];
	float m_flVolume = 1;
};

class CSound final : public IAudioSound
{
public:
	explicit CSound( const char *pchFile ) : m_strFile( pchFile ) {}

	void Release() override { delete this; }
	void Play( bool ) override { Change( "play", EState::playing ); }
	void Stop() override { Change( "stop", EState::stopped ); }
	void Pause() override { Change( "pause", EState::paused ); }
	void Resume() override { Change( "resume", EState::playing ); }
	void Unused() override {}
	bool IsPaused() override { return m_eState == EState::paused; }
	bool IsPlaying() override { return m_eState == EState::playing; }
	bool IsActive() override { return m_eState != EState::stopped; }

private:
	enum class EState
	{
		stopped,
		playing,
		paused
	};

	void Change( const std::string &strEvent, EState eState )
	{
		Note( strEvent + ' ' + m_strFile );
		m_eState = eState;
	}

	std::string m_strFile;
	EState m_eState = EState::stopped;
};

class CDevice final : public IAudioDevice
{
public:
	bool Init( bool bVoice, int nSampleRate, int cBitsPerSample, int cChannels ) override
	{
		Note( "init " + std::to_string( bVoice ) + ' ' + std::to_string( nSampleRate ) + ' ' + std::to_string( cBitsPerSample ) +
			' ' + std::to_string( cChannels ) );
		return access( "audio_broken", F_OK ) != 0;
	}

	void Shutdown() override { Note( "shutdown" ); }
	bool IsActive() override { return true; }
	IAudioOutputStream *CreateOutputStream() override { return new CStream; }
	void Unused() override {}

	IAudioSound *CreateSound( const char *pchFile, bool ) override
	{
		return std::string( pchFile ).find( "unplayable" ) == std::string::npos ? new CSound( pchFile ) : nullptr;
	}
};
}  // namespace

// The header declares the library's C++ wrapper of the same name.
namespace exported
{
extern "C" __attribute__( ( visibility( "default" ) ) ) IAudioDevice *CreateMilesAudioDevice()
{
	return new CDevice;
}
}  // namespace exported

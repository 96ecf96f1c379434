#pragma once

// All sound is played by an outside library, "libaudio.so". Each function here tries to load it, until that succeeds;
// it is never unloaded. Without it there are no devices, and the other functions do nothing and return 0.
//
// The library implements the three interfaces, so the order of their methods is fixed. Main-loop thread only.

#include <memory>

class CValidator;

// Samples that are played as they come.
class IAudioOutputStream
{
public:
	virtual ~IAudioOutputStream() = default;
	virtual bool BCanWrite() = 0;
	virtual int GetMinWriteBytes() = 0;
	virtual int GetBufferSize() = 0;

	// Fill the buffer with at most GetBufferSize bytes, then commit it.
	virtual void *GetWriteBuffer() = 0;
	virtual void CommitWrite( void *pvBuffer, int cubWritten ) = 0;

	virtual void SetVolume( float flVolume ) = 0;  // from 0 to 1
	virtual int GetQueuedBytes() = 0;              // committed, and not yet played
	virtual void Unused() = 0;
	virtual void Validate( CValidator &validator, const char *pchName ) = 0;
};

// A sound or a song from a file.
class IAudioSound
{
public:
	virtual ~IAudioSound() = default;
	virtual void Release() = 0;  // deletes the sound
	virtual void Play( bool bSong ) = 0;
	virtual void Stop() = 0;
	virtual void Pause() = 0;
	virtual void Resume() = 0;
	virtual void Unused() = 0;
	virtual bool IsPaused() = 0;
	virtual bool IsPlaying() = 0;
	virtual bool IsActive() = 0;
};

// The caller owns the streams and sounds that it creates, and deletes them before the device. Either may be NULL.
class IAudioDevice
{
public:
	virtual ~IAudioDevice() = default;
	virtual bool Init( bool bVoice, int nSampleRate, int cBitsPerSample, int cChannels ) = 0;
	virtual void Shutdown() = 0;
	virtual bool IsActive() = 0;
	virtual IAudioOutputStream *CreateOutputStream() = 0;
	virtual void Unused() = 0;
	virtual IAudioSound *CreateSound( const char *pchFile, bool bAlwaysTrue ) = 0;
};

// The library's entry points.
IAudioDevice *CreateMilesAudioDevice();
void ValidateMilesPlayback( CValidator &validator );
int ServiceMiles();
int SetMilesMixFragmentMilliseconds( int cMilliseconds );

// Owns a device, and shuts it down before deleting it.
struct AudioDeviceDeleter_t
{
	void operator()( IAudioDevice *pDevice ) const;
};
using CAudioDevicePtr = std::unique_ptr< IAudioDevice, AudioDeviceDeleter_t >;

// Creates a device for 16-bit samples and calls its Init. Returns NULL if either step fails.
CAudioDevicePtr OpenAudioDevice( bool bVoice, int nSampleRate, int cChannels );

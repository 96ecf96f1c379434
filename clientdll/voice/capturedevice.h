#pragma once

// The microphone and its controls. This platform has neither: there is no capture device, and the mixer can do nothing.
// A program that links the library's objects can supply a device, as the tests do.

#include "core0/platform.h"

class CValidator;

class IVoiceRecord
{
public:
	virtual void Release() = 0;  // deletes the device
	virtual void Start() = 0;
	virtual void Stop() = 0;
	virtual void Update() = 0;  // called once in each frame

	// Delivers what has been captured, in the format of voiceformat.h, and returns the number of samples. The cursor is
	// the device's own value; the engine only keeps it, and sets it to 0 before a new recording.
	virtual int GetMicData( int16 *psSamples, int cSamplesMax, uint32 *pnCursor ) = 0;

protected:
	~IVoiceRecord() = default;
};

// Creates the capture device, or returns NULL. Replace it before the engine starts.
extern IVoiceRecord *( *CreateVoiceRecord )();

enum EMixerControl
{
	k_EMixerControlMicBoost = 0,   // 0 or 1
	k_EMixerControlMicVolume = 1,  // from 0 to 1
};

class IMixerControls
{
public:
	virtual ~IMixerControls() = default;
	virtual void Release() = 0;  // deletes the mixer

	// Both return false, and change nothing, if the mixer has no such control.
	virtual bool GetValue_Float( EMixerControl eControl, float *pflValue ) = 0;
	virtual bool SetValue_Float( EMixerControl eControl, float flValue ) = 0;

	virtual const char *GetMixerName() = 0;
	virtual void Validate( CValidator &validator, const char *pchName ) = 0;
};

IMixerControls *CreateMixerControls();

#pragma once

// On a games console, achievements are mirrored as the console's trophies. This platform has none, so its
// implementation is always ready and never awards anything.

#include "core0/platform.h"

class IPS3TrophySystem
{
public:
	virtual bool BInit() = 0;
	virtual bool BTrophiesInstalled() = 0;
	virtual void Shutdown() = 0;
	virtual bool BIsValidTrophy( int32 nTrophy ) = 0;
	virtual bool BUnlockTrophy( int32 nTrophy ) = 0;  // true if this call unlocked it
	virtual uint64 GetSpaceRequired() = 0;

protected:
	~IPS3TrophySystem() = default;
};

IPS3TrophySystem *GetPS3TrophySystem();

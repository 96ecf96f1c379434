#pragma once

// Limits how much of an update waits in memory for the disk ("@cInstallCacheQuotaMB"), and how fast it is written. The
// rate limit begins at one quota a second and grows by an eighth about every two seconds, so that a download does not
// take the disk from a running game all at once. "@MaxDiskQueueLength" 0 switches the rate limit off.

#include "public/tavoktypes.h"

class CDiskWriteThrottle
{
public:
	CDiskWriteThrottle();  // reads the quota

	void Add( uint32 uBytes );
	void Remove( uint32 uBytes );
	uint32 GetBytesHeld() const { return m_uIOCurrentCacheSize; }

	// The room that is left; 0 while the quota or the rate is exceeded. Calling this is what lets the rate limit grow.
	uint32 GetFreeBytes();

private:
	uint32 MeasureWriteRate();

	uint32 m_uIOCurrentCacheSize = 0;
	uint32 m_cubQuota;
	uint32 m_cubPerSecondLimit;

	// The rate is measured over a window of a few seconds.
	RTime32 m_rtWindowStart;
	uint64 m_cubWrittenInWindow = 0;
};

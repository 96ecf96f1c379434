#pragma once

// The update job (clientdll/apps/update/), as the steps that work for it see it.

#include "core0/platform.h"

class IAppUpdateDepotsJob
{
public:
	// True once the job has a result other than success. Any thread may call these two.
	virtual bool BIsCancelled() const = 0;
	virtual bool BIsPausing() const = 0;  // it is cancelled only to be continued later

	// Preloading only downloads chunks into the depot cache. Restoring only reads chunk stores, and downloads nothing.
	virtual bool BIsPreloading() const = 0;
	virtual bool BIsRestoring() const = 0;

	// The account of the chunk bytes that wait in memory for the disk. Take no more while GetFreeIOCacheBytes returns 0.
	virtual void AddIOCacheBytes( uint32 uBytes ) = 0;
	virtual void RemoveIOCacheBytes( uint32 uBytes ) = 0;
	virtual uint32 GetFreeIOCacheBytes() = 0;

protected:
	~IAppUpdateDepotsJob() = default;
};

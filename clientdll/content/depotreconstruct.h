#pragma once

// One pass over the plan of a depot (depotreconstructctx.h). The passes run in the update job, and wait.

#include "clientdll/content/iappupdatedepotsjob.h"
#include "core1/utlstring.h"
#include "public/tavoktypes.h"

class CDepotReconstructCtx;
class CUtlBuffer;

class CDepotReconstruct
{
public:
	CDepotReconstruct( IAppUpdateDepotsJob *pAppUpdateJob, CDepotReconstructCtx *pCtx );
	~CDepotReconstruct();

	void SetKey( const CUtlBuffer &bufKey );

	// Run one of these. If the job is cancelled, they stop and return no error of their own.
	[[nodiscard]] EAppUpdateError UpdateDepot();
	[[nodiscard]] EAppUpdateError RestoreFromChunkStores();
	[[nodiscard]] EAppUpdateError PreloadDepotToChunkStore( const char *pchDataFile );

	const char *GetErrorText() const;

	void Validate( CValidator &validator, const char *pchName );
};

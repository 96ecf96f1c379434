#pragma once

// Makes depots out of a studio's files and uploads them. Each client user has one CDepotBuilder. Every operation that takes
// time returns a handle at once, and a job does the work. No callback is posted; the caller polls:
//
//	HDepotBuild hBuild = builder.InitializeDepotBuildForConfigFile( "depot.vdf", "", "" );
//	builder.StartBuild( hBuild, EDepotBuildFlags( 0 ), "", unBuildID );
//	while ( builder.BGetDepotBuildStatus( hBuild, &eStatus, &unPercent ) && eStatus < k_EDepotBuildStatusCompleted )
//		ThreadSleep( 100 );
//	builder.CloseDepotBuildHandle( hBuild );
//
// Closing a handle does not stop its job; only the end of the user does. docs/depots.md is the manual for a studio.
//
//	depotbuilder.items.h   what a handle stands for, and the job that runs it
//	depotbuilder.build.h   the build of one depot, step by step
//	chunkfinder.h          cuts files into chunks
//	mdsinterface.h         the client of the upload service

#include "clientdll/user/base/userpart.h"
#include "core1/refcount.h"
#include "public/core1/utlmap.h"
#include "interfaces/iclientdepotbuilder.h"

class CDepotBuilderItem;
class CUser;

class CDepotBuilder final : public IClientDepotBuilder, public CUserPart
{
public:
	explicit CDepotBuilder( CUser *pUser );
	~CDepotBuilder();

	// The functions that return a handle return 0 on failure. Those that take one fail for a handle of another kind.
	HDepotBuild RegisterAppBuild( AppId_t unAppID, bool bForLocalCS, const char *pchDescription ) override;
	uint32 GetRegisteredBuildID( HDepotBuild hBuild ) override;
	HDepotBuild InitializeDepotBuildForConfigFile(
		const char *pchConfigFile, const char *pchContentRoot, const char *pchOutputFolder ) override;
	bool StartBuild( HDepotBuild hBuild, EDepotBuildFlags eFlags, const char *pchLocalCSPath, uint32 unBuildID ) override;
	bool BGetDepotBuildStatus( HDepotBuild hBuild, EDepotBuildStatus *peStatus, uint32 *punPercent ) override;
	bool CloseDepotBuildHandle( HDepotBuild hBuild ) override;
	HDepotBuild ReconstructDepotFromManifestAndChunks(
		const char *pchManifestFile, const char *pchChunkStoreFile, const char *pchFolder, AppId_t unAppID ) override;
	bool BGetChunkCounts( HDepotBuild hBuild, uint32 *pcCurrent, uint32 *pcMatched ) override;
	bool GetManifestGIDs( HDepotBuild hBuild, GID_t *pgidBaseline, GID_t *pgidNew, bool *pbPreviousReused ) override;
	HDepotBuild FinishAppBuild(
		AppId_t unAppID, uint32 unBuildID, const char *pchBetaKey, bool bSetLive, uint32 cSkipDepots ) override;
	HDepotBuild VerifyChunkStore( AppId_t unAppID, DepotId_t unDepotID, const char *pchChunkStoreFile ) override;
	HDepotBuild StartUploadTest( uint32 cubTotal, uint32 cubPerMessage ) override;

	// The open handle of this depot's build, finished or not; or 0.
	HDepotBuild FindDepotBuildHandle( DepotId_t unDepotID ) const;

	// Returns the EDepotFileFlag bits of words like "readonly,hidden", in any case. Other words are ignored.
	static uint32 ParseFileAttributes( const char *pchAttributes );

	void Validate( CValidator &validator, const char *pchName );

private:
	void OnAccountChanged( CTavokID ) override {}  // the caller closes its handles
	HDepotBuild IssueHandle( CRefPtr< CDepotBuilderItem > pItem );
	bool BCloseEndedBuild( DepotId_t unDepotID );  // false while the depot's build goes on
	HDepotBuild StartItem( CDepotBuilderItem *pNewItem, const char *pchJobName );

	template < class TItem >
	TItem *FindItem( HDepotBuild hBuild ) const;

	CUser *const m_pUser;
	HDepotBuild m_nLastBuildHandle = 0;
	CUtlMap< HDepotBuild, CRefPtr< CDepotBuilderItem > > m_MapActiveDepotActions;
};

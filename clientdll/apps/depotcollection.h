#pragma once

// The files of a whole build: the manifests of its depots, joined. Where two depots hold one path, the later depot wins.
//
//	if ( !m_target.BInit( pUser, vecDepots, true, &strError ) )
//		return false;
//	m_target.GetAllFileMappings( &vecFiles );
//	...
//	m_target.Shutdown();
//
// Files are matched by the digests of their names, so collections with encrypted names work too. The pointers stay
// valid until Shutdown. BInit and Shutdown belong to the main loop; any thread may read in between.

#include "clientdll/apps/depotinfo.h"
#include "core1/checksum_sha1.h"

class CContentManifest;
class CManifestFileMapping;
class CTavokClientApp;
class CUser;
class CUtlString;

class CDepotCollection
{
public:
	CDepotCollection() = default;
	~CDepotCollection();  // asserts if Shutdown has not been called
	CDepotCollection( const CDepotCollection & ) = delete;
	CDepotCollection &operator=( const CDepotCollection & ) = delete;

	// Takes the manifests from the application manager's cache, without waiting. The user is needed only for the keys
	// that decrypt the names. After a failure the collection is empty, and *pstrError (optional) names the manifest.
	[[nodiscard]] bool BInit(
		CUser *pUser, const CUtlVector< DepotInfo_s > &vecDepots, bool bDecryptFilenames, CUtlString *pstrError );

	// Depots may spell the same folder in different ways, but on the disk it has one name: the spelling of the first depot.
	// This changes the names in the cached manifests, for everybody who uses them.
	void UnifyFolders();

	// Releases the manifests. It may be called on an empty collection.
	void Shutdown();

	const CUtlVector< DepotInfo_s > &GetDepots() const { return m_vecDepots; }
	CContentManifest *GetManifest( DepotId_t unDepotID ) const;  // NULL for a depot that is not in the build

	// This collection's file with a path, or NULL. The path is that of a file from any manifest, or is given by its digest.
	const CManifestFileMapping *FindFileMapping( const CManifestFileMapping *pFile ) const;
	const CManifestFileMapping *FindFileMapping( const CSHA &shaName ) const;

	// Both append files to the vector, and return the sum of their sizes. GetAllFileMappings appends all files, in the order of
	// their names' digests. GetDepotFileMappings appends the files that come from one depot, in the order of its manifest.
	uint64 GetAllFileMappings( CUtlVector< const CManifestFileMapping * > *pvecFiles ) const;
	uint64 GetDepotFileMappings( DepotId_t unDepotID, CUtlVector< const CManifestFileMapping * > *pvecFiles ) const;

	// The size with each path counted once. *pcubManifests (optional) receives the sum over the manifests.
	uint64 GetTotalSize( uint64 *pcubManifests = NULL ) const;

	void Validate( CValidator &validator, const char *pchName );

private:
	struct File_t
	{
		CSHA m_SHAName;  // a copy, so that sorting and searching stay within the vector
		int m_iDepot;
		const CManifestFileMapping *m_pFile;
	};

	const char *AddDepot( CUser *pUser, const DepotInfo_s &depot, bool bDecryptFilenames );
	void IndexFiles();

	CUtlVector< DepotInfo_s > m_vecDepots;
	CUtlVector< CContentManifest * > m_vecManifests;  // one for each depot, with a reference
	CUtlVector< File_t > m_vecFiles;                  // by digest
	uint64 m_cubTotalSize = 0;
};

// Tells which files an app may remove from its install folder. The files of other apps in the same folder must stay. If a
// manifest of such an app is lost, all files must stay.
class CFilesOfOtherApps
{
public:
	// Call Shutdown before the object is destroyed, as for a CDepotCollection. Between Init and Shutdown, any thread may use
	// the other functions.
	void Init( const CTavokClientApp &app );
	void Shutdown() { m_depots.Shutdown(); }

	bool BAreKnown() const { return m_bKnown; }
	bool BMayRemove( const CSHA &shaName ) const { return m_bKnown && !m_depots.FindFileMapping( shaName ); }

	void Validate( CValidator &validator, const char *pchName ) { m_depots.Validate( validator, pchName ); }

private:
	CDepotCollection m_depots;
	bool m_bKnown = false;
};

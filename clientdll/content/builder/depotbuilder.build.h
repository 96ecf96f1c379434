#pragma once

// The build of one depot. Its steps run in one job, in this order, and the first that fails ends the build:
//
//	depotbuilder.config.cpp     the configuration file, read before the job starts
//	depotbuilder.listing.cpp    which local files go where in the depot
//	depotbuilder.chunking.cpp   the previous manifest ("baseline"), the chunks, and the new manifest
//	depotbuilder.upload.cpp     the local content server, and the upload
//
// Whatever grows with the number of files runs on a pool thread while the job waits. Meanwhile the main loop only calls
// the getters, and those read nothing that such a thread writes.

#include "clientdll/content/builder/chunkfinder.h"
#include "clientdll/content/builder/depotbuilder.items.h"
#include "core1/filestream.h"

namespace pcrecpp
{
class RE;
}

// Writes the regular expression for a text with '*' and '?'. The destination needs twice the text's size.
void ConvertWildcardStringToRegexString( const char *pchWildcard, char *pchRegex, uint32 cubRegex );

// Returns the path with one chSeparator for each run of slashes of either kind.
CUtlString WithSingleSeparators( const char *pchPath, char chSeparator = '/' );

// A path with wildcards. It must match a whole path, case matters, and '*' also matches separators.
class CWildcardPath
{
public:
	explicit CWildcardPath( const char *pchWildcard );
	CWildcardPath( CWildcardPath && );
	~CWildcardPath();

	bool BMatches( const char *pchPath ) const;

private:
	std::unique_ptr< pcrecpp::RE > m_pRegex;
};

class CDepotBuild final : public CMDSItem
{
public:
	CDepotBuild( CUser *pUser, DepotId_t unDepotID, const char *pchOutputFolder );
	~CDepotBuild() override;

	// The local paths are absolute, and may have wildcards; in a mapping only the last element counts as a pattern.
	void AddFileMapping( const char *pchLocalPath, const char *pchDepotPath, bool bRecursive );
	void AddFileExclusion( const char *pchLocalPath );
	void AddFileProperties( const char *pchLocalPath, uint32 unAttributes );

	// Starts the job. A second call asserts and returns false.
	bool StartBuild( uint32 unFlags, const char *pchLocalCSPath, uint32 unBuildID );

	DepotId_t GetDepotID() const { return m_uDepotID; }
	uint32 GetPercentComplete() const override { return m_unPercentComplete; }  // of the chunking
	uint32 GetCurrentChunkCount() const { return m_nCurrentChunks; }
	uint32 GetMatchedChunkCount() const { return m_nMatchedChunks; }
	GID_t GetBaselineManifestGID() const { return m_BaselineManifest.GetManifestGID(); }
	GID_t GetFinalManifestGID() const { return m_FinalManifest.GetManifestGID(); }
	bool BWasPreviousManifestReused() const { return m_bPreviousManifestReused; }

	// Appends a line to the build's log file. The first line replaces an older file. Any thread may call it.
	void Log( const char *pchFormat, ... ) PRINTF_FORMAT( 2, 3 );

private:
	struct DepotFileMapping_t
	{
		CUtlString m_strLocalFolder;
		CUtlString m_strFilePattern;
		CUtlString m_strDepotPath;
		bool m_bRecursive;
	};

	struct DepotFileProperties_t
	{
		CWildcardPath m_path;
		uint32 m_unAttributes;
	};

	struct DepotBuildFile_t
	{
		CUtlString m_strFullLocalPath;  // with '/'
		CUtlString m_strDepotPath;      // with '\'
		uint64 m_ulSize = 0;
		uint32 m_unFlags = 0;  // EDepotFileFlag bits
	};

	struct LocalCSSync_t;

	void YieldingRun() override;
	void OnJobEnded() override;
	bool BYieldingRunSteps();

	// Logs the line, and returns false.
	bool BFail( const char *pchFormat, ... ) PRINTF_FORMAT( 2, 3 );
	void LogV( const char *pchFormat, va_list args ) PRINTF_FORMAT( 2, 0 );

	bool BIsForLocalCS() const { return !m_strLocalCSPath.IsEmpty(); }
	CUtlString GetChunkStorePath() const;

	bool BBuildFileListing();
	bool BAddFilesForMapping( const char *pchLocalFolder, const char *pchFilePattern, const char *pchDepotPath, bool bRecursive );
	bool BAddToListing( const DepotBuildFile_t &file );
	bool BIsExcluded( const char *pchLocalPath ) const;
	uint32 GetAttributes( const char *pchLocalPath ) const;

	bool BYieldingGetOldManifestAndInitChunkFinder();
	bool BInitChunkFinder( uint32 cubChunk );
	bool BYieldingChunkFiles();
	bool BBuildManifest();  // pauses the job
	bool BFillManifest();
	bool BAddToManifest( const DepotBuildFile_t &file );
	void LogChangesToBaseline();

	bool BYieldingSyncLocalContentServer();
	bool BSyncLocalChunk( const CSHA &sha, LocalCSSync_t &sync );
	bool BWriteLocalChunk( const CSHA &sha, const char *pchPath, LocalCSSync_t &sync );
	bool BYieldingUploadManifestAndChunks();
	bool BYieldingWaitToTryAgain( CSTime &stLastProgress );
	bool BYieldingUploadWithRetries( GID_t *pgidManifest, uint64 *pcubUploaded );
	bool BYieldingKeepFinalManifest( GID_t gidManifest );
	bool BWriteFinalManifest();

	const DepotId_t m_uDepotID;
	const CUtlString m_strOutputFolder;
	CFileWriter m_BuildLog;

	std::vector< DepotFileMapping_t > m_vecFileMappings;
	std::vector< CWildcardPath > m_vecFileExclusions;
	std::vector< DepotFileProperties_t > m_vecFileProperties;

	// StartBuild sets these.
	bool m_bMakePublic = false;
	bool m_bPreview = false;
	bool m_bNoBaseline = false;
	bool m_bListFilesOnly = false;
	CUtlString m_strLocalCSPath;
	uint32 m_unBuildID = k_unBuildIDInvalid;

	CUtlDict< DepotBuildFile_t > m_mapFileListing;  // by depot path, without regard to case or a leading ".\"
	CUtlBuffer m_bufDepotKey;
	CContentManifest m_BaselineManifest;  // empty if the depot has none
	CContentManifest m_Manifest;
	CContentManifest m_FinalManifest;  // m_Manifest as the service has stored it: with id, stored sizes and signature

	std::unique_ptr< CChunkHashTable > m_pChunkHashTable;
	KnownChunkSet_t m_setKnownChunks;
	KnownChunkSet_t m_setNewChunks;
	std::unique_ptr< CChunkFinder > m_pChunkFinder;  // while it lives, it has the chunk store open for writing
	CChunkDataStore m_ChunkStore;                    // for reading, afterwards

	uint32 m_unPercentComplete = 0;
	uint32 m_nCurrentChunks = 0;
	uint32 m_nMatchedChunks = 0;
	bool m_bPreviousManifestReused = false;
};

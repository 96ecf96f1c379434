#pragma once

// A manifest lists the files of one build of a depot. Each file is a run of chunks, and a chunk is known by the SHA-1 of
// its bytes. An update compares two manifests, and fetches only the chunks that it cannot find on disk.
//
//	const ClientKey_t key = GetManifestKey( eUniverse );
//	if ( !pManifest->BThreadedLoadFromCompressedBuffer( bufReply, &key ) || !pManifest->BIs( unDepotID, gidManifest ) )
//		return false;
//	pManifest->SetEncryptionKey( bufDepotKey );
//	if ( !pManifest->BDecryptFilenames() )
//		return false;
//	for ( const CManifestFileMapping *pFile : pManifest->GetFileMappings() )
//		Install( pFile->GetPathIn( pchInstallFolder ), pFile->m_vecChunks );
//
// A manifest is either loaded, or built with AddFile and AddChunk and then finalized. After that these rules hold:
//
//  - A clear name never leaves its folder. A manifest with a name like "..\x" does not load, or does not decrypt.
//  - Pointers to files and chunks stay valid until the manifest is destroyed or loaded again.
//  - Nothing checks that a file's chunks cover it. That is the caller's test.
//
// A manifest belongs to one thread; other threads may read its file mappings. The bytes are described in
// docs/formats.md. For the chunks themselves, see chunkdatastore.h.

#include "clientdll/content/depotkey.h"
#include "core1/checksum_sha1.h"
#include "core1/utlbuffer.h"
#include "core1/utlhashmap.h"
#include "public/core1/utlrbtree.h"
#include "public/core1/utlstring.h"
#include "public/core1/utlvector.h"
#include "public/tavoktypes.h"

#include <string>
#include <unordered_map>

struct ClientKey_t;

constexpr int k_nManifestVersion = 5;

enum EDepotFileFlag : uint32
{
	k_EDepotFileFlagUserConfig = 0x01,
	k_EDepotFileFlagVersionedUserConfig = 0x02,
	k_EDepotFileFlagEncrypted = 0x04,
	k_EDepotFileFlagReadOnly = 0x08,
	k_EDepotFileFlagHidden = 0x10,
	k_EDepotFileFlagExecutable = 0x20,
	k_EDepotFileFlagDirectory = 0x40,
	k_EDepotFileFlagCustomExecutable = 0x80,
};

// One chunk at one position of a file. A manifest stores these bytes as they are.
#pragma pack( push, 4 )
class CManifestChunkData
{
public:
	CSHA m_SHA;
	uint32 m_unCRC = 0;  // the rolling sum of core1/checksum_adler.h
	uint64 m_ulOffset = 0;
	uint32 m_unOriginalSize = 0;
	uint32 m_unCompressedSize = 0;  // as stored and served: compressed, then encrypted
};
#pragma pack( pop )
static_assert( sizeof( CManifestChunkData ) == 40 );

// Orders chunks by digest. A set with this order can also be searched with a digest.
struct CChunkSHALess
{
	static const CSHA &Of( const CSHA &sha ) { return sha; }
	static const CSHA &Of( const CManifestChunkData &chunk ) { return chunk.m_SHA; }
	static const CSHA &Of( const CManifestChunkData *pChunk ) { return pChunk->m_SHA; }
	bool operator()( const auto &lhs, const auto &rhs ) const { return Of( lhs ) < Of( rhs ); }
};
using ManifestChunkSet_t = CUtlRBTree< const CManifestChunkData *, int, CChunkSHALess >;

// One file or folder of a manifest.
class CManifestFileMapping
{
public:
	const char *GetName() const { return m_strName.Get(); }
	uint64 GetSize() const { return m_cubSize; }
	uint32 GetFlags() const { return m_unFlags; }
	bool BIsDirectory() const { return m_unFlags & k_EDepotFileFlagDirectory; }

	// Whether this is configuration that the user may have edited. It is deleted only with the whole folder. With UserConfig it
	// is never replaced either. With VersionedUserConfig, updates and repairs replace it as they do any other file.
	bool BMayBeEdited() const { return m_unFlags & ( k_EDepotFileFlagUserConfig | k_EDepotFileFlagVersionedUserConfig ); }

	int GetChunkCount() const { return m_vecChunks.Count(); }

	// The folder, a slash and the name, with '/' as the name's separator: the form that the "Exact" file functions take.
	CUtlString GetPathIn( const char *pchFolder ) const;

	// These two search by halving, so the manifest must be loaded or finalized. A file may hold one chunk at several
	// offsets: FindChunkBySHA returns the lowest or NULL, and GetAllChunksBySHA replaces the vector's contents with all.
	const CManifestChunkData *FindChunkBySHA( const CSHA &sha ) const;
	void GetAllChunksBySHA( const CSHA &sha, CUtlVector< const CManifestChunkData * > &vecChunks ) const;

	// Replaces the vector's contents.
	void GetChunksSortedByOffset( CUtlVector< const CManifestChunkData * > &vecChunks ) const;

	void Validate( CValidator &validator, const char *pchName );

	CUtlString m_strName;  // relative to the depot, with '\' as separator; Base64 while the manifest's names are encrypted
	uint64 m_cubSize = 0;
	uint32 m_unFlags = 0;  // EDepotFileFlag bits
	CSHA m_SHAContent;
	CSHA m_SHAName;  // CContentManifest::GetNameDigest of the clear name; known even while the name is encrypted
	CUtlVector< CManifestChunkData > m_vecChunks;  // by digest, then offset, once the manifest is loaded or finalized
};

class CContentManifest
{
public:
	CContentManifest() = default;
	~CContentManifest();
	CContentManifest( const CContentManifest & ) = delete;
	CContentManifest &operator=( const CContentManifest & ) = delete;

	// These replace the manifest's contents, but not its encryption key. After a failure it is unchanged.
	//
	// With pVerifyKey the manifest must be signed by that key, and an empty key fails every manifest. Pass NULL only for
	// local files. A signature does not say which manifest this is: ask BIs.
	[[nodiscard]] bool BLoadFromCompressedBuffer( const void *pubData, uint32 cubData, const ClientKey_t *pVerifyKey );
	[[nodiscard]] bool BLoadFromFile( const char *pchPath, const ClientKey_t *pVerifyKey );

	// Writes the serialized form, replacing the file atomically and creating its folders.
	[[nodiscard]] bool BSaveToFile( const char *pchPath ) const;

	// The BThreaded functions are for the main loop. In a job they work on a pool thread while the job waits; otherwise at
	// once. The thread works on copies, so the arguments may lie on the job's stack. A buffer's data ends at max-put.
	[[nodiscard]] bool BThreadedLoadFromCompressedBuffer( const CUtlBuffer &bufCompressed, const ClientKey_t *pVerifyKey );
	[[nodiscard]] bool BThreadedLoadFromFile( const char *pchPath, const ClientKey_t *pVerifyKey );
	[[nodiscard]] bool BThreadedSaveToFile( const char *pchPath ) const;

	// The bytes that the manifest was loaded from or finalized to. Decrypting the names does not change them. Empty for
	// any version but k_nManifestVersion.
	const CUtlBuffer &GetSerializedManifest( int nVersion ) const;

	DepotId_t GetDepotID() const { return m_unDepotID; }
	GID_t GetManifestGID() const { return m_GID; }
	bool BIs( DepotId_t unDepotID, GID_t gid ) const { return m_unDepotID == unDepotID && m_GID == gid; }
	uint64 GetTotalSize() const { return m_cubTotalSize; }  // the sum of the files' sizes
	bool BIsFinalized() const { return m_bIsFinalized; }    // also true for a loaded manifest

	// The depot's key of 32 bytes, for the file names. BGetEncryptionKey appends it, or returns false if there is none.
	void SetEncryptionKey( const CUtlBuffer &bufKey );
	bool BGetEncryptionKey( CUtlBuffer *pbufKey ) const;

	// Decrypts all names or none. Returns true if the names are clear afterwards.
	[[nodiscard]] bool BDecryptFilenames();
	bool BAreFilenamesEncrypted() const { return m_bFilenamesEncrypted; }

	// Manifests of one build may spell a folder in different ways. The map leads from a folder's name in lower case to the
	// spelling that all manifests should use. This changes the folders in the clear names to that spelling, and adds new
	// folders to the map. The serialized form does not change.
	using FolderSpellings_t = std::unordered_map< std::string, std::string >;
	void UnifyFolders( FolderSpellings_t *pmapSpellings );

	// The files in the order of their names, without regard to case.
	const CUtlVector< const CManifestFileMapping * > &GetFileMappings() const;
	int GetFileMappingCount() const { return m_vecFiles.Count(); }
	const CManifestFileMapping *GetFirstFileMapping( int *piIterator ) const;  // NULL at the end
	const CManifestFileMapping *GetNextFileMapping( int *piIterator ) const;

	// Finds a file by its clear name, in any case and with either slash, or returns NULL. This takes constant time, and
	// works while the names are encrypted.
	const CManifestFileMapping *FindFileMapping( const char *pchName ) const;
	const CManifestFileMapping *FindFileMappingByNameDigest( const CSHA &shaName ) const;

	// Returns one record of the chunk from any file, or NULL. The first call builds an index.
	const CManifestChunkData *FindChunkBySHA( const CSHA &sha ) const;

	// Adds one record for each digest that the set lacks.
	void GetUniqueChunks( ManifestChunkSet_t &setChunks ) const;

	// Writes a table of the files, for people to read.
	[[nodiscard]] bool BWriteTextSummary( const char *pchPath ) const;

	// The remaining functions build a new manifest, and assert once it is finalized.
	void SetDepotID( DepotId_t unDepotID );
	void SetManifestGID( GID_t gid );
	void SetCreationTime( RTime32 rtCreated );

	// Returns NULL if the name is not valid or is there already, in any case.
	CManifestFileMapping *AddFile( const char *pchName, uint64 cubSize, uint32 unFlags, const CSHA &shaContent );

	// Returns false unless the chunk is the file's first, or begins where the previous one ends.
	[[nodiscard]] bool AddChunk(
		CManifestFileMapping *pFile, const CSHA &sha, uint32 unCRC, uint64 ulOffset, uint32 cubOriginal, uint32 cubCompressed );

	// Builds the serialized form, and signs it if a private key is passed. If an encryption key is set, the names are
	// encrypted, in memory too. While the threaded form waits, the manifest is empty.
	[[nodiscard]] bool BFinalizeManifest( int nVersion, const ClientKey_t *pSigningKey );
	[[nodiscard]] bool BThreadedFinalizeManifest( int nVersion, const ClientKey_t *pSigningKey );

	// A valid name has 1 to 4,095 characters, is relative, has '\' as its only separator, and has no ".." component, no
	// doubled separator, no NUL and none of : * ? " < > |
	static bool BIsValidFileName( std::string_view name );

	// The SHA-1 of the name with '\' as separator and A to Z in lower case.
	static CSHA GetNameDigest( std::string_view name );

	void Validate( CValidator &validator, const char *pchName );

private:
	class CReader;
	class CWriter;
	class CThreadedCall;

	void SwapContents( CContentManifest &other );  // all but the encryption key
	CManifestFileMapping *AddFileMapping( const CSHA &shaName, uint64 cubSize );
	const CUtlVector< const CManifestChunkData * > &GetChunkIndex() const;

	DepotId_t m_unDepotID = 0;
	GID_t m_GID = 0;
	RTime32 m_RTime32CreationTime = 0;
	bool m_bIsFinalized = false;
	bool m_bFilenamesEncrypted = false;
	uint64 m_cubTotalSize = 0;
	CDepotKey m_key;
	CUtlBuffer m_bufSerialized;

	CUtlHashMap< CSHA, CManifestFileMapping * > m_mapFilesByNameDigest;  // owns the files
	mutable CUtlVector< const CManifestFileMapping * > m_vecFiles;       // sorted when it is next handed out
	mutable bool m_bFilesSorted = true;
	mutable CUtlVector< const CManifestChunkData * > m_vecChunkIndex;  // one record a digest, sorted; empty until needed
};

// The public key that signs a universe's manifests, from the settings of common/settings/deployment.h. The record is
// empty if the setting holds no key. ClientKey_t is in common/net/netfilter.h.
ClientKey_t GetManifestKey( EUniverse eUniverse );

#pragma once

// The disk cache of user-generated content (UGC): files that users have shared, each named by a handle. An account has
// up to three folders for a handle, below "userdata/ACCOUNT/ugc":
//
//	download/HANDLE/      a download in progress. A large file grows there as "NAME.download".
//	referenced/HANDLE/    the complete file. A folder gets here only by being renamed, so it is never half-written.
//	temp/HANDLE/          a complete file that was put aside. It is moved back when it is needed.
//
// Each of these folders holds the file and "data.vdf", which has the file's name, app and creator. The functions that use the
// disk block, so jobs call them on a work thread.

#include "core1/filestream.h"
#include "core1/utlbuffer.h"
#include "public/core1/utlstring.h"
#include "public/core1/utlvector.h"
#include "public/tavokid.h"

// One complete file: in memory if m_bufContents has any bytes, and otherwise on the disk.
struct DownloadedUGC_t
{
	bool BIsInMemory() const { return m_bufContents.TellPut() != 0; }
	int64 GetSize() const { return BIsInMemory() ? m_bufContents.TellPut() : m_cubOnDisk; }

	// Copies up to cubData bytes, and returns how many. A file on the disk must have been opened.
	uint32 Read( void *pvData, uint32 cubData, uint32 unOffset );

	void Validate( CValidator &validator, const char *pchName );

	UGCHandle_t m_hUGC = k_UGCHandleInvalid;
	AppId_t m_nAppID = 0;
	CUtlString m_sFileName;  // relative to the handle's folder
	CTavokID m_idCreator;
	CUtlBuffer m_bufContents;
	CFileReader m_FileReader;
	int64 m_cubOnDisk = 0;
	CUtlVector< HTavokPipe > m_vecReaders;  // the processes that have been told of it, and have not read its end
};

// Whether a name stays inside the handle's folder and is not that of the metadata. Both slashes separate folders.
bool BIsSafeUGCFileName( std::string_view name );

// Makes the local name from the one that the service gives: repairs its UTF-8 and drops a root such as "%GameInstall%".
// Returns false if the result is not safe.
[[nodiscard]] bool BGetLocalUGCFileName( const char *pchServedName, CUtlString *psName );

// The text of "data.vdf". Reading fails if the name is not safe.
[[nodiscard]] bool BWriteUGCMetadataText( const DownloadedUGC_t &ugc, CUtlBuffer &bufText );
[[nodiscard]] bool BReadUGCMetadataText( CUtlBuffer &bufText, DownloadedUGC_t *pUGC );

// Each path ends with a slash.
CUtlString GetUGCReferencedFolder( uint32 unAccountID, UGCHandle_t hUGC );
CUtlString GetUGCTempFolder( uint32 unAccountID, UGCHandle_t hUGC );
CUtlString GetUGCDownloadFolder( uint32 unAccountID, UGCHandle_t hUGC );

// Fills the record from the referenced folder, or else from the temp folder, and opens its file. The file's size and
// contents are not checked.
[[nodiscard]] bool BLoadCachedUGC( uint32 unAccountID, UGCHandle_t hUGC, DownloadedUGC_t *pUGC );

// Opens the record's file in the referenced folder.
[[nodiscard]] bool BOpenReferencedUGC( uint32 unAccountID, DownloadedUGC_t *pUGC );

// Returns whether the handle has a referenced folder, after moving its temp folder there if necessary.
bool BRestoreUGCFromTemp( uint32 unAccountID, UGCHandle_t hUGC );

// The steps of a download, in their order. A file that is in memory needs only the last two.

[[nodiscard]] bool BWriteUGCMetadata( uint32 unAccountID, const DownloadedUGC_t &ugc );

// Opens "NAME.download" at its end. If it is longer than cubTotal it cannot be a part of this file, and is emptied.
[[nodiscard]] bool BOpenPartialUGC( uint32 unAccountID, const DownloadedUGC_t &ugc, uint32 cubTotal, CFileWriter *pWriter );

// Puts the metadata and the file, from memory or from "NAME.download", into the download folder. A failure deletes the folder.
[[nodiscard]] bool BFinishUGCDownload( uint32 unAccountID, const DownloadedUGC_t &ugc );

// Makes the download folder the referenced one. Without a download folder, returns whether there is a referenced one.
[[nodiscard]] bool BPromoteDownloadedUGC( uint32 unAccountID, UGCHandle_t hUGC );

#pragma once

// The records of a user's screenshots, and their text form, the file "screenshots.vdf" (docs/formats.md). Nothing here
// touches the user, the engine or the disk.

#include "clientdll/cloud/remotestoragenames.h"
#include "public/core1/utlmap.h"
#include "public/core1/utlvector.h"
#include "public/callbacks/screenshots.h"

class CUtlBuffer;

// Names below the library's cloud folder: "GAME/screenshots/FILE" and "GAME/screenshots/thumbnails/FILE". An empty file
// name gives the folder.
CUtlString ScreenshotCloudName( CGameID gameID, const char *pchFile, bool bThumbnail );

// One screenshot.
struct ScreenshotUploadData_t
{
	static constexpr int32 k_nDefaultPermissions = 2;

	bool BUploaded() const { return m_hUploadedScreenshot != k_hUploadedScreenshotInvalid; }
	const char *GetFileName() const;  // without folders
	void Validate( CValidator &validator, const char *pchName );

	CRemoteStorageFilename m_strFilename;
	CRemoteStorageFilename m_strThumbname;

	// The files that a game gave to AddScreenshotToLibrary. Deleting the screenshot deletes them too.
	CUtlString m_strExternalFilename;
	CUtlString m_strExternalThumbname;

	bool m_bImported = false;  // the library has written, or has checked for, its own image and thumbnail
	int32 m_nWidth = -1;
	int32 m_nHeight = -1;
	CGameID m_gameID;
	RTime32 m_rtimeCreated = 0;
	CUtlString m_strCaption;
	int32 m_nPermissions = k_nDefaultPermissions;  // only the service interprets it
	uint64 m_hUploadedScreenshot = k_hUploadedScreenshotInvalid;
	CUtlString m_strLocation;
	CCopyableUtlVector< CTavokID > m_vecTaggedUsers;
	bool m_bSpoiler = false;
};

using ScreenshotList_t = CUtlVector< ScreenshotUploadData_t >;

// A pointer to a record or a list is valid until the next insertion or removal; in a job, that means until the next wait.
class CScreenshotIndex
{
public:
	// Games are numbered in the order in which they got their first screenshot. A game stays when its list becomes empty.
	int GetGameCount() const { return m_mapLocalScreenshots.Count(); }
	const ScreenshotList_t *GetListOfGame( int iGame ) const;

	// The list is sorted by m_strFilename. Returns NULL for a game that never had a screenshot.
	const ScreenshotList_t *GetLocalScreenshotsForGame( CGameID gameID ) const;

	// These take a file name without folders.
	ScreenshotUploadData_t *Find( CGameID gameID, const char *pchFile );
	bool BRemove( CGameID gameID, const char *pchFile );

	// The record goes into the list of its own game, after any records of the same name.
	void Insert( ScreenshotUploadData_t screenshot );

	// The name of a mod or a shortcut, which the service does not know. Returns "" if there is none.
	const char *GetDisplayName( CGameID gameID ) const;
	void SetDisplayName( CGameID gameID, const char *pchName );

	// Adds all that the text holds, and repairs nothing. Returns false, with no change, if it does not parse.
	[[nodiscard]] bool BReadText( CUtlBuffer &bufText );
	[[nodiscard]] bool BWriteText( CUtlBuffer &bufText ) const;

	void Validate( CValidator &validator, const char *pchName );

private:
	// No entry is ever removed from these, so their indices count the entries in the order of arrival.
	CUtlMap< CGameID, ScreenshotList_t > m_mapLocalScreenshots;
	CUtlMap< CGameID, CUtlString > m_mapShortcutDisplayNames;
};

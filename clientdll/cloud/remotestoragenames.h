#pragma once

// A cloud file is named by an app, a root and a relative name. The root stands for a folder that differs between machines;
// CUserRemoteStorage::ResolvePath finds it.

#include "public/core1/utlstring.h"
#include "public/tavoktypes.h"

// The relative name of a cloud file. It is normalized on construction: single forward slashes, no leading slash, no "."
// or "..". A name comes from a game or a server, so check IsValid before using it in a path.
class CRemoteStorageFilename
{
public:
	static constexpr int k_cchMax = 199;

	CRemoteStorageFilename() = default;
	CRemoteStorageFilename( const char *pchName );  // NULL and "" give an empty name

	const char *Get() const { return m_sName.Get(); }

	bool IsValid() const { return m_bValidChars && m_bValidPath && !m_sName.IsEmpty(); }
	bool BHasValidChars() const { return m_bValidChars; }  // none of  : * " < > |
	bool BHasValidPath() const { return m_bValidPath; }    // not too long, and names something below the root

	// Names compare byte by byte. A string on either side is normalized first.
	bool operator==( const CRemoteStorageFilename &other ) const { return m_sName == other.m_sName; }
	std::strong_ordering operator<=>( const CRemoteStorageFilename &other ) const { return m_sName <=> other.m_sName; }

	void Validate( CValidator &validator, const char *pchName ) { m_sName.Validate( validator, pchName ); }

private:
	CUtlString m_sName;
	bool m_bValidPath = true;
	bool m_bValidChars = true;
};

struct RemoteFileCacheKey_t
{
	auto operator<=>( const RemoteFileCacheKey_t & ) const = default;
	void Validate( CValidator &validator, const char *pchName ) { m_sFileName.Validate( validator, pchName ); }

	AppId_t m_nAppID = k_uAppIdInvalid;
	ERemoteStorageFileRoot m_eFileRoot = k_ERemoteStorageFileRootInvalid;
	CRemoteStorageFilename m_sFileName;
};

inline bool BIsUsableFileRoot( ERemoteStorageFileRoot eRoot )
{
	return eRoot >= k_ERemoteStorageFileRootDefault && eRoot < k_ERemoteStorageFileRootMax;
}

// Messages carry root and name as one string: "%GameInstall%saves/a.sav". The default root has no prefix; a name that
// begins with '%' then gets a second '%'.
CUtlString FormatRootedFileName( ERemoteStorageFileRoot eRoot, const char *pchName );

// An unknown root name gives k_ERemoteStorageFileRootInvalid. *ppchName points into pchText, and is not normalized.
void ParseRootedFileName( const char *pchText, ERemoteStorageFileRoot *peRoot, const char **ppchName );

// The client itself and its user interfaces. They have no pipes of their own, and the user cannot turn their cloud off.
bool BIsClientUIAppID( AppId_t nAppID );

// The apps of BIsClientUIAppID, the screenshot library and the app of uploaded logs. A pipe that has registered as one of
// these cannot use cloud storage or the workshop as "the calling app".
bool BIsReservedClientAppID( AppId_t nAppID );

bool BIsScreenshotsAppID( AppId_t nAppID );
bool BIsClientLogsAppID( AppId_t nAppID );  // its files are only uploaded, and it has no cache file

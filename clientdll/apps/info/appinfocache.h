#pragma once

// What the service says about apps: their names, depots, launch options and so on. The engine keeps one cache for all
// its users, in memory and in "appcache/appinfo.vdf".
//
//	CAppData *pAppData = GTavokEngine().GetAppInfoCache().GetAppData( nAppID );  // asked for soon, if it is new
//	if ( pAppData->BIsCurrent() )
//		Show( pAppData->GetString( k_EAppInfoSectionCommon, "name" ) );
//
// The cache only holds records and knows which are out of date; productinfojobs.h fetches them. A record lives until
// the universe changes, but each answer replaces its trees: keep no pointer into one across a wait. Main-loop thread
// only. The file and the keys of the sections are described in docs/formats.md.

#include "core1/KeyValues.h"
#include "core1/checksum_sha1.h"
#include "public/core1/utlmap.h"
#include "public/core1/utlvector.h"
#include "public/tavoktypes.h"

#include <memory>
#include <string_view>

// The cache file stores these bits.
enum EAppDataFlags : uint32
{
	k_EAppDataFlagUnknown = 0x01,       // the service does not know the app
	k_EAppDataFlagPublicOnly = 0x02,    // only the public part of the info is held
	k_EAppDataFlagMissingToken = 0x04,  // the full info needs an access token
	k_EAppDataFlagTokenDenied = 0x08,
	k_EAppDataFlagOverridden = 0x10,  // the override file has values for the app
};

class CAppData
{
public:
	static constexpr int k_iFirstSection = k_EAppInfoSectionCommon;
	static constexpr int k_iLastSection = k_EAppInfoSectionCommunity;

	explicit CAppData( AppId_t nAppID ) : m_nAppID( nAppID ) {}

	AppId_t GetAppID() const { return m_nAppID; }
	uint32 GetChangeNumber() const { return m_unChangeNumber; }  // of the info held; 0 for none
	bool BHasInfo() const { return m_unChangeNumber != 0 || BHasFlag( k_EAppDataFlagOverridden ); }
	bool BIsUnknownToService() const { return BHasFlag( k_EAppDataFlagUnknown ); }

	// True if asking the service would bring nothing new, as far as the client has heard.
	bool BIsCurrent() const;

	// The section with the overrides applied, or NULL.
	KeyValues *GetSection( EAppInfoSection eSection ) const;

	// The value at a path inside a section. FindValue returns NULL and GetString returns "" if there is none.
	const char *FindValue( EAppInfoSection eSection, const char *pchPath ) const;
	const char *GetString( EAppInfoSection eSection, const char *pchPath ) const;
	AppId_t GetParentAppID() const;  // 0 for none
	EAppReleaseState GetReleaseState() const;

	// The rest is for the jobs that fetch info.

	bool BHasFlag( EAppDataFlags eFlag ) const { return m_unFlags & eFlag; }
	uint64 GetAccessToken() const { return m_ulAccessToken; }

	// The checksum of the section as the service sent it. Returns false if the section is not held.
	bool BGetSectionCRC( int iSection, uint32 *punCRC ) const;

	void SetUnknownToService();
	void SetAccessToken( uint64 ulToken, bool bDenied );
	void SetAccess( bool bMissingToken, bool bPublicOnly );

	// Compares the digest of the service's current info with this record's. If they are equal, stores the change number and
	// returns true. Otherwise marks the record as out of date.
	bool BConfirm( uint32 unChangeNumber, const CSHA &sha );

	// Replaces all sections by those of a KeyValues text. Returns false, and changes nothing, if the text is damaged or
	// names another app or change.
	[[nodiscard]] bool BReplaceFromText( std::string_view text, uint32 unChangeNumber, const CSHA &sha );

	// For the older protocol: replaces the given sections, which are binary KeyValues, and keeps the others. Returns
	// false, and changes nothing, if one is damaged.
	struct SectionBytes_t
	{
		uint32 m_iSection;
		std::string_view m_bytes;
	};
	[[nodiscard]] bool BUpdateSections( const CUtlVector< SectionBytes_t > &vecSections, uint32 unChangeNumber );

	void Validate( CValidator &validator, const char *pchName );

private:
	friend class CAppInfoCache;

	struct Section_t
	{
		std::unique_ptr< KeyValues > m_pkv;  // as the service sent it
		uint32 m_unCRC = 0;
		std::unique_ptr< KeyValues > m_pkvOverridden;  // a copy, so that overrides never reach the cache file
	};

	static bool BIsSection( uint32 iSection ) { return iSection >= k_iFirstSection && iSection <= k_iLastSection; }
	void SetFlag( EAppDataFlags eFlag, bool bSet );
	void SetSection( int iSection, std::unique_ptr< KeyValues > pkv );
	void OnInfoReplaced( uint32 unChangeNumber, const CSHA &sha );
	void SetOverrides( const KeyValues *pkvOverrides );
	void ApplyOverrides();
	bool BNeedsRequest() const { return m_bRequested || ( !m_bTried && !BIsCurrent() ); }
	bool BReadFromCache( CUtlBuffer &buf );
	void WriteToCache( CUtlBuffer &buf ) const;

	const AppId_t m_nAppID;
	uint32 m_unFlags = 0;
	uint32 m_unChangeNumber = 0;
	uint32 m_unWantedChangeNumber = 0;  // the latest that the client has heard of
	uint64 m_ulAccessToken = 0;
	CSHA m_SHA;
	Section_t m_rgSections[k_iLastSection + 1];
	std::unique_ptr< KeyValues > m_pkvOverrides;  // this app's part of the override file

	bool m_bRequested = false;  // a host wants the service asked, even if the record seems current
	bool m_bTried = false;      // a job has asked since the record last went out of date
};

class CAppInfoCache
{
public:
	using AppMap_t = CUtlMap< AppId_t, std::unique_ptr< CAppData > >;

	// Never returns NULL. A new record is empty, and is asked for in one of the next frames.
	CAppData *GetAppData( AppId_t nAppID );
	CAppData *FindAppData( AppId_t nAppID ) const;      // NULL without a record
	CAppData *FindAppWithInfo( AppId_t nAppID ) const;  // also NULL for an empty one
	const AppMap_t &GetApps() const { return m_mapApps; }

	// NULL unless the app has info with this section.
	KeyValues *FindSection( AppId_t nAppID, EAppInfoSection eSection ) const;

	// Has every app without info or without its token asked for again. A new license may have changed the answer.
	void MarkUnknownAppsForUpdate();

	// Reads "config/appinfo_overrides.vdf" again. Returns false, and leaves no override, if it is missing or damaged.
	bool BReloadOverrides();

	// For the engine. Another universe replaces the records by those of its cache file.
	void SetUniverse( EUniverse eUniverse );
	void Release();
	void Validate( CValidator &validator, const char *pchName );

	// The rest is for the jobs that fetch info.

	// These ignore apps without a record. MarkChanged returns whether the info held is older than the change.
	bool MarkChanged( AppId_t nAppID, uint32 unChangeNumber );
	void MarkOutOfDate( AppId_t nAppID );
	void MarkAllOutOfDate();

	void MarkRequested( AppId_t nAppID );
	void ClearRequested();
	void ClearTried();
	bool BHasRequestedApps() const;
	bool BAllCurrent() const;

	// Whether BeginRequest would list any app. This is cheap enough for every frame.
	bool BNeedsRequest();

	// Lists the apps to ask for and, among them, the requested ones. They count as tried from now on, unless
	// UndoRequest is called.
	void BeginRequest( CUtlVector< AppId_t > &vecApps, CUtlVector< AppId_t > &vecRequested );
	void UndoRequest( const CUtlVector< AppId_t > &vecApps );

	// Like FindAppData, for a caller that will change the record.
	CAppData *EditAppData( AppId_t nAppID );

	// Returns true if the file is up to date afterwards. With thousands of apps this takes longer than a frame, so a job that
	// calls it pauses in between.
	bool BYieldingSaveIfChanged();

	// The bytes of the cache file. After a failed read the cache is empty.
	[[nodiscard]] bool BReadFromBuffer( CUtlBuffer &buf, EUniverse eUniverse );
	void WriteToBuffer( CUtlBuffer &buf, EUniverse eUniverse ) const;

private:
	void OnRecordChanged();
	void SetWantedChangeNumber( CAppData &app, uint32 unChangeNumber );
	bool BAnyApp( bool ( *pfnMatches )( const CAppData & ) ) const;

	AppMap_t m_mapApps;
	EUniverse m_eUniverse = k_EUniverseInvalid;
	uint32 m_cChanges = 0;
	uint32 m_cChangesSaved = 0;  // how many of them the file has
	bool m_bMayNeedRequest = false;
};

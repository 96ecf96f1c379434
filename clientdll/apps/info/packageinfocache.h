#pragma once

// What the service says about packages. A package is what a license grants: a set of apps and depots. The engine keeps
// one cache for all its users, in memory and in "appcache/packageinfo.vdf". It works like appinfocache.h.

#include "core1/KeyValues.h"
#include "core1/checksum_sha1.h"
#include "core1/utlhashmap.h"
#include "public/core1/utlvector.h"
#include "public/tavoktypes.h"

#include <memory>
#include <string_view>

class CPackageInfo
{
public:
	uint32 GetChangeNumber() const { return m_unChangeNumber; }  // of the info held; 0 for none
	bool BHasInfo() const { return m_unChangeNumber != 0; }
	bool BIsCurrent() const { return BHasInfo() && m_unChangeNumber >= m_unLatestChangeNumber; }
	bool BIsUnknownToService() const { return m_bUnknownToService; }  // asked about again after each change list

	// The whole tree; an empty one without info.
	const KeyValues &GetKeyValues() const { return m_kv; }
	const char *GetName() { return m_kv.GetString( "name" ); }
	uint32 GetBillingType() const { return m_kv.GetInt( "billingtype" ); }
	uint32 GetLicenseType() const { return m_kv.GetInt( "licensetype" ); }
	uint32 GetStatus() const { return m_kv.GetInt( "status" ); }
	uint32 GetValue( int iValue ) const;  // three further numbers, 0 to 2, which the client only passes on
	bool BRequiresShipping() const { return m_kv.GetBool( "requiresshipping" ); }

	// In ascending order.
	const CUtlVector< AppId_t > &GetAppIDs() const { return m_vecAppIDs; }
	const CUtlVector< DepotId_t > &GetDepotIDs() const { return m_vecDepotIDs; }
	bool BIncludes( uint32 unAppOrDepotID ) const;

	// For the jobs that fetch info.

	void SetUnknownToService() { m_bUnknownToService = true; }

	// Compares the digest of the service's current info with this record's. If they are equal, stores the change number and
	// returns true. Otherwise marks the record as out of date.
	bool BConfirm( uint32 unChangeNumber, const CSHA &sha );

	// Takes the service's bytes. Returns false, and changes nothing, if they are damaged.
	[[nodiscard]] bool BReplaceFromBuffer( std::string_view bytes, uint32 unChangeNumber, const CSHA &sha );

	void Validate( CValidator &validator, const char *pchName );

private:
	friend class CPackageInfoCache;

	bool BNeedsRequest() const { return !m_bTried && !BIsCurrent(); }
	bool BReadFromCache( CUtlBuffer &buf );
	void WriteToCache( CUtlBuffer &buf ) const;

	uint32 m_unChangeNumber = 0;
	uint32 m_unLatestChangeNumber = 0;  // the latest that the client has heard of
	CSHA m_SHA;
	CUtlVector< char > m_vecReceivedBytes;
	KeyValues m_kv{ "" };
	CUtlVector< AppId_t > m_vecAppIDs;
	CUtlVector< DepotId_t > m_vecDepotIDs;
	bool m_bTried = false;             // a job has asked since the record last went out of date
	bool m_bUnknownToService = false;  // not saved
};

class CPackageInfoCache
{
public:
	// Returns NULL for a package without a record, unless bCreate is set. A new record is empty, and is asked for in one
	// of the next frames. k_uPackageIdInvalid never has a record.
	CPackageInfo *GetPackageInfo( PackageId_t unPackageID, bool bCreate );

	// Creates the record if there is none. If its info is older than this change, the info is requested again.
	void SetLatestChangeNumber( PackageId_t unPackageID, uint32 unChangeNumber );

	// For the engine. Another universe replaces the records by those of its cache file.
	void SetUniverse( EUniverse eUniverse );
	void Release();
	void Validate( CValidator &validator, const char *pchName );

	// The rest is for the jobs that fetch info. CAppInfoCache explains the methods of the same names.

	void MarkAllOutOfDate();
	void ClearTried();
	bool BAllCurrent() const;
	bool BNeedsRequest();
	void BeginRequest( CUtlVector< PackageId_t > &vecPackages );
	void UndoRequest( const CUtlVector< PackageId_t > &vecPackages );
	CPackageInfo *EditPackageInfo( PackageId_t unPackageID );
	bool BSaveIfChanged();
	[[nodiscard]] bool BReadFromBuffer( CUtlBuffer &buf, EUniverse eUniverse );
	void WriteToBuffer( CUtlBuffer &buf, EUniverse eUniverse ) const;

private:
	// Hashed, because an ownership test looks up the package of every license.
	CUtlHashMap< PackageId_t, std::unique_ptr< CPackageInfo > > m_mapPackages;
	EUniverse m_eUniverse = k_EUniverseInvalid;
	bool m_bDirty = false;
	bool m_bMayNeedRequest = false;
};

#pragma once

// A backup or retail installer on disk: one folder for each removable medium, filled with chunk stores.
//
//	FOLDER/Disk_1/sku.sis                  what the whole set holds; every disk has one
//	FOLDER/Disk_1/11_depotcache_1.csd      part 1 of depot 11, with its index 11_depotcache_1.csm
//	FOLDER/Disk_2/11_depotcache_2.csd      a depot's part numbers continue from disk to disk
//
// Several apps can share a set. This class decides where the parts go and describes them (docs/formats.md); the caller
// writes them. Its functions block.

#include "clientdll/apps/depotinfo.h"
#include "public/core1/utlstring.h"

class CDiskSet
{
public:
	static constexpr uint64 k_cubDiskMin = 1024 * 1024;

	struct Contents_t
	{
		void Validate( CValidator &validator, const char *pchName );

		CUtlString m_strName;
		bool m_bInstaller = false;  // a retail installer, not a backup
		AppId_t m_nAppID = k_uAppIdInvalid;
		CUtlVector< DepotInfo_s > m_vecDepots;
	};

	CDiskSet() = default;
	CDiskSet( const char *pchFolder, uint64 cubDisk );

	const char *GetFolder() const { return m_strFolder; }  // absolute; empty if the given path was empty or too long
	uint32 GetCurrentDisk() const { return m_nDisk; }
	CUtlString GetDiskFolder( uint32 nDisk ) const;

	// Moves on to the first disk that has room for a part, and returns the part's allowance in bytes.
	uint64 ChooseDiskForPart();

	// Notes a finished part for the description.
	void AddPart( DepotId_t unDepotID, uint32 nPart, uint64 cubDataFile );

	// Deletes all parts of these depots, also those of earlier builds.
	void DeleteParts( const CUtlVector< DepotInfo_s > &vecDepots ) const;

	// Writes "sku.sis" on each disk up to the current one. The entries of other apps and depots stay.
	[[nodiscard]] bool BWriteDescription( const Contents_t &contents ) const;

	void Validate( CValidator &validator, const char *pchName );

private:
	struct Part_t
	{
		DepotId_t m_unDepotID;
		uint32 m_nPart;
		uint64 m_cubDataFile;
	};

	void Describe( const Contents_t &contents, uint32 nDisk, KeyValues &kvSKU ) const;

	CUtlString m_strFolder;
	uint64 m_cubDiskSize = 0;
	uint32 m_nDisk = 1;
	CUtlVector< Part_t > m_vecFinishedStores;
};

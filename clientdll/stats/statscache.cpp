/*
 * Loads and saves the cached stats files, and turns them into a ClUserGameStatsSchema that also
 * holds users' values. A work item owns the path and buffer of one file: a load item's buffer is
 * parsed after the wait, a save item's is filled before it. The yielding functions need a running
 * job, while SaveStatsToDisk writes in the calling thread. Values found in an older layout are
 * filed in the schema first and then saved again in the current one.
 */
#include "clientdll/stats/statscache.h"

#include "clientdll/stats/usergamestats.h"
#include "common/jobs/joblocal.h"
#include "common/jobs/workitem.h"
#include "common/settings/clientdirectories.h"
#include "core1/fileio.h"
#include "core1/utlbuffer.h"

namespace
{
using SchemaPtr_t = std::unique_ptr< ClUserGameStatsSchema >;

CUtlStringBuilder SchemaPath( CGameID gameID )
{
	return CUtlStringBuilder( "%s/appcache/stats/UserGameStatsSchema_%s.bin", GetUserBaseFolder(), gameID.FormatText() );
}

CUtlStringBuilder InstalledSchemaPath( CGameID gameID )
{
	return CUtlStringBuilder( "%s/config/%s_stats.vdf", GetUserBaseFolderInstallImage(), gameID.FormatText() );
}

CUtlStringBuilder ValuesPath( CGameID gameID, CTavokID tavokID )
{
	return CUtlStringBuilder(
		"%s/appcache/stats/UserGameStats_%u_%s.bin", GetUserBaseFolder(), tavokID.GetAccountID(), gameID.FormatText() );
}

// One file and its contents. The item owns both, because its job may be deleted while it is queued.
class CFileWorkItem : public CWorkItem
{
public:
	explicit CFileWorkItem( const char *pchPath ) : m_strPath( pchPath ) {}

	// m_bSuccess is read only after the wait has succeeded. It starts as false, so an item that
	// never ran counts as a failure.
	bool BYieldingRun() { return GJobCur().BYieldingQueueAndWaitForWorkItem( this ) && m_bSuccess; }

	CUtlBuffer m_buffer;

protected:
	const CUtlString m_strPath;
	bool m_bSuccess = false;
};

class CSaveBufferToDiskWorkItem final : public CNamedWorkItem< "CSaveBufferToDiskWorkItem", CFileWorkItem >
{
public:
	CSaveBufferToDiskWorkItem( const char *pchPath, const KeyValues &kv ) : CNamedWorkItem( pchPath )
	{
		// Serializing here leaves the item with no pointer to the tree, so the caller may delete
		// kv before the item runs.
		kv.WriteAsBinary( m_buffer );
	}

	bool BSave() const
	{
		return m_buffer.IsValid() && BCreateParentDirectories( m_strPath ) && BReplaceFile( m_buffer, m_strPath );
	}

private:
	bool ThreadProcess( CWorkThread * ) override
	{
		// A failed save still returns true from here; BYieldingRun reports it through m_bSuccess.
		m_bSuccess = BSave();
		return true;
	}
};

class CLoadBufferFromDiskWorkItem final : public CNamedWorkItem< "CLoadBufferFromDiskWorkItem", CFileWorkItem >
{
public:
	explicit CLoadBufferFromDiskWorkItem( const char *pchPath ) : CNamedWorkItem( pchPath ) {}

private:
	bool ThreadProcess( CWorkThread * ) override
	{
		m_bSuccess = BLoadFileIntoBuffer( m_strPath, m_buffer, false );
		return true;
	}
};

// For a job's stack, which may be dropped during a wait.
template < class TItem >
using JobItem_t = CJobLocal< CRefPtr< TItem > >;

// Takes ownership of the path, so that no string is left on the caller's stack during the wait.
bool BYieldingLoadBufferFromDisk( CUtlStringBuilder &&strPath, CUtlBuffer &buf )
{
	JobItem_t< CLoadBufferFromDiskWorkItem > pItem(
		AdoptRef( new CLoadBufferFromDiskWorkItem( CUtlStringBuilder( std::move( strPath ) ) ) ) );
	if ( !( *pItem )->BYieldingRun() )
		return false;
	// Only a successful load touches buf, so YieldingLoadStatsFromDisk can pass the same one to
	// its second attempt.
	buf.Swap( ( *pItem )->m_buffer );
	return true;
}

SchemaPtr_t ReadSchema( CGameID gameID, CUtlBuffer &buf, bool bText )
{
	auto pSchema = std::make_unique< ClUserGameStatsSchema >();
	if ( pSchema->InitFromBuffer( buf, bText ) )
		return pSchema;
	AssertMsg( false, "CUserStats::LoadStatsFromDisk( %d ) failed to deserialize stats file\n", gameID.AppID() );
	return NULL;
}

// tavokIDFiled is the key under which the schema finds the values; tavokIDAccount is their owner
// and names their file on a save. InitFromKV copies the numbers, so kvValues may be deleted
// afterwards.
ClUserGameStats *FileValues( ClUserGameStatsSchema &schema, CTavokID tavokIDFiled, CTavokID tavokIDAccount, KeyValues &kvValues )
{
	schema.SetUserGameStats( tavokIDFiled, std::make_unique< ClUserGameStats >( schema, tavokIDAccount ) );
	ClUserGameStats *pStats = schema.FindUserGameStats( tavokIDFiled );
	pStats->InitFromKV( kvValues );
	return pStats;
}

CRefPtr< CSaveBufferToDiskWorkItem > PrepareToSaveValues( CGameID gameID, const ClUserGameStats &stats )
{
	KeyValues kvValues( "cache" );
	stats.WriteToKV( kvValues );
	return AdoptRef( new CSaveBufferToDiskWorkItem( ValuesPath( gameID, stats.GetAccount() ), kvValues ) );
}

void ReportValuesNotSaved( CGameID gameID, CTavokID tavokID )
{
	AssertMsg( false, "CUserStats::SaveStatsToDisk( %d ) failed to write stats data to disk for user %s\n", gameID.AppID(),
		tavokID.FormatText() );
}
}  // namespace

SchemaPtr_t CStatsCache::YieldingLoadStatsFromDisk( CGameID gameID, CTavokID tavokIDAccount )
{
	CJobLocal< CUtlBuffer > buf;
	// The next source is tried only if a file cannot be loaded. One that loads but does not parse
	// ends the search with NULL.
	if ( BYieldingLoadBufferFromDisk( SchemaPath( gameID ), *buf ) )
		return ReadSchema( gameID, *buf, false );
	if ( BYieldingLoadBufferFromDisk( InstalledSchemaPath( gameID ), *buf ) )
	{
		buf->SetBufferType( true, true );
		return ReadSchema( gameID, *buf, true );
	}

	CJobLocal< SchemaPtr_t > pSchema( YieldingLoadCombinedFile( gameID, tavokIDAccount ) );
	if ( *pSchema )
		YieldingSaveStatsToDisk( gameID, **pSchema, true );
	return std::move( *pSchema );
}

SchemaPtr_t CStatsCache::YieldingLoadCombinedFile( CGameID gameID, CTavokID tavokIDAccount )
{
	if ( !tavokIDAccount.BIndividualAccount() && !tavokIDAccount.BGameServerAccount() )
	{
		AssertMsg( false, "LoadStatsFromDisk called from invalid user: %s", tavokIDAccount.FormatText() );
		return NULL;
	}

	CJobLocal< CUtlBuffer > buf;
	if ( !BYieldingLoadBufferFromDisk( ValuesPath( gameID, tavokIDAccount ), *buf ) )
		return NULL;
	SchemaPtr_t pSchema = ReadSchema( gameID, *buf, false );
	if ( !pSchema || tavokIDAccount.BGameServerAccount() )
		return pSchema;

	if ( KeyValues *pkvValues = pSchema->GetKV()->FindKey( "cache" ) )
	{
		FileValues( *pSchema, tavokIDAccount, tavokIDAccount, *pkvValues );
		// The tree is later written as the schema file, so the values must not stay in it.
		// RemoveSubKey only unlinks the section, hence the delete.
		pSchema->GetKV()->RemoveSubKey( pkvValues );
		delete pkvValues;
	}
	return pSchema;
}

ClUserGameStats *CStatsCache::YieldingLoadUserGameStatsFromDisk(
	CGameID gameID, ClUserGameStatsSchema &schema, CTavokID tavokIDAccount )
{
	CJobLocal< CUtlBuffer > buf;
	CJobLocal< KeyValues > kvFile( "cache" );
	if ( !BYieldingLoadBufferFromDisk( ValuesPath( gameID, tavokIDAccount ), *buf ) || !kvFile->ReadAsBinary( *buf ) )
		return NULL;

	// A combined file has the schema's own "stats" beside "cache", so an inner "cache" must be
	// preferred. Given the whole file, InitFromKV would take the schema's sections for values.
	KeyValues *pkvCombined = kvFile->FindKey( "cache" );
	ClUserGameStats *pStats = FileValues( schema, k_TavokIDLocalUser, tavokIDAccount, pkvCombined ? *pkvCombined : *kvFile );
	const bool bOlderLayout = pkvCombined || kvFile->FindKey( "stats" );
	if ( bOlderLayout )
		YieldingSaveStatsToDisk( gameID, schema, false );
	return pStats;
}

void CStatsCache::YieldingSaveStatsToDisk( CGameID gameID, const ClUserGameStatsSchema &schema, bool bWriteSchema )
{
	// Both items are filled before the lock is taken, because that can wait too, and the schema
	// may be gone afterwards. The account is copied for the same reason.
	JobItem_t< CSaveBufferToDiskWorkItem > pSaveSchema;
	if ( bWriteSchema )
		*pSaveSchema = AdoptRef( new CSaveBufferToDiskWorkItem( SchemaPath( gameID ), *schema.GetKV() ) );

	JobItem_t< CSaveBufferToDiskWorkItem > pSaveValues;
	CTavokID tavokIDAccount;
	if ( const ClUserGameStats *pStats = schema.FindUserGameStats( k_TavokIDLocalUser ) )
	{
		*pSaveValues = PrepareToSaveValues( gameID, *pStats );
		tavokIDAccount = pStats->GetAccount();
	}
	if ( !*pSaveSchema && !*pSaveValues )
		return;

	CScopedJobLock lock( &m_lockSave );
	// A failure here does not hold back the values.
	if ( *pSaveSchema && !( *pSaveSchema )->BYieldingRun() )
		AssertMsg( false, "CUserStats::SaveStatsToDisk( %d ) failed to write schema data to disk\n", gameID.AppID() );
	if ( *pSaveValues && !( *pSaveValues )->BYieldingRun() )
		ReportValuesNotSaved( gameID, tavokIDAccount );
}

// The write is finished when this returns, and needs no job. Only the values are written, not the
// schema.
void CStatsCache::SaveStatsToDisk( CGameID gameID, const ClUserGameStatsSchema &schema )
{
	const ClUserGameStats *pStats = schema.FindUserGameStats( k_TavokIDLocalUser );
	if ( pStats && !PrepareToSaveValues( gameID, *pStats )->BSave() )
		ReportValuesNotSaved( gameID, pStats->GetAccount() );
}

#include "core1/utlsymbol.h"

#include "core0/memalloc.h"
#include "core0/pathtools.h"
#include "core1/validate.h"

#include <algorithm>
#include <atomic>
#include <mutex>

static constexpr size_t k_cubMinPool = 2048;
static constexpr int k_cPoolsGrowSize = 256;
static constexpr int k_cubMaxPath = 4096;

bool CUtlSymbolTable::CLess::operator()( const char *pchLeft, const char *pchRight ) const
{
	return ( m_bCaseInsensitive ? Q_stricmp( pchLeft, pchRight ) : strcmp( pchLeft, pchRight ) ) < 0;
}

CUtlSymbolTable::CUtlSymbolTable( int growSize, int initSize, bool caseInsensitive, int initPools )
	: m_Lookup( CLess{ caseInsensitive }, growSize, initSize ), m_StringPools( k_cPoolsGrowSize, initPools )
{}

UtlSymId_t CUtlSymbolTable::AddString( const char *pString )
{
	if ( !pString )
		return k_UtlSymIdInvalid;
	auto position = m_Lookup.FindInsertionPosition( pString, true );
	if ( position.m_bIsDuplicate )
		return position.m_iParent;
	if ( m_Lookup.Count() == k_UtlSymIdInvalid )
	{
		AssertMsg( false, "CUtlSymbolTable is full" );
		return k_UtlSymIdInvalid;
	}
	return m_Lookup.InsertAt( position, StoreInPool( pString ) );
}

CUtlSymbolTable::StringPool_t &CUtlSymbolTable::PoolWithRoom( size_t cub )
{
	for ( StringPool_t &pool : m_StringPools )
	{
		if ( pool.m_cubCapacity - pool.m_SpaceUsed >= cub )
			return pool;
	}
	size_t cubPool = std::max( cub, k_cubMinPool );
	m_StringPools.AddToTail( { static_cast< char * >( g_pMemAllocTavok->Alloc( cubPool ) ), cubPool, 0 } );
	return m_StringPools.Tail();
}

const char *CUtlSymbolTable::StoreInPool( const char *pString )
{
	size_t cub = strlen( pString ) + 1;
	StringPool_t &pool = PoolWithRoom( cub );
	char *pchStored = pool.m_pchTexts + pool.m_SpaceUsed;
	pool.m_SpaceUsed += cub;
	return strcpy( pchStored, pString );
}

UtlSymId_t CUtlSymbolTable::Find( const char *pString ) const
{
	return pString ? m_Lookup.Find( pString ) : k_UtlSymIdInvalid;
}

const char *CUtlSymbolTable::String( UtlSymId_t id ) const
{
	if ( id == k_UtlSymIdInvalid )
		return "";
	Assert( m_Lookup.IsValidIndex((UtlSymId_t)id) );
	return m_Lookup.IsValidIndex( id ) ? m_Lookup[id] : "";
}

void CUtlSymbolTable::RemoveAll()
{
	m_Lookup.RemoveAll();
	for ( const StringPool_t &pool : m_StringPools )
		g_pMemAllocTavok->Free( pool.m_pchTexts );
	m_StringPools.RemoveAll();
}

void CUtlSymbolTable::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "CUtlSymbolTable", this, pchName );
	ValidateOwned( m_StringPools );
	for ( const StringPool_t &pool : m_StringPools )
		validator.ClaimMemory( pool.m_pchTexts );
	ValidateOwned( m_Lookup );
}

namespace
{

struct SharedTable_t
{
	CUtlSymbolTable m_Table{ 0, 32, false, k_cPoolsGrowSize };
	CThreadMutex m_Mutex;
};

constinit std::atomic< SharedTable_t * > s_pSymbolTable;
constinit std::atomic< bool > s_bAllowStaticSymbolTable = true;

// A pointer and not a static object, because other static destructors may still use the table.
struct SharedTableOwner_t
{
	~SharedTableOwner_t() { delete s_pSymbolTable.exchange( NULL ); }
} s_symbolTableOwner;

SharedTable_t &SharedTable()
{
	Assert( s_bAllowStaticSymbolTable );
	SharedTable_t *pTable = s_pSymbolTable;
	if ( pTable )
		return *pTable;

	// If several threads create the table at the same time, all of them use the first one.
	auto pNew = std::make_unique< SharedTable_t >();
	return s_pSymbolTable.compare_exchange_strong( pTable, pNew.get() ) ? *pNew.release() : *pTable;
}

// Folder and file name of a path, as the path table stores them.
struct SplitPath_t
{
	explicit SplitPath_t( const char *pPath )
	{
		Q_strncpy( m_rgchPath, pPath, sizeof( m_rgchPath ) );
		Q_FixSlashes( m_rgchPath );
		_strlwr( m_rgchPath );
		Q_ExtractFilePath( m_rgchPath, m_rgchFolder, sizeof( m_rgchFolder ) );
	}
	const char *Name() const { return m_rgchPath + strlen( m_rgchFolder ); }

	char m_rgchPath[k_cubMaxPath];
	char m_rgchFolder[k_cubMaxPath];
};

// The handle 0 is free for "no path", because folder and name would have to be the same string.
FileNameHandle_t MakeHandle( UtlSymId_t idFolder, UtlSymId_t idName )
{
	if ( idFolder == k_UtlSymIdInvalid || idName == k_UtlSymIdInvalid )
		return 0;
	return idFolder | FileNameHandle_t( idName ) << 16;
}

}  // namespace

CUtlSymbolRef::CUtlSymbolRef( const char *pString )
{
	SharedTable_t &shared = SharedTable();
	std::lock_guard lock( shared.m_Mutex );
	m_Id = shared.m_Table.AddString( pString );
}

const char *CUtlSymbolRef::String() const
{
	SharedTable_t &shared = SharedTable();
	std::lock_guard lock( shared.m_Mutex );
	return shared.m_Table.String( m_Id );
}

bool CUtlSymbolRef::operator==( const char *pString ) const
{
	const char *pchOwn = String();
	return pString && IsValid() && strcmp( pchOwn, pString ) == 0;
}

void CUtlSymbolRef::DisallowStaticSymbolTable()
{
	s_bAllowStaticSymbolTable = false;
}

void CUtlSymbolRef::ValidateStatics( CValidator &validator )
{
	SharedTable_t *pShared = s_pSymbolTable;
	if ( !pShared || validator.IsClaimed( pShared ) )
		return;
	std::lock_guard lock( pShared->m_Mutex );
	validator.ClaimMemory( pShared );
	pShared->m_Table.Validate( validator, "s_pSymbolTable" );
}

FileNameHandle_t CUtlPathSymbolTable::FindOrAddFileName( const char *pPath )
{
	if ( !pPath || !pPath[0] )
		return 0;
	SplitPath_t path( pPath );
	std::lock_guard lock( m_Mutex );
	UtlSymId_t idFolder = m_Table.AddString( path.m_rgchFolder );
	return MakeHandle( idFolder, m_Table.AddString( path.Name() ) );
}

FileNameHandle_t CUtlPathSymbolTable::FindFileName( const char *pPath ) const
{
	if ( !pPath || !pPath[0] )
		return 0;
	SplitPath_t path( pPath );
	std::lock_guard lock( m_Mutex );
	return MakeHandle( m_Table.Find( path.m_rgchFolder ), m_Table.Find( path.Name() ) );
}

bool CUtlPathSymbolTable::String( const FileNameHandle_t *pHandle, char *pBuffer, int cubBuffer ) const
{
	Q_strncpy( pBuffer, "", cubBuffer );
	if ( !pHandle || *pHandle == 0 )
		return false;
	std::lock_guard lock( m_Mutex );
	Q_strncpy( pBuffer, m_Table.String( *pHandle & 0xFFFF ), cubBuffer );
	Q_strncat( pBuffer, m_Table.String( *pHandle >> 16 ), cubBuffer );
	return true;
}

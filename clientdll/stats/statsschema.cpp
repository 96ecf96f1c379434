/*
 * Parses a game's stats definition, indexes it by id and by name, and holds the values of the
 * loaded users. InitFromBuffer reads a whole new tree, builds the tables from it, takes the tree
 * over and then points the users' records at the new sections. The tables keep pointers into that
 * tree, names included, so tree and tables must be exchanged together. The sorted name lists are
 * made on request and are void after the next successful load.
 */
#include "clientdll/stats/statsschema.h"

#include "clientdll/stats/usergamestats.h"
#include "common/log/enum_names.h"
#include "core1/validate.h"

#include <algorithm>
#include <stdlib.h>

namespace
{
const CKeyValuesSymbol s_keyBits( "bits" );
const CKeyValuesSymbol s_keyName( "name" );
const CKeyValuesSymbol s_keyOperand( "operand1" );
const CKeyValuesSymbol s_keyOperation( "operation" );
const CKeyValuesSymbol s_keyPermission( "permission" );
const CKeyValuesSymbol s_keyProgress( "progress" );
const CKeyValuesSymbol s_keyType( "type" );
const CKeyValuesSymbol s_keyTypeInt( "type_int" );
const CKeyValuesSymbol s_keyValue( "value" );

CKeyValuesAutoDelete ReadTree( CUtlBuffer &buf, bool bText )
{
	CKeyValuesAutoDelete pkvSchema( new KeyValues( "ClUserGameStats" ) );
	pkvSchema->SetUsesEscapeSequences( bText );
	// Assign( NULL ) also deletes whatever was read up to the error.
	if ( !( bText ? pkvSchema->LoadFromBuffer( "stats", buf ) : pkvSchema->ReadAsBinary( buf ) ) )
		pkvSchema.Assign( NULL );
	return pkvSchema;
}

// "type" holds a name or a number. This stores the number as "type_int", and returns whether it is a known type.
bool BResolveType( KeyValues &kvStat, int nStatID )
{
	const char *pchType = kvStat.GetString( s_keyType );
	// "INT" resolves by name. A "type" of "1" matches no name, so the number is read instead.
	int nType = ETavokUserStatTypeFromName( pchType );
	if ( nType == k_ETavokUserStatTypeINVALID )
		nType = kvStat.GetInt( s_keyType );
	if ( nType == k_ETavokUserStatTypeINVALID || nType > k_ETavokUserStatTypeGROUPACHIEVEMENTS )
	{
		AssertMsg( false, "Unknown type '%s' on StatID '%d'!\n", pchType, nStatID );
		return false;
	}

	kvStat.SetInt( s_keyTypeInt, nType );
	AssertAsOrReturn( nType > 0, "Invalid Stat type", false );
	return true;
}

// Whether printing the name's number gives the name again. "07" and "7a" are not the section of stat 7.
bool BIsPlainNumber( std::string_view name )
{
	return name == "0" ||
		( !name.empty() && name[0] != '0' && std::ranges::all_of( name, []( char ch ) { return ch >= '0' && ch <= '9'; } ) );
}
}  // namespace

EStatPermission GetStatPermission( const KeyValues *pkvField )
{
	return pkvField ? EStatPermission( pkvField->GetInt( s_keyPermission ) ) : k_EStatPermissionClient;
}

// An empty tree stands in until the first load, so GetKV is not NULL and GetVersion gives -1.
ClUserGameStatsSchema::ClUserGameStatsSchema() : m_pkvSchema( new KeyValues( "ClUserGameStats" ) ) {}

// Defined here because deleting the users needs their full type, which the header only declares.
ClUserGameStatsSchema::~ClUserGameStatsSchema() = default;

bool ClUserGameStatsSchema::InitFromBuffer( CUtlBuffer &buf, bool bText )
{
	CKeyValuesAutoDelete pkvSchema = ReadTree( buf, bText );
	AssertAsOrReturn( pkvSchema, "Failed to parse the schema KV buffer", false );
	KeyValues *pkvStats = pkvSchema->FindKey( "stats" );
	AssertAsOrReturn( pkvStats, "Invalid schema KV. The 'stats' key was missing", false );

	// The order matters. Detach hands over the same tree that the tables point into, so they stay
	// valid. Assign deletes the old tree, and the users' records point into it until they are
	// rebound, so nothing may read them in between. Rebinding looks stats up in m_mapStats, which
	// must therefore be rebuilt by then.
	BuildTables( *pkvStats );
	m_pkvSchema.Assign( pkvSchema.Detach() );
	for ( auto &[tavokID, pStats] : m_mapUserGameStats )
		pStats->RebindToSchema();
	return true;
}

void ClUserGameStatsSchema::BuildTables( KeyValues &kvStats )
{
	m_mapStats.RemoveAll();
	m_mapStatsNames.RemoveAll();
	m_mapAchievementNames.RemoveAll();
	m_mapProgressRefs.RemoveAll();
	m_vecStatNames.RemoveAll();
	m_vecAchievements.RemoveAll();
	m_bAchievementsSorted = false;

	// A progress block may name a stat that stands later in the tree, so the blocks are resolved last.
	CUtlVector< ProgressRef_t > vecProgress;
	for ( KeyValues *pkvStat = kvStats.GetFirstSubKey(); pkvStat; pkvStat = pkvStat->GetNextKey() )
		AddStat( *pkvStat, vecProgress );
	for ( const ProgressRef_t &ref : vecProgress )
		AddProgressRef( ref );
}

void ClUserGameStatsSchema::AddStat( KeyValues &kvStat, CUtlVector< ProgressRef_t > &vecProgress )
{
	const char *pchID = kvStat.GetName();
	const int nStatID = Q_atoi( pchID );
	// Ids are kept as uint16, so a section "70000" is dropped whole, with its name and
	// achievements.
	if ( nStatID < 0 || nStatID > UINT16_MAX )
	{
		AssertMsg( false, "Too-large StatID '%d'!\n", nStatID );
		return;
	}

	const bool bKnownType = BResolveType( kvStat, nStatID );
	const auto eType = ETavokUserStatType( kvStat.GetInt( s_keyTypeInt ) );

	// A stat of an unknown type can still have a value. Of two sections with one id, the first holds.
	if ( BIsPlainNumber( pchID ) )
	{
		// A new entry has a NULL section, which tells a first section from a repeated id.
		StatDefinition_t &definition = m_mapStats.FindOrInsert( nStatID );
		if ( !definition.m_pkvStat )
			definition = { &kvStat, eType };
	}

	if ( !bKnownType )
		return;
	// Of several stats with one name the last is found, unlike repeated ids.
	if ( BIsNumericStatType( eType ) )
		m_mapStatsNames.InsertOrOverwrite( kvStat.GetString( s_keyName ), nStatID );
	else
		AddAchievements( nStatID, kvStat, vecProgress );
}

void ClUserGameStatsSchema::AddAchievements( uint16 nStatID, KeyValues &kvStat, CUtlVector< ProgressRef_t > &vecProgress )
{
	// The true creates a missing "bits" section, so the pointer needs no check and the loop finds
	// nothing.
	const KeyValues *pkvBits = kvStat.FindKey( s_keyBits.Get(), true );
	for ( KeyValues *pkvBit = pkvBits->GetFirstSubKey(); pkvBit; pkvBit = pkvBit->GetNextKey() )
	{
		// Parsed as 64 bits, so that a big number cannot wrap into range: "4294967296" is refused,
		// where 32 bits would make it 0.
		const long long nBit = strtoll( pkvBit->GetName(), NULL, 10 );
		if ( nBit < 0 || nBit >= k_cBitsPerStat )
		{
			AssertAs( false, "nBit < 32 && nBit >= 0" );
			continue;
		}

		const AchievementLookupInfo_t achievement = { pkvBit->GetString( s_keyName ), nStatID, int32( nBit ) };
		m_vecAchievements.AddToTail( achievement );
		m_mapAchievementNames.InsertOrOverwrite( achievement.m_pchName, achievement );

		KeyValues *pkvProgress = pkvBit->FindKey( s_keyProgress.Get() );
		if ( pkvProgress && pkvProgress->GetFirstSubKey() )
			vecProgress.AddToTail( { achievement, pkvBit, pkvProgress, "" } );
	}
}

// Takes a copy, so that the operand can be filled in before the entry is stored. For "operation"
// "statvalue" and "operand1" "Kills", with Kills as stat 1, the entry goes in under key 1. Without
// a usable operation or operand the achievement stays, but has no progress entry.
void ClUserGameStatsSchema::AddProgressRef( ProgressRef_t ref )
{
	const AchievementLookupInfo_t &achievement = ref.m_achievement;
	KeyValues *pkvValue = ref.m_pkvProgress->FindKey( s_keyValue.Get() );
	const char *pchOperation = pkvValue ? pkvValue->GetString( s_keyOperation ) : "";
	if ( Q_stricmp( pchOperation, "statvalue" ) != 0 )
	{
		AssertMsg( false, "Unknown progress operation %s for achievement %hu/%d", pchOperation, achievement.m_nStatID,
			achievement.m_nBit );
		return;
	}

	ref.m_pchOperand = pkvValue->GetString( s_keyOperand );
	uint16 nOperandID;
	// Insert adds another entry for a key that is already there, so several achievements can
	// follow one stat.
	if ( BGetStatIDByName( ref.m_pchOperand, &nOperandID ) )
		m_mapProgressRefs.Insert( nOperandID, ref );
	else
		AssertMsg( false, "Unknown stat %s in progress block for achievement %hu/%d", ref.m_pchOperand, achievement.m_nStatID,
			achievement.m_nBit );
}

bool ClUserGameStatsSchema::BGetStatIDByName( const char *pchName, uint16 *pnStatID ) const
{
	const uint16 *pnFound = pchName ? m_mapStatsNames.FindElement( pchName ) : NULL;
	if ( !pnFound )
		return false;
	*pnStatID = *pnFound;
	return true;
}

bool ClUserGameStatsSchema::BFindAchievement( const char *pchName, uint16 *pnStatID, int32 *pnBit ) const
{
	const AchievementLookupInfo_t *pFound = pchName ? m_mapAchievementNames.FindElement( pchName ) : NULL;
	if ( !pFound )
		return false;
	*pnStatID = pFound->m_nStatID;
	*pnBit = pFound->m_nBit;
	return true;
}

std::span< const char *const > ClUserGameStatsSchema::GetStatNames()
{
	// Empty means not built yet, so BuildTables only has to clear the list. The names come from
	// the map, so those that differ only in case appear once.
	if ( m_vecStatNames.IsEmpty() )
	{
		for ( const auto &[pchName, nStatID] : m_mapStatsNames )
			m_vecStatNames.AddToTail( pchName );
		std::ranges::sort( m_vecStatNames, CCaselessLess() );
	}
	return m_vecStatNames;
}

std::span< const AchievementLookupInfo_t > ClUserGameStatsSchema::GetAchievements()
{
	// Sorting in place is possible because the name map holds copies of the entries, not positions
	// in this vector.
	if ( !std::exchange( m_bAchievementsSorted, true ) )
		std::ranges::sort( m_vecAchievements, CCaselessLess(), &AchievementLookupInfo_t::m_pchName );
	return m_vecAchievements;
}

// Sets the access time although the method is const. To look at users without delaying their
// unloading, go through GetUsers.
ClUserGameStats *ClUserGameStatsSchema::FindUserGameStats( CTavokID tavokID ) const
{
	const auto *ppStats = m_mapUserGameStats.FindElement( tavokID );
	if ( !ppStats )
		return NULL;
	( *ppStats )->m_stLastAccess.SetToServerTime();
	return ppStats->get();
}

// NULL is ignored and the former values stay. So the map holds no NULL, which InitFromBuffer
// relies on when it rebinds the users.
void ClUserGameStatsSchema::SetUserGameStats( CTavokID tavokID, std::unique_ptr< ClUserGameStats > pStats )
{
	if ( pStats )
		m_mapUserGameStats.FindOrInsert( tavokID ) = std::move( pStats );
}

void ClUserGameStatsSchema::RemoveUserGameStats( CTavokID tavokID )
{
	m_mapUserGameStats.Remove( tavokID );
}

void ClUserGameStatsSchema::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "ClUserGameStatsSchema", this, pchName );
	m_pkvSchema->Validate( validator, "m_pkvSchema" );
	ValidateOwned( m_mapStats, m_mapStatsNames, m_mapAchievementNames, m_mapProgressRefs, m_vecStatNames, m_vecAchievements,
		m_mapUserGameStats );
	for ( auto &[tavokID, pStats] : m_mapUserGameStats )
		ValidateOwned( pStats );
	ValidateOwned( m_globalStats, m_percentages );
}

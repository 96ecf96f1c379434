// An achievement with a "progress" block follows a numeric stat, and that stat follows the achievement.

#include "clientdll/stats/usergamestats.h"

static const CKeyValuesSymbol s_keyGoal( "max_val" );
static const CKeyValuesSymbol s_keyName( "name" );
static const CKeyValuesSymbol s_keyStart( "min_val" );

// Whether this numeric stat may be tied to the achievement. Their permissions must be equal, or a client could use the
// progress block to set what only game servers may set.
bool ClUserStat::BCanDriveProgress( KeyValues &kvAchievement, const char *pchOperand ) const
{
	const EStatPermission ePermission = GetStatPermission( GetKV() );
	const EStatPermission ePermissionAchievement = GetStatPermission( &kvAchievement );
	if ( ePermission != ePermissionAchievement )
	{
		AssertMsg( false, "Invalid stat \"%s\" used in progress block for achievement \"%s\". Permission types differ ( %d != %d )",
			pchOperand, kvAchievement.GetString( s_keyName ), ePermissionAchievement, ePermission );
		return false;
	}

	// Only these two types get through, so the callers may read a stat that is not INT as a float.
	const bool bUsableType = GetType() == k_ETavokUserStatTypeINT || GetType() == k_ETavokUserStatTypeFLOAT;
	AssertMsg( bUsableType, "Invalid stat \"%s\" used in progress block for achievement \"%s\"", pchOperand,
		kvAchievement.GetString( s_keyName ) );
	return bUsableType;
}

void ClUserStat::EvaluateProgressAchievements()
{
	// One stat can drive several achievements, and their entries lie next to each other in the
	// map. The walk starts at the first entry of this id and ends at the first foreign one. With
	// goals of 10, 50 and 100, a value of 60 visits all three and sets the bits of the first two.
	const auto &mapRefs = m_owner.GetSchema().GetProgressRefs();
	for ( int i = mapRefs.FindFirst( m_nStatID ); mapRefs.IsValidIndex( i ) && mapRefs.Key( i ) == m_nStatID;
		  i = mapRefs.NextInorder( i ) )
		EvaluateProgress( mapRefs.Element( i ) );
}

void ClUserStat::EvaluateProgress( const ProgressRef_t &ref )
{
	// The two assertions below fail only if the schema uses one id for two stats.
	ClUserStat *pAchStat = m_owner.GetStat( ref.m_achievement.m_nStatID );
	AssertAsOrReturn( pAchStat && BIsAchievementStatType( pAchStat->GetType() ),
		"k_ETavokUserStatTypeACHIEVEMENTS == pAchStat->GetType() || k_ETavokUserStatTypeGROUPACHIEVEMENTS == "
		"pAchStat->GetType()" );
	const char *pchName = GetKV()->GetString( s_keyName );
	AssertAsOrReturn( Q_stricmp( ref.m_pchOperand, pchName ) == 0,
		"!Q_stricmp( pKVProgress->GetString( \"value/operand1\" ), m_pKVDef->GetString( \"name\" ) )" );
	if ( !BCanDriveProgress( *ref.m_pkvAchievement, pchName ) )
		return;

	// The goal itself is enough: with a "max_val" of 100, a value of 100 unlocks and 99 does
	// nothing.
	const bool bReached = GetType() == k_ETavokUserStatTypeINT ? GetValue< int32 >() >= ref.m_pkvProgress->GetInt( s_keyGoal )
															   : GetValue< float >() >= ref.m_pkvProgress->GetFloat( s_keyGoal );
	if ( bReached )
		pAchStat->SetBit( ref.m_achievement.m_nBit, false );
}

void ClUserStat::ApplyAchievementProgress( int32 nBit )
{
	KeyValues *pkvAchievement = GetBitKV( nBit );
	KeyValues *pkvProgress = pkvAchievement ? pkvAchievement->FindKey( "progress" ) : NULL;
	// A plain achievement has no block, or an empty one. It leaves here, before the check of the
	// operation could assert.
	if ( !pkvProgress || !pkvProgress->GetFirstSubKey() )
		return;

	const char *pchName = pkvAchievement->GetString( s_keyName );
	const char *pchOperation = pkvProgress->GetString( "value/operation" );
	if ( Q_stricmp( pchOperation, "statvalue" ) != 0 )
	{
		AssertMsg( false, "Unknown progress operation \"%s\" for achievement \"%s\"", pchOperation, pchName );
		return;
	}

	const char *pchOperand = pkvProgress->GetString( "value/operand1" );
	uint16 nStatID;
	ClUserStat *pStat = m_owner.GetSchema().BGetStatIDByName( pchOperand, &nStatID ) ? m_owner.GetStat( nStatID ) : NULL;
	AssertMsg( pStat, "Stat \"%s\" not found in progress block for achievement \"%s\"", pchOperand, pchName );
	if ( !pStat || !pStat->BCanDriveProgress( *pkvAchievement, pchOperand ) )
		return;

	// The stat jumps to the end that fits the bit, whatever it was before. With "min_val" 0 and
	// "max_val" 100, setting the bit moves 40 up to 100 and 130 down to 100, and clearing it moves
	// either to 0.
	const CKeyValuesSymbol &keyTarget = BGetBit( nBit ) ? s_keyGoal : s_keyStart;
	if ( pStat->GetType() == k_ETavokUserStatTypeINT )
		pStat->SetValue( pkvProgress->GetInt( keyTarget ) );
	else
		pStat->SetValue( pkvProgress->GetFloat( keyTarget ) );
	// The new number may have reached the goals of other achievements that follow the same stat.
	// SetValue does not look at them, so they are evaluated here.
	pStat->EvaluateProgressAchievements();
}

// Reading and changing stats and achievements in memory.

#include "clientdll/engine/modules/trophysystem.h"
#include "clientdll/stats/userstats.internal.h"
#include "core1/zprofscope.h"

#include <float.h>
#include <math.h>

namespace
{
const CKeyValuesSymbol s_keyIncrementOnly( "incrementonly" );
const CKeyValuesSymbol s_keyMax( "max" );
const CKeyValuesSymbol s_keyMaxChange( "maxchange" );
const CKeyValuesSymbol s_keyMin( "min" );

// Warnings name the operation as the game has called it.
const char *APIName( CTavokID tavokID, const char *pchForLocalUser, const char *pchForOthers )
{
	return tavokID == k_TavokIDLocalUser ? pchForLocalUser : pchForOthers;
}

template < class T >
bool BHoldsType( const ClUserStat &stat, const char *pchName, const char *pchAPIName )
{
	constexpr bool bFloat = std::is_same_v< T, float >;
	if ( bFloat ? BIsFloatStatType( stat.GetType() ) : stat.GetType() == k_ETavokUserStatTypeINT )
		return true;
	WarnGame( "%s() failed, stat %s is not of type %s\n", pchAPIName, pchName, bFloat ? "FLOAT or AVGRATE" : "INT" );
	return false;
}

bool BWithinLimits( const KeyValues &kvStat, int32 nOld, int32 nNew )
{
	const int32 nMaxChange = kvStat.GetInt( s_keyMaxChange );
	if ( nMaxChange > 0 && std::abs( int64( nNew ) - nOld ) > nMaxChange )
		return false;
	return nNew >= kvStat.GetInt( s_keyMin, INT32_MIN ) && nNew <= kvStat.GetInt( s_keyMax, INT32_MAX );
}

bool BWithinLimits( const KeyValues &kvStat, float flOld, float flNew )
{
	// Only the whole part of the change counts. One that is not a number fails the comparisons, and is refused.
	const float flMaxChange = kvStat.GetFloat( s_keyMaxChange );
	const float flChange = fabsf( truncf( flNew - flOld ) );
	if ( flMaxChange > 0 && !( flChange <= flMaxChange && flChange < 0x1p31f ) )
		return false;
	return !( flNew < kvStat.GetFloat( s_keyMin, -FLT_MAX ) || flNew > kvStat.GetFloat( s_keyMax, FLT_MAX ) );
}

// The old rate fades with time: after a session of the window's length plus one, it keeps a weight of one percent.
float AverageRate( float flOld, float flCount, double flSessionLength, float flWindowSize )
{
	const double flRate = flCount / flSessionLength;
	const double flWeightOld = pow( 0.01, flSessionLength / ( flWindowSize + 1.0 ) );
	return float( flOld == 0 ? flRate : flRate * ( 1 - flWeightOld ) + flOld * flWeightOld );
}
}  // namespace

uint32 CUserStats::GetNumStats( CGameID gameID )
{
	ClUserGameStatsSchema *pSchema = FindSchema( OrCallersGame( gameID ) );
	return pSchema ? pSchema->GetStatNames().size() : 0;
}

const char *CUserStats::GetStatName( CGameID gameID, uint32 iStat )
{
	ClUserGameStatsSchema *pSchema = FindSchema( OrCallersGame( gameID ) );
	return pSchema && iStat < pSchema->GetStatNames().size() ? pSchema->GetStatNames()[iStat] : "";
}

ETavokUserStatType CUserStats::GetStatType( CGameID gameID, const char *pchName )
{
	const ClUserGameStatsSchema *pSchema = FindSchema( OrCallersGame( gameID ) );
	uint16 nStatID;
	const StatDefinition_t *pDefinition =
		pSchema && pSchema->BGetStatIDByName( pchName, &nStatID ) ? pSchema->FindStatDefinition( nStatID ) : NULL;
	return pDefinition ? pDefinition->m_eType : k_ETavokUserStatTypeINVALID;
}

uint32 CUserStats::GetNumAchievements( CGameID gameID )
{
	ZPROF_SCOPE( "CUserStats::GetNumAchievements", ClientDLL );
	ClUserGameStatsSchema *pSchema = FindSchema( OrCallersGame( gameID ) );
	return pSchema ? pSchema->GetAchievements().size() : 0;
}

const char *CUserStats::GetAchievementName( CGameID gameID, uint32 iAchievement )
{
	ZPROF_SCOPE( "CUserStats::GetAchievementName", ClientDLL );
	ClUserGameStatsSchema *pSchema = FindSchema( OrCallersGame( gameID ) );
	return pSchema && iAchievement < pSchema->GetAchievements().size() ? pSchema->GetAchievements()[iAchievement].m_pchName : "";
}

uint32 CUserStats::GetNumAchievedAchievements( CGameID gameID )
{
	ZPROF_SCOPE( "CUserStats::GetNumAchievedAchievements", ClientDLL );
	uint32 cAchieved = 0;
	for ( uint32 i = 0, cAchievements = GetNumAchievements( gameID ); i < cAchievements; i++ )
	{
		bool bAchieved = false;
		cAchieved += GetAchievement( gameID, GetAchievementName( gameID, i ), &bAchieved, NULL ) && bAchieved;
	}
	return cAchieved;
}

const char *CUserStats::GetLastAchievementUnlocked( CGameID gameID )
{
	ZPROF_SCOPE( "CUserStats::GetLastAchievementUnlocked", ClientDLL );
	gameID = OrCallersGame( gameID );
	ClUserGameStats *pStats = FindUserGameStats( gameID, k_TavokIDLocalUser );
	int32 nBit = 0;
	const ClUserStat *pStat = pStats ? pStats->FindLastUnlocked( &nBit ) : NULL;
	if ( !pStat )
		return "";
	if ( pStat->GetType() != k_ETavokUserStatTypeACHIEVEMENTS )
	{
		AssertMsg( false, "GetLastAchievementUnlocked wanted to return %d for appid %u", pStat->GetID(), gameID.AppID() );
		return "";
	}

	KeyValues *pkvAchievement = pStat->GetBitKV( nBit );
	return pkvAchievement ? pkvAchievement->GetString( "name" ) : "";
}

template < class T >
bool CUserStats::BGetStatValue( CTavokID tavokID, CGameID gameID, const char *pchName, T *pValue )
{
	tavokID = ToFiledID( tavokID );
	const char *pchAPIName = APIName( tavokID, "GetStat", "GetUserStat" );
	const ClUserStat *pStat = FindStat( OrCallersGame( gameID ), tavokID, pchName, pchAPIName );
	if ( !pStat || !BHoldsType< T >( *pStat, pchName, pchAPIName ) )
		return false;
	*pValue = pStat->GetValue< T >();
	return true;
}

template < class T >
bool CUserStats::BSetStatValue( CTavokID tavokID, CGameID gameID, const char *pchName, T value )
{
	const char *pchAPIName = APIName( tavokID, "SetStat", "SetUserStat" );
	ClUserStat *pStat = FindStat( OrCallersGame( gameID ), tavokID, pchName, pchAPIName );
	if ( !pStat || !BHoldsType< T >( *pStat, pchName, pchAPIName ) ||
		!BUserAllowedToSetField( tavokID, pStat->GetKV(), pchName ) )
		return false;

	const T valueOld = pStat->GetValue< T >();
	if ( ( valueOld > value && pStat->GetKV()->GetInt( s_keyIncrementOnly ) != 0 ) ||
		!BWithinLimits( *pStat->GetKV(), valueOld, value ) )
	{
		if constexpr ( std::is_same_v< T, float > )
			WarnGame( "%s() failed, stat %s violated constraints (trying to go from %f to %f)\n", pchAPIName, pchName, valueOld,
				value );
		else
			WarnGame( "%s() failed, stat %s violated constraints (trying to go from %d to %d)\n", pchAPIName, pchName, valueOld,
				value );
		return false;
	}

	pStat->SetValue( value );
	pStat->EvaluateProgressAchievements();
	return true;
}

bool CUserStats::GetUserStat( CTavokID tavokID, CGameID gameID, const char *pchName, int32 *pnValue )
{
	return BGetStatValue( tavokID, gameID, pchName, pnValue );
}

bool CUserStats::GetUserStat( CTavokID tavokID, CGameID gameID, const char *pchName, float *pflValue )
{
	return BGetStatValue( tavokID, gameID, pchName, pflValue );
}

bool CUserStats::SetUserStat( CTavokID tavokID, CGameID gameID, const char *pchName, int32 nValue )
{
	return BSetStatValue( tavokID, gameID, pchName, nValue );
}

bool CUserStats::SetUserStat( CTavokID tavokID, CGameID gameID, const char *pchName, float flValue )
{
	return BSetStatValue( tavokID, gameID, pchName, flValue );
}

bool CUserStats::UpdateUserAvgRateStat(
	CTavokID tavokID, CGameID gameID, const char *pchName, float flCount, double flSessionLength )
{
	const char *pchAPIName = APIName( tavokID, "UpdateAvgRateStat", "UpdateUserAvgRateStat" );
	ClUserStat *pStat = FindStat( OrCallersGame( gameID ), tavokID, pchName, pchAPIName );
	if ( !pStat || !BUserAllowedToSetField( tavokID, pStat->GetKV(), pchName ) )
		return false;
	if ( pStat->GetType() != k_ETavokUserStatTypeAVGRATE )
	{
		WarnGame( "%s() failed, stat %s is not of type AVGRATE\n", pchAPIName, pchName );
		return false;
	}

	const float flWindowSize = pStat->GetKV()->GetFloat( "windowsize" );
	if ( flWindowSize == 0 )
		return false;

	// A session of length 0 gives infinity, which would spoil every later average.
	const float flRate = AverageRate( pStat->GetValue< float >(), flCount, flSessionLength, flWindowSize );
	if ( !isfinite( flRate ) )
		return false;
	pStat->SetValue( flRate );
	return true;
}

bool CUserStats::GetUserAchievement(
	CTavokID tavokID, CGameID gameID, const char *pchName, bool *pbAchieved, RTime32 *prtUnlocked )
{
	tavokID = ToFiledID( tavokID );
	int32 nBit;
	const ClUserStat *pStat = FindAchievementStat(
		OrCallersGame( gameID ), tavokID, pchName, &nBit, APIName( tavokID, "GetAchievement", "GetUserAchievement" ) );
	if ( !pStat )
		return false;

	*pbAchieved = pStat->BGetBit( nBit );
	if ( prtUnlocked )
		*prtUnlocked = *pbAchieved ? pStat->GetUnlockTime( nBit ) : 0;
	return true;
}

bool CUserStats::SetUserAchievement( CTavokID tavokID, CGameID gameID, const char *pchName )
{
	gameID = OrCallersGame( gameID );
	int32 nBit;
	ClUserStat *pStat =
		FindAchievementStat( gameID, tavokID, pchName, &nBit, APIName( tavokID, "SetAchievement", "SetUserAchievement" ) );
	if ( !pStat )
		return false;
	const KeyValues *pkvAchievement = pStat->GetBitKV( nBit );
	if ( !BUserAllowedToSetField( tavokID, pkvAchievement, pchName ) )
		return false;

	// An achievement whose trophy is new to the console is sent again, even if it was unlocked before.
	const bool bLocalUser = tavokID == k_TavokIDLocalUser;
	const int32 nTrophy = pkvAchievement ? pkvAchievement->GetInt( "psn_trophy", -1 ) : -1;
	bool bForce = false;
	if ( bLocalUser && nTrophy >= 0 )
	{
		if ( !GetPS3TrophySystem()->BTrophiesInstalled() )
			return false;
		bForce = GetPS3TrophySystem()->BUnlockTrophy( nTrophy );
	}
	if ( pStat->BGetBit( nBit ) && !bForce )
		return true;

	pStat->SetBit( nBit, bForce );
	pStat->ApplyAchievementProgress( nBit );
	if ( bLocalUser )
		PrecacheAchievementIcons( gameID, pchName );
	return true;
}

bool CUserStats::ClearUserAchievement( CTavokID tavokID, CGameID gameID, const char *pchName )
{
	int32 nBit;
	ClUserStat *pStat = FindAchievementStat(
		OrCallersGame( gameID ), tavokID, pchName, &nBit, APIName( tavokID, "ClearAchievement", "ClearUserAchievement" ) );
	if ( !pStat || !BUserAllowedToSetField( tavokID, pStat->GetBitKV( nBit ), pchName ) )
		return false;

	if ( pStat->BGetBit( nBit ) )
	{
		pStat->ClearBit( nBit );
		pStat->ApplyAchievementProgress( nBit );
	}
	return true;
}

bool CUserStats::GetStat( CGameID gameID, const char *pchName, int32 *pnValue )
{
	return GetUserStat( k_TavokIDLocalUser, gameID, pchName, pnValue );
}

bool CUserStats::GetStat( CGameID gameID, const char *pchName, float *pflValue )
{
	return GetUserStat( k_TavokIDLocalUser, gameID, pchName, pflValue );
}

bool CUserStats::SetStat( CGameID gameID, const char *pchName, int32 nValue )
{
	return SetUserStat( k_TavokIDLocalUser, gameID, pchName, nValue );
}

bool CUserStats::SetStat( CGameID gameID, const char *pchName, float flValue )
{
	return SetUserStat( k_TavokIDLocalUser, gameID, pchName, flValue );
}

bool CUserStats::UpdateAvgRateStat( CGameID gameID, const char *pchName, float flCount, double flSessionLength )
{
	return UpdateUserAvgRateStat( k_TavokIDLocalUser, gameID, pchName, flCount, flSessionLength );
}

bool CUserStats::GetAchievement( CGameID gameID, const char *pchName, bool *pbAchieved, RTime32 *prtUnlocked )
{
	ZPROF_SCOPE( "CUserStats::GetAchievement", ClientDLL );
	return GetUserAchievement( k_TavokIDLocalUser, gameID, pchName, pbAchieved, prtUnlocked );
}

bool CUserStats::SetAchievement( CGameID gameID, const char *pchName )
{
	return SetUserAchievement( k_TavokIDLocalUser, gameID, pchName );
}

bool CUserStats::ClearAchievement( CGameID gameID, const char *pchName )
{
	return ClearUserAchievement( k_TavokIDLocalUser, gameID, pchName );
}

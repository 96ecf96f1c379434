// A user has played offline, or on another computer, or both: the local values and the service's have drifted apart.
// Stats often depend on each other, so all changes are taken from one side, the base: the one that looks further advanced.
// From the other side come its achievements, and the stats for which the schema has a "resolution_method".

#include "clientdll/stats/usergamestats.h"

namespace
{
enum EResolutionMethod
{
	k_EResolutionKeepBase = 0,
	k_EResolutionBitwiseOr = 1,
	k_EResolutionLarger = 2,
	k_EResolutionLocal = 3,
};

// 1 if the first is larger, -1 if the second is, and 0 if they are equal or cannot be compared.
template < class T >
int CompareValues( const ClUserStat &left, const ClUserStat &right )
{
	return ( left.GetValue< T >() > right.GetValue< T >() ) - ( left.GetValue< T >() < right.GetValue< T >() );
}

// The earlier of two real times. Any time is better than an unknown one.
RTime32 EarliestUnlockTime( RTime32 rtBase, RTime32 rtOther )
{
	if ( rtBase <= k_rtUnlockTimeUnknown )
		return std::max( rtBase, rtOther );
	return rtOther > k_rtUnlockTimeUnknown ? std::min( rtBase, rtOther ) : rtBase;
}
}  // namespace

bool ClUserGameStats::BReconcileWith( ClUserGameStats &fetched )
{
	if ( !BHasLocalChanges() || ScoreAgainst( fetched ) > 0 )
	{
		fetched.MergeFrom( *this, true );
		fetched.m_jobIDStore = m_jobIDStore;  // the confirmation that it waits for would clear a second store's changes
		return false;
	}

	MergeFrom( fetched, false );
	m_unCRC = fetched.m_unCRC;
	return true;
}

bool ClUserGameStats::BTakeValuesAround( ClUserGameStats &fetched )
{
	if ( !m_bPendingChanges )
		return false;

	// A stat that the service has left out has its default value there.
	for ( const auto &[nStatID, pFetched] : fetched.m_mapStats )
		GetStat( nStatID );
	for ( const auto &[nStatID, pStat] : m_mapStats )
	{
		const uint32 unFetched = fetched.GetStat( nStatID )->m_unValue;
		if ( BIsAchievementStatType( pStat->GetType() ) )
			pStat->MergeServiceBits( unFetched );
		else if ( !pStat->BHasChangesCountedFrom( unFetched ) )
			pStat->SetConfirmedValue( unFetched );
	}
	for ( const auto &[nStatID, times] : fetched.m_mapAchievementTimes )
		GetStat( nStatID )->SetServiceUnlockTimes( times );
	m_unCRC = fetched.m_unCRC;
	m_bPendingChanges = BHasLocalChanges();
	return true;
}

// Compares these values with the fetched ones, stat by stat. A positive result means that the fetched values are further
// advanced.
int ClUserGameStats::ScoreAgainst( const ClUserGameStats &fetched ) const
{
	int nScore = 0;
	for ( const auto &[nStatID, pFetched] : fetched.m_mapStats )
	{
		if ( GetStatPermission( pFetched->GetKV() ) == k_EStatPermissionClient && !FindRecord( nStatID ) )
			nScore++;
	}
	for ( const auto &[nStatID, pStat] : m_mapStats )
	{
		if ( const ClUserStat *pFetched = fetched.FindRecord( nStatID ) )
			nScore += pStat->ScoreAgainst( *pFetched );
		else if ( !pStat->BIsDefault() )
			nScore--;
	}
	return nScore;
}

int ClUserStat::ScoreAgainst( const ClUserStat &fetched ) const
{
	if ( BHasValue( fetched.m_unValue ) || GetStatPermission( GetKV() ) != k_EStatPermissionClient )
		return 0;
	if ( m_eState == k_EStatStateClean )
		return 1;

	switch ( GetType() )
	{
	case k_ETavokUserStatTypeINT:
		return CompareValues< int32 >( fetched, *this );
	case k_ETavokUserStatTypeFLOAT:
		return CompareValues< float >( fetched, *this );
	case k_ETavokUserStatTypeAVGRATE:
		return 0;
	case k_ETavokUserStatTypeACHIEVEMENTS:
	case k_ETavokUserStatTypeGROUPACHIEVEMENTS:
		return std::popcount( fetched.m_unValue ) - std::popcount( m_unValue );
	default:
		Assert( false );
		return 0;
	}
}

void ClUserGameStats::MergeFrom( const ClUserGameStats &other, bool bOtherIsLocal )
{
	// Both sides have the same schema, so each stat of the other has a record here or can get one.
	for ( const auto &[nStatID, pOther] : other.m_mapStats )
		GetStat( nStatID )->MergeFrom( *pOther, bOtherIsLocal );

	for ( const auto &[nStatID, timesOther] : other.m_mapAchievementTimes )
	{
		AchievementUnlockTimes_t &times = GetAchievementTimes( nStatID );
		for ( int nBit = 0; nBit < k_cBitsPerStat; nBit++ )
			times[nBit] = EarliestUnlockTime( times[nBit], timesOther[nBit] );
	}
	m_bPendingChanges |= other.m_bPendingChanges;
}

void ClUserStat::MergeFrom( const ClUserStat &other, bool bOtherIsLocal )
{
	// The service has the newer value of a stat that was not changed here, also if the local side is the base.
	if ( !bOtherIsLocal && m_eState == k_EStatStateClean )
	{
		const ClUserStat local = *this;
		m_unValue = other.m_unValue;
		return MergeFrom( local, true );
	}

	if ( BIsAchievementStatType( GetType() ) )
	{
		SetValue( m_unValue | other.m_unValue );
		m_unDirtyBits |= other.m_unDirtyBits;
		m_unPendingBits |= other.m_unPendingBits;
		return;
	}

	switch ( GetKV()->GetInt( "resolution_method" ) )
	{
	case k_EResolutionBitwiseOr:
		SetValue( m_unValue | other.m_unValue );
		break;
	case k_EResolutionLarger:
		if ( GetType() == k_ETavokUserStatTypeINT ? CompareValues< int32 >( other, *this ) > 0
												  : BIsFloatStatType( GetType() ) && CompareValues< float >( other, *this ) > 0 )
			SetValue( other.m_unValue );
		break;
	case k_EResolutionLocal:
		if ( bOtherIsLocal )
			SetValue( other.m_unValue );
		break;
	}
}

/*
 * Holds one user's values for one game and keeps local changes apart from what the service has
 * confirmed. A changed bit is dirty, MarkPending moves it to pending, and ClearPending drops the
 * pending marks; service bits that arrive meanwhile are merged around both sets. The
 * ClUserGameStats object owns the records and the unlock times, which a record reaches through
 * m_owner. InitFromKV and WriteToKV carry values, marks and times between the records and the
 * cache's KeyValues.
 */
#include "clientdll/stats/usergamestats.h"

#include "clientdll/engine/tavokengine.h"
#include "core1/validate.h"

#include <stdlib.h>

static const CKeyValuesSymbol s_keyDefault( "default" );

// GetDefault reads m_definition, so that member must be initialised before m_unValue.
ClUserStat::ClUserStat( ClUserGameStats &owner, uint16 nStatID, const StatDefinition_t &definition )
	: m_owner( owner ), m_definition( definition ), m_nStatID( nStatID ), m_unValue( GetDefault() )
{}

// Values are raw 32 bits, so a float default is kept as its bit pattern: 1.0 becomes 0x3F800000.
uint32 ClUserStat::GetDefault() const
{
	if ( BIsFloatStatType( GetType() ) )
		return std::bit_cast< uint32 >( GetKV()->GetFloat( s_keyDefault ) );
	return GetKV()->GetInt( s_keyDefault );
}

// A bit with an empty mask is ignored. bForce marks a bit that is already set as dirty again, but
// keeps its unlock time, which is noted only when the bit goes from 0 to 1.
void ClUserStat::SetBit( int32 nBit, bool bForce )
{
	const uint32 unMask = MaskOfBit( nBit );
	const bool bWasSet = m_unValue & unMask;
	if ( unMask == 0 || ( bWasSet && !bForce ) )
		return;

	ChangeValue( m_unValue | unMask );
	m_unDirtyBits |= unMask;
	if ( !bWasSet )
		m_owner.GetAchievementTimes( m_nStatID )[nBit] = GTavokEngine().GetServerRealTime();
}

void ClUserStat::ClearBit( int32 nBit )
{
	// Empty also if the bit is not set, so only a real change is marked. The unlock time stays,
	// which is why FindLastUnlocked checks the bit too.
	const uint32 unMask = m_unValue & MaskOfBit( nBit );
	if ( unMask == 0 )
		return;
	ChangeValue( m_unValue & ~unMask );
	m_unDirtyBits |= unMask;
}

RTime32 ClUserStat::GetUnlockTime( int32 nBit ) const
{
	const AchievementUnlockTimes_t *pTimes = m_owner.m_mapAchievementTimes.FindElement( uint32( m_nStatID ) );
	return MaskOfBit( nBit ) != 0 && pTimes ? ( *pTimes )[nBit] : 0;
}

KeyValues *ClUserStat::GetBitKV( int32 nBit ) const
{
	AssertAs( BIsAchievementStatType( GetType() ),
		"GetType() == k_ETavokUserStatTypeACHIEVEMENTS || GetType() == k_ETavokUserStatTypeGROUPACHIEVEMENTS" );
	return GetKV()->FindKey( CFormatBuffer< 32 >( "bits/%d", nBit ).Get() );
}

uint32 ClUserStat::MarkPending()
{
	m_eState = k_EStatStatePending;
	if ( BIsNumericStatType( GetType() ) )
		return 0;

	// Returns the dirty bits that are now set. With value 0b0110 and dirty bits 0b0011 the result
	// is 0b0010: bit 0 was cleared, so it becomes pending but is not returned.
	const uint32 unNewBits = std::exchange( m_unDirtyBits, 0 );
	m_unPendingBits |= unNewBits;
	AssertAsOrReturn( BIsAchievementStatType( GetType() ), "unexpected stat type", 0 );
	return unNewBits & m_unValue;
}

void ClUserStat::NoteSent( uint32 unValue )
{
	// Keeps each value once, the newest at the end, because ClearPending keeps only the last.
	// After 5, 7 and 5 again the list is 7, 5.
	m_vecServiceValues.FindAndRemove( unValue );
	m_vecServiceValues.AddToTail( unValue );
}

bool ClUserStat::BHasChangesCountedFrom( uint32 unServiceValue ) const
{
	return m_eState != k_EStatStateClean &&
		std::ranges::any_of( m_vecServiceValues, [=, this]( uint32 unValue ) { return BEqual( unValue, unServiceValue ); } );
}

void ClUserStat::SetConfirmedValue( uint32 unValue )
{
	m_unValue = unValue;
	m_eState = k_EStatStateClean;
	m_unDirtyBits = m_unPendingBits = 0;
}

uint32 ClUserStat::MergeServiceBits( uint32 unValue )
{
	const uint32 unChangedHere = m_unDirtyBits | m_unPendingBits;
	const uint32 unOld = m_unValue;
	// Bits changed here keep their held state. Held 0b0101 with bit 0 changed here, and 0b0110
	// from the service, give 0b0111; the result is 0b0010, the bit that the service newly
	// unlocked.
	m_unValue = ( unValue & ~unChangedHere ) | ( unOld & unChangedHere );
	return m_unValue & ~unOld;
}

void ClUserStat::SetServiceUnlockTimes( const AchievementUnlockTimes_t &times )
{
	// The service has no time for an achievement that it has not heard of yet. That must not erase the one noted here.
	const uint32 unChangedHere = m_unDirtyBits | m_unPendingBits;
	AchievementUnlockTimes_t &timesHeld = m_owner.GetAchievementTimes( m_nStatID );
	for ( int nBit = 0; nBit < k_cBitsPerStat; nBit++ )
	{
		// A 0 from the service erases the held time only if the bit has no unconfirmed change
		// here.
		if ( times[nBit] != 0 || !( unChangedHere & MaskOfBit( nBit ) ) )
			timesHeld[nBit] = times[nBit];
	}
}

// Goes by the bits, so m_unValue must be set first. WriteToKV leaves the placeholder time out, and
// ReadFromKV restores it through this method.
void ClUserStat::FillInUnknownUnlockTimes()
{
	if ( !BIsAchievementStatType( GetType() ) )
		return;
	for ( int nBit = 0; nBit < k_cBitsPerStat; nBit++ )
	{
		if ( BGetBit( nBit ) && GetUnlockTime( nBit ) == 0 )
			m_owner.GetAchievementTimes( m_nStatID )[nBit] = k_rtUnlockTimeUnknown;
	}
}

void ClUserStat::ReadFromKV( KeyValues &kvStat )
{
	const int nState = kvStat.GetInt( "state" );
	m_unValue = kvStat.GetInt( "data", GetDefault() );
	// WriteToKV omits "state" for a clean stat, so a missing key, read as 0, has to mean clean. An
	// unknown number counts as dirty, which keeps the change.
	m_eState = nState == k_EStatStateClean || nState == k_EStatStatePending ? EStatState( nState ) : k_EStatStateDirty;
	m_unDirtyBits = kvStat.GetInt( "dirtybits" );
	m_unPendingBits = kvStat.GetInt( "pendingbits" );

	if ( const KeyValues *pkvTimes = kvStat.FindKey( "AchievementTimes" ) )
	{
		AssertAsOrReturn( BIsAchievementStatType( GetType() ),
			"pStat->GetType() == k_ETavokUserStatTypeACHIEVEMENTS || pStat->GetType() == k_ETavokUserStatTypeGROUPACHIEVEMENTS" );
		for ( const KeyValues *pkvTime = pkvTimes->GetFirstValueKey(); pkvTime; pkvTime = pkvTime->GetNextValueKey() )
		{
			const long long nBitID = strtoll( pkvTime->GetName(), NULL, 10 );
			if ( nBitID >= 0 && nBitID < k_cBitsPerStat )
				m_owner.GetAchievementTimes( m_nStatID )[nBitID] = pkvTime->GetInt();
			else
				AssertAs( false, "nBitID >= 0 && nBitID < 32" );
		}
	}
	FillInUnknownUnlockTimes();
}

void ClUserStat::WriteToKV( KeyValues &kvStat ) const
{
	kvStat.SetInt( "data", m_unValue );
	if ( m_eState != k_EStatStateClean )
		kvStat.SetInt( "state", m_eState );
	if ( !BIsAchievementStatType( GetType() ) )
		return;

	if ( m_eState != k_EStatStateClean && m_unDirtyBits != 0 )
		kvStat.SetInt( "dirtybits", m_unDirtyBits );
	if ( m_eState != k_EStatStateClean && m_unPendingBits != 0 )
		kvStat.SetInt( "pendingbits", m_unPendingBits );
	for ( int nBit = 0; nBit < k_cBitsPerStat; nBit++ )
	{
		if ( const RTime32 rtUnlocked = GetUnlockTime( nBit ); rtUnlocked > k_rtUnlockTimeUnknown )
			kvStat.SetInt( CFormatBuffer< 32 >( "AchievementTimes/%d", nBit ).Get(), rtUnlocked );
	}
}

ClUserStat *ClUserGameStats::AddRecord( uint16 nStatID )
{
	// An id that the schema does not define gets no record, as type and default come from the
	// definition.
	const StatDefinition_t *pDefinition = m_schema.FindStatDefinition( nStatID );
	if ( !pDefinition )
		return NULL;
	return ( m_mapStats.FindOrInsert( nStatID ) = std::make_unique< ClUserStat >( *this, nStatID, *pDefinition ) ).get();
}

bool ClUserGameStats::BHasLocalChanges() const
{
	for ( const auto &[nStatID, pStat] : m_mapStats )
	{
		if ( pStat->m_eState != k_EStatStateClean )
			return true;
	}
	return false;
}

void ClUserGameStats::ClearPending()
{
	for ( auto &[nStatID, pStat] : m_mapStats )
	{
		// A dirty stat stays dirty, and its dirty bits are kept, because those changes are not
		// part of what was pending.
		if ( pStat->m_eState == k_EStatStatePending )
			pStat->m_eState = k_EStatStateClean;
		pStat->m_unPendingBits = 0;
		if ( !pStat->m_vecServiceValues.IsEmpty() )
			pStat->m_vecServiceValues.RemoveCount( 0, pStat->m_vecServiceValues.Count() - 1 );  // the last one is confirmed
	}
	m_bPendingChanges = false;
}

// Returns NULL and leaves *pnBit alone if no set bit has a time. Of equal times the first one
// found stays. pStat can be NULL, because RebindToSchema removes records but not their times.
ClUserStat *ClUserGameStats::FindLastUnlocked( int32 *pnBit )
{
	ClUserStat *pLast = NULL;
	RTime32 rtLast = 0;
	for ( const auto &[nStatID, times] : m_mapAchievementTimes )
	{
		ClUserStat *pStat = GetStat( nStatID );
		for ( int nBit = 0; pStat && nBit < k_cBitsPerStat; nBit++ )
		{
			if ( times[nBit] <= rtLast || !pStat->BGetBit( nBit ) )
				continue;
			rtLast = times[nBit];
			pLast = pStat;
			*pnBit = nBit;
		}
	}
	return pLast;
}

void ClUserGameStats::InitFromKV( KeyValues &kvRoot )
{
	m_unCRC = kvRoot.GetInt( "crc" );
	m_bPendingChanges = kvRoot.GetBool( "PendingChanges" );

	// An older layout has the stats in a section of their own.
	KeyValues *pkvStats = kvRoot.FindKey( "stats" );
	// Only sections are walked, so the plain values "crc" and "PendingChanges" beside the stats
	// are passed over.
	KeyValues *pkvStat = ( pkvStats ? pkvStats : &kvRoot )->GetFirstSectionKey();
	for ( ; pkvStat; pkvStat = pkvStat->GetNextSectionKey() )
	{
		if ( ClUserStat *pStat = GetStat( uint16( strtoll( pkvStat->GetName(), NULL, 10 ) ) ) )
			pStat->ReadFromKV( *pkvStat );
	}
}

void ClUserGameStats::WriteToKV( KeyValues &kvRoot ) const
{
	kvRoot.SetInt( "crc", m_unCRC );
	// Comes before the stats to give them a key to follow: each section is added as a peer of the
	// last one.
	KeyValues *pkvLast = kvRoot.CreateKey( "PendingChanges" );
	pkvLast->SetInt( m_bPendingChanges );

	for ( const auto &[nStatID, pStat] : m_mapStats )
	{
		// A new record starts at the default, so a clean one can be left out. An unconfirmed
		// change back to the default must be written, or it would be lost.
		if ( pStat->m_eState == k_EStatStateClean && pStat->BIsDefault() )
			continue;
		pkvLast = pkvLast->CreatePeerKey( CFormatBuffer< 16 >( "%u", nStatID ) );
		pStat->WriteToKV( *pkvLast );
	}
}

// By now the schema has deleted the old tree, so m_definition may be overwritten but not followed.
// Value, state and marks are kept.
void ClUserGameStats::RebindToSchema()
{
	for ( int i : m_mapStats.Indices() )
	{
		if ( const StatDefinition_t *pDefinition = m_schema.FindStatDefinition( m_mapStats.Key( i ) ) )
			m_mapStats.Element( i )->m_definition = *pDefinition;
		else
			m_mapStats.RemoveAt( i );
	}
}

void ClUserGameStats::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "ClUserGameStats", this, pchName );
	ValidateOwned( m_mapStats );
	for ( auto &[nStatID, pStat] : m_mapStats )
	{
		// Each record is a separate allocation, so it is claimed apart from the map.
		validator.ClaimMemory( pStat.get() );
		ValidateOwned( pStat->m_vecServiceValues );
	}
	ValidateOwned( m_mapAchievementTimes );
}

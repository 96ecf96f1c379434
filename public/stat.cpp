#include "public/stat.h"

#include "core0/dbg.h"
#include "core0/validator.h"

#include <algorithm>
#include <math.h>
#include <numeric>
#include <span>
#include <typeinfo>
#include <utility>

constexpr int k_cHistoryMin = 2;
constexpr uint64 k_nThresholdPerAverage = 5;

static bool BAbove( uint64 ulValue, uint64 ulThreshold )
{
	return ulThreshold != 0 && ulValue > ulThreshold;
}

static uint64 Average( uint64 ulSum, uint64 culSamples )
{
	return culSamples ? ulSum / culSamples : 0;
}

template < class TMutex >
CStatT< TMutex >::CStatT( int cHistoryMax )
{
	if ( cHistoryMax > 0 )
		Init( cHistoryMax );
}

template < class TMutex >
void CStatT< TMutex >::Init( int cHistoryMax )
{
	std::lock_guard lock( m_Mutex );
	m_culHistoryMax = std::max( cHistoryMax, k_cHistoryMin );
	m_rgulHistory = std::make_unique_for_overwrite< uint64[] >( m_culHistoryMax );
	Reset();
}

template < class TMutex >
void CStatT< TMutex >::InitWithInterval( int cHistoryMax, int64 cusInterval )
{
	std::lock_guard lock( m_Mutex );
	Init( cHistoryMax );
	SetInterval( cusInterval );
}

template < class TMutex >
void CStatT< TMutex >::SetInterval( int64 cusInterval )
{
	std::lock_guard lock( m_Mutex );
	m_cusInterval = cusInterval;
}

template < class TMutex >
void CStatT< TMutex >::Reset()
{
	std::lock_guard lock( m_Mutex );
	m_iulCurSample = m_iulNewest = m_iulOldest = 0;
	m_culSamples = m_ulLast = m_ulSum = m_ulMax = m_ulMin = m_ulPending = 0;
	m_ulThreshold = m_ulThresholdLeaving = m_ulSumAboveThreshold = m_culAboveThreshold = 0;
	std::fill_n( m_rgulHistory.get(), m_culHistoryMax, 0 );

	// The old order contains slots that now have no sample.
	m_rgiSorted.reset();
}

template < class TMutex >
void CStatT< TMutex >::SetThreshold( uint64 ulThreshold )
{
	std::lock_guard lock( m_Mutex );
	Reset();
	m_ulThresholdSeed = m_ulThreshold = m_ulThresholdLeaving = ulThreshold;
}

template < class TMutex >
void CStatT< TMutex >::Update( uint64 ulValue )
{
	std::lock_guard lock( m_Mutex );
	if ( !m_rgulHistory )
	{
		AssertFatalMsg( false, "CStatT<T>::Update: called on class that was not initialized.\n" );
		return;
	}

	StoreSample( ulValue );

	if ( m_cusInterval != 0 )
	{
		if ( m_sTimeIntervalStart.GetMicroSecsPassed() <= m_cusInterval )
			return;
		m_sTimeIntervalStart.SetToServerTime();
	}
	AdvanceSlot();
}

template < class TMutex >
void CStatT< TMutex >::StoreSample( uint64 ulValue )
{
	Assert( m_iulCurSample < m_culHistoryMax );
	uint64 &ulSlot = m_rgulHistory[m_iulCurSample];

	// The replaced sample was added in this round of the ring, so this round's threshold applied to it.
	bool bSameInterval = m_culSamples != 0 && m_iulCurSample == m_iulNewest;
	if ( BAbove( ulSlot, bSameInterval ? m_ulThreshold : m_ulThresholdLeaving ) )
	{
		m_ulSumAboveThreshold -= ulSlot;
		m_culAboveThreshold--;
	}
	if ( BAbove( ulValue, m_ulThreshold ) )
	{
		m_ulSumAboveThreshold += ulValue;
		m_culAboveThreshold++;
	}

	if ( !bSameInterval && m_culSamples < uint64( m_culHistoryMax ) )
		m_culSamples++;
	m_ulMin = m_culSamples == 1 ? ulValue : std::min( m_ulMin, ulValue );
	m_ulMax = m_culSamples == 1 ? ulValue : std::max( m_ulMax, ulValue );
	m_ulSum += ulValue - ulSlot;

	ulSlot = m_ulLast = ulValue;
	m_iulNewest = m_iulCurSample;
	m_iulOldest = ( m_iulCurSample + 1 ) % m_culHistoryMax;
}

template < class TMutex >
void CStatT< TMutex >::AdvanceSlot()
{
	m_iulCurSample = m_iulOldest;
	if ( m_iulCurSample == 0 && m_ulThresholdSeed != 0 )
	{
		m_ulThresholdLeaving = m_ulThreshold;
		m_ulThreshold = k_nThresholdPerAverage * GetAverage();
	}
}

template < class TMutex >
void CStatT< TMutex >::IncrementPending()
{
	std::lock_guard lock( m_Mutex );
	m_ulPending++;
}

template < class TMutex >
void CStatT< TMutex >::UpdatePending()
{
	std::lock_guard lock( m_Mutex );
	Update( std::exchange( m_ulPending, 0 ) );
}

template < class TMutex >
uint64 CStatT< TMutex >::GetAverage() const
{
	std::lock_guard lock( m_Mutex );
	return Average( m_ulSum, m_culSamples );
}

template < class TMutex >
uint64 CStatT< TMutex >::GetAverageAboveThreshold() const
{
	std::lock_guard lock( m_Mutex );
	return Average( m_ulSumAboveThreshold, m_culAboveThreshold );
}

template < class TMutex >
uint64 CStatT< TMutex >::GetPercentile( int nPercent ) const
{
	std::lock_guard lock( m_Mutex );
	if ( m_culSamples == 0 )
		return 0;

	if ( !m_rgiSorted )
	{
		m_rgiSorted = std::make_unique_for_overwrite< int[] >( m_culHistoryMax );
		std::iota( m_rgiSorted.get(), m_rgiSorted.get() + m_culHistoryMax, 0 );
	}

	std::span slots( m_rgiSorted.get(), m_culSamples );
	std::ranges::sort( slots, {}, [this]( int iSlot ) { return m_rgulHistory[iSlot]; } );
	uint64 iRank = std::max( nPercent, 0 ) * m_culSamples / 100;
	return m_rgulHistory[slots[std::min( iRank, m_culSamples - 1 )]];
}

template < class TMutex >
uint64 CStatT< TMutex >::ReadSlot( const int &iulSlot ) const
{
	std::lock_guard lock( m_Mutex );
	return m_rgulHistory ? m_rgulHistory[iulSlot] : 0;
}

template < class TMutex >
uint64 CStatT< TMutex >::GetNewestMinusOldest() const
{
	std::lock_guard lock( m_Mutex );
	return GetNewest() - GetOldest();
}

template < class TMutex >
void CStatT< TMutex >::Validate( CValidator &validator, const char *pchName )
{
	std::lock_guard lock( m_Mutex );
	CValidateScope scope( validator, typeid( *this ).name(), this, pchName );
	validator.ClaimArrayMemory( m_rgulHistory.get() );
	validator.ClaimArrayMemory( m_rgiSorted.get() );
}

template class CStatT< CThreadMutex >;
template class CStatT< CThreadNullMutex >;

void CDecayingAverage::Init( int nSamples )
{
	m_flDecay = pow( 0.1, 1.0 / ( nSamples + 1 ) );
}

void CDecayingAverage::AddSample( double flValue )
{
	m_flAverage = m_flAverage * m_flDecay + ( 1.0 - m_flDecay ) * flValue;
	m_flMax = std::max( m_flMax, flValue );
}

#pragma once

// Statistics about a running system: CStatT for the most recent samples, and CDecayingAverage.

#include "core0/threadtools.h"
#include "public/servertime.h"

#include <memory>
#include <mutex>

class CValidator;

// Statistics over the most recent samples, which are stored in a ring buffer. Adding a sample takes constant time; only
// GetPercentile sorts. Without samples, all functions return 0.
//
// TMutex is CThreadMutex if several threads use the object, else CThreadNullMutex.
template < class TMutex >
class CStatT
{
public:
	// With 0, call Init before the first sample.
	explicit CStatT( int cHistoryMax = 0 );

	// Sets the number of samples to keep (at least 2), and removes all samples.
	void Init( int cHistoryMax );
	void InitWithInterval( int cHistoryMax, int64 cusInterval );

	// With an interval, only the last sample in each interval of that many microseconds (server time) is kept. With 0, all
	// samples are kept.
	void SetInterval( int64 cusInterval );

	// Removes all samples. The threshold has no effect until the ring has been filled once.
	void Reset();

	// Removes all samples, and turns on GetAverageAboveThreshold. Each time the ring has been filled, the threshold becomes five
	// times the average of all its samples.
	void SetThreshold( uint64 ulThreshold );

	void Update( uint64 ulValue );

	// Counts events. UpdatePending adds the count as a sample and starts again at 0.
	void IncrementPending();
	void UpdatePending();
	uint64 GetPending() const { return Read( m_ulPending ); }

	// These use the samples in the ring. Percentile 0 is the smallest, 50 the median, 100 the largest.
	uint64 GetCount() const { return Read( m_culSamples ); }
	uint64 GetSum() const { return Read( m_ulSum ); }
	uint64 GetAverage() const;
	uint64 GetAverageAboveThreshold() const;
	uint64 GetPercentile( int nPercent ) const;

	// These use all samples since the last reset, even those that are no longer in the ring.
	uint64 GetMin() const { return Read( m_ulMin ); }
	uint64 GetMax() const { return Read( m_ulMax ); }
	uint64 GetLast() const { return Read( m_ulLast ); }

	// The oldest sample is 0 until the ring is full. If the samples are readings of a counter, the difference tells how much it
	// has grown over the length of the ring.
	uint64 GetNewest() const { return ReadSlot( m_iulNewest ); }
	uint64 GetOldest() const { return ReadSlot( m_iulOldest ); }
	uint64 GetNewestMinusOldest() const;

	void Validate( CValidator &validator, const char *pchName );

private:
	uint64 Read( const uint64 &ulField ) const
	{
		std::lock_guard lock( m_Mutex );
		return ulField;
	}
	uint64 ReadSlot( const int &iulSlot ) const;

	void StoreSample( uint64 ulValue );
	void AdvanceSlot();

	int m_culHistoryMax = 0;
	std::unique_ptr< uint64[] > m_rgulHistory;
	mutable std::unique_ptr< int[] > m_rgiSorted;  // the slots in the order of their values, from the last GetPercentile
	int m_iulCurSample = 0;                        // the slot for the next sample
	int m_iulNewest = 0;
	int m_iulOldest = 0;

	int64 m_cusInterval = 0;
	CSTime m_sTimeIntervalStart;

	uint64 m_culSamples = 0;
	uint64 m_ulLast = 0;
	uint64 m_ulSum = 0;
	uint64 m_ulMax = 0;
	uint64 m_ulMin = 0;
	uint64 m_ulPending = 0;

	uint64 m_ulThresholdSeed = 0;     // the argument of SetThreshold
	uint64 m_ulThreshold = 0;         // for the samples of this round of the ring; 0 if there is none
	uint64 m_ulThresholdLeaving = 0;  // for the samples of the round before
	uint64 m_ulSumAboveThreshold = 0;
	uint64 m_culAboveThreshold = 0;

	mutable TMutex m_Mutex;
};

extern template class CStatT< CThreadMutex >;
extern template class CStatT< CThreadNullMutex >;

// An average in which older samples count less and less. It also stores the largest sample. Not thread-safe.
class CDecayingAverage
{
public:
	// Also clears the decay, so call Init afterwards.
	void Reset() { *this = CDecayingAverage(); }

	// A sample's weight falls to a tenth after nSamples + 1 more.
	void Init( int nSamples );

	void AddSample( double flValue );

	double m_flDecay = 0.0;  // the weight of the old average
	double m_flAverage = 0.0;
	double m_flMax = 0.0;
};

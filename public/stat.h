#pragma once

// Measures of running behaviour: a window of recent samples, and an average that forgets.

#include "core0/threadtools.h"
#include "public/servertime.h"

#include <memory>
#include <mutex>

class CValidator;

// Statistics over the most recent samples, kept in a ring. Adding a sample takes constant time; only
// GetPercentile sorts. Whatever has no sample to go by answers 0.
// TMutex is CThreadMutex for an object that threads share, else CThreadNullMutex.
template < class TMutex >
class CStatT
{
public:
	// With 0 there is no ring, and Init has to come before the first sample.
	explicit CStatT( int cHistoryMax = 0 );

	// A new, empty ring for that many samples, but at least 2.
	void Init( int cHistoryMax );
	void InitWithInterval( int cHistoryMax, int64 cusInterval );

	// With an interval, a sample takes the place of the one before until that many microseconds of server time
	// have passed; with 0 every sample counts.
	void SetInterval( int64 cusInterval );

	// Forgets the samples, and the threshold until the ring has gone round once.
	void Reset();

	// Resets, and from now on also keeps the average of the samples above the threshold. Each time the ring has
	// gone round, the threshold becomes five times the average of all.
	void SetThreshold( uint64 ulThreshold );

	void Update( uint64 ulValue );

	// Counts events; UpdatePending makes the count a sample and begins again.
	void IncrementPending();
	void UpdatePending();
	uint64 GetPending() const { return Read( m_ulPending ); }

	// Of the samples in the ring. Percentile 0 is the smallest, 50 the median, 100 the largest.
	uint64 GetCount() const { return Read( m_culSamples ); }
	uint64 GetSum() const { return Read( m_ulSum ); }
	uint64 GetAverage() const;
	uint64 GetAverageAboveThreshold() const;
	uint64 GetPercentile( int nPercent ) const;

	// Of all samples since the last reset, also those that have left the ring.
	uint64 GetMin() const { return Read( m_ulMin ); }
	uint64 GetMax() const { return Read( m_ulMax ); }
	uint64 GetLast() const { return Read( m_ulLast ); }

	// The oldest is the next to leave, and 0 until the ring is full. For samples of a growing counter their
	// difference is its growth over the window.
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
	mutable std::unique_ptr< int[] > m_rgiSorted;  // slots by value, as GetPercentile left them
	int m_iulCurSample = 0;                        // the slot that the next sample takes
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

	uint64 m_ulThresholdSeed = 0;     // as given to SetThreshold
	uint64 m_ulThreshold = 0;         // for the samples of this round; 0 is none
	uint64 m_ulThresholdLeaving = 0;  // what it was for those of the round before
	uint64 m_ulSumAboveThreshold = 0;
	uint64 m_culAboveThreshold = 0;

	mutable TMutex m_Mutex;
};

extern template class CStatT< CThreadMutex >;
extern template class CStatT< CThreadNullMutex >;

// An average in which each sample weighs less with every later one, and the largest sample. For one thread.
class CDecayingAverage
{
public:
	// Clears all three fields, so Init has to follow.
	void Reset() { *this = CDecayingAverage(); }

	// A sample's weight falls to a tenth after nSamples + 1 more.
	void Init( int nSamples );

	void AddSample( double flValue );

	double m_flDecay = 0.0;  // the weight of the old average
	double m_flAverage = 0.0;
	double m_flMax = 0.0;
};

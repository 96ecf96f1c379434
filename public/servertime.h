#pragma once

// The two clocks of the main loop: server time (CSTime) for time stamps and time limits, and the cycle counter (CCycleTimer) for
// short measurements and budgets. Nothing here locks or allocates.

#include "core0/plattime.h"

#include <atomic>
#include <compare>

constexpr int64 k_cMicroSecPerSecond = 1'000'000;

// A point in server time, in microseconds from an arbitrary origin. The main loop moves server time once an
// iteration, so all code of one iteration sees the same "now". Any thread may read it.
class CSTime
{
public:
	CSTime() { SetToServerTime(); }

	// Callers use CSTime( 0 ) for "not set".
	explicit constexpr CSTime( int64 lTime ) : m_lTime( lTime ) {}

	void SetToServerTime() { m_lTime = LServerTimeCur(); }
	void SetToServerTimePlus( int64 cMicroSeconds ) { m_lTime = LServerTimeCur() + cMicroSeconds; }

	// Negative if the time is in the future.
	int64 GetMicroSecsPassed() const { return LServerTimeCur() - m_lTime; }

	int64 LTime() const { return m_lTime; }
	auto operator<=>( const CSTime & ) const = default;

	static uint64 LServerTimeCur() { return sm_ulServerTimeCur.load( std::memory_order_relaxed ); }

	// Only the main loop calls these.
	static void SetServerTimeCur( uint64 ulTime ) { sm_ulServerTimeCur.store( ulTime, std::memory_order_relaxed ); }
	static void UpdateServerTime( int32 cMicroSeconds ) { SetServerTimeCur( LServerTimeCur() + cMicroSeconds ); }

private:
	static std::atomic< uint64 > sm_ulServerTimeCur;
	static const bool sm_bSharedWithoutLock;  // its initializer calls RaceDetector_Ignore

	int64 m_lTime;
};

// A cycle is a nanosecond on every processor, so conversions need no measured clock speed.
constexpr uint64 k_cCyclesPerMicroSecond = 1000;

inline uint64 ReadCycleCounter()
{
	return Plat_Cycles();
}

// Reads the counter for time stamps that must never go back. A reading below the last one returns the last one again. After many
// such readings in a row, the counter itself was set back, and the new value is accepted.
uint64 SampleCycleCounter();

// Measures the time from MarkStart to MarkEnd, or checks whether a time budget that began at MarkStart is used up.
class CCycleTimer
{
public:
	void MarkStart() { m_ulStart = ReadCycleCounter(); }
	void MarkEnd()
	{
		uint64 ulNow = ReadCycleCounter();
		m_ulEnd = ulNow < m_ulStart ? m_ulStart + 1 : ulNow;
	}

	uint64 GetElapsedCycles() const { return m_ulEnd - m_ulStart; }
	uint64 GetElapsedMicroSeconds() const { return GetElapsedCycles() / k_cCyclesPerMicroSecond; }

	// Call MarkStart first.
	void SetBudgetMicroSeconds( uint64 cMicroSeconds ) { m_ulLimit = m_ulStart + cMicroSeconds * k_cCyclesPerMicroSecond; }
	bool BBudgetExhausted() const { return ReadCycleCounter() >= m_ulLimit; }

private:
	uint64 m_ulStart = 0;
	uint64 m_ulEnd = 0;
	uint64 m_ulLimit = 0;
};

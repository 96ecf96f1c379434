#pragma once

// How fast each download source has been. The totals are saved in the user's local configuration every 30 seconds, and
// sent to the service every few minutes; then they start again from zero. Main loop only.

#include "common/jobs/scheduledfunction.h"
#include "core1/utlhashmap.h"
#include "public/core1/utlmap.h"

class CUser;

// Adds up bytes, and the time during which at least one transfer was under way. A transfer is named by any address.
struct DownloadTimer_t
{
	void TransferStart( const void *pRequest );

	// With bAggregate (the timer for all sources), a success adds the time since the last success, or since the first transfer
	// began after a pause. Without it (the timer of one source), only the time of successful transfers counts. Two transfers at
	// the same time count once, so a time is added only after all transfers that began earlier have ended.
	void TransferComplete( const void *pRequest, uint32 cubReceived, bool bFailed, bool bAggregate );

	void Validate( CValidator &validator, const char *pchName );

	uint64 m_usTotal = 0;  // microseconds
	uint64 m_cubTotal = 0;

private:
	struct Interval_t
	{
		CSTime m_timeStart;
		CSTime m_timeEnd;
		uint64 m_cubReceived = 0;
	};

	void AddInterval( Interval_t interval );
	void CountSettledIntervals();

	CSTime m_timeStart;                                  // of the busy time that the aggregate timer has not counted yet
	CUtlLinkedList< CSTime > m_listLRU;                  // when the transfers in flight began, oldest first
	CUtlHashMap< const void *, int > m_RequestMap;       // their indices in that list
	CUtlLinkedList< Interval_t > m_llCompletedRequests;  // not counted yet; oldest first, and none overlap
};

class CDownloadRates
{
public:
	explicit CDownloadRates( CUser *pUser ) : m_pUser( pUser ) {}

	// The key is that of DownloadSource_t. A failed transfer completes with 0 bytes. A response from another session
	// counts towards the total of all sources only.
	void TransferStart( uint64 ulSourceKey, const void *pRequest );
	void TransferComplete( uint64 ulSourceKey, const void *pRequest, uint32 cubReceived, bool bFromOtherSession );

	// Does nothing once there are timers.
	void LoadDownloadRates();

	void Validate( CValidator &validator, const char *pchName );

private:
	void OnSaveDue();
	void ScheduleSave();
	void SaveDownloadRates();
	void UploadDownloadRates();
	bool BUploadPeriodIsOver() const;

	CUser *const m_pUser;
	CUtlMap< uint64, DownloadTimer_t > m_mapDownloadTimers;  // key 0 is the aggregate of all sources
	CSTime m_timeRateUploadPeriod{ 0 };                      // when the period began
	CScheduledFunction< CDownloadRates > m_ScheduledRateSave{ this, &CDownloadRates::OnSaveDue };
};

#pragma once

// Limits how often each of several clients may do something:
//
//	CRateLimitBase< int > m_RateLimit{ 5000, 5000, 250'000 };
//	if ( !m_RateLimit.BCheckAndMarkCompleted( nClient ) )
//		return k_EResultLimitExceeded;
//
// A client's window begins with its first request and has a fixed length in server time. Refused requests count too.

#include "public/core1/utlmap.h"
#include "public/servertime.h"

#include <algorithm>

template < class TKey >
class CRateLimitBase
{
public:
	// A request is outstanding from its check until MarkCompleted.
	CRateLimitBase( uint32 cMaxRequestsPerWindow, uint32 cMaxOutstanding, uint32 cWindowMs )
		: m_cMaxRequestsPerWindow( cMaxRequestsPerWindow ), m_cMaxOutstanding( cMaxOutstanding ), m_cWindowMs( cWindowMs )
	{}

	// Counts one request, and returns whether it is allowed.
	[[nodiscard]] bool BCheckRateLimit( const TKey &key )
	{
		ExpireOldEntries();
		ClientUsageInfo_t &usage = m_MapClientUsageInfo.FindOrInsert( key );
		if ( BExpired( usage ) )
			usage = {};
		const uint64 cOutstanding = usage.m_cRequests - usage.m_cCompleted;
		return ++usage.m_cRequests <= m_cMaxRequestsPerWindow && cOutstanding < m_cMaxOutstanding;
	}

	void MarkCompleted( const TKey &key )
	{
		ClientUsageInfo_t *pUsage = m_MapClientUsageInfo.FindElement( key );
		if ( pUsage && pUsage->m_cCompleted < pUsage->m_cRequests )
			pUsage->m_cCompleted++;
	}

	// For a request that is over as soon as it is allowed.
	[[nodiscard]] bool BCheckAndMarkCompleted( const TKey &key )
	{
		if ( !BCheckRateLimit( key ) )
			return false;
		MarkCompleted( key );
		return true;
	}

	void Validate( CValidator &validator, const char *pchName ) { m_MapClientUsageInfo.Validate( validator, pchName ); }

private:
	static constexpr int k_cMaxExpirePerCall = 10;

	struct ClientUsageInfo_t
	{
		uint64 m_cRequests = 0;
		uint64 m_cCompleted = 0;
		CSTime m_timeWindowStart;
	};

	bool BExpired( const ClientUsageInfo_t &usage ) const
	{
		return usage.m_timeWindowStart.GetMicroSecsPassed() > m_cWindowMs * 1000ll;
	}

	// Forgets idle clients. Each call looks at a few records only, so its cost does not grow with their number.
	void ExpireOldEntries()
	{
		const int cSlots = m_MapClientUsageInfo.MaxElement();
		for ( int cLeft = std::min( cSlots, k_cMaxExpirePerCall ); cLeft > 0; cLeft-- )
		{
			const int i = m_iExpireCursor = ( m_iExpireCursor + 1 ) % cSlots;
			if ( m_MapClientUsageInfo.IsValidIndex( i ) && BExpired( m_MapClientUsageInfo.Element( i ) ) )
				m_MapClientUsageInfo.RemoveAt( i );
		}
	}

	const uint32 m_cMaxRequestsPerWindow;
	const uint32 m_cMaxOutstanding;
	const uint32 m_cWindowMs;
	CUtlMap< TKey, ClientUsageInfo_t > m_MapClientUsageInfo;
	int m_iExpireCursor = 0;
};

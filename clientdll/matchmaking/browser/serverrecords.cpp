/*
 * Turns replies and silences into the ping and the player count that games see, and keeps the
 * records where pointers to them stay valid. Each reply or time-out pushes one sample into a
 * server's window of three, and the shown ping is worked out from that window. Records are reached
 * by index, and m_mapIndexes leads from an address to the index. GetPingSamples condenses the
 * shown pings into one entry for each IP address.
 */
#include "clientdll/matchmaking/browser/serverrecords.h"

#include "clientdll/matchmaking/browser/serverinfo.h"
#include "core0/system.h"
#include "core1/validate.h"

#include <algorithm>
#include <math.h>
#include <span>

namespace
{
constexpr double k_flLongestPing = 3000;
constexpr int k_cMaxPingSamples = 10000;

// Returns the mean of the two samples that lie closest together, so that one outlier changes nothing.
int32 AddPingSample( std::array< int32, 3 > &rgcmsPings, int32 cmsPing )
{
	rgcmsPings = { rgcmsPings[1], rgcmsPings[2], cmsPing };
	// The window fills from the back. A first sample of 80 gives 80, and a second of 100 gives 90.
	if ( rgcmsPings[0] == 0 )
		return rgcmsPings[1] == 0 ? cmsPing : ( rgcmsPings[1] + cmsPing ) / 2;

	std::array< int32, 3 > rgSorted = rgcmsPings;
	std::ranges::sort( rgSorted );
	const auto [nLow, nMiddle, nHigh] = rgSorted;
	// Samples of 50, 60 and 2000 give 55. If both gaps are equal, the higher pair counts, so 40,
	// 50 and 60 also give 55.
	return ( nMiddle + ( nMiddle - nLow < nHigh - nMiddle ? nLow : nHigh ) ) / 2;
}

// Servers claim players that they do not have, to look attractive. The service's count lags, so a small excess is
// believed. So is a full server, which gains nothing by the claim.
int32 CountBelievableHumans( int32 cPlayers, int32 cBots, int32 cMaxPlayers, int32 cAuthPlayers )
{
	const int32 cHumans = cPlayers - cBots;
	// A count of 0 from the service overrules even a full server.
	if ( cHumans <= 0 || cAuthPlayers == 0 )
		return 0;
	if ( cMaxPlayers > 0 && cMaxPlayers <= cPlayers )
		return cMaxPlayers - cBots;
	// A negative count means that there is none, and the claim stands. Otherwise the tolerance is
	// one player plus an eighth: a claim of 20 humans needs a count of 17, and a count of 16 is
	// shown as 16.
	return cAuthPlayers < 0 || cHumans - 1 - cHumans / 8 <= cAuthPlayers ? cHumans : cAuthPlayers;
}

uint64 RecordKey( uint32 unIP, uint16 usQueryPort, bool bRelay )
{
	// Bit 0 is the relay flag, the next 16 bits are the port and the 32 above them the IP, so
	// different servers never share a key.
	return uint64( unIP ) << 17 | uint64( usQueryPort ) << 1 | bRelay;
}

GameServerPingSample_t Merge( std::span< const GameServerPingSample_t > samples )
{
	// There must be at least one sample, or the division below fails. The mean is rounded down.
	uint32 cmsSum = 0;
	for ( const GameServerPingSample_t &sample : samples )
		cmsSum += sample.m_cmsAveragePing;
	const uint32 cmsAverage = cmsSum / samples.size();

	// Both values become floats before the subtraction, because an unsigned difference would wrap.
	// Pings of 40 and 45 have the mean 42 and a deviation of sqrt( 13 / 2 ), about 2.5.
	float flSquares = 0;
	for ( const GameServerPingSample_t &sample : samples )
		flSquares += powf( float( cmsAverage ) - float( sample.m_cmsAveragePing ), 2 );
	return { samples[0].m_unServerIP, cmsAverage, sqrtf( flSquares / samples.size() ) };
}
}  // namespace

void serverlist_serveritem_t::ApplyReply( const serverinfo_t &info, bool bSpectator, double flSecondsToReply )
{
	info.CopyTo( *this, bSpectator );
	m_bUnanswered = false;
	m_bHasReplied = true;
	m_cBots = std::max( info.m_cBots, 0 );
	m_cPlayersClaimed = std::max( info.m_cPlayers, 0 );
	// Must come after the two counts above, which CountPlayers reads. The claim is kept unreduced
	// so that a later count of the service can be weighed against it.
	m_cPlayers = CountPlayers( m_nAuthPlayers );

	const char *pchSlash = strchr( info.m_szVersion, '/' );
	m_nServerVersion = ParseServerVersion( pchSlash ? pchSlash + 1 : info.m_szVersion );

	// A negative time or one above 3000 ms counts as a silence, while 2500 ms is kept as it is.
	const double flPing = trunc( flSecondsToReply * 1000 );
	const int32 cmsPing =
		AddPingSample( m_rgcmsPings, flPing < 0 || flPing > k_flLongestPing ? k_cmsPingOfSilence : int32( flPing ) );

	// The number changes with each reply, so that a player sees that the refresh has happened.
	m_cmsPing = cmsPing > 1 && cmsPing == m_cmsPing ? cmsPing - 1 : cmsPing;
}

int32 serverlist_serveritem_t::CountPlayers( int32 nAuthPlayers ) const
{
	return m_cBots + CountBelievableHumans( m_cPlayersClaimed, m_cBots, m_cMaxPlayers, nAuthPlayers );
}

void serverlist_serveritem_t::ApplyTimeOut()
{
	// One silence barely shows: after samples of 50 and 60 the ping is still 55. A second one in a
	// row raises it to 2000.
	m_cmsPing = AddPingSample( m_rgcmsPings, k_cmsPingOfSilence );
	m_bUnanswered |= !m_bHadSuccessfulResponse;
	m_szServerName[0] = '\0';
	m_cPlayers = 0;
	m_cMaxPlayers = 0;
}

int CServerRecords::Find( uint32 unIP, uint16 usQueryPort, bool bRelay ) const
{
	const int *piServer = m_mapIndexes.FindElement( RecordKey( unIP, usQueryPort, bRelay ) );
	return piServer ? *piServer : -1;
}

int CServerRecords::Add( uint32 unIP, uint16 usQueryPort, bool bRelay )
{
	// A full set of blocks grows by a new block. The vector may move its pointers, but the records
	// stay in place.
	if ( m_cRecords == m_vecBlocks.Count() * k_cPerBlock )
		m_vecBlocks.AddToTail( std::make_unique< Block_t >() );

	serverlist_serveritem_t &server = ( *this )[m_cRecords];
	// The slot may still hold a record from before RemoveAll.
	server = {};
	server.m_NetAdr = { usQueryPort, usQueryPort, unIP };
	m_mapIndexes.InsertOrOverwrite( RecordKey( unIP, usQueryPort, bRelay ), m_cRecords );
	return m_cRecords++;
}

void CServerRecords::RemoveAll()
{
	// The blocks stay allocated, and Add fills them again from the first slot.
	m_cRecords = 0;
	m_mapIndexes.RemoveAll();
}

CUtlVector< GameServerPingSample_t > CServerRecords::GetPingSamples() const
{
	CUtlVector< GameServerPingSample_t > vecPings;
	for ( int iServer = 0; iServer < m_cRecords; iServer++ )
	{
		const serverlist_serveritem_t &server = ( *this )[iServer];
		if ( server.m_cmsPing > 0 && server.m_cmsPing < server.k_cmsPingOfSilence )
			vecPings.AddToTail( { server.m_NetAdr.m_unIP, uint32( server.m_cmsPing ) } );
	}
	// Brings equal addresses together, which the search for the end of each run relies on.
	std::ranges::sort( vecPings, {}, &GameServerPingSample_t::m_unServerIP );

	CUtlVector< GameServerPingSample_t > vecSamples;
	for ( GameServerPingSample_t *pFirst = vecPings.begin(), *pEnd; pFirst != vecPings.end(); pFirst = pEnd )
	{
		pEnd =
			std::ranges::upper_bound( pFirst, vecPings.end(), pFirst->m_unServerIP, {}, &GameServerPingSample_t::m_unServerIP );
		vecSamples.AddToTail( Merge( { pFirst, pEnd } ) );
	}

	// Cutting off the tail instead would always drop the highest addresses.
	while ( vecSamples.Count() > k_cMaxPingSamples )
		vecSamples.FastRemove( WeakRandomInt( 0, vecSamples.Count() - 1 ) );
	return vecSamples;
}

void CServerRecords::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "CServerRecords", this, pchName );
	ValidateOwned( m_vecBlocks, m_mapIndexes );
	for ( const std::unique_ptr< Block_t > &pBlock : m_vecBlocks )
		validator.ClaimMemory( pBlock.get() );
}

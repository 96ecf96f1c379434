#pragma once

// The servers of one list, and what a reply or a silence does to a server's record.

#include "core1/utlhashmap.h"
#include "public/core1/utlvector.h"
#include "public/types/matchmaking.h"
#include "public/types/serverbrowser.h"

#include <array>
#include <memory>

struct serverinfo_t;

// The part that games see, and the list's own.
struct serverlist_serveritem_t : serveritem_t
{
	static constexpr int32 k_cmsPingOfSilence = 2000;

	void ApplyReply( const serverinfo_t &info, bool bSpectator, double flSecondsToReply );
	void ApplyTimeOut();

	// The players that the last reply claims, as far as this count of the service makes them believable.
	int32 CountPlayers( int32 nAuthPlayers ) const;

	std::array< int32, 3 > m_rgcmsPings = {};  // the oldest first; 0 is no sample
	int32 m_nAuthPlayers = -1;                 // as in ListedServer_t
	int32 m_cPlayersClaimed = 0;               // by the last reply
	int m_nPass = -1;                          // the list's pass that has last queued the server
	bool m_bHasReplied = false;                // in any pass; m_bHadSuccessfulResponse speaks of the last one
};

// There is one record for each query address; a LAN list has another for the spectator relay at that address. Games keep
// pointers to records, so a record never moves, and its memory lasts as long as the list.
class CServerRecords
{
public:
	int Count() const { return m_cRecords; }
	bool IsValidIndex( int iServer ) const { return iServer >= 0 && iServer < m_cRecords; }
	serverlist_serveritem_t &operator[]( int iServer ) const
	{
		return ( *m_vecBlocks[iServer / k_cPerBlock] )[iServer % k_cPerBlock];
	}

	// Returns the record's index. Find returns -1 if there is none, and Add must only be called then.
	int Find( uint32 unIP, uint16 usQueryPort, bool bRelay = false ) const;
	int Add( uint32 unIP, uint16 usQueryPort, bool bRelay = false );
	void RemoveAll();

	// The mean and the deviation of the pings at each IP address. Of more than 10,000 addresses it picks at random.
	CUtlVector< GameServerPingSample_t > GetPingSamples() const;

	void Validate( CValidator &validator, const char *pchName );

private:
	static constexpr int k_cPerBlock = 64;
	using Block_t = std::array< serverlist_serveritem_t, k_cPerBlock >;

	CUtlVector< std::unique_ptr< Block_t > > m_vecBlocks;
	int m_cRecords = 0;
	CUtlHashMap< uint64, int > m_mapIndexes;  // by address
};

#pragma once

// The challenge numbers that a game server has handed out, one for each IP address. A request that repeats its address's
// number proves that the sender receives at that address. So a forged request cannot aim a long reply at somebody else.
//
// A number lasts for an hour after it was last handed out. Every operation takes constant time.

#include "core1/utlhashmap.h"
#include "public/core1/utllinkedlist.h"
#include "public/servertime.h"

class CChallengeTable
{
public:
	// When one more address comes, the one that has not asked for longest is forgotten.
	static constexpr int k_cMaxAddresses = 16385;

	// Returns the address's number, and makes one if it has none. It is never 0xFFFFFFFF, with which a client asks for it.
	uint32 GetChallenge( uint32 unIP );

	// 127.0.0.1 passes with any number.
	bool BCheckChallenge( uint32 unIP, uint32 unChallenge );

	void Validate( CValidator &validator, const char *pchName );

private:
	struct Challenge_t
	{
		bool BHasExpired() const;

		uint32 m_unIP = 0;
		uint32 m_unChallenge = 0;
		CSTime m_timeHandedOut;
	};

	void Remove( int iChallenge );

	CUtlLinkedList< Challenge_t > m_listChallenges;  // by the time at which they were last handed out
	CUtlHashMap< uint32, int > m_mapIPToChallenge;
};

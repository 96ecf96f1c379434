#pragma once

#include <atomic>

constexpr char k_pchSlowHost[] = "slow.example";

// A host whose address is 127.0.0.1, once this is set. Until then, a look-up takes 5 seconds of the moved clocks and fails.
constexpr char k_pchLateHost[] = "late.example";
inline std::atomic< bool > g_bLateHostKnown = false;

// While this exists, the look-up of k_pchSlowHost does not end.
class CSlowDNS
{
public:
	CSlowDNS() { s_cBlocked = 0; }
	~CSlowDNS()
	{
		s_cBlocked = k_nReleased;
		s_cBlocked.notify_all();
	}

	bool BBlocksALookup() const { return s_cBlocked == 1; }
	static void Block()
	{
		if ( int nExpected = 0; s_cBlocked.compare_exchange_strong( nExpected, 1 ) )
			s_cBlocked.wait( 1 );
	}

private:
	static constexpr int k_nReleased = -1;
	static inline std::atomic< int > s_cBlocked = k_nReleased;
};

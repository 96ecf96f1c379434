/*
 * Checks that a reference-counted object gets its final call once, however many threads share it,
 * and that it can refuse to be deleted. The object reports to a Fate_t that the test owns and that
 * must outlive it.
 */
#include "core1/refcount.h"

#include <atomic>
#include <gtest/gtest.h>
#include <thread>

namespace
{
class IThing
{
public:
	virtual int AddRef() = 0;
	virtual int Release() = 0;
};

struct Fate_t
{
	bool m_bRecycle = false;
	std::atomic< int > m_cFinalReleases = 0;
	std::atomic< int > m_cDestroyed = 0;
};

class CThing : public CRefCounted1< IThing >
{
public:
	explicit CThing( Fate_t &fate ) : m_fate( fate ) {}

private:
	~CThing() override { m_fate.m_cDestroyed++; }
	bool OnFinalRelease() override
	{
		m_fate.m_cFinalReleases++;
		// False keeps the object alive at a count of zero, from which AddRef can revive it.
		return !m_fate.m_bRecycle;
	}

	Fate_t &m_fate;
};
}  // namespace

TEST( RefCount, TheLastOfManyThreadsDeletesOnce )
{
	Fate_t fate;
	IThing *pThing = new CThing( fate );
	std::vector< std::jthread > vecThreads;
	for ( int iThread = 0; iThread < 4; iThread++ )
	{
		// Taken before the thread starts, so that the object cannot die before the lambda runs.
		pThing->AddRef();
		vecThreads.emplace_back( [pThing] {
			for ( int i = 0; i < 50000; i++ )
			{
				pThing->AddRef();
				pThing->Release();
			}
			pThing->Release();
		} );
	}
	EXPECT_EQ( fate.m_cFinalReleases, 0 );
	ReleaseRefCounted( &pThing );
	// Clearing joins the threads, so the counters are settled when they are read.
	vecThreads.clear();
	EXPECT_EQ( fate.m_cFinalReleases, 1 );
	EXPECT_EQ( fate.m_cDestroyed, 1 );
}

TEST( RefCount, AnObjectThatRecyclesItselfSurvives )
{
	Fate_t fate{ .m_bRecycle = true };
	IThing *pThing = new CThing( fate );
	EXPECT_EQ( pThing->Release(), 0 );
	EXPECT_EQ( fate.m_cDestroyed, 0 );

	fate.m_bRecycle = false;
	EXPECT_EQ( pThing->AddRef(), 1 );
	pThing->Release();
	EXPECT_EQ( fate.m_cDestroyed, 1 );
}

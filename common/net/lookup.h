#pragma once

// For work items that ask the system's resolver. It can block for half a minute and cannot be interrupted, while a
// shutdown waits for the work items:
//
//	uint32 unIP = RunLookup( [strHost] { return ResolveHostNameToIP( strHost ); }, [&] { return pool.BIsExiting(); } );

#include "core0/threadtools.h"
#include "core1/refcount.h"

#include <system_error>
#include <thread>

// Runs fnLookUp on a thread of its own, and returns its result. Once fnGiveUp returns true, the result is empty and the
// look-up is left to itself, so it must own all that it uses.
template < class TLookUp, class TGiveUp >
auto RunLookup( TLookUp fnLookUp, TGiveUp fnGiveUp )
{
	using Result_t = decltype( fnLookUp() );
	struct Shared_t : CRefCount
	{
		Result_t m_result{};
		CThreadEvent m_done;
	};
	auto pShared = AdoptRef( new Shared_t );
	try
	{
		std::thread( [=] {
			pShared->m_result = fnLookUp();
			pShared->m_done.Set();
		} ).detach();
	}
	catch ( const std::system_error & )
	{
		return Result_t();
	}

	constexpr uint32 k_cMilliSecBetweenChecks = 20;
	while ( !pShared->m_done.Wait( k_cMilliSecBetweenChecks ) )
	{
		if ( fnGiveUp() )
			return Result_t();
	}
	return pShared->m_result;
}

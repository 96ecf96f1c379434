#pragma once

// For work items that ask the system's resolver. It can block for half a minute and cannot be interrupted, while a
// shutdown waits for the work items:
//
//	uint32 unIP = RunLookup( [strHost] { return ResolveHostNameToIP( strHost ); }, [&] { return pool.BIsExiting(); } );

#include "core0/threadtools.h"
#include "core1/refcount.h"

// Calls pfnRun( pv ) on a new thread that nobody joins. Returns false if the system has no room for another thread.
bool StartDetachedThread( CThread::ThreadProc_t pfnRun, void *pv );

// Runs fnLookUp on a thread of its own, and returns its result. Once fnGiveUp returns true, the result is empty and the
// look-up is left to itself, so it must own all that it uses.
template < class TLookUp, class TGiveUp >
auto RunLookup( TLookUp fnLookUp, TGiveUp fnGiveUp )
{
	using Result_t = decltype( fnLookUp() );
	struct Shared_t : CRefCount
	{
		explicit Shared_t( const TLookUp &fnLookUp ) : m_fnLookUp( fnLookUp ) {}

		TLookUp m_fnLookUp;
		Result_t m_result{};
		CThreadEvent m_done;
	};
	auto Run = []( void *pvShared ) -> void * {
		auto pShared = AdoptRef( static_cast< Shared_t * >( pvShared ) );
		pShared->m_result = pShared->m_fnLookUp();
		pShared->m_done.Set();
		return NULL;
	};

	auto pShared = AdoptRef( new Shared_t( fnLookUp ) );
	pShared->AddRef();  // for the thread
	if ( !StartDetachedThread( Run, pShared.Get() ) )
	{
		pShared->Release();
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

#pragma once

#include "core0/threadtools.h"

// A named 64-bit counter that developers can list in a running process. Any thread may change it, without a lock.
// Usually a static object:
//
//	static CDebugStat s_statSentMsg( "client/CCMInterface/SentMsg" );
class CDebugStat
{
public:
	// If the counter cannot be registered, this asserts, and the counter stays 0.
	explicit CDebugStat( const char *pchName );
	~CDebugStat();
	CDebugStat( const CDebugStat & ) = delete;
	CDebugStat &operator=( const CDebugStat & ) = delete;

	void Set( int64 nValue )
	{
		if ( m_pValue )
			ThreadInterlockedExchange64( m_pValue, nValue );
	}
	void Add( int64 nAmount )
	{
		if ( m_pValue )
			ThreadInterlockedExchangeAdd64( m_pValue, nAmount );
	}
	void Subtract( int64 nAmount ) { Add( -nAmount ); }
	void Increment() { Add( 1 ); }
	void Decrement() { Add( -1 ); }

	int64 Get() const { return m_pValue ? __atomic_load_n( m_pValue, __ATOMIC_RELAXED ) : 0; }

private:
	int64 *m_pValue;
};

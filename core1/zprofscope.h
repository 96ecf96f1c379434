#pragma once

// Measures the rest of the current block for the profiler:
//
//	ZPROF_SCOPE( "CNet::BFrameFuncPoll", Network );
//
// While no profile runs, a scope costs one read of a counter.

#include "core0/zprof.h"

// Returns the calling thread's profile, which is created and registered on first use.
TavokZProf::CZProfile *GetOrCreateThreadZProfile();

class CZProfAutoScope
{
public:
	// The name must be a literal, because its address identifies the scope.
	explicit CZProfAutoScope( const char *pchName, const char *pchBudgetGroup = TavokZProf::k_pchBudgetGroupServerMain )
	{
		if ( g_ZProfProfilesRunningCount != 0 ) [[unlikely]]
			m_pProfile = Enter( pchName, pchBudgetGroup, this );
	}
	~CZProfAutoScope()
	{
		if ( m_pProfile ) [[unlikely]]
			Exit( m_pProfile );
	}
	CZProfAutoScope( const CZProfAutoScope & ) = delete;
	CZProfAutoScope &operator=( const CZProfAutoScope & ) = delete;

private:
	static TavokZProf::CZProfile *Enter( const char *pchName, const char *pchBudgetGroup, const void *pvScope );
	static void Exit( TavokZProf::CZProfile *pProfile );

	TavokZProf::CZProfile *m_pProfile = NULL;
};

// The group is the last word of one of the budget groups' names: ServerMain, ClientDLL, Encryption, ...
#define ZPROF_SCOPE( pchName, group ) CZProfAutoScope zprofScope( pchName, TavokZProf::k_pchBudgetGroup##group )

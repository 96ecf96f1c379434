#include "core1/zprofscope.h"

#include "core0/dbg.h"

#include <memory>
#include <mutex>

using namespace TavokZProf;

namespace
{
// Takes the first slot that is empty or whose thread has ended. NULL when there is none.
ThreadProfile_t *AddThreadProfile( CZProfile *pProfile )
{
	std::lock_guard lock( g_ZProfManager.m_mutex );
	for ( ThreadProfile_t *&pRecord : g_ZProfManager.m_rgpThreads )
	{
		if ( pRecord && ThreadIsThreadIdRunning( pRecord->m_unThreadId ) )
			continue;
		if ( pRecord )
			delete pRecord->m_pProfile;
		delete pRecord;
		pRecord = new ThreadProfile_t{ ThreadGetCurrentId(), pProfile };
		return pRecord;
	}
	AssertMsg( false, "No room for new profile in zprof thread profile list, grow MAX_THREADS_TO_ZPROF_AT_ONCE" );
	return NULL;
}
}  // namespace

CZProfile *GetOrCreateThreadZProfile()
{
	if ( g_ZProfile )
		return g_ZProfile;

	// Stored before registering, because the report about a full table may run profiled code.
	CZProfile *pProfile = g_ZProfile = CreateZProfile();
	pProfile->m_pThreadRecord = AddThreadProfile( pProfile );

	// A profile that is not registered with the manager is deleted at the end of its thread.
	if ( !pProfile->m_pThreadRecord )
		static thread_local std::unique_ptr< CZProfile > s_pUnregistered( pProfile );
	return pProfile;
}

CZProfile *CZProfAutoScope::Enter( const char *pchName, const char *pchBudgetGroup, const void *pvScope )
{
	CZProfile *pProfile = GetOrCreateThreadZProfile();
	if ( !pProfile->BIsRecording() )
		return pProfile;

	CZProfNode *&pNode = pProfile->m_pCurrentNode;
	AssertAs( pNode->GetNameAddress(), "m_pvOrigNameAddress" );
	if ( pNode->GetNameAddress() != pchName )
		pNode = pNode->GetSubNode( pchName, pchBudgetGroup );
	pNode->EnterScope( pvScope );
	pProfile->m_bAtRoot = false;
	return pProfile;
}

void CZProfAutoScope::Exit( CZProfile *pProfile )
{
	if ( !pProfile->BIsRecording() )
		return;

	CZProfNode *&pNode = pProfile->m_pCurrentNode;
	if ( pNode->ExitScope() )
	{
		AssertAs( pNode->GetParent(), "m_pParent" );
		if ( pNode->GetParent() )
			pNode = pNode->GetParent();
	}
	pProfile->m_bAtRoot = pNode == pProfile->m_pRoot;
}

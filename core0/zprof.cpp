/*
 * Builds a tree of call counts and cycle times for each thread's profile. GetSubNode finds or
 * creates the node of a scope below its parent, and EnterScope and ExitScope then bracket each
 * call.
 */
#include "core0/zprof.h"

#include "core0/plattime.h"

#include <utility>

constinit int32 volatile g_ZProfProfilesRunningCount = 0;
constinit TavokZProf::CZProfManager g_ZProfManager;

namespace TavokZProf
{
CZProfNode::CZProfNode( const char *pchName, CZProfNode *pParent, const char *pchBudgetGroup )
	: m_pvOrigNameAddress( pchName ), m_pchBudgetGroup( pchBudgetGroup ), m_pParent( pParent )
{}

CZProfNode::~CZProfNode()
{
	// The list moves on to the sibling before the child is deleted, as the link lies inside the
	// child.
	while ( m_pChild )
		delete std::exchange( m_pChild, m_pChild->m_pSibling );
}

CZProfNode *CZProfNode::GetSubNode( const char *pchName, const char *pchBudgetGroup )
{
	for ( CZProfNode *pChild = m_pChild; pChild; pChild = pChild->m_pSibling )
	{
		// The budget group is not compared: a node keeps the one it was created with.
		if ( pChild->m_pvOrigNameAddress == pchName )
			return pChild;
	}

	CZProfNode *pChild = new CZProfNode( pchName, this, pchBudgetGroup );
	pChild->m_pSibling = std::exchange( m_pChild, pChild );
	return pChild;
}

// A recursion counts each call, but its time only once.
void CZProfNode::EnterScope( const void * )
{
	m_cCalls++;
	// Only the outermost call starts the clock: three nested calls add 3 to m_cCalls but a single
	// time span.
	if ( m_cOpen++ == 0 )
		m_ulEntered = Plat_Cycles();
}

bool CZProfNode::ExitScope()
{
	if ( m_cOpen == 0 || --m_cOpen > 0 )
		return false;
	m_ulCycles += Plat_Cycles() - m_ulEntered;
	return true;
}

CZProfile::CZProfile() : m_pRoot( new CZProfNode( "Root", NULL, k_pchBudgetGroupServerMain ) ), m_pCurrentNode( m_pRoot ) {}

CZProfile::~CZProfile()
{
	delete m_pRoot;
}
}  // namespace TavokZProf

TavokZProf::CZProfile *&ZProfileOfThread()
{
	// Returned by reference, so that a caller can store the thread's new profile here;
	// CreateZProfile does not.
	static thread_local TavokZProf::CZProfile *s_pProfile = NULL;
	return s_pProfile;
}

TavokZProf::CZProfile *CreateZProfile()
{
	return new TavokZProf::CZProfile;
}

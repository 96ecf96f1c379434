#pragma once

// The profiler. Code marks a section to measure with ZPROF_SCOPE (core1/zprofscope.h), which uses what is declared here. While
// no profile runs, g_ZProfProfilesRunningCount is 0, and a scope costs one read of that count.

#include "core0/platform.h"
#include "core0/threadtools.h"

namespace TavokZProf
{
// Budget groups, to which scopes belong.
inline constexpr const char *k_pchBudgetGroupServerMain = "ServerMain";
inline constexpr const char *k_pchBudgetGroupClientDLL = "ClientDLL";
inline constexpr const char *k_pchBudgetGroupNetwork = "Network";
inline constexpr const char *k_pchBudgetGroupEncryption = "Encryption";
inline constexpr const char *k_pchBudgetGroupLogger = "Logger";
inline constexpr const char *k_pchBudgetGroupIPC = "IPC";
inline constexpr const char *k_pchBudgetGroupSleeping = "Sleeping";
inline constexpr const char *k_pchBudgetGroupP2P = "P2P";
inline constexpr const char *k_pchBudgetGroupTavokUI = "TavokUI";
inline constexpr const char *k_pchBudgetGroupThreadWorkItem = "ThreadWorkItem";
inline constexpr const char *k_pchBudgetGroupJobs = "Jobs/Coroutines";

// The measurements of one scope. Its parent is the scope that was open when this one was first entered.
class CORE0_INTERFACE CZProfNode
{
public:
	CZProfNode( const char *pchName, CZProfNode *pParent, const char *pchBudgetGroup );
	~CZProfNode();  // also deletes all nodes below this one
	CZProfNode( const CZProfNode & ) = delete;
	CZProfNode &operator=( const CZProfNode & ) = delete;

	// Returns the child with this name, and creates it on first use. Names must be literals: only addresses are compared.
	CZProfNode *GetSubNode( const char *pchName, const char *pchBudgetGroup );

	void EnterScope( const void *pvScope );
	bool ExitScope();  // false while an outer call of the same scope is still open

	CZProfNode *GetParent() const { return m_pParent; }
	const void *GetNameAddress() const { return m_pvOrigNameAddress; }
	const char *GetBudgetGroup() const { return m_pchBudgetGroup; }
	uint32 GetCalls() const { return m_cCalls; }
	uint64 GetCycles() const { return m_ulCycles; }

private:
	const void *m_pvOrigNameAddress;
	const char *m_pchBudgetGroup;
	CZProfNode *m_pParent;
	CZProfNode *m_pChild = NULL;
	CZProfNode *m_pSibling = NULL;
	uint32 m_cCalls = 0;
	int m_cOpen = 0;
	uint64 m_ulEntered = 0;
	uint64 m_ulCycles = 0;
};

// The measurements of one thread.
class CORE0_INTERFACE CZProfile
{
public:
	CZProfile();
	~CZProfile();
	CZProfile( const CZProfile & ) = delete;
	CZProfile &operator=( const CZProfile & ) = delete;

	// True while the profile is enabled, and afterwards until all open scopes are closed.
	bool BIsRecording() const { return m_cEnabled != 0 || !m_bAtRoot; }

	// A thread with a main loop calls this once an iteration, so that times can be shown per frame.
	void MarkFrame() { m_cFrames++; }

	const char *m_pchName = NULL;  // a literal, or NULL until the thread names its profile
	uint32 m_cFrames = 0;
	int m_cEnabled = 0;
	bool m_bAtRoot = true;
	CZProfNode *m_pRoot;
	CZProfNode *m_pCurrentNode;
	struct ThreadProfile_t *m_pThreadRecord = NULL;  // its slot in the manager, or NULL
};

inline constexpr int k_cMaxThreadsToZProf = 512;

struct ThreadProfile_t
{
	uint32 m_unThreadId;
	CZProfile *m_pProfile;
};

// All profiled threads. Lock the mutex to read or change the slots.
struct CZProfManager
{
	CThreadMutex m_mutex;
	ThreadProfile_t *m_rgpThreads[k_cMaxThreadsToZProf] = {};
};
}  // namespace TavokZProf

CORE0_INTERFACE extern int32 volatile g_ZProfProfilesRunningCount;
CORE0_INTERFACE extern TavokZProf::CZProfManager g_ZProfManager;

// The calling thread's profile. It is NULL until a scope creates it. This is a function because a thread-local variable
// of another library is no faster.
CORE0_INTERFACE TavokZProf::CZProfile *&ZProfileOfThread();
#define g_ZProfile ZProfileOfThread()

CORE0_INTERFACE TavokZProf::CZProfile *CreateZProfile();

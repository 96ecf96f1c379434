#pragma once

// The profiler's side that every profiled stretch of code touches. While no profile runs, the count
// stays 0 and a scope costs one read of it.

#include "core0/platform.h"
#include "core0/threadtools.h"

namespace TavokZProf
{
// Budget groups that scopes stand under.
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

// One named stretch of code below its caller's.
class CORE0_INTERFACE CZProfNode
{
public:
	CZProfNode( const char *pchName, CZProfNode *pParent, const char *pchBudgetGroup );
	~CZProfNode();  // with all nodes below it
	CZProfNode( const CZProfNode & ) = delete;
	CZProfNode &operator=( const CZProfNode & ) = delete;

	// The child of that name, made on first use. Names are literals, compared by address.
	CZProfNode *GetSubNode( const char *pchName, int nDetailLevel, const char *pchBudgetGroup, int nBudgetFlags );

	void EnterScope( const void *pvScope );
	bool ExitScope();  // true when the node was left: nothing else in it is open

	CZProfNode *GetParent() const { return m_pParent; }
	const void *GetNameAddress() const { return m_pvOrigNameAddress; }
	const char *GetBudgetGroup() const { return m_pchBudgetGroup; }
	int GetBudgetFlags() const { return m_nBudgetFlags; }
	void SetBudgetFlag( int nFlag ) { m_nBudgetFlags |= nFlag; }
	uint32 GetCalls() const { return m_cCalls; }
	uint64 GetCycles() const { return m_ulCycles; }

private:
	const void *m_pvOrigNameAddress;
	const char *m_pchBudgetGroup;
	int m_nBudgetFlags = 0;
	CZProfNode *m_pParent;
	CZProfNode *m_pChild = NULL;
	CZProfNode *m_pSibling = NULL;
	uint32 m_cCalls = 0;
	int m_cOpen = 0;
	uint64 m_ulEntered = 0;
	uint64 m_ulCycles = 0;
};

// What one thread did while profiles ran.
class CORE0_INTERFACE CZProfile
{
public:
	CZProfile();
	~CZProfile();
	CZProfile( const CZProfile & ) = delete;
	CZProfile &operator=( const CZProfile & ) = delete;

	// Scopes enter and leave nodes while it is enabled, and afterwards until the open ones are closed.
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

// All profiled threads. Whoever walks or changes the slots holds the mutex.
struct CZProfManager
{
	CThreadMutex m_mutex;
	ThreadProfile_t *m_rgpThreads[k_cMaxThreadsToZProf] = {};
};
}  // namespace TavokZProf

CORE0_INTERFACE extern int32 volatile g_ZProfProfilesRunningCount;
CORE0_INTERFACE extern TavokZProf::CZProfManager g_ZProfManager;

// The calling thread's profile, NULL until a scope needs one. A function, since thread-locals of
// another library are no faster and cannot be hidden.
CORE0_INTERFACE TavokZProf::CZProfile *&ZProfileOfThread();
#define g_ZProfile ZProfileOfThread()

CORE0_INTERFACE TavokZProf::CZProfile *CreateZProfile();

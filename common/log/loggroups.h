#pragma once

// Every log message belongs to a group, and each group has its own thresholds. Levels run from 1, the most
// important, to 5. A plain message passes if its level is at most the threshold. All thresholds start at 0, so
// plain messages are dropped until CLogger::ActivateLogGroup.

#include "public/tavoktypes.h"

#include <atomic>

// Other processes name groups by these numbers.
enum ELogGroup
{
	k_ELogGroupConsole = 0,
	k_ELogGroupPublish = 1,
	k_ELogGroupBootstrap = 2,
	k_ELogGroupStartup = 3,
	k_ELogGroupService = 4,
	k_ELogGroupFileOp = 5,
	k_ELogGroupSystem = 6,
	k_ELogGroupSMTP = 7,
	k_ELogGroupAccount = 8,
	k_ELogGroupJob = 9,
	k_ELogGroupCrypto = 10,
	k_ELogGroupNetwork = 11,
	k_ELogGroupReserved12 = 12,
	k_ELogGroupClient = 13,
	k_ELogGroupContent = 14,
	k_ELogGroupCloud = 15,
	k_ELogGroupLogon = 16,
	k_ELogGroupClientPing = 17,
	k_ELogGroupThreads = 18,
	k_ELogGroupReserved19 = 19,
	k_ELogGroupTest = 20,
	k_ELogGroupFileTransfer = 21,
	k_ELogGroupStats = 22,
	k_ELogGroupServerPing = 23,
	k_ELogGroupFriends = 24,
	k_ELogGroupChat = 25,
	k_ELogGroupGuestPass = 26,
	k_ELogGroupLicense = 27,
	k_ELogGroupP2P = 28,
	k_ELogGroupDataCollection = 29,
	k_ELogGroupCustom = 30,
	k_ELogGroupSVCM = 31,
	k_ELogGroupHTTPClient = 32,
	k_ELogGroupHTTPServer = 33,
};

inline constexpr int k_cLogGroups = 34;

constexpr bool BIsValidLogGroup( int iLogGroup )
{
	return iLogGroup >= 0 && iLogGroup < k_cLogGroups;
}

// Any thread reads the thresholds, without a lock; CLogger::ActivateLogGroup writes them.
struct LogGroup_t
{
	const char *const m_pchName;
	const EServerType m_eDefaultServerType = k_EServerTypeGeneral;  // for events without a server type
	std::atomic< int > m_nLogThreshold = 0;
	std::atomic< int > m_nConsoleThreshold = 0;
};

extern LogGroup_t g_rgLogGroups[k_cLogGroups];

// Returns false for an invalid group. Call this before you build a text that takes long.
inline bool BLogGroupPassesConsole( int iLogGroup, int nConsoleLevel )
{
	return BIsValidLogGroup( iLogGroup ) && nConsoleLevel <= g_rgLogGroups[iLogGroup].m_nConsoleThreshold;
}

// Returns false for an invalid group.
inline bool BLogGroupPassesLog( int iLogGroup, int nLogLevel )
{
	return BIsValidLogGroup( iLogGroup ) && nLogLevel <= g_rgLogGroups[iLogGroup].m_nLogThreshold;
}

// Returns "" for an invalid group.
const char *GetLogGroupName( int iLogGroup );

// Prints a plain message if its level passes the group's console threshold, also after CLogger::Shutdown.
void SpewIfConsoleLevel( int iLogGroup, int nLevel, const char *pchFormat, ... ) PRINTF_FORMAT( 3, 4 );

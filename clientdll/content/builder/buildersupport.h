#pragma once

// Small helpers that the files of this folder share.

#include "clientdll/engine/tavokengine.h"
#include "common/crypto/crypto.h"
#include "common/jobs/jobcondition.h"
#include "common/jobs/jobthread.h"
#include "common/log/logger.h"
#include "core1/checksum_sha1.h"

// The levels of the content log.
enum EBuilderLogLevel
{
	k_EBuilderLogImportant = 2,
	k_EBuilderLogProgress = 4,
	k_EBuilderLogTrace = 5,
};

#define BUILDER_LOG( level, ... )                                                                                                \
	CLogger::Log( k_ELogGroupContent, k_ESpewMessage, k_EBuilderLog##level, k_EBuilderLog##level, __VA_ARGS__ )

// Pauses the running job until the condition has held once, or returns false when the time has passed. The condition is tested
// in every pass of the main loop, so the job does not lose the rest of a frame.
[[nodiscard]] bool BYieldingWaitUntil( auto BCondition, int64 cMicroSecLimit )
{
	bool bHasHeld = false;
	const auto BTest = [&] { return bHasHeld = bHasHeld || BCondition(); };
	if ( BTest() )
		return true;

	const CSTime stStart;
	CJobLocal< CJobCondition > condition( GTavokEngine().GetFrameFunctionMgr(), BTest );
	do
		condition->YieldingWait();
	while ( !BTest() && stStart.GetMicroSecsPassed() < cMicroSecLimit );
	return bHasHeld;
}

inline CSHA DigestOf( const uint8 *pubData, uint32 cubData )
{
	CSHA sha;
	CCrypto::GenerateSHA1Digest( pubData, cubData, sha.m_rgubDigest );
	return sha;
}

inline CUtlString HexOfDigest( const CSHA &sha )
{
	CUtlString strHex;
	strHex.BinaryToHex( false, sha.m_rgubDigest, k_cubSHA1Hash );
	return strHex;
}

constexpr uint64 KilobytesRoundedUp( uint64 cub )
{
	return cub / 1024 + ( cub % 1024 != 0 );
}

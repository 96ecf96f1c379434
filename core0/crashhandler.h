#pragma once

// The process's crash handler. This one uploads nothing: a dump is a report of the program, the account and the call
// stack, printed as a warning. Any thread may call it.

#include "core0/platform.h"

#define CRASHHANDLER_INTERFACE_VERSION "crashhandler001"

class ICrashHandler
{
public:
	// A session stands for one program that can crash. Returns a number above 0.
	virtual int CreateSession() = 0;
	virtual void DescribeSession(
		int hSession, const char *pchAppID, const char *pchVersion, const char *pchDate, bool bFullMemory, uint32, uint32 ) = 0;
	virtual void ReleaseSession( int hSession ) = 0;
	virtual void WriteDump( int hSession, uint32 unExceptionInfo, uint32 unBuildID ) = 0;

	// These three go into every later dump.
	virtual void SetComment( const char *pchComment ) = 0;
	virtual void SetTavokID( uint32 unLow, uint32 unHigh ) = 0;
	virtual void SetAppID( uint32 unAppID ) = 0;

protected:
	~ICrashHandler() = default;
};

// The factory returns the ICrashHandler for its version name, and NULL for any other.
typedef void *( *CrashHandlerFactory_t )( const char *pchVersion, int *pnReturnCode );
CORE0_INTERFACE CrashHandlerFactory_t GetCrashHandlerFactory();

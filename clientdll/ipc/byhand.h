#pragma once

// The methods that interfaces.tbl marks "by hand". The generated proxy opens the call and passes it to Call<Method>, with a
// va_list in place of "..."; the generated dispatcher begins the trace and passes the call to Serve<Method>.

#include "public/tavoktypes.h"

class CDispatchCall;
class CProxyCall;
class IClientAppManager;
class IClientGameStats;

// The request says which of the two sizes the caller wants, but the reply holds neither.
bool CallGetAppSizeOnDisk( CProxyCall &ipc, AppId_t nAppID, uint64 *pcubSize, uint64 *pcubDepotSize );
void ServeGetAppSizeOnDisk( IClientAppManager &impl, CDispatchCall &ipc );

// The values of the format travel packed, and reach the implementation's method of the same name with a V.
EResult CallReportString( CProxyCall &ipc, uint64 ulSessionID, uint32 unSeverity, const char *pchFormat, va_list args );
void ServeReportString( IClientGameStats &impl, CDispatchCall &ipc );
EResult CallReportStringAccumulated(
	CProxyCall &ipc, uint64 ulSessionID, uint32 unSeverity, const char *pchFormat, va_list args );
void ServeReportStringAccumulated( IClientGameStats &impl, CDispatchCall &ipc );

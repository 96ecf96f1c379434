#include "clientdll/ipc/byhand.h"

#include "clientdll/ipc/dispatchcall.h"
#include "clientdll/ipc/proxycall.h"
#include "interfaces/iclientappmanager.h"
#include "interfaces/iclientgamestats.h"

bool CallGetAppSizeOnDisk( CProxyCall &ipc, AppId_t nAppID, uint64 *pcubSize, uint64 *pcubDepotSize )
{
	// The other end only asks whether each word is 0, so the addresses themselves stay in this process.
	ipc.Put( nAppID );
	ipc.Put( uint32( pcubSize != NULL ) );
	ipc.Put( uint32( pcubDepotSize != NULL ) );
	ipc.Send();
	return ipc.Get< bool >();
}

static uint64 *GetWantedSize( CDispatchCall &ipc, uint64 &storage )
{
	bool bWanted = ipc.Request().GetUnsignedInt() != 0;
	IPCSpewAppend( bWanted ? "data(8 bytes), " : "NULL, " );
	return bWanted ? &storage : NULL;
}

void ServeGetAppSizeOnDisk( IClientAppManager &impl, CDispatchCall &ipc )
{
	uint64 cubSize = 0;
	uint64 cubDepotSize = 0;
	AppId_t nAppID = ipc.Get< AppId_t >();
	uint64 *pcubSize = GetWantedSize( ipc, cubSize );
	uint64 *pcubDepotSize = GetWantedSize( ipc, cubDepotSize );
	ipc.PutResult( impl.GetAppSizeOnDisk( nAppID, pcubSize, pcubDepotSize ) );
}

EResult CallReportString( CProxyCall &ipc, uint64 ulSessionID, uint32 unSeverity, const char *pchFormat, va_list args )
{
	ipc.Put( ulSessionID );
	ipc.Put( unSeverity );
	ipc.PutString( pchFormat );
	ipc.PutFormatArgs( pchFormat, args );
	ipc.Send();
	return ipc.Get< EResult >();
}

EResult CallReportStringAccumulated( CProxyCall &ipc, uint64 ulSessionID, uint32 unSeverity, const char *pchFormat, va_list args )
{
	return CallReportString( ipc, ulSessionID, unSeverity, pchFormat, args );
}

// The format comes from a game: it is passed on, and never printed with.
static void ServeReport( IClientGameStats &impl, decltype( &IClientGameStats::ReportStringV ) pfnReport, CDispatchCall &ipc )
{
	uint64 ulSessionID = ipc.Get< uint64 >();
	uint32 unSeverity = ipc.Get< uint32 >();
	const char *pchFormat = ipc.GetString();
	std::string_view values = ipc.Request().PeekRemaining();
	EResult eResult = ( impl.*pfnReport )( ulSessionID, unSeverity, pchFormat, int32( values.size() ), values.data() );

	// The trace of a report shows no result.
	ipc.PutNoResult();
	ipc.PutBytes( &eResult, sizeof( eResult ) );
}

void ServeReportString( IClientGameStats &impl, CDispatchCall &ipc )
{
	ServeReport( impl, &IClientGameStats::ReportStringV, ipc );
}

void ServeReportStringAccumulated( IClientGameStats &impl, CDispatchCall &ipc )
{
	ServeReport( impl, &IClientGameStats::ReportStringAccumulatedV, ipc );
}

#include "clientdll/engine/findbestcell.h"

#include "clientdll/engine/tavokengine.h"
#include "common/ipc/pipewaiter.h"
#include "common/log/logger.h"
#include "common/net/http/http.h"
#include "common/net/http/httpclient.h"
#include "common/net/net_misc.h"
#include "common/net/udpsocket.h"
#include "core0/system.h"

#include <errno.h>
#include <netinet/in.h>

namespace
{
constexpr uint16 k_usProbePort = 27019;
constexpr uint32 k_unCellIDRequest = 6201;
constexpr uint32 k_unCellIDReply = 6202;
constexpr uint32 k_cMilliSecUDPTimeout = 500;
constexpr char k_szNonceHeader[] = "x-tavok-nonce";

// The pause before each probe keeps many clients from reaching one server at the same moment.
constexpr uint32 k_cMicroSecPauseStep = 50000;
constexpr int k_cMaxPauseSteps = 40;

#define LogProbe( ... ) CLogger::Log( k_ELogGroupClient, k_ESpewMessage, 4, 4, __VA_ARGS__ )

int CreateProbeSocket()
{
	netadr_t adrAny;
	return CreateBoundSocket( k_EConnectionTypeUDP, &adrAny, 0, NULL, true );
}

uint32 GetMilliSecSince( uint64 ulCyclesStart )
{
	return ( ReadCycleCounter() - ulCyclesStart ) / ( k_cCyclesPerMicroSecond * 1000 );
}
}  // namespace

CFindBestCellIDJob::CFindBestCellIDJob( const CUtlVector< netadr_t > &vecAddresses )
	: CJob( g_pTavokEngine->GetJobMgr(), "CFindBestCellIDJob" ), m_hSocket( CreateProbeSocket() ),
	  m_unBestPingTime( g_pTavokEngine->GetWinningPingTimeForCellID() )
{
	m_vecAddresses.AddVectorToTail( vecAddresses );
}

CFindBestCellIDJob::~CFindBestCellIDJob() = default;

bool CFindBestCellIDJob::BYieldingRunJob( void * )
{
	for ( const netadr_t &adr : m_vecAddresses )
	{
		BYieldingSleepForTime( WeakRandomInt( 1, k_cMaxPauseSteps ) * k_cMicroSecPauseStep );

		m_adrCurrent = netadr_t( adr.ip, k_usProbePort );
		m_unResultPingTime = k_unPingTimeUnknown;
		if ( !BYieldingCallThreadFunc( &CFindBestCellIDJob::ThreadProbeUDP ) || m_unResultPingTime == k_unPingTimeUnknown )
			YieldingProbeHTTP();

		if ( m_unResultPingTime == k_unPingTimeUnknown || m_unResultPingTime >= m_unBestPingTime )
			continue;

		LogProbe( "CellID: (%s) New Winner! Cell ID is %d\n", NetAdrToString( m_adrCurrent ), int( m_unResultCellID ) );
		m_unBestPingTime = m_unResultPingTime;
		g_pTavokEngine->SetCellID( m_unResultCellID );
		g_pTavokEngine->SetWinningPingTimeForCellID( m_unBestPingTime );
	}
	return true;
}

void CFindBestCellIDJob::ThreadProbeUDP()
{
	char szAddress[k_cchNetAdrMax];
	m_adrCurrent.ToString( szAddress, sizeof( szAddress ) );

	const uint64 ulCyclesStart = ReadCycleCounter();
	LogProbe( "CellID (UDP): (%s) pinging...\n", szAddress );
	if ( !CUDPSocket::BSendTo( m_hSocket.Get(), m_adrCurrent, &k_unCellIDRequest, sizeof( k_unCellIDRequest ) ) )
		return;

	pollfd socket = { m_hSocket.Get(), POLLIN, 0 };
	for ( const CDeadline deadline( k_cMilliSecUDPTimeout );
		  !deadline.BHasPassed() && BPollDescriptors( &socket, 1, deadline.GetMillisecondsLeft() ); )
	{
		// With MSG_TRUNC the result is the whole size of a datagram, also of one that does not fit.
		uint32 rgunReply[2];
		sockaddr_in from = {};
		socklen_t cubFrom = sizeof( from );
		ssize_t cubReply = recvfrom(
			m_hSocket.Get(), rgunReply, sizeof( rgunReply ), MSG_TRUNC, reinterpret_cast< sockaddr * >( &from ), &cubFrom );
		if ( cubReply < 0 && errno != EINTR && errno != EAGAIN )
			return;
		if ( cubReply != sizeof( rgunReply ) || ntohl( from.sin_addr.s_addr ) != m_adrCurrent.ip ||
			rgunReply[0] != k_unCellIDReply )
			continue;

		m_unResultCellID = rgunReply[1];
		m_unResultPingTime = GetMilliSecSince( ulCyclesStart );
		LogProbe( "CellID (UDP): (%s) success, ping time %u ms\n", szAddress, m_unResultPingTime );
		return;
	}
	LogProbe( "CellID (UDP): (%s) Timing out after 500ms.\n", szAddress );
}

void CFindBestCellIDJob::YieldingProbeHTTP()
{
	char szAddress[k_cchNetAdrMax];
	m_adrCurrent.ToString( szAddress, sizeof( szAddress ) );

	// The server echoes this number. A proxy that replies from its cache cannot, and its speed would mean nothing.
	char szNonce[32];
	Q_snprintf( szNonce, sizeof( szNonce ), "%d", WeakRandomInt( 0, INT32_MAX ) );

	LogProbe( "CellID (HTTP): (%s) pinging...\n", szAddress );
	const uint64 ulCyclesStart = ReadCycleCounter();
	{
		auto pRequest = AdoptRef( new CHTTPClientRequest( k_EHTTPMethodGET, szAddress, "/server-status", false ) );
		pRequest->SetRequestHeaderValue( k_szNonceHeader, szNonce );
		m_pHTTPRequest = AdoptRef( g_pTavokEngine->GetHTTPClient()->SendRequest( pRequest, true ) );
	}
	const bool bSucceeded = m_pHTTPRequest->BYieldingWaitForCompletion();
	const uint32 unPingTime = GetMilliSecSince( ulCyclesStart );

	CRefPtr< CHTTPRequestHandle > pHandle = std::move( m_pHTTPRequest );
	CHTTPClientResponse *pResponse = pHandle->AccessResponse();
	if ( !bSucceeded || pResponse->GetStatusCode() != k_EHTTPStatusCode200OK )
		return;

	if ( Q_stricmp( pResponse->GetResponseHeaderValue( k_szNonceHeader, "" ), szNonce ) != 0 )
	{
		LogProbe( "CellID (HTTP): (%s) response came from a cache somewhere! ignoring. RTT=%u ms.\n", szAddress, unPingTime );
		return;
	}
	LogProbe( "CellID (HTTP): (%s) success, ping time %u ms\n", szAddress, unPingTime );

	CKeyValuesAutoDelete pkvStatus( new KeyValues( "status" ) );
	pkvStatus->LoadFromBuffer( "status", CUtlString( pResponse->AccessBody().PeekRemaining() ) );
	const CellID_t unCellID = pkvStatus->GetInt( "cell", k_uCellIDInvalid );
	if ( unCellID == k_uCellIDInvalid )
		return;

	m_unResultCellID = unCellID;
	m_unResultPingTime = unPingTime;
}

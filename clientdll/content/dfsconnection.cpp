#include "clientdll/content/dfsconnection.h"

#include "clientdll/engine/tavokengine.h"
#include "clientdll/user/base/messagejob.h"
#include "clientdll/user/user.h"
#include "common/log/enum_names.h"
#include "common/log/logfile.h"
#include "common/log/loggroups.h"
#include "common/net/http/http.h"
#include "common/net/http/httpclient.h"
#include "common/net/net.h"
#include "core0/urltools.h"
#include "core1/fileio.h"
#include "corestd/commandline.h"
#include "public/callbacks/user.h"

namespace
{
constexpr const char *k_pchLocalFileName = "localfilename";  // in the working directory

constexpr int64 k_cMicroSecLimitConnecting = 120 * k_cMicroSecPerSecond;
constexpr int64 k_cMicroSecLimitRequested = 1200 * k_cMicroSecPerSecond;
constexpr int64 k_cMicroSecTransferTimeout = 300 * k_cMicroSecPerSecond;
constexpr int64 k_cMicroSecDisconnectTimeout = 5 * k_cMicroSecPerSecond;
constexpr uint32 k_cMicroSecPollFast = k_cMicroSecPerSecond / 10;
constexpr uint32 k_cMicroSecPollConnecting = k_cMicroSecPerSecond;
constexpr uint32 k_cMicroSecPollServerBusy = 10 * k_cMicroSecPerSecond;

constexpr uint32 k_unDataVersion = 1;
constexpr uint32 k_unFailureDeletingFile = 4251;
constexpr uint32 k_unFailureStartingTransfer = 4263;

constexpr uint16 k_usHTTPPort = 80;
constexpr uint16 k_usHTTPPortDistanceInTests = 4;  // the beta and dev universes serve HTTP this far above the DFS port

#pragma pack( push, 1 )
struct MsgClientFileToDownload_t
{
	static constexpr EMsg k_eMsg = k_EMsgClientFileToDownload;
	uint32 m_unServerIP;
	uint16 m_usServerPort;
	char m_rgchFileName[128];
};

// The data version follows, and the bootstrapper's version if there is one.
struct MsgClientDFSAuthenticateRequest_t
{
	static constexpr EMsg k_eMsg = k_EMsgClientDFSAuthenticateRequest;
	char m_rgchFileName[128];
};

struct MsgClientDFSDownloadStatus_t
{
	static constexpr EMsg k_eMsg = k_EMsgClientDFSDownloadStatus;
	uint32 m_unVersion;
	uint32 m_cConnectAttempts;
	uint32 m_cConnectCompletions;
	uint32 m_cTransferAttempts;
	uint32 m_cTransferCompletions;
	uint32 m_cPackets;
	uint32 m_cubReceived;
	uint32 m_cubLastPacket;
	uint32 m_cMilliSecInTransfer;
	uint64 m_cMicroSecConnected;
};

// Eight counters follow.
struct MsgClientDFSEndSession_t
{
	static constexpr EMsg k_eMsg = k_EMsgClientDFSEndSession;
	EResult m_eResult;
};
#pragma pack( pop )
static_assert( sizeof( MsgClientFileToDownload_t ) == 134 && sizeof( MsgClientDFSDownloadStatus_t ) == 44 );

CLogFile s_logCustom( "custom_log", k_ELogGroupCustom, 131072, 3 );
CCommandLineParam s_paramViaHTTP( "-complete_install_via_http", "Run installation completion over HTTP by default" );

PRINTF_FORMAT( 1, 2 ) void Log( const char *pchFormat, ... )
{
	CUtlString strLine;
	va_list args;
	va_start( args, pchFormat );
	strLine.FormatV( pchFormat, args );
	va_end( args );
	s_logCustom.Log( strLine, true );
}

CUtlString TextOf( const netadr_t &adr )
{
	char rgchAddress[32];
	adr.ToString( rgchAddress, sizeof( rgchAddress ) );
	return rgchAddress;
}

EResult EResultFromHTTPStatus( int nStatusCode )
{
	switch ( nStatusCode )
	{
	case 200:
		return k_EResultOK;
	case 403:
		return k_EResultAccessDenied;
	case 404:
		return k_EResultFileNotFound;
	case 408:
		return k_EResultBusy;
	default:
		return k_EResultFail;
	}
}

void SetParam( CHTTPClientRequest &request, const char *pchName, uint64 ulValue )
{
	const CUtlStringBuilder strValue( "%llu", ulValue );
	if ( request.GetMethod() == k_EHTTPMethodGET )
		request.SetGETParamRaw( pchName, strValue.Get(), strValue.Length() );
	else
		request.SetPOSTParamRaw( pchName, strValue.Get(), strValue.Length() );
}

CRefPtr< CHTTPClientRequest > MakeHTTPRequest(
	EHTTPMethod eMethod, CTavokID tavokID, netadr_t adrServer, const char *pchRemoteName )
{
	const bool bTestUniverse = tavokID.GetEUniverse() == k_EUniverseBeta || tavokID.GetEUniverse() == k_EUniverseDev;
	adrServer.port = bTestUniverse ? adrServer.port + k_usHTTPPortDistanceInTests : k_usHTTPPort;

	char rgchName[2048];
	Q_URLEncode( rgchName, sizeof( rgchName ), pchRemoteName, Q_strlen( pchRemoteName ) );
	auto pRequest = AdoptRef(
		new CHTTPClientRequest( eMethod, TextOf( adrServer ), CUtlStringBuilder( "/dfs/download/%s/", rgchName ), false ) );

	uint64 ulVersion;
	GTavokEngine().BGetBootstrapperVersion( &ulVersion );
	SetParam( *pRequest, "clientversion", uint32( ulVersion ) );
	SetParam( *pRequest, "tavokid", tavokID.ToUint64() );
	return pRequest;
}

EResult YieldingDownload( CTavokID tavokID, const netadr_t &adrServer, const char *pchRemoteName )
{
	if ( !s_paramViaHTTP.BIsPresent() )
	{
		CJobLocal< CClientDFSConnection > connection( tavokID );
		if ( connection->BYieldingDownloadFile( adrServer, pchRemoteName, k_pchLocalFileName ) == k_EResultOK )
			return k_EResultOK;
	}

	CJobLocal< CUtlBuffer > bufFile;
	const EResult eResult = CClientDFSConnection::BYieldingDownloadFileViaHTTP( tavokID, adrServer, pchRemoteName, &*bufFile );
	if ( eResult != k_EResultOK )
		return eResult;
	return BDeleteFile( k_pchLocalFileName ) && BWriteBufferToFile( *bufFile, k_pchLocalFileName ) ? k_EResultOK
																								   : k_EResultIOFailure;
}

void OnFileToDownload( CUser &user, CClientMsg< MsgClientFileToDownload_t > &msg )
{
	DFSDownloadResult_t result;
	memcpy( result.m_rgchFileName, msg.Body().m_rgchFileName,
		strnlen( msg.Body().m_rgchFileName, sizeof( result.m_rgchFileName ) - 1 ) );
	const netadr_t adrServer( msg.Body().m_unServerIP, msg.Body().m_usServerPort );
	result.m_eResult = YieldingDownload( user.GetTavokID(), adrServer, result.m_rgchFileName );
	user.PostCallbackToAll( result );
}

const CMessageJobType s_fileToDownload( "DownloadFromDFS", k_EMsgClientFileToDownload, OnFileToDownload );
}  // namespace

CClientDFSConnection::CClientDFSConnection( CTavokID tavokID )
	: m_tavokID( tavokID ), m_FileTransferMgr( this, &GTavokEngine().GetFrameFunctionMgr() )
{}

CClientDFSConnection::~CClientDFSConnection()
{
	Assert( unsigned(m_FileTransferMgr.Count()) == (m_cTransferAttempts - m_cTransferCompletions) );
	DropConnection();
}

EResult CClientDFSConnection::BYieldingDownloadFile(
	const netadr_t &adrServer, const char *pchRemoteName, const char *pchLocalName )
{
	const CSTime stStart;
	while ( m_eResultReceive != k_EResultOK && BStep( adrServer, pchRemoteName, pchLocalName ) )
	{
		// If the first transfer has failed, BStep has just requested the file again. The result of this second transfer is
		// final.
		const bool bHasFailed = m_eResultReceive != k_EResultNoConnection;
		if ( bHasFailed && !BIsInFlight() )
			break;

		const bool bExpired = !GJobCur().BYieldingSleepUnlessExpired( m_pace.m_cMicroSecPoll, stStart, m_pace.m_cMicroSecLimit );
		if ( bExpired && BIsInFlight() )
			GJobCur().BYieldingSleepForTime( m_pace.m_cMicroSecPoll );
		if ( ( bExpired || bHasFailed ) && !BIsInFlight() )
			break;
	}

	Log( "Download result %s", PchNameFromEResult( m_eResultReceive ) );
	YieldingEndSession();
	return m_eResultReceive;
}

// Does what the current state calls for. Returns false if the download cannot go on.
bool CClientDFSConnection::BStep( const netadr_t &adrServer, const char *pchRemoteName, const char *pchLocalName )
{
	if ( BIsConnecting() )
		return true;

	if ( m_hConnection == k_hConnectionInvalid )
		StartConnect( adrServer );
	else if ( m_eResultReceive == k_EResultServiceUnavailable )
	{
		m_eResultReceive = k_EResultNoConnection;
		m_pace.m_cMicroSecPoll = k_cMicroSecPollServerBusy;
	}
	else if ( BIsTransferring() )
		SendStatusIfDue();
	else
		return BStartTransfer( pchRemoteName, pchLocalName );
	return true;
}

void CClientDFSConnection::StartConnect( const netadr_t &adrServer )
{
	Log( "Attempting connection to %s", TextOf( adrServer ).Get() );
	m_eResultReceive = k_EResultNoConnection;
	m_pace = { k_cMicroSecLimitConnecting, k_cMicroSecPollConnecting };
	m_stConnectStarted.SetToServerTime();

	m_hConnection = CNet::AsyncConnectDefaultParser( k_EConnectionTypeTCP, this, &adrServer,
		k_uNetFlagNoIOCP | k_uNetFlagUnboundSocket | k_uNetFlagRawStreamRecv, NULL, NULL, NULL, eNetQOSLevelHigh );
	if ( m_hConnection != k_hConnectionInvalid )
		m_cConnectAttempts++;
}

// Returns false if asking again is of no use.
bool CClientDFSConnection::BStartTransfer( const char *pchRemoteName, const char *pchLocalName )
{
	bool bKeepWaiting = true;
	if ( BRequestFile( pchRemoteName, pchLocalName, &bKeepWaiting ) )
		Log( "Successful file request %s %s", pchRemoteName, pchLocalName );
	else
	{
		m_unSystemError = errno;
		m_bRequestFailed = true;
		Log( "Failed file request %s %s: GLE: %X", pchRemoteName, pchLocalName, m_unSystemError );
		if ( !bKeepWaiting )
			return false;
	}
	m_stats = {};
	m_pace = { k_cMicroSecLimitRequested, k_cMicroSecPollFast };
	return true;
}

bool CClientDFSConnection::BSend( auto &msg )
{
	msg.Hdr().m_tavokId = m_tavokID;
	return CNet::BAsyncSend( msg.Hdr().m_EMsg, m_hConnection, msg.PubPkt(), msg.CubPkt() );
}

bool CClientDFSConnection::BRequestFile( const char *pchRemoteName, const char *pchLocalName, bool *pbKeepWaiting )
{
	CClientMsg< MsgClientDFSAuthenticateRequest_t > msg;
	Q_strncpy( msg.Body().m_rgchFileName, pchRemoteName, sizeof( msg.Body().m_rgchFileName ) );
	msg.AddUintData( k_unDataVersion );
	if ( uint64 ulVersion; GTavokEngine().BGetBootstrapperVersion( &ulVersion ) )
		msg.AddUintData( uint32( ulVersion ) );
	if ( !BSend( msg ) )
		return false;

	*pbKeepWaiting = false;
	if ( !BDeleteFile( pchLocalName ) )
	{
		m_unFailureCode = k_unFailureDeletingFile;
		return false;
	}
	if ( !m_FileTransferMgr.BReceiveFile( m_hConnection, pchRemoteName, pchLocalName, k_cMicroSecTransferTimeout ) )
	{
		m_unFailureCode = k_unFailureStartingTransfer;
		return false;
	}
	m_cTransferAttempts++;
	return true;
}

void CClientDFSConnection::SendStatusIfDue()
{
	if ( m_stLastStatus.GetMicroSecsPassed() <= k_cMicroSecPerSecond )
		return;
	m_stLastStatus.SetToServerTime();

	CClientMsg< MsgClientDFSDownloadStatus_t > msg;
	msg.Body() = { k_unDataVersion, m_cConnectAttempts, m_cConnectCompletions, m_cTransferAttempts, m_cTransferCompletions,
		m_stats.m_cPackets, m_stats.m_cubReceived, m_stats.m_cubLastPacket, uint32( m_stats.m_cMicroSecInTransfer / 1000 ),
		uint64( m_stConnectStarted.GetMicroSecsPassed() ) };
	BSend( msg );
}

void CClientDFSConnection::YieldingEndSession()
{
	if ( m_hConnection == k_hConnectionInvalid )
		return;

	CJobLocal< CClientMsg< MsgClientDFSEndSession_t > > msg;
	msg->Body().m_eResult = m_eResultReceive;
	for ( uint32 unValue : { k_unDataVersion, m_cConnectAttempts, m_cConnectCompletions, m_cTransferAttempts,
			  m_cTransferCompletions, m_unFailureCode, uint32( m_bRequestFailed ), m_unSystemError } )
		msg->AddUintData( unValue );
	BSend( *msg );

	const CSTime stStart;
	bool bWaiting = CNet::ImmediateDisconnect( m_hConnection );
	while ( bWaiting && m_hConnection != k_hConnectionInvalid )
		bWaiting = GJobCur().BYieldingSleepUnlessExpired( k_cMicroSecPollFast, stStart, k_cMicroSecDisconnectTimeout );
	DropConnection();
}

void CClientDFSConnection::DropConnection()
{
	const HConnection hConnection = std::exchange( m_hConnection, k_hConnectionInvalid );
	CNet::BRemoveConnectionCallback( hConnection, this );
	CNet::DestroyConnection( hConnection );
}

void CClientDFSConnection::ConnectSucceeded( HConnection )
{
	Log( "Connection completed" );
	AssertOrReturn( m_cConnectAttempts > m_cConnectCompletions );
	m_cConnectCompletions++;
}

void CClientDFSConnection::ConnectFailed( HConnection, EResult eResult )
{
	Log( "Connection failed %s", PchNameFromEResult( eResult ) );
	AssertOrReturn( m_cConnectAttempts > m_cConnectCompletions );
	m_cConnectCompletions++;
	DropConnection();
}

void CClientDFSConnection::ConnectionDisconnected( HConnection hConnection, EResult eResult )
{
	Log( "Connection disconnected %s", PchNameFromEResult( eResult ) );
	m_FileTransferMgr.AbortTransfers( hConnection, eResult );
	Assert( !BIsTransferring() );
	DropConnection();
}

void CClientDFSConnection::RecvPkt( CNetPacket *pPacket )
{
	m_stats.m_cPackets++;
	m_stats.m_cubReceived += pPacket->CubData();
	m_stats.m_cubLastPacket = pPacket->CubData();

	CCycleTimer timer;
	timer.MarkStart();
	m_FileTransferMgr.BRecvPkt( pPacket );
	timer.MarkEnd();
	m_stats.m_cMicroSecInTransfer += timer.GetElapsedMicroSeconds();
}

void CClientDFSConnection::OnReceiveComplete( EResult eResult, const char *pchLocalName, const char *pchRemoteName )
{
	Log( "Receive complete %s %s %s", PchNameFromEResult( eResult ), pchLocalName, pchRemoteName );
	Assert( m_cConnectAttempts==m_cConnectCompletions );
	m_eResultReceive = eResult;
	m_cTransferCompletions++;
}

EResult CClientDFSConnection::BYieldingDownloadFileViaHTTP(
	CTavokID tavokID, const netadr_t &adrServer, const char *pchRemoteName, CUtlBuffer *pbufFile )
{
	Log( "Trying file request %s over HTTP", pchRemoteName );
	CHTTPClient &client = *GTavokEngine().GetHTTPClient();
	CJobLocal< CRefPtr< CHTTPRequestHandle > > pHandle;
	*pHandle = AdoptRef( client.SendRequest( MakeHTTPRequest( k_EHTTPMethodGET, tavokID, adrServer, pchRemoteName ), false ) );
	const bool bAnswered = ( *pHandle )->BYieldingWaitForCompletion();

	CHTTPClientResponse &response = *( *pHandle )->AccessResponse();
	const EResult eResult = bAnswered ? EResultFromHTTPStatus( response.GetStatusCode() ) : k_EResultTimeout;
	Log( "HTTP File request %s result: %d", pchRemoteName, response.GetStatusCode() );
	if ( eResult == k_EResultOK )
		pbufFile->Swap( response.AccessBody() );

	const CRefPtr< CHTTPClientRequest > pReport = MakeHTTPRequest( k_EHTTPMethodPOST, tavokID, adrServer, pchRemoteName );
	SetParam( *pReport, "httpstatuscode", response.GetStatusCode() );
	SetParam( *pReport, "eresult", eResult );
	SetParam( *pReport, "bytesdownloaded", response.GetBodyBytesReceived() );
	client.SendRequest( pReport, false )->Release();
	return eResult;
}

// Requests for chunks and manifests, as they are for every kind of source.

#include "clientdll/content/download/csinterface.transport.h"

#include "clientdll/apps/applog.h"
#include "clientdll/content/contentmanifest.h"
#include "clientdll/content/download/csinterface.internal.h"
#include "clientdll/content/download/csinterface.rates.h"
#include "clientdll/engine/tavokengine.h"
#include "common/log/enum_names.h"
#include "common/net/netfilter.h"
#include "core1/convar.h"
#include "core1/validate.h"
#include "public/rtime.h"

static ConVar s_bCSForceNoCache( "@bCSForceNoCache", "0" );
static ConVar s_strCSNoCacheHeader( "@strCSNoCacheHeader", "no-cache" );

namespace
{
using ContentPath_t = CFormatBuffer< 128 >;

EResult EResultFromChunkError( int nStatus )
{
	switch ( nStatus )
	{
	case k_EHTTPStatusCode400BadRequest:
		return k_EResultInvalidParameter;
	case k_EHTTPStatusCode401Unauthorized:
		return k_EResultNotLoggedOn;
	case k_EHTTPStatusCode403Forbidden:
		return k_EResultAccessDenied;
	case k_EHTTPStatusCode404NotFound:
		return k_EResultFileNotFound;
	case k_EHTTPStatusCode408RequestTimeout:
		return k_EResultTimeout;
	default:
		return k_EResultFail;
	}
}

// The size of the content that a response brings: 0 for an error, and for a body that was cut off.
uint32 GetContentSize( const CHTTPClientResponse &response )
{
	return response.GetStatusCode() == k_EHTTPStatusCode200OK ? response.GetBody().TellPut() : 0;
}
}  // namespace

CHTTPExchange::CHTTPExchange( CHTTPClient *pClient, CRefPtr< CHTTPClientRequest > pRequest )
	: m_pClient( pClient ), m_pRequest( std::move( pRequest ) )
{}

CHTTPExchange::~CHTTPExchange()
{
	if ( m_pHandle && !m_pHandle->BIsCompleted() )
		m_pClient->AbortRequest( m_pHandle );
}

bool CHTTPExchange::BYieldingSend()
{
	m_pHandle = AdoptRef( m_pClient->SendRequest( m_pRequest, false ) );
	return m_pHandle->BYieldingWaitForCompletion();
}

bool CHTTPExchange::BReadBody( KeyValues &kv ) const
{
	const CUtlBuffer &bufBody = GetResponse().GetBody();
	const CUtlString strText( std::string_view( static_cast< const char * >( bufBody.Base() ), bufBody.TellPut() ) );
	return kv.LoadFromBuffer( kv.GetName(), strText.Get(), NULL, k_EKeyValuesFromOutside );
}

std::unique_ptr< IDepotDownloadInterface > CreateDownloadInterface( CDepotDownloadMgr &manager, const DownloadSource_t &source )
{
	switch ( source.m_eType )
	{
	case k_EContentDownloadSourceTypeCS:
		return std::make_unique< CCSInterface >( manager, source );
	case k_EContentDownloadSourceTypeCDN:
		return std::make_unique< CDepotCDNInterface >( manager, source );
	default:
		return std::make_unique< CDepotLCSInterface >( manager, source );
	}
}

// Counts its own lifetime as one transfer, which has failed unless it is told a size. Keep it in a CJobLocal.
class CDepotHTTPDownloadInterface::CTimedTransfer
{
public:
	explicit CTimedTransfer( const CDepotHTTPDownloadInterface &transport )
		: m_rates( transport.m_manager.GetDownloadRates() ), m_ulSourceKey( transport.GetSourceKey() )
	{
		m_rates.TransferStart( m_ulSourceKey, this );
	}
	~CTimedTransfer() { m_rates.TransferComplete( m_ulSourceKey, this, m_cubReceived, m_bFromOtherSession ); }

	uint32 m_cubReceived = 0;
	bool m_bFromOtherSession = false;

private:
	CDownloadRates &m_rates;
	const uint64 m_ulSourceKey;
};

CDepotHTTPDownloadInterface::CDepotHTTPDownloadInterface( CDepotDownloadMgr &manager, const DownloadSource_t &source )
	: m_manager( manager ), m_sVHost( source.m_strVHost ), m_unSourceID( source.m_unSourceID ), m_eSourceType( source.m_eType ),
	  m_sHostName( source.m_strHost )
{}

CDepotHTTPDownloadInterface::~CDepotHTTPDownloadInterface()
{
	if ( !m_listOutstandingChunks.IsEmpty() )
		CDepotHTTPDownloadInterface::CloseConnection();
}

void CDepotHTTPDownloadInterface::Log( const char *pchFormat, ... ) const
{
	CUtlString strMessage;
	va_list args;
	va_start( args, pchFormat );
	strMessage.FormatV( pchFormat, args );
	va_end( args );
	ContentLog( "HTTP (%s,%u) - %s (%s): %s", PchNameFromEContentDownloadSourceType( m_eSourceType ), m_unSourceID,
		m_sHostName.Get(), m_sVHost.Get(), strMessage.Get() );
}

// Two steps of a linear congruential generator. All clients must compute the same weights.
double CDepotHTTPDownloadInterface::GetChunkWeight( const ChunkRequestKey_t &key ) const
{
	constexpr uint32 k_unLow31Bits = 0x7FFFFFFF;
	constexpr uint32 k_unFactor = 1103515245;
	constexpr uint32 k_unIncrement = 12345;

	const uint32 unSeed = ( m_unSourceID & k_unLow31Bits ) * k_unFactor + k_unIncrement;
	const uint32 unHash = ( unSeed ^ ( GetFirstWord( key.m_SHA ) & k_unLow31Bits ) ) * k_unFactor + k_unIncrement;
	return int32( unHash & k_unLow31Bits ) * 0x1p-31;
}

CRefPtr< CHTTPClientRequest > CDepotHTTPDownloadInterface::CreateRequest( EHTTPMethod eMethod, const char *pchURL ) const
{
	auto pRequest = AdoptRef( new CHTTPClientRequest( eMethod, m_sHostName, pchURL, false ) );
	pRequest->SetRequestHeaderValue( "host", m_sVHost );
	return pRequest;
}

void CDepotHTTPDownloadInterface::PrepareRequest( CHTTPClientRequest &request )
{
	if ( s_bCSForceNoCache.GetInt() != 0 )
	{
		request.SetRequestHeaderValue( "Cache-Control", s_strCSNoCacheHeader.GetString() );
		request.SetURL( CUtlStringBuilder( "%s?%u", request.GetURL(), CRTime::RTime32TimeCur() ) );
	}
	m_manager.ApplyProxyAuthorization( request );
}

// After k_EResultOK, CreateContentRequest may be called for the depot until the next wait.
EResult CDepotHTTPDownloadInterface::EYieldingPrepareDepot( DepotId_t unDepotID )
{
	if ( AuthenticateDepotID( unDepotID ) != k_EResultOK )
		return k_EResultAccessDenied;
	return BIsConnected() ? k_EResultOK : k_EResultNoConnection;
}

CRefPtr< CHTTPClientRequest > CDepotHTTPDownloadInterface::CreateContentRequest( DepotId_t unDepotID, const char *pchPath )
{
	CRefPtr< CHTTPClientRequest > pRequest =
		CreateRequest( k_EHTTPMethodGET, CUtlStringBuilder( "%s%s", pchPath, GetURLToken( unDepotID ) ) );
	pRequest->SetLogURLLength( Q_strlen( pchPath ) );
	PrepareRequest( *pRequest );
	return pRequest;
}

EResult CDepotHTTPDownloadInterface::RequestChunks( DepotId_t unDepotID, const CUtlVector< CSHA > &vecChunks )
{
	if ( EResult eResult = EYieldingPrepareDepot( unDepotID ); eResult != k_EResultOK )
		return eResult;

	for ( const CSHA &sha : vecChunks )
	{
		char rgchDigest[2 * k_cubSHA1Hash + 1];
		Q_binarytohex( sha.m_rgubDigest, k_cubSHA1Hash, rgchDigest, sizeof( rgchDigest ) );
		CRefPtr< CHTTPClientRequest > pRequest =
			CreateContentRequest( unDepotID, ContentPath_t( "/depot/%d/chunk/%s", unDepotID, rgchDigest ) );

		// OnRequestCompleted is told only the first response, so the body behind a redirect would be fetched for nothing.
		pRequest->SetRedirectHandler( NULL );

		auto pHandle = AdoptRef( m_manager.GetHTTPClient()->SendRequest( pRequest, false ) );
		pHandle->SetRequestHandler( this );
		m_manager.GetDownloadRates().TransferStart( GetSourceKey(), pHandle );
		m_listOutstandingChunks.AddToTail( { std::move( pHandle ), unDepotID, sha } );
	}
	return k_EResultOK;
}

void CDepotHTTPDownloadInterface::OnBytesReceived( CHTTPRequestHandle *, int cubReceived )
{
	m_manager.OnBytesReceived( cubReceived );
}

void CDepotHTTPDownloadInterface::OnRequestCompleted( CHTTPRequestHandle *pHandle )
{
	CHTTPClientResponse &response = *pHandle->AccessResponse();
	const int nStatus = response.GetStatusCode();

	int iChunk = m_listOutstandingChunks.Head();
	while ( iChunk != m_listOutstandingChunks.InvalidIndex() && m_listOutstandingChunks[iChunk].m_pHandle != pHandle )
		iChunk = m_listOutstandingChunks.Next( iChunk );
	if ( iChunk == m_listOutstandingChunks.InvalidIndex() )
		return LogDownloadDetail( "Missing dispatch: %s : %u\n", pHandle->AccessClientRequest()->GetURLForLog().Get(), nStatus );

	const OutstandingChunk_t outstanding = std::move( m_listOutstandingChunks[iChunk] );
	m_listOutstandingChunks.Free( iChunk );

	auto pChunk = AdoptRef( new CChunkResponseData( outstanding.m_unDepotID, outstanding.m_SHA ) );
	pChunk->m_cubData = GetContentSize( response );
	m_manager.GetDownloadRates().TransferComplete(
		GetSourceKey(), pHandle, pChunk->m_cubData, BIsResponseFromOtherSession( response ) );
	if ( pChunk->m_cubData > 0 )
	{
		response.AccessBody().Swap( pChunk->m_BufData );
		pChunk->m_bEncrypted = pChunk->m_bCompressed = true;
	}

	m_manager.OnDepotChunkDataReceived(
		pChunk->m_cubData > 0 ? k_EResultOK : EResultFromChunkError( nStatus ), pChunk, m_sHostName );
	OnHTTPStatus( nStatus );
}

void CDepotHTTPDownloadInterface::OnHTTPStatus( int nStatus )
{
	if ( nStatus == k_EHTTPStatusCode200OK )
		return;

	Log( "Received %d (%s) HTTP response", nStatus, PchNameFromEHTTPStatusCode( EHTTPStatusCode( nStatus ) ) );
	if ( nStatus != k_EHTTPStatusCode404NotFound )
		CloseConnection();
}

// Newest first. Aborting the oldest request would free its socket for the next one in the queue, which would be sent.
void CDepotHTTPDownloadInterface::CloseConnection()
{
	Log( "Closing connection" );
	while ( !m_listOutstandingChunks.IsEmpty() )
	{
		const int iNewest = m_listOutstandingChunks.Tail();
		const OutstandingChunk_t outstanding = std::move( m_listOutstandingChunks[iNewest] );
		m_listOutstandingChunks.Free( iNewest );

		outstanding.m_pHandle->SetRequestHandler( NULL );
		m_manager.GetHTTPClient()->AbortRequest( outstanding.m_pHandle );
		m_manager.GetDownloadRates().TransferComplete( GetSourceKey(), outstanding.m_pHandle, 0, false );

		auto pChunk = AdoptRef( new CChunkResponseData( outstanding.m_unDepotID, outstanding.m_SHA ) );
		m_manager.OnDepotChunkDataReceived( k_EResultNoConnection, pChunk, m_sHostName );
	}
}

EResult CDepotHTTPDownloadInterface::YldDownloadManifest( DepotId_t unDepotID, GID_t ManifestGID )
{
	if ( EResult eResult = EYieldingPrepareDepot( unDepotID ); eResult != k_EResultOK )
		return eResult;
	Assert( ManifestGID != k_GIDNil );

	const ContentPath_t path( "/depot/%d/manifest/%llu/%d", unDepotID, ManifestGID, k_nManifestVersion );
	CJobLocal< CHTTPExchange > exchange( m_manager.GetHTTPClient(), CreateContentRequest( unDepotID, path ) );
	{
		CJobLocal< CTimedTransfer > transfer( *this );
		if ( !exchange->BYieldingSend() )
			return k_EResultTimeout;
		transfer->m_cubReceived = GetContentSize( exchange->GetResponse() );
		transfer->m_bFromOtherSession = BIsResponseFromOtherSession( exchange->GetResponse() );
	}

	if ( GetContentSize( exchange->GetResponse() ) > 0 )
		return EYieldingDeliverManifest( unDepotID, ManifestGID, exchange->GetResponse().GetBody() );

	OnHTTPStatus( exchange->GetStatus() );
	return exchange->GetStatus() == k_EHTTPStatusCode404NotFound ? k_EResultFileNotFound : k_EResultFail;
}

// The reply came over plain HTTP. Its signature shows that the service has made this manifest, but not that it is the
// one that was asked for.
EResult CDepotHTTPDownloadInterface::EYieldingDeliverManifest( DepotId_t unDepotID, GID_t gidManifest, const CUtlBuffer &bufBody )
{
	const ClientKey_t key = GetManifestKey( GTavokEngine().GetConnectedUniverse() );
	AssertMsgOnce( key.m_cubKey != 0, "Can't decode content manifest public key" );

	CJobLocal< CRefPtr< CManifestResponseData > > pRecord( AdoptRef( new CManifestResponseData( unDepotID, gidManifest ) ) );
	CContentManifest &manifest = *( *pRecord )->m_pManifest;
	if ( !manifest.BThreadedLoadFromCompressedBuffer( bufBody, &key ) || !manifest.BIs( unDepotID, gidManifest ) )
	{
		Log( "Received an invalid manifest for %llu of depot %u", gidManifest, unDepotID );
		return k_EResultFail;
	}

	m_manager.OnDepotManifestReceived( k_EResultOK, *pRecord, m_sHostName );
	return k_EResultOK;
}

void CDepotHTTPDownloadInterface::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "CDepotHTTPDownloadInterface", this, pchName );
	ValidateOwned( m_sHostName, m_sVHost, m_listOutstandingChunks );
	for ( const OutstandingChunk_t &outstanding : m_listOutstandingChunks )
		ValidateOwned( outstanding.m_pHandle );
}

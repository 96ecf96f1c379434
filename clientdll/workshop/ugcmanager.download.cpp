// The download of one shared file: its details from the CM, then its bytes over HTTP. No request is tried twice.

#include "clientdll/workshop/ugcmanager.h"

#include "clientdll/cloud/cloudlog.h"
#include "clientdll/engine/tavokengine.h"
#include "clientdll/user/base/clientjob.h"
#include "clientdll/user/user.h"
#include "common/jobs/jobthread.h"
#include "common/messages/msgprotobuf.h"
#include "common/net/http/http.h"
#include "common/net/http/httpclient.h"
#include "core1/fileio.h"
#include "tavokmessages_clientserver.pb.h"

// Collects one response body. It stops after the first block that goes beyond the expected size.
class CUGCDownloadStreamingHandler final : public IHTTPStreamingResponseHandler
{
public:
	explicit CUGCDownloadStreamingHandler( uint32 cubExpected ) : m_cubExpected( cubExpected ) {}

	void OnHeadersReceived( CHTTPRequestHandle *, KeyValues * ) override { m_buffer.EnsureCapacity( m_cubExpected ); }
	void OnBodyData( CHTTPRequestHandle *pHandle, CUtlBuffer *pbufChunk, uint32 unOffset ) override;

	void OnBodyComplete( CHTTPRequestHandle *, uint32 cTotalBytesReceived ) override
	{
		Assert( m_bStreamingError || cTotalBytesReceived == (uint32)m_buffer.TellPut() );
	}

	const uint32 m_cubExpected;
	CUtlBuffer m_buffer;
	bool m_bStreamingError = false;
};

void CUGCDownloadStreamingHandler::OnBodyData( CHTTPRequestHandle *pHandle, CUtlBuffer *pbufChunk, uint32 unOffset )
{
	if ( m_bStreamingError )
		return;

	if ( uint64( unOffset ) + pbufChunk->TellPut() > m_cubExpected )
	{
		AssertMsgOnce( false, "UGC streaming received more streaming content than requested" );
		const CHTTPClientRequest &request = *pHandle->AccessClientRequest();
		CloudLogAndFlush( CFormatBuffer< 256 >( "[UGC] Received more streaming content than requested for URL %s%s",
			request.GetHostname(), request.GetURLForLog().Get() ) );
		m_bStreamingError = true;
	}
	if ( unOffset != uint32( m_buffer.TellPut() ) )
	{
		AssertMsgOnce( false, "UGC streaming received content at unexpected location" );
		m_bStreamingError = true;
		return;
	}
	m_buffer.Put( pbufChunk->Base(), pbufChunk->TellPut() );
}

void CUGCDownloadHelper::Log( const char *pchFormat, ... ) const
{
	char rgchText[256];
	va_list args;
	va_start( args, pchFormat );
	Q_vsnprintf( rgchText, sizeof( rgchText ), pchFormat, args );
	va_end( args );
	CloudLog( "[UGC][%llu] %s", m_hUGC, rgchText );
}

// On success the file is in memory, or complete in the download folder.
EResult CUGCDownloadHelper::EYieldingDownloadFromServer()
{
	if ( GTavokEngine().GetOfflineMode() || !BYieldingWaitForUserLoggedOn( &m_user, k_EConnectionPriorityMedium, 10 ) )
		return k_EResultNotLoggedOn;

	CJobLocal< CUtlString > sURL;
	EResult eResult = EYieldingGetDetails( &*sURL );
	if ( eResult != k_EResultOK )
		return eResult;

	Log( "Downloading UGC" );
	if ( m_cubTotal <= k_cubRange )
		eResult = EYieldingDownloadWhole( *sURL );

	// A large file comes in ranges. An empty file takes that path too, without any request: a record with an empty buffer
	// stands for a file on the disk, so that file has to be created.
	if ( eResult == k_EResultOK && !m_pDownloadedUGC->BIsInMemory() )
		eResult = EYieldingDownloadRanges( *sURL );
	if ( eResult == k_EResultOK )
		Log( "Download completed" );
	return eResult;
}

EResult CUGCDownloadHelper::EYieldingGetDetails( CUtlString *psURL )
{
	CJobLocal< CProtoBufMsg< CMsgClientUFSGetUGCDetails > > msgRequest( k_EMsgClientUFSGetUGCDetails );
	CJobLocal< CProtoBufMsg< CMsgClientUFSGetUGCDetailsResponse > > msgReply;
	msgRequest->Body().set_hcontent( m_hUGC );
	if ( !BYieldingAskUnderOwnID( &m_user, *msgRequest, *msgReply, k_EMsgClientUFSGetUGCDetailsResponse ) )
		return k_EResultTimeout;

	const CMsgClientUFSGetUGCDetailsResponse &details = msgReply->Body();
	if ( details.eresult() != k_EResultOK )
		return EResult( details.eresult() );
	if ( !details.has_url() || !details.has_app_id() || !details.has_filename() || !details.has_tavokid_creator() )
		return k_EResultFail;
	if ( !BGetLocalUGCFileName( details.filename().c_str(), &m_pDownloadedUGC->m_sFileName ) )
		return k_EResultFail;

	m_pDownloadedUGC->m_hUGC = m_hUGC;
	m_pDownloadedUGC->m_nAppID = details.app_id();
	m_pDownloadedUGC->m_idCreator = CTavokID( uint64( details.tavokid_creator() ) );
	m_cubTotal = details.file_size();
	*psURL = details.url().c_str();
	return k_EResultOK;
}

// pchRange is NULL for the whole file.
void CUGCDownloadHelper::SendRequest( const char *pchURL, const char *pchRange, CUGCDownloadStreamingHandler *pHandler )
{
	const auto pRequest = AdoptRef( new CHTTPClientRequest( k_EHTTPMethodGET, pchURL ) );
	pRequest->SetStreamingResponseHandler( pHandler );
	if ( pchRange )
		pRequest->SetRequestHeaderValue( "range", pchRange );
	m_pRequest = AdoptRef( GTavokEngine().GetHTTPClient()->SendRequest( pRequest, true ) );
}

EResult CUGCDownloadHelper::EYieldingDownloadWhole( const char *pchURL )
{
	auto *pHandler = new CUGCDownloadStreamingHandler( m_cubTotal );
	CJobLocal< CRefPtr< CUGCDownloadStreamingHandler > > pHeld( AdoptRef( pHandler ) );
	SendRequest( pchURL, NULL, pHandler );
	if ( !m_pRequest->BYieldingWaitForCompletion() )
	{
		Log( "Timed out waiting for response" );
		return k_EResultTimeout;
	}

	const int nStatus = m_pRequest->AccessResponse()->GetStatusCode();
	if ( nStatus != k_EHTTPStatusCode200OK )
	{
		Log( "Received HTTP status code %d", nStatus );
		return k_EResultFail;
	}
	if ( uint32( pHandler->m_buffer.TellPut() ) != m_cubTotal )
	{
		Log( "Received %d bytes, expected %u bytes", pHandler->m_buffer.TellPut(), m_cubTotal );
		return k_EResultFail;
	}

	m_pDownloadedUGC->m_bufContents.Swap( pHandler->m_buffer );
	m_cubDownloaded = m_cubTotal;
	m_pRequest = NULL;
	return k_EResultOK;
}

// Two buffers take turns: while one range arrives in the handler's, a thread writes the range before it from the other.
EResult CUGCDownloadHelper::EYieldingDownloadRanges( const char *pchURL )
{
	struct Transfer_t
	{
		CFileWriter m_writer;
		CUtlBuffer m_bufToWrite;
		CRefPtr< CUGCDownloadStreamingHandler > m_pHandler = AdoptRef( new CUGCDownloadStreamingHandler( k_cubRange ) );
	};
	CJobLocal< std::unique_ptr< Transfer_t > > pHeld( new Transfer_t );
	Transfer_t *pTransfer = pHeld->get();
	auto BYieldingWriteRange = [pTransfer] {
		CUtlBuffer &buf = pTransfer->m_bufToWrite;
		return buf.TellPut() == 0 ||
			BYieldingRunOnThread( [pTransfer, &buf] { return pTransfer->m_writer.Write( buf.Base(), buf.TellPut() ); } );
	};

	if ( EResult eResult = EYieldingOpenPartialFile( &pTransfer->m_writer ); eResult != k_EResultOK )
		return eResult;

	for ( m_cubDownloaded = pTransfer->m_writer.GetPosition(); m_cubDownloaded < m_cubTotal; )
	{
		if ( m_bCancel )
		{
			Log( "Download cancelled" );
			return k_EResultCanceled;
		}

		const uint32 unLastByte = m_cubDownloaded + std::min( m_cubTotal - m_cubDownloaded, k_cubRange ) - 1;
		SendRequest( pchURL, CFormatBuffer< 32 >( "bytes=%u-%u", m_cubDownloaded, unLastByte ), pTransfer->m_pHandler );
		if ( !BYieldingWriteRange() )
		{
			Log( "Couldn't write chunk to file" );
			return k_EResultIOFailure;
		}
		if ( EResult eResult = EYieldingReceiveRange( *pTransfer->m_pHandler ); eResult != k_EResultOK )
			return eResult;

		pTransfer->m_bufToWrite.Clear();
		pTransfer->m_bufToWrite.Swap( pTransfer->m_pHandler->m_buffer );
	}

	if ( !BYieldingWriteRange() )
	{
		Log( "Couldn't write final chunk to disk" );
		return k_EResultIOFailure;
	}
	pTransfer->m_writer.Close();
	if ( !BYieldingRunOnThread( [this] { return BFinishUGCDownload( m_unAccountID, *m_pDownloadedUGC ); } ) )
	{
		Log( "Couldn't write metadata to disk" );
		return k_EResultIOFailure;
	}
	return k_EResultOK;
}

EResult CUGCDownloadHelper::EYieldingOpenPartialFile( CFileWriter *pWriter )
{
	if ( !BYieldingRunOnThread( [this] { return BCreateDirectoryRecursive( GetUGCDownloadFolder( m_unAccountID, m_hUGC ) ); } ) )
		Log( "Couldn't create directory" );
	else if ( !BYieldingRunOnThread( [this] { return BWriteUGCMetadata( m_unAccountID, *m_pDownloadedUGC ); } ) )
		Log( "Couldn't write metadata" );
	else if ( !BYieldingRunOnThread(
				  [this, pWriter] { return BOpenPartialUGC( m_unAccountID, *m_pDownloadedUGC, m_cubTotal, pWriter ); } ) )
		Log( "Couldn't create temp file" );
	else
		return k_EResultOK;
	return k_EResultIOFailure;
}

// Waits for the range that was asked for, checks it and counts it. It may be shorter than asked.
EResult CUGCDownloadHelper::EYieldingReceiveRange( const CUGCDownloadStreamingHandler &handler )
{
	if ( !m_pRequest->BYieldingWaitForCompletion() )
	{
		Log( "Timeout downloading chunk" );
		return k_EResultTimeout;
	}

	// An empty range would be asked for again without end.
	const int nStatus = m_pRequest->AccessResponse()->GetStatusCode();
	const uint32 cubRange = handler.m_buffer.TellPut();
	if ( nStatus != k_EHTTPStatusCode206PartialContent || handler.m_bStreamingError || cubRange == 0 )
	{
		Log( "Received HTTP result %d, bStreamingError=%d", nStatus, handler.m_bStreamingError );
		return k_EResultFail;
	}
	if ( cubRange > m_cubTotal - m_cubDownloaded )
	{
		Log( "Received %llu bytes, expected %u bytes", uint64( m_cubDownloaded ) + cubRange, m_cubTotal );
		return k_EResultFail;
	}

	m_cubDownloaded += cubRange;
	m_pRequest = NULL;
	return k_EResultOK;
}

/*
 * Receives files from a raw byte stream and checks them. Packets pass from BRecvPkt through
 * BRecvBytes to the connection's CTransfer, which collects the bytes, takes whole messages from
 * the front, and writes and hashes the pieces. A handler ends the transfer by setting m_eResult.
 * Receive hands that result back, and Complete then takes the transfer out of the table, deletes
 * the local file after a failure and calls the callback. Lost connections and timeouts come to
 * Complete as well, through AbortTransfers and the frame function.
 */
#include "clientdll/content/filetransfermgr.h"

#include "common/messages/msgbase.h"
#include "common/net/net.h"
#include "core1/checksum_sha1.h"
#include "core1/filedescriptor.h"
#include "core1/fileio.h"

#include <algorithm>
#include <fcntl.h>
#include <optional>
#include <string>

namespace
{
// A piece is written when it has arrived whole, so this also bounds how much of one piece waits in
// m_strCollected.
constexpr uint32 k_cubPieceMax = 1024 * 1024;
constexpr uint64 k_cubBetweenAcks = 1024 * 1024;

#pragma pack( push, 1 )
// Packed, because these records are copied straight from and to the wire. With natural alignment,
// the 4-byte result before the 8-byte size would usually make 16 bytes instead of 12.
struct MsgFileXferResponse_t
{
	static constexpr EMsg k_eMsg = k_EMsgFileXferResponse;
	EResult m_eResult;
	uint64 m_cubFile;
};

// The piece's bytes follow.
struct MsgFileXferData_t
{
	uint64 m_ulOffset;
	uint32 m_cubPiece;
};

struct MsgFileXferEnd_t
{
	EResult m_eResult;
	uint8 m_rgubSHA[k_cubSHA1Hash];
};

struct MsgFileXferDataAck_t
{
	static constexpr EMsg k_eMsg = k_EMsgFileXferDataAck;
	uint64 m_cubReceived;
};
#pragma pack( pop )
static_assert( sizeof( MsgFileXferResponse_t ) == 12 && sizeof( MsgFileXferData_t ) == 12 && sizeof( MsgFileXferEnd_t ) == 24 );

// Takes a record from the front of the bytes, if it is whole.
template < class T >
bool BTake( std::string_view &bytes, T *pRecord )
{
	if ( bytes.size() < sizeof( T ) )
		return false;
	// Copied rather than cast, because a record can start at any address in the stream.
	memcpy( pRecord, bytes.data(), sizeof( T ) );
	bytes.remove_prefix( sizeof( T ) );
	return true;
}

template < class TBody >
void Send( HConnection hConnection, const TBody &body )
{
	CMsg< TBody > msg;
	msg.Body() = body;
	CNet::BAsyncSend( TBody::k_eMsg, hConnection, msg.PubPkt(), msg.CubPkt() );
}
}  // namespace

// One file on its way. The stream has no frames: each message's id tells its length.
class CFileTransferMgr::CTransfer
{
public:
	// O_TRUNC empties a file that already has this name, so construct a transfer only when it is
	// really going to start. The constructor cannot report a failed open; ask BIsFileOpen.
	CTransfer( HConnection hConnection, const char *pchRemoteName, const char *pchLocalName, int64 cMicroSecTimeout )
		: m_strRemoteName( pchRemoteName ), m_strLocalName( pchLocalName ), m_hConnection( hConnection ),
		  m_cMicroSecTimeout( cMicroSecTimeout ), m_fd( OpenFileExact( pchLocalName, O_WRONLY | O_CREAT | O_TRUNC, 0600 ) )
	{}

	bool BIsFileOpen() const { return m_fd.BIsOpen(); }
	bool BHasTimedOut() const { return m_stLastBytes.GetMicroSecsPassed() > m_cMicroSecTimeout; }

	// Returns the transfer's result if these bytes end it.
	std::optional< EResult > Receive( std::string_view bytes, IFileTransferCallback &callback )
	{
		// Any bytes restart the timeout, even a part of a message. A slow transfer can therefore
		// last much longer than the timeout in total.
		m_stLastBytes.SetToServerTime();
		m_strCollected += bytes;

		std::string_view unread = m_strCollected;
		// Handlers shorten rest, and unread follows only after a whole message. If a header is
		// there but its body is not, unread still begins at the header, and the message is parsed
		// again from its start when more bytes come.
		for ( std::string_view rest = unread; !m_eResult && BHandleMessage( rest, callback ); )
			unread = rest;
		m_strCollected.erase( 0, m_strCollected.size() - unread.size() );
		return m_eResult;
	}

	const CUtlString m_strRemoteName;
	const CUtlString m_strLocalName;

private:
	// These take one message from the front of the bytes. They return false if it is not whole yet.
	bool BHandleMessage( std::string_view &bytes, IFileTransferCallback &callback )
	{
		MsgHdr_t hdr;
		if ( !BTake( bytes, &hdr ) )
			return false;

		// The order is one response, then pieces, then the end. m_cubFile is tested for presence,
		// not value, so an empty file passes too. A message out of order, such as a second
		// response, ends the transfer with k_EResultFail.
		if ( hdr.m_EMsg == k_EMsgFileXferResponse && !m_cubFile )
			return BHandleResponse( bytes );
		if ( hdr.m_EMsg == k_EMsgFileXferData && m_cubFile )
			return BHandlePiece( bytes );
		if ( hdr.m_EMsg == k_EMsgFileXferEnd && m_cubFile )
			return BHandleEnd( bytes );

		// The peer's own request may come at any stage. It is answered with the callback's result
		// and a size of 0, and the transfer goes on.
		if ( hdr.m_EMsg == k_EMsgFileXferRequest )
			Send( m_hConnection, MsgFileXferResponse_t{ callback.OnFileRequest( m_hConnection ), 0 } );
		else
			m_eResult = k_EResultFail;
		return true;
	}

	bool BHandleResponse( std::string_view &bytes )
	{
		MsgFileXferResponse_t response;
		if ( !BTake( bytes, &response ) )
			return false;
		// The casts make copies, because the assignment takes its argument by reference and a
		// reference cannot bind to a field of a packed struct.
		if ( response.m_eResult == k_EResultOK )
			m_cubFile = uint64( response.m_cubFile );
		else
			m_eResult = EResult( response.m_eResult );
		return true;
	}

	bool BHandlePiece( std::string_view &bytes )
	{
		MsgFileXferData_t data;
		if ( !BTake( bytes, &data ) )
			return false;
		// Pieces must follow each other without gaps. This check also keeps m_cubReceived at or
		// below *m_cubFile, so the subtraction cannot wrap: with 60 of 100 bytes received, a piece
		// may have up to 40. It comes before the wait for the bytes, so that a bad length fails at
		// once.
		if ( data.m_ulOffset != m_cubReceived || data.m_cubPiece > k_cubPieceMax || data.m_cubPiece > *m_cubFile - m_cubReceived )
		{
			m_eResult = k_EResultFail;
			return true;
		}
		if ( bytes.size() < data.m_cubPiece )
			return false;

		WritePiece( reinterpret_cast< const uint8 * >( bytes.data() ), data.m_cubPiece );
		bytes.remove_prefix( data.m_cubPiece );
		return true;
	}

	bool BHandleEnd( std::string_view &bytes )
	{
		MsgFileXferEnd_t end;
		if ( !BTake( bytes, &end ) )
			return false;

		CSHA sha;
		// The hash can be finished here because each branch below sets m_eResult, after which no
		// message is handled.
		m_hash.Final();
		m_hash.GetHash( sha.m_rgubDigest );
		if ( end.m_eResult != k_EResultOK )
			m_eResult = EResult( end.m_eResult );
		else if ( m_cubReceived != *m_cubFile || sha != CSHA( end.m_rgubSHA ) )
			m_eResult = k_EResultDataCorrupted;
		else
			m_eResult = m_fd.BClose() ? k_EResultOK : k_EResultIOFailure;
		return true;
	}

	void WritePiece( const uint8 *pubPiece, uint32 cubPiece )
	{
		if ( !BWriteWholeToDescriptor( m_fd.Get(), pubPiece, cubPiece ) )
		{
			m_eResult = k_EResultIOFailure;
			return;
		}
		m_hash.Update( pubPiece, cubPiece );

		// Acknowledges when the total passes a multiple of k_cubBetweenAcks. Going from 900,000 to
		// 1,100,000 bytes changes the quotient from 0 to 1 and sends 1,100,000; going on to
		// 1,300,000 sends nothing.
		const uint64 cubBefore = std::exchange( m_cubReceived, m_cubReceived + cubPiece );
		if ( cubBefore / k_cubBetweenAcks != m_cubReceived / k_cubBetweenAcks )
			Send( m_hConnection, MsgFileXferDataAck_t{ m_cubReceived } );
	}

	const HConnection m_hConnection;
	const int64 m_cMicroSecTimeout;
	CSTime m_stLastBytes;
	std::string m_strCollected;         // the beginning of a message
	std::optional< uint64 > m_cubFile;  // known from the server's response on
	// Both the number of bytes written and the offset that the next piece must have.
	uint64 m_cubReceived = 0;
	CSHA1 m_hash;
	// Empty while the transfer runs.
	std::optional< EResult > m_eResult;
	CFileDescriptor m_fd;
};

CFileTransferMgr::CFileTransferMgr( IFileTransferCallback *pCallback, CFrameFunctionMgr *pFrameFunctionMgr )
	: m_pCallback( pCallback )
{
	pFrameFunctionMgr->Register( &m_FrameFunction );
}

CFileTransferMgr::~CFileTransferMgr()
{
	for ( const auto &[hConnection, pTransfer] : m_mapTransfers )
		BDeleteFileExact( pTransfer->m_strLocalName );
}

bool CFileTransferMgr::BReceiveFile(
	HConnection hConnection, const char *pchRemoteName, const char *pchLocalName, int64 cMicroSecTimeout )
{
	// Must come before the transfer is made, because its constructor would already empty the local
	// file.
	if ( m_mapTransfers.contains( hConnection ) )
		return false;
	auto pTransfer = std::make_unique< CTransfer >( hConnection, pchRemoteName, pchLocalName, cMicroSecTimeout );
	if ( !pTransfer->BIsFileOpen() )
		return false;
	m_mapTransfers[hConnection] = std::move( pTransfer );
	return true;
}

bool CFileTransferMgr::BRecvPkt( CNetPacket *pPacket )
{
	return BRecvBytes( pPacket->GetHConnection(), pPacket->PubData(), pPacket->CubData() );
}

bool CFileTransferMgr::BRecvBytes( HConnection hConnection, const uint8 *pubData, uint32 cubData )
{
	const auto it = m_mapTransfers.find( hConnection );
	if ( it == m_mapTransfers.end() )
		return false;
	// This tests whether there is a result, not which one. Complete removes the entry, so the
	// iterator must not be used after it.
	if ( const auto eResult = it->second->Receive( { reinterpret_cast< const char * >( pubData ), cubData }, *m_pCallback ) )
		Complete( hConnection, *eResult );
	return true;
}

void CFileTransferMgr::AbortTransfers( HConnection hConnection, EResult eReason )
{
	if ( m_mapTransfers.contains( hConnection ) )
		Complete( hConnection, eReason == k_EResultTimeout ? k_EResultTimeout : k_EResultRemoteDisconnect );
}

// Ends one transfer at a time, because its callback may change the table.
bool CFileTransferMgr::BFrameFuncRunAll( const CCycleTimer & )
{
	// Searches from the start on each call, as no iterator can be trusted to outlive a callback.
	const auto it = std::ranges::find_if( m_mapTransfers, []( const auto &entry ) { return entry.second->BHasTimedOut(); } );
	if ( it == m_mapTransfers.end() )
		return false;
	Complete( it->first, k_EResultTimeout );
	return true;
}

void CFileTransferMgr::Complete( HConnection hConnection, EResult eResult )
{
	// The connection must be in the table. The entry leaves it before the callback runs, so that
	// the callback can start another transfer on the same connection, while pTransfer keeps both
	// names alive. The file is deleted first as well, or a new transfer to the same name would
	// lose its file.
	const std::unique_ptr< CTransfer > pTransfer = std::move( m_mapTransfers.extract( hConnection ).mapped() );
	if ( eResult != k_EResultOK )
		BDeleteFileExact( pTransfer->m_strLocalName );
	m_pCallback->OnReceiveComplete( eResult, pTransfer->m_strLocalName, pTransfer->m_strRemoteName );
}

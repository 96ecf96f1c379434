#include "tests/support/packets.h"

#include "common/messages/netconnectionbuffer.h"
#include "public/servertime.h"
#include "tests/support/files.h"
#include "tests/support/process.h"

std::vector< std::string > PacketsFromPython( const std::string &strExpression )
{
	const std::string strCommand = std::string( k_pchPython ) + " '" + SourcePath( "tests/support/packets.py" ) + "'";
	const std::string strOutput = OutputOf( strCommand, "(" + strExpression + ")" );

	std::vector< std::string > vecPackets;
	for ( size_t i = 0; i < strOutput.size(); i += sizeof( uint32 ) + vecPackets.back().size() )
	{
		uint32 cubPacket;
		memcpy( &cubPacket, &strOutput[i], sizeof( cubPacket ) );
		vecPackets.push_back( strOutput.substr( i + sizeof( cubPacket ), cubPacket ) );
	}
	return vecPackets;
}

std::string PacketFromPython( const std::string &strExpression )
{
	return PacketsFromPython( strExpression ).at( 0 );
}

static CNetPacket *BorrowingPacket( std::string_view bytes, HConnection hConnection )
{
	CNetPacket *pPacket = CNetPacket::Alloc();
	pPacket->Init( hConnection, bytes.data(), bytes.size() );
	return pPacket;
}

MsgPacketPtr_t ReceivePacket( std::string_view bytes, bool bClientPacket, HConnection hConnection )
{
	CNetPacket *pPacket = BorrowingPacket( bytes, hConnection );
	MsgPacketPtr_t pMsg( IMsgNetPacketFromCNetPacket( pPacket, bClientPacket ) );
	pPacket->Release();
	return pMsg;
}

void FreeReleasedPackets()
{
	CSTime::UpdateServerTime( CNetPacket::k_cMicroSecDeleteDelay );
	CNetPacket::ProcessDeferredDeletes();
}

bool CRecordingSender::BAsyncSend( EMsg eMsg, HConnection hConnection, const void *pubData, uint32 cubData )
{
	return BRecord( { eMsg, hConnection, BytesOf( pubData, cubData ), false } );
}

bool CRecordingSender::BAsyncSendDatagram( HConnection hConnection, const void *pubData, uint32 cubData )
{
	return BRecord( { k_EMsgInvalid, hConnection, BytesOf( pubData, cubData ), true } );
}

bool CRecordingSender::BRecord( SentPacket_t packet )
{
	if ( packet.m_hConnection == k_hConnectionInvalid )
		return false;
	m_vecSent.push_back( std::move( packet ) );
	return true;
}

void CRecordingReceiver::Deliver( std::string_view bytes, HConnection hConnection )
{
	CNetPacket *pPacket = BorrowingPacket( bytes, hConnection );
	RecvPkt( pPacket );
	pPacket->Release();
}

void CRecordingReceiver::RecvPkt( CNetPacket *pPacket )
{
	MsgPacketPtr_t pMsg( IMsgNetPacketFromCNetPacket( pPacket, m_bClientPackets ) );
	if ( !pMsg )
		return;

	if ( CNetConnectionBuffer::BIsMultiMsg( pMsg.get() ) )
		CNetConnectionBuffer::MultiplexMultiMsg( pMsg.get(), this );
	else
		m_vecKept.push_back( std::move( pMsg ) );
}

#include "tests/support/network.h"

#include "common/messages/netpacket.h"
#include "common/net/tcpconnection.h"
#include "common/net/udpconnection.h"

CNetFixture::CNetFixture()
{
	CTCPConnection::GlobalInit( k_ENetSizingClient, GetFrameFunctionMgr() );
	CUDPConnection::GlobalInit( k_ENetSizingClient, GetFrameFunctionMgr() );
	WatchDescriptor( CNet::GetWaitDescriptor() );
}

CNetFixture::~CNetFixture()
{
	ShutDownNetwork();
}

void CNetFixture::ShutDownNetwork()
{
	UnwatchDescriptor( CNet::GetWaitDescriptor() );
	CNet::Shutdown();
}

netadr_t AddressOf( const CStandIn &standIn )
{
	netadr_t adr;
	adr.SetFromString( standIn.GetAddress().c_str() );
	return adr;
}

HConnection CRecordingOwner::Connect( EConnectionType eType, const netadr_t &adrRemote, uint32 uNetFlags,
	INetFilterKeyCallback *pKeyCallback, INetSSLConnectionCallback *pSSLCallback )
{
	Withdraw();
	m_hConnection =
		CNet::AsyncConnectDefaultParser( eType, this, &adrRemote, uNetFlags | k_uNetFlagNoIOCP, pKeyCallback, pSSLCallback );
	return m_hConnection;
}

bool CRecordingOwner::BSend( std::string_view message )
{
	return CNet::BAsyncSend( k_EMsgInvalid, m_hConnection, message.data(), message.size() );
}

void CRecordingOwner::Withdraw()
{
	CNet::BRemoveConnectionCallback( m_hConnection, this );
	CNet::DestroyConnection( std::exchange( m_hConnection, k_hConnectionInvalid ) );
}

std::string CRecordingOwner::AwaitEvents( CMainLoop &loop )
{
	loop.BRunUntil( [this] { return BHasEvents(); } );
	return TakeEvents();
}

bool CRecordingOwner::BAwaitMessages( CMainLoop &loop, size_t cMessages )
{
	return loop.BRunUntil( [&] { return m_cMessages >= cMessages; } );
}

void CRecordingOwner::ConnectSucceeded( HConnection hConnection )
{
	Record( hConnection, "connected" );
}

void CRecordingOwner::ConnectFailed( HConnection hConnection, EResult eResult )
{
	Record( hConnection, "failed " + std::to_string( eResult ) );
}

void CRecordingOwner::ConnectionDisconnected( HConnection hConnection, EResult eResult )
{
	Record( hConnection, "disconnected " + std::to_string( eResult ) );
}

void CRecordingOwner::RecvPkt( CNetPacket *pPacket )
{
	Assert( pPacket->GetHConnection() == m_hConnection );
	m_cMessages++;
	m_cubReceived += pPacket->CubData();
	if ( m_bKeepMessages )
		m_vecMessages.emplace_back( reinterpret_cast< const char * >( pPacket->PubData() ), pPacket->CubData() );
}

void CRecordingOwner::Record( HConnection hConnection, const std::string &strEvent )
{
	Assert( hConnection == m_hConnection );
	m_strEvents += ( BHasEvents() ? ", " : "" ) + strEvent;
}

#include "tests/recording/recordingengine.h"

#include "clientdll/ipc/remoting.h"
#include "common/ipc/interfacemap.trace.h"
#include "core1/utlbuffer.h"
#include "recording/all.h"
#include "tests/fixture/world.h"

#include <arpa/inet.h>
#include <netinet/tcp.h>
#include <stdexcept>
#include <unistd.h>

static constexpr int k_nOn = 1;

struct CRecordingComponents::Objects_t
{
	CRecorder &m_recorder;

#define DECLARE_OBJECT( nID, Interface, User, Object ) CRecording##Interface m_##Interface{ m_recorder };
	FOR_EACH_REMOTED_INTERFACE( DECLARE_OBJECT )
	DECLARE_OBJECT(, IClientMatchmakingServers, , )
};

CRecordingComponents::CRecordingComponents() : m_pObjects( new Objects_t{ m_recorder } )
{
#define USE_OBJECT( nID, Interface, User, Object ) m_impls.m_p##Interface = &m_pObjects->m_##Interface;
	FOR_EACH_REMOTED_INTERFACE( USE_OBJECT )
	USE_OBJECT(, IClientMatchmakingServers, , )
}

CRecordingComponents::~CRecordingComponents() = default;

bool CRecordingComponents::BDispatch( uint8 nInterfaceID, CUtlBuffer &bufRequest, CUtlBuffer &bufReply )
{
	switch ( nInterfaceID )
	{
#define DISPATCH( nID, Interface, User, Object )                                                                                 \
	case nID:                                                                                                                    \
		Dispatch##Interface( m_impls.m_p##Interface, bufRequest, bufReply );                                                     \
		return true;
		FOR_EACH_REMOTED_INTERFACE( DISPATCH )
	}
	return false;
}

class CRecordingEngine::CUtils final : public CRecordingIClientUtils
{
public:
	explicit CUtils( CRecordingEngine &engine ) : CRecordingIClientUtils( engine.m_recorder ), m_engine( engine ) {}

	AppId_t GetAppID() override { return m_engine.m_nAppID; }
	AppId_t SetAppIDForCurrentPipe( AppId_t nAppID, bool ) override { return nAppID; }

private:
	CRecordingEngine &m_engine;
};

CRecordingEngine::CRecordingEngine() : m_pUtils( new CUtils( *this ) )
{
	m_impls.m_pIClientUtils = m_pUtils.get();

	const std::string strAddress = PipeAddress();
	const size_t iColon = strAddress.find( ':' );
	sockaddr_in address = {};
	address.sin_family = AF_INET;
	address.sin_port = htons( std::stoi( strAddress.substr( iColon + 1 ) ) );
	address.sin_addr.s_addr = inet_addr( strAddress.substr( 0, iColon ).c_str() );

	m_fdListener = socket( AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0 );
	setsockopt( m_fdListener, SOL_SOCKET, SO_REUSEADDR, &k_nOn, sizeof( k_nOn ) );
	if ( bind( m_fdListener, reinterpret_cast< sockaddr * >( &address ), sizeof( address ) ) != 0 ||
		listen( m_fdListener, 16 ) != 0 )
		throw std::runtime_error( "cannot listen on " + strAddress );
	m_acceptor = std::thread( &CRecordingEngine::Accept, this );
}

CRecordingEngine::~CRecordingEngine()
{
	shutdown( m_fdListener, SHUT_RDWR );
	m_acceptor.join();
	close( m_fdListener );
	for ( auto &[fd, thread] : m_vecConnections )
	{
		shutdown( fd, SHUT_RDWR );
		thread.join();
		close( fd );
	}
}

std::string CRecordingEngine::LastRequest()
{
	std::lock_guard lock( m_mutex );
	return m_strLastRequest;
}

std::string CRecordingEngine::LastReply()
{
	std::lock_guard lock( m_mutex );
	return m_strLastReply;
}

void CRecordingEngine::ScriptReply( const std::string &strReply )
{
	std::lock_guard lock( m_mutex );
	m_scriptedReply = strReply;
}

void CRecordingEngine::Accept()
{
	for ( int fd; ( fd = accept4( m_fdListener, NULL, NULL, SOCK_CLOEXEC ) ) >= 0; )
	{
		setsockopt( fd, IPPROTO_TCP, TCP_NODELAY, &k_nOn, sizeof( k_nOn ) );
		m_vecConnections.emplace_back( fd, std::thread( &CRecordingEngine::Serve, this, fd ) );
	}
}

void CRecordingEngine::Serve( int fd )
{
	for ( int32 cub; recv( fd, &cub, sizeof( cub ), MSG_WAITALL ) == sizeof( cub ); )
	{
		std::unique_ptr< char[] > pRequest( new char[cub] );  // of exactly its size, for the sanitizer
		CUtlBuffer bufIn( pRequest.get(), cub, CUtlBuffer::READ_ONLY ), bufOut;
		if ( recv( fd, pRequest.get(), cub, MSG_WAITALL ) != cub || !BAnswer( fd, bufIn, bufOut ) )
			break;

		cub = bufOut.TellPut();
		send( fd, &cub, sizeof( cub ), MSG_NOSIGNAL | ( cub > 0 ? MSG_MORE : 0 ) );
		send( fd, bufOut.Base(), cub, MSG_NOSIGNAL );
	}
	shutdown( fd, SHUT_RDWR );
}

// Returns false if the pipe is to be closed.
bool CRecordingEngine::BAnswer( int fd, CUtlBuffer &bufIn, CUtlBuffer &bufOut )
{
	switch ( uint8 nCommand = bufIn.GetUnsignedChar() )
	{
	case 1:
		AnswerInterfaceCall( fd, bufIn, bufOut );
		return true;
	case 3:  // connect a user
		bufOut.PutUnsignedChar( nCommand );
		bufOut.PutInt( k_hUser );
		return true;
	case 4:  // disconnect a user
	case 6:  // ping
		bufOut.PutUnsignedChar( nCommand );
		return true;
	case 9:  // hello: process, thread and cookie
		for ( int nField : { 1, 1, fd } )
			bufOut.PutInt( nField );
		return true;
	default:
		return false;
	}
}

static void KeepIfSmall( std::string &strBytes, const CUtlBuffer &buf )
{
	strBytes.assign( static_cast< const char * >( buf.Base() ), buf.TellMaxPut() <= 4096 ? std::max( buf.TellMaxPut(), 0 ) : 0 );
}

void CRecordingEngine::AnswerInterfaceCall( int fd, CUtlBuffer &bufIn, CUtlBuffer &bufOut )
{
	std::lock_guard lock( m_mutex );
	SetIPCSpewCaller( fd, "game" );
	uint8 nInterfaceID = bufIn.GetUnsignedChar();
	bufIn.GetInt();  // the user
	if ( std::optional< std::string > reply = std::exchange( m_scriptedReply, std::nullopt ) )
		bufOut.Put( reply->data(), int( reply->size() ) );
	else
		BDispatch( nInterfaceID, bufIn, bufOut );

	KeepIfSmall( m_strLastRequest, bufIn );
	KeepIfSmall( m_strLastReply, bufOut );
}

// A desktop client as it is really built: linked with nothing of the library, it opens it and creates the global user.
// It prints "ready" and serves other processes until it reads a line, which says how to end:
//
//	shutdown    releases user and pipe and shuts the engine down
//	exit        returns from main with the engine running
//	late        the same, but a static destructor that runs after the library's own shuts the engine down
//	fork        first lets a forked child exit, and then returns from main with the engine running
//
// With "-debug_tavokapi" it is a game instead: it attaches, misuses the API once, and prints what its warning hook hears.

#include "interfaces/iclientengine.h"

#include <dlfcn.h>
#include <iostream>
#include <sys/wait.h>
#include <unistd.h>

namespace
{
struct Client_t
{
	~Client_t()
	{
		if ( m_bShutDownAtExit && !BShutDown() )
			_exit( 1 );
	}

	bool BShutDown()
	{
		m_pEngine->ReleaseUser( m_hPipe, m_hUser );
		return m_pEngine->BReleaseTavokPipe( m_hPipe ) && m_pEngine->BShutdownIfAllPipesClosed();
	}

	IClientEngine *m_pEngine = NULL;
	HTavokPipe m_hPipe = 0;
	HTavokUser m_hUser = 0;
	bool m_bShutDownAtExit = false;
} s_client;

int RunAsGame( IClientEngine &engine )
{
	engine.SetWarningMessageHook( []( int32 nSeverity, const char *pchText ) { std::cout << nSeverity << pchText; } );
	if ( !engine.ConnectToGlobalUser( engine.CreateTavokPipe() ) )
		return 1;
	return engine.IsOverlayEnabled();
}
}  // namespace

#ifdef __SANITIZE_ADDRESS__
// Tells the sanitizer not to look for leaks in a forked child. It would wait there for ever if another thread held one of its
// locks at the fork.
const pid_t s_nProcess = getpid();
extern "C" __attribute__( ( visibility( "default" ) ) ) int __lsan_is_turned_off()
{
	return getpid() != s_nProcess;
}
#endif

extern "C" __attribute__( ( visibility( "default" ) ) ) uint64 GetBootstrapperVersion()
{
	return 0x500000007;
}

int main( int argc, char **argv )
{
	void *hLibrary = argc >= 2 ? dlopen( argv[1], RTLD_NOW ) : NULL;
	if ( !hLibrary )
	{
		std::cerr << ( argc >= 2 ? dlerror() : "usage: engine_host LIBRARY [-debug_tavokapi]" ) << std::endl;
		return 2;
	}

	auto pfnCreateInterface = reinterpret_cast< void *(*)( const char *, int * ) >( dlsym( hLibrary, "CreateInterface" ) );
	s_client.m_pEngine = static_cast< IClientEngine * >( pfnCreateInterface( "CLIENTENGINE_INTERFACE_VERSION002", NULL ) );
	if ( argc > 2 )
		return RunAsGame( *s_client.m_pEngine );

	s_client.m_hUser = s_client.m_pEngine->CreateGlobalUser( &s_client.m_hPipe );
	std::cout << ( s_client.m_hUser ? "ready" : "no user" ) << std::endl;

	std::string strEnd;
	std::getline( std::cin, strEnd );
	if ( strEnd == "shutdown" )
		return s_client.BShutDown() ? 0 : 1;

	s_client.m_bShutDownAtExit = strEnd == "late";
	if ( strEnd == "fork" && fork() != 0 )
		wait( NULL );
	return 0;
}

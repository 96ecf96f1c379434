// Console commands about the library as a whole, and the walk over all of its memory.

#include "clientdll/cm/cminterface.h"
#include "clientdll/engine/internalcallbacks.h"
#include "clientdll/engine/modules/vindlecontroller.h"
#include "clientdll/engine/tavokclient.h"
#include "clientdll/engine/tavokengine.h"
#include "clientdll/interfaces/adapterregistry.h"
#include "clientdll/p2p/clientnetworkingapi.h"
#include "clientdll/user/user.h"
#include "clientdll/voice/p2pvoice.h"
#include "common/crypto/crypto.h"
#include "common/ipc/interfacemap.trace.h"
#include "common/ipc/tavokservice.h"
#include "common/log/logger.h"
#include "common/net/net.h"
#include "common/settings/clientdirectories.h"
#include "common/settings/registry.h"
#include "common/net/socket.h"
#include "core0/memalloc.h"
#include "core1/convar.h"
#include "core1/interface.h"
#include "core1/utlsymbol.h"
#include "core1/validate.h"
#include "public/temptextbuffer.h"

namespace
{
// Commands run on the host's thread.
void ForEachUser( void ( *pfn )( CBaseUser &user ) )
{
	CTavokEngine &engine = GTavokEngine();
	engine.RunOnMainLoop( [&] {
		for ( CBaseUser *pUser : engine.GetUsers() )
			pfn( *pUser );
	} );
}

void DropConnections( uintptr_t, CConCommandArgs &, ConCommand * )
{
	ForEachUser( []( CBaseUser &user ) { user.Test_FakeConnectionTimeout(); } );
}

void FailNextConnects( uintptr_t, CConCommandArgs &, ConCommand * )
{
	ForEachUser( []( CBaseUser &user ) { user.GetCMInterface().FailNextConnect(); } );
}

void LogIPC( uintptr_t, CConCommandArgs &args, ConCommand * )
{
	CUtlVector< const char * > vecWords;
	vecWords.AddToTail( args.GetCommand() );
	for ( int iArg = 1; iArg <= args.ArgC(); iArg++ )
		vecWords.AddToTail( args.Arg( iArg ) );
	GTavokEngine().RunOnMainLoop( [&] { HandleLogIPCCommand( vecWords.Count(), vecWords.Base(), GetUserBaseFolder() ); } );
}

void DumpSentMessages( uintptr_t, CConCommandArgs &, ConCommand * )
{
	GTavokEngine().RunOnMainLoop( [] { GMessageList()->PrintStats( false, false, false ); } );
}

void DumpP2PState( uintptr_t, CConCommandArgs &, ConCommand * )
{
	GTavokEngine().RunOnMainLoop( [] {
		if ( CUser *pUser = GTavokEngine().FindFirstClientUser() )
			pUser->GetClientNetworkingAPI().DumpState();
	} );
}

// 1234567 becomes "1,234,567".
CUtlString FormatWithSeparators( uint64 ulNumber )
{
	CUtlString strNumber;
	if ( ulNumber < 1000 )
		strNumber.Format( "%llu", ulNumber );
	else
		strNumber.Format( "%s,%03llu", FormatWithSeparators( ulNumber / 1000 ).Get(), ulNumber % 1000 );
	return strNumber;
}

void DumpMemoryStats( uintptr_t, CConCommandArgs &, ConCommand * )
{
	const MemoryStats_t stats = g_pMemAllocTavok->GetStats();
	Msg( "%s blocks allocated for %s bytes\n", FormatWithSeparators( stats.m_cBlocks ).Get(),
		Q_pretifymem( stats.m_cubBlocks, 2, true ) );
	if ( stats.m_cubUntracked > 0 )
		Msg( "%s allocated in untracked memory\n", Q_pretifymem( stats.m_cubUntracked, 2, true ) );
	g_pMemAllocTavok->DumpStats();
}

ConCommand s_logIPC( "log_ipc", LogIPC, k_pchLogIPCHelp );
ConCommand s_testDropCon( "test_dropcon", DropConnections, "Tests dropping a connection" );
ConCommand s_testFailNextConnect( "test_failnextconnect", FailNextConnects, "Tests failing the next connection" );
ConCommand s_p2pInfo(
	"p2p_info", DumpP2PState, "usage: \"p2p_info\" Displays the current state of the P2P networking subsystem." );
ConCommand s_netMsgDump( "net_msgdump", DumpSentMessages, "Dumps list of sent net messages" );
ConCommand s_memStats( "mem_stats", DumpMemoryStats, "Dump memory stats" );

// The walk stops the engine's thread for good, so it is a host's last call before the shutdown.
class CValidateLibrary final : public IValidate
{
public:
	void Validate( CValidator &validator ) override
	{
		GTavokClient().Validate( validator, "GTavokClient()" );
		GTavokEngine().Validate( validator, "GTavokEngine()" );
		GetTavokService()->Validate( validator, "GetTavokService()" );
		GInternalCallbackManager().Validate( validator, "g_InternalCallbackManager" );
		GScheduledFunctionMgr().Validate( validator, "GScheduledFunctionMgr()" );
		GMessageList()->Validate( validator, "GMessageList()" );
		g_VindleController.Validate( validator );
		ValidateOwned( GVoiceEngine() );
		ValidateMilesPlayback( validator );

		CCMInterface::ValidateStatics( validator );
		CJobMgr::ValidateStatics( validator );
		CLogger::ValidateStatics( validator );
		CNet::ValidateStatics( validator );
		CSocket::ValidateStatics( validator );
		CCrypto::ValidateStatics( validator, "CCrypto" );
		CUtlSymbolRef::ValidateStatics( validator );
		ValidateInterfaceAdapters( validator );
		ValidateIPCSpewStatics( validator );
		ValidateConVars( validator );
		ValidateRegistry( validator );
		ValidateTempTextBuffers( validator );
		ValidateLoadedModules( validator, false );
	}
};

constinit CValidateLibrary s_validateLibrary;
CInterfaceRegistration s_registerValidate(
	[]() -> void * { return static_cast< IValidate * >( &s_validateLibrary ); }, VALIDATE_INTERFACE_VERSION );
}  // namespace

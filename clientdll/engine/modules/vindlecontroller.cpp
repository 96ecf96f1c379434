#include "clientdll/engine/modules/vindlecontroller.h"

#include "clientdll/voice/p2pvoicemodule.h"
#include "core0/dbg.h"

#include <utility>

constinit CVindleController g_VindleController;

void CVindleController::StartTest( const netadr_t &adrSTUNServer )
{
	if ( m_bTestStarted )
		return;

	void *pvProbe = NULL;
	if ( !LoadModuleInterface( "bin/vindle.dll", VINDLE_INTERFACE_VERSION, &m_hModule, &pvProbe ) )
		return;

	m_pProbe = static_cast< IVindleProbe * >( pvProbe );
	m_bTestStarted = m_pProbe->Init( adrSTUNServer.ip, adrSTUNServer.port );
	if ( !m_bTestStarted )
	{
		Warning( "CVindleController::StartTest, failed to Init Nat probe\n" );
		Shutdown();
	}
}

void CVindleController::RunFrame()
{
	if ( !m_pProbe )
		return;

	m_pProbe->RunFrame();
	if ( m_pProbe->BIsComplete() )
	{
		m_unNatType = m_pProbe->GetNatType();
		if ( IP2PVoiceSingleton *pVoiceEngine = GetP2PVoiceSingleton() )
			pVoiceEngine->SetNATType( m_unNatType );
		Shutdown();
	}
}

void CVindleController::Shutdown()
{
	if ( m_pProbe )
		std::exchange( m_pProbe, nullptr )->Release();
	UnloadModule( std::exchange( m_hModule, nullptr ) );
}

void CVindleController::Validate( CValidator &validator )
{
	CreateInterfaceFn pfnFactory = GetModuleFactory( m_hModule );
	if ( void *pvValidate = pfnFactory ? pfnFactory( VALIDATE_INTERFACE_VERSION, NULL ) : NULL )
		static_cast< IValidate * >( pvValidate )->Validate( validator );
}

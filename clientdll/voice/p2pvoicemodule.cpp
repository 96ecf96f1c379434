/*
 * Makes voice systems through the factory that Load was given, and keeps the voice engine running
 * while there are any. A system has to come from CreateP2PVoiceSystem and go back through
 * ReleaseP2PVoiceSystem, since the list of systems decides when the engine stops.
 */
#include "clientdll/voice/p2pvoicemodule.h"

#include "clientdll/cm/cminterface.h"
#include "clientdll/user/base/baseuser.h"
#include "core1/validate.h"

static CP2PVoiceModule s_module;

CP2PVoiceModule &GetP2PVoiceModule()
{
	return s_module;
}

bool CP2PVoiceModule::Load( CreateInterfaceFn pfnFactory )
{
	m_pfnFactory = pfnFactory;
	m_pSingleton = static_cast< IP2PVoiceSingleton * >( pfnFactory( IP2PVoiceSingleton::k_pchInterfaceVersion, NULL ) );
	return m_pSingleton != NULL;
}

IP2PVoiceSystem *CP2PVoiceModule::CreateP2PVoiceSystem( CBaseUser *pUser, IP2PVoiceHelper *pHelper )
{
	if ( !m_pfnFactory )
		return NULL;
	if ( m_pSingleton && !std::exchange( m_bSingletonStarted, true ) )
		m_pSingleton->Init();

	auto *pSystem = static_cast< IP2PVoiceSystem * >( m_pfnFactory( IP2PVoiceSystem::k_pchInterfaceVersion, NULL ) );
	if ( !pSystem )
		return NULL;

	netadr_t adrSTUN, adrRelay;
	pUser->GetCMInterface().GetSTUNServerAddress( &adrSTUN );
	pUser->GetCMInterface().GetRelayServerAddress( &adrRelay );
	if ( !pSystem->Init( pHelper, adrSTUN, adrRelay ) )
	{
		// Shutdown also deletes the system, so the pointer is dead afterwards.
		pSystem->Shutdown();
		return NULL;
	}
	m_vecSystems.AddToTail( pSystem );
	return pSystem;
}

void CP2PVoiceModule::ReleaseP2PVoiceSystem( IP2PVoiceSystem *pSystem )
{
	if ( pSystem )
	{
		m_vecSystems.FindAndRemove( pSystem );
		pSystem->Shutdown();
	}
	// The engine stops last, because a system still uses it in its own Shutdown. Passing NULL also
	// gets here, and stops an engine that was started for a system that could not be made.
	if ( m_vecSystems.IsEmpty() && std::exchange( m_bSingletonStarted, false ) )
		m_pSingleton->Shutdown();
}

void CP2PVoiceModule::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "CP2PVoiceModule", this, pchName );
	ValidateOwned( m_vecSystems );
	for ( IP2PVoiceSystem *pSystem : m_vecSystems )
		ValidateOwned( pSystem );
}

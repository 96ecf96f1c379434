#pragma once

// Where voice systems come from. The module finds them, and the voice engine, by their interface names. It starts the
// voice engine for the first system and stops it after the last. Main-loop thread only.

#include "clientdll/voice/ip2pvoice.h"
#include "core1/interface.h"
#include "public/core1/utlvector.h"

class CBaseUser;

class CP2PVoiceModule
{
public:
	// Returns whether the factory has a voice engine. No voice system may exist during either call.
	bool Load( CreateInterfaceFn pfnFactory );
	void Unload() { *this = {}; }

	IP2PVoiceSingleton *GetSingleton() const { return m_pSingleton; }

	// Returns NULL if the module is not loaded, or the system cannot be made.
	IP2PVoiceSystem *CreateP2PVoiceSystem( CBaseUser *pUser, IP2PVoiceHelper *pHelper );
	void ReleaseP2PVoiceSystem( IP2PVoiceSystem *pSystem );  // it may be NULL

	void Validate( CValidator &validator, const char *pchName );

private:
	CreateInterfaceFn m_pfnFactory = NULL;
	IP2PVoiceSingleton *m_pSingleton = NULL;
	CUtlVector< IP2PVoiceSystem * > m_vecSystems;
	bool m_bSingletonStarted = false;
};

CP2PVoiceModule &GetP2PVoiceModule();

// NULL until the module is loaded.
inline IP2PVoiceSingleton *GetP2PVoiceSingleton()
{
	return GetP2PVoiceModule().GetSingleton();
}

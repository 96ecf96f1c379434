#pragma once

// The client object is a process's way into the engine, whether the engine runs in this process or in another. Hosts get
// it as IClientEngine from CreateInterface:
//
//	auto *pClient = static_cast< IClientEngine * >( CreateInterface( CLIENTENGINE_INTERFACE_VERSION, NULL ) );
//	HTavokPipe hPipe;
//	HTavokUser hUser = pClient->CreateLocalUser( &hPipe, k_EAccountTypeIndividual );  // starts an engine
//	pClient->GetIClientUser( hUser, hPipe, "" )->LogOn( ... );
//	...
//	pClient->ReleaseUser( hPipe, hUser );
//	pClient->BReleaseTavokPipe( hPipe );
//	pClient->BShutdownIfAllPipesClosed();
//
// A game attaches to the desktop client's engine with CreateTavokPipe and ConnectToGlobalUser instead.
//
// The object does no work for users. It opens pipes, sends the requests that connect a pipe to a user, and hands out
// proxies. Any thread but the engine's may call it. It lasts as long as the process; a shutdown only resets it.

#include "clientdll/ipc/remoting.h"
#include "common/ipc/ipcclient.h"
#include "core1/netadr.h"
#include "public/core1/utlmap.h"
#include "interfaces/iclientengine.h"

#define CLIENTENGINE_INTERFACE_VERSION "CLIENTENGINE_INTERFACE_VERSION002"

class CTavokEngine;
class CTavokMatchMaking;
class CUserInterface;

class CTavokClient final : public IClientEngine, public CIPCClient
{
public:
	CTavokClient();
	~CTavokClient() override;

	// Opens a pipe to the engine that listens for other processes. Returns 0 if there is none.
	HTavokPipe CreateTavokPipe() override;

	// The engine drops the pipe's users. The pipe's IClientUtils becomes invalid; its other proxies last until ReleaseUser.
	bool BReleaseTavokPipe( HTavokPipe hPipe ) override;

	// Both start this process's engine, open a pipe to it and create a user. Other processes can reach the global user,
	// and nobody else can reach a local one. They return 0 on failure.
	HTavokUser CreateGlobalUser( HTavokPipe *phPipe ) override;
	HTavokUser CreateLocalUser( HTavokPipe *phPipe, EAccountType eAccountType ) override;

	// Returns 0 if there is no global user, or if the engine refuses this process's app id.
	HTavokUser ConnectToGlobalUser( HTavokPipe hPipe ) override;

	// Opens a further pipe to a user of this process's engine.
	void CreatePipeToUser( HTavokUser hUser, HTavokPipe *phPipe ) override;

	// Undoes one of the four calls above. The last release frees the pair's proxies.
	void ReleaseUser( HTavokPipe hPipe, HTavokUser hUser ) override;
	bool IsValidHTavokUserPipe( HTavokUser hUser, HTavokPipe hPipe ) override;

	// If no pipe is open, destroys this process's engine and forgets all that the host has set. Everything can start anew.
	bool BShutdownIfAllPipesClosed() override;

	// GetIClientUser, GetIClientFriends and the like. They return NULL unless the pipe is connected to the user, and
	// ignore the version.
#define DECLARE_GETTER( nID, Interface, User, Object )                                                                           \
	Interface *Get##Interface( HTavokUser hUser, HTavokPipe hPipe, const char *pchVersion ) override;
	FOR_EACH_USER_INTERFACE( DECLARE_GETTER )
#undef DECLARE_GETTER
	IClientUtils *GetIClientUtils( HTavokPipe hPipe, const char *pchVersion ) override;

	// The server browser, which runs in the caller's process and in its calls of RunFrame. It works for the first user and
	// pipe that ask for it, until that pair is released. The version must be right.
	IClientMatchmakingServers *GetIClientMatchmakingServers(
		HTavokUser hUser, HTavokPipe hPipe, const char *pchVersion ) override;
	void RunFrame() override;

	bool GetAPICallResult( HTavokPipe hPipe, TavokAPICall_t hCall, void *pCallback, int32 cubCallback, int32 iCallbackExpected,
		bool *pbFailed ) override;
	uint32 GetIPCCallCount() override
	{
		return TakeIPCCallCount();
	}
	const char *GetUniverseName( EUniverse eUniverse ) override;
	void ConCommandInit( IConCommandAccessor *pAccessor ) override;

	// The address from which this process's sessions connect. 0.0.0.0:0 leaves the choice to the system.
	void SetLocalIPBinding( uint32 unIP, uint16 usPort ) override;
	netadr_t GetLocalIPBinding() const;

	// API debug text goes to the hook, or without one to standard error.
	void SetWarningMessageHook( WarningMessageHook_t pfnHook ) override
	{
		m_pfnWarningHook = pfnHook;
	}
	void SpewDebugText( const char *pchText ) override;

	// These call the in-game overlay if it is loaded into this process, and otherwise do nothing and return false.
	void SetOverlayNotificationPosition( int32 ePosition ) override;
	bool HookScreenshots( bool bHook ) override;
	bool IsOverlayEnabled() override;
	bool BOverlayNeedsPresent() override;

	void Validate( CValidator &validator, const char *pchName );

private:
	struct InterfaceKey_t
	{
		auto operator<=>( const InterfaceKey_t & ) const = default;

		HTavokUser m_hUser;
		HTavokPipe m_hPipe;
	};

	CTavokEngine &AttachToEngine();
	HTavokPipe CreateTavokPipeInternal( bool bCrossProcess );
	HTavokUser CreateUserInternal( HTavokPipe *phPipe, EAccountType eAccountType, bool bGlobal );
	HTavokUser ConnectUser( HTavokPipe hPipe, CUtlBuffer &buf );
	void Exchange( HTavokPipe hPipe, CUtlBuffer &buf, CUtlBuffer &bufRet );
	void StartAPIDebuggingIfWanted( IClientUtils &utils );
	CUserInterface *FindUserInterface( HTavokUser hUser, HTavokPipe hPipe ) const;
	template < class Interface >
	Interface *GetProxy( HTavokUser hUser, HTavokPipe hPipe, CProxyPtr< Interface > CUserInterface::*pProxy );

	// The three mutexes are locked in the order in which they stand here.

	// Held by the user operations and the getters for their whole run.
	CThreadMutex m_mutexUsers;

	// Held while a pipe is opened or the engine is shut down, so that no pipe leads to a destroyed engine.
	CThreadMutex m_mutexEngineLife;

	// Guards the maps and the binding. Never held while waiting for the engine.
	mutable CThreadMutex m_mutexData;
	CUtlMap< InterfaceKey_t, CUserInterface * > m_mapUserInterface;  // owned
	CUtlMap< HTavokPipe, CProxyPtr< IClientUtils > > m_mapClientInterfaces;
	netadr_t m_adrLocalBinding;

	// Blocks that the host had not released at a shutdown. It may still call their proxies, so they are never freed.
	CUtlVector< CUserInterface * > m_vecAbandonedInterfaces;

	const std::unique_ptr< CTavokMatchMaking > m_pMatchMaking;

	std::atomic< AppId_t > m_unAppID = k_uAppIdInvalid;
	std::atomic< WarningMessageHook_t > m_pfnWarningHook = NULL;
};

CTavokClient &GTavokClient();

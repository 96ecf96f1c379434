#pragma once

// The bridge to the outside service "tavokservice", which helps with installations and watches game processes.
//
//	if ( IClientProcessMonitor *pMonitor = GetTavokService()->GetProcessMonitor() )
//		pMonitor->RegisterProcess( unProcessID );
//
// The service is a process of its own or, if none answers, a library that the bridge loads into this process. The
// engine works without either. Failures are written to "logs/service_log.txt" below the user base folder. The bridge
// belongs to the main-loop thread.

#include "core0/platform.h"

class CValidator;

// The bridge only carries the arguments; the service decides what they mean. A call that fails returns false or 0.
class IClientInstallUtils
{
public:
	virtual bool AddShortcut( const char *pch1, const char *pch2, const char *pch3, const char *pch4, const char *pch5 ) = 0;
	virtual bool RemoveShortcut( const char *pchShortcut ) = 0;
	virtual bool AddUninstallEntry( uint32 unEntry, const char *pch1, const char *pch2, const char *pch3, const char *pch4,
		const char *pch5, const char *pch6 ) = 0;
	virtual bool RemoveUninstallEntry( uint32 unEntry ) = 0;
	virtual bool AddToFirewall( const char *pch1, const char *pch2 ) = 0;
	virtual bool RemoveFromFirewall( const char *pchEntry ) = 0;
	virtual bool RegisterTavokProtocolHandler( bool bOption ) = 0;
	virtual uint32 AddInstallScriptToWhiteList( const char *pch1, const char *pch2 ) = 0;
	virtual bool FixupTavokClientShortcuts( bool bOption1, bool bOption2 ) = 0;
	virtual bool RunInstallScript( const char *pchScript, uint32 unOption, bool bOption ) = 0;
	virtual uint32 GetInstallScriptExitCode() = 0;

protected:
	~IClientInstallUtils() = default;
};

class IClientProcessMonitor
{
public:
	virtual void RegisterProcess( uint32 unProcessID ) = 0;
	virtual void UnregisterProcess( uint32 unProcessID ) = 0;

protected:
	~IClientProcessMonitor() = default;
};

class ITavokService
{
public:
	// Drops the present pipe and tries for that long to open a new one. If it fails it calls BEnsureServiceRunning, so
	// that the next attempt finds the service in this process.
	virtual bool BConnectToService( int nTimeoutSeconds ) = 0;
	virtual void Disconnect() = 0;

	// Returns true if the pipe answers a ping. Otherwise loads the service library anew and starts its server, without
	// connecting to it; returns false if there is no such library.
	virtual bool BEnsureServiceRunning() = 0;

	// Disconnects, and stops and unloads a service library that the bridge has loaded.
	virtual void Shutdown() = 0;

	// These connect first if there is no pipe, and return NULL if that fails. If the bridge has loaded the library itself, they
	// try for a second; otherwise they try only once. The pointer is valid until the bridge disconnects.
	virtual IClientInstallUtils *GetInstallUtils() = 0;
	virtual IClientProcessMonitor *GetProcessMonitor() = 0;

	virtual ~ITavokService() = default;
	virtual void Validate( CValidator &validator, const char *pchName ) = 0;
};

ITavokService *GetTavokService();

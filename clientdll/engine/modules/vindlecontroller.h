#pragma once

// Finds out what kind of NAT this machine is behind, with the help of the module "bin/vindle.dll", which is delivered
// separately. The module is loaded for one test and unloaded after it. Main-loop thread only.

#include "core1/interface.h"
#include "core1/netadr.h"

#define VINDLE_INTERFACE_VERSION "VINDLE_INTERFACE_VERSION001"

// What the module implements. The order is fixed.
class IVindleProbe
{
public:
	virtual bool Init( uint32 unSTUNServerIP, uint16 usPort ) = 0;
	virtual void Release() = 0;
	virtual void RunFrame() = 0;
	virtual bool BIsComplete() = 0;
	virtual uint32 GetNatType() = 0;

protected:
	~IVindleProbe() = default;
};

class CVindleController
{
public:
	// Pass the session's CCMInterface::GetSTUNServerAddress. Does nothing without the module, or after an earlier test.
	void StartTest( const netadr_t &adrSTUNServer );

	void RunFrame();
	void Shutdown();

	uint32 GetNatType() const { return m_unNatType; }  // 0 until a test has completed

	void Validate( CValidator &validator );

private:
	HModule m_hModule = NULL;
	IVindleProbe *m_pProbe = NULL;
	bool m_bTestStarted = false;
	uint32 m_unNatType = 0;
};

extern constinit CVindleController g_VindleController;

#pragma once

// The stand-in for the outside service, which tavokservice.cpp wraps as a library and tavokservice_program.cpp as a program.
//
// It appends a line to "tavokservice_calls.txt" in the working directory for each call: the interface, the function, and
// the arguments' bytes in hexadecimal, as in "4 182 39300000". It also writes "started" and "stopped" there. A method of
// the install utilities returns true or, if its result is a number, 7.

#include "common/ipc/ipcserver.h"
#include "core1/utlbuffer.h"

#include <fstream>
#include <iomanip>

class CServiceStandIn final : public CIPCServer
{
public:
	explicit CServiceStandIn( bool bCrossProcess )
	{
		Record() << "started\n";
		InitIPC( k_pchServicePipeName, bCrossProcess, false, true );
	}

	~CServiceStandIn() override
	{
		ShutdownIPC();
		Record() << "stopped\n";
	}

private:
	static constexpr int k_nInterfaceInstallUtils = 1;
	static constexpr uint32 k_unAddInstallScriptToWhiteList = 41;
	static constexpr uint32 k_unGetInstallScriptExitCode = 46;

	static std::ofstream Record() { return std::ofstream( "tavokservice_calls.txt", std::ios::app ); }

	bool HandleInterfaceCall( CUtlBuffer &bufIn, CUtlBuffer &bufOut ) override
	{
		const int nInterface = bufIn.GetUnsignedChar();
		const HTavokUser hUser = bufIn.GetInt();
		const uint32 unFunction = bufIn.GetUnsignedInt();
		Assert( hUser == k_hTavokUserInvalid );

		std::ofstream record = Record();
		record << nInterface << ' ' << unFunction << ' ' << std::hex << std::setfill( '0' );
		for ( uint8 ub : bufIn.PeekRemaining() )
			record << std::setw( 2 ) << int( ub );
		record << '\n';

		bufOut.PutUnsignedChar( k_EClientCommandInterface );
		if ( unFunction == k_unAddInstallScriptToWhiteList || unFunction == k_unGetInstallScriptExitCode )
			bufOut.PutUnsignedInt( 7 );
		else if ( nInterface == k_nInterfaceInstallUtils )
			bufOut.PutUnsignedChar( true );
		return true;
	}

	IPCServerMapAndMutex_t *GetIPCServerMap() override { return &m_serverMap; }
	void BecomeMainThread() override {}

	IPCServerMapAndMutex_t m_serverMap;
};

#include "common/log/loggroups.h"

#include "core0/dbg.h"

// In the order of ELogGroup.
constinit LogGroup_t g_rgLogGroups[k_cLogGroups] = {
	{ "console" },
	{ "publish", k_EServerTypePublish },
	{ "bootstrap", k_EServerTypePublish },
	{ "startup" },
	{ "service" },
	{ "fileop" },
	{ "system" },
	{ "smtp" },
	{ "account" },
	{ "job" },
	{ "crypto" },
	{ "network" },
	{ "reserved12" },
	{ "client" },
	{ "content" },
	{ "cloud" },
	{ "logon" },
	{ "clping" },
	{ "threads" },
	{ "reserved19", k_EServerTypeRole4 },
	{ "test" },
	{ "filetx" },
	{ "stats" },
	{ "srvping", k_EServerTypePing },
	{ "friends" },
	{ "chat", k_EServerTypeAM },
	{ "guestpass", k_EServerTypeAM },
	{ "license", k_EServerTypeAM },
	{ "p2p" },
	{ "datacoll", k_EServerTypeDP },
	{ "custom", k_EServerTypeCustom },
	{ "svcm" },
	{ "httpclient" },
	{ "httpserver" },
};

const char *GetLogGroupName( int iLogGroup )
{
	return BIsValidLogGroup( iLogGroup ) ? g_rgLogGroups[iLogGroup].m_pchName : "";
}

void SpewIfConsoleLevel( int iLogGroup, int nLevel, const char *pchFormat, ... )
{
	if ( !BLogGroupPassesConsole( iLogGroup, nLevel ) )
		return;

	va_list args;
	va_start( args, pchFormat );
	_SpewMessageType( k_ESpewMessage, pchFormat, args );
	va_end( args );
}

#include "common/ipc/iipcserver.h"

#include "core0/process.h"
#include "core1/validate.h"

CUtlString BuildIPCServerName( const char *pchName, bool bCrossProcess )
{
	AssertAs( !strchr( pchName, '\\' ), "Illegal character (\\) in IPC name." );

	char rgchName[64];
	if ( bCrossProcess )
		Q_strncpy( rgchName, pchName, sizeof( rgchName ) );
	else
		Q_snprintf( rgchName, sizeof( rgchName ), "%s-%x", pchName, ThreadGetCurrentProcessId() );
	return rgchName;
}

DEFINE_VALIDATE( IPCServerMapAndMutex_t, m_Map )

#pragma once

// The trace of all peer-to-peer networking in the process. It goes to "logs/netapi_log.txt" if the command line has
// "-lognetapi", and otherwise nowhere. For the main loop only.

#include "core0/platform.h"

// Each user's networking API holds one of these. The first opens the file, and the last closes it.
class CNetAPILogHolder
{
public:
	CNetAPILogHolder();
	~CNetAPILogHolder();
	CNetAPILogHolder( const CNetAPILogHolder & ) = delete;
	CNetAPILogHolder &operator=( const CNetAPILogHolder & ) = delete;
};

bool BIsNetAPILogOpen();
void WriteNetAPILog( const char *pchFormat, ... ) PRINTF_FORMAT( 1, 2 );
void FlushNetAPILog();

// Several lines are written for each packet, so the arguments are evaluated only while the log is open.
#define LogNetAPI( ... ) ( BIsNetAPILogOpen() ? WriteNetAPILog( __VA_ARGS__ ) : void() )

// For a caller's mistake. The line also reaches the game while API debugging is on.
void LogNetAPIWarning( const char *pchFormat, ... ) PRINTF_FORMAT( 1, 2 );

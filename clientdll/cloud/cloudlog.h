#pragma once

#include "clientdll/engine/warngame.h"

// Writes one line, cut to 255 characters, to "logs/cloud_log.txt". Main-loop thread only.
void CloudLog( const char *pchFormat, ... ) PRINTF_FORMAT( 1, 2 );
void CloudLogAndFlush( const char *pchLine );

#pragma once

// The two log files about apps. Each call writes one line, and adds the line break. Main-loop thread only.

#include "core0/platform.h"

class CLogFile;

// "logs/appinfo_log.txt": requests for app and package info.
void AppInfoLog( const char *pchFormat, ... ) PRINTF_FORMAT( 1, 2 );

// "logs/content_log.txt": app states, the update schedule, and downloads.
void ContentLog( const char *pchFormat, ... ) PRINTF_FORMAT( 1, 2 );
CLogFile &GetContentLogFile();

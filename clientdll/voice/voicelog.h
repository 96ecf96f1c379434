#pragma once

// The file "logs/voice_log.txt", which exists only if "-log_voice" is on the command line. The voice engine opens and
// closes it. Main-loop thread only.

#include "public/tavokid.h"

bool BVoiceLogRequested();
void OpenVoiceLog();
void CloseVoiceLog();

// Writes the text to the file, after the time and the id of the user that it is about, and also prints it. Does
// nothing while the log is closed.
void VoiceLog( CTavokID tavokID, const char *pchFormat, ... ) PRINTF_FORMAT( 2, 3 );

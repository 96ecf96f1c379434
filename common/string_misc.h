#pragma once

// Durations and build dates as text, and filling in the blanks of a text.

#include "core0/platform.h"

class CUtlString;

// "01:02:05", from one day on "1d 01:01:01"; cut to the buffer.
void FormatDuration( int cSecs, char *pchBuffer, int cubBuffer );

// "20140305070809" from texts in the form of __DATE__ and __TIME__. A month that is none becomes 13, and a
// missing number 0.
void MakeDateTimeStamp( const char *pchDate, const char *pchTime, char *pchOut, int cubOut );

// Each replaces every occurrence of the target, in the same letter case, and answers the string.
CUtlString &ReplaceSubstring( CUtlString &str, const char *pchTarget, const char *pchReplacement );
CUtlString &ReplaceSubstringWithInt( CUtlString &str, const char *pchTarget, int nValue );
CUtlString &ReplaceSubstringWithUint( CUtlString &str, const char *pchTarget, uint32 unValue );

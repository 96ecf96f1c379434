#pragma once

// Formats durations and build dates, and fills in placeholders.
// Nothing in the product calls this unit.

#include "core0/platform.h"

class CUtlString;

// Writes "01:02:05", or "1d 01:01:01" from one day on.
void FormatDuration( int cSecs, char *pchBuffer, int cubBuffer );

// Writes "20140305070809" for texts in the format of __DATE__ and __TIME__. An invalid month becomes 13, a missing number
// 0.
void MakeDateTimeStamp( const char *pchDate, const char *pchTime, char *pchOut, int cubOut );

// Replace every occurrence of the target (case-sensitive), and return the string.
CUtlString &ReplaceSubstring( CUtlString &str, const char *pchTarget, const char *pchReplacement );
CUtlString &ReplaceSubstringWithInt( CUtlString &str, const char *pchTarget, int nValue );
CUtlString &ReplaceSubstringWithUint( CUtlString &str, const char *pchTarget, uint32 unValue );

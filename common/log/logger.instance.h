#pragma once

#include "common/log/logger.event.h"
#include "public/core1/utlstring.h"

#include <memory>
#include <stdio.h>

// One log of buffered mode: the primary log, which also calls the hooks and the listeners, or a watching log. If the
// same message repeats, only the first six are written. For the main thread only.
class CLogInstance
{
public:
	// Sets the function that opens a log's file. This platform has none: BOpen then asserts and fails, and the log
	// writes no file.
	typedef FILE *( *OpenFunc_t )( const char *pchPrefixFileName );
	static void SetOpenFunc( OpenFunc_t pfnOpen );

	static constexpr uint64 k_cubTearOff = 50 * 1024 * 1024;

	CLogInstance( bool bPrimary, const char *pchPrefixFileName );
	~CLogInstance();
	CLogInstance( const CLogInstance & ) = delete;
	CLogInstance &operator=( const CLogInstance & ) = delete;

	bool BOpen();

	// Writes "Log stopped." and closes the file. If the file cannot be flushed, it stays open and these return false.
	bool BClose();
	bool BSetFileName( const char *pchPrefixFileName );  // closes the file; call BOpen for the new one
	bool BTearOffLogFile();  // closes the file and opens a new one; called automatically after k_cubTearOff bytes

	const char *GetFileName() const { return m_strPrefixFileName; }

	// With bFileOnly, calls neither hooks nor listeners.
	void EmitEventNow( const std::shared_ptr< CLogEvent > &pLogEvent, bool bFileOnly );

	// Writes at most 1023 characters.
	void WriteToLog( const char *pchFormat, ... ) PRINTF_FORMAT( 2, 3 );
	void FlushStream();

	void Validate( CValidator &validator, const char *pchName );

private:
	static constexpr int k_cubText = 4096;

	bool BShortenRepeats( const std::shared_ptr< CLogEvent > &pLogEvent, char ( &rgchText )[k_cubText] );
	void Write( const char *pchText );

	const bool m_bPrimary;
	CUtlString m_strPrefixFileName;
	FILE *m_pFile = NULL;
	uint64 m_cubWritten = 0;

	// Only a message at the start of a line gets a prefix.
	bool m_bConsoleAtLineStart = true;
	bool m_bFileAtLineStart = true;

	std::shared_ptr< CLogEvent > m_pLogEventPrev;
	int m_cRepeats = 0;
};

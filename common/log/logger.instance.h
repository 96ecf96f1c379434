#pragma once

#include "common/log/logger.event.h"
#include "core1/utlstring.h"

#include <memory>
#include <stdio.h>

// One log of buffered mode: the primary one, which also feeds the hooks and the listeners, or a watching log.
// It shortens runs of equal messages. For the main thread only.
class CLogInstance
{
public:
	// Naming and opening the file of a prefix is the platform's matter, and this platform has no way to: without
	// such a function BOpen reports and fails, and whatever is written to the file is skipped.
	typedef FILE *( *OpenFunc_t )( const char *pchPrefixFileName );
	static void SetOpenFunc( OpenFunc_t pfnOpen );

	static constexpr uint64 k_cubTearOff = 50 * 1024 * 1024;

	CLogInstance( bool bPrimary, const char *pchPrefixFileName );
	~CLogInstance();
	CLogInstance( const CLogInstance & ) = delete;
	CLogInstance &operator=( const CLogInstance & ) = delete;

	bool BOpen();

	// Ends the file with "Log stopped.". One that cannot be flushed stays open, and these answer false.
	bool BClose();
	bool BSetFileName( const char *pchPrefixFileName );  // closes; the caller opens
	bool BTearOffLogFile();                              // closes and opens; happens by itself past k_cubTearOff

	const char *GetFileName() const { return m_strPrefixFileName; }

	// With bFileOnly no hook and no listener is called.
	void EmitEventNow( const std::shared_ptr< CLogEvent > &pLogEvent, bool bFileOnly );

	// At most 1023 characters.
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

	// A message that continues a line gets no prefix.
	bool m_bConsoleAtLineStart = true;
	bool m_bFileAtLineStart = true;

	std::shared_ptr< CLogEvent > m_pLogEventPrev;
	int m_cRepeats = 0;
};

#pragma once

// Aids for trying voice out: a file that plays the part of the microphone, and files that record what was captured or
// heard. Both hold samples in the format of voiceformat.h.

#include "core1/filestream.h"
#include "public/core1/utlstring.h"
#include "public/core1/utlvector.h"

#include <span>

// Writes one WAV file. Errors are not reported.
class CWaveFileWriter
{
public:
	// The description says in a console line what is being recorded.
	explicit CWaveFileWriter( const char *pchDescription ) : m_pchDescription( pchDescription ) {}
	~CWaveFileWriter() { Close(); }

	// The first call with a path that is not empty creates the file. With an empty path nothing is written.
	void Append( const char *pchPath, const void *pvSamples, int cubSamples );

	// Fills in the sizes of the header. A file that has been closed is never opened again.
	void Close();

private:
	void WriteHeader( uint32 cubFile );

	const char *m_pchDescription;
	CFileWriter m_file;
	bool m_bStarted = false;
};

// Delivers the samples of a file at the pace of the clock, over and over. Of a WAV file, the first 44 bytes are skipped.
class CVoiceInputFile
{
public:
	// Returns the number of samples. The file is loaded when the path differs from that of the previous call.
	int Read( const char *pchPath, double flNow, std::span< int16 > samples );

	void Validate( CValidator &validator, const char *pchName );

private:
	void Load( const char *pchPath );

	CUtlString m_strInputFile;
	CUtlVector< int16 > m_vecSamplesInputSourceFile;
	int m_nInputFilePos = 0;
	double m_flInputFileTime = 0;  // of the previous Read
};

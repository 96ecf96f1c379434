#pragma once

#include "core1/filestream.h"

// A component's own log file, "logs/NAME.txt" in the user base folder:
//
//	static CLogFile s_logCloud( "cloud_log", k_ELogGroupCloud, 128 * 1024, 3 );
//	s_logCloud.Log( "Starting sync job" );
//
// The size is checked only when the file is opened, usually once per process: a file that has reached the maximum is
// renamed to "NAME.previous.txt" first. Several processes may write to the same file. An object is for one thread.
class CLogFile : public CFileWriter
{
public:
	// Sets the function that returns the user base folder; it is called each time a file is opened. Until it is set,
	// lines go only to the logger.
	typedef const char *( *BaseFolderFunc_t )();
	static void SetBaseFolderFunc( BaseFolderFunc_t pfnGetUserBaseFolder );

	// The file is opened by the first Log. Names are cut to 31 characters. With a maximum size of 0, Log does nothing.
	CLogFile( const char *pchName, int iLogGroup, uint32 cubMaxFileSize, int nLevel );

	// If the name is new, closes the file. The next Log opens the file of the new name.
	void SetName( const char *pchName );

	// Writes a line with the local time and the text, and passes the same line to CLogger. If the file cannot be opened
	// or written, the line is missing there, without an error; the next Log tries again.
	void Log( const char *pchText, bool bFlush = false );

private:
	bool BOpen();

	char m_rgchName[32];
	const uint32 m_cubMaxFileSize;
	const int m_nLevel;
	const int m_iLogGroup;
};

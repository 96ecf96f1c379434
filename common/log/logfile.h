#pragma once

#include "core1/filestream.h"

// A component's own history: "logs/NAME.txt" below the user base folder. A file that has reached its maximum
// size becomes "NAME.previous.txt" when it is next opened, usually by the next process; while it is open it
// grows without a limit. An object belongs to its owner's thread.
class CLogFile : public CFileWriter
{
public:
	// Where the user base folder is, only the layer that knows the universe can say; it is asked at each
	// opening. Until there is such a function, lines reach the logger only.
	typedef const char *( *BaseFolderFunc_t )();
	static void SetBaseFolderFunc( BaseFolderFunc_t pfnGetUserBaseFolder );

	// Opens nothing. Names are cut to 31 characters. A maximum size of 0 switches the log off altogether.
	CLogFile( const char *pchName, int iLogGroup, uint32 cubMaxFileSize, int nLevel );

	// Another name closes the file; the next line opens the new one.
	void SetName( const char *pchName );

	// Writes the text behind the local time, and hands the same line to the logger under the file's group and
	// level. A file that cannot be opened or written costs the line there, without a report; each line tries anew.
	void Log( const char *pchText, bool bFlush = false );

private:
	bool BOpen();

	char m_rgchName[32];
	const uint32 m_cubMaxFileSize;
	const int m_nLevel;
	const int m_iLogGroup;
};

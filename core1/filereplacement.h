#pragma once

#include "core1/filedescriptor.h"
#include "core1/utlstring.h"

// A new version of a file. It is written beside the old one, and takes its place only when it is complete: a failure or a kill
// leaves the old file as it was. For content that is already in memory, BReplaceFile (fileio.h) does all of this, and explains
// what happens to links and permissions.
//
//	CFileReplacement file( pchPath );
//	return file.BIsOpen() && BWriteWholeToDescriptor( file.GetDescriptor(), pvData, cubData ) && file.BCommit();
class CFileReplacement
{
public:
	// The folder must exist. If it is not writable, the old file is emptied and written in place.
	explicit CFileReplacement( const char *pchPath ) : m_file( Open( pchPath ) ) {}
	~CFileReplacement();  // discards what was not committed

	bool BIsOpen() const { return m_file.BIsOpen(); }
	int GetDescriptor() const { return m_file.Get(); }

	// Call this once, after the last write.
	[[nodiscard]] bool BCommit();

private:
	int Open( const char *pchPath );
	int OpenBeside();

	CUtlString m_strTarget;
	CUtlString m_strBeside;  // the new version's name until it is committed; empty if it is written in place
	CFileDescriptor m_file;
};

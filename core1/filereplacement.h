#pragma once

#include "core1/filedescriptor.h"
#include "public/core1/utlstring.h"

// A new version of a file. It has no name until it is complete, and then takes the old one's place: a failure or a kill leaves
// the old file as it was. For content that is already in memory, BReplaceFile (fileio.h) does all of this, and explains what
// happens to links and permissions.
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
	template < class TMake >
	int MakeBeside( TMake Make );
	int CreateBeside();
	bool BLinkBeside();
	bool BCopyBeside();

	CUtlString m_strTarget;
	bool m_bInPlace = false;
	CUtlString m_strBeside;  // the new version's name, if it has one, until it is committed
	CFileDescriptor m_file;
};

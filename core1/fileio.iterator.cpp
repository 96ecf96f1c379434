/*
 * Lists the entries of one folder whose names match a wildcard pattern, and steps through them one
 * at a time. The listing is read, filtered and sorted during construction; BNextFile then moves to
 * the next name and reads its size, times and type. After the last name, the folder is closed and
 * the current name is empty.
 */
#include "core1/fileio.h"

#include "core0/pathtools.h"
#include "core0/strtools.h"
#include "core1/pathmatch.h"
#include "public/core1/utlstring.h"

#include <fcntl.h>
#include <stdlib.h>
#include <unistd.h>
#include <utility>

static bool BSameLetter( char chA, char chB )
{
	return Q_tolower( chA ) == Q_tolower( chB );
}

static bool BMatchesPattern( const char *pchName, const char *pchPattern )
{
	if ( strcmp( pchPattern, "*.*" ) == 0 )
		return true;

	// A star skips ahead to the first character equal to the one after it: "*.txt" on "a.TXT"
	// skips "a", and the rest matches letter by letter.
	for ( ; *pchPattern && *pchName; pchPattern++ )
	{
		if ( *pchPattern == '*' )
		{
			if ( pchPattern[1] == '\0' )
				return true;
			while ( *pchName && !BSameLetter( *pchName, pchPattern[1] ) )
				pchName++;
		}
		else if ( *pchPattern == '?' || BSameLetter( *pchPattern, *pchName ) )
			pchName++;
		else
			return false;
	}
	// Both must be used up: "*.txt" refuses "a.txt2", where the "2" is left over.
	return !*pchPattern && !*pchName;
}

// scandir hands its filter nothing but the entry.
static thread_local const char *s_pchPatternOfListing;

static int DirEntryPatternFilter( const dirent *pEntry )
{
	return BIsRealDirEntry( pEntry->d_name ) && BMatchesPattern( pEntry->d_name, s_pchPatternOfListing );
}

CDirIterator::CDirIterator( const char *pchSearchPath )
{
	if ( pchSearchPath && *pchSearchPath )
		DirFindFirst( pchSearchPath );
}

CDirIterator::CDirIterator( const char *pchDirectory, const char *pchPattern )
{
	if ( !pchDirectory || !*pchDirectory || !pchPattern || !*pchPattern )
		return;
	CUtlString strSearchPath;
	strSearchPath.Format( "%s/%s", pchDirectory, pchPattern );
	DirFindFirst( strSearchPath.Get() );
}

CDirIterator::~CDirIterator()
{
	DirFindClose();
}

void CDirIterator::DirFindFirst( const char *pchSearchPath )
{
	CPathString searchPath( pchSearchPath );
	char rgchDirectory[PATH_MAX];
	if ( !Q_ExtractFilePath( searchPath.GetFullPath(), rgchDirectory, sizeof( rgchDirectory ) ) )
		return;
	m_fdDirectory = PathMatchOpen( rgchDirectory, O_RDONLY | O_DIRECTORY | O_CLOEXEC );
	if ( m_fdDirectory < 0 )
		return;

	// Must be set before the scan, whose filter reads it. It points into searchPath, so it is of
	// use only until this function returns.
	s_pchPatternOfListing = Q_UnqualifiedFileName( searchPath.GetFullPath() );
	int cEntries = scandirat( m_fdDirectory, ".", &m_ppEntries, DirEntryPatternFilter, alphasort );
	m_cEntries = cEntries > 0 ? cEntries : 0;
	// The walk counts down: with three entries it visits 2, 1 and 0, so names come in reverse
	// sorted order.
	m_iCurrent = m_cEntries;
}

void CDirIterator::DirFindNext()
{
	m_iCurrent--;
	struct stat status;
	// If this fails, as for a link whose target is gone, the entry is still reported, with the
	// zeros set by BNextFile.
	if ( fstatat( m_fdDirectory, CurrentFileName(), &status, 0 ) == 0 )
		m_current = { status.st_size, status.st_mtime, status.st_ctime, S_ISDIR( status.st_mode ) };
}

void CDirIterator::DirFindClose()
{
	while ( m_cEntries > 0 )
		free( m_ppEntries[--m_cEntries] );
	// The destructor runs this again after BNextFile has reached the end, so no freed pointer or
	// closed descriptor may be kept.
	free( std::exchange( m_ppEntries, nullptr ) );
	if ( m_fdDirectory >= 0 )
		close( std::exchange( m_fdDirectory, -1 ) );
}

bool CDirIterator::BNextFile()
{
	m_current = {};
	if ( m_iCurrent == 0 )
	{
		DirFindClose();
		return false;
	}
	DirFindNext();
	return true;
}

const char *CDirIterator::CurrentFileName() const
{
	return m_iCurrent < m_cEntries ? m_ppEntries[m_iCurrent]->d_name : "";
}

bool CDirIterator::BCurrentIsRealEntry() const
{
	return BIsRealDirEntry( CurrentFileName() );
}

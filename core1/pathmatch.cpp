#include "core1/pathmatch.h"

#include "core0/memalloc.h"
#include "core0/pathtools.h"
#include "core0/strtools.h"
#include "core0/system.h"

#include <fcntl.h>
#include <limits.h>
#include <memory>
#include <signal.h>
#include <stdlib.h>
#include <unistd.h>

// NULL unless diagnostics are wanted.
static const char *GetDiagnosticsSwitch()
{
	static const char *const s_pszValue = getenv( "DBG_PATHMATCH" );
	return s_pszValue;
}

// Does not use Msg, because the output function may open files, which would call this again.
PRINTF_FORMAT( 1, 2 ) static void Trace( const char *pszFormat, ... )
{
	if ( !GetDiagnosticsSwitch() )
		return;
	va_list args;
	va_start( args, pszFormat );
	vfprintf( stderr, pszFormat, args );
	va_end( args );
}

// Stops in an attached debugger at the paths that DBG_PATHMATCH names.
static void BreakIfWatched( const char *pszPath )
{
	const char *pszWatched = GetDiagnosticsSwitch();
	if ( !pszWatched || !Q_stristr( pszWatched, pszPath ) )
		return;
	Trace( "Breaking '%s' in '%s'\n", pszPath, pszWatched );
	if ( Plat_IsInDebugSession() )
		raise( SIGTRAP );
}

// Returns the real path of the product's folder with a slash at the end, or "/" if there is none. The case of that path is known,
// so the folders above it need no search.
static const char *GetTavokRootPath()
{
	static const struct Root_t
	{
		Root_t()
		{
			char rgchHome[PATH_MAX];
			char rgchLink[PATH_MAX];
			Plat_GetHomeFolder( rgchHome, sizeof( rgchHome ) );
			Q_snprintf( rgchLink, sizeof( rgchLink ), "%s/.tavok/tavok", rgchHome );
			if ( !realpath( rgchLink, m_rgchPath ) || strcmp( m_rgchPath, "/" ) == 0 )
				m_rgchPath[0] = '\0';
			Q_strncat( m_rgchPath, "/", sizeof( m_rgchPath ) );
		}
		char m_rgchPath[PATH_MAX + 1];
	} s_root;
	return s_root.m_rgchPath;
}

// If the path is in the product's folder, writes the beginning in the folder's own case. Returns the index at which the search
// begins.
static size_t AdoptRootLetters( char *pszPath )
{
	const char *pszRoot = GetTavokRootPath();
	int cchRoot = Q_strlen( pszRoot );
	if ( Q_strnicmp( pszPath, pszRoot, cchRoot ) != 0 )
		return 0;
	memcpy( pszPath, pszRoot, cchRoot );
	return cchRoot - 1;
}

// A broken link counts as existing. Otherwise, deleting it would delete a file whose name differs only in case.
static bool BExists( const char *pszPath )
{
	return faccessat( AT_FDCWD, pszPath, F_OK, AT_SYMLINK_NOFOLLOW ) == 0;
}

// Calls func with the first cch characters of the path, and returns its result.
template < class Func >
static auto WithPrefix( char *pszPath, size_t cch, Func func )
{
	char chCut = pszPath[cch];
	pszPath[cch] = '\0';
	auto result = func( pszPath );
	pszPath[cch] = chCut;
	return result;
}

// Corrects the case of the path behind nStartIdx in place. If several names differ only in case, tries each of them, because the
// rest of the path may be below any of them.
static bool PathMatchDescend( char *pszPath, size_t nStartIdx, bool bAllowBasenameMismatch, size_t nDepth )
{
	Trace( "(%zu) Descend: %s, (%s), %s\n", nDepth, pszPath, pszPath + nStartIdx, bAllowBasenameMismatch ? "true" : "false " );
	if ( pszPath[nStartIdx + 1] == '\0' )
		return true;

	bool bRelativeStart = pszPath[nStartIdx] != '/';
	char *pchName = bRelativeStart ? pszPath : pszPath + nStartIdx + 1;
	size_t iEnd = strchrnul( pszPath + nStartIdx + 1, '/' ) - pszPath;
	int cchName = pszPath + iEnd - pchName;
	bool bLast = pszPath[iEnd] == '\0';
	auto BRestMatches = [&] { return bLast || PathMatchDescend( pszPath, iEnd, bAllowBasenameMismatch, nDepth + 1 ); };

	if ( WithPrefix( pszPath, iEnd, BExists ) && BRestMatches() )
		return true;

	char *pszFolder = pszPath;
	int cchFolder = nStartIdx;
	char rgchTop[] = { bRelativeStart ? '.' : '/', '\0' };
	if ( nStartIdx == 0 )
	{
		pszFolder = rgchTop;
		cchFolder = 1;
	}

	std::unique_ptr< DIR, int ( * )( DIR * ) > pDir( WithPrefix( pszFolder, cchFolder, opendir ), closedir );
	const bool bTrace = GetDiagnosticsSwitch() != NULL;
	while ( const dirent *pEntry = pDir ? readdir( pDir.get() ) : NULL )
	{
		const char *pszEntry = pEntry->d_name;
		if ( bTrace )
			Trace( "\t(%zu) comparing %s with %.*s\n", nDepth, pszEntry, cchName, pchName );
		if ( Q_strlen( pszEntry ) != cchName || Q_strnicmp( pszEntry, pchName, cchName ) != 0 )
			continue;
		if ( memcmp( pszEntry, pchName, cchName ) == 0 )
			continue;  // tried above
		memcpy( pchName, pszEntry, cchName );
		if ( BRestMatches() )
			return true;
	}

	if ( bLast )
		return bAllowBasenameMismatch;
	Trace( "(%zu) readdir failed to find '%.*s' in '%.*s'\n", nDepth, cchName, pchName, cchFolder, pszFolder );
	return false;
}

// pszPath is a copy of pszIn, and is corrected in place.
static EPathMatch MatchCopy( char *pszPath, const char *pszIn, bool bAllowBasenameMismatch )
{
	size_t nStartIdx = AdoptRootLetters( pszPath );
	_strlwr( pszPath + nStartIdx );
	if ( BExists( pszPath ) )
	{
		Trace( "Lowered '%s' -> '%s'\n", pszIn, pszPath );
		return k_EPathMatchLowered;
	}

	if ( bAllowBasenameMismatch )
	{
		const char *pchSlash = strrchr( pszIn, '/' );
		const char *pszBasename = pchSlash ? pchSlash + 1 : pszIn;
		strcpy( pszPath + ( pszBasename - pszIn ), pszBasename );
	}

	BreakIfWatched( pszIn );
	if ( !PathMatchDescend( pszPath, nStartIdx, bAllowBasenameMismatch, 0 ) )
	{
		Trace( "Unmatched %s\n", pszIn );
		return k_EPathMatchFailed;
	}
	Trace( "Matched '%s' -> '%s'\n", pszIn, pszPath );
	return k_EPathMatchChanged;
}

EPathMatch pathmatch( const char *pszIn, char **ppszOut, bool bAllowBasenameMismatch, char *pszOutBuf, size_t cubOutBuf )
{
	*ppszOut = NULL;
	if ( !pszIn || !*pszIn )
		return k_EPathMatchFailed;
	if ( BExists( pszIn ) )
		return k_EPathMatchUnchanged;

	size_t cubPath = strlen( pszIn ) + 1;
	char *pszPath = cubPath <= cubOutBuf ? pszOutBuf : static_cast< char * >( g_pMemAllocTavok->TryAlloc( cubPath ) );
	if ( !pszPath )
		return k_EPathMatchFailed;
	memcpy( pszPath, pszIn, cubPath );

	EPathMatch eResult = MatchCopy( pszPath, pszIn, bAllowBasenameMismatch );
	if ( eResult != k_EPathMatchFailed )
		*ppszOut = pszPath;
	else if ( pszPath != pszOutBuf )
		g_pMemAllocTavok->Free( pszPath );
	return eResult;
}

CMatchedPath::CMatchedPath( const char *pszPath, bool bMayBeNew ) : m_pszPath( pszPath )
{
	pathmatch( pszPath, &m_pszMatch, bMayBeNew, m_rgchBuffer, sizeof( m_rgchBuffer ) );
}

CMatchedPath::~CMatchedPath()
{
	if ( m_pszMatch && m_pszMatch != m_rgchBuffer )
		g_pMemAllocTavok->Free( m_pszMatch );
}

char *TavokRealPath( const char *pszPath, char *pszResolvedPath, size_t cubResolvedPath )
{
	if ( !pszPath || !pszResolvedPath || cubResolvedPath == 0 || cubResolvedPath > PATH_MAX )
		return NULL;
	char rgchReal[PATH_MAX];
	if ( !realpath( CMatchedPath( pszPath, true ), rgchReal ) )
		return NULL;
	Q_strncpy( pszResolvedPath, rgchReal, cubResolvedPath );
	return pszResolvedPath;
}

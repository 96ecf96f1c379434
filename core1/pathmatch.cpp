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

// Not through Msg: whoever takes the messages may open files.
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

// The real path of the product's folder with a final slash; "/" when there is none. Its letters are known,
// so no search goes above it.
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

// Gives a path below the product's folder that folder's own letters. Answers where the search begins.
static size_t AdoptRootLetters( char *pszPath )
{
	const char *pszRoot = GetTavokRootPath();
	int cchRoot = Q_strlen( pszRoot );
	if ( Q_strnicmp( pszPath, pszRoot, cchRoot ) != 0 )
		return 0;
	memcpy( pszPath, pszRoot, cchRoot );
	return cchRoot - 1;
}

// A link that leads nowhere exists too: else deleting it would hit a neighbour that differs in case only.
static bool BExists( const char *pszPath )
{
	return faccessat( AT_FDCWD, pszPath, F_OK, AT_SYMLINK_NOFOLLOW ) == 0;
}

// Answers what the function makes of the path's first cch characters.
template < class Func >
static auto WithPrefix( char *pszPath, size_t cch, Func func )
{
	char chCut = pszPath[cch];
	pszPath[cch] = '\0';
	auto result = func( pszPath );
	pszPath[cch] = chCut;
	return result;
}

// Corrects the components after nStartIdx in place. Where several names differ in case only, each is tried,
// since the rest of the path may be below any of them.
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

#include "core0/pathtools.h"

#include "core0/strtools.h"

#include <algorithm>
#include <limits.h>
#include <pwd.h>
#include <stdlib.h>
#include <string>
#include <unistd.h>

namespace
{
bool BFail( char *pchDest, int cubDest )
{
	Q_strncpy( pchDest, "", cubDest );
	return false;
}

bool BCopyWhole( std::string_view text, char *pchDest, int cubDest )
{
	if ( std::ssize( text ) >= cubDest )
		return BFail( pchDest, cubDest );
	memmove( pchDest, text.data(), text.size() );
	pchDest[text.size()] = '\0';
	return true;
}

// Follows the path from the folder in strWalked, which has no last slash: the root is "".
// Returns false if the path tried to leave the root; the walk then goes on from the root.
bool Walk( std::string &strWalked, std::string_view path )
{
	bool bStayedInside = true;
	while ( !path.empty() )
	{
		std::string_view name( path.begin(), std::ranges::find_if( path, PathSeparator ) );
		path.remove_prefix( std::min( name.size() + 1, path.size() ) );
		if ( name == ".." && strWalked.empty() )
			bStayedInside = false;
		else if ( name == ".." )
			strWalked.resize( strWalked.rfind( '/' ) );
		else if ( !name.empty() && name != "." )
			strWalked.append( 1, '/' ).append( name );
	}
	return bStayedInside;
}

// The folder is not split at backslashes: in a path from the system, a backslash is part of a name.
bool BGetCurrentFolder( std::string &strFolder )
{
	char rgchFolder[PATH_MAX];
	if ( !getcwd( rgchFolder, sizeof( rgchFolder ) ) )
		return false;
	strFolder = rgchFolder;
	if ( strFolder == "/" )
		strFolder.clear();
	return true;
}
}  // namespace

bool Q_IsAbsolutePath( const char *pchPath )
{
	return PathSeparator( pchPath[0] );
}

bool Q_MakeAbsolutePath( char *pchDest, int cubDest, const char *pchPath, const char *pchBase )
{
	std::string strResult;
	if ( !Q_IsAbsolutePath( pchPath ) )
	{
		std::string_view base = pchBase ? pchBase : "";
		if ( !Q_IsAbsolutePath( base.data() ) && !BGetCurrentFolder( strResult ) )
			return BFail( pchDest, cubDest );
		Walk( strResult, base );
	}

	std::string_view path = pchPath;
	Walk( strResult, path );
	if ( strResult.empty() || ( !path.empty() && PathSeparator( path.back() ) ) )
		strResult += '/';
	return BCopyWhole( strResult, pchDest, cubDest );
}

bool V_FixupPathName( char *pchDest, int cubDest, const char *pchPath )
{
	const std::string_view path = pchPath;
	std::string strResult;
	if ( !Walk( strResult, path ) )
		return BFail( pchDest, cubDest );

	if ( !path.empty() && PathSeparator( path.back() ) )
		strResult += '/';
	if ( !Q_IsAbsolutePath( pchPath ) )
		strResult.erase( 0, 1 );
	return BCopyWhole( strResult, pchDest, cubDest );
}

bool Q_StripLastDir( char *pchPath )
{
	size_t cch = strlen( pchPath );
	while ( cch > 0 && PathSeparator( pchPath[cch - 1] ) )
		cch--;
	if ( cch == 0 )
		return false;

	while ( cch > 0 && !PathSeparator( pchPath[cch - 1] ) )
		cch--;
	pchPath[cch] = '\0';
	return true;
}

void Q_FixSlashes( char *pchPath, char chSeparator )
{
	std::replace_if( pchPath, pchPath + strlen( pchPath ), PathSeparator, chSeparator );
}

void V_FixDoubleSlashes( char *pchPath )
{
	auto bBothSlashes = []( char chA, char chB ) { return PathSeparator( chA ) && PathSeparator( chB ); };
	*std::unique( pchPath, pchPath + strlen( pchPath ), bBothSlashes ) = '\0';
}

bool Q_ExtractFilePath( const char *pchPath, char *pchDest, int cubDest )
{
	std::string_view folder( pchPath, Q_UnqualifiedFileName( pchPath ) );
	return BCopyWhole( folder, pchDest, cubDest ) && !folder.empty();
}

const char *Q_UnqualifiedFileName( const char *pchPath )
{
	const char *pchName = pchPath + strlen( pchPath );
	while ( pchName > pchPath && !PathSeparator( pchName[-1] ) )
		pchName--;
	return pchName;
}

const char *Q_GetFileExtension( const char *pchPath )
{
	const char *pchDot = strrchr( Q_UnqualifiedFileName( pchPath ), '.' );
	return pchDot ? pchDot + 1 : NULL;
}

bool PLAT_GetExecutablePath( char *pchDest, int cubDest )
{
	char rgchPath[PATH_MAX];
	ssize_t cch = readlink( "/proc/self/exe", rgchPath, sizeof( rgchPath ) );
	if ( cch <= 0 || cch == sizeof( rgchPath ) )
		return BFail( pchDest, cubDest );
	return BCopyWhole( std::string_view( rgchPath, cch ), pchDest, cubDest );
}

bool Plat_GetHomeFolder( char *pchDest, int cubDest )
{
	const char *pchHome = getenv( "HOME" );
	if ( pchHome && *pchHome )
		return BCopyWhole( pchHome, pchDest, cubDest );

	passwd account;
	passwd *pFound = NULL;
	char rgchTexts[4096];
	getpwuid_r( getuid(), &account, rgchTexts, sizeof( rgchTexts ), &pFound );
	return pFound ? BCopyWhole( pFound->pw_dir, pchDest, cubDest ) : BFail( pchDest, cubDest );
}

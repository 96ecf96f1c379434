#include "common/settings/clientdirectories.h"

#include "common/log/enum_names.h"
#include "core0/dbg.h"
#include "core0/pathtools.h"
#include "core0/strtools.h"
#include "core1/fileio.h"
#include "public/core1/utlstring.h"

#include <atomic>
#include <limits.h>
#include <mutex>
#include <stdlib.h>

// All three are constant-initialized, because static initializers and destructors of other files write logs.
static std::mutex s_mutexBaseFolder;
static char s_rgchBaseFolder[PATH_MAX];  // written once, under the mutex
static std::atomic< EUniverse > s_eUniverse = k_EUniverseInvalid;

static EUniverse ChooseUniverse( EUniverse eAskedFor )
{
	int nUniverse = eAskedFor;
	if ( const char *pchUniverse = getenv( "TavokUniverse" ); pchUniverse && eAskedFor == k_EUniverseInvalid )
		nUniverse = Q_atoi( pchUniverse );
	return nUniverse >= k_EUniversePublic && nUniverse <= k_EUniverseDev ? EUniverse( nUniverse ) : k_EUniversePublic;
}

// An installer may have left a link in "~/.tavok" that leads to the base folder.
static CUtlString ResolveDotTavokPath( const char *pchHome, const char *pchName )
{
	CFormatBuffer< PATH_MAX > path( "%s/.tavok/%s", pchHome, pchName );
	char rgchResolved[PATH_MAX];
	return realpath( path, rgchResolved ) ? rgchResolved : path.Get();
}

static CUtlString FindBaseFolder( EUniverse eUniverse )
{
	char rgchHome[PATH_MAX];
	AssertAsOrReturn( Plat_GetHomeFolder( rgchHome, sizeof( rgchHome ) ), "Unable to get home directory", "" );

	bool bPublic = eUniverse == k_EUniversePublic;
	if ( bPublic || eUniverse == k_EUniverseBeta )
	{
		CUtlString strLinked = ResolveDotTavokPath( rgchHome, bPublic ? "tavok" : "tavokbeta" );
		if ( BDirectoryExists( strLinked ) )
			return strLinked;
	}
	return CFormatBuffer< PATH_MAX >( "%s/Tavok%s", rgchHome, bPublic ? "" : PchNameFromEUniverse( eUniverse ) ).Get();
}

const char *GetUserBaseFolderForUniverse( EUniverse eUniverse )
{
	std::lock_guard lock( s_mutexBaseFolder );
	if ( !s_rgchBaseFolder[0] )
		Q_strncpy( s_rgchBaseFolder, FindBaseFolder( ChooseUniverse( eUniverse ) ), sizeof( s_rgchBaseFolder ) );

	// An empty buffer may be filled later, so the caller must not be left reading it.
	return s_rgchBaseFolder[0] ? s_rgchBaseFolder : "";
}

void SetBaseFolderUniverse( EUniverse eUniverse )
{
	s_eUniverse = eUniverse;
}

const char *GetUserBaseFolder()
{
	return GetUserBaseFolderForUniverse( s_eUniverse );
}

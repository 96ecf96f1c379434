// Reads a depot's build configuration. docs/depots.md describes the file.

#include "clientdll/content/builder/depotbuilder.h"

#include "clientdll/content/builder/buildersupport.h"
#include "clientdll/content/builder/depotbuilder.build.h"
#include "core0/pathtools.h"
#include "core1/KeyValues.h"
#include "core1/KeyValues.parser.h"
#include "core1/fileio.h"

#include <pcrecpp.h>

namespace
{
// Counts the terminator, so the longest path that fits has 2047 characters.
constexpr int k_cubPathMax = 2048;

// ParseFileAttributes puts each word into a regular expression as it stands, so a word added here
// must be free of pattern characters.
constexpr std::pair< const char *, EDepotFileFlag > k_rgAttributeWords[] = {
	{ "userconfig", k_EDepotFileFlagUserConfig },
	{ "versionedconfig", k_EDepotFileFlagVersionedUserConfig },
	{ "encrypted", k_EDepotFileFlagEncrypted },
	{ "readonly", k_EDepotFileFlagReadOnly },
	{ "hidden", k_EDepotFileFlagHidden },
	{ "executable", k_EDepotFileFlagExecutable },
};

bool BIsEmpty( const char *pchText )
{
	return !pchText || !pchText[0];
}

// Empty for NULL and for a path that is too long. Cutting it short instead would make an exclusion miss its files.
CUtlString MakeAbsolute( const char *pchPath, const char *pchBase = NULL )
{
	char rgchPath[k_cubPathMax];
	// The && binds tighter than the ?:, so a NULL path never reaches Q_MakeAbsolutePath. The
	// result is built as a CUtlString before the local buffer goes away.
	return pchPath && Q_MakeAbsolutePath( rgchPath, sizeof( rgchPath ), pchPath, pchBase ) ? rgchPath : "";
}

// The path without its last element. The folder of "/a" is "/".
CUtlString FolderOf( const char *pchAbsolutePath )
{
	// The count includes the last slash. For "/depots/app.vdf" it is 8, and the result is the
	// first 7 characters, "/depots". For "/a" it is 1, and the slash stays because it is the whole
	// folder.
	const int cchFolder = Q_UnqualifiedFileName( pchAbsolutePath ) - pchAbsolutePath;
	return CUtlString( pchAbsolutePath, cchFolder > 1 ? cchFolder - 1 : cchFolder );
}

// Prefers the caller's content root to that of the configuration, and that to the configuration's folder.
CUtlString ChooseContentRoot( const char *pchContentRoot, KeyValues &kvConfig, const char *pchConfigFolder )
{
	// The caller's root gets no base here, while a relative ContentRoot is taken from the
	// configuration's folder. A root that cannot be made absolute comes back empty, and the caller
	// of this function then refuses the build.
	if ( !BIsEmpty( pchContentRoot ) )
		return MakeAbsolute( pchContentRoot );
	const char *pchOwnRoot = kvConfig.GetString( "ContentRoot" );
	return BIsEmpty( pchOwnRoot ) ? CUtlString( pchConfigFolder ) : MakeAbsolute( pchOwnRoot, pchConfigFolder );
}

// Adds one entry of the configuration to the build. Returns false if the build must be refused.
bool BReadEntry( KeyValues &kvEntry, const char *pchContentRoot, CDepotBuild &build )
{
	// Names are compared without regard to case. An entry with none of the three names below, such
	// as DepotID or ContentRoot, is passed over and counts as read.
	auto BIsNamed = [&]( const char *pchName ) { return Q_stricmp( kvEntry.GetName(), pchName ) == 0; };
	// Returns false so that a branch can log and refuse in one statement. The FileProperties
	// branch drops that result, and so the build goes on.
	auto BLacks = [&]( const char *pchEntry, const char *pchKey ) {
		build.Log( "Invalid %s for depot %d, %s not set.", pchEntry, build.GetDepotID(), pchKey );
		return false;
	};
	// Empty if the key is missing and also if the path is too long, so both cases are reported as
	// a LocalPath that is not set.
	const CUtlString strLocalPath = MakeAbsolute( kvEntry.GetString( "LocalPath", NULL ), pchContentRoot );

	if ( BIsNamed( "FileMapping" ) )
	{
		const char *pchDepotPath = kvEntry.GetString( "DepotPath", NULL );
		if ( strLocalPath.IsEmpty() || !pchDepotPath )
			return BLacks( "FileMapping", strLocalPath.IsEmpty() ? "LocalPath" : "DepotPath" );
		build.AddFileMapping( strLocalPath, pchDepotPath, kvEntry.GetBool( "Recursive" ) );
	}
	else if ( BIsNamed( "FileExclusion" ) )
	{
		// An exclusion has its path as its own value, not in a LocalPath key below it. The length
		// test looks at the raw text: "*" alone is refused, since below the content root it would
		// match everything.
		const CUtlString strExcluded = MakeAbsolute( kvEntry.GetString(), pchContentRoot );
		if ( Q_strlen( kvEntry.GetString() ) < 2 || strExcluded.IsEmpty() )
			return BLacks( "FileExclusion", "LocalPath" );
		build.AddFileExclusion( strExcluded );
	}
	else if ( BIsNamed( "FileProperties" ) )
	{
		// An entry that is not complete is only skipped.
		const char *pchAttributes = kvEntry.GetString( "Attributes", NULL );
		if ( strLocalPath.IsEmpty() || !pchAttributes )
			BLacks( "FileProperties", strLocalPath.IsEmpty() ? "LocalPath" : "Attributes" );
		else
			build.AddFileProperties( strLocalPath, CDepotBuilder::ParseFileAttributes( pchAttributes ) );
	}
	return true;
}
}  // namespace

// Turns * into ".*" and ? into ".", and puts a backslash before characters that are special in a
// regular expression. "a*.tx?" becomes "a.*\.tx.". No character grows to more than two.
void ConvertWildcardStringToRegexString( const char *pchWildcard, char *pchRegex, uint32 cubRegex )
{
	AssertOrReturn( cubRegex > 0 );
	pchRegex[0] = '\0';
	AssertAsOrReturn(
		2 * strlen( pchWildcard ) <= cubRegex, "Destination buffer for ConvertWildcardStringToRegexString may be too small!" );

	uint32 cchRegex = 0;
	for ( const char *pch = pchWildcard; *pch; pch++ )
	{
		// Only before a digit does a brace begin a repetition.
		const bool bSpecial = strchr( "$()+.[\\^|", *pch ) || ( *pch == '{' && pch[1] >= '0' && pch[1] <= '9' );
		const char rgchEscaped[] = { '\\', *pch, '\0' };
		// Adding !bSpecial steps over the backslash: "." gives "\.", but "a" gives just "a".
		const char *pchPiece = *pch == '*' ? ".*" : *pch == '?' ? "." : rgchEscaped + !bSpecial;
		const uint32 cchPiece = strlen( pchPiece );
		// Stops before a piece that does not fit whole, so a backslash is never parted from its
		// character. The >= keeps one byte for the terminator.
		if ( cchRegex + cchPiece >= cubRegex )
			break;
		memcpy( pchRegex + cchRegex, pchPiece, cchPiece + 1 );
		cchRegex += cchPiece;
	}
}

CUtlString WithSingleSeparators( const char *pchPath, char chSeparator )
{
	std::string strPath = pchPath;
	Q_FixSlashes( strPath.data(), chSeparator );
	V_FixDoubleSlashes( strPath.data() );
	// The helpers edit the characters in place and leave the string's size as it was. Going
	// through c_str() ends the result at the terminator.
	return strPath.c_str();
}

CWildcardPath::CWildcardPath( const char *pchWildcard )
{
	// Separators must be made uniform before the conversion. Afterwards a backslash can be an
	// escape and could not be told from a separator.
	const CUtlString strWildcard = WithSingleSeparators( pchWildcard );
	// Room for the worst case: three stars need 6 characters and a terminator, and get 8 bytes.
	std::string strRegex( 2 * ( strWildcard.Length() + 1 ), '\0' );
	ConvertWildcardStringToRegexString( strWildcard, strRegex.data(), strRegex.size() );
	// Passing c_str() keeps the unused zero bytes at the end of the buffer out of the expression.
	m_pRegex = std::make_unique< pcrecpp::RE >( strRegex.c_str() );
}

// The unique_ptr needs the complete pcrecpp::RE to delete it, and this file includes it. A
// moved-from object has no expression left, so BMatches must not be called on it.
CWildcardPath::CWildcardPath( CWildcardPath && ) = default;
CWildcardPath::~CWildcardPath() = default;

bool CWildcardPath::BMatches( const char *pchPath ) const
{
	return m_pRegex->FullMatch( pchPath );
}

uint32 CDepotBuilder::ParseFileAttributes( const char *pchAttributes )
{
	uint32 unFlags = 0;
	for ( const auto &[pchWord, eFlag] : k_rgAttributeWords )
	{
		// A word counts only between commas or the ends of the text. "ReadOnly,hidden" sets both
		// flags, but "readonly, hidden" sets only the first, because of the space.
		if ( pcrecpp::RE( CUtlStringBuilder( "(^|,)%s(,|$)", pchWord ).Get(), pcrecpp::CASELESS() )
				 .PartialMatch( pchAttributes ) )
			unFlags |= eFlag;
	}
	return unFlags;
}

// Closes the depot's earlier build if that has ended, so that a new one can begin. The tool that started the earlier build may
// have died without closing its handle.
bool CDepotBuilder::BCloseEndedBuild( DepotId_t unDepotID )
{
	EDepotBuildStatus eStatus;
	const HDepotBuild hBuild = FindDepotBuildHandle( unDepotID );
	if ( BGetDepotBuildStatus( hBuild, &eStatus, NULL ) && eStatus < k_EDepotBuildStatusCompleted )
	{
		BUILDER_LOG( Important, "Error! Depot %u already has a build, with handle %u\n", unDepotID, hBuild );
		return false;
	}
	// Without an earlier build the handle is 0, which IssueHandle does not give out at first, and
	// there is nothing to remove.
	CloseDepotBuildHandle( hBuild );
	return true;
}

// Only prepares the build: the handle it returns still needs StartBuild. The depot's ended build
// is closed before the entries are read, so its handle is gone even if the new configuration is
// then refused.
HDepotBuild CDepotBuilder::InitializeDepotBuildForConfigFile(
	const char *pchConfigFile, const char *pchContentRoot, const char *pchOutputFolder )
{
	const CUtlString strConfigFile = MakeAbsolute( pchConfigFile );
	const CUtlString strConfigFolder = FolderOf( strConfigFile );
	BUILDER_LOG( Progress, "Depot builder - initializing\n" );

	CUtlBuffer bufConfig;
	if ( strConfigFile.IsEmpty() || !BLoadFileIntoBuffer( strConfigFile, bufConfig, true ) )
	{
		BUILDER_LOG( Important, "Error! Failed to load config file: %s\n", strConfigFile.Get() );
		return 0;
	}

	CKeyValuesAutoDelete pkvConfig( new KeyValues( "DepotPublishingConfig" ) );
	CKeyValuesTextParser parser( true );
	// A parse error is not acted on yet. It belongs in the depot's own log, and that needs the
	// depot ID and the folder, which are taken from whatever was parsed.
	const bool bParsed = pkvConfig->LoadFromBuffer( strConfigFile, bufConfig, &parser );
	const DepotId_t unDepotID = pkvConfig->GetInt( "DepotID" );
	if ( unDepotID == 0 )
	{
		BUILDER_LOG( Important, "Error! Wrong depot id %u in config file: %s\n", unDepotID, strConfigFile.Get() );
		return 0;
	}

	const CUtlString strContentRoot = ChooseContentRoot( pchContentRoot, *pkvConfig, strConfigFolder );
	if ( strContentRoot.IsEmpty() || !BCloseEndedBuild( unDepotID ) )
		return 0;

	// This reference is the only one until a handle is issued, so each refusal below also frees
	// the new build.
	const CRefPtr< CDepotBuild > pBuild =
		AdoptRef( new CDepotBuild( m_pUser, unDepotID, BIsEmpty( pchOutputFolder ) ? strConfigFolder.Get() : pchOutputFolder ) );
	pBuild->Log( "Starting build for depot %u, content root is \"%s\"", unDepotID, strContentRoot.Get() );

	// A build from one half of a configuration could publish files that the other half excludes.
	if ( !bParsed )
	{
		pBuild->Log( "ERROR! %s", parser.GetErrorText() );
		return 0;
	}
	// Order matters for mappings: if two lead to one depot path, the listing keeps the entry of
	// the first.
	for ( KeyValues *pkvEntry = pkvConfig->GetFirstSubKey(); pkvEntry; pkvEntry = pkvEntry->GetNextKey() )
	{
		if ( !BReadEntry( *pkvEntry, strContentRoot, *pBuild ) )
			return 0;
	}
	// Issued last, so that a handle never stands for a half-configured build. The map takes its
	// own reference before pBuild lets go.
	return IssueHandle( pBuild.Get() );
}

void CDepotBuild::AddFileMapping( const char *pchLocalPath, const char *pchDepotPath, bool bRecursive )
{
	const CUtlString strLocalPath = WithSingleSeparators( pchLocalPath );
	m_vecFileMappings.push_back(
		{ FolderOf( strLocalPath ), Q_UnqualifiedFileName( strLocalPath ), WithSingleSeparators( pchDepotPath ), bRecursive } );
}

void CDepotBuild::AddFileExclusion( const char *pchLocalPath )
{
	m_vecFileExclusions.emplace_back( pchLocalPath );
}

void CDepotBuild::AddFileProperties( const char *pchLocalPath, uint32 unAttributes )
{
	m_vecFileProperties.push_back( { CWildcardPath( pchLocalPath ), unAttributes } );
}

#include "tests/tools/tavokcmd/installerfixture.h"

#include <sstream>

namespace fs = std::filesystem;

Run_t CInstallerTest::Tavokcmd( const std::string &strArguments, const std::string &strProgram )
{
	const CommandResult_t result = RunCommand( "exec timeout 300 env " + strProgram + ' ' + strArguments + " 2>errors.txt" );
	Run_t run = { result.m_nExitCode, "", ReadWholeFile( "errors.txt" ) };

	std::istringstream lines( result.m_strOutput );
	for ( std::string strLine; getline( lines, strLine ); )
	{
		if ( strLine.find( ", progress: " ) == std::string::npos )
			run.m_strOutput += strLine + '\n';
	}
	return run;
}

std::string CInstallerTest::Publish( int nAppID, const Tree_t &tree, const std::string &strOptions )
{
	CTempDir source;
	WriteTree( source.Path(), tree );
	return Service( "publish " + std::to_string( nAppID ) + " \"" + source.Path() +
		"\" chunk-size=" + std::to_string( k_cubChunk ) + ' ' + strOptions );
}

// Of a list of words, the part of each that follows its last '/', if it has one.
static std::multiset< std::string > LastComponents( const std::string &strList )
{
	std::multiset< std::string > setComponents;
	std::istringstream words( strList == "-" ? "" : strList );
	for ( std::string strWord; words >> strWord; )
		setComponents.insert( fs::path( strWord ).filename() );
	return setComponents;
}

CInstallerTest::Digests_t CInstallerTest::ChunksOf( const std::string &strManifest )
{
	return LastComponents( Service( "chunks " + strManifest ) );
}

CInstallerTest::Digests_t CInstallerTest::RequestedChunks()
{
	return LastComponents( Service( "http-paths /depot/*/chunk/*" ) );
}

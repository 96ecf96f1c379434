/*
 * Reads and writes whole files, finds them by name, and makes folders that go away with their
 * object. Failed steps go through Require, which throws with the code in errno. CSmallDisk mounts
 * a tmpfs over the folder that its base class made, and unmounts it before the base removes that
 * folder.
 */
#include "tests/support/files.h"

#include <filesystem>
#include <fstream>
#include <random>
#include <sched.h>
#include <sstream>
#include <sys/mount.h>
#include <system_error>
#include <unistd.h>

namespace fs = std::filesystem;

static void Require( bool bSucceeded, const std::string &strWhat )
{
	if ( !bSucceeded )
		throw std::system_error( errno, std::generic_category(), strWhat );
}

std::string ReadWholeFile( const std::string &strPath )
{
	std::ifstream file( strPath, std::ios::binary );
	Require( file.is_open(), "reading " + strPath );
	std::ostringstream contents;
	contents << file.rdbuf();
	return std::move( contents ).str();
}

void WriteWholeFile( const std::string &strPath, std::string_view data )
{
	// A bare name such as "a.txt" has an empty parent path; made absolute, it has the working
	// directory.
	fs::create_directories( fs::absolute( strPath ).parent_path() );
	std::ofstream file( strPath, std::ios::binary );
	file.write( data.data(), data.size() );
	// Closing writes out what is still buffered, so that a full disk shows in good() below.
	file.close();
	Require( file.good(), "writing " + strPath );
}

std::string SourcePath( const std::string &strName )
{
	return SOURCE_FOLDER "/" + strName;
}

std::string BuiltPath( const std::string &strName )
{
	return BUILT_FOLDER "/" + strName;
}

std::string RandomBytes( size_t cub, unsigned nSeed )
{
	std::mt19937 random( nSeed );
	std::string strBytes( cub, '\0' );
	for ( char &ch : strBytes )
		ch = static_cast< char >( random() );
	return strBytes;
}

// mkdtemp replaces the six X in place, so m_strPath then holds the real name.
CTempDir::CTempDir() : m_strPath( fs::canonical( fs::temp_directory_path() ) / "tavok-test-XXXXXX" )
{
	Require( mkdtemp( m_strPath.data() ), "making " + m_strPath );
}

CTempDir::~CTempDir()
{
	// A destructor must not throw, so a failed removal is passed over.
	std::error_code ignored;
	fs::remove_all( m_strPath, ignored );
}

// Root may mount at once; anybody else becomes root of a user namespace first.
static void EnterOwnMountNamespace()
{
	if ( unshare( CLONE_NEWNS ) != 0 )
	{
		// Read before unshare: in a new user namespace without a map, both would read as the
		// overflow id.
		std::string strUser = std::to_string( geteuid() );
		std::string strGroup = std::to_string( getegid() );
		Require( unshare( CLONE_NEWUSER | CLONE_NEWNS ) == 0, "entering a mount namespace" );
		// The kernel refuses an unprivileged gid_map until setgroups is denied. For user 1000 the
		// uid_map is "0 1000 1": root inside is 1000 outside.
		WriteWholeFile( "/proc/self/setgroups", "deny" );
		WriteWholeFile( "/proc/self/uid_map", "0 " + strUser + " 1" );
		WriteWholeFile( "/proc/self/gid_map", "0 " + strGroup + " 1" );
	}
	// Otherwise a shared mount could pass the tmpfs on to the namespace left behind.
	Require( mount( "none", "/", NULL, MS_REC | MS_PRIVATE, NULL ) == 0, "making mounts private" );
}

CSmallDisk::CSmallDisk()
{
	EnterOwnMountNamespace();
	Require( mount( "tmpfs", Path().c_str(), "tmpfs", 0, "size=64k" ) == 0, "mounting " + Path() );
}

CSmallDisk::~CSmallDisk()
{
	// Detaching works even while files in it are open.
	umount2( Path().c_str(), MNT_DETACH );
}

void CSmallDisk::Fill()
{
	std::ofstream filler( Path( "filler" ), std::ios::binary | std::ios::app );
	Require( filler.is_open(), "filling " + Path() );
	// Flushing each piece makes the stream fail as soon as the room is gone, which ends the loop.
	while ( filler << std::string( 512, 'x' ) << std::flush )
		;
}

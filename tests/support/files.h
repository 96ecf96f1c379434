#pragma once

// Files for tests, made without the library's own file code. What cannot be set up throws, which fails the test.

#include <string>
#include <string_view>

std::string ReadWholeFile( const std::string &strPath );
void WriteWholeFile( const std::string &strPath, std::string_view data );  // makes the folders above it

// A file of the repository, by its name from the top folder; a program or module that the build made.
std::string SourcePath( const std::string &strName );
std::string BuiltPath( const std::string &strName );

// Bytes that depend on the seed alone and do not compress.
std::string RandomBytes( size_t cub, unsigned nSeed = 1 );

// A new empty folder, removed with all that is in it.
class CTempDir
{
public:
	CTempDir();
	~CTempDir();
	CTempDir( const CTempDir & ) = delete;
	CTempDir &operator=( const CTempDir & ) = delete;

	const std::string &Path() const { return m_strPath; }
	std::string Path( const std::string &strName ) const { return m_strPath + '/' + strName; }

private:
	std::string m_strPath;
};

// A folder on a file system of 64 KB, which only this process and its children see. Make it before any thread.
class CSmallDisk : public CTempDir
{
public:
	CSmallDisk();
	~CSmallDisk();

	// Takes all room that is left, with a file named "filler".
	void Fill();
};

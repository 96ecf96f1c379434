#pragma once

// A folder with all that is in it, as a value.

#include "tests/support/files.h"

#include <filesystem>
#include <gtest/gtest.h>
#include <map>

// The contents of each file by its path. A folder has a last slash, and is listed only if it is empty.
using Tree_t = std::map< std::string, std::string >;

// Leaves out links, and the installer's own folder ".tavokapp". A folder that does not exist is an empty tree.
inline Tree_t ReadTree( const std::string &strFolder )
{
	Tree_t tree;
	std::error_code error;
	for ( const std::filesystem::directory_entry &entry : std::filesystem::recursive_directory_iterator( strFolder, error ) )
	{
		const std::string strName = entry.path().lexically_relative( strFolder );
		if ( strName.starts_with( ".tavokapp" ) || entry.is_symlink() )
			continue;
		if ( !entry.is_directory() )
			tree[strName] = ReadWholeFile( entry.path() );
		else if ( std::filesystem::is_empty( entry ) )
			tree[strName + '/'] = "";
	}
	return tree;
}

inline void WriteTree( const std::string &strFolder, const Tree_t &tree )
{
	for ( const auto &[strName, strContents] : tree )
	{
		if ( strName.ends_with( '/' ) )
			std::filesystem::create_directories( strFolder + '/' + strName );
		else
			WriteWholeFile( strFolder + '/' + strName, strContents );
	}
}

// Names the paths that differ, without printing their contents.
inline testing::AssertionResult HasTree( const std::string &strFolder, const Tree_t &expected )
{
	const Tree_t actual = ReadTree( strFolder );
	if ( actual == expected )
		return testing::AssertionSuccess();

	testing::AssertionResult result = testing::AssertionFailure() << "in " << strFolder << ":";
	for ( const auto &[strName, strContents] : expected )
	{
		if ( !actual.contains( strName ) || actual.at( strName ) != strContents )
			result << " " << strName << ( actual.contains( strName ) ? " differs;" : " is missing;" );
	}
	for ( const auto &[strName, strContents] : actual )
	{
		if ( !expected.contains( strName ) )
			result << " " << strName << " is unexpected;";
	}
	return result;
}

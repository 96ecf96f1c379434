#pragma once

#include "tests/support/files.h"
#include "tests/support/process.h"

#include <cstdint>

// One of the service's stand-ins, running for as long as this object lives. tests/service/README.md and peers.md have their
// settings, commands and counters. What a stand-in refuses throws, which fails the test.
class CStandIn
{
public:
	// Returns once it listens. Settings are "name=value".
	explicit CStandIn( const std::string &strProgram, const std::vector< std::string > &vecSettings = {} );

	uint16_t GetPort( size_t iPort = 0 ) const { return m_vecPorts.at( iPort ); }
	std::string GetAddress() const;  // "127.0.0.1:port"

	// Its folder, and a file in it: "tavok_dev.cfg", "authority.pem".
	const std::string &Path() const { return m_folder.Path(); }
	std::string Path( const std::string &strName ) const { return m_folder.Path( strName ); }

	// A command's answer: as it is, or the bytes that its hex digits stand for.
	std::string Ask( const std::string &strCommand );
	std::string AskBytes( const std::string &strCommand );

	int64_t Get( const std::string &strCounter ) { return std::stoll( Ask( "get " + strCounter ) ); }
	void Set( const std::string &strSettings ) { Ask( "set " + strSettings ); }

	// Bytes as a word of a command, and the bytes that such a word stands for.
	static std::string Data( std::string_view bytes );
	static std::string BytesOf( const std::string &strHex );

private:
	CTempDir m_folder;
	CChildProcess m_process;
	std::vector< uint16_t > m_vecPorts;
};

#pragma once

// One end of a pipe that builds its frames by hand, and shares no code with the library. It plays a client or a server.
// A read that gets nothing for a minute throws, which fails the test.

#include <optional>
#include <stdint.h>
#include <string>

// Little-endian numbers, and a payload behind its length.
std::string Word( uint32_t un );
uint32_t WordAt( const std::string &strBytes, size_t iByte );
std::string Framed( const std::string &strPayload );

// An address "127.x.y.z:port" that no other process of the test run uses.
std::string OwnLoopbackAddress( int nPort = 57343 );

class CRawPipe
{
public:
	static CRawPipe Connect( const std::string &strAddress );
	static CRawPipe Listen( const std::string &strAddress );
	CRawPipe Accept();

	explicit CRawPipe( int fd );
	CRawPipe( CRawPipe &&other );
	~CRawPipe() { Close(); }
	void Close();

	void Write( const std::string &strBytes );
	void Send( const std::string &strPayload ) { Write( Framed( strPayload ) ); }

	// Returns the payload of the next frame, or nothing if the peer has closed.
	std::optional< std::string > Read();
	std::optional< std::string > Exchange( const std::string &strPayload );

	int GetDescriptor() const { return m_fd; }

private:
	bool BReadExactly( std::string &strBytes );

	int m_fd;
};

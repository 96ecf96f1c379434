#pragma once

#include "core0/dbg.h"
#include "core1/filestream.h"

// Not available on this platform: every call asserts and fails. Use CFileReader and CFileWriter instead.
// Nothing in the product calls this unit.
class CFileWrapper
{
public:
	explicit CFileWrapper( bool ) {}

	bool BSetFile( const char * ) { return Refuse( "CFileWrapper::BSetFile needs posix implementation" ); }
	uint32 Read( void *, uint32 ) { return Refuse( "CFileWrapper::Read needs posix implementation" ); }
	uint32 Write( const void *, uint32 ) { return Refuse( "CFileWrapper::Write needs posix implementation" ); }
	int64 Seek( int64, ESeekOrigin ) { return Refuse( "CFileWrapper::Seek needs posix implementation!" ); }

	void Flush() { AssertMsg( !m_hFile, "CFileWrapper::Flush needs posix implementation!" ); }
	void Close()
	{
		AssertMsg( !m_hFile, "CFileWrapper::Close needs posix implementation!" );
		m_hFile = NULL;
	}

private:
	static int Refuse( const char *pchWhy )
	{
		AssertMsg( false, "%s", pchWhy );
		return 0;
	}

	void *m_hFile = NULL;
};

#include "clientdll/cloud/remotefilecache.h"
#include "core1/utlbuffer.h"
#include "tests/fuzz/fuzz.h"

#include <algorithm>
#include <stdlib.h>

static std::vector< std::string > Samples()
{
	return { R"("10" { "saves/a.sav" { "root" "1" "size" "3" "localtime" "5000000000" "time" "6" "remotetime" "7"
		"sha" "a9993e364706816aba3e25717850c26c9cd0d89d" "syncstate" "4" "persiststate" "2" "platformstosync2" "-1" }
		"/b/../c" { "remotedeletescheduled" "1" } })" };
}

// Every record has a valid name and can be found. What is written of the records reads back the same.
static bool BReadCache( const uint8 *pubData, uint32 cubData )
{
	CUtlBuffer buf( pubData, cubData, CUtlBuffer::READ_ONLY | CUtlBuffer::TEXT_BUFFER );
	CRemoteFileList files;
	if ( !files.BReadText( 10, buf ) )
		return false;

	for ( const RemoteFileCacheData_t &file : files )
	{
		if ( !file.m_sFileName.IsValid() || files.Find( file ) != &file )
			abort();
	}

	// The reader's table of key names keeps only sixteen spellings of a name.
	auto BSameRecord = []( RemoteFileCacheData_t read, const RemoteFileCacheData_t &written ) {
		return Q_stricmp( std::exchange( read.m_sFileName, written.m_sFileName ).Get(), written.m_sFileName.Get() ) == 0 &&
			read == written;
	};
	CUtlBuffer bufWritten( 0, 0, CUtlBuffer::TEXT_BUFFER );
	CRemoteFileList reread;
	if ( !files.BWriteText( 10, bufWritten ) || !reread.BReadText( 10, bufWritten ) ||
		!std::ranges::equal( reread, files, BSameRecord ) )
		abort();
	return true;
}

static CFuzzEntry s_entry( "remotecache", Samples, BReadCache );

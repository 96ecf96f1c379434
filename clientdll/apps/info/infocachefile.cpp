/*
 * Reads and writes the frame that the info caches put around their records: a head with marker,
 * version and universe, then the records, then an end id. To load, a cache gives LoadFile a
 * callback that passes the buffer to BRead, which hands on each record in a buffer of its own. To
 * save, it gives BSaveFile a callback that calls WriteHead, WriteRecord for each record and
 * WriteEnd, in that order. The contents of a record are left to the caches.
 */
#include "clientdll/apps/info/infocachefile.h"

#include "clientdll/apps/applog.h"
#include "common/jobs/joblocal.h"
#include "common/settings/clientdirectories.h"
#include "core1/fileio.h"
#include "public/core1/utlstring.h"

static constexpr int k_cubMarker = 4;
static constexpr uint32 k_nVersion = 1;

static CUtlStringBuilder GetPath( const char *pchName )
{
	return CUtlStringBuilder( "%s/appcache/%s", GetUserBaseFolder(), pchName );
}

bool InfoCacheFile_t::BRead(
	CUtlBuffer &buf, EUniverse eUniverse, const std::function< bool( uint32 unID, CUtlBuffer &bufRecord ) > &fnRead ) const
{
	char rgchMarker[k_cubMarker];
	if ( !buf.Get( rgchMarker, k_cubMarker ) || memcmp( rgchMarker, m_pchMarker, k_cubMarker ) != 0 )
		return false;
	if ( buf.GetUnsignedInt() != k_nVersion || buf.GetUnsignedInt() != uint32( eUniverse ) )
		return false;

	for ( uint32 unID = buf.GetUnsignedInt(); unID != m_unEndID; unID = buf.GetUnsignedInt() )
	{
		const uint32 cubRecord = buf.GetUnsignedInt();
		const std::string_view rest = buf.PeekRemaining();
		// The size comes from the file, so it is checked against what is left before a view of
		// that length is made.
		if ( cubRecord == 0 || cubRecord > rest.size() )
			return false;

		CUtlBuffer bufRecord( rest.data(), cubRecord, CUtlBuffer::READ_ONLY );
		if ( !fnRead( unID, bufRecord ) )
			return false;
		// bufRecord has its own read position, so the outer buffer moves on by the stated size,
		// however much fnRead consumed.
		buf.SeekGet( CUtlBuffer::SEEK_CURRENT, cubRecord );
	}
	return buf.IsValid();
}

void InfoCacheFile_t::WriteHead( CUtlBuffer &buf, EUniverse eUniverse ) const
{
	buf.Put( m_pchMarker, k_cubMarker );
	buf.PutUnsignedInt( k_nVersion );
	buf.PutUnsignedInt( eUniverse );
}

void InfoCacheFile_t::WriteRecord( CUtlBuffer &buf, uint32 unID, const CUtlBuffer &bufRecord )
{
	buf.PutUnsignedInt( unID );
	buf.PutUnsignedInt( bufRecord.TellPut() );
	buf.Put( bufRecord.Base(), bufRecord.TellPut() );
}

void InfoCacheFile_t::LoadFile( const std::function< bool( CUtlBuffer &buf ) > &fnRead ) const
{
	if ( CUtlBuffer buf; BLoadFileIntoBuffer( GetPath( m_pchName ), buf, false ) && !fnRead( buf ) )
		AppInfoLog( "Ignoring %s, which is damaged or of another version or universe", m_pchName );
}

bool InfoCacheFile_t::BSaveFile( const std::function< void( CUtlBuffer &buf ) > &fnWrite ) const
{
	CJobLocal< CUtlBuffer > buf;  // fnWrite may pause the job
	fnWrite( *buf );

	const CUtlStringBuilder strPath = GetPath( m_pchName );
	// The tests run in this order so that an incomplete buffer never replaces the existing file.
	if ( buf->IsValid() && BCreateParentDirectories( strPath ) && BReplaceFile( *buf, strPath ) )
		return true;

	AppInfoLog( "Failed to write %s: %m", strPath.Get() );
	return false;
}

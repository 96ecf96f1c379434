/*
 * Reads an archive's bytes by position, from the caller's memory or from a descriptor of its own.
 * Open picks one of the two and sets the size, and reads are refused if BHolds rejects the range.
 */
#include "common/zip/zipsource.h"

#include "core1/pathmatch.h"

#include <errno.h>
#include <fcntl.h>
#include <string.h>
#include <sys/stat.h>
#include <unistd.h>

EZipResult ZipSource_t::Open( const void *pvSource, uint32 cubSource, uint32 eSource )
{
	Close();
	switch ( eSource )
	{
	case k_EZipSourceMemory:
		m_pubMemory = static_cast< const uint8 * >( pvSource );
		m_cubSize = m_pubMemory ? cubSource : 0;
		return k_EZipResultOK;

	case k_EZipSourceDescriptor:
		// A duplicate, so that Close does not close the caller's descriptor.
		m_fd = fcntl( ZipDescriptorFromPv( pvSource ), F_DUPFD_CLOEXEC, 0 );
		if ( m_fd < 0 )
			return k_EZipResultNoDuplicate;
		break;

	case k_EZipSourceFileName:
		if ( pvSource )
			m_fd = PathMatchOpen( static_cast< const char * >( pvSource ), O_RDONLY | O_CLOEXEC, 0 );
		if ( m_fd < 0 )
			return k_EZipResultNoFile;
		break;

	default:
		return k_EZipResultArgs;
	}
	MeasureFile();
	return k_EZipResultOK;
}

void ZipSource_t::MeasureFile()
{
	struct stat status;
	off_t position = lseek( m_fd, 0, SEEK_CUR );
	// A pipe ends up here and keeps the size 0 from Close, although Open succeeds.
	if ( position < 0 || fstat( m_fd, &status ) != 0 || !S_ISREG( status.st_mode ) || status.st_size < position )
		return;
	m_ulInitialOffset = position;
	m_cubSize = status.st_size - position;
}

void ZipSource_t::Close()
{
	if ( m_fd >= 0 )
		close( m_fd );
	m_fd = -1;
	m_pubMemory = NULL;
	m_cubSize = 0;
}

const uint8 *ZipSource_t::Peek( uint64 ulPosition, uint32 cub ) const
{
	return m_pubMemory && BHolds( ulPosition, cub ) ? m_pubMemory + ulPosition : NULL;
}

bool ZipSource_t::BRead( uint64 ulPosition, void *pvDest, uint32 cub ) const
{
	if ( !BHolds( ulPosition, cub ) )
		return false;
	if ( cub == 0 )
		return true;
	// pread leaves the file position alone, which the duplicate shares with the caller's
	// descriptor. A short read counts as a failure.
	if ( !m_pubMemory )
		return TEMP_FAILURE_RETRY( pread( m_fd, pvDest, cub, m_ulInitialOffset + ulPosition ) ) == int64( cub );
	memcpy( pvDest, m_pubMemory + ulPosition, cub );
	return true;
}

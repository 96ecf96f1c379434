#pragma once

#include "common/zip/ziparchive.h"

// The bytes of an archive in memory or in a file. Reads are checked against the size, so a position may be taken from the
// archive itself without a check.
class ZipSource_t
{
public:
	ZipSource_t() = default;
	~ZipSource_t() { Close(); }
	ZipSource_t( const ZipSource_t & ) = delete;
	ZipSource_t &operator=( const ZipSource_t & ) = delete;

	// Memory is not copied and must outlive the source. A descriptor is duplicated; the source starts at its current
	// position, and reading does not move that. For anything but a regular file, the source is empty.
	EZipResult Open( const void *pvSource, uint32 cubSource, uint32 eSource );
	void Close();

	uint64 Size() const { return m_cubSize; }

	// Returns false if not all bytes could be read.
	bool BRead( uint64 ulPosition, void *pvDest, uint32 cub ) const;

	// Returns a pointer to bytes in memory. Returns NULL for a file, and for bytes outside the source.
	const uint8 *Peek( uint64 ulPosition, uint32 cub ) const;

private:
	bool BHolds( uint64 ulPosition, uint32 cub ) const { return ulPosition + cub <= m_cubSize; }
	void MeasureFile();

	const uint8 *m_pubMemory = NULL;
	int m_fd = -1;
	uint64 m_ulInitialOffset = 0;
	uint64 m_cubSize = 0;
};

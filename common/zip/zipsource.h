#pragma once

#include "common/zip/ziparchive.h"

// The bytes of an archive, in memory or in a file. Every read names its position and is checked against the
// size, so positions may come straight from the archive.
class ZipSource_t
{
public:
	ZipSource_t() = default;
	~ZipSource_t() { Close(); }
	ZipSource_t( const ZipSource_t & ) = delete;
	ZipSource_t &operator=( const ZipSource_t & ) = delete;

	// Memory stays the caller's and must outlive the source. A descriptor is duplicated, and the source begins at
	// its position, which reading does not move. What is no regular file opens, but has no bytes.
	EZipResult Open( const void *pvSource, uint32 cubSource, uint32 eSource );
	void Close();

	uint64 Size() const { return m_cubSize; }

	// All the bytes or false.
	bool BRead( uint64 ulPosition, void *pvDest, uint32 cub ) const;

	// The bytes in place. NULL for a file, and for what lies outside the source.
	const uint8 *Peek( uint64 ulPosition, uint32 cub ) const;

private:
	bool BHolds( uint64 ulPosition, uint32 cub ) const { return ulPosition + cub <= m_cubSize; }
	void MeasureFile();

	const uint8 *m_pubMemory = NULL;
	int m_fd = -1;
	uint64 m_ulInitialOffset = 0;
	uint64 m_cubSize = 0;
};

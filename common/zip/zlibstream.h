#pragma once

// Private to the compression code: zlib's streams as classes, which use the process's allocator.

#include "core0/memalloc.h"

#define ZLIB_CONST
#include <zlib.h>

// zlib takes a negative window size for raw data, and a positive one for data with a zlib header.
constexpr int k_nZlibWindowRaw = -MAX_WBITS;
constexpr int k_nZlibWindowWrapped = MAX_WBITS;

class CZlibStream : public z_stream
{
public:
	CZlibStream( const CZlibStream & ) = delete;
	CZlibStream &operator=( const CZlibStream & ) = delete;

	// Returns false if there was no memory for the stream.
	bool BIsReady() const { return state != NULL; }

	void SetInput( const void *pv, uint32 cub )
	{
		next_in = static_cast< const Bytef * >( pv );
		avail_in = cub;
	}

	void SetOutput( void *pv, uint32 cub )
	{
		next_out = static_cast< Bytef * >( pv );
		avail_out = cub;
	}

protected:
	CZlibStream() : z_stream{}
	{
		zalloc = []( void *, uInt cItems, uInt cubItem ) { return g_pMemAllocTavok->TryAlloc( size_t( cItems ) * cubItem ); };
		zfree = []( void *, void *pv ) { g_pMemAllocTavok->Free( pv ); };
	}
};

// Decompresses raw deflate data. The callers check the headers themselves, because each format has its own results for errors.
class CInflateStream : public CZlibStream
{
public:
	CInflateStream() { inflateInit2( this, k_nZlibWindowRaw ); }
	~CInflateStream() { inflateEnd( this ); }
};

class CDeflateStream : public CZlibStream
{
public:
	CDeflateStream( int nLevel, int nWindowBits )
	{
		deflateInit2( this, nLevel, Z_DEFLATED, nWindowBits, MAX_MEM_LEVEL, Z_DEFAULT_STRATEGY );
	}
	~CDeflateStream() { deflateEnd( this ); }
};

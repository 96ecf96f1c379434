#pragma once

// zlib's streams, each ended by its destructor and fed from the process's allocator. Only the compression code
// includes this.

#include "core0/memalloc.h"

#define ZLIB_CONST
#include <zlib.h>

// For zlib the sign of the window's size chooses the wrapping.
constexpr int k_nZlibWindowRaw = -MAX_WBITS;
constexpr int k_nZlibWindowWrapped = MAX_WBITS;

class CZlibStream : public z_stream
{
public:
	CZlibStream( const CZlibStream & ) = delete;
	CZlibStream &operator=( const CZlibStream & ) = delete;

	// False when there was no memory for the stream's state.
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

// Takes raw deflate data; the wrappings are checked by whoever knows what their faults should answer.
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

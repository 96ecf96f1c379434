#pragma once

// Internal to common/zip: the handles of the ZIP reader and writer.

#include "common/zip/ziparchive.h"

#include <memory>

struct ZipArchive_t
{
	uint32 m_unKind;
	void *m_pObject;
};

uint32 DescribeZipResult( uint32 unResult, char *pchBuf, uint32 cubBuf );

// Creates, checks and closes the handles of one kind. T is the class behind them. Also remembers each thread's last result.
template < class T, uint32 t_unKind >
class CZipHandles
{
public:
	// Creates an object and calls fnOpen( T & ). Returns NULL if that fails.
	static HZipArchive Create( auto fnOpen )
	{
		auto pObject = std::make_unique< T >();
		if ( Record( fnOpen( *pObject ) ) != k_EZipResultOK )
			return NULL;
		return new ZipArchive_t{ t_unKind, pObject.release() };
	}

	// Checks the handle, then returns fn( T & ).
	static EZipResult Call( HZipArchive hArchive, auto fn )
	{
		if ( !hArchive )
			return Record( k_EZipResultArgs );
		if ( !BIsOfKind( hArchive ) )
			return Record( k_EZipResultWrongMode );
		return Record( fn( *static_cast< T * >( hArchive->m_pObject ) ) );
	}

	static EZipResult Close( HZipArchive hArchive )
	{
		return Call( hArchive, [hArchive]( T &object ) {
			EZipResult eResult = object.Close();
			delete &object;
			delete hArchive;
			return eResult;
		} );
	}

	static bool BIsOfKind( HZipArchive hArchive ) { return !hArchive || hArchive->m_unKind == t_unKind; }

	static EZipResult Record( EZipResult eResult ) { return s_eRecentResult = eResult; }

	static uint32 Describe( uint32 unResult, char *pchBuf, uint32 cubBuf )
	{
		return DescribeZipResult( unResult == k_EZipResultRecent ? s_eRecentResult : unResult, pchBuf, cubBuf );
	}

private:
	static inline thread_local EZipResult s_eRecentResult = k_EZipResultOK;
};

using CZipReaderHandles = CZipHandles< class CZipReader, 1 >;
using CZipWriterHandles = CZipHandles< class CZipWriter, 2 >;

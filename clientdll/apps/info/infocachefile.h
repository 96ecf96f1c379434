#pragma once

// What "appinfo.vdf" and "packageinfo.vdf" share: a head, records that each begin with an id and a size, and an id that
// marks the end. docs/formats.md has the bytes.

#include "core1/utlbuffer.h"
#include "public/tavoktypes.h"

#include <functional>

struct InfoCacheFile_t
{
	// Returns false unless the head fits, fnRead accepts every record, and the end mark is there. fnRead gets a buffer
	// with the record's bytes alone.
	[[nodiscard]] bool BRead(
		CUtlBuffer &buf, EUniverse eUniverse, const std::function< bool( uint32 unID, CUtlBuffer &bufRecord ) > &fnRead ) const;

	void WriteHead( CUtlBuffer &buf, EUniverse eUniverse ) const;
	static void WriteRecord( CUtlBuffer &buf, uint32 unID, const CUtlBuffer &bufRecord );
	void WriteEnd( CUtlBuffer &buf ) const { buf.PutUnsignedInt( m_unEndID ); }

	// LoadFile and BSaveFile log their failures. An absent file is no failure, and fnRead is then not called.
	void LoadFile( const std::function< bool( CUtlBuffer &buf ) > &fnRead ) const;
	[[nodiscard]] bool BSaveFile( const std::function< void( CUtlBuffer &buf ) > &fnWrite ) const;

	const char *m_pchName;
	const char *m_pchMarker;  // four characters
	uint32 m_unEndID;
};

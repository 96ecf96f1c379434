#include "common/zip/zipbuffer.h"
#include "core0/dbg.h"
#include "core1/utlbuffer.h"
#include "tests/fuzz/fuzz.h"
#include "tests/support/archives.h"

static std::vector< std::string > Samples()
{
	const std::string strText = CompressibleBytes( 3000 );
	return {
		EvaluatePython( "gzip.compress( data, mtime = 0 )", strText ),
		EvaluatePython( "b'\\x1f\\x8b\\x08\\x1e' + bytes( 6 ) + b'\\2\\0xxname\\0note\\0cc' + gzip.compress( b'short' )[10:]" ),
		EvaluatePython( "zlib.compress( data )", strText ),
		EvaluatePython( "zlib.compress( bytes( 200000 ) )" ),
		EvaluatePython( "zlib.compress( b'stored as it is', 0 )" ),
		ZipFromPython( "z.writestr( entry( 'a', 0 ), data, zipfile.ZIP_DEFLATED )", strText ),
		ZipFromPython( "z.writestr( entry( 'a', 0 ), 'stored' ); z.writestr( entry( 'b', 0 ), 'second' )" ),
	};
}

static bool BDecompress( const uint8 *pubData, uint32 cubData )
{
	// Without a cap, so that a size which is only claimed would break the run's limit on memory.
	CUtlBuffer buf;
	bool bAccepted = BDecompressBuffer( pubData, cubData, &buf );

	// A caller's block gives the same answer for content that it holds.
	std::vector< uint8 > vecBlock( 3000 );
	CUtlBuffer bufFixed( vecBlock.data(), vecBlock.size() );
	if ( BDecompressBuffer( pubData, cubData, &bufFixed ) != ( bAccepted && buf.TellPut() <= bufFixed.NumAllocated() ) )
		Error( "A growing and a fixed buffer disagree\n" );

	CUtlBuffer bufGzip;
	BConvertZipToGzip( pubData, cubData, &bufGzip );
	return bAccepted;
}

static CFuzzEntry s_entry( "decompress", Samples, BDecompress );

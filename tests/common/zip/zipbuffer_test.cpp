/*
 * Checks compression and decompression of gzip, zlib and zip data against command line tools and
 * Python, so that the library is not merely compared with itself. Decompression recognises the
 * form, appends to a CUtlBuffer up to a cap and tells three failures apart: input it cannot
 * process, gzip or zlib data that disagrees with its trailer, and output beyond the limit.
 * Packed_t prepares one content in four forms, and Patched and WithZipField spoil a chosen field
 * of such input.
 */
#include "common/zip/zipbuffer.h"

#include "core1/utlbuffer.h"
#include "tests/support/archives.h"
#include "tests/support/files.h"
#include "tests/support/matchers.h"
#include "tests/support/process.h"
#include "tests/support/spewcapture.h"

using testing::HasSubstr;
using namespace std::string_literals;

static std::string Contents( const CUtlBuffer &buf )
{
	// An empty buffer may have no memory at all, and a string must not be built from a null
	// pointer.
	return buf.TellPut() > 0 ? std::string( static_cast< const char * >( buf.Base() ), buf.TellPut() ) : "";
}

static EResult EDecompress( const std::string &strPacked, uint32 cubMaxOut = k_cubDecompressMax )
{
	CUtlBuffer buf;
	return EDecompressBuffer( strPacked.data(), strPacked.size(), &buf, cubMaxOut );
}

// One content in every form, none of them written by the library.
struct Packed_t
{
	explicit Packed_t( const std::string &strContent )
		: m_strGzip( OutputOf( "gzip -c", strContent ) ), m_strZlib( EvaluatePython( "zlib.compress( data )", strContent ) ),
		  m_strZip( ZipFromPython( "z.writestr( 'a', data )", strContent ) ),
		  m_strStoredZip( ZipFromPython( "z.writestr( 'a', data, zipfile.ZIP_STORED )", strContent ) )
	{}

	std::vector< std::string > All() const { return { m_strGzip, m_strZlib, m_strZip, m_strStoredZip }; }

	std::string m_strGzip, m_strZlib, m_strZip, m_strStoredZip;
};

TEST( Decompress, AppendsEveryFormUpToExactlyTheCap )
{
	for ( const std::string &strContent :
		{ "x"s, CompressibleBytes( 300000 ), RandomBytes( 70000 ), std::string( 3000000, '\0' ) } )
	{
		for ( const std::string &strPacked : Packed_t( strContent ).All() )
		{
			CUtlBuffer buf;
			// The cap counts what this call adds: the 6 bytes already there do not use it up, and
			// a cap one byte below the content is a failure.
			buf.Put( "before", 6 );
			EXPECT_EQ( EDecompressBuffer( strPacked.data(), strPacked.size(), &buf, strContent.size() ), k_EResultOK );
			EXPECT_TRUE( Contents( buf ) == "before" + strContent );
			EXPECT_EQ( EDecompress( strPacked, strContent.size() - 1 ), k_EResultLimitExceeded );
		}
	}
}

TEST( Decompress, TakesWhatTheCommandLineToolsWrite )
{
	CTempDir dir;
	const std::string strContent = CompressibleBytes( 50000 );
	WriteWholeFile( dir.Path( "first" ), strContent );
	WriteWholeFile( dir.Path( "second" ), "other" );

	// Into a pipe, zip puts the sizes behind the data.
	for ( const char *pchCommand : { "gzip -9 -c first", "zip -q - first second | cat", "zip -q a first second && cat a.zip" } )
	{
		// The archives hold two members, but the first one alone is unpacked; the text of the
		// second must not appear in the output.
		std::string strPacked = OutputOf( "cd " + dir.Path() + " && " + pchCommand );
		CUtlBuffer buf;
		EXPECT_TRUE( BDecompressBuffer( strPacked.data(), strPacked.size(), &buf ) ) << pchCommand;
		EXPECT_TRUE( Contents( buf ) == strContent ) << pchCommand;
	}
}

TEST( Decompress, TellsMalformedFromCorrupt )
{
	const uint32 cub = 5000;
	const Packed_t packed( CompressibleBytes( cub ) );
	const Packed_t empty( "" );
	const std::string &strGzip = packed.m_strGzip, &strZlib = packed.m_strZlib, &strZip = packed.m_strZip;
	// Damage found in the header or the stream is a plain failure; a gzip or zlib trailer that
	// does not match the data is corruption. For an archive a wrong checksum or size is a plain
	// failure too. A claimed size beyond the limit is reported as such. A negative offset counts
	// from the end, where gzip keeps its CRC at -8 and its size at -4.
	const struct
	{
		const char *m_pchCase;
		std::string m_strInput;
		EResult m_eExpected;
	} rgCases[] = {
		{ "nothing", "", k_EResultFail },
		{ "one byte", "\x1F", k_EResultFail },
		{ "no known form", "plain text", k_EResultFail },
		{ "gzip method", Patched( strGzip, 2, 7, 1 ), k_EResultFail },
		{ "gzip reserved flag", Patched( strGzip, 3, 0x20, 1 ), k_EResultFail },
		{ "gzip block type", Patched( strGzip, 10, 0x07, 1 ), k_EResultFail },
		{ "gzip CRC", Patched( strGzip, -8, 1 ), k_EResultDataCorrupted },
		{ "gzip size too small", Patched( strGzip, -4, cub - 1 ), k_EResultDataCorrupted },
		{ "gzip size too large", Patched( strGzip, -4, cub + 1 ), k_EResultDataCorrupted },
		{ "gzip size of 2 GiB", Patched( strGzip, -4, 0x80000000 ), k_EResultLimitExceeded },
		{ "gzip empty", empty.m_strGzip, k_EResultDataCorrupted },
		{ "gzip concatenated", strGzip + OutputOf( "gzip -c", "more" ), k_EResultDataCorrupted },
		{ "zlib header check", Patched( strZlib, 1, 0x9D, 1 ), k_EResultFail },
		{ "zlib dictionary", Patched( strZlib, 1, 0xBB, 1 ), k_EResultFail },
		{ "zlib window", Patched( strZlib, 0, 0x1C88, 2 ), k_EResultFail },
		{ "zlib data cut", strZlib.substr( 0, 100 ), k_EResultFail },
		{ "zlib checksum cut", strZlib.substr( 0, strZlib.size() - 1 ), k_EResultFail },
		{ "zlib checksum", Patched( strZlib, -4, 1 ), k_EResultDataCorrupted },
		{ "zlib followed by more", strZlib + "more", k_EResultOK },
		{ "zlib empty", empty.m_strZlib, k_EResultOK },
		{ "zip without members", ZipFromPython( "pass" ), k_EResultFail },
		{ "zip cut", strZip.substr( 0, strZip.size() - 1 ), k_EResultFail },
		{ "zip method", WithZipField( strZip, k_EZipFieldMethod, 12 ), k_EResultFail },
		{ "zip CRC", WithZipField( strZip, k_EZipFieldCRC, 1 ), k_EResultFail },
		{ "zip stored CRC", WithZipField( packed.m_strStoredZip, k_EZipFieldCRC, 1 ), k_EResultFail },
		{ "zip size too small", WithZipField( strZip, k_EZipFieldSize, cub - 1 ), k_EResultFail },
		{ "zip data beyond the input", WithZipField( strZip, k_EZipFieldCompressedSize, 0xFFFFFFF0 ), k_EResultFail },
		{ "zip size of 4 GiB", WithZipField( strZip, k_EZipFieldSize, 0xFFFFFFFF ), k_EResultLimitExceeded },
		{ "zip empty", empty.m_strZip, k_EResultOK },
	};
	for ( const auto &test : rgCases )
		EXPECT_EQ( EDecompress( test.m_strInput ), test.m_eExpected ) << test.m_pchCase;
	// A cap of 0 is exceeded even by a stream whose content is empty.
	EXPECT_EQ( EDecompress( empty.m_strZlib, 0 ), k_EResultLimitExceeded );
}

TEST( Decompress, AllocatesNothingForASizeThatIsOnlyClaimed )
{
	const Packed_t packed( CompressibleBytes( 100 ) );
	// Claims nearly 2 GiB for 100 bytes. The buffer must grow with what is really produced, not
	// with the claim; the gzip output is written before its trailer is compared, so its 100 bytes
	// remain.
	std::string strGzip = Patched( packed.m_strGzip, -4, 0x7FFFFFF0 );
	std::string strZip = WithZipField( packed.m_strZip, k_EZipFieldSize, 0x7FFFFFF0 );

	CUtlBuffer buf;
	EXPECT_EQ( EDecompressBuffer( strGzip.data(), strGzip.size(), &buf ), k_EResultDataCorrupted );
	EXPECT_EQ( EDecompressBuffer( strZip.data(), strZip.size(), &buf ), k_EResultFail );
	EXPECT_EQ( buf.TellPut(), 100 ) << "what gzip produced stays, what the archive produced does not";
	EXPECT_LT( buf.NumAllocated(), 10000 );
}

TEST( Decompress, StopsAtTheEndOfTheCallersMemory )
{
	const std::string strContent = CompressibleBytes( 3000 );
	for ( const std::string &strPacked : Packed_t( strContent ).All() )
	{
		std::string strBlock( 3000, '#' );
		// One byte shorter than its block, so the last # stands just outside the buffer and
		// reveals a write past its end.
		CUtlBuffer bufShort( strBlock.data(), 2999 );
		EXPECT_EQ( EDecompressBuffer( strPacked.data(), strPacked.size(), &bufShort ), k_EResultLimitExceeded );
		EXPECT_EQ( strBlock.back(), '#' );

		CUtlBuffer bufExact( strBlock.data(), 3000 );
		EXPECT_EQ( EDecompressBuffer( strPacked.data(), strPacked.size(), &bufExact ), k_EResultOK );
		EXPECT_EQ( strBlock, strContent );
	}
}

TEST( Decompress, FailsWhenTheBufferCannotGrow )
{
	const Packed_t packed( CompressibleBytes( 3000 ) );
	for ( const std::string &strPacked : packed.All() )
	{
		// No block can reach beyond this put position.
		CUtlBuffer buf;
		buf.SeekPut( CUtlBuffer::SEEK_HEAD, INT32_MAX - 10 );
		EXPECT_EQ( EDecompressBuffer( strPacked.data(), strPacked.size(), &buf ), k_EResultFail );
	}
}

TEST( Decompress, IntoMemoryBeginsAtItsStart )
{
	const std::string strContent = CompressibleBytes( 3000 );
	const std::string strPacked = OutputOf( "gzip -c", strContent );
	// Starts with 100 bytes and has to grow to 3000. The first call gets 20 bytes of a cut stream
	// and fails without touching the count; the second writes from the start of the memory, not
	// behind anything left there.
	CUtlMemory< uint8 > mem( 0, 100 );
	uint32 cubOut = 7;
	EXPECT_FALSE( BDecompressBufferToMemory( strPacked.data(), 20, mem, &cubOut ) );
	EXPECT_EQ( cubOut, 7u );
	ASSERT_TRUE( BDecompressBufferToMemory( strPacked.data(), strPacked.size(), mem, &cubOut ) );
	EXPECT_EQ( std::string( mem.Base(), mem.Base() + cubOut ), strContent );
}

TEST( GzipHeader, SkipsEveryOptionalFieldAndRefusesEveryCut )
{
	// Flag byte 0x1F sets all five optional flags. The extra field gives its length as 3 and
	// contains a zero byte, so it has to be skipped by length, whereas name and comment end at a
	// zero; cc fills the two bytes of the header CRC. The total is 10 + 5 + 5 + 8 + 2 = 30 bytes.
	const std::string strHeader = "\x1F\x8B\x08\x1F\0\0\0\0\0\x03"s + "\x03\0a\0b"s + "name\0"s + "comment\0"s + "cc";
	// CRC and size follow, low byte first: 01 02 03 04 reads as 0x04030201.
	const std::string strMember = strHeader + "\x01\x02\x03\x04\x05\x06\x07\x08";
	std::vector< uint8 > vecBytes( strMember.begin(), strMember.end() );

	uint32 cubHeader, cubContent, unCRC;
	ASSERT_TRUE( BParseGzipHeader( vecBytes.data(), vecBytes.size(), &cubHeader, &cubContent, &unCRC ) );
	EXPECT_EQ( cubHeader, strHeader.size() );
	EXPECT_EQ( unCRC, 0x04030201u );
	EXPECT_EQ( cubContent, 0x08070605u );
	for ( uint32 cub = 0; cub < vecBytes.size(); cub++ )
		EXPECT_FALSE( BParseGzipHeader( vecBytes.data(), cub, NULL, NULL, NULL ) ) << cub;
}

TEST( Compress, WritesWhatOthersRead )
{
	const struct
	{
		decltype( &ECompressGzip ) m_pfnCompress;
		const char *m_pchRestore;
	} rgForms[] = {
		{ ECompressDeflateRaw, "zlib.decompress( data, -15 )" },
		{ ECompressDeflateZlib, "zlib.decompress( data )" },
		{ ECompressGzip, "gzip.decompress( data )" },
	};
	for ( const auto &form : rgForms )
	{
		for ( const std::string &strContent : { ""s, CompressibleBytes( 200000 ), RandomBytes( 200000 ) } )
		{
			CUtlBuffer buf;
			// A byte already in the buffer shows that the output is appended; it is taken off
			// again before the check.
			buf.PutChar( '>' );
			ASSERT_EQ( form.m_pfnCompress( strContent.data(), strContent.size(), &buf, 9 ), k_EResultOK );
			EXPECT_TRUE( EvaluatePython( form.m_pchRestore, Contents( buf ).substr( 1 ) ) == strContent ) << form.m_pchRestore;
		}

		// Level 10 and a null input with a length are refused before anything is written. Random
		// bytes do not shrink, and the form's own framing makes them longer than the 20 bytes of
		// room.
		char rgchBlock[20];
		CUtlBuffer bufShort( rgchBlock, sizeof( rgchBlock ) );
		EXPECT_EQ( form.m_pfnCompress( "a", 1, &bufShort, 10 ), k_EResultInvalidParameter );
		EXPECT_EQ( form.m_pfnCompress( NULL, 1, &bufShort, 6 ), k_EResultInvalidParameter );
		EXPECT_EQ( bufShort.TellPut(), 0 );
		EXPECT_EQ( form.m_pfnCompress( RandomBytes( 20 ).data(), 20, &bufShort, 6 ), k_EResultFail );
	}
}

TEST( Compress, RawDataComesBackUnderItsCap )
{
	const std::string strContent = CompressibleBytes( 4096 );
	CUtlBuffer bufPacked, buf;
	ASSERT_EQ( ECompressDeflateRaw( strContent.data(), 4096, &bufPacked, 1 ), k_EResultOK );
	EXPECT_EQ( EInflateRawToBuffer( NULL, 1, &buf, 4096 ), k_EResultInvalidParameter );
	// Reaching the cap leaves the 1000 bytes produced so far in the buffer, and the next call
	// appends the whole content behind them.
	EXPECT_EQ( EInflateRawToBuffer( bufPacked.Base(), bufPacked.TellPut(), &buf, 1000 ), k_EResultLimitExceeded );
	EXPECT_EQ( EInflateRawToBuffer( bufPacked.Base(), bufPacked.TellPut(), &buf, 4096 ), k_EResultOK );
	EXPECT_EQ( Contents( buf ), strContent.substr( 0, 1000 ) + strContent );
}

TEST( Compress, ArchiveOfOneMemberPassesUnzipAndBecomesGzip )
{
	CTempDir dir;
	for ( const std::string &strContent : { ""s, "x"s, CompressibleBytes( 200000 ), RandomBytes( 3 << 20 ) } )
	{
		CUtlBuffer buf;
		buf.PutString( "overwritten" );
		uint32 cubArchive = 0;
		void *pvArchive = BCompressToZipArchive( strContent.data(), strContent.size(), &buf, &cubArchive );
		// The archive begins at the start of the buffer and replaces the text put there, unlike
		// the three compressors above, which append.
		ASSERT_EQ( pvArchive, buf.Base() );
		EXPECT_EQ( int( cubArchive ), buf.TellPut() );

		WriteWholeFile( dir.Path( "a.zip" ), Contents( buf ) );
		EXPECT_EQ( RunCommand( "unzip -tqq " + dir.Path( "a.zip" ) ).m_nExitCode, 0 );
		EXPECT_TRUE( OutputOf( "unzip -p " + dir.Path( "a.zip" ) + " z" ) == strContent );
		EXPECT_EQ( EDecompress( Contents( buf ), strContent.size() ), k_EResultOK );

		CUtlBuffer bufGzip;
		ASSERT_TRUE( BConvertZipToGzip( pvArchive, cubArchive, &bufGzip ) );
		EXPECT_TRUE( OutputOf( "gzip -d", Contents( bufGzip ) ) == strContent );
	}

	CUtlBuffer bufGzip;
	// Gzip carries deflated data, so a member that is merely stored cannot be carried over as it
	// is and is refused.
	std::string strStored = ZipFromPython( "z.writestr( 'a', 'text', zipfile.ZIP_STORED )" );
	EXPECT_FALSE( BConvertZipToGzip( strStored.data(), strStored.size(), &bufGzip ) );
}

TEST( Compress, ArchiveThatDoesNotFitIsReported )
{
	CSpewCapture spew;
	const std::string strContent = RandomBytes( 4000 );
	CUtlMemory< uint8 > mem;
	uint32 cubArchive = 0;
	ASSERT_TRUE( CompressToZipArchiveUtlMemory( strContent.data(), 1000, mem, &cubArchive ) );
	EXPECT_TRUE( CompressToZipArchiveInMemory( strContent.data(), 1000, mem.Base(), cubArchive, NULL ) );
	// The exact size is enough. One byte less still takes the member and fails at the end, when
	// the archive is finalized.
	EXPECT_FALSE( CompressToZipArchiveInMemory( strContent.data(), 1000, mem.Base(), cubArchive - 1, NULL ) );
	EXPECT_THAT( spew.Take(), HasSubstr( "compression failed in mz_zip_writer_finalize_heap_archive" ) );

	// Here 4000 random bytes cannot shrink to 3000, so it already fails while the member is added,
	// and the buffer stays empty.
	char rgchTooSmall[3000];
	CUtlBuffer buf( rgchTooSmall, sizeof( rgchTooSmall ) );
	EXPECT_FALSE( BCompressToZipArchive( strContent.data(), strContent.size(), &buf, NULL ) );
	EXPECT_THAT( spew.Take(), HasSubstr( "compression failed in mz_zip_writer_add_mem" ) );
	EXPECT_EQ( buf.TellPut(), 0 );
}

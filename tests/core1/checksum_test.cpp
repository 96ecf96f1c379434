/*
 * Compares checksums and hashes with published constants, with the output of md5sum, sha1sum and
 * openssl, and with a second way to reach the same value. Random data goes in by uneven pieces, so
 * state carried from call to call is tested along with the result. The SHA-1 object is reused and
 * needs a Reset before each new message. Expected assertions are read from captured spew.
 */
#include "core1/checksum_adler.h"
#include "core1/checksum_crc.h"
#include "core1/checksum_hash.h"
#include "core1/checksum_md5.h"
#include "core1/checksum_sha1.h"
#include "tests/support/bytes.h"
#include "tests/support/files.h"
#include "tests/support/matchers.h"
#include "tests/support/process.h"
#include "tests/support/spewcapture.h"

#include <filesystem>
#include <set>
#include <thread>

using testing::HasSubstr;

namespace
{
// Around the lengths at which a digest's padding takes another block.
constexpr size_t k_rgcubMessages[] = { 0, 1, 55, 56, 63, 64, 65, 119, 120, 100003 };

// Hands the data over in pieces of growing length.
template < typename Func >
void InPieces( std::string_view data, Func func )
{
	// Pieces of 1, 8, 15 and more bytes end at changing offsets within a block. Empty data leads
	// to no call, so a digest of nothing is finished without an update.
	for ( size_t cubPiece = 1; !data.empty(); cubPiece += 7 )
	{
		std::string_view piece = data.substr( 0, cubPiece );
		func( Bytes( piece ), piece.size() );
		data.remove_prefix( piece.size() );
	}
}

// The tools print the digest, a space and then a name, so the text is cut at the first space.
// Without a space, find returns npos and the whole output is kept.
std::string DigestFromTool( const std::string &strCommand, std::string_view input = {} )
{
	std::string strOutput = OutputOf( strCommand, input );
	return strOutput.substr( 0, strOutput.find( ' ' ) );
}

std::string FinalHex( CSHA1 &sha1 )
{
	CSHA digest;
	sha1.Final();
	sha1.GetHash( digest.m_rgubDigest );
	return Hex( AsString( digest.m_rgubDigest ) );
}

uint32 Adler( std::string_view data )
{
	// Left uninitialized because the checksum function has to set its own starting value.
	uint32 unAdler;
	Adler32Checksum( &unAdler, Bytes( data ), data.size() );
	return unAdler;
}
}  // namespace

TEST( CRC32, GivesThePublishedValuesWholeAndInPieces )
{
	EXPECT_EQ( CRC32_ProcessSingleBuffer( "123456789", 9 ), 0xCBF43926 );
	EXPECT_EQ( CRC32_ProcessSingleBuffer( NULL, 0 ), 0u );
	// A negative length counts as no data instead of turning into a huge unsigned one.
	EXPECT_EQ( CRC32_ProcessSingleBuffer( "abc", -1 ), 0u );

	const std::string strData = RandomBytes( 5000 );
	CRC32_t ulInPieces, ulByTable;
	CRC32_Init( &ulInPieces );
	CRC32_Init( &ulByTable );
	InPieces( strData, [&]( const uint8 *pub, int cub ) { CRC32_ProcessBuffer( &ulInPieces, pub, cub ); } );
	CRC32_ProcessBuffer( &ulInPieces, NULL, 0 );
	// Repeats the table step byte by byte. Both values are compared before CRC32_Final, since this
	// loop leaves the final step out.
	for ( uint8 ub : strData )
		ulByTable = ( ulByTable >> 8 ) ^ CRC32_GetTableEntry( ulByTable ^ ub );
	EXPECT_EQ( ulInPieces, ulByTable );

	CRC32_Final( &ulInPieces );
	EXPECT_EQ( ulInPieces, CRC32_ProcessSingleBuffer( strData.data(), strData.size() ) );
}

TEST( Adler32, StartsBothSumsAtZero )
{
	// For "abc" the low sum is 97 + 98 + 99 = 294 = 0x126, and the high sum adds the running
	// values 97 + 195 + 294 = 586 = 0x24A. Code that starts the low sum at 1, as zlib does, gives
	// other results.
	EXPECT_EQ( Adler( {} ), 0u );
	EXPECT_EQ( Adler( "\x01" ), 0x00010001u );
	EXPECT_EQ( Adler( "abc" ), 0x024A0126u );
}

TEST( Adler32, RollingWindowEqualsTheChecksumOfWhatItCovers )
{
	// Runs of the extreme bytes drive both sums across the modulus in either direction.
	const std::string strData =
		RandomBytes( 600000 ) + std::string( 300000, '\xFF' ) + std::string( 300000, 0 ) + RandomBytes( 999 );
	const uint8 *pubData = Bytes( strData );

	// 65521 is the modulus of both sums, so the window sizes lie below, on and above it.
	for ( uint32 cubFull : { 1, 3, 257, 65520, 65521, 65522, 1048576 } )
	{
		// Computing a window afresh costs its whole length. Windows below 10 bytes are checked at
		// each step, larger ones about ten times per window length: every 26 steps for 257 bytes.
		const size_t cStepsPerCheck = cubFull < 10 ? 1 : cubFull / 10 + 1;
		uint32 unAdler = Adler( std::string_view( strData ).substr( 0, cubFull ) );
		for ( size_t iStart = 1; iStart <= strData.size(); iStart++ )
		{
			const std::string_view window = std::string_view( strData ).substr( iStart, cubFull );
			// Near the end no byte comes in and the window shrinks. With 10 bytes of data and a
			// window of 3, step 8 leaves 2 bytes and passes NULL. The size handed over is the one
			// after the step.
			const uint8 *pubIncoming = window.size() == cubFull ? pubData + iStart + cubFull - 1 : NULL;
			Adler32RollWindow( &unAdler, window.size(), pubData + iStart - 1, pubIncoming );
			if ( iStart % cStepsPerCheck == 0 || window.empty() )
			{
				ASSERT_EQ( unAdler, Adler( window ) ) << "window of " << cubFull << " at " << iStart;
			}
		}
	}
}

TEST( MD5, AgreesWithMd5sumAndWipesItsContext )
{
	for ( size_t cub : k_rgcubMessages )
	{
		const std::string strData = RandomBytes( cub );
		MD5Context_t context;
		uint8 rgubDigest[k_cubMD5Digest];
		MD5Init( &context );
		InPieces( strData, [&]( const uint8 *pub, uint32 cubPiece ) { MD5Update( &context, pub, cubPiece ); } );
		MD5Final( rgubDigest, &context );

		EXPECT_EQ( MD5DigestToHex( rgubDigest, sizeof( rgubDigest ) ), DigestFromTool( "md5sum", strData ) ) << cub;
		// The comparison covers the raw bytes of the whole structure. A context therefore needs
		// MD5Init again before its next message.
		EXPECT_EQ( AsString( reinterpret_cast< uint8 * >( &context ), sizeof( context ) ), std::string( sizeof( context ), 0 ) );
	}

	// In little-endian memory this number is the bytes 1, 2, 3, 4. The result is digest bytes 6 to
	// 9, which are 8 hex digits from digit 12 on.
	const uint32 nRandom = MD5PseudoRandom( 0x04030201 );
	EXPECT_EQ( Hex( AsString( reinterpret_cast< const uint8 * >( &nRandom ), 4 ) ),
		DigestFromTool( "md5sum", "\x01\x02\x03\x04" ).substr( 12, 8 ) );
}

TEST( MD5, HexTextBelongsToItsThreadAndStaysInItsBuffer )
{
	// If the threads shared one text buffer, the second call would turn this text into "cd".
	const char *pchMine = MD5DigestToHex( Bytes( "\xAB" ), 1 );
	std::thread( [] { MD5DigestToHex( Bytes( "\xCD" ), 1 ); } ).join();
	EXPECT_STREQ( pchMine, "ab" );

	CSpewCapture spew;
	// 33 bytes would need 66 digits, so the text has to be cut as well as the assertion raised.
	EXPECT_LT( strlen( MD5DigestToHex( Bytes( RandomBytes( 33 ) ), 33 ) ), 64u );
	EXPECT_THAT( spew.Take(), HasSubstr( "hashlen <= 32" ) );
}

TEST( SHA1, AgreesWithSha1sumInPiecesAndFromFiles )
{
	CTempDir dir;
	CSHA1 sha1;
	for ( size_t cub : k_rgcubMessages )
	{
		const std::string strData = RandomBytes( cub );
		sha1.Reset();
		InPieces( strData, [&]( const uint8 *pub, uint32 cubPiece ) { sha1.Update( pub, cubPiece ); } );
		EXPECT_EQ( FinalHex( sha1 ), DigestFromTool( "sha1sum", strData ) ) << cub;

		// A file adds to what is there, and is found whatever the case of its name.
		WriteWholeFile( dir.Path( "Data" ), strData );
		sha1.Reset();
		sha1.Update( Bytes( "head" ), 4 );
		ASSERT_TRUE( sha1.HashFile( dir.Path( "data" ).c_str() ) );
		EXPECT_EQ( FinalHex( sha1 ), DigestFromTool( "sha1sum", "head" + strData ) ) << cub;
	}
}

TEST( SHA1, HashesAFileBeyondTwoGigabytes )
{
	CTempDir dir;
	WriteWholeFile( dir.Path( "sparse" ), "start" );
	// Growing the file leaves a hole that reads as zeros and takes hardly any disk space. The size
	// is beyond what a signed 32-bit integer holds.
	std::filesystem::resize_file( dir.Path( "sparse" ), ( 1ull << 31 ) + 12345 );

	CSHA1 sha1;
	ASSERT_TRUE( sha1.HashFile( dir.Path( "sparse" ).c_str() ) );
	EXPECT_EQ( FinalHex( sha1 ), DigestFromTool( "openssl sha1 -r " + dir.Path( "sparse" ) ) );
}

TEST( SHA1, FailsForAFileThatCannotBeOpenedOrRead )
{
	CTempDir dir;
	CSHA1 sha1;
	EXPECT_FALSE( sha1.HashFile( NULL ) );
	EXPECT_FALSE( sha1.HashFile( dir.Path( "missing" ).c_str() ) );

	// This one opens, but nothing is mapped where reading starts.
	EXPECT_FALSE( sha1.HashFile( "/proc/self/mem" ) );
}

TEST( SHA1, AppendsItsDigestToAReport )
{
	CSHA1 sha1;
	sha1.Update( Bytes( "abc" ), 3 );
	sha1.Final();
	// The report is appended behind "is ", but an unknown type replaces the text. Decimal takes at
	// most 20 * 3 digits and 19 spaces, so 3 + 79 characters and the terminator fit in 100.
	auto Report = [&]( uint8 eType ) {
		char rgchReport[100] = "is ";
		sha1.ReportHash( rgchReport, eType );
		return std::string( rgchReport );
	};

	EXPECT_EQ( Report( CSHA1::k_EReportHex ), "is A9 99 3E 36 47 06 81 6A BA 3E 25 71 78 50 C2 6C 9C D0 D8 9D" );
	EXPECT_EQ( Report( CSHA1::k_EReportDecimal ), "is 169 153 62 54 71 6 129 106 186 62 37 113 120 80 194 108 156 208 216 157" );
	EXPECT_EQ( Report( 2 ), "Error: Unknown report type!" );
	sha1.ReportHash( NULL );
}

TEST( SHA1, DigestsAreOrderedByUnsignedBytesFromTheFirst )
{
	// low differs from zero in its last byte and high in its first. Signed bytes would put 0x80
	// below 0, and a comparison from the end would put low above high.
	CSHA low, high;
	low.m_rgubDigest[19] = 0xFF;
	high.m_rgubDigest[0] = 0x80;
	EXPECT_TRUE( CSHA() < low && low < high );
	EXPECT_FALSE( high < low || low < low || low == CSHA() );
}

TEST( MurmurHash3, GivesThePublishedValues )
{
	// Lengths 0 to 3 have no whole 4-byte block, 4 is exactly one, and 13 is three blocks with one
	// byte left over.
	EXPECT_EQ( MurmurHash3_32( "", 0, 1 ), 0x514E28B7u );
	EXPECT_EQ( MurmurHash3_32( "\x21", 1, 0 ), 0x72661CF4u );
	EXPECT_EQ( MurmurHash3_32( "\x21\x43", 2, 0 ), 0xA0F7B07Au );
	EXPECT_EQ( MurmurHash3_32( "\x21\x43\x65", 3, 0 ), 0x7E4A8634u );
	EXPECT_EQ( MurmurHash3_32( "\x21\x43\x65\x87", 4, 0 ), 0xF55B516Bu );
	EXPECT_EQ( MurmurHash3_32( "Hello, world!", 13, 0x9747B28C ), 0x24884CBAu );
}

TEST( MurmurHash3, IgnoresCaseInBlocksAndTailWhenAsked )
{
	EXPECT_EQ( MurmurHash3_32( "aBcdEfg", 7, k_nMurmurHashMapSeed, true ), MurmurHash3_32( "ABCDEFG", 7, k_nMurmurHashMapSeed ) );
	EXPECT_NE( MurmurHash3_32( "abc", 3, k_nMurmurHashMapSeed ), MurmurHash3_32( "ABC", 3, k_nMurmurHashMapSeed ) );
}

TEST( PearsonHash, RunsTwoChainsThroughAPermutation )
{
	std::set< uint32 > setHashes;
	// One-byte inputs can give 256 different results only if no two bytes share a table entry.
	for ( int n = 0; n < 256; n++ )
		setHashes.insert( PearsonHashBlock( Bytes( std::string( 1, n ) ), 1 ) );
	EXPECT_EQ( setHashes.size(), 256u );

	EXPECT_EQ( PearsonHashString( "" ), 0u );
	EXPECT_EQ( PearsonHashString( "\x01" ), 184u << 8 );
	EXPECT_EQ( PearsonHashString( "\x01\x02\xBB" ), ( 42u << 8 ) | 146 );
	// The opening brace is 0x7B, right behind 'z' at 0x7A. Clearing bit 0x20 in each byte would
	// make it a square bracket and change the hash.
	EXPECT_EQ( PearsonHashStringCaseless( "Mixed{case}" ), PearsonHashString( "MIXED{CASE}" ) );
}

TEST( PearsonHash, EveryWordOfAKeyCounts )
{
	const uint32 rgunKey[4] = { 1, 2, 3, 4 };
	for ( int iWord = 0; iWord < 4; iWord++ )
	{
		uint32 rgunOther[4] = { 1, 2, 3, 4 };
		// Flips one bit in the top byte of a word. The 4-byte hash may notice this in word 0
		// alone, the 8-byte one in words 0 and 1, the 16-byte one in all four.
		rgunOther[iWord] ^= 0x01000000;
		EXPECT_EQ( PearsonHashWord( rgunOther ) != PearsonHashWord( rgunKey ), iWord < 1 );
		EXPECT_EQ( PearsonHash8Bytes( rgunOther ) != PearsonHash8Bytes( rgunKey ), iWord < 2 );
		EXPECT_NE( PearsonHash16Bytes( rgunOther ), PearsonHash16Bytes( rgunKey ) );
	}
}

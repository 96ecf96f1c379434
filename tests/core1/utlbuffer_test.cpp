/*
 * Covers the binary mode of CUtlBuffer and its handling of memory: byte layout, growth, seeks,
 * terminated strings and the transfer of blocks. The buffer has separate read and write positions
 * and a high-water mark, TellMaxPut(), that bounds the readable data. A failed read or write flags
 * an error that blocks further calls of its kind, and the tests check that data and positions
 * survive it. Much of the file therefore provokes a failure, looks at what is left and then clears
 * the error by a seek or by Clear().
 */
#include "core1/utlbuffer.h"

#include "core0/memalloc.h"
#include "core0/validator.h"
#include "tests/support/machine.h"
#include "tests/support/matchers.h"
#include "tests/support/spewcapture.h"

#include <sys/resource.h>

using namespace std::literals;
using testing::HasSubstr;

namespace
{

std::string_view DataOf( const CUtlBuffer &buf )
{
	// Views the block in place, so the result holds only until the buffer moves or frees its
	// block.
	return { static_cast< const char * >( buf.Base() ), size_t( buf.TellMaxPut() ) };
}

CUtlBuffer ReaderOf( std::string_view data )
{
	return CUtlBuffer( data.data(), int( data.size() ), CUtlBuffer::READ_ONLY );
}

}  // namespace

TEST( Buffer, StoresValuesAsLittleEndianBytes )
{
	// The bytes must be the same with and without VALUE_CONVERSION.
	for ( int nFlags : { 0, int( CUtlBuffer::VALUE_CONVERSION ) } )
	{
		CUtlBuffer buf( 0, 0, nFlags );
		buf.PutChar( 'a' );
		buf.PutUnsignedChar( 0xFE );
		buf.PutShort( -2 );
		buf.PutUnsignedShort( 0x0102 );
		buf.PutInt( -3 );
		buf.PutUnsignedInt( 0x01020304 );
		buf.PutUint64( 0x0102030405060708 );
		buf.PutFloat( 1.5f );
		buf.PutDouble( -2.5 );
		// The sv suffix keeps the zero bytes, which would end an ordinary C string. As an example,
		// -2 is 0xFFFE and lies in memory as FE FF.
		EXPECT_EQ( DataOf( buf ), "a\xFE\xFE\xFF\2\1\xFD\xFF\xFF\xFF\4\3\2\1\x08\7\6\5\4\3\2\1\0\0\xC0\x3F\0\0\0\0\0\0\4\xC0"sv );

		EXPECT_EQ( buf.GetChar(), 'a' );
		EXPECT_EQ( buf.GetUnsignedChar(), 0xFE );
		EXPECT_EQ( buf.GetShort(), -2 );
		EXPECT_EQ( buf.GetUnsignedShort(), 0x0102 );
		EXPECT_EQ( buf.GetInt(), -3 );
		EXPECT_EQ( buf.GetUnsignedInt(), 0x01020304u );
		EXPECT_EQ( buf.GetUint64(), 0x0102030405060708u );
		EXPECT_EQ( buf.GetFloat(), 1.5f );
		EXPECT_EQ( buf.GetDouble(), -2.5 );
		EXPECT_TRUE( buf.IsValid() );
		EXPECT_EQ( buf.GetBytesRemaining(), 0 );
	}
}

TEST( Buffer, GrowsByDoublingOrInSteps )
{
	// With a grow size of 0 the block starts at 32 bytes and doubles, so 33 bytes need 64.
	// Otherwise it grows to multiples of the grow size, not counted from the initial size: 129
	// bytes in steps of 64 need 192.
	struct
	{
		int m_nGrowSize, m_nInitSize, m_cubWritten, m_cubAllocated;
	} const rgCases[] = { { 0, 0, 0, 0 }, { 0, 0, 4, 32 }, { 0, 0, 32, 32 }, { 0, 0, 33, 64 }, { 64, 32, 0, 32 },
		{ 64, 32, 40, 64 }, { 64, 32, 100, 128 }, { 64, 32, 129, 192 } };
	for ( const auto &test : rgCases )
	{
		CUtlBuffer buf( test.m_nGrowSize, test.m_nInitSize );
		for ( int i = 0; i < test.m_cubWritten; ++i )
			buf.PutChar( 'x' );
		EXPECT_EQ( buf.NumAllocated(), test.m_cubAllocated ) << test.m_nGrowSize << " " << test.m_cubWritten;
	}

	CUtlBuffer buf;
	EXPECT_TRUE( buf.EnsureCapacity( 100 ) );
	// One byte more is allocated than was asked for.
	EXPECT_EQ( buf.NumAllocated(), 101 );
}

TEST( Buffer, ReadErrorSticksUntilASeek )
{
	CUtlBuffer buf = ReaderOf( "abc" );
	EXPECT_EQ( buf.TellPut(), 0 );
	EXPECT_EQ( buf.GetChar(), 'a' );

	char rgch[4] = "xyz";
	// Two bytes are left, so a read of three copies nothing and flags the error. The smaller reads
	// below would fit, but fail until the error is cleared.
	EXPECT_FALSE( buf.Get( rgch, 3 ) );
	EXPECT_STREQ( rgch, "xyz" );
	EXPECT_EQ( buf.GetChar(), 0 );
	EXPECT_EQ( buf.PeekGet( 1, 0 ), nullptr );
	EXPECT_EQ( buf.GetUpTo( rgch, 1 ), 0 );
	EXPECT_EQ( buf.TellGet(), 1 );
	EXPECT_FALSE( buf.IsValid() );

	// Even a seek that moves nowhere clears the error.
	EXPECT_TRUE( buf.SeekGet( CUtlBuffer::SEEK_CURRENT, 0 ) );
	EXPECT_EQ( buf.GetUpTo( rgch, 3 ), 2 );
	EXPECT_STREQ( rgch, "bcz" );
	EXPECT_TRUE( buf.Get( NULL, 0 ) );

	// A write to a read-only buffer is dropped without flagging an error.
	buf.PutInt( 1 );
	EXPECT_EQ( DataOf( buf ), "abc" );
	EXPECT_TRUE( buf.IsValid() );
}

TEST( Buffer, CallersBlockTakesWholeWritesOnly )
{
	char rgch[9] = "........";
	CUtlBuffer buf( rgch, 7 );
	buf.Put( "abcd", 4 );
	// Four bytes do not fit into the remaining three, so none is written. The single character
	// would fit, but the error already blocks it. Reading goes on unhindered.
	buf.PutInt( 0 );
	buf.PutChar( 'e' );
	EXPECT_FALSE( buf.IsValid() );
	EXPECT_EQ( buf.TellPut(), 4 );
	EXPECT_STREQ( rgch, "abcd...." );
	EXPECT_EQ( buf.GetChar(), 'a' );

	CSpewCapture spew;
	buf.Clear();
	EXPECT_TRUE( buf.EnsureCapacity( 7 ) );
	// Refusing to grow a caller's block raises an assertion but leaves the buffer valid.
	EXPECT_FALSE( buf.EnsureCapacity( 8 ) );
	EXPECT_THAT( spew.Take(), HasSubstr( "Assertion Failed: 0" ) );
	EXPECT_TRUE( buf.IsValid() );

	// The first four bytes are still "abcd", since Clear() did not wipe them. "12" fills the six
	// bytes in place; "34" forces a move to a block of the buffer's own, and the caller's array
	// keeps its last state.
	buf.SetExternalBuffer( rgch, 6, 4, CUtlBuffer::EXTERNAL_GROWABLE );
	buf.Put( "12", 2 );
	EXPECT_EQ( buf.Base(), rgch );
	buf.Put( "34", 2 );
	EXPECT_EQ( DataOf( buf ), "abcd1234" );
	EXPECT_STREQ( rgch, "abcd12.." );
}

TEST( Buffer, SeeksKeepOrRaiseTheEndOfTheData )
{
	CUtlBuffer buf;
	buf.Put( "0123456789", 10 );
	buf.SeekPut( CUtlBuffer::SEEK_HEAD, 0 );
	buf.Put( "ab", 2 );
	// Positions from the tail count backwards: 10 - 1 is 9, so 'y' replaces the '9' and 'z'
	// extends the data to 11 bytes. The earlier write at the head did not shorten it.
	buf.SeekPut( CUtlBuffer::SEEK_TAIL, 1 );
	buf.Put( "yz", 2 );
	EXPECT_EQ( DataOf( buf ), "ab2345678yz" );
	EXPECT_TRUE( buf.SeekGet( CUtlBuffer::SEEK_TAIL, 0 ) );
	EXPECT_FALSE( buf.SeekGet( CUtlBuffer::SEEK_CURRENT, 1 ) );
	EXPECT_FALSE( buf.IsValid() );

	// Data that the block does not hold cannot be read.
	CUtlBuffer bufHollow;
	bufHollow.SeekPut( CUtlBuffer::SEEK_HEAD, 20 );
	EXPECT_EQ( bufHollow.TellMaxPut(), 20 );
	EXPECT_EQ( bufHollow.PeekStringLength(), 0 );
	EXPECT_EQ( bufHollow.GetChar(), 0 );
	EXPECT_FALSE( bufHollow.IsValid() );
}

TEST( Buffer, HostileSizesAndPositionsFail )
{
	char rgch[8] = {};
	for ( int n : { -1, -4, INT32_MIN, INT32_MAX, INT32_MAX - 3 } )
	{
		SCOPED_TRACE( n );
		CUtlBuffer buf;
		buf.PutUint64( ~0ull );
		// Moves the read position to 4, where a careless sum goes wrong: 4 + -4 looks like a valid
		// 0, and 4 + (INT32_MAX - 3) is one more than an int can hold.
		buf.GetInt();
		EXPECT_EQ( buf.PeekGet( n, 0 ), nullptr );
		EXPECT_EQ( buf.PeekGet( n, n ), nullptr );
		// Peeking out of range returns null but flags nothing, whereas Get does.
		EXPECT_TRUE( buf.IsValid() );
		EXPECT_FALSE( buf.Get( rgch, n ) );
		EXPECT_FALSE( buf.IsValid() );

		buf.SeekGet( CUtlBuffer::SEEK_HEAD, n );
		EXPECT_EQ( buf.GetInt(), 0 );
		EXPECT_FALSE( buf.IsValid() );

		// A valid seek clears the error, so that the next check sees the failure of CheckPut
		// itself.
		buf.SeekGet( CUtlBuffer::SEEK_HEAD, 4 );
		EXPECT_FALSE( buf.CheckPut( n ) );
		EXPECT_FALSE( buf.IsValid() );

		buf.Clear();
		buf.SeekPut( CUtlBuffer::SEEK_HEAD, n );
		buf.PutInt( 1 );
		EXPECT_FALSE( buf.IsValid() );
		// The block is still the first one of 32 bytes: a wild position must not lead to an
		// allocation.
		EXPECT_EQ( buf.NumAllocated(), 32 );
	}

	CUtlBuffer buf = ReaderOf( "abcdefgh" );
	buf.GetInt();
	// The read position is 4, so an offset of -5 would reach one byte before the block.
	EXPECT_EQ( buf.PeekGet( 1, -5 ), nullptr );
	EXPECT_EQ( buf.PeekGet( 1, INT32_MAX ), nullptr );
	EXPECT_FALSE( buf.SeekGet( CUtlBuffer::SEEK_CURRENT, INT32_MAX ) );
	EXPECT_FALSE( buf.SeekGet( CUtlBuffer::SEEK_TAIL, INT32_MIN ) );
}

TEST( Buffer, KeepsItsDataWhenItCannotGrow )
{
	CUtlBuffer buf;
	buf.Put( "kept", 4 );
	EXPECT_FALSE( buf.EnsureCapacity( INT32_MAX ) );
	EXPECT_FALSE( buf.IsValid() );
	EXPECT_EQ( DataOf( buf ), "kept" );

#ifndef SANITIZED_BUILD
	SKIP_IF_EMULATED( "qemu ignores a limit on the address space" );
	rlimit limitBefore;
	ASSERT_EQ( getrlimit( RLIMIT_AS, &limitBefore ), 0 );
	// The address space is limited to 512 MiB, so that the requests for 600 MiB below fail while
	// the sizes themselves are still valid for an int.
	rlimit limit = { 512 << 20, limitBefore.rlim_max };
	ASSERT_EQ( setrlimit( RLIMIT_AS, &limit ), 0 );
	buf.CopyBuffer( "kept", 4 );
	EXPECT_FALSE( buf.CheckPut( 600 << 20 ) );
	EXPECT_FALSE( buf.IsValid() );
	EXPECT_EQ( DataOf( buf ), "kept" );
	EXPECT_FALSE( CUtlBuffer( 0, 600 << 20 ).IsValid() );
	// The limit holds for the whole process and would otherwise starve later tests.
	setrlimit( RLIMIT_AS, &limitBefore );
#endif
}

TEST( Buffer, TakesItsOwnBytesAsSource )
{
	CUtlBuffer buf( 0, 0, CUtlBuffer::TEXT_BUFFER );
	std::string sExpected = "abc";
	buf.PutString( "abc" );
	for ( int i = 0; i < 16; ++i )
	{
		// The source lies in the very block that may have to move to make room, so the bytes must
		// outlast the growth. Sixteen doublings of three bytes give 196608.
		buf.Put( buf.Base(), buf.TellPut() );
		sExpected += sExpected;
	}
	EXPECT_EQ( DataOf( buf ), sExpected );

	buf.CopyBuffer( buf.Base(), 5 );
	EXPECT_STREQ( static_cast< const char * >( buf.Base() ), "abcab" );
}

TEST( Buffer, ReadsTerminatedStrings )
{
	CUtlBuffer buf;
	buf.PutString( "abcdef" );
	buf.PutString( "xyz" );
	// A null string is stored as an empty one, that is, as a lone terminator.
	buf.PutString( NULL );
	buf.PutString( "fast" );
	buf.Put( "cut", 3 );

	char rgch[4];
	EXPECT_EQ( buf.PeekStringLength(), 7 );
	// The string is cut to fit but consumed whole, so the next read starts at "xyz".
	EXPECT_FALSE( buf.GetString( rgch, sizeof( rgch ) ) );
	EXPECT_STREQ( rgch, "abc" );
	EXPECT_TRUE( buf.GetString( rgch, sizeof( rgch ) ) );
	EXPECT_STREQ( rgch, "xyz" );
	EXPECT_TRUE( buf.GetString( rgch, sizeof( rgch ) ) );
	EXPECT_STREQ( rgch, "" );
	EXPECT_STREQ( buf.GetStringFast(), "fast" );
	EXPECT_TRUE( buf.IsValid() );

	EXPECT_EQ( buf.PeekStringLength(), 4 );
	// The length counts a terminator although the data has none. GetStringFast refuses such a
	// string, while GetString copies what is there and flags the error.
	EXPECT_EQ( buf.GetStringFast(), nullptr );
	EXPECT_FALSE( buf.IsValid() );
	buf.SeekGet( CUtlBuffer::SEEK_TAIL, 3 );
	buf.GetString( rgch, sizeof( rgch ) );
	EXPECT_STREQ( rgch, "cut" );
	EXPECT_FALSE( buf.IsValid() );

	CSpewCapture spew;
	buf.SeekGet( CUtlBuffer::SEEK_HEAD, 0 );
	buf.SetBufferType( true, false );
	EXPECT_EQ( buf.GetStringFast(), nullptr );
	EXPECT_THAT( spew.Take(), HasSubstr( "binary buffers only" ) );
}

TEST( Buffer, HandsItsBlockOver )
{
	CUtlBuffer bufText( 0, 0, CUtlBuffer::TEXT_BUFFER ), bufBinary;
	bufBinary.Put( "data", 4 );
	bufBinary.GetChar();
	// Data and positions change places, but each buffer keeps its own type. One byte had been
	// read, so "ata" remains.
	bufText.Swap( bufBinary );
	EXPECT_TRUE( bufText.IsText() );
	EXPECT_EQ( bufText.PeekRemaining(), "ata" );
	EXPECT_EQ( bufBinary.TellMaxPut(), 0 );

	CValidator validator;
	bufText.Validate( validator, "bufText" );
	// The block now belongs to the caller, who has to free it. The text buffer is left with an
	// empty string as its base, whereas a purged binary buffer has a null one.
	void *pvBlock = bufText.DetachMemory();
	EXPECT_TRUE( validator.IsClaimed( pvBlock ) );
	EXPECT_EQ( memcmp( pvBlock, "data", 4 ), 0 );
	EXPECT_STREQ( static_cast< const char * >( bufText.Base() ), "" );
	g_pMemAllocTavok->Free( pvBlock );

	CUtlMemory< uint8 > mem( 0, 100 );
	// Reading from the empty buffer flags an error on purpose, to show that Swap clears it. The
	// 100 bytes taken over then count as data, with the write position at their end.
	bufBinary.GetInt();
	bufBinary.Swap( mem );
	EXPECT_TRUE( bufBinary.IsValid() );
	EXPECT_EQ( bufBinary.TellPut(), 100 );
	EXPECT_EQ( bufBinary.GetBytesRemaining(), 100 );
	bufBinary.Purge();
	EXPECT_EQ( bufBinary.Base(), nullptr );
	EXPECT_EQ( bufBinary.TellMaxPut(), 0 );
}

/*
 * Copies the input into a CMsgBuffer and reads it field by field until the data ends or a read
 * goes bad. Afterwards the read position must lie within the current size, and that size within
 * k_cubMaxSize.
 */
#include "common/messages/msgbuffer.h"
#include "tests/fuzz/fuzz.h"
#include "tests/support/packets.h"

// Each field behind a byte that says how to read it.
static std::vector< std::string > Samples()
{
	return PacketsFromPython( R"([
		b'\0\1\1ab\2abcd\3abcdefgh\4abcd\5text\0\5ended\xff\6' + u32( 3 ) + b'abc\7\0\0',
		b'\5' + b'a' * 8000 + b'\0\6' + u32( 100 ) + bytes( 100 ) ])" );
}

static void ReadField( CMsgBuffer &buf )
{
	static uint8 s_rgubOut[CMsgBuffer::k_cubMaxSize];
	switch ( buf.ReadByte() % 8 )
	{
	case 0:
		buf.ReadByte();
		break;
	case 1:
		buf.ReadShort();
		break;
	case 2:
		buf.ReadLong();
		break;
	case 3:
		buf.ReadInt64();
		break;
	case 4:
		buf.ReadFloat();
		break;
	case 5:
		if ( strlen( buf.ReadString() ) > uint32( buf.GetReadCount() ) )
			Error( "A text is longer than what was read\n" );
		break;
	case 6:
		// The length comes straight from the input, negative or huge values included, so ReadBuf
		// has to cope with it.
		buf.ReadBuf( buf.ReadLong(), s_rgubOut );
		break;
	default:
		// After the pop the same bytes are read again as fields. In the sample's '\7\0\0' the two
		// zeros then become a case 0 field.
		buf.PushReadPosition();
		buf.ReadString();
		buf.PopReadPosition();
	}
}

static bool BReadDatagram( const uint8 *pubData, uint32 cubData )
{
	CMsgBuffer buf;
	buf.WriteBuf( cubData, pubData );
	while ( !buf.BIsBadRead() && buf.GetReadCount() < buf.GetCurSize() )
		ReadField( buf );

	if ( buf.GetReadCount() < 0 || buf.GetReadCount() > buf.GetCurSize() || buf.GetCurSize() > CMsgBuffer::k_cubMaxSize )
		Error( "A position lies outside the datagram\n" );
	return buf.GetCurSize() > 0 && !buf.BIsBadRead();
}

static CFuzzEntry s_entry( "msgbuffer", Samples, BReadDatagram );

/*
 * Reads the input as a request made of consecutive arguments, letting a leading byte pick the IPC
 * function for each, until the buffer is used up or turns invalid. It stops with an error if a
 * string reaches beyond what was read or the position leaves the request.
 */
#include "common/ipc/interfacemap.h"
#include "core0/dbg.h"
#include "tests/fuzz/fuzz.h"
#include "tests/support/hexbytes.h"

// Each argument behind a byte that says how to read it.
static std::vector< std::string > Samples()
{
	return { HexBytes( "00 03616200 00 00 01 03000000 00 0100 FF616200 02 02000000 010203040506 03 0102030405060708" ) };
}

static void CheckString( const char *pchString, const CUtlBuffer &buf )
{
	// The terminator itself must lie before the read position, hence >= and not >. A null string
	// passes.
	if ( pchString && pchString + strlen( pchString ) >= static_cast< const char * >( buf.Base() ) + buf.TellGet() )
		Error( "A string is longer than what was read\n" );
}

static void ReadArgument( CUtlBuffer &buf )
{
	const char *pchString;
	IPCStringList_t list;
	CUtlMemory< const char * > storage;
	switch ( buf.GetUnsignedChar() % 4 )
	{
	case 0:
		IPCReadString( buf, &pchString );
		return CheckString( pchString, buf );
	case 1:
		IPCReadStringArray( buf, &list, storage );
		for ( int i = 0; i < list.m_cStrings; i++ )
			CheckString( list.m_ppchStrings[i], buf );
		return;
	case 2:
		// The sample's count of 2 asks for 6 bytes. Widening first keeps 3 * 0xFFFFFFFF at
		// 12884901885 instead of wrapping at 32 bits.
		IPCReadInPlace( buf, 3 * int64( buf.GetUnsignedInt() ) );
		return;
	default:
		IPCReadUint64( buf, NULL );
	}
}

static bool BReadRequest( const uint8 *pubData, uint32 cubData )
{
	CUtlBuffer buf( pubData, cubData, CUtlBuffer::READ_ONLY );
	while ( buf.IsValid() && buf.GetBytesRemaining() > 0 )
		ReadArgument( buf );
	if ( buf.GetBytesRemaining() < 0 )
		Error( "The position lies outside the request\n" );
	return buf.IsValid();
}

static CFuzzEntry s_entry( "marshalling", Samples, BReadRequest );

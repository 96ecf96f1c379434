/*
 * Reads a binary KeyValues tree from the input, then merges it into an empty tree, computes a
 * checksum and takes the difference of the two. The one sample is a tree written by WriteAsBinary
 * with values of many types.
 */
#include "core1/KeyValues.h"
#include "core1/utlbuffer.h"
#include "tests/fuzz/fuzz.h"

static std::vector< std::string > Samples()
{
	KeyValues tree( "root", "short", "x", "section/long", "a text on the heap" );
	tree.SetInt( "section/int", 5 );
	tree.SetFloat( "float", 1.5f );
	tree.SetPtr( "pointer", NULL );
	tree.SetWString( "section/deeper/wide", L"wide 😀" );
	tree.SetColor( "colour", { 1, 2, 3, 4 } );
	tree.SetUint64( "uint64", UINT64_MAX );
	tree.SetBinary( "bytes", "a\0b", 3 );
	tree.CreatePeerKey( "peer" );

	CUtlBuffer buf;
	tree.WriteAsBinary( buf, true );
	return { std::string( static_cast< const char * >( buf.Base() ), buf.TellPut() ) };
}

// What was read is also copied and converted, as its users do.
static bool BRead( const uint8 *pubData, uint32 cubData )
{
	if ( cubData == 0 )
		return false;
	CUtlBuffer buf( pubData, cubData, CUtlBuffer::READ_ONLY );
	KeyValues tree( "" ), merged( "" );
	bool bRead = tree.ReadAsBinary( buf );
	// The steps from here on run even if the read failed, so a tree left half filled must stand
	// them too.
	merged.MergeFrom( &tree );
	merged.ComputeCRC32();
	CKeyValuesAutoDelete pDiff( merged.MakeDiff( &tree ) );
	return bRead;
}

static CFuzzEntry s_entry( "keyvalues_binary", Samples, BRead );

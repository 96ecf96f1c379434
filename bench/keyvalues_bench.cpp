// Loading a tree like that of the app information, 10 MB as text. Only the loading is timed.

#include "bench/compare.h"
#include "core1/KeyValues.h"
#include "core1/utlbuffer.h"
#include "public/core1/utlstring.h"

#include <expat.h>
#include <malloc.h>
#include <random>
#include <string>
#include <vector>

namespace
{

constexpr size_t k_cubText = 10'000'000;

void FillApp( KeyValues &app, int nAppID, std::mt19937 &random )
{
	app.SetInt( "appid", nAppID );
	app.SetString( "common/name", CFormatBuffer< 64 >( "The game with the number %d", nAppID ) );
	app.SetString( "common/type", "game" );
	app.SetString( "common/oslist", "windows,macos,linux" );
	// Both numbers are padded with zeros to a fixed width, so an icon has 32 + 8 = 40 hexadecimal
	// digits.
	app.SetString( "common/icon", CFormatBuffer< 64 >( "%032x%08x", uint32( random() ), uint32( random() ) ) );
	app.SetString( "config/installdir", CFormatBuffer< 64 >( "Game %d", nAppID ) );
	app.SetString( "config/launch/0/executable", "bin/game.sh" );
	// One to six depots, numbered downwards: app 20 with three depots gets 23, 22 and 21. As the
	// apps are ten apart, no depot shares a number with another app.
	for ( int iDepot = 1 + random() % 6; iDepot > 0; iDepot-- )
	{
		KeyValues *pDepot = app.FindKey( CFormatBuffer< 64 >( "depots/%d", nAppID + iDepot ), true );
		pDepot->SetString( "name", "Content of the game" );
		pDepot->SetInt( "maxsize", random() % 1'000'000'000 );
		pDepot->SetString( "config/language", "english" );
		pDepot->SetString( "manifests/public", CFormatBuffer< 64 >( "%u%010u", uint32( random() ), uint32( random() ) ) );
	}
}

// The same tree in each form.
struct Forms_t
{
	Forms_t();
	void Describe( KeyValues &node );

	CUtlBuffer m_bufText{ 0, 0, CUtlBuffer::TEXT_BUFFER };
	CUtlBuffer m_bufBinary;
	std::string m_strXML;
	std::vector< int > m_vecRecordSizes;  // of the binary form, without a section's children
};

Forms_t::Forms_t()
{
	// The seed is fixed, so every run of the same build loads the same tree.
	std::mt19937 random( 1 );
	KeyValues root( "apps" );
	KeyValues *pApp = NULL;
	CUtlBuffer bufMeasure( 0, 0, CUtlBuffer::TEXT_BUFFER );
	// Each app is written to bufMeasure as soon as it is filled, which tells the size so far
	// without writing the whole tree again. The loop ends after the app that reaches the limit, so
	// the text is slightly longer than that.
	for ( int nAppID = 10; size_t( bufMeasure.TellPut() ) < k_cubText; nAppID += 10 )
	{
		CFormatBuffer< 16 > name( "%d", nAppID );
		pApp = pApp ? pApp->CreatePeerKey( name ) : root.CreateKey( name );
		FillApp( *pApp, nAppID, random );
		pApp->RecursiveSaveToFile( bufMeasure, 1 );
	}
	root.WriteAsText( m_bufText );
	root.WriteAsBinary( m_bufBinary );
	Describe( root );
}

// <s n="section"><v n="key" v="value"/></s>
void Forms_t::Describe( KeyValues &node )
{
	// A type byte, the name and its terminating zero. The key "appid" with its number thus takes 1
	// + 5 + 1 + 4 = 11 bytes, and "type" with "game" takes 1 + 4 + 1 + 5 = 11.
	int cubHead = 1 + Q_strlen( node.GetName() ) + 1;
	if ( !node.BIsSection() )
	{
		m_vecRecordSizes.push_back(
			cubHead + ( node.GetDataType() == KeyValues::TYPE_INT ? 4 : Q_strlen( node.GetString() ) + 1 ) );
		// Nothing is escaped, so the strings in FillApp must stay free of quotes, ampersands and
		// angle brackets.
		m_strXML += CFormatBuffer< 256 >( "<v n=\"%s\" v=\"%s\"/>\n", node.GetName(), node.GetString() );
		return;
	}
	// The added byte is the mark that ends a section. In the buffer it follows the children, so
	// the pieces that AllocateAndCopy cuts have the sizes of the records, but not quite their
	// borders.
	m_vecRecordSizes.push_back( cubHead + 1 );
	m_strXML += CFormatBuffer< 256 >( "<s n=\"%s\">\n", node.GetName() );
	for ( KeyValues *pChild = node.GetFirstSubKey(); pChild; pChild = pChild->GetNextKey() )
		Describe( *pChild );
	m_strXML += "</s>\n";
}

// Built at the first call and shared. The benchmarks call it ahead of their loops, so the building
// is not timed.
Forms_t &Forms()
{
	static Forms_t s_forms;
	return s_forms;
}

// Frees off the clock and tidies the heap, so that no load pays for the holes that the one before has left.
template < typename Func >
void Discard( benchmark::State &state, Func Free )
{
	state.PauseTiming();
	Free();
	malloc_trim( 0 );
	state.ResumeTiming();
}

void LoadText( benchmark::State &state )
{
	CUtlBuffer &buf = Forms().m_bufText;
	for ( auto _ : state )
	{
		// Loading moves the read position on; without this, the second iteration would start where
		// the first one stopped.
		buf.SeekGet( CUtlBuffer::SEEK_HEAD, 0 );
		KeyValues tree( "" );
		if ( !tree.LoadFromBuffer( "bench", buf ) )
			state.SkipWithError( "the text was refused" );
		// The destructor runs on the clock at the end of the iteration, so the nodes have to be
		// gone by then.
		Discard( state, [&] { tree.Clear(); } );
	}
}

// For each open element the node, and its last child.
using OpenNodes_t = std::vector< std::pair< KeyValues *, KeyValues * > >;

void OnElementStart( void *pvOpen, const char *pchTag, const char **ppchAttributes )
{
	OpenNodes_t &open = *static_cast< OpenNodes_t * >( pvOpen );
	auto &[pParent, pLast] = open.back();
	// The attributes come as name, value, name, value, so 1 is the key and 3 the value. pLast must
	// be set before emplace_back, which may move the vector's elements and leave both references
	// dangling.
	KeyValues *pNode = pLast = pLast ? pLast->CreatePeerKey( ppchAttributes[1] ) : pParent->CreateKey( ppchAttributes[1] );
	open.emplace_back( pNode, nullptr );
	if ( *pchTag == 's' )
		return;

	const char *pchValue = ppchAttributes[3];
	// Up to nine digits fit an int. A maxsize stays below 1,000,000,000 and becomes a number
	// again, while a manifest has at least eleven digits and stays a string.
	if ( strlen( pchValue ) < 10 && !pchValue[strspn( pchValue, "0123456789" )] )
		pNode->SetInt( Q_atoi( pchValue ) );
	else
		pNode->SetString( pchValue );
}

void OnElementEnd( void *pvOpen, const char * )
{
	static_cast< OpenNodes_t * >( pvOpen )->pop_back();
}

void LoadXML( benchmark::State &state )
{
	const std::string &strXML = Forms().m_strXML;
	for ( auto _ : state )
	{
		KeyValues document( "" );
		OpenNodes_t open = { { &document, nullptr } };
		XML_Parser parser = XML_ParserCreate( NULL );
		XML_SetUserData( parser, &open );
		XML_SetElementHandler( parser, OnElementStart, OnElementEnd );
		if ( XML_Parse( parser, strXML.data(), strXML.size(), true ) != XML_STATUS_OK )
			state.SkipWithError( "the XML was refused" );
		XML_ParserFree( parser );
		Discard( state, [&] { document.Clear(); } );
	}
}

void LoadBinary( benchmark::State &state )
{
	CUtlBuffer &buf = Forms().m_bufBinary;
	for ( auto _ : state )
	{
		buf.SeekGet( CUtlBuffer::SEEK_HEAD, 0 );
		KeyValues tree( "" );
		if ( !tree.ReadAsBinary( buf ) )
			state.SkipWithError( "the data was refused" );
		Discard( state, [&] { tree.Clear(); } );
	}
}

void FreeChain( void *pvBlock )
{
	while ( pvBlock )
	{
		void *pvNext = *static_cast< void ** >( pvBlock );
		free( pvBlock );
		pvBlock = pvNext;
	}
}

// Knows each record's size beforehand, and chains the blocks so that it can free them.
void AllocateAndCopy( benchmark::State &state )
{
	const Forms_t &forms = Forms();
	for ( auto _ : state )
	{
		const char *pchRecord = static_cast< const char * >( forms.m_bufBinary.Base() );
		void *pvFirst = NULL;
		// Points to where the next block's address belongs: at first pvFirst, afterwards the first
		// word of the block before. The record goes right behind that word.
		void **ppvLink = &pvFirst;
		for ( int cubRecord : forms.m_vecRecordSizes )
		{
			*ppvLink = malloc( sizeof( void * ) + cubRecord );
			ppvLink = static_cast< void ** >( *ppvLink );
			memcpy( ppvLink + 1, pchRecord, cubRecord );
			pchRecord += cubRecord;
		}
		*ppvLink = NULL;
		benchmark::DoNotOptimize( pvFirst );
		Discard( state, [&] { FreeChain( pvFirst ); } );
	}
}

}  // namespace

BENCH_AGAINST( "KeyValues text, load 10 MB", LoadText, "expat, same tree", LoadXML, 1.0 );
BENCH_AGAINST( "KeyValues binary, load", LoadBinary, "allocation and copy a node", AllocateAndCopy, 2.0 );

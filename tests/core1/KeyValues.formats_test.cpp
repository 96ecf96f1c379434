/*
 * Takes KeyValues trees through their text, binary and JSON forms. Trees are compared by the short
 * notation of Show, where sections have braces, strings have quotes, ints are bare and other kinds
 * show a type number. Tables cover the grammar and damaged input, and random trees from fixed
 * seeds must survive writing and reading unchanged. Small helpers wrap loading and writing, and
 * CInput supplies the bytes. Key names live in a table that outlasts the trees, so the tests that
 * fill it run in their own process.
 */
#include "core0/system.h"
#include "core1/KeyValues.parser.h"
#include "corestd/keyvaluessystem.h"
#include "tests/core1/keyvalues_trees.h"
#include "tests/support/commalocale.h"
#include "tests/support/matchers.h"
#include "tests/support/ownprocess.h"
#include "tests/support/spewcapture.h"

#include <random>

using namespace std::literals;
using testing::HasSubstr;
using testing::Not;

namespace
{

// The bytes in a block of exactly their size, so that the sanitizers see a read beyond them.
class CInput : public CUtlBuffer
{
public:
	// The base class is built before m_vecData, so the buffer can be attached only here, in the
	// body. It points into the vector, which has to stay as it is while the buffer is in use.
	explicit CInput( std::string_view data, int nFlags = 0 ) : m_vecData( data.begin(), data.end() )
	{
		SetExternalBuffer( m_vecData.data(), data.size(), data.size(), READ_ONLY | nFlags );
	}

private:
	std::vector< char > m_vecData;
};

// The text has no terminator, so the reader must go by the buffer's size. Without a parser of the
// caller's, errors go to the spew, under the name "test.vdf".
bool BLoadText( KeyValues &tree, std::string_view text, CKeyValuesTextParser *pParser = NULL )
{
	CInput input( text, CUtlBuffer::TEXT_BUFFER );
	return tree.LoadFromBuffer( "test.vdf", input, pParser );
}

bool BLoadBinary( KeyValues &tree, std::string_view data, bool bSymbols = false )
{
	CInput input( data );
	return tree.ReadAsBinary( input, 0, bSymbols );
}

std::string AsText( const KeyValues &tree, int nFlags = 0 )
{
	CUtlBuffer buf( 0, 0, CUtlBuffer::TEXT_BUFFER );
	EXPECT_TRUE( tree.WriteAsText( buf, true, nFlags ) );
	return BytesOf( buf );
}

std::string AsBinary( const KeyValues &tree, bool bSymbols = false, bool bLowerCase = false )
{
	CUtlBuffer buf;
	EXPECT_TRUE( tree.WriteAsBinary( buf, true, bSymbols, bLowerCase ) );
	return BytesOf( buf );
}

// A length as the binary form stores it, with the lowest byte first on the machines this runs on.
std::string Int32Bytes( int32 n )
{
	return { reinterpret_cast< const char * >( &n ), sizeof( n ) };
}

int CountOf( const std::string &strText, const char *pchPart )
{
	int cFound = 0;
	// Goes on one character after each hit, so overlapping hits count too.
	for ( size_t i = strText.find( pchPart ); i != strText.npos; i = strText.find( pchPart, i + 1 ) )
		cFound++;
	return cFound;
}

// With bAllKinds false only what the text form brings back: sections, strings and ints.
class CRandomTrees
{
public:
	// The kind is drawn below m_cKinds, so 3 limits Fill to its first three cases. The same seed
	// gives the same trees on each run.
	CRandomTrees( unsigned nSeed, bool bAllKinds ) : m_random( nSeed ), m_cKinds( bAllKinds ? 9 : 3 ) {}

	CKeyValuesAutoDelete Make()
	{
		CKeyValuesAutoDelete pTree( new KeyValues( Word().c_str() ) );
		// Words contain quotes and backslashes, which the text form can bring back only as
		// escapes.
		pTree->SetUsesEscapeSequences( true );
		FillSection( *pTree, 0 );
		// Starting at depth 3, the second root gets one level of keys and nothing below them.
		FillSection( *pTree->CreatePeerKey( Word().c_str() ), 3 );
		return pTree;
	}

private:
	std::string Word()
	{
		constexpr std::string_view k_characters = "abAB019 \t\n\"\\/{}=[]$#\xC3\xA4";
		std::string str = "w";
		// Inserts always land before the last character, so the word keeps its final "w". It is
		// therefore never empty and never looks like a number, which would come back from text as
		// an int. The two bytes of "ä" are drawn singly, so invalid UTF-8 occurs as well.
		for ( int i = m_random() % 12; i > 0; i-- )
			str.insert( m_random() % str.size(), 1, k_characters[m_random() % k_characters.size()] );
		return str;
	}

	void FillSection( KeyValues &section, int nDepth )
	{
		// Gives up to six keys, and none from depth 4 on, which ends the recursion between this
		// and Fill.
		for ( int i = nDepth < 4 ? m_random() % 7 : 0; i > 0; i-- )
			Fill( *section.CreateKey( Word().c_str() ), nDepth + 1 );
	}

	void Fill( KeyValues &node, int nDepth )
	{
		uint32 un = m_random();
		switch ( m_random() % m_cKinds )
		{
		case 0:
			return FillSection( node, nDepth );
		case 1:
			return node.SetString( Word().c_str() );
		case 2:
			// The shift spreads the values over small and large numbers of both signs: 0xFFFFFF04
			// is -252, shifted by 4 it gives -16.
			return node.SetInt( int( un ) >> un % 32 );
		case 3:
			return node.SetFloat( un / 7.0f );
		case 4:
			return node.SetPtr( reinterpret_cast< void * >( un ) );
		case 5:
			// The string has eight characters, so index 8 is its terminator and gives an empty
			// value.
			return node.SetWString( &L"wide ä€😀"[un % 9] );
		case 6:
			return node.SetColor( std::bit_cast< Color >( un ) );
		case 7:
			return node.SetUint64( uint64( un ) << 32 | m_random() );
		default:
			// Holds a zero and the byte 8, which ends a section elsewhere; a reader has to go by
			// the stored size.
			return node.SetBinary( "\x08\0bytes\x08", un % 9 );
		}
	}

	std::mt19937 m_random;
	unsigned m_cKinds;
};

}  // namespace

TEST( KeyValuesText, ReadsTheGrammar )
{
	const struct
	{
		// A view, because one text goes on after a zero byte.
		std::string_view m_text;
		const char *m_pchTree;
	} rgCases[] = {
		{ "\xEF\xBB\xBF\"r\"{\"a\" \"1\" \"b\" \"x\"}", "r{a=1 b='x'}" },
		{ "r{a 1 b=x c={d=2}}", "r{a=1 b='x' c{d=2}}" },
		{ "// one\n//two\nr { a /b//c // three\n } // four", "r{a='/b//c'}" },
		{ "r { \"{\" \"}\" \"=\" \"[$OSX]\" a \"\" }", "r{{='}' =='[$OSX]' a=''}" },
		{ "\"\" {} #base {} r { a 1 a 2 }\0ignored"sv, "{} #base{} r{a=1 a=2}" },
		{ "r { a \"c:\\new\" }", "r{a='c:\\new'}" },
		{ "r { a 0 b 00 c +7 d \" 7\" e \"7 \" f 1.5 g 1,000 h -07 i - }",
			"r{a=0 b='00' c=7 d=7 e='7 ' f='1.5' g='1,000' h=-7 i='-'}" },
		{ "r { a 2147483646 b 2147483647 c -2147483648 d 76561197960265728 e \"\t7\" }",
			"r{a=2147483646 b='2147483647' c='-2147483648' d='76561197960265728' e='\t7'}" },
		{ "r { a 1 [$WIN32] b 2 [$linux] c [$OSX] { x 1 } d [!$X360&&$POSIX] 4 e 5 [$UNKNOWN||$0] f 6 [$1] }", "r{b=2 d=4 f=6}" },
		{ "r { a 1 b 2 A 3 [$LINUX] c 4 }", "r{b=2 A=3 c=4}" },
		{ "r { a 1 a = [$LINUX] { x 1 } a = [$OSX] 3 a [$LINUX] 4 }", "r{a{x=1} a=4}" },
		{ "r { a 1 [$WIN32 || $LINUX] x }", "r{a=1 [$WIN32='||' $LINUX]='x'}" },
		{ "r { a {} [$OSX] 1 }", "r{a{} [$OSX]=1}" },
		{ "one {} two [$OSX] { a 1 } three { b 2 } four [$OSX] {}", "one{} three{b=2}" },
		{ "one [$OSX] { a 1 } two { b 2 }", "two{b=2}" },
	};
	// Some results are easy to break. Plain duplicates are both kept, but "A 3 [$LINUX]" replaces
	// the earlier "a". Numbers become ints if nothing follows the digits and they lie strictly
	// between the int32 limits, so 2147483646 is an int and 2147483647 a string. A conditional
	// must be one token: "[$WIN32 || $LINUX]" with blanks falls apart into ordinary keys and
	// values.
	for ( const auto &test : rgCases )
	{
		// The name "old" must be gone after the load, replaced by that of the first section kept.
		KeyValues tree( "old" );
		EXPECT_TRUE( BLoadText( tree, test.m_text ) ) << test.m_text;
		EXPECT_EQ( Show( &tree ), test.m_pchTree );
	}

	// With type 9 $VISTA holds and $WIN7 does not; with type 0 $VISTA no longer holds.
	Test_SetOSType( 9 );
	EXPECT_TRUE( KeyValues::EvaluateConditional( "[$VISTA&&!$WIN7]" ) );
	Test_SetOSType( 0 );
	EXPECT_FALSE( KeyValues::EvaluateConditional( "[$VISTA]" ) );
}

TEST( KeyValuesText, AddsToTheNodeThatReads )
{
	auto pTree = Tree( "a 1" );
	// The load below renames the node and adds to its keys, but puts its own second section in the
	// place of this peer.
	pTree->CreatePeerKey( "replaced" );
	// A null text counts as success and changes nothing, while an empty one is a failure.
	EXPECT_TRUE( pTree->LoadFromBuffer( "test", static_cast< const char * >( NULL ) ) );
	EXPECT_FALSE( pTree->LoadFromBuffer( "test", "" ) );
	EXPECT_TRUE( pTree->LoadFromBuffer( "test", "first { b 2 } second {}" ) );

	CKeyValuesTextParser parser( true );
	CInput body( "c 3", CUtlBuffer::TEXT_BUFFER );
	// Reads the inside of a section without its braces, so the end of the text is no error here.
	pTree->RecursiveLoadFromBuffer( body, parser, true );
	EXPECT_FALSE( parser.BHasErrors() );
	EXPECT_EQ( Show( pTree ), "first{a=1 b=2 c=3} second{}" );
}

TEST( KeyValuesText, ReportsErrorsAndKeepsWhatItRead )
{
	const struct
	{
		const char *m_pchText, *m_pchTree, *m_pchReport;
	} rgCases[] = {
		{ "r { a 1", "r{a=1}", "RecursiveLoadFromBuffer:  got EOF instead of keyname" },
		{ "r { a \"open", "r{a='open'}", "RecursiveLoadFromBuffer:  got EOF instead of keyname" },
		{ "r { s { \"\" b 2 }", "r{s{} b=2}", "RecursiveLoadFromBuffer:  got empty keyname" },
		{ "r { a =", "r{a{}}", "RecursiveLoadFromBuffer:  got NULL key" },
		{ "r { s { a } b 2 }", "r{s{a{}} b=2}", "RecursiveLoadFromBuffer:  got } in key" },
		{ "r { a [$1] [$1]", "r{a{}}", "RecursiveLoadFromBuffer:  got conditional between key and value" },
		{ "r x s {}", "r{} s{}", "LoadFromBuffer: missing {   (current key: 'r')" },
		{ "r {} #include", "r{}", "#include is NULL " },
	};
	CSpewCapture spew;
	// An error ends the section it occurs in, and reading goes on in the one around it. In "r { s
	// { \"\" b 2 }" the empty name ends s, so "b 2" and the brace belong to r.
	for ( const auto &test : rgCases )
	{
		KeyValues tree( "old" );
		EXPECT_FALSE( BLoadText( tree, test.m_pchText ) ) << test.m_pchText;
		EXPECT_EQ( Show( &tree ), test.m_pchTree );
		// Take also empties the capture, so each case is judged by its own reports.
		std::string strSaid = spew.Take();
		EXPECT_THAT( strSaid, HasSubstr( "KeyValues Error: "s + test.m_pchReport + " in file test.vdf" ) );
		EXPECT_THAT( strSaid, HasSubstr( "Error while parsing text KeyValues for resource test.vdf" ) );
	}

	KeyValues tree( "old" );
	// The directive is found in any case. It and its file name are skipped with a message, but the
	// load succeeds.
	EXPECT_TRUE( BLoadText( tree, "#INCLUDE \"other.vdf\" r { a 1 }" ) );
	EXPECT_EQ( Show( &tree ), "r{a=1}" );
	EXPECT_THAT( spew.Take(), HasSubstr( "KeyValues don't support #include anymore, file \"test.vdf\"" ) );
}

TEST( KeyValuesText, ReportsShowTheTrailOfKeys )
{
	CSpewCapture spew;
	CKeyValuesTextParser parser( false );
	KeyValues tree( "" );
	EXPECT_FALSE( BLoadText( tree, "root { \"a\" { \"b\"", &parser ) );
	// One cut gives two reports: a finds no value for b, then root finds no closing brace. Both
	// stand at offset 16, the end of the text. The second trail puts a in brackets because it has
	// been left by then.
	EXPECT_STREQ( parser.GetErrorText(),
		"KeyValues Error: RecursiveLoadFromBuffer:  got NULL key in file test.vdf [offset: 16]\nroot, a, \n"
		"KeyValues Error: RecursiveLoadFromBuffer:  got EOF instead of keyname in file test.vdf [offset: 16]\nroot, (*a*), \n" );
	// With a parser of its own the caller gets the reports from it, and they are not printed.
	EXPECT_THAT( spew.Take(), Not( HasSubstr( "KeyValues Error" ) ) );
	// The text is correct, but the parser still holds its old errors. It can't be used for a fresh
	// verdict.
	EXPECT_FALSE( BLoadText( tree, "sound {}", &parser ) );
}

TEST( KeyValuesText, CutsLongTokens )
{
	const std::string strLong( 70'000, 'x' );
	auto pTree = Tree( "quoted \"" + strLong + "\"" );
	// With the terminator this makes 65536 bytes. A longer value is cut there.
	EXPECT_EQ( strlen( pTree->GetString( "quoted" ) ), 65535u );

	CSpewCapture spew;
	// Without quotes the cut is an error as well. The rest of the long token must still be
	// skipped, or it would be taken for the next key and "next" would get a wrong value.
	EXPECT_FALSE( BLoadText( *pTree, "r { word " + strLong + " next 1 }" ) );
	EXPECT_EQ( CountOf( spew.Take(), " ReadToken overflow" ), 1 );
	EXPECT_EQ( strlen( pTree->GetString( "word" ) ), 65535u );
	EXPECT_EQ( pTree->GetInt( "next" ), 1 );
}

TEST( KeyValuesText, GivesUpOnDeepNestingWithOneReport )
{
	KeyValues deepest( "" ), tooDeep( "" );
	EXPECT_TRUE( BLoadText( deepest, Repeat( "a{", 256 ) + Repeat( "}", 256 ) ) );
	// The outermost of the 256 sections is the tree itself, which leaves 255 levels below it.
	EXPECT_EQ( DepthOf( &deepest ), 255 );

	CSpewCapture spew;
	EXPECT_FALSE( BLoadText( tooDeep, Repeat( "a{", 100'000 ) + Repeat( "}", 100'000 ) + "next {}" ) );
	// Giving up must end the whole load. If each open section went on by itself, there would be a
	// report for each of them, and "next" would be read as a peer.
	EXPECT_EQ( CountOf( spew.Take(), "KeyValues Error" ), 1 );
	EXPECT_EQ( DepthOf( &tooDeep ), 256 );
	EXPECT_EQ( tooDeep.GetNextKey(), nullptr );
}

TEST( KeyValuesText, WritesTheLayout )
{
	auto pTree = Tree( "Int 1 Sub { Path \"C:\\Dir\" }" );
	// Written with enough digits to show the float's real value, which is not quite 0.1.
	pTree->SetFloat( "f", 0.1f );
	// Comes out negative, since 64-bit values are written as signed unless
	// k_EKeyValuesTextUnsigned64 is given.
	pTree->SetUint64( "u", 1ULL << 63 );
	pTree->SetWString( "\"W", L"\"ä" );
	// Pointers are left out of the text, and the write still counts as a success.
	pTree->SetPtr( "p", pTree );
	EXPECT_EQ( AsText( *pTree ),
		"\"r\"\n{\n"
		"\t\"Int\"\t\t\"1\"\n"
		"\t\"Sub\"\n\t{\n\t\t\"Path\"\t\t\"C:\\Dir\"\n\t}\n"
		"\t\"f\"\t\t\"0.100000001490116119\"\n"
		"\t\"u\"\t\t\"-9223372036854775808\"\n"
		"\t\"\\\"W\"\t\t\"\\\"ä\"\n"
		"}\n" );
	std::string strFlagged = AsText( *pTree, k_EKeyValuesTextLowerCaseNames | k_EKeyValuesTextUnsigned64 );
	EXPECT_THAT( strFlagged, HasSubstr( "\"sub\"\n\t{\n\t\t\"path\"\t\t\"C:\\Dir\"" ) );
	EXPECT_THAT( strFlagged, HasSubstr( "\"9223372036854775808\"" ) );

	CUtlString str;
	// This form escapes backslashes as well, where the one above escaped just the quotes.
	pTree->FindKey( "Sub" )->WriteAsString( str );
	EXPECT_STREQ( str, "\"Sub\"\n{\n\t\"Path\"\t\t\"C:\\\\Dir\"\n}\n" );

	// A buffer on the caller's memory can't grow, so the write has to report that it ran out of
	// room.
	char rgchSmall[16];
	CUtlBuffer bufSmall( rgchSmall, sizeof( rgchSmall ), CUtlBuffer::TEXT_BUFFER );
	EXPECT_FALSE( pTree->WriteAsText( bufSmall ) );
}

TEST( KeyValuesText, SaysWhatItCannotWrite )
{
	KeyValues tree( "r" );
	tree.SetColor( "colour", {} );
	tree.SetBinary( "bytes", "x", 1 );
	CSpewCapture spew;
	// The two values are reported and left out, and the section around them is still written.
	tree.Dump( false, true );
	std::string strSaid = spew.Take();
	EXPECT_THAT( strSaid, HasSubstr( "missing code for TYPE_COLOR" ) );
	EXPECT_THAT( strSaid, HasSubstr( "missing code for saving binary data to file" ) );
	EXPECT_THAT( strSaid, HasSubstr( "\"r\"\n{\n}\n" ) );
}

TEST( KeyValuesText, NumbersIgnoreTheHostsLocale )
{
	CCommaLocale locale;
	// Both values are stored as strings, so the getters convert them under the comma locale.
	// Colour parts are cut to whole numbers: 1.5 gives 1.
	auto pTree = Tree( "text 2.5 colour \"1.5 2.5 3.5 4.5\"" );
	EXPECT_EQ( pTree->GetFloat( "text" ), 2.5f );
	EXPECT_EQ( pTree->GetColor( "colour" ), ( Color{ 1, 2, 3, 4 } ) );
	// One key for each kind of string, so that neither getter sees what the other may have left
	// behind.
	pTree->SetFloat( "narrow", 1.5f );
	pTree->SetFloat( "wide", 1.5f );
	EXPECT_THAT( AsText( *pTree ), HasSubstr( "\"narrow\"\t\t\"1.5\"" ) );
	EXPECT_STREQ( pTree->GetString( "narrow" ), "1.500000" );
	EXPECT_STREQ( pTree->GetWString( "wide" ), L"1.500000" );

	CInput json( "[2.5]", CUtlBuffer::TEXT_BUFFER );
	EXPECT_EQ( Show( CKeyValuesAutoDelete( KeyValues::CreateFromJSON( json ) ) ), "{0=3:2.500000}" );
}

TEST( KeyValuesText, RandomTreesComeBack )
{
	CRandomTrees trees( 1, false );
	for ( int i = 0; i < 2000; i++ )
	{
		auto pTree = trees.Make();
		std::string strText = AsText( *pTree );
		KeyValues read( "" );
		// Must match the setting of the tree that wrote the text, or escapes would be read as
		// plain characters.
		read.SetUsesEscapeSequences( true );
		ASSERT_TRUE( BLoadText( read, strText ) ) << strText;
		ASSERT_EQ( Show( &read ), Show( pTree ) );
		// A second writing also catches differences that Show does not display.
		ASSERT_EQ( AsText( read ), strText );
	}
}

TEST( KeyValuesBinary, HasTheseBytes )
{
	// A node is a type byte, a name with its zero, and the value: 0 opens a section, 1 is a
	// string, 2 an int of four bytes. The first 8 closes r and the second ends the list of roots,
	// which makes 17 bytes.
	const auto example = "\0r\0\x01s\0x\0\x02i\0\x05\0\0\0\x08\x08"sv;
	EXPECT_EQ( AsBinary( *Tree( "s x i 5" ) ), example );
	EXPECT_EQ( Show( CKeyValuesAutoDelete( KeyValues::CreateFromBinary( example.data(), 17 ) ) ), "r{s='x' i=5}" );

	KeyValues tree( "AppInfo" );
	tree.CreateKey( "E" );
	tree.SetFloat( "F", 1.0f );
	tree.SetPtr( "P", (void *)0x80000001 );
	// Stored as UTF-16: "a", two halves of a surrogate pair and the terminator. The length in
	// front is therefore 4, counted in units and not in bytes.
	tree.SetWString( "W", L"a😀" );
	tree.SetColor( "C", { 1, 2, 3, 4 } );
	tree.SetUint64( "U", 0x1122334455667788 );
	tree.SetBinary( "Z", "\0\x08", 2 );
	// The lower-case flag changes the root's name alone; "E" and the other keys keep theirs.
	EXPECT_EQ( AsBinary( tree, false, true ),
		"\0appinfo\0"
		"\0E\0\x08"
		"\3F\0\0\0\x80\x3F"
		"\4P\0\1\0\0\x80\0\0\0\0"
		"\5W\0\4\0\0\0a\0\x3D\xD8\x00\xDE\0\0"
		"\6C\0\1\2\3\4"
		"\7U\0\x88\x77\x66\x55\x44\x33\x22\x11"
		"\x09Z\0\2\0\0\0\0\x08"
		"\x08\x08"sv );
}

TEST( KeyValuesBinary, ReadsDamagedDataAsFarAsItMakesSense )
{
	const struct
	{
		std::string m_strData;
		bool m_bRead;
		const char *m_pchTree;
	} rgCases[] = {
		{ "\x08", false, "{}" },
		{ "\2i\0\1\0\0\0\1s\0a text that is cut"s, false, "i=1 s=''" },
		{ "\x0Ax\0\x11y\0\x18z\0\x08"s, true, "x=10: y='' z=8:" },
		{ "\5w\0"s + Int32Bytes( -1 ) + "\x08", true, "w=5:" },
		{ "\5w\0"s + Int32Bytes( 1 ) + "a\0\x08"s, true, "w=5:a" },
		{ "\5w\0"s + Int32Bytes( INT32_MAX ) + "a\0\x08"s, false, "w=5:" },
		{ "\5w\0"s + Int32Bytes( 0x40000000 ) + "a\0\x08"s, false, "w=5:" },
		{ "\x09z\0"s + Int32Bytes( -1 ) + "\x08", false, "z=9:" },
		{ "\0r\0\x09z\0"s + Int32Bytes( 100 ) + "\x08\x08", false, "r{}" },
	};
	// Type bytes without a known meaning bring no value, and the node keeps their low four bits:
	// 0x11 shows as an empty string and 0x18 as 8. A length of -1 is an empty wide string but an
	// error for binary data. 0x40000000 wide characters would need 0x80000000 bytes, more than a
	// signed 32-bit size can hold.
	for ( const auto &test : rgCases )
	{
		// The old key and the peer must be gone even when the read fails at once.
		auto pTree = Tree( "old 1" );
		pTree->CreatePeerKey( "peer" );
		EXPECT_EQ( BLoadBinary( *pTree, test.m_strData ), test.m_bRead ) << test.m_pchTree;
		EXPECT_EQ( Show( pTree ), test.m_pchTree );
	}
}

TEST( KeyValuesBinary, LeavesTheBufferBehindTheTree )
{
	const std::string strTree = AsBinary( *Tree( "key value" ) );
	// Two whole trees and the first six bytes of a third, which end within the name "key".
	CInput input( strTree + strTree + strTree.substr( 0, 6 ) );
	KeyValues tree( "" );
	EXPECT_TRUE( tree.ReadAsBinary( input ) );
	// The reader takes the closing byte of its tree and nothing after it, so the next read starts
	// in the right place.
	EXPECT_EQ( size_t( input.TellGet() ), strTree.size() );
	EXPECT_TRUE( tree.ReadAsBinary( input ) );
	EXPECT_TRUE( input.IsValid() );
	EXPECT_FALSE( tree.ReadAsBinary( input ) );
	// Running out of data leaves the buffer invalid, which tells a cut from a normal end.
	EXPECT_FALSE( input.IsValid() );
}

TEST( KeyValuesBinary, TellsSimilarNamesApart )
{
	// Every beginning of a long name, also with each one letter in the other case, and all of them twice.
	const std::string strLong = "abcdefghijklmnopqrst";
	KeyValues tree( "r" ), read( "" );
	for ( int iRound = 0; iRound < 2; iRound++ )
	{
		// Lengths 0 to 20 give 210 names with one changed letter and 21 without, in each round.
		// The second round meets names that are already known, and any mix-up of case or length
		// shows in the comparison.
		for ( size_t cch = 0; cch <= strLong.size(); cch++ )
		{
			for ( size_t i = 0; i < cch; i++ )
				tree.CreateKey( strLong.substr( 0, cch ).replace( i, 1, 1, char( toupper( strLong[i] ) ) ).c_str() );
			tree.CreateKey( strLong.substr( 0, cch ).c_str() );
		}
	}
	ASSERT_TRUE( BLoadBinary( read, AsBinary( tree ) ) );
	EXPECT_EQ( Show( &read ), Show( &tree ) );
}

TEST( KeyValuesBinary, LimitsValuesAndDepth )
{
	KeyValues tree( "" );
	for ( int cOver : { 0, 1 } )
	{
		// The data is complete in both rounds, so only the size limit can cause a refusal: 32768
		// wide characters of two bytes, or 65536 bytes, pass, and one more of either does not.
		std::string strFiller( 65536 + 2 * cOver, 'x' );
		EXPECT_EQ( BLoadBinary( tree, "\5w\0"s + Int32Bytes( 32768 + cOver ) + strFiller + "\x08" ), !cOver );
		EXPECT_EQ( BLoadBinary( tree, "\x09z\0"s + Int32Bytes( 65536 + cOver ) + strFiller.substr( cOver ) + "\x08" ), !cOver );
	}

	// The extra closing byte ends the list of roots. With 100 sections the outermost is the tree
	// itself, so 99 sections and the string v lie below it.
	auto Nested = []( int cSections ) { return Repeat( "\0s\0"s, cSections ) + "\1v\0\0"s + Repeat( "\x08", cSections + 1 ); };
	EXPECT_TRUE( BLoadBinary( tree, Nested( 100 ) ) );
	EXPECT_EQ( DepthOf( &tree ), 100 );

	CSpewCapture spew;
	BLoadBinary( tree, Nested( 100'000 ) );
	EXPECT_EQ( DepthOf( &tree ), 100 );
	// One report for the whole read and not one for each level that is too deep.
	EXPECT_EQ( CountOf( spew.Take(), "KeyValues::ReadAsBinary() stack depth > 100" ), 1 );
	// Pairs of zeros open sections without names and never close them.
	EXPECT_FALSE( BLoadBinary( tree, std::string( 100'000, '\0' ) ) );
}

TEST( KeyValuesBinary, NeedsASoundBinaryBuffer )
{
	auto pTree = Tree( "key value" );
	CUtlBuffer bufText( 0, 0, CUtlBuffer::TEXT_BUFFER );
	char rgchSmall[8];
	CUtlBuffer bufSmall( rgchSmall, sizeof( rgchSmall ) );

	CSpewCapture spew;
	EXPECT_FALSE( pTree->WriteAsBinary( bufText ) );
	EXPECT_THAT( spew.Take(), HasSubstr( "called with a text buffer" ) );
	// Eight bytes are too few for this tree, and the overflow leaves the buffer invalid. The next
	// write is refused for that reason, with another message, so the order of these calls matters.
	EXPECT_FALSE( pTree->WriteAsBinary( bufSmall ) );
	EXPECT_THAT( spew.Take(), HasSubstr( "overflowed buffer (8 bytes)" ) );
	EXPECT_FALSE( pTree->WriteAsBinary( bufSmall ) );
	EXPECT_THAT( spew.Take(), HasSubstr( "called with an invalid buffer" ) );

	EXPECT_FALSE( pTree->ReadAsBinary( bufText ) );
	EXPECT_FALSE( pTree->ReadAsBinary( bufSmall ) );
	// A buffer refused at the outset leaves the tree as it was, unlike damaged data, which
	// replaces it.
	EXPECT_EQ( Show( pTree ), "r{key='value'}" );
}

TEST( KeyValuesBinary, RandomTreesComeBack )
{
	CRandomTrees trees( 2, true );
	for ( int i = 0; i < 2000; i++ )
	{
		auto pTree = trees.Make();
		// Takes turns between the two ways to store names; reader and writer must agree on it.
		bool bSymbols = i % 2;
		std::string strData = AsBinary( *pTree, bSymbols );
		KeyValues read( "" );
		ASSERT_TRUE( BLoadBinary( read, strData, bSymbols ) );
		ASSERT_EQ( Show( &read ), Show( pTree ) );
		ASSERT_EQ( AsBinary( read, bSymbols ), strData );
	}
}

TEST( KeyValuesBinary, RefusesEveryCutAndSurvivesEveryChangedByte )
{
	CRandomTrees trees( 3, true );
	for ( int iTree = 0; iTree < 30; iTree++ )
	{
		const std::string strData = AsBinary( *trees.Make() );
		for ( size_t i = 0; i < strData.size(); i++ )
		{
			KeyValues read( "" ), again( "" );
			// This includes the empty input. A reader that accepted a shorter piece could not tell
			// a cut file from a whole one.
			ASSERT_FALSE( BLoadBinary( read, strData.substr( 0, i ) ) ) << "cut at " << i;

			// Whatever comes out is a sound tree: written, it reads back as itself.
			for ( char chOther : { '\0', '\x05', '\x08', '\x09', '\x18', '\xFF', char( strData[i] ^ 1 ) } )
			{
				// The result is ignored, because a changed byte may still give valid data.
				BLoadBinary( read, std::string( strData ).replace( i, 1, 1, chOther ) );
				std::string strWritten = AsBinary( read );
				ASSERT_TRUE( BLoadBinary( again, strWritten ) );
				ASSERT_EQ( AsBinary( again ), strWritten );
			}
		}
	}
}

TEST( KeyValuesJSON, BuildsTreesOrNothing )
{
	const struct
	{
		std::string m_strText;
		std::string m_strTree;
	} rgCases[] = {
		{ R"( {"a":1, "b":[true,"x",{"c":false}], /* note */ "n":null} )", "{a=1 b{0=1 1='x' 2{c=0}} n=4:0}" },
		{ R"({"a/b":"\u00e4", "":2, "a/b":[]})", "{a/b='ä' 1=2 a/b{}}" },
		{ R"( "a": 2.5)", "a=3:2.500000" },
		{ Repeat( "[", 19 ) + Repeat( "]", 19 ), "{" + Repeat( "0{", 18 ) + Repeat( "}", 19 ) },
		{ Repeat( "[", 20 ) + Repeat( "]", 20 ), "" },
		{ R"("a":1, "b":2)", "" },
		{ R"("a":{"b":1})", "" },
		{ R"({"a":["a text on the heap")", "" },
		{ "[1] [2]", "" },
		{ "1", "" },
		{ "/* nothing */", "" },
		{ " ", "" },
	};
	// Array items and empty names are named by their position, and duplicates are kept. Nineteen
	// nested arrays pass and twenty do not. Without outer braces a single plain pair is accepted,
	// but not two pairs or a section. An empty expected text means that no tree came back, even
	// where the input broke off after some nodes had been built.
	for ( const auto &test : rgCases )
	{
		CInput input( test.m_strText, CUtlBuffer::TEXT_BUFFER );
		EXPECT_EQ( Show( CKeyValuesAutoDelete( KeyValues::CreateFromJSON( input ) ) ), test.m_strTree ) << test.m_strText;
	}
}

TEST( KeyValues, NoReaderSucceedsWithANameThatFoundNoRoom )
{
	RunInOwnProcess( [] {
		// Has to come before the table is filled, so that "known" has its place in it.
		auto pTree = Tree( "known 1" );
		CSpewCapture spew;
		// Adds new names until the table is full, where a symbol becomes 0. The table stays full
		// for the rest of the process.
		for ( int i = 0; CKeyValuesSymbol( std::to_string( i ).c_str() ).Get() != 0; i++ )
			;

		for ( std::string strName : { "known", "not met before" } )
		{
			bool bKnown = strName == "known";
			EXPECT_EQ( BLoadText( *pTree, "r { \"" + strName + "\" 1 }" ), bKnown );
			EXPECT_EQ( BLoadText( *pTree, "\"" + strName + "\" {}" ), bKnown );
			// Both text loads report, the first for a key and the second for a root.
			EXPECT_EQ( CountOf( spew.Take(), "KeyValues Error" ), bKnown ? 0 : 2 );
			EXPECT_EQ( BLoadBinary( *pTree, "\1" + strName + "\0value\0\x08"s ), bKnown );

			CInput json( "{\"" + strName + "\":1}", CUtlBuffer::TEXT_BUFFER );
			EXPECT_EQ( CKeyValuesAutoDelete( KeyValues::CreateFromJSON( json ) ) != nullptr, bKnown );
		}
	} );
}

TEST( KeyValuesFromOutside, CannotFillTheNameTable )
{
	RunInOwnProcess( [] {
		// Each reads a tree with the one key of that name.
		const std::function< bool( const std::string &, EKeyValuesSource ) > rgfnReaders[] = {
			[]( const std::string &strName, EKeyValuesSource eSource ) {
				return KeyValues( "" ).LoadFromBuffer( "test", ( "root { " + strName + " 1 }" ).c_str(), NULL, eSource );
			},
			[]( const std::string &strName, EKeyValuesSource eSource ) {
				const std::string strData = "\0root\0\1"s + strName + "\0value\0\x08\x08"s;
				CUtlBuffer buf( strData.data(), strData.size(), CUtlBuffer::READ_ONLY );
				return KeyValues( "" ).ReadAsBinary( buf, eSource );
			},
			[]( const std::string &strName, EKeyValuesSource eSource ) {
				const std::string strData = "{ \"" + strName + "\": 1 }";
				CUtlBuffer buf( strData.data(), strData.size(), CUtlBuffer::READ_ONLY | CUtlBuffer::TEXT_BUFFER );
				return CKeyValuesAutoDelete( KeyValues::CreateFromJSON( buf, eSource ) ) != NULL;
			},
		};
		// "known" gets its place here, while names from outside still have room. The reads after
		// the flood depend on it.
		for ( const auto &fnRead : rgfnReaders )
			EXPECT_TRUE( fnRead( "known", k_EKeyValuesFromOutside ) );

		std::string strFlood = "[";
		// Items are named by their number, so this asks for 1001 names more than the allowance.
		// The load fails, and the allowance is used up for the readers below.
		for ( int i = 0; i < k_cOutsideKeyNames + 1000; i++ )
			strFlood += "0,";
		strFlood += "0]";
		CUtlBuffer bufFlood( strFlood.data(), strFlood.size(), CUtlBuffer::READ_ONLY | CUtlBuffer::TEXT_BUFFER );
		EXPECT_EQ( KeyValues::CreateFromJSON( bufFlood, k_EKeyValuesFromOutside ), nullptr );

		CSpewCapture spew;
		int cNames = 0;
		for ( const auto &fnRead : rgfnReaders )
		{
			// The binary reader has one path for short names and one for long names.
			for ( const char *pchStem : { "new", "a_name_of_more_than_sixteen_bytes" } )
			{
				// The counter makes each name new to the table, so no reader profits from a name
				// that an earlier one added.
				const std::string strName = pchStem + std::to_string( cNames++ );
				EXPECT_FALSE( fnRead( strName, k_EKeyValuesFromOutside ) ) << strName;
				// The same data passes from the other source and puts the name into the table.
				// After that the outside source may use it too, since it no longer needs a new
				// place.
				EXPECT_TRUE( fnRead( strName, k_EKeyValuesTrusted ) ) << strName;
				EXPECT_TRUE( fnRead( strName, k_EKeyValuesFromOutside ) ) << strName;
			}
			// Another spelling in upper case finds the known name and takes no new place.
			EXPECT_TRUE( fnRead( "KNOWN", k_EKeyValuesFromOutside ) );
		}
	} );
}

/*
 * Checks console variables and commands: the text, float and integer forms of a value, the list
 * that holds them, configuration files, locking and reverting, and the splitting of command lines.
 * Linked variables share one list in the whole program, so the fixture empties it around each test
 * and puts the earlier entries back afterwards. Change callbacks write to s_vecChanges. Spew is
 * captured, and a fixture test has to take what it expects, because text left over at the end
 * fails it.
 */
#include "core1/convar.h"

#include "core0/validator.h"
#include "core1/KeyValues.h"
#include "public/core1/utlstring.h"
#include "tests/support/commalocale.h"
#include "tests/support/files.h"
#include "tests/support/matchers.h"
#include "tests/support/spewcapture.h"

#include <tuple>

using testing::ElementsAre;
using testing::HasSubstr;

namespace
{

constexpr int64 k_nFlagOfTests = 1ll << 47;
constexpr const char *k_pchRefusal = "Attempted to change replicated CVar when you are not the GM\n";

using Value_t = std::tuple< std::string, float, int >;
Value_t ValueOf( const ConVar &var )
{
	// Takes the three forms together, so one comparison shows a form that a setter left behind.
	return { var.GetString(), var.GetFloat(), var.GetInt() };
}

std::vector< std::string > s_vecChanges;
void NoteChange( ConVar *pVar, const char *pchOldValue )
{
	// The callback runs once the new value is in place, so the old one is known just from the
	// argument. A change from 1 to 12345 is noted as "1>12345".
	s_vecChanges.push_back( std::string( pchOldValue ) + '>' + pVar->GetString() );
}

std::vector< std::string > ListedNames()
{
	std::vector< std::string > vecNames;
	for ( ConCommandBase *pBase = GetConCommandList(); pBase; pBase = pBase->GetNext() )
		vecNames.push_back( pBase->GetName() );
	return vecNames;
}

std::vector< std::string > WordsOf( const CConCommandArgs &args )
{
	std::vector< std::string > vecWords = { args.GetCommand() };
	// ArgC leaves the command out of its count, so the last valid index is ArgC() itself.
	for ( int i = 1; i <= args.ArgC(); i++ )
		vecWords.push_back( args.Arg( i ) );
	return vecWords;
}

// Each test has the list to itself, so that its variables can be locals.
class ConVars : public testing::Test
{
protected:
	ConVars()
	{
		// The list runs from newest to oldest. Inserting at the front turns that round, and
		// linking the entries again from oldest to newest restores the former order.
		for ( ConCommandBase *pBase = GetConCommandList(); pBase; pBase = pBase->GetNext() )
			m_vecOthers.insert( m_vecOthers.begin(), pBase );
		EmptyList();
		s_vecChanges.clear();
		SpewAndLogActivate( "console", 1, 1 );
	}

	~ConVars() override
	{
		EmptyList();
		for ( ConCommandBase *pBase : m_vecOthers )
			LinkConCommandBase( pBase );
		EXPECT_EQ( m_spew.Take(), "" );
	}

	// Without touching what is in it, which may be gone.
	static void EmptyList()
	{
		// The constructor puts this entry at the head, SetNext( NULL ) cuts off what is behind it,
		// and unlinking by its flag takes it out again before it goes out of scope. At teardown
		// the test's locals are already destroyed, so walking the old list would read dead
		// objects.
		ConCommandBase only( "", NULL, k_nFlagOfTests );
		only.SetNext( NULL );
		UnlinkConCommandBases( k_nFlagOfTests );
	}

	void Exec( const std::string &strText )
	{
		WriteWholeFile( m_dir.Path( "dev.cfg" ), strText );
		ExecConVarConfigFile( m_dir.Path( "dev.cfg" ).c_str() );
	}

	std::vector< ConCommandBase * > m_vecOthers;
	CSpewCapture m_spew;
	CTempDir m_dir;
};

}  // namespace

TEST_F( ConVars, ADefaultIsReadAsBothNumbers )
{
	// 16777217 is 2^24 + 1, which a float cannot hold, so the integer has to come from the text
	// and not from the float. 1e20 is too large for an int and stops at INT_MAX.
	const Value_t k_rgCases[] = {
		{ "abc", 0.0f, 0 },
		{ "2.9", 2.9f, 2 },
		{ "-2.9", -2.9f, -2 },
		{ "16777217", 16777216.0f, 16777217 },
		{ "1e20", 1e20f, INT_MAX },
	};
	for ( const Value_t &value : k_rgCases )
		EXPECT_EQ( ValueOf( ConVar( "var", std::get< 0 >( value ).c_str(), FCVAR_NOT_LINKED ) ), value );

	// A default outside the bounds raises an assertion but is kept as it is, unlike a value that
	// is set later.
	EXPECT_EQ( ConVar( "var", "20", FCVAR_NOT_LINKED, "", true, 1, true, 10 ).GetInt(), 20 );
	EXPECT_THAT( m_spew.Take(), HasSubstr( "Assertion Failed: 0" ) );
	EXPECT_STREQ( ConVar( "var", NULL, FCVAR_NOT_LINKED ).GetString(), "" );
	EXPECT_THAT( m_spew.Take(), HasSubstr( "Assertion Failed: pDefaultValue" ) );
}

TEST_F( ConVars, EverySetterKeepsTheThreeFormsInStepAndWithinBounds )
{
	ConVar var( "var", "5", FCVAR_NONE, "", true, 1, true, 10 );
	auto After = [&]( auto value ) {
		EXPECT_TRUE( var.SetValue( value ) );
		return ValueOf( var );
	};
	EXPECT_EQ( After( "2.9 and a long tail" ), Value_t( "2.9 and a long tail", 2.9f, 2 ) );
	// The argument points into the variable's own text, two characters in. The setter has to
	// finish reading it before it overwrites or frees that text.
	EXPECT_EQ( After( var.GetString() + 2 ), Value_t( "9 and a long tail", 9.0f, 9 ) );
	// Text within the bounds is kept to the letter. Outside them it is written anew from the
	// bound, so "20" becomes "10.000000", whereas an integer setter writes a plain "1".
	EXPECT_EQ( After( "20" ), Value_t( "10.000000", 10.0f, 10 ) );
	EXPECT_EQ( After( "0.5" ), Value_t( "1.000000", 1.0f, 1 ) );
	EXPECT_EQ( After( 7 ), Value_t( "7", 7.0f, 7 ) );
	EXPECT_EQ( After( -3 ), Value_t( "1", 1.0f, 1 ) );
	EXPECT_EQ( After( 1.5f ), Value_t( "1.500000", 1.5f, 1 ) );
	EXPECT_EQ( After( 11.5f ), Value_t( "10.000000", 10.0f, 10 ) );

	EXPECT_EQ( After( static_cast< const char * >( NULL ) ), Value_t( "10.000000", 10.0f, 10 ) );
	EXPECT_THAT( m_spew.Take(), HasSubstr( "ConVar::InternalSetValue: called with NULL" ) );
}

TEST_F( ConVars, NumbersHaveAPointWhateverTheHostsLocale )
{
	// Under a locale with a decimal comma, strtod and printf would read "2.9" as 2 and write
	// "1,500000".
	CCommaLocale locale;
	ConVar var( "var", "2.9" );
	EXPECT_EQ( var.GetFloat(), 2.9f );
	var.SetValue( 1.5f );
	EXPECT_STREQ( var.GetString(), "1.500000" );
	Exec( "var 0.25" );
	EXPECT_EQ( var.GetFloat(), 0.25f );
}

TEST_F( ConVars, TheCallbackSeesEachChangeAndTheSameNumberIsNone )
{
	ConVar var( "var", "1", FCVAR_NONE, "", NoteChange );
	// Setting an equal number is no change, but setting text counts as one even if the text is the
	// same.
	var.SetValue( 1 );
	var.SetValue( 1.0f );
	EXPECT_TRUE( var.BIsPristine() );

	var.SetValue( "1" );
	EXPECT_FALSE( var.BIsPristine() );
	var.ClearModified();
	EXPECT_TRUE( var.BIsPristine() );

	var.SetValue( 12345 );
	var.Revert();
	var.InstallChangeCallback( NULL );
	var.SetValue( 2 );
	// Installing a callback runs it at once, which gives "2>2". The change from 1 to 2 happened
	// while none was installed and is not in the list.
	var.InstallChangeCallback( NoteChange );
	EXPECT_THAT( s_vecChanges, ElementsAre( "1>1", "1>1", "1>12345", "12345>1", "2>2" ) );

	var.InstallChangeCallback( NoteChange );
	EXPECT_THAT( m_spew.Take(), HasSubstr( "!m_fnChangeCallback || !callback" ) );
}

TEST_F( ConVars, AVariableCanBeANumberOnly )
{
	ConVar var( "var", "1", FCVAR_NEVER_AS_STRING );
	var.SetValue( "2.5" );
	// The text form stays at the flag's name while the numbers follow the value.
	EXPECT_EQ( ValueOf( var ), Value_t( "FCVAR_NEVER_AS_STRING", 2.5f, 2 ) );
}

TEST_F( ConVars, TheConfigurationFileSetsAndLocks )
{
	ConVar developer( "developer", "0" ), host( "@Host", "" ), untouched( "untouched", "3" );
	ConCommand command( "command", NULL );

	// Names match in any case, and comments are skipped. An unknown name takes no value with it,
	// so the word behind it is read as a name again. Otherwise command would vanish here without
	// its message.
	Exec( "DEVELOPER 1 // untouched 4\r\nunknown /* untouched 5 */ command @host \"a b:80\"" );
	EXPECT_EQ( m_spew.Take(), "ConCommand 'command' not currently supported in config file\n" );
	EXPECT_STREQ( host.GetString(), "a b:80" );
	EXPECT_TRUE( untouched.BIsPristine() && !untouched.BIsChangeBlocked() );

	EXPECT_FALSE( developer.SetValue( 0 ) );
	EXPECT_EQ( m_spew.Take(), k_pchRefusal );
	EXPECT_FALSE( developer.SetValue( "0" ) || developer.SetValue( 0.0f ) || developer.Revert() );
	m_spew.Take();
	EXPECT_EQ( developer.GetInt(), 1 );

	// A name at the very end of the file has no value and sets nothing. With a line break behind
	// it, the value is the empty string. The file may change a variable that it locked before,
	// which the setters may not.
	Exec( "developer" );
	ExecConVarConfigFile( m_dir.Path( "missing.cfg" ).c_str() );
	EXPECT_EQ( developer.GetInt(), 1 );
	Exec( "developer\n" );
	EXPECT_STREQ( developer.GetString(), "" );
}

TEST_F( ConVars, ALongWordInTheFileIsCut )
{
	ConVar first( "first", "" ), second( "second", "" );
	std::string strLong( 5000, 'x' );
	// Words are cut to 1023 characters and their rest is skipped. If the rest were read as further
	// words, the pairs of name and value would shift. The last word also lacks its closing quote.
	Exec( strLong + " first " + strLong + " \"" + strLong + "\" second \"" + strLong );
	EXPECT_EQ( first.GetString(), strLong.substr( 0, 1023 ) );
	EXPECT_EQ( second.GetString(), strLong.substr( 0, 1023 ) );
}

TEST_F( ConVars, KeysSetWhatIsNotLocked )
{
	ConVar open( "open", "0" ), locked( "locked", "0" ), plain( "plain", "0" );
	locked.SetLocked( true );
	KeyValues keys( "settings" );
	// Only keys that begin with convar_ count, so plain stays as it was. The locked variable is
	// passed over without a message.
	for ( const char *pchKey : { "convar_unknown", "convar_locked", "plain", "convar_Open" } )
		keys.SetInt( pchKey, 7 );

	ApplyConVarsFromKeyValues( &keys );
	EXPECT_EQ( open.GetInt(), 7 );
	EXPECT_TRUE( locked.BIsPristine() && plain.BIsPristine() );
}

TEST_F( ConVars, RevertsByFlagOrAll )
{
	ConVar flagged( "flagged", "a", k_nFlagOfTests ), same( "same", "b", k_nFlagOfTests ), other( "other", "c" );
	ConCommand command( "command", NULL, "", k_nFlagOfTests );
	auto Texts = [&] { return std::string( flagged.GetString() ) + same.GetString() + other.GetString(); };
	for ( ConVar *pVar : { &flagged, &same, &other } )
		pVar->SetValue( "B" );

	// same holds "B" and its default is "b". Reverting by flag leaves a value that differs in case
	// alone, while reverting all brings the default back.
	RevertFlaggedConVars( k_nFlagOfTests );
	EXPECT_EQ( Texts(), "aBB" );
	other.SetLocked( true );
	RevertAllConVars();
	EXPECT_EQ( Texts(), "abB" );
	EXPECT_EQ( m_spew.Take(), k_pchRefusal );

	CValidator validator;
	ValidateConVars( validator );
	EXPECT_TRUE( validator.IsClaimed( flagged.GetString() ) && validator.IsClaimed( other.GetString() ) );
}

TEST_F( ConVars, TheListRunsFromNewestToOldest )
{
	ConVar a( "a", "" ), b( "b", "", k_nFlagOfTests ), hidden( "hidden", "", FCVAR_NOT_LINKED ), c( "c", "" );
	EXPECT_THAT( ListedNames(), ElementsAre( "c", "b", "a" ) );
	EXPECT_EQ( FindConCommandBase( "B" ), &b );
	EXPECT_FALSE( FindConCommandBase( "hidden" ) || FindConCommandBase( "aa" ) );

	// Unlinking turns the order of what remains, from c, a to a, c. The entry taken out must not
	// keep a pointer into the list.
	UnlinkConCommandBases( k_nFlagOfTests );
	EXPECT_THAT( ListedNames(), ElementsAre( "a", "c" ) );
	EXPECT_FALSE( b.GetNext() );
}

TEST_F( ConVars, TheRegistrarGetsEachOnceAndMayTakeSomeAway )
{
	struct CConsole : IConCommandRegistrar
	{
		bool Register( ConCommandBase *pBase ) override
		{
			m_vecSeen.push_back( pBase->GetName() );
			// This changes the entry's next pointer in the middle of the walk, so the caller has
			// to read that pointer before it calls Register.
			if ( pBase->IsFlagSet( k_nFlagOfTests ) )
				pBase->SetNext( &m_ownList );
			return true;
		}
		std::vector< std::string > m_vecSeen;
		ConCommandBase m_ownList;
	} console;

	ConVar a( "a", "" ), b( "b", "", k_nFlagOfTests ), c( "c", "" ), d( "d", "", k_nFlagOfTests );
	RegisterAllConCommands( &console );
	// A second call reports nothing twice. Variables made afterwards are reported as they are
	// constructed, even one that is not linked.
	RegisterAllConCommands( &console );
	ConVar late( "late", "" ), taken( "taken", "", k_nFlagOfTests ), hidden( "hidden", "", FCVAR_NOT_LINKED );
	// The console is a local, so no registrar may be left pointing to it.
	RegisterAllConCommands( NULL );

	EXPECT_THAT( console.m_vecSeen, ElementsAre( "d", "c", "b", "a", "late", "taken", "hidden" ) );
	EXPECT_THAT( ListedNames(), ElementsAre( "late", "c", "a" ) );
	EXPECT_TRUE( a.IsRegistered() && taken.IsRegistered() );
}

TEST_F( ConVars, ACommandRunsItsCallbacks )
{
	// The target is reached through the command's user data: context 44 plus argument -2 gives 42.
	auto Add = []( uintptr_t unContext, CConCommandArgs &args, ConCommand *pCommand ) {
		*static_cast< int * >( pCommand->GetUserData() ) = unContext + args.ArgAsInt( 1 );
	};
	int nSum = 0;
	ConCommand command( "add", Add, NULL, FCVAR_NONE, NULL, &nSum );
	CConCommandArgs args;
	args.Tokenize( "add -2" );
	command.Dispatch( 44, args );
	EXPECT_EQ( nSum, 42 );

	CUtlVector< CUtlString > vecSuggestions;
	EXPECT_FALSE( command.CanAutoComplete() || command.AutoCompleteSuggest( "a", vecSuggestions ) );
	// AddToTail returns the index of the new element, so adding 1 gives the number of suggestions.
	command.SetCompletionCallback( []( const char *pch, CUtlVector< CUtlString > &vec ) { return vec.AddToTail( pch ) + 1; } );
	EXPECT_TRUE( command.CanAutoComplete() && command.AutoCompleteSuggest( "a", vecSuggestions ) == 1 );

	ConCommand( "empty", NULL, NULL, FCVAR_NOT_LINKED ).Dispatch( 0, args );
	EXPECT_THAT( m_spew.Take(), HasSubstr( "Assertion Failed: 0" ) );
}

TEST_F( ConVars, AConditionalMessageFollowsItsVariable )
{
	ConVar verbose( "verbose", "0" );
	ConVarConditionalMsg( verbose, "first %d", 1 );
	verbose.SetValue( 1 );
	ConVarConditionalMsg( verbose, "second %d", 2 );
	EXPECT_EQ( m_spew.Take(), "second 2" );
}

TEST( CommandArgs, SplitsALineIntoWords )
{
	const std::string strLong( 3000, 'x' );
	// A quote counts only at the start of a word, and it closes only before a space or the end, so
	// "a"b c" is the one word a"b c. A tab does not separate words, and a leading space makes the
	// command empty. Words are cut at 2047 characters.
	const std::pair< std::string, std::vector< std::string > > k_rgCases[] = {
		{ "", { "" } },
		{ R"(cmd a "b c" d)", { "cmd", "a", "b c", "d" } },
		{ "cmd   a\tb  c ", { "cmd", "a\tb", "c" } },
		{ " a", { "", "a" } },
		{ R"(cmd "a"b c" d"e")", { "cmd", "a\"b c", "d\"e\"" } },
		{ R"(cmd "" "last one")", { "cmd", "", "last one" } },
		{ R"(cmd "never closed)", { "cmd", "never closed" } },
		{ R"(cmd ")", { "cmd", "" } },
		{ strLong + ' ' + strLong + " z", { strLong.substr( 0, 2047 ), strLong.substr( 0, 2047 ), "z" } },
	};
	CConCommandArgs args;
	for ( const auto &[strLine, vecWords] : k_rgCases )
	{
		args.Tokenize( strLine.c_str() );
		EXPECT_EQ( WordsOf( args ), vecWords ) << strLine;
	}

	std::string strMany = "cmd";
	for ( int i = 1; i <= 40; i++ )
		strMany += ' ' + std::to_string( i );
	args.Tokenize( strMany.c_str() );
	EXPECT_EQ( args.ArgC(), 30 );
	EXPECT_STREQ( args.Arg( 30 ), "30" );
}

TEST( CommandArgs, IsPutTogetherReadAndChecked )
{
	CConCommandArgs args;
	args.Set( "old", "4000000000", "", NULL, "12x" );
	CUtlVector< CUtlString > vecMore;
	vecMore.AddToTail( "" );
	vecMore.AddToTail( "abc" );
	// Set has dropped the empty and NULL arguments. This call replaces the command and appends,
	// giving new, 4000000000, 12x, abc. AddArg with false then puts argument 3, "abc", in front of
	// the others, reading it from the very object it changes.
	args.SetFromList( "new", vecMore );
	args.AddArg( false, args.Arg( 3 ) );
	EXPECT_THAT( WordsOf( args ), ElementsAre( "new", "abc", "4000000000", "12x", "abc" ) );

	uint64 ulValue;
	EXPECT_EQ( args.ArgAsUint( 2 ), 4000000000u );
	EXPECT_TRUE( args.BArgAsUint64( 3, &ulValue ) && ulValue == 12 );
	// Index 0 is the command, 1 holds no digits and 5 is past the last argument. "12x" above is
	// accepted because it begins with a number.
	for ( int iNoNumber : { 0, 1, 5 } )
		EXPECT_FALSE( args.BArgAsUint64( iNoNumber, &ulValue ) );

	SpewAndLogActivate( "console", 1, 1 );
	CSpewCapture spew;
	EXPECT_TRUE( args.BCheckArgCount( 4 ) && args.BCheckMaxArgs( 4 ) );
	EXPECT_FALSE( args.BCheckArgCount( 5 ) || args.BCheckMaxArgs( 3 ) );
	EXPECT_EQ( spew.Take(),
		"Incorrect number of arguments.  5 arguments required, 4 were given.\nToo many arguments. 3 arguments at most." );
}

/*
 * Tests the store that keeps settings in sectioned text files, one for the installation and others
 * for each user. Values are set through a client's interface, saved on a timer, by a flush or when
 * the client ends, and then checked in the file, in a new process or through another client. A
 * user's store passes installation settings on to a store owned by the engine, so several tests
 * flush the two separately. The later tests cover what must not lose data: shared files, damaged
 * files, kills and a full disk.
 */
#include "clientdll/cm/cminterface.h"
#include "core1/KeyValues.h"
#include "core1/utlbuffer.h"
#include "tests/clientdll/engine/config/configstorefixture.h"
#include "tests/support/saveunderway.h"

#include <chrono>
#include <random>
#include <unistd.h>

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::HasSubstr;

namespace
{
class ConfigStore : public CConfigStoreWorld
{};

std::string InstallFile()
{
	return BasePath( "config/config.vdf" );
}

// The call returns the number of bytes it delivered, and 0 when it refuses the record, so a
// refusal becomes an empty string.
std::string Unmarked( IClientConfigStore &store, EConfigStore eStore, const char *pchKey, int cubRoom = 2000 )
{
	std::string str( cubRoom, '\0' );
	str.resize( store.GetBinaryWatermarked( eStore, pchKey, str.data(), cubRoom ) );
	return str;
}

// Gives each announcement as store number and path, such as "3:news" for a change in the local
// store, and removes it from the queue.
std::vector< std::string > TakeChangedRoots( CClient &client )
{
	std::vector< std::string > vecRoots;
	for ( const ConfigStoreChanged_t &changed : client.TakeAll< ConfigStoreChanged_t >() )
		vecRoots.push_back( std::to_string( changed.m_eConfigStore ) + ':' + changed.m_szRootOfChanges );
	return vecRoots;
}

// RepeatedPath( 3 ) is "d/d/d".
std::string RepeatedPath( int cNames )
{
	std::string strPath = "d";
	while ( --cNames > 0 )
		strPath += "/d";
	return strPath;
}

// Strings that the file's syntax could mistake for something else.
const char *const k_rgpchAwkward[] = { "say \"hi\" {", "}", "C:\\new\\table\\", "two\r\nlines\t", "// not a comment",
	"[$WINDOWS]", "#include", "0012", "99999999999", "\xC3\xBC\x01" };

std::string KeyNamed( std::string strName )
{
	// Slashes of either kind would split the name into sections, and a trailing one would make the
	// key invalid. "C:\new\table\" becomes "awkward/C:newtable".
	std::erase_if( strName, []( char ch ) { return ch == '/' || ch == '\\'; } );
	return "awkward/" + strName;
}
}  // namespace

TEST_F( ConfigStore, ValuesOfEveryKindComeBackInTheNextProcess )
{
	RunHostProcess( [] {
		CClient client = LoggedOn();
		IClientConfigStore &store = StoreOf( client );
		for ( EConfigStore eStore : { k_eInstall, k_eLocal } )
		{
			// The number depends on the store, so a value that ended up in the wrong file is
			// noticed: k_eLocal is 3 and gets INT32_MIN + 2.
			EXPECT_TRUE( store.SetInt( eStore, "a\\b\\int", INT32_MIN + eStore - 1 ) );
			EXPECT_TRUE( store.SetUint64( eStore, "a/b/big", UINT64_MAX - 1 ) );
			EXPECT_TRUE( store.SetFloat( eStore, "a/float", -2.5f ) );
			// Written as hex these bytes are 1234, which a reader of the file could take for a
			// number.
			EXPECT_TRUE( store.SetBinary( eStore, "a/digits", "\x12\x34", 2 ) );
			EXPECT_TRUE( store.SetBinary( eStore, "a/bytes", RandomBytes( 1024 ).data(), 1024 ) );
			// The largest size allowed: the record adds 8 bytes to the value, and 1016 + 8 is the
			// limit of 1024 for binary data.
			EXPECT_TRUE( store.SetBinaryWatermarked( eStore, "a/marked", RandomBytes( 1016 ).data(), 1016 ) );
			// 256 names is the deepest path accepted; the next test shows that 257 is refused.
			EXPECT_TRUE( store.SetInt( eStore, RepeatedPath( 256 ).c_str(), 256 ) );
			for ( std::string str : k_rgpchAwkward )
				EXPECT_TRUE( store.SetString( eStore, KeyNamed( str ).c_str(), str.c_str() ) );
		}
	} );

	CClient client = LoggedOn();
	IClientConfigStore &store = StoreOf( client );
	for ( EConfigStore eStore : { k_eInstall, k_eLocal } )
	{
		// Keys match regardless of case and of the kind of slash.
		EXPECT_EQ( store.GetInt( eStore, "A/B/Int", 0 ), INT32_MIN + eStore - 1 );
		EXPECT_EQ( store.GetUint64( eStore, "a\\b\\big", 0 ), UINT64_MAX - 1 );
		EXPECT_EQ( store.GetFloat( eStore, "a/float", 0 ), -2.5f );
		std::string strBytes( 1024, '\0' );
		EXPECT_EQ( store.GetBinary( eStore, "a/bytes", strBytes.data(), 1024 ), 1024u );
		// The comparison relies on RandomBytes giving the same bytes for the same length in both
		// processes.
		EXPECT_EQ( strBytes, RandomBytes( 1024 ) );
		// With too little room the call still returns the full size, and copies as much as fits.
		EXPECT_EQ( store.GetBinary( eStore, "a/digits", strBytes.data(), 1 ), 2u );
		EXPECT_EQ( strBytes[0], '\x12' );
		EXPECT_EQ( Unmarked( store, eStore, "a/marked" ), RandomBytes( 1016 ) );
		EXPECT_EQ( store.GetInt( eStore, RepeatedPath( 256 ).c_str(), 0 ), 256 );
		for ( std::string str : k_rgpchAwkward )
			EXPECT_EQ( store.GetString( eStore, KeyNamed( str ).c_str(), "(missing)" ), str );
	}

	// Only the owner may read or write the files.
	for ( const std::string &strPath : { InstallFile(), UserFile( "localconfig.vdf" ) } )
		EXPECT_EQ( fs::status( strPath ).permissions(), fs::perms( 0600 ) ) << strPath;
	EXPECT_THAT( ReadWholeFile( InstallFile() ), testing::StartsWith( "\"InstallConfigStore\"" ) );
}

TEST_F( ConfigStore, RefusesWhatItsFileCouldNotHold )
{
	CClient client = CClient::Local();
	IClientConfigStore &store = StoreOf( client );
	ASSERT_TRUE( store.SetInt( k_eInstall, "keep/me", 1 ) );
	// Gives the timed save a chance to run, so strBefore is the file as saved.
	Advance( 0.5 );
	const std::string strBefore = ReadWholeFile( InstallFile() );

	const std::string strTooDeep = RepeatedPath( 257 );
	// A key needs at least one name, no empty name anywhere and at most 256 levels.
	for ( const char *pchKey : { (const char *)NULL, "", "/", "keep/", "keep\\", "/keep", "keep//me", strTooDeep.c_str() } )
	{
		EXPECT_FALSE( store.SetString( k_eInstall, pchKey, "x" ) ) << pchKey;
		EXPECT_FALSE( store.SetInt( k_eInstall, pchKey, 2 ) ) << pchKey;
		EXPECT_FALSE( store.RemoveKey( k_eInstall, pchKey ) ) << pchKey;
	}
	// One character over the limit for strings. Binary data takes two hex digits a byte, so 1024
	// bytes fill the same 2048 characters and 1025 are too many; with a watermark, 1017 + 8 is one
	// too many as well.
	const std::string strLong( 2049, 'x' );
	EXPECT_FALSE( store.SetString( k_eInstall, "long", strLong.c_str() ) );
	EXPECT_FALSE( store.SetBinary( k_eInstall, "long", strLong.data(), 1025 ) );
	EXPECT_FALSE( store.SetBinaryWatermarked( k_eInstall, "long", strLong.data(), 1017 ) );
	EXPECT_FALSE( store.SetBinaryWatermarked( k_eInstall, "long", strLong.data(), 2049 ) );

	// A save after the refused calls would also write out anything they had left in memory.
	ASSERT_TRUE( store.SetInt( k_eInstall, "keep/me", 1 ) );
	Advance( 0.5 );
	EXPECT_EQ( ReadWholeFile( InstallFile() ), strBefore );
	// Skipping the first character leaves 2048, the longest string accepted.
	EXPECT_TRUE( store.SetString( k_eInstall, "long", strLong.c_str() + 1 ) );
	// No bytes at all is a valid value, and the pointer may then be NULL.
	EXPECT_TRUE( store.SetBinary( k_eInstall, "empty", NULL, 0 ) );

	CSpewCapture spew;
	// A store number out of range returns the caller's default.
	EXPECT_EQ( store.GetInt( EConfigStore( 4 ), "keep/me", 7 ), 7 );
	EXPECT_FALSE( store.SetString( k_EConfigStoreInvalid, "keep/me", "x" ) );
	EXPECT_THAT( spew.Take(), HasSubstr( "attempting to initialize unhandled configstore" ) );
}

// Sections above 16 children are indexed. The sizes lie on both sides of that.
TEST_F( ConfigStore, SectionsOfAnySizeAreListedReplacedAndRemoved )
{
	OnStore( CClient::Local(), []( CConfigStore &store ) {
		// All sizes run in one store, each after the previous section was removed, so the last one
		// is small again after a section of 500.
		for ( int cKeys : { 3, 16, 17, 18, 500, 2 } )
		{
			auto Key = []( int i ) { return "friends/Id" + std::to_string( i ) + "/name"; };
			// Added from the highest number down, so that Id0 comes last: the listing keeps the
			// order of insertion.
			for ( int i = cKeys - 1; i >= 0; i-- )
				ASSERT_TRUE( store.SetInt( k_eInstall, Key( i ).c_str(), i ) );
			// The same key in other case replaces the value of Id1 and must not add a child, so
			// the count below stays cKeys.
			ASSERT_TRUE( store.SetInt( k_eInstall, "FRIENDS/ID1/NAME", -1 ) );

			EXPECT_EQ( store.GetSubKeyCount( k_eInstall, "friends" ), cKeys );
			EXPECT_STREQ( store.GetSubKeyName( k_eInstall, "friends", cKeys - 1 ), "Id0" );
			EXPECT_EQ( store.GetSubKeyName( k_eInstall, "friends", cKeys ), nullptr );
			EXPECT_EQ( store.GetSubKeyName( k_eInstall, "friends", -1 ), nullptr );
			// For three keys the expected values are 0, -1, 2 and then -9, the default for the key
			// that was never set.
			for ( int i = 0; i <= cKeys; i++ )
				EXPECT_EQ( store.GetInt( k_eInstall, Key( i ).c_str(), -9 ), i == cKeys ? -9 : i == 1 ? -1 : i );
			EXPECT_TRUE( store.GetBool( k_eInstall, Key( 1 ).c_str(), true ) );
			EXPECT_FALSE( store.GetBool( k_eInstall, Key( 0 ).c_str(), true ) );

			EXPECT_TRUE( store.RemoveKey( k_eInstall, "friends" ) );
			EXPECT_FALSE( store.RemoveKey( k_eInstall, Key( 0 ).c_str() ) );
			// The removed section reads as empty text, not as the default.
			EXPECT_STREQ( store.GetString( k_eInstall, "friends", "(missing)" ), "" );
			EXPECT_EQ( store.GetSubKeyCount( k_eInstall, "friends" ), 0 );
		}
	} );
}

TEST_F( ConfigStore, ASerializedKeyIsCopiedOnlyIfItFits )
{
	OnStore( CClient::Local(), []( CConfigStore &store ) {
		store.SetInt( k_eInstall, "app/a", 7 );
		store.SetInt( k_eInstall, "other", 8 );
		// Without a buffer the call returns the size needed.
		int32 cub = store.GetKeySerialized( k_eInstall, "app", NULL, 0 );
		std::string strBytes( cub, '*' );
		EXPECT_EQ( store.GetKeySerialized( k_eInstall, "app", strBytes.data(), cub - 1 ), cub );
		// One byte short, the buffer gets only a leading zero byte; the rest keeps its asterisks.
		EXPECT_EQ( strBytes, '\0' + std::string( cub - 1, '*' ) );

		EXPECT_EQ( store.GetKeySerialized( k_eInstall, "app", strBytes.data(), cub ), cub );
		CUtlBuffer buf( strBytes.data(), cub, CUtlBuffer::READ_ONLY );
		KeyValues app( "" );
		ASSERT_TRUE( app.ReadAsBinary( buf, 0, true ) );
		EXPECT_EQ( app.GetInt( "a" ), 7 );
		// The sibling "other" must not be serialized along with "app".
		EXPECT_EQ( app.GetNextKey(), nullptr );
		EXPECT_EQ( store.GetKeySerialized( k_eInstall, "missing", strBytes.data(), cub ), 0 );
	} );
}

TEST_F( ConfigStore, AWatermarkedValueIsScrambledCheckedAndBoundToItsAccount )
{
	// With these numbers the keystream of account 1001, which is 15 modulo 17, is 16 ^ 1, 32 ^ 2, 48 ^ 3.
	AddSetting( "@WatermarkStep", "16" );
	AddSetting( "@WatermarkTable", "2,3,0,0,0,0,0,0,0,0,0,0,0,0,0,0,1" );
	// The settings are added before either client logs on.
	Service( "account bob" );
	CClient alice = LoggedOn(), bob = LoggedOn( "bob" );
	IClientConfigStore &store = StoreOf( alice );

	// Two little-endian words, 1 and 4, and two bytes that do not fill a word.
	const std::string strValue( "\x01\0\0\0\x04\0\0\0xy", 10 );
	ASSERT_TRUE( store.SetBinaryWatermarked( k_eLocal, "v", strValue.data(), 10 ) );
	std::string strRecord = store.GetString( k_eLocal, "v", "" );
	// The words are scrambled as 1 ^ 0x11 = 0x10 and 4 ^ 0x22 = 0x26, while "xy" stays readable as
	// 7879. The last word is 5 ^ 0x33 = 0x36, and 5 is what 1 and 4 give, whether added or xored.
	EXPECT_EQ( strRecord, "010000001000000026000000787936000000" );
	EXPECT_EQ( Unmarked( store, k_eLocal, "v", 10 ), strValue );
	// A buffer one byte too small gets nothing, unlike GetBinary, which fills what it can.
	EXPECT_EQ( Unmarked( store, k_eLocal, "v", 9 ), "" );

	// The identical record under another account is refused.
	StoreOf( bob ).SetString( k_eLocal, "v", strRecord.c_str() );
	EXPECT_EQ( Unmarked( StoreOf( bob ), k_eLocal, "v" ), "" );
	for ( char chDamage : { 'f', '?' } )
	{
		// This digit belongs to the first scrambled word. 'f' is valid hex but changes the value,
		// while '?' is no hex digit at all.
		strRecord[10] = chDamage;
		store.SetString( k_eLocal, "v", strRecord.c_str() );
		EXPECT_EQ( Unmarked( store, k_eLocal, "v" ), "" );
	}

	// In the installation's store a record is not bound to the account, so bob can read what alice
	// wrote.
	ASSERT_TRUE( store.SetBinaryWatermarked( k_eInstall, "v", strValue.data(), 10 ) );
	EXPECT_EQ( Unmarked( StoreOf( bob ), k_eInstall, "v" ), strValue );
}

TEST_F( ConfigStore, ChangesAreSavedAndAnnouncedTogether )
{
	CClient client = LoggedOn();
	// Logging on may change settings itself. Those are saved and their callbacks dropped, so only
	// the changes below are counted.
	Settle();
	StoreOf( client ).FlushToDisk( false );
	client.TakeCallbackIDs();

	const struct
	{
		std::vector< const char * > m_vecKeys;
		// The store number and the longest common start of the changed keys. It is compared by
		// character, not by name: 10 and 11 share "apps\1", and "news" is the start of
		// "newsletter".
		const char *m_pchAnnounced;
	} rgCases[] = {
		{ { "apps\\10\\a", "apps\\10\\b", "apps\\11" }, "3:apps\\1" },
		{ { "news", "newsletter" }, "3:news" },
		{ { "x", "y/a", "y/b" }, "3:" },
	};
	// Counts up over all cases, so every set is a real change and the last number cannot stem from
	// an earlier save.
	int nValue = 7000;
	for ( const auto &test : rgCases )
	{
		// All keys change within one call on the engine, so no timed save can fall between them
		// and split the announcement.
		OnStore( client, [&]( CConfigStore &store ) {
			for ( const char *pchKey : test.m_vecKeys )
				store.SetInt( k_eLocal, pchKey, ++nValue );
		} );
		Advance( 0.5 );
		EXPECT_THAT( TakeChangedRoots( client ), ElementsAre( test.m_pchAnnounced ) );
		EXPECT_THAT( ReadWholeFile( UserFile( "localconfig.vdf" ) ), HasSubstr( std::to_string( nValue ) ) );
	}

	// The roaming store has not reached the cloud, so it stays unsaved. That is no new change.
	StoreOf( client ).SetInt( k_eRoaming, "x", 1 );
	// In the second round x is still unsaved, yet only the change to y may be announced.
	for ( const char *pchAnnounced : { "2:x", "3:y" } )
	{
		Advance( 0.5 );
		EXPECT_THAT( TakeChangedRoots( client ), ElementsAre( pchAnnounced ) );
		StoreOf( client ).SetInt( k_eLocal, "y", ++nValue );
	}
}

TEST_F( ConfigStore, AccountsThatTakeTurnsOnOneUserKeepTheirOwnSettings )
{
	const CTavokID idBob( std::stoull( Service( "account bob" ) ) );
	CClient client = LoggedOn();
	StoreOf( client ).SetString( k_eLocal, "who", "alice" );
	client.LogOff();

	client.LogOn( "bob" );
	// The default shows that bob does not see alice's value.
	EXPECT_STREQ( StoreOf( client ).GetString( k_eLocal, "who", "nobody" ), "nobody" );
	StoreOf( client ).SetString( k_eLocal, "who", "bob" );
	client.LogOff();

	// An anonymous logon in between must not disturb the stored settings of the named accounts.
	client.LogOnAnonymously();
	client.LogOff();
	client.LogOn( "alice" );
	EXPECT_STREQ( StoreOf( client ).GetString( k_eLocal, "who", "nobody" ), "alice" );
	client.LogOff();

	// In offline mode a host names the account by its id alone.
	client.Utils().SetOfflineMode( true );
	client.User().LogOn( false, idBob );
	EXPECT_STREQ( StoreOf( client ).GetString( k_eLocal, "who", "nobody" ), "bob" );
}

TEST_F( ConfigStore, WithSavingDisabledOnlyTheUsersOwnStoresStayOffTheDisk )
{
	CClient client = LoggedOn();
	OnStore( client, []( CConfigStore &store ) {
		// The engine's own store, through which the user's store handles k_eInstall.
		CConfigStore &engineStore = GTavokEngine().GetConfigStore();
		EXPECT_TRUE( store.SetInt( k_eInstall, "old", 1 ) );
		EXPECT_TRUE( engineStore.FlushToDisk( true ) );
		EXPECT_TRUE( store.FlushToDisk( true ) );

		store.SetDiskSaveEnabled( false );
		EXPECT_EQ( store.GetInt( k_eInstall, "old", 0 ), 1 );
		EXPECT_TRUE( store.SetInt( k_eInstall, "new", 2 ) );
		// Disabling the user's store does not stop the engine's, so the installation setting is
		// still saved.
		EXPECT_TRUE( engineStore.FlushToDisk( true ) );
		EXPECT_EQ( engineStore.GetInt( k_eInstall, "new", 0 ), 2 );

		CSpewCapture spew;
		EXPECT_TRUE( store.SetInt( k_eLocal, "unsaved", 3 ) );
		EXPECT_FALSE( store.FlushToDisk( false ) );
		EXPECT_THAT( spew.Take(), HasSubstr( "m_bDisableDiskSave on beta or public" ) );
		EXPECT_EQ( store.GetInt( k_eLocal, "unsaved", 0 ), 3 );

		store.SetDiskSaveEnabled( true );
		// Enabling saving again discards what was changed in the meantime, instead of writing it
		// late.
		EXPECT_FALSE( store.IsSet( k_eLocal, "unsaved" ) );
	} );
}

TEST_F( ConfigStore, TheLastUserToLeaveSavesTheSettingsOfTheInstallation )
{
	HTavokPipe hPipe = 0;
	HTavokUser hUser = CClient::Engine().CreateLocalUser( &hPipe, k_EAccountTypeIndividual );
	CClient::Engine().GetIClientConfigStore( hUser, hPipe, "" )->SetInt( k_eInstall, "x", 4711 );
	// Nothing has flushed the store, so the file holds 4711 only if releasing the last user saves
	// it. The pipe is closed after the check so that it cannot be the cause.
	CClient::Engine().ReleaseUser( hPipe, hUser );
	EXPECT_THAT( ReadWholeFile( InstallFile() ), HasSubstr( "4711" ) );
	CClient::Engine().BReleaseTavokPipe( hPipe );
}

// The other process has read the file before, as a game with an engine of its own does.
TEST_F( ConfigStore, ProcessesThatShareAFileKeepEachOthersChanges )
{
	WriteWholeFile( InstallFile(), R"("InstallConfigStore" { "a" { "ours" "1" "theirs" "1" "both" "1" "gone" { "x" "1" } }
		"logins" { "old" "1" } })" );
	CClient client = CClient::Local();
	IClientConfigStore &store = StoreOf( client );
	// Loads the file, which gives the store the state against which both sides' changes are later
	// told apart.
	EXPECT_EQ( store.GetInt( k_eInstall, "a/theirs", 0 ), 1 );

	// The other process changes "theirs" and "both", adds "b" and replaces the login, while this
	// one changes "ours" and "both" and removes "gone".
	const CSaveUnderWay theirs( InstallFile(),
		R"("InstallConfigStore" { "a" { "ours" "1" "theirs" "2" "both" "2" "gone" { "x" "2" } } "b" "2"
		"logins" { "new" "2" } })" );
	store.SetInt( k_eInstall, "a/ours", 3 );
	store.SetInt( k_eInstall, "a\\both", 3 );
	EXPECT_TRUE( store.RemoveKey( k_eInstall, "a/gone" ) );
	OnEngine( [] { EXPECT_TRUE( GTavokEngine().GetConfigStore().FlushToDisk( false ) ); } );

	// The first round reads the merged values in memory. The flush with true at its end makes the
	// second round read them from the file.
	for ( bool bReloaded : { false, true } )
	{
		EXPECT_EQ( store.GetInt( k_eInstall, "a/ours", 0 ), 3 ) << bReloaded;
		EXPECT_EQ( store.GetInt( k_eInstall, "a/theirs", 0 ), 2 ) << bReloaded;
		// Where both sides changed a key, this process wins, as it does for "gone", which the
		// other one had altered. "logins/old" was untouched here, so the other side's removal
		// counts.
		EXPECT_EQ( store.GetInt( k_eInstall, "a/both", 0 ), 3 ) << bReloaded;
		EXPECT_FALSE( store.IsSet( k_eInstall, "a/gone/x" ) ) << bReloaded;
		EXPECT_EQ( store.GetInt( k_eInstall, "b", 0 ), 2 ) << bReloaded;
		EXPECT_EQ( store.GetInt( k_eInstall, "logins/new", 0 ), 2 ) << bReloaded;
		EXPECT_FALSE( store.IsSet( k_eInstall, "logins/old" ) ) << bReloaded;
		OnEngine( [] { GTavokEngine().GetConfigStore().FlushToDisk( true ); } );
	}
}

TEST_F( ConfigStore, ADamagedFileIsNeverOverwrittenAndIsReadOnceRepaired )
{
	// Both closing braces are missing; the repair below adds just these.
	const std::string strDamaged = "\"InstallConfigStore\" { \"a\" { \"x\" \"1\" ";
	WriteWholeFile( InstallFile(), strDamaged );
	CSpewCapture spew;
	CClient client = CClient::Local();
	IClientConfigStore &store = StoreOf( client );
	EXPECT_EQ( store.GetInt( k_eInstall, "a/x", 5 ), 5 );
	// A change is refused while the file cannot be read, because saving it would replace the
	// damaged contents.
	EXPECT_FALSE( store.SetInt( k_eInstall, "a/y", 2 ) );
	EXPECT_FALSE( store.SetBinaryWatermarked( k_eInstall, "a/z", "1234", 4 ) );
	OnEngine( [] { GTavokEngine().GetConfigStore().FlushToDisk( true ); } );
	EXPECT_EQ( ReadWholeFile( InstallFile() ), strDamaged );

	WriteWholeFile( InstallFile(), strDamaged + "} }" );
	// The same client picks up the repaired file without a restart. The section then has one
	// child, so the refused a/y was not kept in memory.
	EXPECT_EQ( store.GetInt( k_eInstall, "a/x", 5 ), 1 );
	OnStore( client, []( CConfigStore &store ) { EXPECT_EQ( store.GetSubKeyCount( k_eInstall, "a" ), 1 ); } );
}

TEST_F( ConfigStore, ATemporaryFileTakesThePlaceOfAMissingOneOnly )
{
	// config.vdf itself is absent, so its temporary file is adopted. For localconfig.vdf both
	// exist, and the real file's 3 wins over 2.
	WriteWholeFile( InstallFile() + ".tmp", "\"InstallConfigStore\" { \"x\" \"1\" }" );
	WriteWholeFile( UserFile( "localconfig.vdf.tmp" ), "\"UserLocalConfigStore\" { \"x\" \"2\" }" );
	WriteWholeFile( UserFile( "localconfig.vdf" ), "\"UserLocalConfigStore\" { \"x\" \"3\" }" );
	CSpewCapture spew;
	CClient client = LoggedOn();
	EXPECT_EQ( StoreOf( client ).GetInt( k_eInstall, "x", 0 ), 1 );
	EXPECT_EQ( StoreOf( client ).GetInt( k_eLocal, "x", 0 ), 3 );
	EXPECT_THAT( spew.Take(), HasSubstr( "config.vdf while loading config store, renaming and attempting load" ) );
}

TEST_F( ConfigStore, ARefusedAnonymousLogonLeavesAFileThatParses )
{
	// The service answers the logon with result 5, which the client reports as
	// k_EResultInvalidPassword.
	Service( "on ClientLogon reply ClientLogOnResponse 1=5" );
	RunHostProcess( [] {
		CClient client = CClient::Local();
		StoreOf( client ).SetInt( k_eInstall, "Software/Zorvo/Tavok/Accounts/alice/n", 42 );
		client.BeginLogOnAnonymously();
		EXPECT_EQ( client.WaitFor< TavokServerConnectFailure_t >().m_eResult, k_EResultInvalidPassword );
	} );
	// A file that no longer parses would give the default 0 here.
	EXPECT_EQ( StoreOf( CClient::Local() ).GetInt( k_eInstall, "Software/Zorvo/Tavok/Accounts/alice/n", 0 ), 42 );
}

// Each life checks that both files hold one whole generation of values, no older than the last that was reported as saved.
TEST_F( ConfigStore, FilesAreWholeAfterAKillAtAnyMoment )
{
	// Runs in a process of its own and never returns; the parent ends it with a kill. nReported is
	// the generation that the previous life reported as saved, 0 for the first, when the missing
	// files read as 0 too.
	auto Life = []( int nReported ) {
		constexpr int k_cKeys = 200;
		auto Key = []( int i ) { return "generation/" + std::to_string( i ); };
		CClient client = CClient::Local();
		OnStore( client, [&]( CConfigStore &store ) {
			CTavokID idAlice( 1001, k_EUniverseBeta, k_EAccountTypeIndividual );
			// Gives the user an account without a logon, so that the local store has an owner.
			GTavokEngine().FindUser( client.GetUser() )->GetCMInterface().SetTavokID( idAlice );

			bool bWhole = true;
			for ( EConfigStore eStore : { k_eInstall, k_eLocal } )
			{
				int nFirst = store.GetInt( eStore, Key( 0 ).c_str(), 0 );
				// One key that differs from the first means a file of mixed generations, and a
				// first value below nReported means a lost save.
				for ( int i = 0; i < k_cKeys; i++ )
					bWhole &= nFirst >= nReported && store.GetInt( eStore, Key( i ).c_str(), 0 ) == nFirst;
			}

			for ( int nGeneration = nReported + 1;; nGeneration++ )
			{
				// Alternates between the stores: i = 0 and 1 set key 0 in the local and then the
				// installation's store, i = 2 and 3 set key 1.
				for ( int i = 0; i < k_cKeys * 2; i++ )
					store.SetInt( i % 2 ? k_eInstall : k_eLocal, Key( i / 2 ).c_str(), nGeneration );
				// The two files belong to different stores, so each needs its own flush.
				bool bSaved = store.FlushToDisk( false ) && GTavokEngine().GetConfigStore().FlushToDisk( false );
				// Only the first generation is reported. The loop then goes on saving, so that the
				// kill can hit a write.
				if ( nGeneration == nReported + 1 )
					TellParent( bWhole && bSaved ? "whole" : "broken" );
			}
		} );
	};

	// 200 lives, but after 20 only as many as a slow machine or build manages in a minute.
	const auto end = std::chrono::steady_clock::now() + std::chrono::minutes( 1 );
	// Seeded by default, so the sequence of delays is the same in every run.
	std::mt19937 random;
	for ( int iLife = 0; iLife < 20 || ( iLife < 200 && std::chrono::steady_clock::now() < end ); iLife++ )
	{
		CHostProcess host( Life, iLife );
		ASSERT_EQ( host.Hear(), "whole" ) << "life " << iLife;
		// Up to 5 milliseconds, during which the child keeps saving.
		usleep( random() % 5000 );
		host.Kill();
	}
}

TEST_F( ConfigStore, AFullDiskKeepsTheOldFileAndTheChangeIsSavedLater )
{
	// Declared before the client, so the disk outlives it.
	CSmallDisk disk;
	// The link must be there before the client first uses the directory, so that its files land on
	// the small disk.
	fs::create_directory_symlink( disk.Path(), BasePath( "config" ) );
	CClient client = CClient::Local();
	auto BSetAndSave = []( const char *pchValue ) {
		bool bSaved = false;
		OnEngine( [&] {
			CConfigStore &store = GTavokEngine().GetConfigStore();
			bSaved = store.SetString( k_eInstall, "x", pchValue ) && store.FlushToDisk( false );
		} );
		return bSaved;
	};

	ASSERT_TRUE( BSetAndSave( "old value" ) );
	const std::string strOld = ReadWholeFile( InstallFile() );
	disk.Fill();
	EXPECT_FALSE( BSetAndSave( "new value" ) );
	// The failed save must not have touched the existing file.
	EXPECT_EQ( ReadWholeFile( InstallFile() ), strOld );

	fs::remove( disk.Path( "filler" ) );
	// No new change or flush is made: the store itself has to try again once there is room.
	Advance( 10 );
	const std::string strNew = ReadWholeFile( InstallFile() );
	EXPECT_THAT( strNew, HasSubstr( "new value" ) );

	disk.Fill();
	EXPECT_FALSE( BSetAndSave( "lost value" ) );
	CSpewCapture spew;
	// With the disk still full, the last attempt at shutdown fails as well. It is reported, and
	// the file keeps the previous value.
	client.Release();
	EXPECT_THAT( spew.Take(), HasSubstr( "Saving local config store failed during shutdown" ) );
	EXPECT_EQ( ReadWholeFile( InstallFile() ), strNew );
}

/*
 * Exercises the registry that keeps values in one text file under the home directory, from text
 * form and limits to saving, threads, full disks and killed processes. RunWithHome gives the code
 * under test a home, and the file is often compared byte for byte with what FileWith builds. The
 * saving mode is state that the tests steer: a change is saved at once until RegistryRunFrame is
 * first called, then waits for a later frame, and RegistryShutdown saves, drops what is in memory
 * and returns to saving at once.
 */
#include "common/settings/registry.h"
#include "core0/plattime.h"
#include "core0/validator.h"
#include "core1/KeyValues.h"
#include "public/core1/utlstring.h"
#include "tests/support/bytes.h"
#include "tests/support/matchers.h"
#include "tests/support/ownhome.h"
#include "tests/support/process.h"
#include "tests/support/spewcapture.h"
#include "tests/support/trialsize.h"

#include <filesystem>
#include <random>
#include <sys/resource.h>
#include <thread>

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using testing::HasSubstr;
using testing::Not;

static constexpr ERegKeyRoot k_eUser = k_ERegKeyRootCurrentUser;
static constexpr const char *k_pchMissing = "(missing)";

static std::string Get( const char *pchKey, const char *pchValueName )
{
	// Longer than the longest value the registry takes, 65535 characters, so nothing is cut here.
	// Each thread has its own buffer because the thread test calls this from four at once, and the
	// text is copied into the result before the next call reuses it.
	static thread_local char s_rgchValue[70000];
	return BGetRegistryValueStr( k_eUser, pchKey, pchValueName, s_rgchValue, sizeof( s_rgchValue ) ) ? s_rgchValue : k_pchMissing;
}

static bool BSet( const char *pchKey, const char *pchValueName, const std::string &strValue )
{
	return BSetRegistryValueStr( k_eUser, pchKey, pchValueName, strValue.c_str() );
}

// A file whose key "K" holds the one value "V".
static std::string FileWith( const std::string &strValue )
{
	return "\"Registry\"\n{\n\t\"HKCU\"\n\t{\n\t\t\"K\"\n\t\t{\n\t\t\t\"V\"\t\t\"" + strValue + "\"\n\t\t}\n\t}\n}\n";
}

class Registry : public testing::Test
{
protected:
	std::string OnDisk() const { return ReadWholeFile( m_strFile ); }

	// As another process would, in a later second than all before.
	void WriteLater( const std::string &strText ) const
	{
		WriteWholeFile( m_strFile, strText );
		fs::last_write_time( m_strFile, fs::last_write_time( m_strFile ) + 1h );
	}

	CTempDir m_home;
	std::string m_strFile = m_home.Path( ".tavok/registry.vdf" );
	std::string m_strOlderFile = m_home.Path( "Tavok/registry.vdf" );
};

TEST_F( Registry, WritesEachKindOfValueInItsTextForm )
{
	RunWithHome( m_home, [&] {
		CRegistryDefault registryDefault;
		IRegistryInterface &registry = registryDefault;
		EXPECT_TRUE( registry.BSetValueStr( k_ERegKeyRootLocalMachine, "A\\B", "Path", "C:\\new\\" ) );
		EXPECT_TRUE( registry.BSetValueUint( k_ERegKeyRootLocalMachine, "a/b", "Number", 0xFFFFFFFF ) );
		// With no value name, the last part of the key names the value, so Bin lands directly
		// under its root. The 57 bytes encode to 76 characters: 54 bytes fill a line of 72, the
		// other 3 give AAAA on a line of its own.
		EXPECT_TRUE( registry.BSetValueBin( k_ERegKeyRootClasses, "Bin", NULL, Bytes( std::string( 57, '\0' ) ), 57 ) );
	} );
	EXPECT_EQ( OnDisk(),
		"\"Registry\"\n{\n\t\"HKLM\"\n\t{\n\t\t\"A\"\n\t\t{\n\t\t\t\"B\"\n\t\t\t{\n"
		"\t\t\t\t\"Path\"\t\t\"C:\\new\\\"\n\t\t\t\t\"Number\"\t\t\"4294967295\"\n\t\t\t}\n\t\t}\n\t}\n"
		"\t\"HKCR\"\n\t{\n\t\t\"Bin\"\t\t\"" +
			std::string( 72, 'A' ) + "\nAAAA\n\"\n\t}\n}\n" );

	RunWithHome( m_home, [&] {
		char rgchPath[5];
		// Room for four characters and the terminator, so the read is cut to C:\n, which here is a
		// backslash and an n: backslashes are stored and read as they are.
		uint32 unNumber = 0;
		EXPECT_TRUE( BGetRegistryValueStr( k_ERegKeyRootLocalMachine, "A/B", "path", rgchPath, sizeof( rgchPath ) ) );
		EXPECT_STREQ( rgchPath, "C:\\n" );
		EXPECT_TRUE( BGetRegistryValueStr( k_ERegKeyRootLocalMachine, "A/B", "Path", NULL, 0 ) );
		EXPECT_TRUE( BGetRegistryValueUint( k_ERegKeyRootLocalMachine, "A\\B", "Number", &unNumber ) );
		EXPECT_EQ( unNumber, 0xFFFFFFFF );
		EXPECT_EQ( Get( "A\\B", "Path" ), k_pchMissing );

		CValidator validator;
		ValidateRegistry( validator );
	} );
}

TEST_F( Registry, EmptyTextAndZeroReadAsMissing )
{
	RunWithHome( m_home, [&] {
		EXPECT_TRUE( BSet( "K", "Empty", "" ) );
		EXPECT_TRUE( BSet( "K", "Word", "word" ) );
		// This is 2 to the power of 32, whose low 32 bits are zero, so as a number it counts as
		// zero and reads as missing.
		EXPECT_TRUE( BSet( "K", "HighBits", "4294967296" ) );
		EXPECT_TRUE( BSetRegistryValueUint( k_eUser, "K", "Zero", 0 ) );
		EXPECT_EQ( Get( "K", "Empty" ), k_pchMissing );
		for ( const char *pchName : { "Empty", "Word", "HighBits", "Zero", "Unknown" } )
		{
			// A missing number still returns true and leaves the output alone. Starting from 7
			// tells that apart from a zero written into it.
			uint32 unValue = 7;
			EXPECT_TRUE( BGetRegistryValueUint( k_eUser, "K", pchName, &unValue ) );
			EXPECT_EQ( unValue, 7u ) << pchName;
		}
	} );
}

TEST_F( Registry, BinaryValuesOfAnyLengthComeBackFromTheFile )
{
	RunWithHome( m_home, [&] {
		std::vector< uint8 > vecRead( 50000 );
		// The lengths cover each remainder of the three-byte groups and both sides of a full line
		// of 54 bytes. 48000 bytes become 64000 characters and 889 line breaks, just under the
		// string limit of 65535.
		for ( uint32 cubData : { 0, 1, 2, 3, 53, 54, 55, 108, 48000 } )
		{
			std::string strData = RandomBytes( cubData );
			EXPECT_TRUE( BSetRegistryValueBin( k_eUser, "K", "V", Bytes( strData ), cubData ) );
			RegistryShutdown();
			uint32 cubRead = cubData;
			EXPECT_TRUE( BGetRegistryValueBin( k_eUser, "K", "V", vecRead.data(), &cubRead ) ) << cubData;
			EXPECT_EQ( AsString( vecRead.data(), cubRead ), strData );
		}

		CSpewCapture spew;
		// The value left by the loop has 48000 bytes, so room for 10 is too little and the read
		// fails instead of cutting, unlike a string read.
		uint32 cubRead = 10;
		EXPECT_FALSE( BGetRegistryValueBin( k_eUser, "K", "V", NULL, &cubRead ) );
		EXPECT_FALSE( BGetRegistryValueBin( k_eUser, "K", "Unknown", vecRead.data(), &cubRead ) );
		EXPECT_FALSE( BGetRegistryValueBin( k_eUser, "K", "V", vecRead.data(), &cubRead ) );
	} );
}

TEST_F( Registry, DeletesAKeyWithAllBelowIt )
{
	RunWithHome( m_home, [&] {
		BSet( "K\\Sub\\Deep", "V", "gone" );
		BSet( "K", "V", "stays" );
		EXPECT_TRUE( BRegistryKeyExists( k_eUser, "K/Sub" ) );
		EXPECT_TRUE( BDeleteRegistryKey( k_eUser, "K\\Sub" ) );
		EXPECT_FALSE( BRegistryKeyExists( k_eUser, "K/Sub" ) );
		EXPECT_FALSE( BDeleteRegistryKey( k_eUser, "K\\Sub" ) );
		EXPECT_TRUE( BRegistryKeyExists( k_eUser, NULL ) );
		EXPECT_FALSE( BRegistryKeyExists( k_ERegKeyRootClasses, NULL ) );
	} );
	EXPECT_EQ( OnDisk(), FileWith( "stays" ) );
}

TEST_F( Registry, CutsLongPaths )
{
	RunWithHome( m_home, [&] {
		// Root, key and value name are joined and cut at 254 characters. The key gets 246 of them
		// (254 - 5 - 3), so abX and abY both end as ab, while aY fits whole and stays distinct.
		std::string strKey( 254 - strlen( "HKCU/" ) - strlen( "/ab" ), 'k' );
		EXPECT_TRUE( BSet( strKey.c_str(), "abX", "one" ) );
		EXPECT_EQ( Get( strKey.c_str(), "abY" ), "one" );
		EXPECT_EQ( Get( strKey.c_str(), "aY" ), k_pchMissing );
	} );
}

TEST_F( Registry, RefusesWhatWouldDamageTheFileOrItsNeighbours )
{
	WriteWholeFile( m_strFile, FileWith( "old" ) );
	RunWithHome( m_home, [&] {
		// HKCU/K/ and the 246 letters make 253 characters, so the cut at 254 falls right behind
		// the next slash and leaves a key with an empty last part.
		std::string strCutAtSlash = "K/" + std::string( 246, 'k' ) + "/more";
		for ( const char *pchKey :
			{ "", "K/", "K\\", "/K", "K\\\\L", "K\"", "\x7FK", strCutAtSlash.c_str(), (const char *)NULL } )
		{
			SCOPED_TRACE( pchKey ? pchKey : "NULL" );
			EXPECT_FALSE( BSet( pchKey, "V", "new" ) );
			EXPECT_FALSE( BSetRegistryValueUint( k_eUser, pchKey, NULL, 1 ) );
			EXPECT_FALSE( BSetRegistryValueBin( k_eUser, pchKey, "V", Bytes( "x" ), 1 ) );
			EXPECT_FALSE( BDeleteRegistryKey( k_eUser, pchKey ) );
		}
		for ( const char *pchName : { "", "V/", "/V", "V\" \"x" } )
			EXPECT_FALSE( BSet( "K", pchName, "new" ) ) << pchName;

		// A quote inside the value would close its text in the file and turn the rest into further
		// entries, so the whole set is refused.
		EXPECT_FALSE( BSet( "K", "V", "x\" \"Injected\" \"1" ) );
		EXPECT_FALSE( BSet( "K", "V", "a\x7Fz" ) );
		EXPECT_FALSE( BSet( "K", "V", std::string( 65536, 'x' ) ) );
		// 49000 bytes encode to 65336 characters plus 908 line breaks, 66244 in all, which is over
		// the limit although the bytes alone are not.
		EXPECT_FALSE( BSetRegistryValueBin( k_eUser, "K", "V", Bytes( RandomBytes( 49000 ) ), 49000 ) );
		EXPECT_EQ( Get( "K", "V" ), "old" );
		EXPECT_TRUE( BRegistryKeyExists( k_eUser, "K/" ) );
		EXPECT_EQ( OnDisk(), FileWith( "old" ) );
	} );
}

TEST_F( Registry, GivesBackEveryOtherCharacterAndTheLongestString )
{
	RunWithHome( m_home, [&] {
		std::string strAll = "// {} [$X360] ";
		for ( int ch = 1; ch < 256; ch++ )
			strAll += ch == '"' || ch == 0x7F ? 'x' : ch;
		// Fills up to the longest length accepted with backslashes, so one also stands right
		// before the closing quote, where an escaping parser would swallow it.
		strAll.resize( 65535, '\\' );
		EXPECT_TRUE( BSet( "} [$X360]", "#include {\n", strAll ) );
		RegistryShutdown();
		EXPECT_EQ( Get( "} [$X360]", "#include {\n" ), strAll );
	} );
}

TEST_F( Registry, ReportsUnknownRootsAndWhatThePlatformLacks )
{
	RunWithHome( m_home, [&] {
		CSpewCapture spew;
		EXPECT_FALSE( BSetRegistryValueUint( ERegKeyRoot( 3 ), "K", "V", 1 ) );
		EXPECT_FALSE( BRegistryKeyExists( ERegKeyRoot( -1 ), NULL ) );
		EXPECT_THAT( spew.Take(), HasSubstr( "Assertion Failed: Unhandled eRegKeyRoot passed into HKeyGet" ) );
		EXPECT_FALSE( CRegistryDefault().BDeleteValue( k_eUser, "K", "V" ) );
		EXPECT_THAT( spew.Take(), HasSubstr( "Assertion Failed: !\"Implement me\"" ) );
	} );
	EXPECT_FALSE( fs::exists( m_strFile ) );
}

TEST_F( Registry, UnderTheMainLoopSavesAtMostOnceASecond )
{
	RunWithHome( m_home, [&] {
		Plat_MoveClocks( 0, 0 );
		BSet( "K", "V", "at once" );
		RegistryRunFrame();
		BSet( "K", "V", "first" );
		RegistryRunFrame();
		EXPECT_EQ( Get( "K", "V" ), "first" );
		EXPECT_EQ( OnDisk(), FileWith( "at once" ) );

		// A second later the next frame may save again. It writes first, and the change made right
		// after has to wait its turn once more.
		Plat_MoveClocks( 0, 1 );
		RegistryRunFrame();
		BSet( "K", "V", "second" );
		RegistryRunFrame();
		EXPECT_EQ( OnDisk(), FileWith( "first" ) );

		RegistryShutdown();
		EXPECT_EQ( OnDisk(), FileWith( "second" ) );
		BSet( "K", "V", "at once again" );
		RegistryRunFrame();
		BSet( "K", "V", "lost at exit" );
	} );
	EXPECT_EQ( OnDisk(), FileWith( "at once again" ) );
}

TEST_F( Registry, AnotherProcessesFileWinsOverWaitingChanges )
{
	RunWithHome( m_home, [&] {
		RegistryRunFrame();
		BSet( "K", "Waiting", "ours" );
		// The next read notices the new file and loads it in place of what is in memory, dropping
		// the unsaved change instead of merging the two.
		WriteWholeFile( m_strFile, FileWith( "theirs" ) );
		EXPECT_EQ( Get( "K", "V" ), "theirs" );
		EXPECT_EQ( Get( "K", "Waiting" ), k_pchMissing );

		fs::remove( m_strFile );
		EXPECT_EQ( Get( "K", "V" ), "theirs" );
	} );
}

TEST_F( Registry, ASaveOverAFileThatWasNeverReadIsReported )
{
	RunWithHome( m_home, [&] {
		RegistryRunFrame();
		BSet( "K", "V", "ours" );
		WriteWholeFile( m_strFile, FileWith( "theirs" ) );
		CSpewCapture spew;
		// No read came between the other process's write and this save, so ours replaces theirs,
		// and the message is the one sign of the loss.
		RegistryShutdown();
		EXPECT_THAT( spew.Take(), HasSubstr( "on disk registry has changed and is marked dirty - we're about to lose data." ) );
	} );
	EXPECT_EQ( OnDisk(), FileWith( "ours" ) );
}

TEST_F( Registry, ADamagedFileStartsItEmptyAndIsReplaced )
{
	WriteWholeFile( m_strFile, "\"Other\" { \"HKCU\" { \"K\" { \"Half\" \"1\"" );
	RunWithHome( m_home, [&] {
		CSpewCapture spew;
		RegistryRunFrame();
		BSet( "K", "V", "new" );
		EXPECT_EQ( Get( "K", "Half" ), k_pchMissing );
		RegistryShutdown();
		EXPECT_THAT( spew.Take(), Not( HasSubstr( "about to lose data" ) ) );
	} );
	EXPECT_EQ( OnDisk(), FileWith( "new" ) );
}

TEST_F( Registry, AFileThatCouldNotBeReadForAMomentIsNotLost )
{
	auto WithoutDescriptors = []( auto body ) {
		rlimit before;
		getrlimit( RLIMIT_NOFILE, &before );
		// The soft limit alone drops to zero; keeping the hard limit lets an ordinary user raise
		// it again afterwards. Until then each attempt to open a file fails.
		const rlimit none = { 0, before.rlim_max };
		ASSERT_EQ( setrlimit( RLIMIT_NOFILE, &none ), 0 );
		body();
		setrlimit( RLIMIT_NOFILE, &before );
	};
	WriteWholeFile( m_strFile, FileWith( "old" ) );
	RunWithHome( m_home, [&] {
		// An ordinary use first: the sanitizer needs descriptors to check a class that it meets for the first time.
		BSet( "K", "V", "old" );
		RegistryShutdown();

		CSpewCapture spew;
		// The file exists but cannot be opened, so the registry must not take it for empty: saving
		// Unsaved alone would wipe out V.
		WithoutDescriptors( [] { BSet( "K", "Unsaved", "1" ); } );
		RegistryShutdown();
		EXPECT_EQ( Get( "K", "V" ), "old" );

		RegistryShutdown();
		// A failed load answers with missing for this call and is not remembered, so the next read
		// tries the file again and finds the value.
		WithoutDescriptors( [] { EXPECT_EQ( Get( "K", "V" ), k_pchMissing ); } );
		EXPECT_EQ( Get( "K", "V" ), "old" );

		// Nor does a change that waits for the main loop take the place of all that was not read.
		RegistryShutdown();
		RegistryRunFrame();
		WithoutDescriptors( [] { BSet( "K", "Waiting", "1" ); } );
		RegistryShutdown();
	} );
	EXPECT_EQ( OnDisk(), FileWith( "old" ) );
}

TEST_F( Registry, ANewFileIsPrivateAndAnExistingOneKeepsItsModeAndLink )
{
	RunWithHome( m_home, [&] { BSet( "K", "V", "new" ); } );
	EXPECT_EQ( fs::status( m_strFile ).permissions(), fs::perms( 0600 ) );

	std::string strTarget = m_home.Path( "shared.vdf" );
	fs::rename( m_strFile, strTarget );
	fs::permissions( strTarget, fs::perms( 0664 ) );
	fs::create_symlink( strTarget, m_strFile );
	RunWithHome( m_home, [&] { BSet( "K", "V", "linked" ); } );
	EXPECT_TRUE( fs::is_symlink( m_strFile ) );
	EXPECT_EQ( ReadWholeFile( strTarget ), FileWith( "linked" ) );
	EXPECT_EQ( fs::status( strTarget ).permissions(), fs::perms( 0664 ) );
}

TEST_F( Registry, IsWrittenInPlaceWhereItsFolderIsLocked )
{
	constexpr uid_t k_uidNobody = 65534;
	// Longer than what replaces it, so a write in place that did not shorten the file would leave
	// a tail behind.
	WriteWholeFile( m_strFile, FileWith( "old and longer" ) );
	fs::permissions( m_strFile, fs::perms( 0666 ) );
	fs::permissions( m_home.Path(), fs::perms( 0755 ) );
	fs::permissions( m_home.Path( ".tavok" ), fs::perms( 0555 ) );
	RunWithHome( m_home, [&] {
		uid_t uid = geteuid();
		ASSERT_EQ( seteuid( uid == 0 ? k_uidNobody : uid ), 0 );  // no folder is locked to root
		BSet( "K", "V", "new" );
		ASSERT_EQ( seteuid( uid ), 0 );
	} );
	fs::permissions( m_home.Path( ".tavok" ), fs::perms( 0755 ) );
	EXPECT_EQ( OnDisk(), FileWith( "new" ) );
}

TEST_F( Registry, TakesOverAnOlderClientsFileOnce )
{
	WriteWholeFile( m_strFile, FileWith( "current" ) );
	WriteWholeFile( m_strOlderFile, FileWith( "older" ) );
	RunWithHome( m_home, [&] {
		// The older client's file wins over the current one and is then renamed to .old. The
		// second run therefore finds nothing to take over and keeps the value set since.
		EXPECT_EQ( Get( "K", "V" ), "older" );
		BSet( "K", "V", "since" );
	} );
	RunWithHome( m_home, [&] { EXPECT_EQ( Get( "K", "V" ), "since" ); } );
	EXPECT_EQ( ReadWholeFile( m_strOlderFile + ".old" ), FileWith( "older" ) );

	fs::remove_all( m_home.Path( "Tavok" ) );
	// Now both paths lead to the same file, which must not be mistaken for an older client's and
	// moved away.
	fs::create_directory_symlink( ".tavok", m_home.Path( "Tavok" ) );
	RunWithHome( m_home, [&] { EXPECT_EQ( Get( "K", "V" ), "since" ); } );
}

TEST_F( Registry, ThreadsLoseNoneOfEachOthersValues )
{
	RunWithHome( m_home, [&] {
		// The threads are joined when their vector goes out of scope, so EachOf returns after all
		// 200 calls are done and the shutdown between the two rounds cannot overlap them.
		auto EachOf = []( auto Visit ) {
			std::vector< std::jthread > vecThreads;
			for ( const char *pchKey : { "A", "B", "C", "D" } )
			{
				vecThreads.emplace_back( [=] {
					for ( int i = 0; i < 50; i++ )
						Visit( pchKey, std::to_string( i ) );
				} );
			}
		};
		EachOf( []( const char *pchKey, const std::string &strName ) { BSet( pchKey, strName.c_str(), pchKey + strName ); } );
		RegistryShutdown();
		EachOf( []( const char *pchKey, const std::string &strName ) {
			EXPECT_EQ( Get( pchKey, strName.c_str() ), pchKey + strName );
		} );
	} );
}

TEST( RegistryOnAFullDisk, KeepsTheOldFileAndSavesOnceThereIsRoom )
{
	CSmallDisk home;
	std::string strFile = home.Path( ".tavok/registry.vdf" );
	WriteWholeFile( strFile, FileWith( "old" ) );
	home.Fill();
	RunWithHome( home, [&] {
		CSpewCapture spew;
		BSet( "K", "V", "new" );
		Plat_MoveClocks( 0, 1 );
		RegistryRunFrame();
		EXPECT_EQ( spew.Take(), "Failed to write registry file " + strFile + "\n" );
		EXPECT_EQ( Get( "K", "V" ), "new" );
		EXPECT_EQ( ReadWholeFile( strFile ), FileWith( "old" ) );
		EXPECT_EQ( OutputOf( "ls " + home.Path( ".tavok" ) ), "registry.vdf\n" );

		fs::remove( home.Path( "filler" ) );
		Plat_MoveClocks( 0, 1 );
		RegistryRunFrame();
		EXPECT_EQ( ReadWholeFile( strFile ), FileWith( "new" ) );
	} );
}

TEST( RegistryOnAFullDisk, LeavesAnOlderClientsFileForLater )
{
	CSmallDisk home;
	WriteWholeFile( home.Path( "Tavok/registry.vdf" ), FileWith( "older" ) );
	home.Fill();
	RunWithHome( home, [] { EXPECT_EQ( Get( "K", "V" ), k_pchMissing ); } );
	fs::remove( home.Path( "filler" ) );
	RunWithHome( home, [] { EXPECT_EQ( Get( "K", "V" ), "older" ); } );
}

// The other program: for each line it is sent, it puts the file that the line names in the registry's place.
static constexpr const char *k_pchRewriter = R"(
import os, random, shutil, sys, time
registry = sys.argv[1]
for source in sys.stdin:
    time.sleep(random.uniform(0, 0.003))
    try:
        shutil.copyfile(source.strip(), registry + '.other')
        os.utime(registry + '.other', (0, time.time() + 2))
        os.rename(registry + '.other', registry)
    except OSError:
        pass
    print('done', flush=True)
)";

// Kills a host that does nothing but save, while this process reads the file and, every other time, a third
// replaces it. The one value is always a run of one letter, so a mixed file shows as well as a cut one.
// TAVOK_REGISTRY_KILLS=200 is the full size.
static void KillSavingHosts( const CTempDir &home )
{
	const int cKills = FromEnvironment( "TAVOK_REGISTRY_KILLS", 20 );
	constexpr size_t k_cchValue = 12000;
	const std::string strFile = home.Path( ".tavok/registry.vdf" );
	// Returns the letter the value consists of, or a null character when the file is cut, mixed or
	// otherwise not exact. The middle of the file lies inside the value, since the text around it
	// is short, and an empty file gives the null character as well.
	auto LetterOnDisk = [&] {
		std::string strText = ReadWholeFile( strFile );
		char chLetter = strText[strText.size() / 2];
		return strText == FileWith( std::string( k_cchValue, chLetter ) ) ? chLetter : '\0';
	};

	CTempDir elsewhere;
	WriteWholeFile( elsewhere.Path( "other" ), FileWith( std::string( k_cchValue, 'O' ) ) );
	WriteWholeFile( strFile, FileWith( std::string( k_cchValue, 'I' ) ) );
	CChildProcess rewriter( { k_pchPython, "-c", k_pchRewriter, strFile } );

	std::minstd_rand random;
	for ( int iKill = 0; iKill < cKills; iKill++ )
	{
		char chLetter = LetterOnDisk();
		CChildProcess host( { "/usr/bin/env", "HOME=" + home.Path(), BuiltPath( "registry_host" ) } );
		ASSERT_EQ( host.ReadLine(), std::string( k_cchValue, chLetter ) );

		// Hosts that never saved would pass all the rest.
		for ( int cWaits = 0; iKill == 0 && !islower( LetterOnDisk() ); cWaits++ )
		{
			ASSERT_LT( cWaits, 30000 );
			std::this_thread::sleep_for( 1ms );
		}

		bool bRewrite = iKill % 2;
		if ( bRewrite )
			rewriter.WriteLine( elsewhere.Path( "other" ) );
		// Less than 5 ms, from a generator with its default seed, so kills fall at scattered
		// moments of a save in the same sequence each run.
		auto timeKill = std::chrono::steady_clock::now() + std::chrono::microseconds( random() % 5000 );
		while ( std::chrono::steady_clock::now() < timeKill )
			ASSERT_TRUE( LetterOnDisk() ) << "before kill " << iKill;
		host.Kill();

		ASSERT_TRUE( LetterOnDisk() ) << "after kill " << iKill;
		// Waits until the rewriter is finished with this round. Otherwise its rename could land
		// between reading the letter and starting the host in the next round.
		if ( bRewrite )
			rewriter.ReadLine();
	}
}

TEST( RegistryUnderKill, TheFileIsAlwaysWhole )
{
	KillSavingHosts( CTempDir() );
}

// There is room for the file twice, but not three times: the two writers take it from each other.
TEST( RegistryUnderKill, TheFileIsAlwaysWholeOnASmallDisk )
{
	CSmallDisk home;
	WriteWholeFile( home.Path( "filler" ), std::string( 36 * 1024, 'x' ) );
	KillSavingHosts( home );
}

TEST( RegistryPaths, SplitIntoRootKeyAndValueName )
{
	// The expected text is root number, key and value name. The last backslash splits key from
	// name and slashes do not count; a lone part such as One serves as both, and a root with
	// nothing behind it is refused.
	const std::pair< const char *, const char * > rgCases[] = {
		{ "HKEY_CURRENT_USER\\Software\\Zorvo\\Tavok\\Offline", "1|Software\\Zorvo\\Tavok|Offline" },
		{ "hkey_local_machine\\A\\B", "0|A|B" },
		{ "HKLM\\A\\", "0|A|" },
		{ "HKEY_CLASSES_ROOT\\A/B\\C", "2|A/B|C" },
		{ "hkcr\\One", "2|One|One" },
		{ "HKCUX\\A\\B", "refused" },
		{ "HKCU\\", "refused" },
		{ "HKCU", "refused" },
	};
	ERegKeyRoot eRoot;
	char rgchKey[64], rgchName[64];
	for ( const auto &[pchPath, pchParts] : rgCases )
	{
		bool bParsed = BParseRegPath( pchPath, &eRoot, rgchKey, sizeof( rgchKey ), rgchName, sizeof( rgchName ) );
		EXPECT_STREQ( bParsed ? CFormatBuffer< 256 >( "%d|%s|%s", eRoot, rgchKey, rgchName ).Get() : "refused", pchParts );
	}

	EXPECT_TRUE( BParseRegPath( "HKCU\\A\\B", &eRoot, rgchKey, sizeof( rgchKey ), NULL, 0 ) );
	EXPECT_STREQ( rgchKey, "A\\B" );

	CSpewCapture spew;
	EXPECT_FALSE( BParseRegPath( NULL, &eRoot, rgchKey, sizeof( rgchKey ), NULL, 0 ) );
	EXPECT_THAT( spew.Take(), HasSubstr( "Assertion Failed: pchRegPath" ) );
}

TEST_F( Registry, NeverOverwritesAFileWhoseNamesFoundNoRoom )
{
	const std::string strFile = "Registry { HKCU { K { V old NeverSeenName precious } } }";
	WriteWholeFile( m_strFile, strFile );
	RunWithHome( m_home, [&] {
		CSpewCapture spew;
		// Interns the names that the test goes on using before the loop below fills the symbol
		// table. Of the file's names, NeverSeenName is then the one that finds no room, so the
		// file cannot be loaded whole.
		KeyValues known( "Registry", "HKCU/K/V", "" );
		for ( int i = 0; CKeyValuesSymbol( std::to_string( i ).c_str() ).Get() != 0; i++ )
			continue;

		// Saving now would drop precious, the value that could not be loaded, so both changes are
		// refused and the file stays.
		EXPECT_FALSE( BSet( "K", "V", "new" ) );
		EXPECT_FALSE( BDeleteRegistryKey( k_eUser, "K" ) );
		EXPECT_EQ( OnDisk(), strFile );

		WriteLater( FileWith( "readable" ) );
		EXPECT_TRUE( BSet( "K", "V", "new" ) );
	} );
	EXPECT_EQ( OnDisk(), FileWith( "new" ) );
}

/*
 * Tests how the roaming store reconciles changes made on this machine with a cloud copy, using a
 * cloud that is a plain folder. Changes made while the cloud is not current go to a set-aside file
 * in the user's folder. Once the cloud is current they are merged into its copy, and the set-aside
 * file disappears after the cloud has accepted the write. The fixture leaves such a file behind
 * for every test, which then starts a client in a chosen sync state and examines the store's
 * answers and both files.
 */
#include "recording/iclientremotestorage.h"
#include "tests/clientdll/engine/config/configstorefixture.h"

namespace fs = std::filesystem;
using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

namespace
{
// The fixture changes "both", removes "gone" and leaves "theirs" alone, so each key shows a
// different outcome of the merge.
constexpr char k_szInCloud[] = R"("UserRoamingConfigStore" { "apps" { "both" "cloud" "theirs" "cloud" "gone" "cloud" } })";

std::string CloudFile()
{
	return HomePath( "cloud/sharedconfig.vdf" );
}

std::string SetAsideFile()
{
	return UserFile( "sharedconfig.vdf" );
}

// Cloud storage in a folder.
class CFolderCloud final : public CRecordingIClientRemoteStorage
{
public:
	CFolderCloud() : CRecordingIClientRemoteStorage( m_otherCalls ) {}

	ERemoteStorageSyncState GetRemoteStorageSyncState( AppId_t ) override { return m_eState; }
	bool IsAppSyncInProgress( AppId_t ) override { return m_eState == k_ERemoteStorageSyncStateInProgress; }

	int32 GetFileSize( AppId_t, ERemoteStorageFileRoot, const char *pchFile ) override
	{
		// A missing file has size 0, the same as an empty one.
		return fs::exists( Path( pchFile ) ) ? fs::file_size( Path( pchFile ) ) : 0;
	}

	int32 FileRead( AppId_t, ERemoteStorageFileRoot, const char *pchFile, void *pvData, int32 cubData ) override
	{
		// The flag counts as 1 in the subtraction: with room for 100 bytes, a file of 100 bytes
		// yields 99. The store can notice this only by comparing the result with the size it asked
		// for.
		return ReadWholeFile( Path( pchFile ) ).copy( static_cast< char * >( pvData ), cubData - m_bReadsShort );
	}

	EResult FileWrite( AppId_t, ERemoteStorageFileRoot, const char *pchFile, const void *pvData, int32 cubData ) override
	{
		// A failed write leaves the old file untouched.
		if ( m_bWritesFail )
			return k_EResultFail;
		WriteWholeFile( Path( pchFile ), { static_cast< const char * >( pvData ), size_t( cubData ) } );
		return k_EResultOK;
	}

	bool GetQuota( AppId_t, uint32 *pcubTotal, uint32 *pcubAvailable ) override
	{
		*pcubTotal = 3000;
		*pcubAvailable = m_cubAvailable;
		return true;
	}

	// Atomic, so that a test can change these while a client is running.
	std::atomic< ERemoteStorageSyncState > m_eState = k_ERemoteStorageSyncStateUnknown;
	std::atomic< bool > m_bReadsShort = false;
	std::atomic< bool > m_bWritesFail = false;
	// 1000 of 3000 free means 2000 used, exactly two thirds. At 999 the use is 2001, which is over
	// that limit and brings the quota warning.
	std::atomic< uint32 > m_cubAvailable = 1000;

private:
	static std::string Path( const char *pchFile ) { return HomePath( "cloud/" ) + pchFile; }

	CRecorder m_otherCalls;
};

// One run of a client that has this cloud.
struct Run_t
{
	explicit Run_t( ERemoteStorageSyncState eState )
	{
		// The client is already logged on here. The state is set before the store receives the
		// cloud, so the store never sees a different one.
		m_cloud.m_eState = eState;
		OnStore( m_client, [&]( CConfigStore &store ) { store.SetRemoteStorage( &m_cloud ); } );
	}

	// The default tells an unset key from one whose value is empty.
	std::string Get( const char *pchKey ) const { return StoreOf( m_client ).GetString( k_eRoaming, pchKey, "(missing)" ); }
	bool BSet( const char *pchKey, const char *pchValue ) const
	{
		return StoreOf( m_client ).SetString( k_eRoaming, pchKey, pchValue );
	}

	// Declared before m_client and so destroyed after it: the store holds a pointer to this cloud
	// until the client has gone.
	CFolderCloud m_cloud;
	CClient m_client = LoggedOn();
};

// Every story begins after a run that has changed settings while the cloud was out of reach.
class RoamingConfigStore : public CConfigStoreWorld
{
protected:
	RoamingConfigStore()
	{
		WriteWholeFile( CloudFile(), k_szInCloud );
		// A separate process, so the tests find only what reached the disk and nothing in memory.
		RunHostProcess( [] {
			Run_t run( k_ERemoteStorageSyncStateUnknown );
			EXPECT_TRUE( run.BSet( "apps/both", "mine" ) );
			// The quotes must survive both the set-aside file and the merge into the cloud copy.
			EXPECT_TRUE( run.BSet( "apps/ours", "say \"mine\"" ) );
			EXPECT_TRUE( StoreOf( run.m_client ).RemoveKey( k_eRoaming, "apps/gone" ) );
			EXPECT_EQ( run.Get( "apps/both" ), "mine" );
			// Keys without a local change are still answered from the cloud's copy, even in this
			// state.
			EXPECT_EQ( run.Get( "apps/theirs" ), "cloud" );
		} );
		EXPECT_EQ( ReadWholeFile( CloudFile() ), k_szInCloud );
	}
};
}  // namespace

TEST_F( RoamingConfigStore, ChangesSetAsideAreMergedIntoTheCloudOnceItIsCurrent )
{
	RunHostProcess( [] {
		Run_t run( k_ERemoteStorageSyncStateInProgress );
		EXPECT_EQ( run.Get( "apps/both" ), "mine" );
		EXPECT_TRUE( run.BSet( "apps/later", "mine" ) );

		// The new copy has to be in place before the state changes, or the store could load the
		// old one as current.
		WriteWholeFile( CloudFile(), R"("UserRoamingConfigStore" { "apps" { "both" "new" "theirs" "new" "gone" "new" } })" );
		// Drops earlier callbacks, so that the one awaited below can only come from the merge.
		run.m_client.TakeCallbackIDs();
		run.m_cloud.m_eState = k_ERemoteStorageSyncStateSynchronized;
		EXPECT_EQ( run.Get( "apps/theirs" ), "new" );
		EXPECT_EQ( run.m_client.WaitFor< ConfigStoreChanged_t >().m_eConfigStore, k_eRoaming );
	} );
	EXPECT_FALSE( fs::exists( SetAsideFile() ) );

	// The set-aside file is gone, so these answers come from the cloud copy. Local changes win
	// over the cloud's "new", and untouched keys take the cloud's value.
	Run_t run( k_ERemoteStorageSyncStateSynchronized );
	EXPECT_EQ( run.Get( "apps/both" ), "mine" );
	EXPECT_EQ( run.Get( "apps/ours" ), "say \"mine\"" );
	EXPECT_EQ( run.Get( "apps/later" ), "mine" );
	EXPECT_EQ( run.Get( "apps/theirs" ), "new" );
	// The removal also beats the cloud's new value. A removed key reads as empty text, not as the
	// default.
	EXPECT_EQ( run.Get( "apps/gone" ), "" );
}

TEST_F( RoamingConfigStore, ACloudCopyThatCannotBeReadKeepsItsBytes )
{
	const std::string strSetAside = ReadWholeFile( SetAsideFile() );
	// Two ways to be unreadable: a good file that arrives one byte short, and a file that ends in
	// the middle.
	for ( bool bReadsShort : { true, false } )
	{
		const std::string strInCloud = bReadsShort ? k_szInCloud : R"("UserRoamingConfigStore" { "apps" { "theirs" )";
		WriteWholeFile( CloudFile(), strInCloud );
		RunHostProcess(
			[]( bool bReadsShort ) {
				CSpewCapture spew;
				Run_t run( k_ERemoteStorageSyncStateSynchronized );
				run.m_cloud.m_bReadsShort = bReadsShort;
				EXPECT_EQ( run.Get( "apps/theirs" ), "(missing)" );
				// With the cloud copy unread, a change is refused rather than saved over it, and
				// the older changes stay set aside.
				EXPECT_FALSE( run.BSet( "apps/later", "mine" ) );
			},
			bReadsShort );
		EXPECT_EQ( ReadWholeFile( CloudFile() ), strInCloud );
		EXPECT_EQ( ReadWholeFile( SetAsideFile() ), strSetAside );
	}
}

TEST_F( RoamingConfigStore, ChangesSetAsideStayUntilTheCloudHasTakenThem )
{
	fs::remove( CloudFile() );
	Run_t run( k_ERemoteStorageSyncStateUnknown );
	run.m_cloud.m_bWritesFail = true;
	run.m_client.Utils().SetOfflineMode( true );  // the local copy then counts as current
	EXPECT_EQ( run.Get( "apps/both" ), "mine" );
	// The cloud refuses the write, so the flush fails and the set-aside file remains the only copy
	// of the changes.
	EXPECT_FALSE( StoreOf( run.m_client ).FlushToDisk( false ) );
	EXPECT_TRUE( fs::exists( SetAsideFile() ) );

	CSpewCapture spew;
	run.m_cloud.m_bWritesFail = false;
	run.m_cloud.m_cubAvailable = 999;
	EXPECT_TRUE( StoreOf( run.m_client ).FlushToDisk( false ) );
	EXPECT_THAT( spew.Take(), HasSubstr( "TavokID [U:2:1001] consumed over 2/3 of quota." ) );
	EXPECT_THAT( ReadWholeFile( CloudFile() ), HasSubstr( "mine" ) );
	EXPECT_FALSE( fs::exists( SetAsideFile() ) );
}

TEST_F( RoamingConfigStore, WithoutCloudStorageChangesAddUpOverRunsAndUnloads )
{
	{
		CClient client = LoggedOn();
		EXPECT_TRUE( StoreOf( client ).SetString( k_eRoaming, "second", "2" ) );
		EXPECT_TRUE( StoreOf( client ).FlushToDisk( true ) );
		// No flush follows, so this value reaches the file only through the end of the client at
		// the closing brace.
		EXPECT_TRUE( StoreOf( client ).SetString( k_eRoaming, "third", "3" ) );
	}
	EXPECT_THAT( ReadWholeFile( SetAsideFile() ), AllOf( HasSubstr( "mine" ), HasSubstr( "second" ), HasSubstr( "third" ) ) );
}

TEST_F( RoamingConfigStore, ADamagedFileOfChangesIsLeftAloneAndTheCloudStillServes )
{
	const std::string strDamaged = R"("UserRoamingConfigStore" { "apps" { "both" "cut)";
	WriteWholeFile( SetAsideFile(), strDamaged );
	{
		CSpewCapture spew;
		Run_t run( k_ERemoteStorageSyncStateSynchronized );
		EXPECT_TRUE( run.BSet( "later", "mine" ) );
	}
	EXPECT_THAT( ReadWholeFile( CloudFile() ), AllOf( HasSubstr( "later" ), HasSubstr( "theirs" ), Not( HasSubstr( "cut" ) ) ) );
	EXPECT_EQ( ReadWholeFile( SetAsideFile() ), strDamaged );
}

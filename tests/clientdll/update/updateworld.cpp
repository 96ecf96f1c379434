/*
 * Publishes builds to the test service, drives a client through jobs on app 10, and reads back
 * which chunks were requested. A job is started by emptying the event queue, making the request
 * and enabling downloads; WaitForJob then reads state changes until the job has ended. The
 * functions rename, open and close are replaced for the whole process, so that a test can step in,
 * or cause an error, at one chosen file.
 */
#include "tests/clientdll/update/updateworld.h"

#include "core1/checksum_sha1.h"
#include "public/core1/utlstring.h"
#include "interfaces/iclientapps.h"
#include "public/callbacks/billing.h"

#include <atomic>
#include <dlfcn.h>
#include <fcntl.h>
#include <mutex>
#include <sstream>

namespace fs = std::filesystem;

std::string Chunks( std::initializer_list< unsigned > numbers )
{
	std::string strContents;
	for ( unsigned nNumber : numbers )
		strContents += RandomBytes( k_cubChunk, nNumber );
	return strContents;
}

Tree_t TreeOfChunks( unsigned cChunks )
{
	Tree_t tree;
	for ( unsigned nNumber = 1; nNumber <= cChunks; nNumber++ )
		tree["data"] += Chunks( { nNumber } );
	return tree;
}

std::string InstallPath( const std::string &strName )
{
	return BasePath( "tavokapps/common/app10" + ( strName.empty() ? "" : '/' + strName ) );
}

std::string ContentLogText()
{
	return ReadWholeFile( BasePath( "logs/content_log.txt" ) );
}

static std::mutex s_mutexRenameHook;
static std::function< void( const std::string &, const std::string & ) > s_fnRenameHook;

void OnRename( std::function< void( const std::string &, const std::string & ) > fnHook )
{
	const std::lock_guard lock( s_mutexRenameHook );
	s_fnRenameHook = std::move( fnHook );
}

// Takes the place of the C library's function in this program.
extern "C" int rename( const char *pchFrom, const char *pchTo ) noexcept
{
	// The hook is copied under the lock and called without it, so it may wait for long, or set
	// another hook, while other threads rename. A hook that has been replaced may therefore still
	// be running.
	std::unique_lock lock( s_mutexRenameHook );
	const auto fnHook = s_fnRenameHook;
	lock.unlock();
	if ( fnHook )
		fnHook( pchFrom, pchTo );
	// Calling rename here would lead back to this function. With AT_FDCWD on both sides, renameat
	// does the same.
	return renameat( AT_FDCWD, pchFrom, AT_FDCWD, pchTo );
}

namespace
{
// Springs once, for the path that it is set for.
class CTrap
{
public:
	void Set( const std::string &strEnding, int nError )
	{
		const std::lock_guard lock( m_mutex );
		m_strEnding = strEnding;
		m_nError = nError;
	}

	// Takes no lock, since each open and close in the program asks this. That is why the error is
	// atomic.
	bool BIsSet() const { return m_nError != 0; }

	// Returns an errno, or 0.
	int Spring( const std::string &strPath )
	{
		const std::lock_guard lock( m_mutex );
		// The exchange clears the error as it returns it, so of two threads with matching paths
		// only one sees the failure.
		return strPath.ends_with( m_strEnding ) ? m_nError.exchange( 0 ) : 0;
	}

private:
	std::mutex m_mutex;
	std::string m_strEnding;
	std::atomic< int > m_nError = 0;
};

CTrap s_trapOpen, s_trapClose;
}  // namespace

void FailOpen( const std::string &strEnding, int nError )
{
	s_trapOpen.Set( strEnding, nError );
}

void FailClose( const std::string &strEnding )
{
	s_trapClose.Set( strEnding, EDQUOT );
}

// These take the place of the C library's functions in this program. The thread sanitizer has to see the real calls.
extern "C" int open( const char *pchPath, int nFlags, ... )
{
	if ( const int nError = s_trapOpen.BIsSet() ? s_trapOpen.Spring( pchPath ) : 0 )
	{
		errno = nError;
		return -1;
	}

	va_list args;
	va_start( args, nFlags );
	// The caller passes a mode only with these flags, and reading an absent argument is undefined.
	// O_TMPFILE has several bits, one of them O_DIRECTORY, so all of them must be compared.
	const bool bCreates = nFlags & O_CREAT || ( nFlags & O_TMPFILE ) == O_TMPFILE;
	const int nMode = bCreates ? va_arg( args, int ) : 0;
	va_end( args );
	static const auto s_pfnOpen = reinterpret_cast< decltype( &open ) >( dlsym( RTLD_NEXT, "open64" ) );
	return s_pfnOpen( pchPath, nFlags, nMode );
}

extern "C" int close( int fd )
{
	static const auto s_pfnClose = reinterpret_cast< decltype( &close ) >( dlsym( RTLD_NEXT, "close" ) );
	int nError = 0;
	// close gets only a number, so the path comes from the link in /proc. Descriptors opened for
	// reading are left alone, or a reader of the same file could use up the trap.
	if ( s_trapClose.BIsSet() && ( fcntl( fd, F_GETFL ) & O_ACCMODE ) != O_RDONLY )
	{
		std::error_code ignored;
		nError = s_trapClose.Spring( fs::read_symlink( "/proc/self/fd/" + std::to_string( fd ), ignored ) );
	}
	if ( nError == 0 )
		return s_pfnClose( fd );

	// The terminating zero of the empty string replaces the first byte, so the size stays right
	// and only the contents are wrong.
	EXPECT_EQ( pwrite( fd, "", 1, 0 ), 1 );
	// The descriptor is really closed, so it does not leak, and errno is set afterwards because
	// this call may change it.
	s_pfnClose( fd );
	errno = nError;
	return -1;
}

CAppClient::CAppClient() : CClient( Local( k_EAccountTypeAnonUser ) )
{
	Apps().SetDownloadingEnabled( false );
	LogOnAnonymously();
	WaitFor< LicensesUpdated_t >();
}

void CAppClient::BeginInstall( bool bRetail )
{
	// Drops the events of earlier jobs, whose end WaitForJob would otherwise return at once.
	TakeAll< AppEventStateChange_t >();
	EXPECT_EQ( Apps().InstallApp( k_nApp, NULL, 0, bRetail ), k_EAppUpdateErrorNoError );
	Apps().SetDownloadingEnabled( true );
}

void CAppClient::BeginUpdate()
{
	// Downloads go off first, so that the new app info cannot set off a job whose events
	// BeginInstall would then throw away.
	Apps().SetDownloadingEnabled( false );
	TakeAll< AppInfoUpdateComplete_t >();
	EXPECT_TRUE( Get( &IClientEngine::GetIClientApps ).RequestAppInfoUpdate( &k_nApp, 1, true ) );
	WaitFor< AppInfoUpdateComplete_t >();
	BeginInstall();
}

EAppUpdateError CAppClient::Install()
{
	BeginInstall();
	return WaitForJob();
}

EAppUpdateError CAppClient::Update()
{
	BeginUpdate();
	return WaitForJob();
}

EAppUpdateError CAppClient::ValidateFiles()
{
	TakeAll< AppEventStateChange_t >();
	EXPECT_TRUE( Apps().StartValidatingApp( k_nApp ) );
	Apps().SetDownloadingEnabled( true );
	return WaitForJob();
}

void CAppClient::Uninstall( bool bRemoveInstallFolder )
{
	EXPECT_EQ( Apps().UninstallApp( k_nApp, bRemoveInstallFolder ), k_EAppUpdateErrorNoError );
	WaitForState( k_EAppStateUninstalled );
}

void CAppClient::ChooseBranch( const std::string &strBranch )
{
	using namespace std::string_literals;
	// The suffix s keeps the zero bytes inside the literals; as a plain C string the blob would
	// end at its first byte.
	const std::string strBlob = "\0config\0\1BetaKey\0"s + strBranch + "\0\10\10"s;
	Apps().SetDownloadingEnabled( false );
	EXPECT_TRUE( Apps().SetAppConfig( k_nApp, reinterpret_cast< const uint8 * >( strBlob.data() ), strBlob.size(), false ) );
}

EAppUpdateError CAppClient::WaitForJob()
{
	m_vecStates.clear();
	for ( ;; )
	{
		const AppEventStateChange_t change = WaitFor< AppEventStateChange_t >();
		m_vecStates.push_back( change.m_eNewState );
		// Nonzero when the running bit was set before and is clear now. Changes that keep or gain
		// the bit give 0, and the loop goes on.
		if ( change.m_eOldState & ~change.m_eNewState & k_EAppStateUpdateRunning )
			return change.m_eAppError;
	}
}

void CAppClient::WaitForState( uint32 unAnyOf )
{
	WaitUntil( [&] { return State() & unAnyOf; }, "the state " + std::to_string( unAnyOf ) );
}

void CAppClient::WaitForStagedBytes( uint64 cubStaged )
{
	AppUpdateProgress_s progress;
	// m_cbPhaseDone belongs to the current phase, so without the staging bit the bytes of another
	// phase could satisfy the wait.
	WaitUntil(
		[&] { return ( Apps().GetUpdateInfo( k_nApp, &progress ) & k_EAppStateStaging ) && progress.m_cbPhaseDone >= cubStaged; },
		"staged bytes" );
}

void CUpdateWorld::TearDown()
{
	if ( HasFailure() )
		fputs( ContentLogText().c_str(), stdout );
}

std::string CUpdateWorld::Publish( const Tree_t &tree, const std::string &strOptions )
{
	const CTempDir source;
	WriteTree( source.Path(), tree );
	return Service( "publish 10 \"" + source.Path() + "\" chunk-size=" + std::to_string( k_cubChunk ) + " " + strOptions );
}

// The last path component of each word.
static std::multiset< std::string > SplitDigests( const std::string &strWords )
{
	std::multiset< std::string > setDigests;
	std::istringstream words( strWords == "-" ? "" : strWords );
	// A path such as /depot/11/chunk/ab gives ab. Without a slash rfind returns npos, and npos + 1
	// is 0, so the whole word is kept.
	for ( std::string strWord; words >> strWord; )
		setDigests.insert( strWord.substr( strWord.rfind( '/' ) + 1 ) );
	return setDigests;
}

CUpdateWorld::Digests_t CUpdateWorld::ChunksOf( const std::string &strManifest )
{
	return SplitDigests( Service( "chunks " + strManifest ) );
}

CUpdateWorld::Digests_t CUpdateWorld::TakeFetchedChunks()
{
	const Digests_t digests = SplitDigests( Service( "http-paths /depot/*/chunk/*" ) );
	Service( "forget" );
	return digests;
}

CUpdateWorld::Digests_t CUpdateWorld::DigestsOf( std::initializer_list< unsigned > numbers )
{
	Digests_t digests;
	for ( unsigned nNumber : numbers )
	{
		const std::string strChunk = Chunks( { nNumber } );
		CSHA sha;
		SHA1( reinterpret_cast< const uint8 * >( strChunk.data() ), strChunk.size(), sha.m_rgubDigest );
		CUtlString strHex;
		strHex.BinaryToHex( false, sha.m_rgubDigest, k_cubSHA1Hash );
		digests.insert( strHex.Get() );
	}
	return digests;
}

void CUpdateWorld::HoldChunksAfter( int cChunks )
{
	m_cChunksBeforeHold = cChunks;
	// Forgetting the earlier requests makes index 0 in ReleaseChunks the first request after this
	// call.
	Service( "forget" );
	Service( "http /depot/*/chunk/* hold=1 after=" + std::to_string( cChunks ) );
}

CUpdateWorld::Digests_t CUpdateWorld::ReleaseChunks()
{
	Service( "http-clear" );
	std::string strPaths;
	// The paths come from the service's record, so call this before TakeFetchedChunks, which
	// erases it.
	for ( int i = 0; i < m_cChunksBeforeHold; i++ )
		strPaths += Service( "http-field /depot/*/chunk/* " + std::to_string( i ) + " target" ) + ' ';
	return SplitDigests( strPaths );
}

testing::AssertionResult CUpdateWorld::FetchedOnce( const Digests_t &digests )
{
	const Digests_t fetched = TakeFetchedChunks();
	for ( const std::string &strDigest : digests )
	{
		if ( fetched.count( strDigest ) != 1 )
			return testing::AssertionFailure() << strDigest << " was fetched " << fetched.count( strDigest ) << " times";
	}
	return testing::AssertionSuccess();
}

// The real client plays stories of the model (cloudmodel.py), and must end each session with what the model has.

#include "tests/clientdll/cloud/cloudfixture.h"

#include "public/callbacks/workshop.h"
#include "tests/support/trialsize.h"

#include <map>
#include <sstream>

#include <time.h>

namespace
{
constexpr AppId_t k_nFirstApp = 2000;  // each story has an app of its own
constexpr char k_szSave[] = "save";

// The model numbers contents. Each has another size, because a change must show in a file's size or time.
std::string SaveOf( int nContent )
{
	// Content 12 becomes "12" and ten dots, 12 characters in all, and content 1 is just "1", as
	// CreateApps puts it into the cloud. Never pass 0: the length would wrap around, and the
	// string's constructor would throw.
	std::string strSave = std::to_string( nContent );
	return strSave + std::string( nContent - strSave.size(), '.' );
}

// The inverse of SaveOf. Text without a leading number, such as "absent" or "deleted", gives 0,
// which stands for no save. Any other text must match its number exactly, so a cut or mixed file
// fails the test.
int ContentOf( const std::string &strSave )
{
	const int nContent = atoi( strSave.c_str() );
	EXPECT_TRUE( nContent == 0 || strSave == SaveOf( nContent ) ) << strSave;
	return nContent;
}

std::string AppPath( AppId_t nAppID, const std::string &strName )
{
	return BasePath( "userdata/1001/" + std::to_string( nAppID ) + "/" + strName );
}

// One story's events in one session, and what the model has at its end.
struct Part_t
{
	// The line "2 7 writes=3 ends: 3 3 1 ?" means session 2, app 2007 and two events. After the
	// colon come the contents in the cloud and on the disk, whether the client lists the file, and
	// its sync state. The colon and the blank after it are required.
	explicit Part_t( const std::string &strLine ) : m_strLine( strLine )
	{
		std::istringstream events( strLine.substr( 0, strLine.find( ':' ) ) );
		events >> m_nSession >> m_nAppID;
		m_nAppID += k_nFirstApp;
		for ( std::string strEvent; events >> strEvent; )
			m_vecEvents.push_back( strEvent );
		m_strExpected = strLine.substr( strLine.find( ':' ) + 2 );
		// Reads just the first of the expected numbers.
		m_nCloud = atoi( m_strExpected.c_str() );
	}

	std::string m_strLine, m_strExpected;
	int m_nSession, m_nCloud;
	AppId_t m_nAppID;
	std::vector< std::string > m_vecEvents;
};

std::vector< Part_t > ReadParts( const std::string &strLines )
{
	std::vector< Part_t > vecParts;
	std::istringstream lines( strLines );
	for ( std::string strLine; std::getline( lines, strLine ); )
		vecParts.emplace_back( strLine );
	return vecParts;
}

// A machine during one session. All stories have their first event, then all have their second one, and so on.
class CSession
{
public:
	CSession()
	{
		m_ui.LogOn( "alice" );
		m_ui.WaitFor< LicensesUpdated_t >();
	}

	// Plays many stories at once, so that one wait serves them all. As each has its own app, they
	// do not touch each other's files. The results are compared only after the last event of the
	// longest story.
	void Play( const std::vector< Part_t > &vecParts )
	{
		size_t cEvents = 0;
		for ( const Part_t &part : vecParts )
			cEvents = std::max( cEvents, part.m_vecEvents.size() );
		for ( size_t iEvent = 0; iEvent < cEvents; iEvent++ )
		{
			// The first pass begins the events, and the second answers conflicts. The wait between
			// them makes sure that the comparison has ended before a side is chosen.
			for ( bool bChoice : { false, true } )
			{
				for ( const Part_t &part : vecParts )
				{
					if ( iEvent < part.m_vecEvents.size() )
						Begin( part.m_nAppID, part.m_vecEvents[iEvent], bChoice );
				}
				WaitUntil( [&] { return !m_storage.IsAppSyncInProgress( 0 ); } );
			}
		}
		for ( const Part_t &part : vecParts )
			EXPECT_EQ( Describe( part ), part.m_strExpected ) << part.m_strLine;
	}

	// What a kill before the end of a synchronization leaves.
	void RestoreCacheFiles()
	{
		// The client has to go first, as it could otherwise write its cache file again over the
		// restored one. This makes m_storage unusable, so nothing may be played afterwards.
		m_ui.Release();
		for ( AppId_t nAppID : m_vecKilled )
			fs::rename( AppPath( nAppID, "before" ), AppPath( nAppID, "remotecache.vdf" ) );
	}

private:
	// Does one event of one story. Apart from sharing, it does not wait for the outcome; that is
	// left to Play.
	void Begin( AppId_t nAppID, const std::string &strEvent, bool bChoice )
	{
		// "writes=12" is split into the name "writes" and the content 12.
		const std::string strName = strEvent.substr( 0, strEvent.find( '=' ) );
		const int nContent = atoi( strEvent.c_str() + strName.size() + 1 );
		const std::string strPath = AppPath( nAppID, "remote/save" );
		// Compares only the beginning for the cloud's side, since this event can also end in
		// "_and_is_killed".
		const bool bKeepsLocal = strName == "keeps_local_files", bTakesCloud = strName.starts_with( "takes_cloud_files" );
		// Events that choose no side do nothing in the second pass, or they would be played twice.
		if ( bChoice )
		{
			if ( bKeepsLocal || bTakesCloud )
				m_storage.ResolveSyncConflict( nAppID, bKeepsLocal );
			return;
		}

		// No process is killed. The cache file is copied before the event, the event runs to its
		// end, and RestoreCacheFiles puts the copy back, so the saves are newer than the cache.
		// The copy fails if "before" exists, so an app can have one such event in a session.
		if ( strName.ends_with( "_and_is_killed" ) )
		{
			fs::copy( AppPath( nAppID, "remotecache.vdf" ), AppPath( nAppID, "before" ) );
			m_vecKilled.push_back( nAppID );
		}
		// Starting a game downloads and ending it uploads. The events about conflicts only compare
		// here, and an unknown name fails the test instead of being passed over.
		if ( strName.starts_with( "starts" ) )
			m_storage.SynchronizeApp( nAppID, true, false );
		else if ( strName.starts_with( "ends" ) )
			m_storage.SynchronizeApp( nAppID, false, true );
		else if ( bKeepsLocal || bTakesCloud || strName == "finds_another_file_in_conflict" )
			m_storage.EvaluateRemoteStorageSyncState( nAppID );
		else if ( strName == "writes" )
			m_storage.FileWrite( nAppID, k_eRoot, k_szSave, SaveOf( nContent ).data(), nContent );
		else if ( strName == "writes_without_telling_the_client" )
			WriteOldFile( strPath, nContent );
		else if ( strName == "deletes" )
			m_storage.FileDelete( nAppID, k_eRoot, k_szSave );
		else if ( strName == "forgets" )
			m_storage.FileForget( nAppID, k_eRoot, k_szSave );
		else if ( strName == "shares" )
			m_ui.WaitForResult< ShareFileResult_t >( m_storage.FileShare( nAppID, k_eRoot, k_szSave ) );
		else if ( strName == "loses_the_file" )
			fs::remove( strPath );
		else if ( strName == "changes_platforms" )
			ChangePlatforms( nAppID );
		else
			ADD_FAILURE() << "unknown event " << strEvent;
	}

	static void WriteOldFile( const std::string &strPath, int nContent )
	{
		WriteWholeFile( strPath, SaveOf( nContent ) );
		// Content 3 gets a time three hours ago, and content 5 one five hours ago. Such a file is
		// therefore older than a normal write, and each content has its own time as well as its
		// own size.
		fs::last_write_time( strPath, fs::file_time_type::clock::now() - std::chrono::hours( nContent ) );
	}

	void ChangePlatforms( AppId_t nAppID )
	{
		// Flips a single bit, so a second change restores the first setting.
		const int32 nPlatforms = m_storage.GetSyncPlatforms( nAppID, k_eRoot, k_szSave ) ^ k_ERemoteStoragePlatformWindows;
		EXPECT_TRUE( m_storage.SetSyncPlatforms( nAppID, k_eRoot, k_szSave, nPlatforms ) );
		// The event includes the upload, which carries the new setting to the cloud.
		m_storage.SynchronizeApp( nAppID, false, true );
	}

	// The first part is the cloud's, which the parent checks.
	std::string Describe( const Part_t &part )
	{
		const std::string strPath = AppPath( part.m_nAppID, "remote/save" );
		const int nDisk = fs::exists( strPath ) ? ContentOf( ReadWholeFile( strPath ) ) : 0;
		// A file that is not on the disk counts as unseen, whatever the client's list says.
		const bool bSeen = nDisk != 0 && m_storage.FileExists( part.m_nAppID, k_eRoot, k_szSave );
		const ERemoteFileSyncState eState = m_storage.EGetFileSyncState( part.m_nAppID, k_eRoot, k_szSave );

		// Copies the first number from the expected text, so that it cannot differ here, and
		// likewise copies each "?", which accepts any value. With "3 3 1 ?" expected and no file
		// on the disk, the result is "3 0 0 ?".
		std::istringstream expected( part.m_strExpected );
		std::string strResult, strExpected;
		expected >> strResult;
		for ( int nHere : { nDisk, int( bSeen ), int( eState ) } )
		{
			expected >> strExpected;
			strResult += " " + ( strExpected == "?" ? strExpected : std::to_string( nHere ) );
		}
		return strResult;
	}

	// Must stay above m_storage, which is obtained from it when the session is constructed.
	CClient m_ui = CClient::Global();
	IClientRemoteStorage &m_storage = m_ui.Get( &IClientEngine::GetIClientRemoteStorage );
	// The apps that have a copy of their cache file to be put back.
	std::vector< AppId_t > m_vecKilled;
};

// Checks the client against the model's output: creates the apps, plays each session in a process
// of its own, and compares the cloud after each. What is on the machines' disks carries over from
// session to session.
class CloudModel : public CCloudWorld
{
protected:
	void Play( const std::string &strArguments, const std::string &strStories = "" )
	{
		const std::string strScript = SourcePath( "tests/clientdll/cloud/cloudstories.py" );
		// The script's first line tells how each app begins, and each further line is one story's
		// part in one session.
		std::istringstream output(
			OutputOf( std::string( k_pchPython ) + " -B '" + strScript + "' " + strArguments, strStories ) );
		std::string strFirst, strLines;
		std::getline( output, strFirst );
		CreateApps( strFirst );

		// The map sorts by session number, so the sessions run in order even if the script prints
		// story by story.
		std::map< int, std::string > mapSessions;
		for ( std::string strLine; std::getline( output, strLine ); )
			mapSessions[atoi( strLine.c_str() )] += strLine + "\n";
		for ( const auto &[nSession, strSession] : mapSessions )
		{
			// Time stamps count seconds, and tell the changes of two machines apart.
			const time_t timeLastSession = time( NULL );
			WaitUntil( [=] { return time( NULL ) != timeLastSession; } );
			// The parts are handed over in a file because another process plays them.
			WriteWholeFile( HomePath( "session" ), strSession );
			RunHostProcess(
				[]( int iMachine, std::string strPath ) {
					// Even sessions belong to the first machine and odd ones to the second.
					UseMachine( iMachine == 0 ? "first" : "second" );
					CSession session;
					session.Play( ReadParts( ReadWholeFile( strPath ) ) );
					// Comes after Play has compared everything, because the client is gone
					// afterwards.
					session.RestoreCacheFiles();
				},
				nSession % 2, HomePath( "session" ) );
			// Looks at the cloud only after the session's process has ended. An absent or deleted
			// save counts as 0, as in the model.
			for ( const Part_t &part : ReadParts( strSession ) )
				EXPECT_EQ( ContentOf( AppFileInCloud( part.m_nAppID ) ), part.m_nCloud ) << part.m_strLine;
		}
	}

private:
	// What each story's app has at first: 0 is nothing, 1 a save, 2 a deleted one. The second file is in sync all the time.
	void CreateApps( const std::string &strFirst )
	{
		// The line "0 1 2" creates app 2000 without a save, 2001 with one and 2002 with a deleted
		// one.
		std::istringstream first( strFirst );
		std::string strApps;
		AppId_t nAppID = k_nFirstApp;
		for ( int nFirst; first >> nFirst; nAppID++ )
		{
			const std::string strApp = std::to_string( nAppID );
			Service( "app " + strApp + " ufs={ quota=1000000 maxnumfiles=10 }" );
			strApps += " " + strApp;
			Service( "cloud-put alice " + strApp + " other x" );
			if ( nFirst != 0 )
				Service( "cloud-put alice " + strApp + " save \"1\"" );
			// The save was put there just before, so the cloud knows of a deletion, which differs
			// from never having had the file.
			if ( nFirst == 2 )
				Service( "cloud-delete alice " + strApp + " save" );
		}
		// One package holds all the apps, so a single licence, given before the first logon,
		// covers every story.
		Service( "package 11 apps={" + strApps + " }" );
		Service( "licence alice 11" );
	}

	std::string AppFileInCloud( AppId_t nAppID )
	{
		return Service( "cloud-file alice " + std::to_string( nAppID ) + " save text" );
	}
};
}  // namespace

TEST_F( CloudModel, StoriesInWhichSavesWereOnceLostEndWell )
{
	// These stories are written out by hand, one on each line, and the script turns them into
	// sessions with their expected ends.
	Play( "", R"(a file in sync, A deletes, A ends, B keeps local files
a file in sync, A loses the file, B loses the file, A keeps local files
no file, A writes, A ends, A loses the file, B keeps local files
a file in sync, A forgets, B deletes, B ends, A keeps local files
a file in sync, A starts, B deletes, B ends, A ends, A keeps local files
no file, A writes, A keeps local files, B ends, A loses the file, B keeps local files
no file, A writes, A takes cloud files, A shares, A loses the file, A keeps local files
a file in sync, A writes, B deletes, A forgets, B ends, A starts
a file in sync, A loses the file, A keeps local files, A writes, A ends, B starts
an old deletion, A writes, A forgets, A ends, A reconnects, A starts
no file, A writes, A deletes, A takes cloud files
a file in sync, A deletes, A ends, B takes cloud files
a file in sync, A starts, A loses the file, A keeps local files
an old deletion, A writes, A deletes, A takes cloud files
a file in sync, A writes, B starts, B changes platforms, A starts
a file in sync, A deletes, B deletes, A ends, B starts
a file in sync, A forgets, B deletes, B ends, A takes cloud files
a file in sync, A deletes, B starts, B changes platforms, A starts
a file in sync, A starts, B deletes, B ends, A ends, A takes cloud files
a file in sync, A starts, A changes platforms, B writes without telling the client, B starts
a file in sync, A starts, A loses the file, A ends, A takes cloud files
a file in sync, A writes, A deletes, B deletes, B ends, A starts
a file in sync, A writes, A forgets, B starts, B changes platforms, A ends
a file in sync, A deletes, A ends, B ends, B writes, B starts
a file in sync, A deletes, A ends, B ends, B reconnects, B starts
a file in sync, A deletes, A ends, B ends, A hears no more of an old deletion, B starts
a file in sync, A deletes, A takes cloud files and is killed, A ends, B starts
a file in sync, A deletes, A takes cloud files and is killed, A deletes, A ends
a file in sync, A writes without telling the client, A shares, B starts
)" );
}

// The full size is TAVOK_CLOUD_STORIES=2000.
TEST_F( CloudModel, RandomStoriesEndAsInTheModel )
{
	// Passes only a number, so the script makes up that many stories itself; without the variable
	// it is 300.
	Play( std::to_string( FromEnvironment( "TAVOK_CLOUD_STORIES", 300 ) ) );
}

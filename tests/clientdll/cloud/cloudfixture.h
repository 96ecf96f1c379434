#pragma once

// What the stories about cloud storage share: the account "alice", who owns the game 10, and a player at a machine.

#include "clientdll/cloud/userremotestorage.h"
#include "clientdll/engine/tavokengine.h"
#include "clientdll/user/user.h"
#include "public/callbacks/billing.h"
#include "public/callbacks/cloud.h"
#include "tests/fixture/world.h"
#include "tests/support/matchers.h"
#include "tests/support/spewcapture.h"

#include <filesystem>

namespace fs = std::filesystem;
using testing::HasSubstr;

constexpr AppId_t k_nGame = 10;
constexpr AppId_t k_nOtherGame = 20;
constexpr AppId_t k_nClientApp = 900001;
constexpr ERemoteStorageFileRoot k_eRoot = k_ERemoteStorageFileRootDefault;

// A path in the game's folder of the first account: "remote/a.sav", "remotecache.vdf".
inline std::string GamePath( const std::string &strName )
{
	return BasePath( "userdata/1001/10/" + strName );
}

// A user interface that is logged on, and the game, whose cache is loaded.
class CPlayer
{
public:
	explicit CPlayer( const std::string &strAccount = "alice", bool bLoadCache = true )
	{
		LogOn( strAccount );
		if ( bLoadCache )
			Load();
	}

	IClientRemoteStorage &Storage() const { return m_game.Get( &IClientEngine::GetIClientRemoteStorage ); }
	IClientRemoteStorage *operator->() const { return &Storage(); }

	void LogOn( const std::string &strAccount )
	{
		m_ui.TakeCallbackIDs();
		m_ui.LogOn( strAccount );
		m_ui.WaitFor< LicensesUpdated_t >();
	}

	// The client asks for an app's file list once in a session, so this is how it learns of other machines.
	void Reconnect( const std::string &strAccount = "alice" )
	{
		m_ui.LogOff();
		LogOn( strAccount );
	}

	void WaitUntilIdle() const
	{
		WaitUntil( [&] { return !Storage().IsAppSyncInProgress( 0 ); }, "the end of the synchronization" );
	}

	void Load( AppId_t nAppID = k_nGame )
	{
		Storage().LoadLocalFileInfoCache( nAppID );
		WaitUntilIdle();
	}

	EResult Write( const std::string &strName, const std::string &strData, ERemoteStorageFileRoot eRoot = k_eRoot ) const
	{
		return Storage().FileWrite( 0, eRoot, strName.c_str(), strData.data(), strData.size() );
	}

	EResult WriteChunk( FileWriteStreamHandle_t hStream, const std::string &strData ) const
	{
		return Storage().FileWriteStreamWriteChunk( hStream, strData.data(), strData.size() );
	}

	std::string Read( const std::string &strName, ERemoteStorageFileRoot eRoot = k_eRoot ) const
	{
		if ( !Storage().FileExists( 0, eRoot, strName.c_str() ) )
			return "(missing)";
		std::string strData( Storage().GetFileSize( 0, eRoot, strName.c_str() ), '\0' );
		strData.resize( Storage().FileRead( 0, eRoot, strName.c_str(), strData.data(), strData.size() ) );
		return strData;
	}

	// The names in the order of the list, with blanks between them.
	std::string List() const
	{
		std::string strNames;
		ERemoteStorageFileRoot eRoot;
		int32 cubFile;
		for ( int i = 0; i < Storage().GetFileCount( 0, false ); i++ )
			strNames.append( i ? " " : "" ).append( Storage().GetFileNameAndSize( 0, i, &eRoot, &cubFile, false ) );
		return strNames;
	}

	ERemoteFileSyncState FileState( const char *pchName ) const { return Storage().EGetFileSyncState( 0, k_eRoot, pchName ); }
	ERemoteStorageSyncState State() const { return Storage().GetRemoteStorageSyncState( k_nGame ); }

	// Each runs a job to its end, and returns the result that the game gets.
	EResult Download() { return Storage().SynchronizeApp( 0, true, false ), Result< RemoteStorageAppSyncedClient_t >(); }
	EResult Upload() { return Storage().SynchronizeApp( 0, false, true ), Result< RemoteStorageAppSyncedServer_t >(); }
	EResult Evaluate() { return Storage().EvaluateRemoteStorageSyncState( 0 ), Result< RemoteStorageAppSyncStatusCheck_t >(); }
	EResult Resolve( bool bKeepLocal )
	{
		return Storage().ResolveSyncConflict( 0, bKeepLocal ), Result< RemoteStorageConflictResolution_t >();
	}

	template < class T >
	EResult Result()
	{
		const EResult eResult = m_game.WaitFor< T >().m_eResult;
		WaitUntilIdle();
		return eResult;
	}

	// For a job that waits for a reply which never comes.
	template < class T >
	EResult ResultAfterTimeout( double flMaxSeconds = 30 )
	{
		AdvanceUntil( [&] { return m_game.BHasCallback( T::k_iCallback ); }, flMaxSeconds, 5 );
		return Result< T >();
	}

	CClient m_ui = CClient::Global();
	CClient m_game = m_ui.NewPipe( k_nGame );
};

class CCloudWorld : public testing::Test, public CWorld
{
protected:
	CCloudWorld()
	{
		Service( "app 10 ufs={ quota=2000000000 maxnumfiles=5000 }" );
		Service( "app 20 ufs={ quota=1000000 maxnumfiles=100 }" );
		Service( "package 10 apps={ 10 20 900004 900005 }" );
		Service( "app 900004 ufs={ quota=1000000 maxnumfiles=100 }" );
		Service( "app 900005 ufs={ quota=1000000 maxnumfiles=100 }" );
		AddAccount( "alice" );
	}

	void AddAccount( const std::string &strName )
	{
		Service( "account " + strName );
		Service( "licence " + strName + " 10" );
	}

	void TearDown() override { EXPECT_EQ( Service( "get violations" ), "0" ); }

	// What alice's cloud has of a file of the game: its text, "absent" or "deleted".
	std::string InCloud( const std::string &strName, const std::string &strWhat = "text" )
	{
		return Service( "cloud-file alice 10 \"" + strName + "\" " + strWhat );
	}

	void PutInCloud( const std::string &strName, const std::string &strValueAndOptions )
	{
		Service( "cloud-put alice 10 \"" + strName + "\" " + strValueAndOptions );
	}
};

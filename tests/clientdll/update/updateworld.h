#pragma once

// What the tests of installing, updating and uninstalling share: file trees as values, and a client that drives one app.

#include "interfaces/iclientappmanager.h"
#include "public/callbacks/apps.h"
#include "tests/fixture/world.h"
#include "tests/support/filetree.h"

#include <filesystem>
#include <gtest/gtest.h>
#include <set>

constexpr AppId_t k_nApp = 10;
constexpr DepotId_t k_unDepot = 11;
constexpr size_t k_cubChunk = 1000;

// File contents of whole chunks. Equal numbers give equal chunks.
std::string Chunks( std::initializer_list< unsigned > numbers );

// One file of the chunks 1 to cChunks.
Tree_t TreeOfChunks( unsigned cChunks );

std::string InstallPath( const std::string &strName = "" );
std::string ContentLogText();

// The hook sees each rename of this process before it happens, on the thread that makes it. So a test can act at an exact
// point of a validation or a commit. Pass an empty function to remove it.
void OnRename( std::function< void( const std::string &strFrom, const std::string &strTo ) > fnHook );

// These act once, on the next file whose path has this ending. FailClose is for a written file: it loses its first byte, as on a
// network disk over its quota.
void FailOpen( const std::string &strEnding, int nError );
void FailClose( const std::string &strEnding );

// An anonymous user that is logged on and has its app info.
class CAppClient : public CClient
{
public:
	CAppClient();

	IClientAppManager &Apps() const { return Get( &IClientEngine::GetIClientAppManager ); }
	uint32 State() const { return Apps().GetAppInstallState( k_nApp ); }

	// Each of these starts a job, and returns its result.
	EAppUpdateError Install();
	EAppUpdateError Update();  // fetches the app info first
	EAppUpdateError ValidateFiles();
	void Uninstall( bool bRemoveInstallFolder );

	void BeginInstall( bool bRetail = false );
	void BeginUpdate();
	void ChooseBranch( const std::string &strBranch );

	// Waits for the end of the next update job whose end has not been taken yet.
	EAppUpdateError WaitForJob();
	void WaitForState( uint32 unAnyOf );

	// Waits until the job has staged this much.
	void WaitForStagedBytes( uint64 cubStaged );

	std::vector< uint32 > m_vecStates;  // those that WaitForJob has seen last
};

class CUpdateWorld : public testing::Test, public CWorld
{
protected:
	void TearDown() override;  // shows the content log of a test that has failed

	// Returns the manifest id.
	std::string Publish( const Tree_t &tree, const std::string &strOptions = "" );

	// Digests in hex: those of a build, and those of the requests since the last call.
	using Digests_t = std::multiset< std::string >;
	Digests_t ChunksOf( const std::string &strManifest );
	Digests_t TakeFetchedChunks();
	static Digests_t DigestsOf( std::initializer_list< unsigned > numbers );

	// The service answers this many chunk requests, and holds the rest. ReleaseChunks returns the digests of the former.
	void HoldChunksAfter( int cChunks );
	Digests_t ReleaseChunks();

	// Whether each of these chunks has been requested once, and no more.
	testing::AssertionResult FetchedOnce( const Digests_t &digests );

private:
	int m_cChunksBeforeHold = 0;
};

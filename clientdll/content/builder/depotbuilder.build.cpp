// The job of a depot build, and its log.

#include "clientdll/content/builder/depotbuilder.build.h"

#include "clientdll/content/builder/buildersupport.h"
#include "core1/fileio.h"
#include "public/rtime.h"

namespace
{
// Takes a depot build from StartBuild to its outcome. StartBuild keeps the options and starts a
// job that runs YieldingRun, which goes through listing, chunking, manifest, local content server
// and upload in BYieldingRunSteps. Steps report by bool and fail through BFail, whose false they
// can return directly. The chunk store passes from the finder, which writes it, to m_ChunkStore,
// which reads it, so the finder must be gone before the later steps start.
constexpr uint64 k_cMicroSecReplyTimeout = 120'000'000;  // the service may take long over a large manifest
constexpr int k_cchLogLineMax = 4095;

CThreadMutex s_mutexBuildLogs;

class CDepotGroupBuildJob final : public CDepotJobRefCounted
{
public:
	explicit CDepotGroupBuildJob( CDepotBuild *pBuild ) : CDepotJobRefCounted( pBuild, "CDepotGroupBuildJob" ) {}

	uint64 GetPauseTimeoutMicroSec( EJobPauseReason eReason ) override
	{
		return eReason == k_EJobPauseReasonNetworkMsg ? k_cMicroSecReplyTimeout : CJob::GetPauseTimeoutMicroSec( eReason );
	}
};
}  // namespace

CDepotBuild::CDepotBuild( CUser *pUser, DepotId_t unDepotID, const char *pchOutputFolder )
	: CMDSItem( pUser ), m_uDepotID( unDepotID ), m_strOutputFolder( pchOutputFolder )
{
	m_eStatus = k_EDepotBuildStatusInitialized;
}

CDepotBuild::~CDepotBuild()
{
	// Wipes the whole allocation, not only the bytes in use. A compiler may drop a plain memset on
	// memory that is about to be freed.
	if ( m_bufDepotKey.Base() )
		explicit_bzero( m_bufDepotKey.Base(), m_bufDepotKey.NumAllocated() );
}

bool CDepotBuild::StartBuild( uint32 unFlags, const char *pchLocalCSPath, uint32 unBuildID )
{
	AssertAsOrReturn(
		m_eStatus == k_EDepotBuildStatusInitialized, "Can't call StartBuild because the depot build is already started!", false );

	m_bListFilesOnly = unFlags & k_EDepotBuildFlagListFilesOnly;
	// Listing only implies a preview, and a preview is never made public: with both ListFilesOnly
	// and MakePublic set, m_bPreview becomes true and m_bMakePublic false.
	m_bPreview = m_bListFilesOnly || unFlags & k_EDepotBuildFlagPreview;
	m_bNoBaseline = unFlags & k_EDepotBuildFlagNoBaseline;
	m_bMakePublic = !m_bPreview && unFlags & k_EDepotBuildFlagMakePublic;
	if ( m_bPreview )
		Assert( unBuildID == k_unBuildIDInvalid );
	m_strLocalCSPath = pchLocalCSPath;
	m_unBuildID = unBuildID;

	// The status leaves Initialized before the job starts, so the assert above refuses a second
	// call.
	m_eStatus = k_EDepotBuildStatusProcessingData;
	( new CDepotGroupBuildJob( this ) )->StartJob();
	return true;
}

void CDepotBuild::YieldingRun()
{
	const bool bSucceeded = BYieldingRunSteps();

	// A caller who sees the outcome may start the next build of this depot, which writes the same chunk store.
	m_pChunkFinder.reset();
	m_ChunkStore.Close();
	SetOutcome( bSucceeded );
	m_MDSInterface.YieldingCloseConnection();
}

void CDepotBuild::OnJobEnded()
{
	// The finder goes first because it refers to the hash table.
	m_pChunkFinder.reset();
	m_pChunkHashTable.reset();
	CMDSItem::OnJobEnded();
}

bool CDepotBuild::BYieldingRunSteps()
{
	m_eStatus = k_EDepotBuildStatusBuildingFileList;
	if ( !BYieldingRunOnThread( [this] { return BBuildFileListing(); } ) )
		return BFail( "ERROR! Failed building filelist for build group." );

	m_eStatus = k_EDepotBuildStatusProcessingData;
	// A build that only lists files gets no chunk finder, but still reaches BBuildManifest, which
	// then makes entries without chunks.
	const bool bChunked = m_bListFilesOnly || ( BYieldingGetOldManifestAndInitChunkFinder() && BYieldingChunkFiles() );
	if ( !bChunked || !BBuildManifest() )
		return BFail( "ERROR! Failed building depots chunks build group." );

	if ( m_pChunkFinder )
	{
		// Copied because the getters must still answer once the finder is gone.
		m_nCurrentChunks = m_pChunkFinder->GetCurrentChunkCount();
		m_nMatchedChunks = m_pChunkFinder->GetMatchedChunkCount();
		m_pChunkFinder.reset();
	}
	if ( m_bPreview )
		return true;

	if ( BIsForLocalCS() && !BYieldingSyncLocalContentServer() )
		return BFail( "ERROR! Failed writing chunks to local CS." );

	m_eStatus = k_EDepotBuildStatusUploading;
	return BYieldingUploadManifestAndChunks() || BFail( "ERROR! Failed uploading depots chunks for build group." );
}

CUtlString CDepotBuild::GetChunkStorePath() const
{
	CUtlString strPath;
	CChunkDataStore::BuildDataFileName( m_strOutputFolder, m_uDepotID, 0, &strPath );
	return strPath;
}

void CDepotBuild::LogV( const char *pchFormat, va_list args )
{
	// The lock covers the open check too: otherwise two threads with a first line could both find
	// the log closed, and one would delete what the other wrote.
	std::lock_guard lock( s_mutexBuildLogs );
	if ( !m_BuildLog.BIsOpen() )
	{
		const CUtlStringBuilder strPath( "%s\\depot_build_%u.log", m_strOutputFolder.Get(), m_uDepotID );
		BDeleteFile( strPath );
		if ( !m_BuildLog.BSetFile( strPath, true ) )
			return;
	}

	CUtlStringBuilder strLine( "[%s]: ", CRTime::FormatLocalDateTime( CRTime::RTime32TimeCur() ) );
	strLine.AppendFormatV( pchFormat, args );
	strLine.AppendChar( '\n' );

	// A build does not fail for the sake of its log.
	(void)m_BuildLog.Write( strLine.Get(), std::min< uint32 >( strLine.Length(), k_cchLogLineMax ) );
}

void CDepotBuild::Log( const char *pchFormat, ... )
{
	va_list args;
	va_start( args, pchFormat );
	LogV( pchFormat, args );
	va_end( args );
}

bool CDepotBuild::BFail( const char *pchFormat, ... )
{
	va_list args;
	va_start( args, pchFormat );
	LogV( pchFormat, args );
	va_end( args );
	return false;
}

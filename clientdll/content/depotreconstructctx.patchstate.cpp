// The patch state file: a header that identifies the plan, and one record for each finished chunk. It has no checksum.
// A record counts only if it fits the plan, and a record that is left out costs only a download.

#include "clientdll/content/depotreconstructctx.h"

#include "clientdll/apps/applog.h"
#include "clientdll/content/contentmanifest.h"
#include "common/jobs/job.h"
#include "core1/fileio.h"
#include "core1/utlbuffer.h"

#include <algorithm>

namespace
{
constexpr uint32 k_unPatchStateMarker = 0x3B8A2F42;
constexpr uint32 k_unNumWritesMask = 0xFFFFFF;

#pragma pack( push, 4 )
struct PatchStateHeader_t
{
	uint32 m_unMarker;
	uint32 m_unDownloadState;  // always 0
	GID_t m_gidManifest;
	uint64 m_cbBytesToStage;
};

struct PatchStateRecord_t
{
	CSHA m_SHA;
	uint32 m_eSourceLocation : 8;  // never read: a chunk counts for the source that the current plan gives it
	uint32 m_nNumWrites : 24;
};
#pragma pack( pop )
static_assert( sizeof( PatchStateHeader_t ) == 24 && sizeof( PatchStateRecord_t ) == 24 );

// Reads the header. Returns why it is not the expected one, or NULL.
const char *CheckHeader( CUtlBuffer &bufFile, GID_t gidManifest, uint64 cbBytesToStage )
{
	PatchStateHeader_t header;
	if ( !bufFile.Get( &header, sizeof( header ) ) )
		return "header missing";
	if ( header.m_unMarker != k_unPatchStateMarker )
		return "wrong marker";
	if ( header.m_unDownloadState != 0 )
		return "wrong download state";
	if ( header.m_gidManifest != gidManifest )
		return "manifest mismatch";
	return header.m_cbBytesToStage != cbBytesToStage ? "staging mismatch" : NULL;
}
}  // namespace

bool CDepotReconstructCtx::BLoadPatchState()
{
	CUtlBuffer bufFile;
	if ( BLoadFileIntoBuffer( m_strPatchStateFile, bufFile, false ) )
		return BApplyPatchState( bufFile );
	ContentLog( "Error loading %s: file not found", m_strPatchStateFile.Get() );
	return false;
}

bool CDepotReconstructCtx::BApplyPatchState( CUtlBuffer &bufFile )
{
	AssertAs( !m_PatchStateFile.BIsOpen(), "!m_PatchStateFile.BFileOpen()" );
	if ( const char *pchReason = CheckHeader( bufFile, m_pTargetManifest->GetManifestGID(), m_cbBytesToStage ) )
	{
		ContentLog( "Error loading %s: %s", m_strPatchStateFile.Get(), pchReason );
		return false;
	}

	Assert( m_cbBytesStaged == 0 );
	Assert( m_cbBytesDownloaded == 0 );
	Assert( m_cbBytesRetrievedFromFiles == 0 );
	Assert( m_cbBytesRetrievedFromStore == 0 );
	if ( const char *pchReason = ApplyPatchStateRecords( bufFile ) )
		ContentLog( "Incomplete loading %s: %s", m_strPatchStateFile.Get(), pchReason );
	return true;
}

// Returns why it stopped before the end, or NULL. A last record that is cut short is no fault.
const char *CDepotReconstructCtx::ApplyPatchStateRecords( CUtlBuffer &bufFile )
{
	for ( PatchStateRecord_t record; bufFile.Get( &record, sizeof( record ) ); )
	{
		const CLocationInfo *pInfo = FindLocation( &record.m_SHA );
		if ( !pInfo )
			return "unknown SHA";
		if ( record.m_nNumWrites != ( pInfo->nNumWrites & k_unNumWritesMask ) )
			return "mismatching writes";

		// If a chunk counted twice, the depot would seem to be staged while another chunk is missing.
		if ( pInfo->bWriteFinished )
			continue;
		CountChunkRetrieved( *pInfo );
		MarkChunkWritten( &record.m_SHA, NULL );
	}
	return NULL;
}

// The patch state file lies outside the staging folder, so it survives when a user deletes that folder to gain space. The
// remaining chunks would then bring a half-written file to its full size, with zeros in place of the lost ones. A file
// that was complete gets no further write, so the commit notices its loss by its size.
bool CDepotReconstructCtx::BYieldingConfirmPatchState()
{
	for ( const ChangedFile_t &changedFile : m_vecChangedFiles )
	{
		const CManifestFileMapping &file = *changedFile.pFile;
		if ( changedFile.unBytesWritten == 0 || changedFile.unBytesWritten == file.GetSize() )
			continue;

		if ( !BStagedFileReachesFinishedChunks( file ) )
		{
			ContentLog( "Error loading %s: staged file \"%s\" is lost", m_strPatchStateFile.Get(), file.GetName() );
			ForgetFinishedChunks();
			return false;
		}
		GJobCur().BYieldingYieldIfTimeSliceUsed();
	}
	return true;
}

bool CDepotReconstructCtx::BStagedFileReachesFinishedChunks( const CManifestFileMapping &file ) const
{
	const uint64 cubStaged = std::max< int64 >( GetFileSizeExact( file.GetPathIn( m_StagingPath ) ), 0 );
	return std::ranges::none_of( file.m_vecChunks, [&]( const CManifestChunkData &chunk ) {
		return chunk.m_ulOffset + chunk.m_unOriginalSize > cubStaged && GetLocation( chunk.m_SHA ).bWriteFinished;
	} );
}

void CDepotReconstructCtx::ForgetFinishedChunks()
{
	for ( auto &entry : m_mapSHALocations )
		entry.elem.bWriteFinished = false;
	for ( ChangedFile_t &changedFile : m_vecChangedFiles )
		changedFile.unBytesWritten = 0;
	m_cbBytesDownloaded = m_cbBytesRetrievedFromStore = m_cbBytesRetrievedFromFiles = m_cbBytesStaged = 0;
}

void CDepotReconstructCtx::DeletePatchState()
{
	BDeleteFile( m_strPatchStateFile );
}

bool CDepotReconstructCtx::BWritePatchState()
{
	const PatchStateHeader_t header = { k_unPatchStateMarker, 0, m_pTargetManifest->GetManifestGID(), m_cbBytesToStage };
	if ( !m_PatchStateFile.BSetFile( m_strPatchStateFile ) || !m_PatchStateFile.Write( &header, sizeof( header ) ) )
		return false;

	for ( const auto &entry : m_mapSHALocations )
	{
		if ( entry.elem.bWriteFinished && !BAppendToPatchState( entry.key, entry.elem ) )
			return false;
	}
	m_PatchStateFile.Flush();
	return true;
}

bool CDepotReconstructCtx::BAppendToPatchState( const CSHA &sha, const CLocationInfo &info )
{
	const PatchStateRecord_t record = { sha, info.eSourceLocation, info.nNumWrites & k_unNumWritesMask };
	return m_PatchStateFile.Write( &record, sizeof( record ) );
}

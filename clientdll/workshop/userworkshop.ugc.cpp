// Downloads of shared files that a game asks for and then reads.

#include "clientdll/workshop/userworkshop.h"

#include "clientdll/cloud/cloudlog.h"
#include "clientdll/engine/tavokengine.h"
#include "clientdll/user/base/clientjob.h"
#include "clientdll/user/user.h"
#include "public/callbacks/workshop.h"

// Fetches one file for one pipe. The job holds a download helper from construction to destruction,
// and its entry in m_mapUGCDownloadJobsInProgress goes away with it, so an ended job no longer
// holds up the queue.
class CAPIJobDownloadUGC final : public CAPIJob
{
public:
	CAPIJobDownloadUGC( CUser &user, const CUserWorkshop::UGCRequest_t &request, bool bLongResult )
		: CAPIJob( &user, "CAPIJobDownloadUGC" ), m_workshop( user.GetWorkshop() ), m_request( request ),
		  m_bLongResult( bLongResult ), m_pHelper( m_workshop.GetUGCManager().GetDownloadHelper( request.first ) )
	{}

	const CUGCDownloadHelper &GetHelper() const { return *m_pHelper; }

private:
	static constexpr uint32 k_cMicroSecQueuePoll = 100'000;

	~CAPIJobDownloadUGC() override
	{
		m_workshop.m_mapUGCDownloadJobsInProgress.Remove( m_request );
		m_workshop.GetUGCManager().ReleaseDownloadHelper( m_pHelper );
	}

	bool BYieldingRunAPIJob() override;
	void NoteReader();

	// Members are initialized in the order of declaration, and m_pHelper is obtained through
	// m_workshop, so m_workshop must stay ahead of it.
	CUserWorkshop &m_workshop;
	const CUserWorkshop::UGCRequest_t m_request;
	const bool m_bLongResult;
	CUGCDownloadHelper *const m_pHelper;
};

bool CAPIJobDownloadUGC::BYieldingRunAPIJob()
{
	// Checks ten times a second whether it is this job's turn. UGCDownload can change the priority
	// during the wait, and the next check sees the new value.
	while ( !m_workshop.BIsNextUGCDownloadInQueue( m_request ) )
		BYieldingSleepForTime( k_cMicroSecQueuePoll );

	const UGCHandle_t hUGC = m_request.first;
	DownloadUGCResult_t result = { m_pHelper->EYieldingGetUGC( true ), hUGC };
	const char *pchName = "";
	if ( result.m_eResult == k_EResultOK &&
		!m_workshop.GetUGCDetails( hUGC, &result.m_nAppID, &pchName, &result.m_cubFile, &result.m_idCreator ) )
		result.m_eResult = k_EResultFail;
	// NoteReader uses the file's entry without checking for it, so it may run only after
	// GetUGCDetails has found that entry.
	if ( result.m_eResult == k_EResultOK )
		NoteReader();
	// pchName points into the held file, or to the empty text after a failure, so it is copied
	// here before the entry can change.
	Q_strncpy( result.m_rgchFileName, pchName, sizeof( result.m_rgchFileName ) );

	if ( m_bLongResult )
		PostAPIResult( result );
	else
		PostAPIResult(
			DownloadUGCResultOld_t{ result.m_eResult, hUGC, result.m_nAppID, result.m_cubFile, 0, result.m_idCreator } );
	return true;
}

void CAPIJobDownloadUGC::NoteReader()
{
	const auto &[hUGC, hPipe] = m_request;
	CUtlVector< HTavokPipe > &vecReaders = ( *m_workshop.m_mapDownloadedUGC.FindElement( hUGC ) )->m_vecReaders;
	// A pipe is listed once, however often it downloads the file, so a single removal in UGCRead
	// is enough.
	if ( !vecReaders.HasElement( hPipe ) )
		vecReaders.AddToTail( hPipe );
}

TavokAPICall_t CUserWorkshop::UGCDownload( UGCHandle_t hUGC, bool bLongResult, uint32 unPriority )
{
	const UGCRequest_t request( hUGC, GTavokEngine().GetCurrentServerPipe() );
	// A repeated call for the same file and pipe joins the running job: it gets the same call
	// handle, updates the priority, and keeps the result form chosen by the first call.
	if ( DownloadJobInProgress_t *pDownload = m_mapUGCDownloadJobsInProgress.FindElement( request ) )
	{
		pDownload->m_unPriority = unPriority;
		return pDownload->m_hCall;
	}

	// The entry is made first, because the job's destructor removes it, and a job that cannot start is deleted at once.
	auto *pJob = new CAPIJobDownloadUGC( m_user, request, bLongResult );
	m_mapUGCDownloadJobsInProgress.Insert( request, { pJob->GetJobID(), unPriority } );
	return m_user.StartAPIJob( pJob );
}

bool CUserWorkshop::BIsNextUGCDownloadInQueue( const UGCRequest_t &request ) const
{
	const int iMapRequested = m_mapUGCDownloadJobsInProgress.Find( request );
	// A missing entry counts as being next, which lets the waiting job leave its loop.
	AssertOrReturn( m_mapUGCDownloadJobsInProgress.IsValidIndex( iMapRequested ), true );

	const uint32 unPriority = m_mapUGCDownloadJobsInProgress.Element( iMapRequested ).m_unPriority;
	for ( const auto &[otherRequest, other] : m_mapUGCDownloadJobsInProgress )
	{
		// Lower numbers go first, and equal ones do not wait for each other. With priorities 0, 5
		// and 5 the first job runs alone, and once its entry is gone both others may start.
		if ( other.m_unPriority < unPriority )
			return false;
	}
	return true;
}

bool CUserWorkshop::GetUGCDownloadProgress( UGCHandle_t hUGC, int32 *pcubDownloaded, int32 *pcubExpected )
{
	// Jobs for the same file share one download.
	const CAPIJobDownloadUGC *pJob = NULL;
	for ( const auto &[request, download] : m_mapUGCDownloadJobsInProgress )
	{
		// The cast holds because UGCDownload, which fills this map, stores the ids of
		// CAPIJobDownloadUGC jobs.
		if ( request.first == hUGC )
			pJob = static_cast< CAPIJobDownloadUGC * >( GTavokEngine().GetJobMgr().FindJob( download.m_hCall ) );
	}
	*pcubDownloaded = pJob ? pJob->GetHelper().GetBytesDownloaded() : 0;
	*pcubExpected = pJob ? pJob->GetHelper().GetBytesExpected() : 0;
	return pJob != NULL;
}

void CUserWorkshop::AddDownloadedUGC( std::unique_ptr< DownloadedUGC_t > pUGC )
{
	std::unique_ptr< DownloadedUGC_t > &pHeld = m_mapDownloadedUGC.FindOrInsert( pUGC->m_hUGC );
	// A new download replaces the held copy but takes over its readers, so pipes that have not
	// finished reading stay listed.
	if ( pHeld )
		pUGC->m_vecReaders.Swap( pHeld->m_vecReaders );
	pHeld = std::move( pUGC );
}

// The returned name belongs to the held file and becomes invalid when that file is removed or
// replaced. On failure the outputs are left untouched.
bool CUserWorkshop::GetUGCDetails(
	UGCHandle_t hUGC, AppId_t *pnAppID, const char **ppchName, int32 *pcubFile, CTavokID *pidCreator )
{
	const auto *ppUGC = m_mapDownloadedUGC.FindElement( hUGC );
	if ( !ppUGC )
	{
		WarnGame( "UGC %llu is not available. Call UGCDownload() to download it", hUGC );
		return false;
	}

	const DownloadedUGC_t &ugc = **ppUGC;
	*pnAppID = ugc.m_nAppID;
	*ppchName = ugc.m_sFileName;
	*pcubFile = ugc.GetSize();
	*pidCreator = ugc.m_idCreator;
	return true;
}

int32 CUserWorkshop::UGCRead( UGCHandle_t hUGC, void *pvData, int32 cubData, uint32 unOffset )
{
	const auto *ppUGC = m_mapDownloadedUGC.FindElement( hUGC );
	if ( !ppUGC )
	{
		WarnGame(
			"UGC %llu is not available. You need to call UGCDownload() and get a positive response before calling UGCRead()",
			hUGC );
		return 0;
	}

	DownloadedUGC_t &ugc = **ppUGC;
	// A negative size is read as 0; converted to unsigned, it would become a huge length.
	const uint32 cubRead = ugc.Read( pvData, std::max( cubData, 0 ), unOffset );
	// The sum is made in 64 bits so that a large offset cannot wrap around. For a file of 100
	// bytes, 30 bytes from offset 60 reach 90 and the file stays; 40 bytes reach 100 and this pipe
	// is done.
	if ( int64( unOffset ) + cubRead < ugc.GetSize() )
		return cubRead;

	ugc.m_vecReaders.FindAndRemove( GTavokEngine().GetCurrentServerPipe() );
	// Pipes that have closed no longer count as readers, so a game that quit halfway does not keep
	// the file in memory. An empty list also removes it, and ugc must not be used after that.
	if ( std::ranges::none_of( ugc.m_vecReaders, [this]( HTavokPipe hPipe ) { return m_user.BHasServerPipe( hPipe ); } ) )
		m_mapDownloadedUGC.Remove( hUGC );
	return cubRead;
}

// Counts through the occupied slots, so an index may name another file after a removal. A negative
// or too large index gives k_UGCHandleInvalid.
UGCHandle_t CUserWorkshop::GetCachedUGCHandle( int32 iFile )
{
	int32 iCurrent = 0;
	for ( int i : m_mapDownloadedUGC.Slots() )
	{
		if ( iCurrent++ == iFile )
			return m_mapDownloadedUGC.Key( i );
	}
	return k_UGCHandleInvalid;
}

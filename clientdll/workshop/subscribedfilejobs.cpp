#include "clientdll/workshop/subscribedfilejobs.h"

#include "clientdll/apps/clientapp.h"
#include "clientdll/apps/info/userappinfo.h"
#include "clientdll/engine/config/configstore.h"
#include "clientdll/user/user.h"
#include "clientdll/workshop/userworkshop.h"
#include "clientdll/workshop/workshopjob.h"
#include "common/jobs/jobthread.h"
#include "common/messages/msgprotobuf.h"
#include "core1/convar.h"
#include "public/callbacks/workshop.h"
#include "tavokmessages_clientserver.pb.h"

namespace
{
// A file that was neither subscribed to nor updated since this time is not downloaded automatically.
ConVar s_rtimeEarliestToDownload( "rtime32EarliestSubscribedFileToDownload", "1348857570", FCVAR_TUNABLE );

constexpr char k_szInstalledAppsKey[] = "Software\\Zorvo\\Tavok\\Apps";

class CJobEnumerateSubscribedFilesForInstalledApps final : public CClientJob
{
public:
	explicit CJobEnumerateSubscribedFilesForInstalledApps( CUser &user )
		: CClientJob( &user ), m_manager( user.GetWorkshop().GetSubscribedFileManager() )
	{}

private:
	using Page_t = CMsgClientUCMEnumerateUserSubscribedFilesWithUpdatesResponse;

	bool BYieldingRunClientJob() override;
	void CollectApps();
	bool BWantsSubscribedFiles( AppId_t nAppID ) const;
	[[nodiscard]] bool BYieldingEnumerateApp( AppId_t nAppID );
	[[nodiscard]] bool BYieldingTakeFile( const Page_t::PublishedFileId &file );

	CSubscribedFileManager &m_manager;
	CUtlVector< AppId_t > m_vecAppIDs;
	RTime32 m_rtimeLatest = 0;  // of the current app's changes
	bool m_bFailed = false;
	bool m_bFileIsCached = false;  // set by a work thread
};

bool CJobEnumerateSubscribedFilesForInstalledApps::BYieldingRunClientJob()
{
	// OnEnumerationFinished is not called in this case, so no further enumeration is scheduled.
	if ( g_bEnableSubscribedFileCache.GetInt() == 0 )
		return true;

	CollectApps();
	m_bFailed = !m_vecAppIDs.IsEmpty() &&
		!BYieldingWaitForUserLoggedOn( m_pUser, k_EConnectionPriorityMedium, k_cSecWorkshopRequestTimeout );
	for ( AppId_t nAppID : m_vecAppIDs )
	{
		if ( !BYieldingEnumerateApp( nAppID ) )
			m_bFailed = true;
	}
	m_manager.OnEnumerationFinished( m_bFailed );
	return true;
}

void CJobEnumerateSubscribedFilesForInstalledApps::CollectApps()
{
	CConfigStore &store = m_pUser->GetConfigStore();
	const int32 cKeys = store.GetSubKeyCount( k_EConfigStoreInstall, k_szInstalledAppsKey );
	for ( int32 iKey = 0; iKey < cKeys; iKey++ )
	{
		const char *pchKey = store.GetSubKeyName( k_EConfigStoreInstall, k_szInstalledAppsKey, iKey );
		const AppId_t nAppID = pchKey ? Q_atoi( pchKey ) : 0;
		if ( nAppID != 0 && BWantsSubscribedFiles( nAppID ) )
			m_vecAppIDs.AddToTail( nAppID );
	}
}

bool CJobEnumerateSubscribedFilesForInstalledApps::BWantsSubscribedFiles( AppId_t nAppID ) const
{
	if ( m_pUser->GetConfigStore().GetInt( k_EConfigStoreInstall, GetAppConfigStoreKey( nAppID, "DisableAutoUpdate" ), 0 ) != 0 )
		return false;

	char rgchVisible[20];
	return m_pUser->GetAppInfo().GetAppData( nAppID, "workshop_visible", rgchVisible, sizeof( rgchVisible ) ) > 0 &&
		strcmp( rgchVisible, "1" ) == 0;
}

// Once anything in this run has failed, each further app gets only its first page.
bool CJobEnumerateSubscribedFilesForInstalledApps::BYieldingEnumerateApp( AppId_t nAppID )
{
	CJobLocal< CProtoBufMsg< CMsgClientUCMEnumerateUserSubscribedFilesWithUpdates > > msgRequest(
		k_EMsgClientUCMEnumerateUserSubscribedFilesWithUpdates );
	msgRequest->Body().set_app_id( nAppID );
	msgRequest->Body().set_start_time( m_manager.GetEnumerateStartTime( nAppID ) );
	m_rtimeLatest = 0;

	for ( uint64 iStart = 0;; )
	{
		msgRequest->Body().set_start_index( iStart );
		CJobLocal< CProtoBufMsg< Page_t > > msgReply;
		if ( !BYieldingAskUnderOwnID(
				 m_pUser, *msgRequest, *msgReply, k_EMsgClientUCMEnumerateUserSubscribedFilesWithUpdatesResponse ) )
			return false;

		const Page_t &page = msgReply->Body();
		for ( const Page_t::PublishedFileId &file : page.subscribed_files() )
		{
			if ( !BYieldingTakeFile( file ) )
				return false;
		}

		// An empty page ends the list, even if total_results is larger. Otherwise the same page would be requested again and
		// again.
		iStart += page.subscribed_files_size();
		const bool bComplete = page.subscribed_files().empty() || iStart >= page.total_results();
		if ( bComplete )
			m_manager.OnAppEnumerated( nAppID, m_rtimeLatest );
		if ( bComplete || m_bFailed )
			return true;
	}
}

bool CJobEnumerateSubscribedFilesForInstalledApps::BYieldingTakeFile( const Page_t::PublishedFileId &file )
{
	const bool bLooked = BYieldingRunOnThread( [this, unAccountID = m_pUser->GetAccountID(), hContent = file.file_hcontent()] {
		m_bFileIsCached = BRestoreUGCFromTemp( unAccountID, hContent );
		return true;
	} );
	if ( !bLooked )
		return false;

	const RTime32 rtimeLatest = std::max( file.rtime32_subscribed(), file.rtime32_last_updated() );
	if ( int64( rtimeLatest ) < s_rtimeEarliestToDownload.GetInt() )
		return true;

	// Each listing repeats the latest change, and after a failure it repeats all changes. A file that is paused must stay
	// paused.
	m_rtimeLatest = std::max( m_rtimeLatest, rtimeLatest );
	if ( !m_bFileIsCached && !m_manager.BIsPaused( file.published_file_id(), file.file_hcontent() ) )
		m_manager.QueueDownload( file.published_file_id(), { file.file_hcontent(), file.file_size(), file.appid() } );
	return true;
}
}  // namespace

CJob *NewJobEnumerateSubscribedFilesForInstalledApps( CUser &user )
{
	return new CJobEnumerateSubscribedFilesForInstalledApps( user );
}

CJobDownloadSubscribedFile::CJobDownloadSubscribedFile(
	CUser &user, PublishedFileId_t nFileID, const SubscribedFileDownloadInfo_t &info )
	: CClientJob( &user ), m_ulPublishedFileId( nFileID ), m_info( info ),
	  m_pDownloadHelper( user.GetWorkshop().GetUGCManager().GetDownloadHelper( info.m_hContent ) )
{}

bool CJobDownloadSubscribedFile::BYieldingRunClientJob()
{
	m_pUser->PostCallbackToUI( SubscribedFileDownloadStarted_t{ m_ulPublishedFileId, m_info.m_unAppID, m_info.m_cubFile } );
	const bool bFetched = m_pDownloadHelper->EYieldingGetUGC( false ) == k_EResultOK;
	const uint32 cubDownloaded = GetBytesDownloaded();

	// The next job may be for this same file, resumed after a pause. It needs a new helper, not this cancelled one.
	ReleaseHelper();
	m_pUser->GetWorkshop().GetSubscribedFileManager().OnDownloadFinished( m_ulPublishedFileId, !bFetched && !m_bCancelled );
	if ( !m_bCancelled )
		m_pUser->PostCallbackToUI( SubscribedFileDownloadEnded_t{ m_ulPublishedFileId, m_info.m_unAppID, cubDownloaded } );
	return true;
}

void CJobDownloadSubscribedFile::ReleaseHelper()
{
	m_pUser->GetWorkshop().GetUGCManager().ReleaseDownloadHelper( std::exchange( m_pDownloadHelper, nullptr ) );
}

void CJobDownloadSubscribedFile::Cancel()
{
	m_pDownloadHelper->Cancel();
	m_bCancelled = true;
}

uint32 CJobDownloadSubscribedFile::GetBytesDownloaded() const
{
	return m_pDownloadHelper->GetBytesDownloaded();
}

uint32 CJobDownloadSubscribedFile::GetBytesExpected() const
{
	return m_pDownloadHelper->GetBytesExpected();
}

/*
 * Runs the backup or installer build of one app as a job, from the first checks to the final
 * status. BInitBackup must accept the app first; the run then collects manifests and keys, removes
 * old parts, copies one depot after another and writes the description. Errors travel through
 * m_status.m_eResult: the first Fail or Cancel sets it, and later steps are skipped because
 * BIsPending no longer holds. Finish then cleans up and posts the result, whether the run ended by
 * itself or the job was destroyed midway.
 */
#include "clientdll/apps/backup/clientjobbuildchunkstore.h"

#include "clientdll/apps/userappmanager.internal.h"
#include "clientdll/cm/cminterface.h"
#include "clientdll/content/asyncfileio.h"
#include "clientdll/content/contentmanifest.h"
#include "common/jobs/joblocal.h"
#include "common/log/enum_names.h"
#include "common/log/logfile.h"
#include "common/log/loggroups.h"
#include "core1/validate.h"

namespace
{
constexpr int k_cReadThreads = 2;
constexpr int64 k_cMicroSecBetweenStatuses = 2'000'000;

// One of these bits is enough to refuse a backup, even if the app is FullyInstalled as well.
// BackupRunning is among them, so an app can't be in two backups at once.
constexpr uint32 k_unStatesNotReadyForBackup = k_EAppStateUninstalled | k_EAppStateUpdateRequired | k_EAppStateEncrypted |
	k_EAppStateLocked | k_unAppStatesOfDamage | k_EAppStateAppRunning | k_EAppStateUpdateRunning | k_EAppStateUninstalling |
	k_EAppStateBackupRunning;

CLogFile s_logBackup( "backup_log", k_ELogGroupClient, 128 * 1024, 1 );

PRINTF_FORMAT( 1, 0 ) void LogV( const char *pchFormat, va_list args )
{
	CUtlString strLine;
	strLine.FormatV( pchFormat, args );
	s_logBackup.Log( strLine, true );
}
}  // namespace

// Both conditions look at the members anew at each test. m_pFileIO exists only from the start of
// the run until Finish, so m_conditionReadOrWriteDone must not be waited for outside that time.
CBackupAppJob::CBackupAppJob( CUser *pUser )
	: CClientJob( pUser, "CBackupAppJob" ),
	  m_conditionWriteDone( GTavokEngine().GetFrameFunctionMgr(), [this] { return m_ChunkStore.BHasCompletedWrites(); } ),
	  m_conditionReadOrWriteDone( GTavokEngine().GetFrameFunctionMgr(),
		  [this] { return m_pFileIO->BHasCompletedItem() || m_ChunkStore.BHasCompletedWrites(); } )
{}

// A phase of Preparing or Writing means that the job is destroyed before its run reached Finish. A
// result that is already set survives the Cancel here; otherwise the job ends with NoConnection.
CBackupAppJob::~CBackupAppJob()
{
	if ( m_ePhase == k_EPhasePreparing || m_ePhase == k_EPhaseWriting )
	{
		Cancel( k_EResultNoConnection );
		Finish();
	}

	// The record is looked up again by its id, since it may have gone while the job ran. Only a
	// job that set the BackupRunning bit clears it, so a refused job leaves the mark of another
	// one alone.
	CTavokClientApp *pApp = FindInstalledApp( m_contents.m_nAppID );
	if ( m_bHasMarkedApp && pApp )
		pApp->ModifyStateFlags( 0, k_EAppStateBackupRunning );
	m_pUser->GetAppManager().OnBackupJobFinished();
}

void CBackupAppJob::Log( const char *pchFormat, ... )
{
	va_list args;
	va_start( args, pchFormat );
	LogV( pchFormat, args );
	va_end( args );
}

// Every failure is logged, but only the first one decides the result.
void CBackupAppJob::Fail( EResult eResult, const char *pchFormat, ... )
{
	va_list args;
	va_start( args, pchFormat );
	LogV( pchFormat, args );
	va_end( args );
	Cancel( eResult );
}

// The first result stays. After a Fail with DiskFull, for example, the closing Cancel( k_EResultOK
// ) of the run changes nothing.
void CBackupAppJob::Cancel( EResult eResult )
{
	if ( BIsPending() )
		m_status.m_eResult = eResult;
}

// A refusal for the app's state comes before anything is marked. An app without mounted depots
// also gives false, but is marked by then, and the destructor takes the mark off.
bool CBackupAppJob::BInitBackup( CTavokClientApp *pApp, uint64 cubDisk, const char *pchFolder )
{
	m_diskSet = CDiskSet( pchFolder, cubDisk );
	if ( !pApp || !*m_diskSet.GetFolder() || cubDisk < CDiskSet::k_cubDiskMin )
		return false;

	if ( pApp->BHasAnyState( k_unStatesNotReadyForBackup ) )
	{
		Log( "App not ready for backup (appID %u)", pApp->GetAppID() );
		return false;
	}
	if ( !pApp->BHasAnyState( k_EAppStateFullyInstalled ) )
	{
		Log( "App must be installed for backup (appID %u)", pApp->GetAppID() );
		return false;
	}

	m_contents.m_nAppID = pApp->GetAppID();
	m_contents.m_strName = pApp->GetAppName();
	for ( const DepotInfo_s &depot : pApp->GetMountedDepots() )
		m_contents.m_vecDepots.AddToTail( depot );
	pApp->GetInstallDir( &m_strInstallFolder );
	MarkAppBusy( *pApp );
	return !m_contents.m_vecDepots.IsEmpty();
}

void CBackupAppJob::MarkAppBusy( CTavokClientApp &app )
{
	m_bHasMarkedApp = true;
	app.ModifyStateFlags( k_EAppStateBackupRunning, 0 );
}

bool CBackupAppJob::BYieldingRunClientJob()
{
	m_ePhase = k_EPhasePreparing;
	Log( "Building %s for AppID %u to %s", m_contents.m_bInstaller ? "installer" : "backup", m_contents.m_nAppID,
		m_diskSet.GetFolder() );
	m_pFileIO.reset( CreateAsyncFileIOHandler( m_strInstallFolder, NULL, k_cReadThreads ) );
	m_pFileIO->SetLogFile( &s_logBackup );

	if ( m_contents.m_bInstaller )
		YieldingResolveInstallerDepots();
	if ( BIsPending() )
		YieldingGetManifestsAndKeys();
	if ( BIsPending() )
		YieldingBuildChunkStores();

	// The description comes last, so it is written only when every depot has been copied without a
	// failure.
	if ( BIsPending() && !m_diskSet.BWriteDescription( m_contents ) )
		Fail( k_EResultDiskFull, "Failed to write sku.sis in %s: %m", m_diskSet.GetFolder() );
	Cancel( k_EResultOK );
	Finish();
	return m_status.m_eResult == k_EResultOK;
}

void CBackupAppJob::YieldingGetManifestsAndKeys()
{
	for ( const DepotInfo_s &depot : m_contents.m_vecDepots )
	{
		if ( BIsPending() )
			YieldingRequestManifest( depot );
		if ( BIsPending() )
			YieldingGetKey( depot.m_unDepotID );
	}
	// OnDepotManifestReceived counts down while this loop sleeps. A failure ends the wait early,
	// with requests still open, which is why Finish removes the callback handler.
	while ( BIsPending() && m_cManifestsPending > 0 )
		BYieldingSleepOneFrame();
	Applications().BWriteCachedManifests( NULL );
}

void CBackupAppJob::YieldingRequestManifest( const DepotInfo_s &depot )
{
	// The reference only serves to find out whether the manifest is in memory or on disk, so it is
	// given back at once.
	if ( Applications().GetCachedManifest( depot.m_unDepotID, depot.m_gidManifest ) )
		return Applications().ReleaseCachedManifest( depot.m_gidManifest );

	if ( !m_pUser->GetDownloadManager().BRequestManifest( depot.m_unDepotID, depot.m_gidManifest, this ) )
		return Fail( k_EResultFail, "Failed to download manifest for depot %u", depot.m_unDepotID );
	Log( "Downloading manifest %llu for depot %u...", depot.m_gidManifest, depot.m_unDepotID );
	m_cManifestsPending++;
}

void CBackupAppJob::OnDepotManifestReceived( EResult, CManifestResponseData *pManifest, const char * )
{
	// The cache takes ownership, and the exchange leaves no second pointer in the response.
	Applications().AddCachedManifest( std::exchange( pManifest->m_pManifest, nullptr ) );
	m_cManifestsPending--;
}

void CBackupAppJob::YieldingGetKey( DepotId_t unDepotID )
{
	CJobLocal< CUtlBuffer > bufKey;
	if ( m_pUser->BGetDepotDecryptionKey( unDepotID, &*bufKey ) )
		return;
	if ( m_pUser->GetCMInterface().BYieldingGetDecryptionKeyForDepot( m_contents.m_nAppID, unDepotID, &*bufKey ) != k_EResultOK )
		return Fail( k_EResultFail, "Missing encryption key for %u", unDepotID );
	// Storing the key lets OpenNextDiskStore fetch it later without waiting for the service.
	m_pUser->SetDepotDecryptionKey( unDepotID, *bufKey );
}

void CBackupAppJob::YieldingBuildChunkStores()
{
	if ( CUtlString strError; !m_DepotCollection.BInit( m_pUser, m_contents.m_vecDepots, true, &strError ) )
		return Fail( k_EResultInvalidState, "%s", strError.Get() );

	uint64 cubManifests = 0;
	const uint64 cubFiles = m_DepotCollection.GetTotalSize( &cubManifests );
	// DropChunk measures failures against this total, so it must be set before the first read.
	// With 1000 MB to process, a backup may lose 50 MB, an installer nothing.
	m_status.m_unBytesToProcess = m_contents.m_bInstaller ? cubFiles : cubManifests;
	PostStatus();

	// The phase changes before the old parts go. From here on a failure makes Finish delete all
	// parts, because the earlier backup can't be kept any more.
	m_ePhase = k_EPhaseWriting;
	// If the call can't run on a work thread, the parts are deleted right here, at the cost of
	// holding up the main loop.
	if ( !BYieldingCallThreadFunc( &CBackupAppJob::DeleteParts ) )
		DeleteParts();

	for ( const DepotInfo_s &depot : m_contents.m_vecDepots )
	{
		// The copying code names the parts and picks the key by this member, so it must be set
		// before a depot's chunks are copied.
		m_unCurrentDepotID = depot.m_unDepotID;
		const CContentManifest *pManifest = m_DepotCollection.GetManifest( m_unCurrentDepotID );
		if ( !pManifest )
			return Fail( k_EResultFail, "Failed to get manifest for depot %u", m_unCurrentDepotID );

		if ( BIsPending() && m_contents.m_bInstaller )
			YieldingFillDepotCache( *pManifest );
		if ( BIsPending() )
			YieldingCopyDepotChunks( *pManifest );
	}
}

void CBackupAppJob::DeleteParts()
{
	m_diskSet.DeleteParts( m_contents.m_vecDepots );
}

// The end of a job that has a result. The destructor calls this too, so it never pauses.
void CBackupAppJob::Finish()
{
	// The order matters: first no manifest can reach the job any more, then reading and writing
	// end, and only after that may DeleteParts remove files that the store had open.
	m_pUser->GetDownloadManager().RemoveCallbackHandler( this );
	m_pFileIO.reset();
	m_ChunkStore.Close();
	m_DepotCollection.Shutdown();

	if ( m_status.m_eResult == k_EResultOK )
	{
		Log( "Backup finished for AppID %u, %lld bytes, %d folders", m_contents.m_nAppID, m_status.m_unTotalBytesWritten,
			m_diskSet.GetCurrentDisk() );
	}
	else
	{
		// A job that fails before it writes leaves an earlier backup as it is.
		if ( m_ePhase == k_EPhaseWriting )
			DeleteParts();
		Log( "Backup failed for AppID %u (%s)", m_contents.m_nAppID, PchNameFromEResult( m_status.m_eResult ) );
	}
	// This keeps the destructor from finishing the job a second time.
	m_ePhase = k_EPhaseFinished;
	PostStatus();
}

void CBackupAppJob::PostStatus()
{
	// Each post restarts the two-second interval, including the one that announces the total.
	m_stLastStatus.SetToServerTime();
	m_status.m_nAppID = m_contents.m_nAppID;
	GTavokEngine().PostCallbackToAllUsers( m_status );
}

// Only Finish posts a result, so that a host sees it once, and after the parts are deleted.
void CBackupAppJob::PostStatusIfDue()
{
	if ( BIsPending() && m_stLastStatus.GetMicroSecsPassed() >= k_cMicroSecBetweenStatuses )
		PostStatus();
}

void CBackupAppJob::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "CBackupAppJob", this, pchName );
	CClientJob::Validate( validator, pchName );
	ValidateOwned( m_diskSet, m_contents, m_DepotCollection, m_strInstallFolder, m_strBetaBranch, m_strBetaPassword, m_ChunkStore,
		m_DepotCacheIndex, m_setChunksTaken, m_pFileIO );
}

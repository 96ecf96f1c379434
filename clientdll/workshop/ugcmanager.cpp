#include "clientdll/workshop/ugcmanager.h"

#include "clientdll/user/user.h"
#include "clientdll/workshop/userworkshop.h"
#include "common/jobs/jobthread.h"
#include "common/net/http/http.h"
#include "common/net/http/httpclient.h"
#include "core1/validate.h"

CUGCDownloadHelper *CUGCManager::GetDownloadHelper( UGCHandle_t hUGC )
{
	const uint32 unAccountID = m_user.GetAccountID();
	CUGCDownloadHelper *&pHelper = m_mapUGCDownloadsRunning.FindOrInsert( { unAccountID, hUGC } );
	if ( !pHelper )
		pHelper = new CUGCDownloadHelper( m_user, unAccountID, hUGC );
	pHelper->m_cHolders++;
	return pHelper;
}

void CUGCManager::ReleaseDownloadHelper( CUGCDownloadHelper *pHelper )
{
	if ( !pHelper || --pHelper->m_cHolders > 0 )
		return;

	m_mapUGCDownloadsRunning.Remove( AccountAndHandle_t( pHelper->m_unAccountID, pHelper->m_hUGC ) );
	delete pHelper;
}

void CUGCManager::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "CUGCManager", this, pchName );
	ValidateOwned( m_mapUGCDownloadsRunning );
	for ( auto &[key, pHelper] : m_mapUGCDownloadsRunning )
		ValidateOwned( pHelper );
}

CUGCDownloadHelper::CUGCDownloadHelper( CUser &user, uint32 unAccountID, UGCHandle_t hUGC )
	: m_user( user ), m_unAccountID( unAccountID ), m_hUGC( hUGC )
{}

CUGCDownloadHelper::~CUGCDownloadHelper() = default;

void CUGCDownloadHelper::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "CUGCDownloadHelper", this, pchName );
	if ( m_bFinished )  // until then a work thread may be filling the record
		ValidateOwned( m_pDownloadedUGC );
}

uint32 CUGCDownloadHelper::GetBytesDownloaded() const
{
	return m_cubDownloaded + ( m_pRequest ? m_pRequest->AccessResponse()->GetBodyBytesReceived() : 0 );
}

EResult CUGCDownloadHelper::EYieldingGetUGC( bool bRegisterForRead )
{
	if ( !GJobCur().BYieldingAcquireLock( &m_Lock ) )
		return k_EResultFail;

	if ( !m_bFinished )
	{
		m_eResult = EYieldingObtain();
		m_bFinished = true;
	}
	if ( m_eResult == k_EResultOK && !( bRegisterForRead ? BYieldingRegisterForRead() : BYieldingKeepOnDisk() ) )
		m_eResult = k_EResultIOFailure;

	const EResult eResult = m_eResult;
	GJobCur().ReleaseLock( &m_Lock );
	return eResult;
}

EResult CUGCDownloadHelper::EYieldingObtain()
{
	// The job before this one may have been deleted in the middle of its attempt.
	m_pDownloadedUGC = std::make_unique< DownloadedUGC_t >();
	m_pRequest = NULL;
	m_cubDownloaded = 0;

	return BYieldingLoadFromCache() ? k_EResultOK : EYieldingDownloadFromServer();
}

bool CUGCDownloadHelper::BYieldingLoadFromCache()
{
	m_bLoadedFromCache =
		BYieldingRunOnThread( [this] { return BLoadCachedUGC( m_unAccountID, m_hUGC, m_pDownloadedUGC.get() ); } );
	if ( m_bLoadedFromCache )
		m_cubTotal = m_cubDownloaded = m_pDownloadedUGC->GetSize();
	return m_bLoadedFromCache;
}

bool CUGCDownloadHelper::BYieldingKeepOnDisk()
{
	// A download folder beside a cached file is what an interrupted attempt left. It must not replace the good file.
	if ( m_bLoadedFromCache )
		return true;

	return BYieldingRunOnThread( [this] {
		if ( m_pDownloadedUGC->BIsInMemory() && !BFinishUGCDownload( m_unAccountID, *m_pDownloadedUGC ) )
			return false;
		return BPromoteDownloadedUGC( m_unAccountID, m_hUGC );
	} );
}

bool CUGCDownloadHelper::BYieldingRegisterForRead()
{
	const DownloadedUGC_t &ugc = *m_pDownloadedUGC;
	CJobLocal< std::unique_ptr< DownloadedUGC_t > > pHeld( new DownloadedUGC_t );
	DownloadedUGC_t *pCopy = pHeld->get();
	pCopy->m_hUGC = ugc.m_hUGC;
	pCopy->m_nAppID = ugc.m_nAppID;
	pCopy->m_sFileName = ugc.m_sFileName;
	pCopy->m_idCreator = ugc.m_idCreator;

	if ( ugc.BIsInMemory() )
		pCopy->m_bufContents.CopyBuffer( ugc.m_bufContents.Base(), ugc.m_bufContents.TellPut() );
	else if ( !BYieldingKeepOnDisk() ||
		!BYieldingRunOnThread( [this, pCopy] { return BOpenReferencedUGC( m_unAccountID, pCopy ); } ) )
		return false;

	m_user.GetWorkshop().AddDownloadedUGC( std::move( *pHeld ) );
	return true;
}

#include "clientdll/workshop/userworkshop.h"

#include "clientdll/user/user.h"
#include "clientdll/workshop/publishjobs.h"
#include "core1/validate.h"

CUserWorkshop::CUserWorkshop( CUser &user ) : CUserPart( user ), m_user( user ) {}

CUserWorkshop::~CUserWorkshop() = default;

void CUserWorkshop::OnAccountChanged( CTavokID )
{
	m_SubscribedFileManager.Reset();
	m_mapDownloadedUGC.Purge();
	m_mapPublishedFileUpdateRequests.Purge();
}

void CUserWorkshop::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "CUserWorkshop", this, pchName );
	ValidateOwned( m_UGCManager, m_SubscribedFileManager, m_mapUGCDownloadJobsInProgress, m_mapDownloadedUGC,
		m_mapPublishedFileUpdateRequests );
	for ( auto &[hUGC, pUGC] : m_mapDownloadedUGC )
		ValidateOwned( pUGC );
	for ( auto &[hUpdate, pRequest] : m_mapPublishedFileUpdateRequests )
		ValidateOwned( pRequest );
}

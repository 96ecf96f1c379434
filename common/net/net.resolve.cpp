// DNS look-ups for jobs, on the resolver pool.

#include "common/net/net.h"

#include "common/jobs/job.h"
#include "common/jobs/workthreadpool.h"
#include "common/net/lookup.h"
#include "core0/strtools.h"
#include "public/core1/utlstring.h"
#include "core1/validate.h"

#include <netdb.h>
#include <netinet/in.h>

namespace
{
constexpr int64 k_cMicroSecResolveTimeout = 20'000'000;

// These items own the strings that they use, because they may outlive the job that waits for them.
class CHostStringToNetAdrWorkItem final : public CNamedWorkItem< "CHostStringToNetAdrWorkItem" >
{
public:
	CHostStringToNetAdrWorkItem( const char *pszHost, const std::atomic< bool > &bGiveUp )
		: m_strHost( pszHost ), m_bGiveUp( bGiveUp )
	{}

	bool ThreadProcess( CWorkThread * ) override
	{
		auto LookUp = [strHost = m_strHost] {
			netadr_t adr;
			return adr.ResolveAndSetFromString( strHost ) ? adr : netadr_t();
		};
		m_adr = RunLookup( LookUp, [this] { return m_bGiveUp.load(); } );
		return m_adr != netadr_t();
	}
	void Validate( CValidator &validator, const char * ) override { ValidateOwned( m_strHost ); }

	const netadr_t &GetAddress() const { return m_adr; }

private:
	CUtlString m_strHost;
	const std::atomic< bool > &m_bGiveUp;
	netadr_t m_adr;
};

class CIPAddrToHostNameWorkItem final : public CNamedWorkItem< "CIPAddrToHostNameWorkItem" >
{
public:
	explicit CIPAddrToHostNameWorkItem( uint32 unIP ) { netadr_t( unIP, 0 ).ToSockadr( &m_adr ); }

	bool ThreadProcess( CWorkThread * ) override
	{
		if ( getnameinfo( reinterpret_cast< sockaddr * >( &m_adr ), sizeof( m_adr ), m_rgchHost, NI_MAXHOST, NULL, 0, 0 ) != 0 )
			m_rgchHost[0] = '\0';
		return true;
	}

	const char *GetHostName() const { return m_rgchHost; }

private:
	sockaddr_in m_adr;
	char m_rgchHost[NI_MAXHOST] = "";
};
}  // namespace

void CNet::YieldingHostStringToNetAdr( const char *pszHost, netadr_t *pAdr )
{
	if ( !pszHost || !*pszHost || pAdr->SetFromString( pszHost ) )
		return;

	auto *pWorkItem = new CHostStringToNetAdrWorkItem( pszHost, sm_bGiveUpLookups );
	*pAdr = BYieldingRunOnResolver( pWorkItem ) ? pWorkItem->GetAddress() : netadr_t();
	EndLookup( pWorkItem );
}

void CNet::YieldingIPAddrToHostName( uint32 unIP, char *pchHost, int cchHost )
{
	auto *pWorkItem = new CIPAddrToHostNameWorkItem( unIP );
	if ( BYieldingRunOnResolver( pWorkItem ) )
	{
		// Do not truncate: the result could be the name of another host.
		bool bFits = int( strlen( pWorkItem->GetHostName() ) ) < cchHost;
		Q_strncpy( pchHost, bFits ? pWorkItem->GetHostName() : "", cchHost );
	}
	EndLookup( pWorkItem );
}

void CNet::EndLookup( CWorkItem *pWorkItem )
{
	if ( sm_ListLookups.FindAndRemove( pWorkItem ) )
		pWorkItem->Release();
}

bool CNet::BYieldingRunOnResolver( CWorkItem *pWorkItem )
{
	sm_ListLookups.AddToTail( pWorkItem );
	Assert( g_pJobCur != NULL );
	AssertMsg( sm_bInitialized, "CNet class was not initialized" );
	if ( !g_pJobCur || !sm_bInitialized )
		return false;

	if ( !sm_pResolverJobMgr )
		sm_pResolverJobMgr = g_pJobCur->GetJobMgr();
	AssertMsgOnce( sm_pResolverJobMgr == g_pJobCur->GetJobMgr(), "The Job Manager changed, that seems bad." );

	pWorkItem->SetTimeout( k_cMicroSecResolveTimeout );
	bool bCompleted = g_pJobCur->BYieldingQueueAndWaitForWorkItem( pWorkItem, sm_pResolverThreadPool );
	AssertMsg( bCompleted, "Timeout waiting for DNS resolution" );
	return bCompleted && sm_bInitialized;
}

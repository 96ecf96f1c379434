#include "common/net/http/httpclient.proxy.h"

#include "common/net/http/http.h"
#include "common/net/http/httpclient.h"
#include "common/net/http/httpclient.internal.h"
#include "common/net/lookup.h"
#include "common/net/net_misc.h"
#include "core0/plattime.h"
#include "core1/validate.h"

#include <algorithm>
#include <arpa/inet.h>
#include <mutex>
#include <stdlib.h>

namespace
{
constexpr int k_cAddressBits = 32;

// Requests wait while the proxy's name is looked up, and a look-up that fails can take half a minute. So the next one comes
// after ten times as long, and no sooner than this.
constexpr double k_flMinSecondsBetweenProxyLookups = 10;

// Returns the text after the first pchMark, or the whole text if there is none.
const char *After( const char *pchText, const char *pchMark )
{
	const char *pchFound = strstr( pchText, pchMark );
	return pchFound ? pchFound + strlen( pchMark ) : pchText;
}

// Returns the text before the first of these characters.
CUtlString Before( const char *pchText, const char *pchStops )
{
	return CUtlString( pchText, strcspn( pchText, pchStops ) );
}

// Returns 0 unless the whole text is an address such as "10.0.0.1". "10.0.0.1.example" is a name.
uint32 ParseDottedQuad( const char *pchText )
{
	in_addr addr;
	return inet_pton( AF_INET, pchText, &addr ) == 1 ? ntohl( addr.s_addr ) : 0;
}

// Skips "user:password@". Both parts may contain an '@'.
const char *AfterCredentials( const char *pchProxy )
{
	const char *pchAt = strrchr( pchProxy, '@' );
	return pchAt ? pchAt + 1 : pchProxy;
}

// Blocks during the DNS look-up.
netadr_t ResolveProxy( const CHTTPClientWorkThread &thread, const char *pchProxy )
{
	CUtlString strHostAndPort = Before( AfterCredentials( After( pchProxy, "//" ) ), "/" );
	const char *pchColon = strchr( strHostAndPort, ':' );
	CUtlString strHost = Before( strHostAndPort, ":" );
	int nPort = pchColon ? Q_atoi( pchColon + 1 ) : 0;
	if ( strHost.IsEmpty() || nPort <= 0 || nPort > UINT16_MAX )
		return netadr_t();
	return netadr_t( thread.LookUpHost( strHost ), nPort );
}

void AppendExclusions( CUtlVector< CUtlString > &vecExclusions, const char *pchList )
{
	while ( *pchList )
	{
		vecExclusions.AddToTail( Before( pchList, ",;" ) );
		pchList += vecExclusions.Tail().Length();
		if ( *pchList )
			pchList++;
	}
}

bool BIsInNetwork( const char *pchHost, const char *pchNetwork )
{
	const char *pchSlash = strchr( pchNetwork, '/' );
	int cPrefixBits = pchSlash ? Q_atoi( pchSlash + 1 ) : 0;
	if ( cPrefixBits < 1 || cPrefixBits > k_cAddressBits )
		return false;

	uint32 unNetwork = ParseDottedQuad( Before( pchNetwork, "/" ) );
	uint32 unHost = ParseDottedQuad( pchHost );
	return unNetwork && unHost && ( unNetwork ^ unHost ) >> ( k_cAddressBits - cPrefixBits ) == 0;
}

bool BExclusionCovers( const char *pchExclusion, const char *pchHost )
{
	if ( strcmp( pchExclusion, "<local>" ) == 0 )
		return strcmp( pchHost, "127.0.0.1" ) == 0 || Q_stricmp( pchHost, "localhost" ) == 0;
	pchExclusion = After( pchExclusion, "//" );
	return Q_stricmp( pchExclusion, pchHost ) == 0 || BIsInNetwork( pchHost, pchExclusion );
}

bool BChooseProxy( const netadr_t &adrProxy, const CUtlVector< CUtlString > &vecExclusions, const CHTTPClientRequest *pRequest,
	netadr_t *pAdrChosen )
{
	if ( !BCanConnectTo( adrProxy ) || CHTTPClientWorkThread::BIsHostExcludedFromProxy( pRequest, vecExclusions ) )
		return false;
	*pAdrChosen = adrProxy;
	return true;
}
}  // namespace

uint32 CHTTPClientWorkThread::LookUpHost( const char *pchHost ) const
{
	if ( const uint32 unIP = ParseDottedQuad( pchHost ) )
		return unIP;
	return RunLookup( [strHost = CUtlString( pchHost )] { return ResolveHostNameToIP( strHost ); },
		[this] { return m_pThreadPool->BIsExiting(); } );
}

bool CHTTPClientWorkThread::BIsHostExcludedFromProxy(
	const CHTTPClientRequest *pRequest, const CUtlVector< CUtlString > &vecExclusions )
{
	CUtlString strHost = HostWithoutPort( *pRequest );
	return std::ranges::any_of(
		vecExclusions, [&]( const CUtlString &strExclusion ) { return BExclusionCovers( strExclusion, strHost ); } );
}

// If the environment has no proxy, or the proxy has no address yet, this is called again for the next request.
void CHTTPClientWorkThread::LoadAutoDetectedProxySettings()
{
	m_bAutoDetectProxy = true;
	const char *pchProxy = getenv( "http_proxy" );
	if ( !pchProxy )
		pchProxy = getenv( "all_proxy" );
	const char *pchExclusions = getenv( "no_proxy" );
	if ( !pchProxy || ( pchExclusions && strcmp( pchExclusions, "*" ) == 0 ) )
		return;
	const double flStart = Plat_FloatTime();
	if ( flStart < m_flNextProxyLookup )
		return;

	m_vecAutoDetectedProxyExcludedHosts.RemoveAll();
	if ( pchExclusions )
		AppendExclusions( m_vecAutoDetectedProxyExcludedHosts, pchExclusions );
	m_adrAutoDetectedProxy = ResolveProxy( *this, pchProxy );
	m_bAutoDetectedProxySettingsLoaded = BCanConnectTo( m_adrAutoDetectedProxy );
	const double flEnd = Plat_FloatTime();
	m_flNextProxyLookup = flEnd + std::max( k_flMinSecondsBetweenProxyLookups, 10 * ( flEnd - flStart ) );

	LogHTTP( "Auto-detected proxy settings: auto-detect(%s), proxy(%s), exclude:\n", m_bAutoDetectProxy ? "true" : "false",
		NetAdrToString( m_adrAutoDetectedProxy ) );
	for ( const CUtlString &strExclusion : m_vecAutoDetectedProxyExcludedHosts )
		LogHTTP( "  %s\n", strExclusion.Get() );
}

bool CHTTPClientWorkThread::BGetUserProxy( const CHTTPClientRequest *pRequest, netadr_t *pAdrProxy ) const
{
	return BChooseProxy( m_adrUserProxy, m_vecUserProxyExcludedHosts, pRequest, pAdrProxy );
}

bool CHTTPClientWorkThread::BGetAutoDetectedProxy( const CHTTPClientRequest *pRequest, netadr_t *pAdrProxy ) const
{
	return BChooseProxy( m_adrAutoDetectedProxy, m_vecAutoDetectedProxyExcludedHosts, pRequest, pAdrProxy );
}

// Uses the result of the first request to this address, while that is remembered.
bool CHTTPClientWorkThread::BGetRememberedProxy( const CHTTPClientRequest *pRequest, netadr_t *pAdrProxy )
{
	CUtlVector< Route_t > &vecRoutes = m_vecProxyResultsByHost;
	const netadr_t &adrTarget = pRequest->GetRoute().m_adrTarget;

	Route_t *pRoute = std::ranges::find( vecRoutes, adrTarget, &Route_t::m_adrTarget );
	if ( pRoute != vecRoutes.end() )
	{
		std::rotate( pRoute, pRoute + 1, vecRoutes.end() );
	}
	else
	{
		if ( vecRoutes.Count() == k_cMaxRememberedRoutes )
			vecRoutes.Remove( 0 );
		vecRoutes.AddToTail( { adrTarget, adrTarget } );
		BGetAutoDetectedProxy( pRequest, &vecRoutes.Tail().m_adrConnect );
	}

	if ( vecRoutes.Tail().m_adrConnect == adrTarget )
		return false;
	*pAdrProxy = vecRoutes.Tail().m_adrConnect;
	return true;
}

void CHTTPClientWorkThread::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "CHTTPClientWorkThread", this, pchName );
	CWorkThread::Validate( validator, pchName );
	ValidateOwned(
		m_vecAutoDetectedProxyExcludedHosts, m_strLastUserProxyHostString, m_vecUserProxyExcludedHosts, m_vecProxyResultsByHost );
}

void CHTTPClient::SetManualProxy( bool bEnable, const char *pchProxyHost )
{
	CUtlString strProxyHost = pchProxyHost;
	LogHTTP( "Manually configured HTTP Proxy: %s\n", AfterCredentials( strProxyHost ) );
	m_mapRoutes.RemoveAll();

	std::lock_guard lock( m_MutexProxySettings );
	m_strProxyHostString = std::move( strProxyHost );
	m_bUseManualProxy = bEnable;
}

void CHTTPClient::AddManualProxyExclusions( const char *pchExclusions )
{
	LogHTTP( "Manually configured HTTP Proxy exclusion list: %s\n", pchExclusions );
	std::lock_guard lock( m_MutexProxySettings );
	AppendExclusions( m_vecProxyOverrideExcludedHosts, pchExclusions );
}

void CHTTPClient::SetCacheProxyResultsByHostname( bool bEnable )
{
	LogHTTP( "Cache Proxy results by hostname: %s\n", bEnable ? "Enabled" : "Disabled" );
	std::lock_guard lock( m_MutexProxySettings );
	m_bCacheProxyResultsByHostname = bEnable;
}

bool CHTTPClient::BShouldRequestUseProxy(
	CHTTPClientWorkThread *pThread, const CHTTPClientRequest *pRequest, netadr_t *pAdrProxy )
{
	bool bValid = pThread && pRequest && pAdrProxy;
	AssertMsg( bValid, "Invalid parameters to CHTTPClient::BShouldRequestUseProxy" );
	if ( !bValid )
		return false;

	if ( !pThread->m_bAutoDetectedProxySettingsLoaded )
		pThread->LoadAutoDetectedProxySettings();

	std::unique_lock lock( m_MutexProxySettings );
	pThread->m_bUsingUserProxy = m_bUseManualProxy;
	bool bRemember = m_bCacheProxyResultsByHostname;
	bool bNewManualHost = m_bUseManualProxy && m_strProxyHostString != pThread->m_strLastUserProxyHostString;
	if ( bNewManualHost )
	{
		pThread->m_strLastUserProxyHostString = m_strProxyHostString;
		pThread->m_vecUserProxyExcludedHosts.RemoveAll();
		pThread->m_vecUserProxyExcludedHosts.AddVectorToTail( m_vecProxyOverrideExcludedHosts );
	}
	lock.unlock();

	// The DNS look-up must not be under the lock, or the main loop might wait for it.
	if ( bNewManualHost )
		pThread->m_adrUserProxy = ResolveProxy( *pThread, pThread->m_strLastUserProxyHostString );
	if ( pThread->m_bUsingUserProxy )
		return pThread->BGetUserProxy( pRequest, pAdrProxy );
	if ( bRemember && pThread->m_bAutoDetectedProxySettingsLoaded )
		return pThread->BGetRememberedProxy( pRequest, pAdrProxy );

	pThread->m_vecProxyResultsByHost.RemoveAll();
	return pThread->BGetAutoDetectedProxy( pRequest, pAdrProxy );
}

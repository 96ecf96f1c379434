#include "common/settings/weburls.h"

#include "common/settings/deployment.h"
#include "core0/strtools.h"
#include "core0/system.h"
#include "public/core1/utlstring.h"
#include "core1/utlsymbol.h"

#include <algorithm>

static constexpr const char *k_pchHTTP = "http://";
static constexpr const char *k_pchHTTPS = "https://";

// Returns a string in the global symbol table, so that it stays valid when the setting changes.
static const char *BaseURL( const char *pchScheme, const ConVar &host, const char *pchPath )
{
	return CUtlSymbolRef( CUtlStringBuilder( "%s%s%s", pchScheme, host.GetString(), pchPath ) ).String();
}

const char *GetWebAPIBaseURL( EUniverse eUniverse, bool bUseHTTPS )
{
	if ( eUniverse == k_EUniverseDev )
		return "http://127.0.0.1:8282";

	bool bBeta = eUniverse == k_EUniverseBeta || ( eUniverse == k_EUniverseInternal && bUseHTTPS );
	return BaseURL( bUseHTTPS ? k_pchHTTPS : k_pchHTTP, bBeta ? g_HostWebAPIBeta : g_HostWebAPIPublic, "" );
}

void GetCommunityBaseURL( EUniverse eUniverse, CUtlString *pstrURL )
{
	if ( eUniverse != k_EUniverseDev )
	{
		pstrURL->Set( BaseURL( k_pchHTTP, eUniverse == k_EUniverseBeta ? g_HostCommunityBeta : g_HostCommunityPublic, "/" ) );
		return;
	}

	char rgchMachine[256] = "";
	GetLocalHostname( rgchMachine, sizeof( rgchMachine ) );
	pstrURL->Format( "http://%s.%s/community/", rgchMachine, g_DomainInternal.GetString() );
}

void GetCommunityCDNBaseURL( EUniverse eUniverse, CUtlString *pstrURL )
{
	if ( eUniverse == k_EUniversePublic )
		pstrURL->Set( BaseURL( k_pchHTTP, g_HostCommunityCDN, "/" ) );
	else
		GetCommunityBaseURL( eUniverse, pstrURL );
}

const char *GetCommunityMediaBaseURL( EUniverse eUniverse )
{
	switch ( eUniverse )
	{
	case k_EUniverseBeta:
		return BaseURL( k_pchHTTP, g_HostCDNTest, "/tavokcommunity/beta/" );
	case k_EUniverseDev:
		return "http://localhost/community/public/";
	default:
		return BaseURL( k_pchHTTP, g_HostMedia, "/tavokcommunity/public/" );
	}
}

const char *GetStoreGraphicsBaseURL( EUniverse eUniverse )
{
	if ( eUniverse == k_EUniverseDev )
		return "http://localhost/storefront/v/gfx/";
	return BaseURL( k_pchHTTP, g_HostStoreGraphics, "/v/gfx/" );
}

// Returns the length of "http://" or "https://" at the start of the address, or 0.
static int WebSchemeLength( const char *pchURL )
{
	for ( const char *pchScheme : { k_pchHTTP, k_pchHTTPS } )
	{
		if ( !Q_strnicmp( pchURL, pchScheme, Q_strlen( pchScheme ) ) )
			return Q_strlen( pchScheme );
	}
	return 0;
}

bool BNormalizeWebURL( char *pchURL, uint32 cubURL )
{
	int cchScheme = WebSchemeLength( pchURL );
	if ( !*pchURL || ( cchScheme == 0 && strstr( pchURL, "://" ) ) )
		return false;

	CUtlString strURL = cchScheme > 0 ? CUtlString( pchURL, cchScheme ) : CUtlString( k_pchHTTP );
	const char *pchAddress = pchURL + cchScheme;
	strURL.AppendFormat( strchr( pchAddress, '.' ) ? "%s" : "www.%s.com", pchAddress );
	Q_strncpy( pchURL, strURL, std::min< uint32 >( cubURL, INT32_MAX ) );
	return true;
}

// A content server serves only within a session. The client opens one by sending a random key, encrypted for the
// service. From then on each request carries a counter, and a digest that only a holder of the key can compute.

#include "clientdll/content/download/csinterface.transport.h"

#include "clientdll/content/download/csinterface.internal.h"
#include "clientdll/engine/tavokengine.h"
#include "clientdll/user/user.h"
#include "common/crypto/crypto.h"
#include "common/log/enum_names.h"
#include "common/net/clientkeymgr.h"
#include "core1/validate.h"

namespace
{
void SetNumberParam( CHTTPClientRequest &request, const char *pchName, uint64 ulValue )
{
	const CFormatBuffer< 32 > value( "%llu", ulValue );
	request.SetPOSTParamRaw( pchName, value, Q_strlen( value ) );
}
}  // namespace

CCSInterface::~CCSInterface()
{
	explicit_bzero( m_rgubSessionKey, sizeof( m_rgubSessionKey ) );
}

bool CCSInterface::OpenConnection()
{
	if ( BIsConnected() )
		return true;

	CJobLocal< CHTTPExchange > exchange( m_manager.GetHTTPClient(), CreateRequest( k_EHTTPMethodPOST, "/initsession/" ) );
	if ( !BAddNewSessionKey( exchange->GetRequest() ) )
	{
		Log( "OpenConnection - ERROR: failed to encrypt session key" );
		return false;
	}

	const CTavokID tavokID = m_manager.GetUser()->GetTavokID();
	m_bAnonymousUser = tavokID.GetEAccountType() == k_EAccountTypeAnonUser;
	if ( m_bAnonymousUser )
	{
		SetNumberParam( exchange->GetRequest(), "anonymoususer", 1 );
		SetNumberParam( exchange->GetRequest(), "tavokid", tavokID.ToUint64() );
	}

	if ( !exchange->BYieldingSend() )
	{
		Log( "OpenConnection - ERROR: timeout waiting for HTTP request" );
		return false;
	}
	if ( const auto eStatus = EHTTPStatusCode( exchange->GetStatus() ); eStatus != k_EHTTPStatusCode200OK )
	{
		Log( "OpenConnection - ERROR: HTTP response %d (%s)", eStatus, PchNameFromEHTTPStatusCode( eStatus ) );
		return false;
	}

	KeyValues kvReply( "initsession" );
	if ( !exchange->BReadBody( kvReply ) || !kvReply.FindKey( "sessionid" ) || !kvReply.FindKey( "req-counter" ) )
		return false;
	m_ulSessionID = kvReply.GetUint64( "sessionid" );
	m_ulRequestCounter = kvReply.GetUint64( "req-counter" );
	Log( "OpenConnection - Success!" );
	return true;
}

bool CCSInterface::BAddNewSessionKey( CHTTPClientRequest &request )
{
	uint8 rgubEncrypted[1056];
	uint32 cubEncrypted = sizeof( rgubEncrypted );
	const ClientKey_t *pKey = g_ClientKeyMgr.GetKey( k_EKeyClassSystem, GTavokEngine().GetConnectedUniverse() );
	if ( !pKey || !CCrypto::GenerateRandomBlock( m_rgubSessionKey, sizeof( m_rgubSessionKey ) ) ||
		!CCrypto::RSAEncrypt(
			m_rgubSessionKey, sizeof( m_rgubSessionKey ), rgubEncrypted, &cubEncrypted, pKey->m_rgubKey, pKey->m_cubKey ) )
		return false;

	request.SetPOSTParamRaw( "sessionkey", rgubEncrypted, cubEncrypted );
	return true;
}

void CCSInterface::CloseConnection()
{
	CDepotHTTPDownloadInterface::CloseConnection();
	m_vecAuthenticatedDepots.RemoveAll();
	m_ulSessionID = 0;
}

// The digest covers the URL as it is before the base class appends to it.
void CCSInterface::PrepareRequest( CHTTPClientRequest &request )
{
	const uint64 rgulCounters[] = { m_ulSessionID, ++m_ulRequestCounter };
	CSHA1 sha1;
	sha1.Update( reinterpret_cast< const uint8 * >( rgulCounters ), sizeof( rgulCounters ) );
	sha1.Update( m_rgubSessionKey, sizeof( m_rgubSessionKey ) );
	sha1.Update( reinterpret_cast< const uint8 * >( request.GetURL() ), Q_strlen( request.GetURL() ) );
	sha1.Final();

	uint8 rgubDigest[k_cubSHA1Hash];
	char rgchDigest[2 * k_cubSHA1Hash + 1];
	sha1.GetHash( rgubDigest );
	Q_binarytohex( rgubDigest, sizeof( rgubDigest ), rgchDigest, sizeof( rgchDigest ) );
	request.SetRequestHeaderValue( "x-tavok-auth",
		CFormatBuffer< 128 >( "sessionid=%llu;req-counter=%llu;hash=%s;", m_ulSessionID, m_ulRequestCounter, rgchDigest ) );

	CDepotHTTPDownloadInterface::PrepareRequest( request );
}

// A refusal is not remembered: the next request for the depot asks again.
EResult CCSInterface::AuthenticateDepotID( DepotId_t unDepotID )
{
	if ( m_vecAuthenticatedDepots.HasElement( unDepotID ) )
		return k_EResultOK;
	if ( !BIsConnected() )
		return k_EResultNoConnection;

	CJobLocal< CHTTPExchange > exchange( m_manager.GetHTTPClient(), CreateRequest( k_EHTTPMethodPOST, "/authdepot/" ) );
	PrepareRequest( exchange->GetRequest() );
	if ( m_bAnonymousUser )
		SetNumberParam( exchange->GetRequest(), "depotid", unDepotID );

	if ( !exchange->BYieldingSend() )
	{
		Log( "AuthenticateDepotID (%d) - ERROR: failed to send HTTP request", unDepotID );
		return k_EResultFail;
	}
	if ( const auto eStatus = EHTTPStatusCode( exchange->GetStatus() ); eStatus != k_EHTTPStatusCode200OK )
	{
		Log( "AuthenticateDepotID (%d) - ERROR: HTTP response %d (%s)", unDepotID, eStatus,
			PchNameFromEHTTPStatusCode( eStatus ) );
		return k_EResultFail;
	}

	m_vecAuthenticatedDepots.AddToTail( unDepotID );
	Log( "AuthenticateDepotID (%d) - Success!", unDepotID );
	return k_EResultOK;
}

bool CCSInterface::BIsResponseFromOtherSession( const CHTTPClientResponse &response ) const
{
	return Q_strtoui64( response.GetResponseHeaderValue( "x-tavok-sid", "0" ), NULL, 10 ) != m_ulSessionID;
}

void CCSInterface::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "CCSInterface", this, pchName );
	CDepotHTTPDownloadInterface::Validate( validator, pchName );
	ValidateOwned( m_vecAuthenticatedDepots );
}

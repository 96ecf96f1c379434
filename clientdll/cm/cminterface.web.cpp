// Secrets that the session fetches for other components: a web token, and the keys of depots.

#include "clientdll/cm/cminterface.h"

#include "clientdll/engine/tavokengine.h"
#include "common/crypto/crypto.h"
#include "common/jobs/joblocal.h"
#include "common/messages/msgprotobuf.h"
#include "common/net/clientkeymgr.h"
#include "common/net/http/http.h"
#include "common/net/http/httpclient.h"
#include "common/settings/weburls.h"
#include "core1/KeyValues.h"
#include "tavokmessages_clientserver.pb.h"

namespace
{
struct SessionKey_t
{
	~SessionKey_t() { explicit_bzero( m_rgub, sizeof( m_rgub ) ); }
	uint8 m_rgub[k_nSymmetricKeyLen];
};

// The secret travels under a fresh key, and that key under the universe's public key.
bool BAddEncryptedSecret( CHTTPClientRequest &request, EUniverse eUniverse, std::span< const char > secret )
{
	SessionKey_t sessionKey;
	if ( !CCrypto::GenerateRandomBlock( sessionKey.m_rgub, k_nSymmetricKeyLen ) )
		return false;

	uint8 rgubEncrypted[1056];
	uint32 cubEncrypted = sizeof( rgubEncrypted );
	const ClientKey_t *pKey = g_ClientKeyMgr.GetKey( k_EKeyClassSystem, eUniverse );
	AssertAsOrReturn( pKey &&
			CCrypto::RSAEncrypt(
				sessionKey.m_rgub, k_nSymmetricKeyLen, rgubEncrypted, &cubEncrypted, pKey->m_rgubKey, pKey->m_cubKey ),
		"CCrypto::RSAEncrypt( rgubSessionKey, k_nSymmetricKeyLen, rgubSessionKeyRSAEncrypted, &unLengthUsed, "
		"pKey->m_rgubKey, pKey->m_cubKey )",
		false );
	request.SetPOSTParamRaw( "sessionkey", rgubEncrypted, cubEncrypted );

	cubEncrypted = sizeof( rgubEncrypted );
	AssertAsOrReturn( CCrypto::SymmetricEncrypt( reinterpret_cast< const uint8 * >( secret.data() ), secret.size(), rgubEncrypted,
						  &cubEncrypted, sessionKey.m_rgub, k_nSymmetricKeyLen ),
		"CCrypto::SymmetricEncrypt( (uint8 *)rgchWebAPIAuthenticateUserToken, sizeof(rgchWebAPIAuthenticateUserToken), "
		"rgLoginKeyEncrypted, &unBytesUsed, rgubSessionKey, k_nSymmetricKeyLen )",
		false );
	request.SetPOSTParamRaw( "encrypted_loginkey", rgubEncrypted, cubEncrypted );
	return true;
}

// Returns NULL if nothing was sent.
CRefPtr< CHTTPRequestHandle > SendAuthenticateUser( CTavokID tavokID, std::span< const char > secret )
{
	// HTTPS, because the reply carries the token in the clear.
	const EUniverse eUniverse = GTavokEngine().GetConnectedUniverse();
	CUtlString sURL;
	sURL.Format( "%s/ITavokUserAuth/AuthenticateUser/v0001/", GetWebAPIBaseURL( eUniverse, true ) );
	auto pRequest = AdoptRef( new CHTTPClientRequest( k_EHTTPMethodPOST, sURL.Get() ) );

	const std::string sTavokID = std::to_string( tavokID.ToUint64() );
	pRequest->SetPOSTParamRaw( "format", "vdf", 3 );
	pRequest->SetPOSTParamRaw( "tavokid", sTavokID.data(), sTavokID.size() );

	CHTTPClient *pClient = GTavokEngine().GetHTTPClient();
	if ( !pClient || !BAddEncryptedSecret( *pRequest, eUniverse, secret ) )
		return NULL;
	return AdoptRef( pClient->SendRequest( pRequest, false ) );
}

bool BReadToken( const CUtlBuffer &bufBody, char *pchToken, int cchToken )
{
	if ( bufBody.TellPut() == 0 )
		return false;

	CUtlBuffer bufText( bufBody.Base(), bufBody.TellPut(), CUtlBuffer::READ_ONLY | CUtlBuffer::TEXT_BUFFER );
	CKeyValuesAutoDelete pkvReply( new KeyValues( "authenticateuser" ) );
	if ( !pkvReply->LoadFromBuffer( "authenticateuser", bufText ) || !pkvReply->FindKey( "token" ) )
		return false;
	Q_strncpy( pchToken, pkvReply->GetString( "token" ), cchToken );
	return true;
}
}  // namespace

bool CCMInterface::BYieldingWebAPIAuthenticateUser( char *pchToken, int cchToken )
{
	const auto &rgchSecret = m_rgchWebAPIAuthenticateUserNonce[0] ? m_rgchWebAPIAuthenticateUserNonce : m_rgchLoginKey;
	CJobLocal< CRefPtr< CHTTPRequestHandle > > request( SendAuthenticateUser( m_TavokID, rgchSecret ) );
	CHTTPRequestHandle *pHandle = *request;
	if ( !pHandle || !pHandle->BYieldingWaitForCompletion() )
		return false;

	const CHTTPClientResponse *pResponse = pHandle->AccessResponse();
	return pResponse->GetStatusCode() == k_EHTTPStatusCode200OK && BReadToken( pResponse->GetBody(), pchToken, cchToken );
}

EResult CCMInterface::BYieldingGetDecryptionKeyForDepot( AppId_t nAppID, DepotId_t nDepotID, CUtlBuffer *pKey )
{
	if ( !BYieldingTryCMConnection() )
	{
		AssertMsg( false, "Couldn't connect to CM for BYieldingGetDecryptionKeyForDepot( %u )", nDepotID );
		return k_EResultNoConnection;
	}

	CJobLocal< CProtoBufMsg< CMsgClientGetDepotDecryptionKey > > request( k_EMsgClientGetDepotDecryptionKey );
	request->SetSourceJobID( GJobCur().GetJobID() );
	request->Body().set_depot_id( nDepotID );
	request->Body().set_app_id( nAppID );
	if ( !BSendProtoBufMsg( *request ) )
	{
		AssertMsg( false, "Couldn't send msg to CM for BYieldingGetDecryptionKeyForDepot( %u )", nDepotID );
		return k_EResultNoConnection;
	}

	// A job often asks for one key after another. A late reply to an earlier request must not become this depot's key.
	CJobLocal< CProtoBufMsg< CMsgClientGetDepotDecryptionKeyResponse > > reply;
	do
	{
		if ( !GJobCur().BYieldingWaitForMsg( &*reply, k_EMsgClientGetDepotDecryptionKeyResponse ) )
		{
			AssertMsg( false, "Couldn't get decryption key for depot: %u", nDepotID );
			return k_EResultTimeout;
		}
	} while ( reply->Body().has_depot_id() && reply->Body().depot_id() != nDepotID );

	const std::string &key = reply->Body().depot_encryption_key();
	pKey->Purge();
	pKey->Put( key.data(), key.size() );
	return EResult( reply->Body().eresult() );
}

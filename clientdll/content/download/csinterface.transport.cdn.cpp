// A CDN edge serves a URL that ends with a token. The CM issues one for each depot and virtual host, and the user's
// configuration keeps it until shortly before it expires.

#include "clientdll/content/download/csinterface.transport.h"

#include "clientdll/engine/config/configstore.h"
#include "clientdll/engine/tavokengine.h"
#include "clientdll/user/base/clientjob.h"
#include "clientdll/user/user.h"
#include "common/jobs/joblocal.h"
#include "common/messages/msgprotobuf.h"
#include "core1/validate.h"
#include "public/rtime.h"
#include "tavokmessages_clientserver.pb.h"

EResult CDepotCDNInterface::AuthenticateDepotID( DepotId_t unDepotID )
{
	if ( m_mapAuthTokens.HasElement( unDepotID ) )
		return k_EResultOK;

	CJobLocal< CUtlString > strToken;
	if ( !BYldGetCDNAuthToken( unDepotID, &*strToken ) )
	{
		Log( "AuthenticateDepotID (%d) - ERROR: Failed to get CDN auth token from Tavok", unDepotID );
		return k_EResultFail;
	}

	m_mapAuthTokens.InsertOrOverwrite( unDepotID, *strToken );
	Log( "AuthenticateDepotID (%d) - Success!", unDepotID );
	return k_EResultOK;
}

// The edge may refuse a token before its time is over. The next request for a depot then gets a new one.
void CDepotCDNInterface::OnHTTPStatus( int nStatus )
{
	if ( nStatus == k_EHTTPStatusCode401Unauthorized || nStatus == k_EHTTPStatusCode403Forbidden )
		DropTokens();
	CDepotHTTPDownloadInterface::OnHTTPStatus( nStatus );
}

// An edge can refuse every request. So that the CM is not asked again after each, a depot's token is dropped only once.
void CDepotCDNInterface::DropTokens()
{
	for ( int iToken : m_mapAuthTokens.Indices() )
	{
		const DepotId_t unDepotID = m_mapAuthTokens.Key( iToken );
		if ( m_vecDepotsWithDroppedToken.HasElement( unDepotID ) )
			continue;

		m_vecDepotsWithDroppedToken.AddToTail( unDepotID );
		m_manager.GetUser()->SetUserConfigInt( k_EUserConfigSectionDepots, GetConfigKey( unDepotID, "expires" ), 0 );
		m_mapAuthTokens.RemoveAt( iToken );
	}
}

CDepotCDNInterface::ConfigKey_t CDepotCDNInterface::GetConfigKey( DepotId_t unDepotID, const char *pchName ) const
{
	return ConfigKey_t( "%d\\CDN\\%s\\%s", unDepotID, m_sVHost.Get(), pchName );
}

// Returns whether the token is valid now. A stored token is renewed a day before its end, and still serves if that fails.
bool CDepotCDNInterface::BYldGetCDNAuthToken( DepotId_t unDepotID, CUtlString *pstrToken )
{
	CUser &user = *m_manager.GetUser();
	const ConfigKey_t keyToken = GetConfigKey( unDepotID, "token" );
	const ConfigKey_t keyExpires = GetConfigKey( unDepotID, "expires" );

	int32 nExpires = 0;
	char rgchToken[CConfigStore::k_cchMaxString + 1];
	if ( user.GetUserConfigString( k_EUserConfigSectionDepots, keyToken, rgchToken, sizeof( rgchToken ) ) )
	{
		*pstrToken = rgchToken;
		user.BGetUserConfigInt( k_EUserConfigSectionDepots, keyExpires, &nExpires );
	}

	// By this machine's clock, if it is days behind, a token that has ended would never be due for renewal.
	const RTime32 rtNow = GTavokEngine().GetServerRealTime();
	const RTime32 rtExpires = nExpires;
	if ( CRTime::RTime32DateAdd( rtNow, 1, k_ETimeUnitDay ) <= rtExpires )
		return true;

	CJobLocal< CProtoBufMsg< CMsgClientGetCDNAuthToken > > msg( k_EMsgClientGetCDNAuthToken );
	msg->Body().set_app_id( unDepotID );
	msg->Body().set_host_name( m_sVHost.Get() );

	CJobLocal< CProtoBufMsg< CMsgClientGetCDNAuthTokenResponse > > msgReply;
	if ( !BYieldingAskUnderOwnID( &user, *msg, *msgReply, k_EMsgClientGetCDNAuthTokenResponse ) ||
		msgReply->Body().eresult() != k_EResultOK )
		return rtNow < rtExpires;

	*pstrToken = msgReply->Body().token().c_str();
	user.SetUserConfigString( k_EUserConfigSectionDepots, keyToken, *pstrToken );
	user.SetUserConfigInt( k_EUserConfigSectionDepots, keyExpires, msgReply->Body().expiration_time() );
	return rtNow < msgReply->Body().expiration_time();
}

void CDepotCDNInterface::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "CDepotCDNInterface", this, pchName );
	CDepotHTTPDownloadInterface::Validate( validator, pchName );
	ValidateOwned( m_mapAuthTokens, m_vecDepotsWithDroppedToken );
}

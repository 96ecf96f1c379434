/*
 * Offers the client's C++ interfaces as plain functions. Those for pipes, users and callbacks go
 * straight to GTavokClient(). Those that act for a user look up its interface from the two handles
 * on each call, through GetUser. The game server functions take the pointer that Tavok_GetGSHandle
 * returned. Without an interface, a call does nothing and returns false or 0 if it returns
 * anything, so a caller cannot tell that case from an ordinary refusal.
 */
#include "public/client_capi.h"

#include "clientdll/engine/tavokclient.h"
#include "interfaces/iclientgameserver.h"
#include "interfaces/iclientuser.h"

// Nothing is kept between calls, so the handles must be valid each time. The assertion reports a
// missing interface, but NULL is still returned, and callers have to test for it.
static IClientUser *GetUser( HTavokUser hUser, HTavokPipe hPipe )
{
	IClientUser *pTavokUser = GTavokClient().GetIClientUser( hUser, hPipe, "TavokUser016" );
	Assert( pTavokUser );
	return pTavokUser;
}

HTavokPipe Tavok_CreateTavokPipe()
{
	return GTavokClient().CreateTavokPipe();
}

bool Tavok_BReleaseTavokPipe( HTavokPipe hPipe )
{
	return GTavokClient().BReleaseTavokPipe( hPipe );
}

HTavokUser Tavok_CreateLocalUser( HTavokPipe *phPipe, EAccountType eAccountType )
{
	return GTavokClient().CreateLocalUser( phPipe, eAccountType );
}

HTavokUser Tavok_CreateGlobalUser( HTavokPipe *phPipe )
{
	return GTavokClient().CreateGlobalUser( phPipe );
}

HTavokUser Tavok_ConnectToGlobalUser( HTavokPipe hPipe )
{
	return GTavokClient().ConnectToGlobalUser( hPipe );
}

// Takes the pipe before the user, unlike the functions below that take both handles.
void Tavok_ReleaseUser( HTavokPipe hPipe, HTavokUser hUser )
{
	GTavokClient().ReleaseUser( hPipe, hUser );
}

void Tavok_SetLocalIPBinding( uint32 unIP, uint16 usPort )
{
	GTavokClient().SetLocalIPBinding( unIP, usPort );
}

// The arguments and the result pass through unchanged, so the meaning of pbFailed is that of
// GetAPICallResult.
bool Tavok_GetAPICallResult(
	HTavokPipe hPipe, TavokAPICall_t hCall, void *pCallback, int32 cubCallback, int32 iCallbackExpected, bool *pbFailed )
{
	return GTavokClient().GetAPICallResult( hPipe, hCall, pCallback, cubCallback, iCallbackExpected, pbFailed );
}

bool Tavok_BGetCallback( HTavokPipe hPipe, CallbackMsg_t *pMsg )
{
	return GTavokClient().BGetCallback( hPipe, pMsg );
}

void Tavok_FreeLastCallback( HTavokPipe hPipe )
{
	GTavokClient().FreeLastCallback( hPipe );
}

// Returns nothing, so a missing user interface goes unnoticed here. Tavok_BLoggedOn tells the
// state of the logon.
void Tavok_LogOn( HTavokUser hUser, HTavokPipe hPipe, uint64 ulTavokID )
{
	if ( IClientUser *pUser = GetUser( hUser, hPipe ) )
		pUser->LogOn( false, CTavokID( ulTavokID ) );
}

void Tavok_LogOff( HTavokUser hUser, HTavokPipe hPipe )
{
	if ( IClientUser *pUser = GetUser( hUser, hPipe ) )
		pUser->LogOff();
}

// False means either that the user is not logged on or that there is no interface for these
// handles.
bool Tavok_BLoggedOn( HTavokUser hUser, HTavokPipe hPipe )
{
	IClientUser *pUser = GetUser( hUser, hPipe );
	return pUser && pUser->BLoggedOn();
}

bool Tavok_BConnected( HTavokUser hUser, HTavokPipe hPipe )
{
	IClientUser *pUser = GetUser( hUser, hPipe );
	return pUser && pUser->BConnected();
}

int32 Tavok_InitiateGameConnection( HTavokUser hUser, HTavokPipe hPipe, void *pBlob, int32 cubMaxBlob, uint64 ulTavokIDServer,
	int32 nAppID, uint32 unIPServer, uint16 usPortServer, bool bSecure )
{
	IClientUser *pUser = GetUser( hUser, hPipe );
	// The app ID is signed in this function, so a negative one is turned away before a game ID is
	// made from it. The blob is then left untouched, and 0 is returned.
	if ( !pUser || nAppID < 0 )
		return 0;
	return pUser->InitiateGameConnectionOld( pBlob, cubMaxBlob, CTavokID( ulTavokIDServer ), CGameID::FromAppID( nAppID ),
		unIPServer, usPortServer, bSecure, NULL, 0 );
}

void Tavok_TerminateGameConnection( HTavokUser hUser, HTavokPipe hPipe, uint32 unIPServer, uint16 usPortServer )
{
	if ( IClientUser *pUser = GetUser( hUser, hPipe ) )
		pUser->TerminateGameConnection( unIPServer, usPortServer );
}

// The result is the interface pointer itself, not a number that is looked up later. It may be
// NULL, which the functions below accept.
IClientGameServer *Tavok_GetGSHandle( HTavokUser hUser, HTavokPipe hPipe )
{
	IClientGameServer *pTavokGameServer = GTavokClient().GetIClientGameServer( hUser, hPipe, "TavokGameServer011" );
	Assert( pTavokGameServer );
	return pTavokGameServer;
}

// Logs on without an account; no credentials pass through this function.
void Tavok_GSLogOn( IClientGameServer *pServer )
{
	if ( pServer )
		pServer->LogOnAnonymous();
}

void Tavok_GSLogOff( IClientGameServer *pServer )
{
	if ( pServer )
		pServer->LogOff();
}

bool Tavok_GSBLoggedOn( IClientGameServer *pServer )
{
	return pServer && pServer->BLoggedOn();
}

bool Tavok_GSBSecure( IClientGameServer *pServer )
{
	return pServer && pServer->BSecure();
}

// 0 stands for a missing server.
uint64 Tavok_GSGetTavokID( IClientGameServer *pServer )
{
	return pServer ? pServer->GetTavokID().ToUint64() : 0;
}

// The key and the cookie are passed on as pointers with their sizes; no copy is made here.
bool Tavok_GSSendTavok2UserConnect( IClientGameServer *pServer, uint32 unUserID, const void *pvRawKey, uint32 cubRawKey,
	uint32 unIP, uint16 usPort, const void *pvCookie, uint32 cubCookie )
{
	return pServer && pServer->_GSSendTavok2UserConnect( unUserID, pvRawKey, cubRawKey, unIP, usPort, pvCookie, cubCookie );
}

bool Tavok_GSSendTavok3UserConnect(
	IClientGameServer *pServer, uint64 ulTavokID, uint32 unIP, const void *pvCookie, uint32 cubCookie )
{
	return pServer && pServer->_GSSendTavok3UserConnect( CTavokID( ulTavokID ), unIP, pvCookie, cubCookie );
}

bool Tavok_GSSendUserDisconnect( IClientGameServer *pServer, uint64 ulTavokID, uint32 unUserID )
{
	return pServer && pServer->_GSSendUserDisconnect( CTavokID( ulTavokID ), unUserID );
}

bool Tavok_GSSendUserStatusResponse()
{
	return false;
}

bool Tavok_GSUpdateStatus(
	IClientGameServer *pServer, int32 cPlayers, int32 cPlayersMax, int32 cBots, const char *pchServerName, const char *pchMap )
{
	// True says that the update was passed on, not that it had an effect.
	if ( !pServer )
		return false;
	// This function takes one name where the interface takes two, so the same name fills both.
	pServer->_GSUpdateStatus( cPlayers, cPlayersMax, cBots, pchServerName, pchServerName, pchMap );
	return true;
}

bool Tavok_GSSetServerType( IClientGameServer *pServer, int32 nAppID, uint32 unFlags, uint32 unIP, uint16 usPort,
	const char *pchGameDir, const char *pchVersion )
{
	// The tests run from left to right, so neither a NULL server nor a negative app ID gets to the
	// call. The one port fills all three port arguments: 27015 is passed three times.
	return pServer && nAppID >= 0 &&
		pServer->_GSSetServerType( nAppID, unFlags, unIP, usPort, usPort, usPort, pchGameDir, pchVersion, false );
}

void Tavok_GSSetSpawnCount( IClientGameServer *pServer, uint32 cSpawns )
{
	if ( pServer )
		pServer->_GSSetSpawnCount( cSpawns );
}

bool Tavok_GSRemoveUserConnect( IClientGameServer *pServer, uint32 unUserID )
{
	return pServer && pServer->_GSRemoveUserConnect( unUserID );
}

// Without a server, neither the key buffer nor *pcubKey is written, so check the result before
// reading them.
bool Tavok_GSGetTavok2GetEncryptionKeyToSendToNewClient(
	IClientGameServer *pServer, void *pvKey, uint32 *pcubKey, uint32 cubMaxKey )
{
	return pServer && pServer->_GSGetTavok2GetEncryptionKeyToSendToNewClient( pvKey, pcubKey, cubMaxKey );
}

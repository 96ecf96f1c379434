#pragma once

// The plain C functions that the library exports, for hosts that hold no interface pointer. Each forwards to the client
// object or to one of its proxies. A host that polls callbacks does this once a frame:
//
//	CallbackMsg_t msg;
//	while ( Tavok_BGetCallback( hPipe, &msg ) )
//	{
//		Handle( msg );
//		Tavok_FreeLastCallback( hPipe );
//	}
//
// A function that is added here must also be added to clientdll/exports.map.

#include "public/callbacks/callback.h"

class IClientGameServer;

#pragma GCC visibility push( default )
extern "C"
{
	// Returns the client object in the given version, such as "TavokClient012", or NULL. pnReturnCode may be NULL.
	void *CreateInterface( const char *pchVersion, int *pnReturnCode );

	// As the IClientEngine methods of the same names.
	HTavokPipe Tavok_CreateTavokPipe();
	bool Tavok_BReleaseTavokPipe( HTavokPipe hPipe );
	HTavokUser Tavok_CreateLocalUser( HTavokPipe *phPipe, EAccountType eAccountType );
	HTavokUser Tavok_CreateGlobalUser( HTavokPipe *phPipe );
	HTavokUser Tavok_ConnectToGlobalUser( HTavokPipe hPipe );
	void Tavok_ReleaseUser( HTavokPipe hPipe, HTavokUser hUser );
	void Tavok_SetLocalIPBinding( uint32 unIP, uint16 usPort );
	bool Tavok_GetAPICallResult(
		HTavokPipe hPipe, TavokAPICall_t hCall, void *pCallback, int32 cubCallback, int32 iCallbackExpected, bool *pbFailed );

	// Hands out the pipe's oldest callback, and the same one again until Tavok_FreeLastCallback frees it and its payload.
	// When there is none, the strings that earlier calls returned to this thread become invalid.
	bool Tavok_BGetCallback( HTavokPipe hPipe, CallbackMsg_t *pMsg );
	void Tavok_FreeLastCallback( HTavokPipe hPipe );

	// These forward to IClientUser. For an unknown user they assert and return 0.
	void Tavok_LogOn( HTavokUser hUser, HTavokPipe hPipe, uint64 ulTavokID );
	void Tavok_LogOff( HTavokUser hUser, HTavokPipe hPipe );
	bool Tavok_BLoggedOn( HTavokUser hUser, HTavokPipe hPipe );
	bool Tavok_BConnected( HTavokUser hUser, HTavokPipe hPipe );
	int32 Tavok_InitiateGameConnection( HTavokUser hUser, HTavokPipe hPipe, void *pBlob, int32 cubMaxBlob, uint64 ulTavokIDServer,
		int32 nAppID, uint32 unIPServer, uint16 usPortServer, bool bSecure );
	void Tavok_TerminateGameConnection( HTavokUser hUser, HTavokPipe hPipe, uint32 unIPServer, uint16 usPortServer );

	// Tavok_GetGSHandle returns the handle that the Tavok_GS functions take. With NULL they do nothing and return 0.
	IClientGameServer *Tavok_GetGSHandle( HTavokUser hUser, HTavokPipe hPipe );
	void Tavok_GSLogOn( IClientGameServer *pServer );
	void Tavok_GSLogOff( IClientGameServer *pServer );
	bool Tavok_GSBLoggedOn( IClientGameServer *pServer );
	bool Tavok_GSBSecure( IClientGameServer *pServer );
	uint64 Tavok_GSGetTavokID( IClientGameServer *pServer );
	bool Tavok_GSSendTavok2UserConnect( IClientGameServer *pServer, uint32 unUserID, const void *pvRawKey, uint32 cubRawKey,
		uint32 unIP, uint16 usPort, const void *pvCookie, uint32 cubCookie );
	bool Tavok_GSSendTavok3UserConnect(
		IClientGameServer *pServer, uint64 ulTavokID, uint32 unIP, const void *pvCookie, uint32 cubCookie );
	bool Tavok_GSSendUserDisconnect( IClientGameServer *pServer, uint64 ulTavokID, uint32 unUserID );
	bool Tavok_GSSendUserStatusResponse();  // obsolete: ignores its arguments and returns false
	bool Tavok_GSUpdateStatus( IClientGameServer *pServer, int32 cPlayers, int32 cPlayersMax, int32 cBots,
		const char *pchServerName, const char *pchMap );
	bool Tavok_GSSetServerType( IClientGameServer *pServer, int32 nAppID, uint32 unFlags, uint32 unIP, uint16 usPort,
		const char *pchGameDir, const char *pchVersion );
	void Tavok_GSSetSpawnCount( IClientGameServer *pServer, uint32 cSpawns );
	bool Tavok_GSRemoveUserConnect( IClientGameServer *pServer, uint32 unUserID );
	bool Tavok_GSGetTavok2GetEncryptionKeyToSendToNewClient(
		IClientGameServer *pServer, void *pvKey, uint32 *pcubKey, uint32 cubMaxKey );

	// Crash reports. The first four describe the host; the last writes a dump with that description.
	void Breakpad_TavokMiniDumpInit( uint32 unAppID, const char *pchVersion, const char *pchDate, bool bFullMemory,
		uint32 unFirstValue, uint32 unSecondValue );
	void Breakpad_TavokSetAppID( uint32 unAppID );
	void Breakpad_TavokSetTavokID( uint64 ulTavokID );
	void Breakpad_TavokWriteMiniDumpSetComment( const char *pchComment );
	void Breakpad_TavokWriteMiniDumpUsingExceptionInfoWithBuildId( uint32 unExceptionInfo, uint32 unBuildID );
}
#pragma GCC visibility pop

#pragma once

// Carries a game's messages to and from its game coordinator, which is a server of the game's own inside the service. The
// library does not read them. Every kind of user has one relay.
//
//	coordinator.SendMessage( 0, unType, pubData, cubData );
//	// GCMessageQueued_t on the app's pipes
//	while ( coordinator.IsMessageAvailable( 0, &cubMessage ) )
//		coordinator.RetrieveMessage( 0, &unType, pubBuffer, cubBuffer, &cubMessage );
//
// App 0 stands for the app of the calling pipe. Messages are kept only for apps that run, and wait without a limit.

#include "clientdll/user/base/userpart.h"
#include "public/core1/utlmap.h"
#include "core1/utlqueue.h"
#include "public/core1/utlvector.h"
#include "core1/validate.h"
#include "interfaces/iclientgamecoordinator.h"
#include "public/servertime.h"

class CBaseUser;

class CClientGameCoordinator final : public IClientGameCoordinator, public CUserPart
{
public:
	explicit CClientGameCoordinator( CBaseUser *pUser ) : CUserPart( *pUser ), m_pUser( pUser ) {}

	// IClientGameCoordinator
	EGCResult SendMessage( AppId_t unAppID, uint32 unMsgType, const void *pvData, int32 cubData ) override;
	bool IsMessageAvailable( AppId_t unAppID, uint32 *pcubMsgSize ) override;
	EGCResult RetrieveMessage( AppId_t unAppID, uint32 *punMsgType, void *pvDest, int32 cubDest, uint32 *pcubMsgSize ) override;

	// For the user, when an app starts and stops. Registering twice keeps the messages; unregistering deletes them.
	void RegisterApp( AppId_t unAppID ) { m_mapMessageQueues.FindOrInsert( unAppID ); }
	void UnregisterApp( AppId_t unAppID ) { m_mapMessageQueues.Remove( unAppID ); }

	void OnMessageReceived( AppId_t unAppID, uint32 unMsgType, const void *pvData, uint32 cubData );

	void Validate( CValidator &validator, const char *pchName );

private:
	struct CGCMessage
	{
		void Validate( CValidator &validator, const char * ) { ValidateOwned( m_memory ); }

		uint32 m_unMsgType = 0;
		CUtlVector< uint8 > m_memory;
	};
	using Queue_t = CUtlQueue< CGCMessage >;

	void OnAccountChanged( CTavokID tavokIDFormer ) override;  // drops the messages; the apps stay registered
	Queue_t *FindQueueWithMessages( AppId_t unAppID );

	CBaseUser *const m_pUser;
	CUtlMap< AppId_t, Queue_t > m_mapMessageQueues;
	CSTime m_stNextHurriedReconnect{ 0 };
};

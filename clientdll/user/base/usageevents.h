#pragma once

// Reports to the service of how the client and its apps are used. Components reach these through CBaseUser's Track methods.

#include "clientdll/engine/internalcallbacks.h"
#include "clientdll/user/base/userpart.h"
#include "common/jobs/scheduledfunction.h"
#include "core1/KeyValues.h"
#include "public/callbacks/session.h"

class CBaseUser;

// Sends an event at once if the user is logged on. Otherwise the event joins a queue, which is written to
// "config/tavokevents_<account id>.pkv" under the working directory. The account's next logon, in this process or in a
// later one, sends what the file holds and deletes it.
class CUsageEvents final : public CUserPart
{
public:
	explicit CUsageEvents( CBaseUser &user );

	void TrackClientEvent( int32 eEvent, const void *pvPayload, int32 cubPayload );
	void TrackAppEvent( CGameID gameID, int32 eEvent, const char *pchExtraInfo );

	void Validate( CValidator &validator, const char *pchName );

private:
	void OnAccountChanged( CTavokID ) override {}  // each account has its own file
	void SendClientEvent( int32 eEvent, const void *pvPayload, int32 cubPayload );
	void SendAppEvent( CGameID gameID, int32 eEvent, uint8 bOffline, const char *pchExtraInfo );
	void SendQueuedEvent( KeyValues &event );

	KeyValues &AppendToQueue();
	void SaveQueue();
	void OnTavokServersConnected( TavokServersConnected_t * );

	CBaseUser &m_user;
	CKeyValuesAutoDelete m_kvAppEvents{ new KeyValues( "AppEvents" ) };  // one numbered child for each event
	uint32 m_unAccountIDOfQueue = 0;
	CInternalCallback< CUsageEvents, TavokServersConnected_t > m_CallbackTavokServersConnected;
};

// Collects the elements of the user interface that were used, and reports each once, five minutes after the first new one.
class CClientGUIUsage final : public CUserPart
{
public:
	explicit CClientGUIUsage( CBaseUser &user ) : CUserPart( user ), m_user( user ) {}

	// "Library\Games\Details" also counts as a use of "Library\Games" and of "Library". Case does not matter.
	void Track( const char *pchElement );

	void Validate( CValidator &validator, const char *pchName ) { m_dictUsage.Validate( validator, pchName ); }

private:
	void OnAccountChanged( CTavokID tavokIDFormer ) override;
	void ScheduledFlushUsage();

	CBaseUser &m_user;
	CUtlDict< bool > m_dictUsage;  // whether the element has been reported
	CScheduledFunction< CClientGUIUsage > m_ScheduledFlush{ this, &CClientGUIUsage::ScheduledFlushUsage };
};

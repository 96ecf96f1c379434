#pragma once

// Messages that must reach the service, but were made while the user was logged off. They wait here for the next logon.

#include "common/messages/msgbase.h"
#include "common/messages/msgprotobuf.h"
#include "public/core1/utlvector.h"

#include <memory>

class CCMInterface;

class CHeldMessages
{
public:
	explicit CHeldMessages( CCMInterface &cmInterface ) : m_cmInterface( cmInterface ) {}

	// Sends the message now if the session is logged on. Otherwise holds it for the session's current account.
	void SendOrHold( std::unique_ptr< CMsgBase_t< ExtendedClientMsgHdr_t > > pMsg );
	void SendOrHold( std::unique_ptr< IProtoBufMsg > pMsg );

	// Sends all held messages, oldest first.
	void SendAll();

	// Keeps the messages of this account, and those that were made while no account or an anonymous one was set.
	void DropOtherAccounts( CTavokID tavokID );
	void DropAll() { m_vecEnqueuedMessages.RemoveAll(); }

	void Validate( CValidator &validator, const char *pchName );

private:
	// Exactly one of the two pointers is set.
	struct EnqueuedMsg_t
	{
		CTavokID m_tavokID;
		std::unique_ptr< CMsgBase_t< ExtendedClientMsgHdr_t > > m_pClientMsg;
		std::unique_ptr< IProtoBufMsg > m_pProtoBufMsg;
	};

	void SendOrHold( EnqueuedMsg_t msg );
	void Send( const EnqueuedMsg_t &msg );

	CCMInterface &m_cmInterface;
	CUtlVector< EnqueuedMsg_t > m_vecEnqueuedMessages;
};

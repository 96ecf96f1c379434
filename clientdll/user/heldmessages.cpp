#include "clientdll/user/heldmessages.h"

#include "clientdll/cm/cminterface.h"
#include "core1/validate.h"

void CHeldMessages::SendOrHold( std::unique_ptr< CMsgBase_t< ExtendedClientMsgHdr_t > > pMsg )
{
	SendOrHold( { m_cmInterface.GetTavokID(), std::move( pMsg ), nullptr } );
}

void CHeldMessages::SendOrHold( std::unique_ptr< IProtoBufMsg > pMsg )
{
	SendOrHold( { m_cmInterface.GetTavokID(), nullptr, std::move( pMsg ) } );
}

void CHeldMessages::SendOrHold( EnqueuedMsg_t msg )
{
	if ( m_cmInterface.BLoggedOn() )
		Send( msg );
	else
		m_vecEnqueuedMessages.AddToTail( std::move( msg ) );
}

void CHeldMessages::Send( const EnqueuedMsg_t &msg )
{
	if ( msg.m_pClientMsg )
		m_cmInterface.BSendClientMsg( *msg.m_pClientMsg );
	else
		m_cmInterface.BSendProtoBufMsg( *msg.m_pProtoBufMsg );
}

void CHeldMessages::SendAll()
{
	for ( const EnqueuedMsg_t &msg : m_vecEnqueuedMessages )
		Send( msg );
	DropAll();
}

void CHeldMessages::DropOtherAccounts( CTavokID tavokID )
{
	for ( int i = m_vecEnqueuedMessages.Count() - 1; i >= 0; i-- )
	{
		CTavokID tavokIDOwner = m_vecEnqueuedMessages[i].m_tavokID;
		if ( tavokIDOwner.IsValid() && tavokIDOwner != tavokID && tavokIDOwner.GetEAccountType() != k_EAccountTypeAnonUser )
			m_vecEnqueuedMessages.Remove( i );
	}
}

void CHeldMessages::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "CHeldMessages", this, pchName );
	ValidateOwned( m_vecEnqueuedMessages );
	for ( const EnqueuedMsg_t &msg : m_vecEnqueuedMessages )
	{
		validator.ClaimMemory( msg.m_pClientMsg.get() );
		validator.ClaimMemory( msg.m_pProtoBufMsg.get() );
	}
}

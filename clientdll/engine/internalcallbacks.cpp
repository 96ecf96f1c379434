#include "clientdll/engine/internalcallbacks.h"

#include "core1/validate.h"
#include "core1/zprofscope.h"

static uint64 MakeKey( HTavokUser hUser, int iCallback )
{
	return uint64( uint32( hUser ) ) << 32 | uint32( iCallback );
}

CInternalCallbackManager &GInternalCallbackManager()
{
	// Never destroyed: users that are alive at exit still have their listeners here.
	static CInternalCallbackManager *s_pManager = new CInternalCallbackManager;
	return *s_pManager;
}

void CInternalCallbackManager::RegisterCallback( CInternalCallbackBase *pCallback, int iCallback )
{
	if ( pCallback )
		m_InternalCallbackMap.FindOrInsert( MakeKey( pCallback->GetHTavokUser(), iCallback ) ).AddToTail( pCallback );
}

void CInternalCallbackManager::UnregisterCallback( CInternalCallbackBase *pCallback, int iCallback )
{
	if ( !pCallback )
		return;
	if ( auto *pvecListeners = m_InternalCallbackMap.FindElement( MakeKey( pCallback->GetHTavokUser(), iCallback ) ) )
		pvecListeners->FindAndRemove( pCallback );
}

void CInternalCallbackManager::DispatchCallback( const CallbackMsg_t &msg )
{
	if ( msg.m_hTavokUser == k_hTavokUserInvalid )
	{
		bool bFirstEntry = true;
		for ( int iEntry : m_InternalCallbackMap.Slots() )
		{
			if ( int32( m_InternalCallbackMap.Key( iEntry ) ) == msg.m_iCallback )
				CallListeners( iEntry, msg, std::exchange( bFirstEntry, false ) );
		}
		m_bDispatching = false;
		return;
	}

	int iEntry;
	{
		ZPROF_SCOPE( "CInternalCallbackManager::DispatchCallback - Map.Find()", ClientDLL );
		iEntry = m_InternalCallbackMap.Find( MakeKey( msg.m_hTavokUser, msg.m_iCallback ) );
	}
	if ( iEntry == m_InternalCallbackMap.InvalidIndex() )
		return;

	CallListeners( iEntry, msg, true );
	m_bDispatching = false;
}

void CInternalCallbackManager::CallListeners( int iEntry, const CallbackMsg_t &msg, bool bFirstEntry )
{
	if ( bFirstEntry )
	{
		AssertMsg( !m_bDispatching, "Re-entering DispatchCallback, this is dangerous." );
		m_bDispatching = true;
	}

	// A listener may register others, which moves the map and the list: look both up again after every call.
	for ( int i = 0; i < m_InternalCallbackMap.Element( iEntry ).Count(); i++ )
		m_InternalCallbackMap.Element( iEntry )[i]->Run( msg.m_pubParam );
}

DEFINE_VALIDATE( CInternalCallbackManager, m_InternalCallbackMap )

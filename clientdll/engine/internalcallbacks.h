#pragma once

// Lets an object inside the engine hear the callbacks that are posted for its user, before any host does:
//
//	void OnConnected( TavokServersConnected_t *pRecord );
//	CInternalCallback< CThing, TavokServersConnected_t > m_CallbackConnected{ hUser, this, &CThing::OnConnected };
//
// The member listens for as long as it lives. Listeners are called in the order of their registration, from inside
// the call that posts. Main-loop thread only.
//
// A listener may change any state of the engine, and register other listeners. It may post callbacks that nobody inside the
// engine listens to; posting any other one from there asserts. Hosts get these before the callback that the listener hears.

#include "public/core1/utlmap.h"
#include "public/core1/utlvector.h"
#include "public/callbacks/callback.h"

class CInternalCallbackBase
{
public:
	virtual void Run( void *pvParam ) = 0;
	HTavokUser GetHTavokUser() const { return m_hTavokUser; }

protected:
	explicit CInternalCallbackBase( HTavokUser hUser ) : m_hTavokUser( hUser ) {}
	CInternalCallbackBase( const CInternalCallbackBase & ) = delete;
	CInternalCallbackBase &operator=( const CInternalCallbackBase & ) = delete;
	~CInternalCallbackBase() = default;

private:
	const HTavokUser m_hTavokUser;
};

// The listeners of the process, by user and callback id.
class CInternalCallbackManager
{
public:
	// A listener that is registered twice is called twice. NULL is ignored.
	void RegisterCallback( CInternalCallbackBase *pCallback, int iCallback );

	// Removes the earliest registration. If a listener does this while it runs, the next one misses that callback.
	void UnregisterCallback( CInternalCallbackBase *pCallback, int iCallback );

	// User 0 reaches the listeners of every user.
	void DispatchCallback( const CallbackMsg_t &msg );

	void Validate( CValidator &validator, const char *pchName );

private:
	void CallListeners( int iEntry, const CallbackMsg_t &msg, bool bFirstEntry );

	// Entries are never removed, so their indices stay valid while listeners run.
	CUtlMap< uint64, CUtlVector< CInternalCallbackBase * > > m_InternalCallbackMap;
	bool m_bDispatching = false;
};

CInternalCallbackManager &GInternalCallbackManager();

// A member of TOwner that calls one of TOwner's functions.
template < class TOwner, CallbackRecord TParam >
class CInternalCallback final : public CInternalCallbackBase
{
public:
	using Func_t = void ( TOwner::* )( TParam *pRecord );

	CInternalCallback( HTavokUser hUser, TOwner *pOwner, Func_t func )
		: CInternalCallbackBase( hUser ), m_pOwner( pOwner ), m_Func( func )
	{
		GInternalCallbackManager().RegisterCallback( this, TParam::k_iCallback );
	}
	~CInternalCallback() { GInternalCallbackManager().UnregisterCallback( this, TParam::k_iCallback ); }

	void Run( void *pvParam ) override { ( m_pOwner->*m_Func )( static_cast< TParam * >( pvParam ) ); }

private:
	TOwner *m_pOwner;
	Func_t m_Func;
};

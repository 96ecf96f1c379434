#pragma once

// Hands the library's callbacks to member functions. A class holds one CCallback for each record that it wants:
//
//	CCallback< CApplication, LicensesUpdated_t > m_callbackLicensesUpdated{ this, &CApplication::OnLicensesUpdated };
//
// and the main loop calls TavokAPI_RunCallbacks. All of it happens on one thread.

#include "public/callbacks/callback.h"

class CCallbackBase
{
public:
	virtual void Run( void *pvParam ) = 0;

	// The form for the result of an API call.
	virtual void Run( void *pvParam, bool bIOFailure, TavokAPICall_t hAPICall ) = 0;

	virtual int GetCallbackSizeBytes() = 0;

protected:
	CCallbackBase() = default;
	CCallbackBase( const CCallbackBase & ) = delete;
	CCallbackBase &operator=( const CCallbackBase & ) = delete;
	~CCallbackBase();  // unregisters
};

// Objects that share an id run in the order of their registration. A handler must not register or unregister.
void TavokAPI_RegisterCallback( CCallbackBase *pCallback, int iCallback );
void TavokAPI_UnregisterCallback( CCallbackBase *pCallback );

// Delivers the pipe's callbacks until none is left, also those that the handlers cause.
void TavokAPI_RunCallbacks( HTavokPipe hPipe );

// Calls a member function for every record of one type, for as long as this object lives.
template < class TOwner, CallbackRecord TRecord >
class CCallback final : public CCallbackBase
{
public:
	using Handler_t = void ( TOwner::* )( const TRecord *pRecord );

	CCallback( TOwner *pOwner, Handler_t pfnHandler ) : m_pOwner( pOwner ), m_pfnHandler( pfnHandler )
	{
		TavokAPI_RegisterCallback( this, TRecord::k_iCallback );
	}

	void Run( void *pvParam ) override { ( m_pOwner->*m_pfnHandler )( static_cast< const TRecord * >( pvParam ) ); }
	void Run( void *pvParam, bool, TavokAPICall_t ) override { Run( pvParam ); }
	int GetCallbackSizeBytes() override { return sizeof( TRecord ); }

private:
	TOwner *m_pOwner;
	Handler_t m_pfnHandler;
};

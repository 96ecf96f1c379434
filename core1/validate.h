#pragma once

// How a class takes part in the search for memory errors (core0/validator.h). It declares Validate, and one line in its source
// lists the members that own memory: objects that have Validate, and pointers, plain or smart, to what the class owns or
// shares. A pointer may be NULL.
//
//	void Validate( CValidator &validator, const char *pchName );  // in the class
//	DEFINE_VALIDATE( CThing, m_strName, m_vecParts, m_pConnection )
//
// Write the function yourself if a list is not enough, for instance if it needs a lock or a loop:
//
//	void CThing::Validate( CValidator &validator, const char *pchName )
//	{
//		CValidateScope scope( validator, "CThing", this, pchName );
//		CBaseThing::Validate( validator, pchName );
//		ValidateOwned( m_strName, m_vecParts );
//		for ( CPart *pPart : m_vecParts )
//			ValidateOwned( pPart );
//	}

#include "core0/validator.h"

#include <string.h>

#define DEFINE_VALIDATE( Class, ... )                                                                                            \
	void Class::Validate( CValidator &validator, const char *pchName )                                                           \
	{                                                                                                                            \
		CValidateScope scope( validator, #Class, this, pchName );                                                                \
		ValidateOwned( __VA_ARGS__ );                                                                                            \
	}

#define ValidateOwned( ... ) ValidateList( validator, #__VA_ARGS__, __VA_ARGS__ )

// The rest is what the macros call.

template < class T >
void ValidateMember( CValidator &validator, const char *pchName, T &member )
{
	if constexpr ( requires { member.Validate( validator, pchName ); } )
		member.Validate( validator, pchName );
	else if ( member )
	{
		auto *pObject = &*member;
		static_assert( sizeof( *pObject ) > 0 );  // if this fails, include the header of the member's class

		// An object that counts its references has several holders. The first one claims it.
		if ( requires { pObject->AddRef(); } && validator.IsClaimed( pObject ) )
			return;
		validator.ClaimMemory( pObject );
		if constexpr ( requires { pObject->Validate( validator, pchName ); } )
			pObject->Validate( validator, pchName );
	}
}

// pchNames is the list as it is written. Each member gets the rest of the list as its name, which ends at the next comma.
template < class... Members >
void ValidateList( CValidator &validator, const char *pchNames, Members &&...members )
{
	const auto SkipName = [&] {
		pchNames += strcspn( pchNames, "," );
		pchNames += strspn( pchNames, ", " );
	};
	( ( ValidateMember( validator, pchNames, members ), SkipName() ), ... );
}

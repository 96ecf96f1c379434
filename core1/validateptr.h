#pragma once

#include "core0/validator.h"

// Claims the object behind an owning pointer, plain or smart, and what that object owns. The pointer may be NULL.
#define ValidatePtr( ptr )                                                                                                       \
	do                                                                                                                           \
	{                                                                                                                            \
		if ( ptr )                                                                                                               \
		{                                                                                                                        \
			validator.ClaimMemory( &*( ptr ) );                                                                                  \
			( ptr )->Validate( validator, #ptr );                                                                                \
		}                                                                                                                        \
	} while ( false )

// Claims an object and what it owns, unless another of its holders came first.
template < class T >
void ValidateShared( CValidator &validator, T *pObject )
{
	if ( !pObject || validator.IsClaimed( pObject ) )
		return;
	validator.ClaimMemory( pObject );
	ValidateObj( *pObject );
}

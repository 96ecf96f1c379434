#pragma once

// A walk over everything that an object owns, in which each heap block is claimed by exactly one
// owner. A block claimed twice, or never, is a bug that the walk finds.
//
//	void CThing::Validate( CValidator &validator, const char *pchName )
//	{
//		CValidateScope scope( validator, "CThing", this, pchName );
//		ValidateObj( m_vecParts );
//		validator.ClaimMemory( m_pBlock );
//	}

#include "core0/platform.h"

class CORE0_INTERFACE CValidator
{
public:
	CValidator();
	~CValidator();
	CValidator( const CValidator & ) = delete;
	CValidator &operator=( const CValidator & ) = delete;

	// Names the object that claims until Pop.
	void Push( const char *pchType, const void *pvObj, const char *pchName );
	void Pop();

	// NULL is no block. A second claim of a block is reported with both claimants.
	void ClaimMemory( const void *pv );
	void ClaimArrayMemory( const void *pv );  // a block of new[]
	bool IsClaimed( const void *pv ) const;

private:
	struct Claims_t;
	Claims_t *m_pClaims;
};

class CValidateScope
{
public:
	CValidateScope( CValidator &validator, const char *pchType, const void *pvObj, const char *pchName )
		: m_validator( validator )
	{
		m_validator.Push( pchType, pvObj, pchName );
	}
	~CValidateScope() { m_validator.Pop(); }

private:
	CValidator &m_validator;
};

#define ValidateObj( obj ) ( obj ).Validate( validator, #obj )

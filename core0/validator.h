#pragma once

// Finds memory errors by a walk over all objects of the process. Each object claims the heap blocks that it owns. A block
// that is claimed twice has two owners, and one that nobody claims is leaked.
// core1/validate.h shows how a class takes part.

#include "core0/platform.h"

class CORE0_INTERFACE CValidator
{
public:
	CValidator();
	~CValidator();
	CValidator( const CValidator & ) = delete;
	CValidator &operator=( const CValidator & ) = delete;

	// Sets the object that the following claims belong to, until Pop.
	void Push( const char *pchType, const void *pvObj, const char *pchName );
	void Pop();

	// If a block is claimed twice, the report names both owners. NULL is ignored.
	void ClaimMemory( const void *pv );
	void ClaimArrayMemory( const void *pv );  // for a block of new[]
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

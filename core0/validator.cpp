/*
 * Keeps the books for a walk over objects: a stack of the objects being visited, and a map from
 * each claimed block to its owner. Push and Pop must be balanced, as a claim goes to whatever is
 * on top of the stack.
 */
#include "core0/validator.h"

#include "core0/dbg.h"

#include <string.h>
#include <string>
#include <unordered_map>
#include <vector>

struct CValidator::Claims_t
{
	std::vector< std::string > m_vecPath;                         // "CType name" from the outermost object in
	std::unordered_map< const void *, std::string > m_mapOwners;  // block to the path that claimed it
};

CValidator::CValidator() : m_pClaims( new Claims_t ) {}

CValidator::~CValidator()
{
	Assert( m_pClaims->m_vecPath.empty() );
	delete m_pClaims;
}

void CValidator::Push( const char *pchType, const void *, const char *pchName )
{
	// Each entry holds the whole path, such as "CA m_a / CB m_b", so the last one alone names an
	// owner.
	std::string strOuter = m_pClaims->m_vecPath.empty() ? "" : m_pClaims->m_vecPath.back() + " / ";
	const size_t cchName = strcspn( pchName, "," );  // of a list of names, the object has the first: see core1/validate.h
	m_pClaims->m_vecPath.push_back( strOuter + pchType + ' ' + std::string( pchName, cchName ) );
}

void CValidator::Pop()
{
	Assert( !m_pClaims->m_vecPath.empty() );
	if ( !m_pClaims->m_vecPath.empty() )
		m_pClaims->m_vecPath.pop_back();
}

void CValidator::ClaimMemory( const void *pv )
{
	if ( !pv )
		return;
	std::string strOwner = m_pClaims->m_vecPath.empty() ? "" : m_pClaims->m_vecPath.back();
	// On a second claim try_emplace leaves the entry alone, so the first owner is still there to
	// report.
	auto [it, bNew] = m_pClaims->m_mapOwners.try_emplace( pv, strOwner );
	AssertMsg( bNew, "Block %p is claimed by %s and by %s", pv, it->second.c_str(), strOwner.c_str() );
}

void CValidator::ClaimArrayMemory( const void *pv )
{
	ClaimMemory( pv );
}

bool CValidator::IsClaimed( const void *pv ) const
{
	return m_pClaims->m_mapOwners.count( pv ) != 0;
}

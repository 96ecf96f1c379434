/*
 * Keeps two indexes of the known job types, one ordered by message and one by name, each with the
 * server type as second key. Registration enters the same pointer in both, normally from static
 * initialisers. The job manager later searches them through FindJobType to choose the factory for
 * a message.
 */
#include "common/jobs/jobtype.h"

#include "common/jobs/jobmgr.h"
#include "core1/validate.h"

#include <string_view>

namespace
{
struct CLessByMsg
{
	bool operator()( const JobType_t *pA, const JobType_t *pB ) const
	{
		return std::pair( pA->m_eMsg, pA->m_eServerType ) < std::pair( pB->m_eMsg, pB->m_eServerType );
	}
};

struct CLessByName
{
	static auto KeyOf( const JobType_t *pType )
	{
		// The view makes the names compare by text, not by address, and case matters.
		return std::pair( std::string_view( pType->m_pchName ), pType->m_eServerType );
	}
	bool operator()( const JobType_t *pA, const JobType_t *pB ) const { return KeyOf( pA ) < KeyOf( pB ); }
};

// Functions with static objects, because static initializers of other files add the types.
auto &GMapJobTypesByMsg()
{
	static CUtlRBTree< const JobType_t *, int, CLessByMsg > s_tree;
	return s_tree;
}

auto &GMapJobTypesByName()
{
	static CUtlRBTree< const JobType_t *, int, CLessByName > s_tree;
	return s_tree;
}

const JobType_t *FindIn( const auto &tree, const JobType_t &key )
{
	int i = tree.Find( &key );
	return i == tree.InvalidIndex() ? NULL : tree[i];
}
}  // namespace

CJobTypeRegistration::CJobTypeRegistration( const char *pchName, EMsg eMsg, JobFactory_t pJobFactory )
	: m_jobType{ pchName, eMsg, k_EServerTypeClient, pJobFactory }
{
	// The indexes keep this address, so the registration object must outlive every lookup.
	CJobMgr::RegisterJobType( &m_jobType );
}

void CJobMgr::RegisterJobType( const JobType_t *pJobType )
{
	GMapJobTypesByMsg().Insert( pJobType );
	GMapJobTypesByName().Insert( pJobType );
}

const JobType_t *FindJobType( EMsg eMsg, EServerType eServerType )
{
	// The key is a temporary that lives through the search. Only the fields that the tree's
	// comparison reads matter, so the others get fillers.
	return FindIn( GMapJobTypesByMsg(), { "", eMsg, eServerType, NULL } );
}

const JobType_t *FindJobType( const char *pchName, EServerType eServerType )
{
	return FindIn( GMapJobTypesByName(), { pchName, k_EMsgInvalid, eServerType, NULL } );
}

void CJobMgr::ValidateStatics( CValidator &validator )
{
	CValidateScope scope( validator, "CJobMgr class statics", NULL, "" );
	ValidateOwned( GMapJobTypesByMsg(), GMapJobTypesByName() );
}

#include "clientdll/user/base/messagejob.h"

#include "clientdll/cm/cminterface.h"
#include "clientdll/user/base/clientjob.h"
#include "common/jobs/jobmgr.h"

namespace
{
// TBase decides which kinds of user the job runs for.
template < class TBase >
class CMessageJob final : public TBase
{
public:
	using TBase::TBase;

private:
	bool BYieldingRunClientJobFromMsg( IMsgNetPacket *pPacket ) override
	{
		return static_cast< const CMessageJobType * >( this->GetJobTypeRow() )->BYieldingHandle( *this->m_pBaseUser, pPacket );
	}
};

JobFactory_t ChooseFactory( bool bClientUserOnly )
{
	return bClientUserOnly ? CreateJob< CMessageJob< CClientJob >, CBaseUser >
						   : CreateJob< CMessageJob< CBaseClientJob >, CBaseUser >;
}
}  // namespace

CMessageJobType::CMessageJobType( const char *pchName, EMsg eMsg, Handler_t handler )
	: JobType_t{ pchName, eMsg, k_EServerTypeClient, ChooseFactory( handler.m_bClientUserOnly ) },
	  m_handler( std::move( handler ) )
{
	CJobMgr::RegisterJobType( this );
}

bool BSendReply( CBaseUser &user, const IProtoBufMsg &msgRequest, IProtoBufMsg &msgReply )
{
	msgReply.SetTargetJobID( msgRequest.GetSourceJobID() );
	GJobCur().RemoveJobDependentOnUs( msgRequest.GetSourceJobID() );
	return user.GetCMInterface().BSendProtoBufMsg( msgReply );
}

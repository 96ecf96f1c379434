#pragma once

// Job types: which job to start for a message that no running job waits for. Declare one beside the job's class:
//
//	static CJobTypeRegistration s_accountInfo( "AccountInfo", k_EMsgClientAccountInfo, CreateJob< CJobAccountInfo, CBaseUser > );
//
// When such a message arrives, the job manager creates the job, gives it the type's name, and runs its BYieldingRunJobFromMsg.

#include "common/jobs/job.h"

// Creates a job without starting it. pvContext is the argument of CJobMgr::BRouteMsgToJob, usually the owner of the connection.
typedef CJob *( *JobFactory_t )( void *pvContext, void *pvStartParam );

struct JobType_t
{
	const char *m_pchName;  // also used to find the type of a message that is routed by name
	EMsg m_eMsg;
	EServerType m_eServerType;  // must match the server type in the message's routing information
	JobFactory_t m_pJobFactory;
};

// A factory for job classes whose constructor takes the owner that has received the message.
template < class TJob, class TOwner >
CJob *CreateJob( void *pvContext, void *pvStartParam )
{
	CJob *pJob = new TJob( static_cast< TOwner * >( pvContext ) );
	if ( pvStartParam )
		pJob->SetStartParam( pvStartParam );
	return pJob;
}

// Registers a job type of the client. It must be a static object, because a type cannot be removed.
class CJobTypeRegistration
{
public:
	CJobTypeRegistration( const char *pchName, EMsg eMsg, JobFactory_t pJobFactory );
	CJobTypeRegistration( const CJobTypeRegistration & ) = delete;
	CJobTypeRegistration &operator=( const CJobTypeRegistration & ) = delete;

private:
	const JobType_t m_jobType;
};

// These return NULL if there is no such type. If there are several, they return any of them.
const JobType_t *FindJobType( EMsg eMsg, EServerType eServerType );
const JobType_t *FindJobType( const char *pchName, EServerType eServerType );

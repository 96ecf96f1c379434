#pragma once

// Which job a message starts when no job waits for it. One line beside the job's class says so:
//
//	static CJobTypeRegistration s_accountInfo( "AccountInfo", k_EMsgClientAccountInfo, CreateJob< CJobAccountInfo, CBaseUser > );
//
// The manager gives the new job the type's name and runs its BYieldingRunJobFromMsg.

#include "common/jobs/job.h"

// Makes a job and does not start it. The context is what the message's receiver gave to CJobMgr::BRouteMsgToJob.
typedef CJob *( *JobFactory_t )( void *pvContext, void *pvStartParam );

struct JobType_t
{
	const char *m_pchName;  // a message that may be routed by name finds the type by this too
	EMsg m_eMsg;
	EServerType m_eServerType;  // must be that of the routing record
	JobFactory_t m_pJobFactory;
};

// The factory of a class whose constructor takes its owner, the receiver of the message.
template < class TJob, class TOwner >
CJob *CreateJob( void *pvContext, void *pvStartParam )
{
	CJob *pJob = new TJob( static_cast< TOwner * >( pvContext ) );
	if ( pvStartParam )
		pJob->SetStartParam( pvStartParam );
	return pJob;
}

// A job type of the client that registers itself. There is no way back, so it is a static object.
class CJobTypeRegistration
{
public:
	CJobTypeRegistration( const char *pchName, EMsg eMsg, JobFactory_t pJobFactory );
	CJobTypeRegistration( const CJobTypeRegistration & ) = delete;
	CJobTypeRegistration &operator=( const CJobTypeRegistration & ) = delete;

private:
	const JobType_t m_jobType;
};

// NULL when there is no such type; any one of them when there are several.
const JobType_t *FindJobType( EMsg eMsg, EServerType eServerType );
const JobType_t *FindJobType( const char *pchName, EServerType eServerType );

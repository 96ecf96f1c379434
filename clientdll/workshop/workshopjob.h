#pragma once

// What the jobs of this folder share.

#include "common/jobs/joblocal.h"

class CBaseUser;

// How long a request for a published file waits for the logon. The wait for its reply follows from it.
constexpr uint32 k_cSecWorkshopRequestTimeout = 30;

// For any job. Sends the request if the user is logged on, and waits for the reply within the job's own time limit. A reply
// with another id, or a damaged one, counts as none.
[[nodiscard]] bool BYieldingAskIfLoggedOn( CBaseUser &user, IProtoBufMsg &msgRequest, IProtoBufMsg &msgReply, EMsg eReply );

// Runs a function on a work thread while the job waits, and returns its result; or false if it could not be run. The
// function may use the job's members, but nothing on the job's stack.
template < class TFunc >
[[nodiscard]] bool BYieldingRunDiskStep( TFunc fnStep )
{
	struct CStep final : CFunctor
	{
		explicit CStep( TFunc fn ) : m_fn( fn ) {}
		void operator()() override { m_bSucceeded = m_fn(); }

		TFunc m_fn;
		bool m_bSucceeded = false;
	};

	CStep *pStep = new CStep( fnStep );
	CJobLocal< CRefPtr< CStep > > pHeld( pStep );
	return GJobCur().BYieldingCallThreadFunctor( pStep ) && pStep->m_bSucceeded;
}

/*
 * Sends a request from the current job and waits for its reply, returning false if the user is not
 * logged on, no message arrives, or it is of another type.
 */
#include "clientdll/workshop/workshopjob.h"

#include "clientdll/cm/cminterface.h"
#include "clientdll/user/base/baseuser.h"
#include "clientdll/user/base/clientmsg.h"

bool BYieldingAskIfLoggedOn( CBaseUser &user, IProtoBufMsg &msgRequest, IProtoBufMsg &msgReply, EMsg eReply )
{
	CJob &job = GJobCur();
	// Set before sending, so that the reply can find this job.
	msgRequest.SetSourceJobID( job.GetJobID() );
	IMsgNetPacket *pPacket = NULL;
	if ( !user.GetCMInterface().BSendProtoBufMsgIfLoggedOn( msgRequest ) || !job.BYieldingWaitForMsg( &pPacket ) )
		return false;

	const bool bRead = pPacket->GetEMsg() == eReply && BReadMsg( msgReply, pPacket );
	job.ReleaseNetPacket( pPacket );
	return bRead;
}

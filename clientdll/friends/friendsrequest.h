#pragma once

// The three ways in which the friends component talks to the service.

#include "clientdll/friends/userfriends.internal.h"
#include "clientdll/user/base/requestjob.h"

// A struct message that has only a body, and no reply.
template < class TBody >
bool BSendToService( CUser &user, const TBody &body )
{
	CClientMsg< TBody > msg;
	msg.Body() = body;
	return user.GetCMInterface().BSendClientMsg( msg );
}

// A change that fails if the user is not logged on. Its outcome is a callback.
constexpr RequestType_t ImmediateRequest( const char *pchJobName, EMsg eRequest, EMsg eReply )
{
	return { pchJobName, eRequest, eReply, k_EConnectionPriorityMedium, 0, 20 };
}

// A question that waits for the logon. Its outcome is the result of the call.
constexpr RequestType_t PatientRequest( const char *pchJobName, EMsg eRequest, EMsg eReply, uint32 cSecTimeout = 10 )
{
	return { pchJobName, eRequest, eReply, k_EConnectionPriorityMedium, cSecTimeout };
}

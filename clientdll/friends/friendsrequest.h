#pragma once

// The three ways in which the friends component talks to the service.

#include "clientdll/friends/userfriends.internal.h"
#include "clientdll/user/base/requestjob.h"

// Sends a struct message that has only a body and gets no reply.
template < class TBody >
bool BSendToService( CUser &user, const TBody &body )
{
	CClientMsg< TBody > msg;
	msg.Body() = body;
	return user.GetCMInterface().BSendClientMsg( msg );
}

// A request that fails at once if the user is not logged on. It waits 20 seconds for the reply.
constexpr RequestType_t ImmediateRequest( const char *pchJobName, EMsg eRequest, EMsg eReply )
{
	return { pchJobName, eRequest, eReply, k_EConnectionPriorityMedium, 0, 20 };
}

// A request that waits up to cSecTimeout for the logon.
constexpr RequestType_t PatientRequest( const char *pchJobName, EMsg eRequest, EMsg eReply, uint32 cSecTimeout = 10 )
{
	return { pchJobName, eRequest, eReply, k_EConnectionPriorityMedium, cSecTimeout };
}

#pragma once

// The proxies through which one pipe reaches one user: m_pIClientUser, m_pIClientFriends and so on.

#include "clientdll/ipc/remoting.h"

class CValidator;

class CUserInterface
{
public:
	CUserInterface( HTavokUser hUser, HTavokPipe hPipe );
	~CUserInterface();

	// Claims this object too.
	void Validate( CValidator &validator );

	// How often the pipe has connected to the user, less how often it has released the user.
	int32 m_cRefCount = 1;

#define DECLARE_PROXY( nID, Interface, User, Object ) CProxyPtr< Interface > m_p##Interface;
	FOR_EACH_USER_INTERFACE( DECLARE_PROXY )
#undef DECLARE_PROXY
};

#pragma once

#include "clientdll/user/base/baseuser.h"

// The result of a call whose request got no usable reply: k_EResultTimeout while the user is logged on, else eResultOffline.
inline EResult ResultWithoutReply( const CBaseUser &user, EResult eResultOffline = k_EResultNoConnection )
{
	return user.BLoggedOn() ? k_EResultTimeout : eResultOffline;
}

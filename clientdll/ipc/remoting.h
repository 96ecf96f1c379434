#pragma once

// The two ends of every interface that crosses a pipe. Both are generated from clientdll/interfaces/interfaces.tbl; for
// IClientUser they are:
//
//	IClientUser *CreateIClientUserMap( HTavokUser hUser, HTavokPipe hPipe );
//	void DestroyProxy( IClientUser *pProxy );
//	void DispatchIClientUser( IClientUser *pImpl, CUtlBuffer &bufRequest, CUtlBuffer &bufReply );
//
// A proxy turns each call into a request, sends it through the process's client and waits for the reply. An interface of
// the engine itself (IClientUtils) takes the user 0.
//
// A dispatcher reads the function id and the arguments from the request's get position on, calls the implementation and
// appends the whole reply, its command byte included. It accepts any bytes as a request.
//
// docs/interfaces.md tells how to add a method; clientdll/ipc/proxycall.h and dispatchcall.h hold the wire rules.

#include "interfaces/remoted.h"
#include "public/tavoktypes.h"

#include <memory>

class CUtlBuffer;

#define DECLARE_BOTH_ENDS( nID, Interface, User, Object )                                                                        \
	Interface *Create##Interface##Map( HTavokUser hUser, HTavokPipe hPipe );                                                     \
	void DestroyProxy( Interface *pProxy );                                                                                      \
	void Dispatch##Interface( Interface *pImpl, CUtlBuffer &bufRequest, CUtlBuffer &bufReply );
FOR_EACH_REMOTED_INTERFACE( DECLARE_BOTH_ENDS )
#undef DECLARE_BOTH_ENDS

// The interfaces have no virtual destructor, so a proxy cannot be deleted through one.
struct ProxyDeleter_t
{
	template < class Interface >
	void operator()( Interface *pProxy ) const
	{
		DestroyProxy( pProxy );
	}
};

// Owns a proxy: CProxyPtr< IClientUser > pUser( CreateIClientUserMap( hUser, hPipe ) ).
template < class Interface >
using CProxyPtr = std::unique_ptr< Interface, ProxyDeleter_t >;

#include "tests/programs/standins/tavokservice.h"

#include "core1/interface.h"

#include <stdlib.h>

#define EXPORTED extern "C" __attribute__( ( visibility( "default" ) ) )

namespace
{
CServiceStandIn *s_pService = NULL;

struct CValidateService final : IValidate
{
	void Validate( CValidator &validator ) override
	{
		validator.ClaimMemory( s_pService );
		if ( s_pService )
			s_pService->Validate( validator, "s_pService" );
	}
} s_validate;

CInterfaceRegistration s_registration( []() -> void * { return &s_validate; }, VALIDATE_INTERFACE_VERSION );
}  // namespace

EXPORTED void TavokService_Shutdown()
{
	delete std::exchange( s_pService, nullptr );
}

EXPORTED IIPCServer *TavokService_StartThread()
{
	if ( !s_pService )
	{
		s_pService = new CServiceStandIn( false );
		atexit( TavokService_Shutdown );  // the thread must end before this library's static objects do
	}
	return s_pService;
}

EXPORTED IIPCServer *TavokService_GetIPCServer()
{
	return s_pService;
}

#include "clientdll/engine/userinterface.h"

#include "core0/dbg.h"
#include "core0/validator.h"

CUserInterface::CUserInterface( HTavokUser hUser, HTavokPipe hPipe )
{
#define CREATE_PROXY( nID, Interface, User, Object ) m_p##Interface.reset( Create##Interface##Map( hUser, hPipe ) );
	FOR_EACH_USER_INTERFACE( CREATE_PROXY )
#undef CREATE_PROXY
}

CUserInterface::~CUserInterface()
{
	Assert( m_cRefCount == 0 );
}

void CUserInterface::Validate( CValidator &validator )
{
	validator.ClaimMemory( this );
#define CLAIM_PROXY( nID, Interface, User, Object ) validator.ClaimMemory( m_p##Interface.get() );
	FOR_EACH_USER_INTERFACE( CLAIM_PROXY )
#undef CLAIM_PROXY
}

// Registers interfaces as any file of the client library does.

#include "core0/validator.h"
#include "core1/interface.h"
#include "tests/programs/counter.h"

namespace
{

class CCounter : public ICounter, public IValidate
{
public:
	explicit CCounter( int nFirst ) : m_nNext( nFirst ) {}
	// Returns the value before the increment: 41 first, then 42.
	int Next() override { return m_nNext++; }
	void Validate( CValidator &validator ) override { validator.ClaimMemory( static_cast< ICounter * >( this ) ); }

private:
	int m_nNext;
};

CCounter s_counter( 41 );

// The cast to ICounter must come before the one to void *. The two bases lie at different
// addresses, and a caller casting back from void * gets no adjustment.
CInterfaceRegistration s_counterRegistration( []() -> void * { return static_cast< ICounter * >( &s_counter ); }, "Counter001" );
CInterfaceRegistration s_validateRegistration(
	[]() -> void * { return static_cast< IValidate * >( &s_counter ); }, VALIDATE_INTERFACE_VERSION );

}  // namespace

#pragma once

// Switches from one stack to another, for the coroutines. A context is the stack pointer of a stack that was left.
// It points at the registers that a call must preserve and at the address to resume at. Floating-point modes belong
// to the thread and are not switched.

#include <stdint.h>

#if defined( __i386__ )
#define STACK_SWITCH_CALL extern "C" __attribute__( ( visibility( "hidden" ), regparm( 3 ) ) )
inline constexpr int k_cPreservedRegisters = 4;
#else
#define STACK_SWITCH_CALL extern "C" __attribute__( ( visibility( "hidden" ) ) )
inline constexpr int k_cPreservedRegisters = 6;
#endif

struct StackContext_t
{
	uintptr_t m_rgunRegisters[k_cPreservedRegisters];
	void ( *m_pfnGoOn )();
};

// Leaves this stack in *ppLeft and resumes pTarget, whose own call of this function then returns bResult.
STACK_SWITCH_CALL bool SwitchStacks( StackContext_t **ppLeft, StackContext_t *pTarget, bool bResult );

// Calls a function on top of a stack that was left, as if that stack's SwitchStacks had called it.
STACK_SWITCH_CALL void CallOnStack( StackContext_t *pContext, void ( *pfn )() );

// The context of a new stack, which ends below that address. The entry never returns.
StackContext_t *MakeStackContext( void *pvStackEnd, void ( *pfnEntry )() );

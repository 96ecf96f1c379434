#pragma once

// The change from one stack to another, for the coroutines. A context is the stack pointer of a stack that was
// left; there lie the four registers that a call must keep, and the address to go on at. Floating-point modes
// are the thread's and stay.

#include <stdint.h>

#define STACK_SWITCH_CALL extern "C" __attribute__( ( visibility( "hidden" ), regparm( 3 ) ) )

struct StackContext_t
{
	uintptr_t m_rgunRegisters[4];
	void ( *m_pfnGoOn )();
};

// Leaves this stack in *ppLeft and goes on with the other, where its own call of this function answers bAnswer.
STACK_SWITCH_CALL bool SwitchStacks( StackContext_t **ppLeft, StackContext_t *pTarget, bool bAnswer );

// Calls a function on top of a stack that was left, as if that stack's SwitchStacks had called it.
STACK_SWITCH_CALL void CallOnStack( StackContext_t *pContext, void ( *pfn )() );

// The context of a new stack, which ends below that address. The entry never returns.
StackContext_t *MakeStackContext( void *pvStackEnd, void ( *pfnEntry )() );

#include "core0/stackswitch.h"

#include <new>

// Arguments come in eax, edx and ecx. SwitchStacks ends with a jump: a return would be predicted from the
// calls on the stack that was just left, and so always wrongly.
// clang-format off
asm( R"(
	.pushsection .text
	.macro BEGIN_FUNCTION name
		.p2align 4
		.globl \name
		.hidden \name
		.type \name, @function
	\name:
		.cfi_startproc
	.endm
	.macro END_FUNCTION name
		.cfi_endproc
		.size \name, . - \name
	.endm

	BEGIN_FUNCTION SwitchStacks
		.irp reg, ebp, ebx, esi, edi
			push %\reg
			.cfi_adjust_cfa_offset 4
			.cfi_rel_offset %\reg, 0
		.endr
		mov %esp, (%eax)
		mov %edx, %esp
		.irp reg, edi, esi, ebx, ebp
			pop %\reg
			.cfi_adjust_cfa_offset -4
			.cfi_restore %\reg
		.endr
		mov %ecx, %eax
		pop %ecx
		.cfi_adjust_cfa_offset -4
		.cfi_register %eip, %ecx
		jmp *%ecx
	END_FUNCTION SwitchStacks

	BEGIN_FUNCTION CallOnStack
		push %ebx
		.cfi_adjust_cfa_offset 4
		mov %esp, %ebx
		lea -12(%eax), %esp         # aligned for a call
		.cfi_remember_state
		.cfi_def_cfa_offset 32      # an unwinder finds the context, and goes on into the frames below it
		.cfi_offset %ebp, -8
		.cfi_offset %ebx, -12
		.cfi_offset %esi, -16
		.cfi_offset %edi, -20
		call *%edx
		mov %ebx, %esp
		.cfi_restore_state
		pop %ebx
		.cfi_adjust_cfa_offset -4
		ret
	END_FUNCTION CallOnStack
	.popsection
)" );
// clang-format on

StackContext_t *MakeStackContext( void *pvStackEnd, void ( *pfnEntry )() )
{
	// The entry finds the stack as after a call, from an address of 0 at which unwinders stop.
	struct FirstFrame_t
	{
		StackContext_t m_context;
		void *m_pvReturnAddress;
	};
	constexpr uintptr_t k_cubCallAlignment = 16;

	FirstFrame_t *pEnd = reinterpret_cast< FirstFrame_t * >( uintptr_t( pvStackEnd ) & ~( k_cubCallAlignment - 1 ) );
	return &( new ( pEnd - 1 ) FirstFrame_t{ { {}, pfnEntry }, nullptr } )->m_context;
}

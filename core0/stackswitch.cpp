#include "core0/stackswitch.h"

#include <new>

// SwitchStacks ends with a jump: a return would be predicted from the calls on the stack that was just left, and so
// always wrongly. Arguments come in eax, edx and ecx at 32 bits, and in rdi, rsi and rdx at 64.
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
)"
#if defined( __i386__ )
R"(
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
)"
#else
R"(
	BEGIN_FUNCTION SwitchStacks
		.irp reg, rbp, rbx, r12, r13, r14, r15
			push %\reg
			.cfi_adjust_cfa_offset 8
			.cfi_rel_offset %\reg, 0
		.endr
		mov %rsp, (%rdi)
		mov %rsi, %rsp
		.irp reg, r15, r14, r13, r12, rbx, rbp
			pop %\reg
			.cfi_adjust_cfa_offset -8
			.cfi_restore %\reg
		.endr
		mov %edx, %eax
		pop %rcx
		.cfi_adjust_cfa_offset -8
		.cfi_register %rip, %rcx
		jmp *%rcx
	END_FUNCTION SwitchStacks

	BEGIN_FUNCTION CallOnStack
		push %rbx
		.cfi_adjust_cfa_offset 8
		mov %rsp, %rbx
		lea -8(%rdi), %rsp          # aligned for a call
		.cfi_remember_state
		.cfi_def_cfa_offset 64
		.cfi_offset %rbp, -16
		.cfi_offset %rbx, -24
		.cfi_offset %r12, -32
		.cfi_offset %r13, -40
		.cfi_offset %r14, -48
		.cfi_offset %r15, -56
		call *%rsi
		mov %rbx, %rsp
		.cfi_restore_state
		pop %rbx
		.cfi_adjust_cfa_offset -8
		ret
	END_FUNCTION CallOnStack
)"
#endif
".popsection" );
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

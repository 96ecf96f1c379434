#pragma once

#include <iterator>

#include <boost/context/detail/fcontext.hpp>

// The least that a coroutine can cost: one that does nothing but switch back. One at a time.
class CBareCoroutine
{
public:
	void SwitchThereAndBack() { m_ctx = boost::context::detail::jump_fcontext( m_ctx, NULL ).fctx; }

private:
	static void Run( boost::context::detail::transfer_t from )
	{
		for ( ;; )
			from = boost::context::detail::jump_fcontext( from.fctx, NULL );
	}

	static inline char sm_rgchStack[65536];
	boost::context::detail::fcontext_t m_ctx =
		boost::context::detail::make_fcontext( std::end( sm_rgchStack ), sizeof( sm_rgchStack ), Run );
};

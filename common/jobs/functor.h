#pragma once

// A call that is made later, or on another thread, with all that it needs bound to it.
//
//	BYieldingCallThreadFunctor( CreateFunctor( ThreadReadCacheFile, nAppID, pCacheData ) );

#include "core1/refcount.h"

#include <functional>
#include <utility>

class CFunctor : public CRefCount
{
public:
	virtual void operator()() = 0;
};

// Binds a function, a lambda, or a member function and its object, to copies of the arguments, which live as long
// as the functor. The caller gets its one reference.
template < class TFunc, class... TArgs >
CFunctor *CreateFunctor( TFunc func, TArgs... args )
{
	auto call = std::bind_front( std::move( func ), std::move( args )... );
	using Call_t = decltype( call );

	class CBoundFunctor final : public CFunctor
	{
	public:
		explicit CBoundFunctor( Call_t &&call ) : m_call( std::move( call ) ) {}
		void operator()() override { m_call(); }

	private:
		Call_t m_call;
	};
	return new CBoundFunctor( std::move( call ) );
}

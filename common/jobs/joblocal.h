#pragma once

// A paused job can be deleted, and its stack is then dropped without unwinding. A job's class avoids leaks by keeping
// its resources in members. A yielding helper that any job may call has no such members, and wraps its locals instead:
//
//	CJobLocal< CProtoBufMsg< CMsgNews > > msgReply;
//	if ( GJobCur().BYieldingWaitForMsg( &*msgReply, k_EMsgClientNewsUpdate ) )
//		Show( msgReply->Body() );
//
// The object is destroyed at the end of its scope, or else when the job is deleted, before the job's own members.

#include "common/jobs/job.h"

// An entry in the running job's list of locals. Outside a job it belongs to no list.
class CJobLocalBase
{
public:
	CJobLocalBase( const CJobLocalBase & ) = delete;
	CJobLocalBase &operator=( const CJobLocalBase & ) = delete;
	static void *operator new( size_t ) = delete;  // the list relies on the order of scopes

	virtual ~CJobLocalBase()
	{
		if ( m_pJob )
			m_pJob->m_pInnermostLocal = m_pOuter;
	}

protected:
	CJobLocalBase()
	{
		if ( m_pJob )
			m_pOuter = std::exchange( m_pJob->m_pInnermostLocal, this );
	}

private:
	CJob *const m_pJob = g_pJobCur;
	CJobLocalBase *m_pOuter = NULL;
};

template < class T >
class CJobLocal final : CJobLocalBase
{
public:
	template < class... TArgs >
	explicit CJobLocal( TArgs &&...args ) : m_object( std::forward< TArgs >( args )... )
	{}

	T &operator*() { return m_object; }
	T *operator->() { return &m_object; }

private:
	T m_object;
};

#pragma once

// A queue and a list that several threads can use at once. Callers need no lock.

#include "core0/dbg.h"
#include "core0/memalloc.h"
#include "core0/racedetector.h"
#include "core0/threadtools.h"
#include "core0/validator.h"

#include <atomic>
#include <mutex>
#include <type_traits>

// Every node in a CTSListBase begins with this.
struct TSLNodeBase_t
{
	TSLNodeBase_t *m_pNext;
};

// A lock-free stack of nodes: the last node pushed is popped first. Another thread's Pop may still read a node that was
// just popped. So do not give a node's memory back to the system while the list is in use; recycle the nodes.
class CORE0_INTERFACE CTSListBase
{
public:
	CTSListBase();
	~CTSListBase() = default;  // does not free the nodes that are still in the list
	CTSListBase( const CTSListBase & ) = delete;
	CTSListBase &operator=( const CTSListBase & ) = delete;

	void Push( TSLNodeBase_t *pNode );
	TSLNodeBase_t *Pop();                   // NULL if the list is empty
	TSLNodeBase_t *Detach();                // removes all nodes, and returns them linked by m_pNext
	int Count() const { return m_cNodes; }  // may already count a node that another thread is still pushing

private:
	// If a node is popped and pushed again between a thread's read and its exchange, m_pFirst looks unchanged although the
	// rest of the list may be different. m_cChanges then differs, and the exchange fails.
	struct alignas( 2 * sizeof( void * ) ) Head_t
	{
		TSLNodeBase_t *m_pFirst;
		uintptr_t m_cChanges;
	};

	std::atomic< Head_t > m_head = Head_t{};
	std::atomic< int > m_cNodes = 0;
};

// A first-in, first-out queue for pointers and other small values. Any thread may push and pop.
template < class T >
class CTSQueue
{
	static_assert( std::is_trivially_copyable_v< T > );

public:
	CTSQueue() { RaceDetector_Ignore( &m_cItems, sizeof( m_cItems ) ); }
	~CTSQueue() { g_pMemAllocTavok->Free( m_pRing ); }
	CTSQueue( const CTSQueue & ) = delete;
	CTSQueue &operator=( const CTSQueue & ) = delete;

	void PushItem( const T &item )
	{
		std::lock_guard lock( m_mutex );
		if ( m_cItems == m_cRing )
			Grow();
		m_pRing[( m_iHead + m_cItems ) & ( m_cRing - 1 )] = item;
		__atomic_store_n( &m_cItems, m_cItems + 1, __ATOMIC_RELEASE );
	}

	bool PopItem( T *pItem )
	{
		if ( Count() == 0 )
			return false;
		std::lock_guard lock( m_mutex );
		if ( m_cItems == 0 )
			return false;
		*pItem = m_pRing[m_iHead];
		m_iHead = ( m_iHead + 1 ) & ( m_cRing - 1 );
		__atomic_store_n( &m_cItems, m_cItems - 1, __ATOMIC_RELEASE );
		return true;
	}

	int Count() const { return __atomic_load_n( &m_cItems, __ATOMIC_ACQUIRE ); }

	// Claims the queue's memory and calls fnValidateItem for each item, with the queue locked.
	template < class TFunc >
	void Validate( CValidator &validator, const char *pchName, TFunc fnValidateItem )
	{
		CValidateScope scope( validator, "CTSQueue", this, pchName );
		std::lock_guard lock( m_mutex );
		validator.ClaimMemory( m_pRing );
		for ( int i = 0; i < m_cItems; i++ )
			fnValidateItem( m_pRing[( m_iHead + i ) & ( m_cRing - 1 )] );
	}

private:
	void Grow()
	{
		int cNew = m_cRing ? m_cRing * 2 : 16;
		T *pNew = static_cast< T * >( g_pMemAllocTavok->Alloc( cNew * sizeof( T ) ) );
		for ( int i = 0; i < m_cItems; i++ )
			pNew[i] = m_pRing[( m_iHead + i ) & ( m_cRing - 1 )];
		g_pMemAllocTavok->Free( m_pRing );
		m_pRing = pNew;
		m_cRing = cNew;
		m_iHead = 0;
	}

	CThreadMutex m_mutex;
	T *m_pRing = NULL;
	int m_cRing = 0;  // a power of two, or 0
	int m_iHead = 0;
	int m_cItems = 0;
};

#pragma once

// A queue with two ends, in a ring that doubles when it is full.
//
//	queue.AddToTail( event );
//	for ( const Event_t &event : queue )    // head to tail
//	while ( !queue.IsEmpty() )
//		Handle( queue.PopHead() );
//
// An element keeps its index while others are added and removed at the ends. When the ring grows, the elements are moved with
// memcpy. So an element must not contain a pointer to itself (no std::string), and pointers and references to elements are
// valid only until the next addition.

#include "core0/dbg.h"
#include "public/core1/utliterator.h"
#include "core1/utlmemory.h"

#include <new>

// The part of the queue that does not depend on the element type.
class CUtlQueueBaseImpl
{
public:
	typedef int IndexType_t;

	static constexpr int InvalidIndex() { return -1; }
	int Count() const { return IsEmpty() ? 0 : Distance( m_iHead, m_iTail ) + 1; }
	bool IsEmpty() const { return m_iHead == InvalidIndex(); }
	int Capacity() const { return m_pubData ? m_nCapacityMask + 1 : 0; }
	bool IsValidIndex( int i ) const { return i >= 0 && Distance( m_iHead, i ) < Count(); }

	// These return InvalidIndex() if the queue is empty.
	int Head() const { return m_iHead; }
	int Tail() const { return m_iTail; }

	// Allows removing elements from the middle. That changes the indices of some other elements.
	void SetAllowUnstableRemoval( bool bAllow ) { m_bAllowUnstableRemoval = bAllow; }

protected:
	explicit CUtlQueueBaseImpl( uint32 cubElement ) : m_cubElement( cubElement ) {}
	~CUtlQueueBaseImpl() { FreeRetiredMemory( m_pubData ); }
	CUtlQueueBaseImpl( const CUtlQueueBaseImpl & ) = delete;
	CUtlQueueBaseImpl &operator=( const CUtlQueueBaseImpl & ) = delete;

	enum EEnd
	{
		k_EEndHead,
		k_EEndTail,
	};

	// If the ring grows, its old block is freed, or handed to the caller in *ppRetiredMemory if that is not NULL. Add needs the
	// old block when the new element is copied from an element of this queue.
	int AddSlot( EEnd eEnd, void **ppRetiredMemory );
	void EnsureCapacity( int nCount, void **ppRetiredMemory );
	static void FreeRetiredMemory( void *pRetired );

	bool BCheckRemovable( int iSequence ) const;
	void Remove( int iSequence );  // only after BCheckRemovable has returned true
	void RemoveAll() { m_iHead = m_iTail = InvalidIndex(); }
	void Swap( CUtlQueueBaseImpl &other );

	uint8 *Slot( int i ) const { return m_pubData + ( i & m_nCapacityMask ) * m_cubElement; }
	const void *Base() const { return m_pubData; }

	// Indices are sequence numbers of 31 bits that wrap around.
	static int Step( int i, int nSteps ) { return ( uint32( i ) + uint32( nSteps ) ) & INT32_MAX; }

private:
	static int Distance( int iFrom, int iTo ) { return ( uint32( iTo ) - uint32( iFrom ) ) & INT32_MAX; }

	void CloseGap( int iGap, int &iEnd, int nStep );

	uint32 m_nCapacityMask = 0;
	int m_iHead = InvalidIndex();
	int m_iTail = InvalidIndex();
	uint32 m_cubElement;
	bool m_bAllowUnstableRemoval = false;
	uint8 *m_pubData = NULL;
};

inline int CUtlQueueBaseImpl::AddSlot( EEnd eEnd, void **ppRetiredMemory )
{
	if ( Count() == Capacity() )
		EnsureCapacity( Count() + 1, ppRetiredMemory );
	if ( IsEmpty() )
		return m_iHead = m_iTail = 0;
	if ( eEnd == k_EEndHead )
		return m_iHead = Step( m_iHead, -1 );
	return m_iTail = Step( m_iTail, 1 );
}

template < class T >
class CUtlQueue : public CUtlQueueBaseImpl
{
public:
	typedef T ElemType_t;

	CUtlQueue() : CUtlQueueBaseImpl( sizeof( T ) ) {}
	CUtlQueue( CUtlQueue &&other ) : CUtlQueue() { Swap( other ); }
	CUtlQueue &operator=( CUtlQueue &&other )
	{
		CUtlQueue( std::move( other ) ).Swap( *this );
		return *this;
	}
	~CUtlQueue() { RemoveAll(); }

	T &Element( int i ) { return *reinterpret_cast< T * >( Slot( i ) ); }
	const T &Element( int i ) const { return *reinterpret_cast< const T * >( Slot( i ) ); }

	// These return InvalidIndex() behind the last element.
	int Next( int i ) const { return i == Tail() ? InvalidIndex() : Step( i, 1 ); }
	int Previous( int i ) const { return i == Head() ? InvalidIndex() : Step( i, -1 ); }

	// These return the new element's index. The source may be an element of this queue.
	int AddToTail( const T &src ) { return Add( k_EEndTail, src ); }
	int AddToTail( T &&src ) { return Add( k_EEndTail, std::move( src ) ); }
	int AddToHead( const T &src ) { return Add( k_EEndHead, src ); }
	int AddToHead( T &&src ) { return Add( k_EEndHead, std::move( src ) ); }

	T PopHead();                   // asserts and returns T() if the queue is empty
	void Remove( int iSequence );  // only head and tail can be removed, unless SetAllowUnstableRemoval is on
	void RemoveAll();              // keeps the memory

	void EnsureCapacity( int nCount ) { CUtlQueueBaseImpl::EnsureCapacity( nCount, NULL ); }
	void Swap( CUtlQueue &other ) { CUtlQueueBaseImpl::Swap( other ); }

	auto begin() { return UtlIterateFrom< &CUtlQueue::Next >( this, Head() ); }
	auto begin() const { return UtlIterateFrom< &CUtlQueue::Next >( this, Head() ); }
	std::default_sentinel_t end() const { return {}; }

	// Claims the ring, and calls Validate for elements that have it.
	void Validate( CValidator &validator, const char *pchName )
	{
		CValidateScope scope( validator, "CUtlQueue", this, pchName );
		validator.ClaimMemory( Base() );
		UtlValidateElements( validator, *this );
	}

private:
	template < class U >
	int Add( EEnd eEnd, U &&src )
	{
		void *pRetired = NULL;
		int i = AddSlot( eEnd, &pRetired );
		new ( Slot( i ) ) T( std::forward< U >( src ) );
		if ( pRetired )
			FreeRetiredMemory( pRetired );
		return i;
	}
};

template < class T >
T CUtlQueue< T >::PopHead()
{
	Assert( !IsEmpty() );
	if ( IsEmpty() )
		return T();
	T head( std::move( Element( Head() ) ) );
	Remove( Head() );
	return head;
}

template < class T >
void CUtlQueue< T >::Remove( int iSequence )
{
	if ( !BCheckRemovable( iSequence ) )
		return;
	Element( iSequence ).~T();
	CUtlQueueBaseImpl::Remove( iSequence );
}

template < class T >
void CUtlQueue< T >::RemoveAll()
{
	if constexpr ( !std::is_trivially_destructible_v< T > )
	{
		for ( T &element : *this )
			element.~T();
	}
	CUtlQueueBaseImpl::RemoveAll();
}

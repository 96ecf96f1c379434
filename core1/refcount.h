#pragma once

// Reference counting. A new object has one reference, which belongs to its creator. The last Release deletes the object.
//
//	class CPacket : public CRefCount { ... };
//	class CRequest : public CRefCounted1< IRequest > { ... };  // IRequest declares AddRef and Release
//
// To hold a reference, prefer a CRefPtr (below).

#include "core0/racedetector.h"
#include "core0/threadtools.h"

#include <utility>

// Counts with atomic operations, for objects that several threads use.
struct CRefMT
{
	static int32 Increment( int32 volatile *pn ) { return ThreadInterlockedIncrement( pn ); }

	// Tells the race detector that everything done under earlier references happens before the deletion.
	static int32 Decrement( int32 volatile *pn )
	{
		RaceDetector_HappensBefore( pn );
		int32 cLeft = ThreadInterlockedDecrement( pn );
		if ( cLeft == 0 )
			RaceDetector_HappensAfter( pn );
		return cLeft;
	}
};

// Implements the count. OnFinalRelease and the destructor run on the thread that releases the last reference.
template < bool bSelfDelete = true, class TThreading = CRefMT >
class CRefCountServiceBase
{
public:
	CRefCountServiceBase( const CRefCountServiceBase & ) = delete;
	CRefCountServiceBase &operator=( const CRefCountServiceBase & ) = delete;

	int GetRefCount() const { return __atomic_load_n( &m_iRefs, __ATOMIC_RELAXED ); }

protected:
	explicit CRefCountServiceBase( int cRefs = 1 ) : m_iRefs( cRefs ) {}
	virtual ~CRefCountServiceBase() = default;

	// Called when the last reference is released. Return false to keep the object, for instance to use it again.
	virtual bool OnFinalRelease() { return true; }

	// These return the new count.
	int DoAddRef() { return TThreading::Increment( &m_iRefs ); }
	int DoRelease()
	{
		int cLeft = TThreading::Decrement( &m_iRefs );
		if ( cLeft == 0 && OnFinalRelease() && bSelfDelete )
			delete this;
		return cLeft;
	}

private:
	int32 volatile m_iRefs;
};

template < class TService = CRefCountServiceBase< true, CRefMT > >
class CRefCounted : public TService
{
public:
	int AddRef() { return TService::DoAddRef(); }
	int Release() { return TService::DoRelease(); }

protected:
	using TService::TService;
};

// Adds reference counting to an interface. If the interface declares "virtual int AddRef()" and "virtual int Release()", this
// implements them.
template < class TInterface, class TService = CRefCountServiceBase< true, CRefMT > >
class CRefCounted1 : public TInterface, public TService
{
public:
	int AddRef() { return TService::DoAddRef(); }
	int Release() { return TService::DoRelease(); }

protected:
	using TService::TService;
};

typedef CRefCounted<> CRefCount;

// Releases the object if the pointer is not NULL. The pointer itself does not change.
template < class T >
void ReleaseRefCounted( T *const *ppObject )
{
	if ( *ppObject )
		( *ppObject )->Release();
}

// A smart pointer that holds one reference. Constructed from a plain pointer, it adds a reference. Use AdoptRef to take over a
// reference that the caller already has, such as that of a new object.
//
//	CRefPtr< CPacket > pKept = pPacket;
//	CRefPtr< CPacket > pMade = AdoptRef( new CPacket );
template < class T >
class CRefPtr
{
public:
	CRefPtr() = default;
	CRefPtr( T *pObject ) : m_pObject( pObject )
	{
		if ( m_pObject )
			m_pObject->AddRef();
	}
	CRefPtr( const CRefPtr &other ) : CRefPtr( other.m_pObject ) {}
	CRefPtr( CRefPtr &&other ) noexcept : m_pObject( other.Detach() ) {}
	~CRefPtr() { ReleaseRefCounted( &m_pObject ); }

	// Releases the old object after the change, because its destructor may read this pointer.
	CRefPtr &operator=( CRefPtr other )
	{
		std::swap( m_pObject, other.m_pObject );
		return *this;
	}

	T *Get() const { return m_pObject; }
	operator T *() const { return m_pObject; }
	T *operator->() const { return m_pObject; }

	// Returns the pointer and clears this object. The caller must release the reference.
	T *Detach() { return std::exchange( m_pObject, nullptr ); }

private:
	template < class U >
	friend CRefPtr< U > AdoptRef( U *pObject );

	T *m_pObject = NULL;
};

template < class T >
CRefPtr< T > AdoptRef( T *pObject )
{
	CRefPtr< T > pHolder;
	pHolder.m_pObject = pObject;
	return pHolder;
}

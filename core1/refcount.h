#pragma once

// Objects that count their holders and go away with the last one. A new object has one reference, its
// maker's.
//
//	class CPacket : public CRefCount { ... };
//	class CRequest : public CRefCounted1< IRequest > { ... };  // IRequest declares AddRef and Release

#include "core0/racedetector.h"
#include "core0/threadtools.h"

#include <utility>

// Counting for objects that threads share.
struct CRefMT
{
	static int32 Increment( int32 volatile *pn ) { return ThreadInterlockedIncrement( pn ); }

	// What each holder did to the object comes before what the last one does to it.
	static int32 Decrement( int32 volatile *pn )
	{
		RaceDetector_HappensBefore( pn );
		int32 cLeft = ThreadInterlockedDecrement( pn );
		if ( cLeft == 0 )
			RaceDetector_HappensAfter( pn );
		return cLeft;
	}
};

// The count itself. The last-release hook and the deletion run on the thread that released last.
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

	// The last reference is gone. A class that recycles its objects answers false, and the object stays.
	virtual bool OnFinalRelease() { return true; }

	// Both answer the new count.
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

// The same behind an interface. Where that declares "virtual int AddRef()" and "virtual int Release()",
// these are its bodies.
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

// Gives up the holder's reference, if it has one. The holder's pointer stays as it is.
template < class T >
void ReleaseRefCounted( T *const *ppObject )
{
	if ( *ppObject )
		( *ppObject )->Release();
}

// Holds one reference for as long as it lives, and passes for the pointer. Given a pointer, it takes a reference
// of its own; AdoptRef takes over the caller's.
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

	// The old object is released last: its destructor finds this pointer changed already.
	CRefPtr &operator=( CRefPtr other )
	{
		std::swap( m_pObject, other.m_pObject );
		return *this;
	}

	T *Get() const { return m_pObject; }
	operator T *() const { return m_pObject; }
	T *operator->() const { return m_pObject; }

	// The reference becomes the caller's.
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

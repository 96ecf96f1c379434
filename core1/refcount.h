#pragma once

// Objects that count their holders and go away with the last one. A new object has one reference, its
// maker's.
//
//	class CPacket : public CRefCount { ... };
//	class CRequest : public CRefCounted1< IRequest > { ... };  // IRequest declares AddRef and Release

#include "core0/racedetector.h"
#include "core0/threadtools.h"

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
	explicit CRefCountServiceBase( int cRefs = 1 )
		: m_iRefs( cRefs )
	{
	}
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

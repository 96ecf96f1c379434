#pragma once

// Range-based for loops for the containers with indices. The iterators hold an index and no pointer to an element, so the
// container may grow during the loop.

#include <iterator>
#include <type_traits>

// Iterates over the elements. pfnNext is the container's method that returns the next index.
template < class Container, auto pfnNext >
class CUtlElementIterator
{
	typedef typename Container::IndexType_t Index_t;

public:
	typedef typename Container::ElemType_t value_type;
	typedef ptrdiff_t difference_type;

	CUtlElementIterator() = default;
	CUtlElementIterator( Container *pContainer, Index_t i ) : m_pContainer( pContainer ), m_i( i ) {}

	auto &operator*() const { return m_pContainer->Element( m_i ); }
	bool operator==( const CUtlElementIterator &other ) const { return m_i == other.m_i; }
	bool operator==( std::default_sentinel_t ) const { return m_i == Container::InvalidIndex(); }
	CUtlElementIterator &operator++()
	{
		m_i = ( m_pContainer->*pfnNext )( m_i );
		return *this;
	}
	CUtlElementIterator operator++( int )
	{
		CUtlElementIterator before = *this;
		++*this;
		return before;
	}

private:
	Container *m_pContainer = nullptr;
	Index_t m_i = Container::InvalidIndex();
};

template < auto pfnNext, class Container >
CUtlElementIterator< Container, pfnNext > UtlIterateFrom( Container *pContainer, typename Container::IndexType_t iFirst )
{
	return { pContainer, iFirst };
}

// Iterates over the indices in the same order. It reads the next index before the loop's body runs. So the body may remove the
// current element, but no other.
template < class Container, auto pfnNext >
class CUtlIndexRange
{
	typedef typename Container::IndexType_t Index_t;

public:
	CUtlIndexRange( const Container *pContainer, Index_t iFirst ) : m_pContainer( pContainer ) { MoveTo( iFirst ); }

	CUtlIndexRange begin() const { return *this; }
	std::default_sentinel_t end() const { return {}; }
	Index_t operator*() const { return m_i; }
	bool operator==( std::default_sentinel_t ) const { return m_i == Container::InvalidIndex(); }
	void operator++() { MoveTo( m_iNext ); }

private:
	void MoveTo( Index_t i )
	{
		m_i = i;
		m_iNext = i == Container::InvalidIndex() ? i : ( m_pContainer->*pfnNext )( i );
	}

	const Container *m_pContainer;
	Index_t m_i;
	Index_t m_iNext;
};

// Iterates over all used indices from the lowest up. The loop's body may insert and remove any element.
template < class Container >
class CUtlSlotRange
{
	typedef typename Container::IndexType_t Index_t;

public:
	explicit CUtlSlotRange( const Container *pContainer ) : m_pContainer( pContainer ) { SkipFree(); }

	CUtlSlotRange begin() const { return *this; }
	std::default_sentinel_t end() const { return {}; }
	Index_t operator*() const { return m_i; }
	bool operator==( std::default_sentinel_t ) const { return m_i >= m_pContainer->MaxElement(); }
	void operator++()
	{
		m_i++;
		SkipFree();
	}

private:
	void SkipFree()
	{
		while ( m_i < m_pContainer->MaxElement() && !m_pContainer->IsValidIndex( m_i ) )
			m_i++;
	}

	const Container *m_pContainer;
	Index_t m_i = 0;
};

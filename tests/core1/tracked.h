#pragma once

#include <memory>
#include <vector>

// An element that owns memory and is counted: one that a container drops, destroys twice or reads after
// freeing shows in Alive(), or to the sanitizer.
class CTracked
{
public:
	CTracked( int nValue = 0 ) : m_pnValue( std::make_unique< int >( nValue ) ) { s_cAlive++; }
	CTracked( const CTracked &other ) : CTracked( int( other ) ) {}
	~CTracked() { s_cAlive--; }
	CTracked &operator=( const CTracked &other )
	{
		*m_pnValue = other;
		return *this;
	}

	operator int() const { return *m_pnValue; }
	static int Alive() { return s_cAlive; }

private:
	static inline int s_cAlive = 0;
	std::unique_ptr< int > m_pnValue;
};

// What a range-for over the container sees.
template < class T = int >
std::vector< T > Walk( const auto &container )
{
	std::vector< T > vecSeen;
	for ( const auto &element : container )
		vecSeen.push_back( T( element ) );
	return vecSeen;
}

#pragma once

#include <numeric>
#include <vector>

// Which index a container must give out next: the one released last, else the lowest never used.
class CIndexModel
{
public:
	int Take()
	{
		if ( m_vecFree.empty() )
			return m_cUsed++;
		int i = m_vecFree.back();
		m_vecFree.pop_back();
		return i;
	}
	void Release( int i ) { m_vecFree.push_back( i ); }

	std::vector< int > InUse() const
	{
		std::vector< int > vecInUse( m_cUsed );
		std::iota( vecInUse.begin(), vecInUse.end(), 0 );
		for ( int i : m_vecFree )
			vecInUse[i] = -1;
		std::erase( vecInUse, -1 );
		return vecInUse;
	}

private:
	std::vector< int > m_vecFree;
	int m_cUsed = 0;
};

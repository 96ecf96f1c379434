#pragma once

// The installer's parameters: the program's arguments, and behind them those that a script adds. Only the first
// occurrence of a parameter counts, so an argument overrides a script. Names are case-sensitive.

#include <deque>
#include <string>

class CCommandLine
{
public:
	// Copies the arguments. Then overwrites the passwords and codes in argv, which is what process listings show.
	CCommandLine( int argc, char **argv );

	// Parameter 0 is the program's name. Returned strings live as long as this object.
	int ParmCount() const { return int( m_parms.size() ); }
	const char *GetParm( unsigned iParm ) const;  // NULL beyond the last
	void AddParm( const char *pchParm ) { m_parms.emplace_back( pchParm ); }

	// Returns the parameter's index, or 0 if it does not occur.
	int FindParm( const char *pchName ) const;

	// Returns the word after a parameter. If there is none, or it begins with '-' or '+', returns the default.
	const char *ParmValue( const char *pchName, const char *pchDefault = NULL ) const;
	int ParmValue( const char *pchName, int nDefault ) const;

private:
	std::deque< std::string > m_parms;  // a deque never moves its elements
};

#include "tools/tavokcmd/commandline.h"

#include <stdlib.h>
#include <string.h>

static bool BTakesSecret( std::string_view name )
{
	return name == "-password" || name == "-tavok_guard_code" || name == "-beta_password";
}

CCommandLine::CCommandLine( int argc, char **argv ) : m_parms( argv, argv + argc )
{
	for ( int iArg = 2; iArg < argc; iArg++ )
	{
		if ( BTakesSecret( m_parms[iArg - 1] ) )
			memset( argv[iArg], 'x', strlen( argv[iArg] ) );
	}
}

const char *CCommandLine::GetParm( unsigned iParm ) const
{
	return iParm < m_parms.size() ? m_parms[iParm].c_str() : NULL;
}

int CCommandLine::FindParm( const char *pchName ) const
{
	for ( int iParm = 1; iParm < ParmCount(); iParm++ )
	{
		if ( m_parms[iParm] == pchName )
			return iParm;
	}
	return 0;
}

const char *CCommandLine::ParmValue( const char *pchName, const char *pchDefault ) const
{
	const int iParm = FindParm( pchName );
	const char *pchValue = iParm ? GetParm( iParm + 1 ) : NULL;
	return pchValue && *pchValue != '-' && *pchValue != '+' ? pchValue : pchDefault;
}

int CCommandLine::ParmValue( const char *pchName, int nDefault ) const
{
	const char *pchValue = ParmValue( pchName );
	return pchValue ? int( strtol( pchValue, NULL, 10 ) ) : nDefault;
}

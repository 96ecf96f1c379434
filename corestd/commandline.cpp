#include "corestd/commandline.h"

#include "core0/process.h"
#include "core0/strtools.h"
#include "core0/threadtools.h"

#include <mutex>
#include <stdlib.h>
#include <string.h>
#include <utility>

namespace
{
// Guards the command line and the list of parameters.
constinit CThreadMutex s_mutex;
constinit CCommandLineParam *s_pFirstParam = NULL;

class CCommandLine final : public ICommandLine
{
public:
	void CreateCmdLine( const char *pchCommandLine ) override
	{
		std::lock_guard lock( s_mutex );
		free( std::exchange( m_pchCommandLine, strdup( pchCommandLine ? pchCommandLine : "" ) ) );
	}

	bool BHasParm( const char *pchName ) const override
	{
		struct Search_t
		{
			const char *m_pchName;
			bool m_bFound = false;
		} search{ pchName };

		std::lock_guard lock( s_mutex );
		SplitCommandLine(
			m_pchCommandLine ? m_pchCommandLine : Plat_GetCommandLine(),
			[]( const char *pchWord, void *pvSearch ) {
				Search_t *pSearch = static_cast< Search_t * >( pvSearch );
				pSearch->m_bFound |= Q_stricmp( pchWord, pSearch->m_pchName ) == 0;
			},
			&search );
		return search.m_bFound;
	}

private:
	char *m_pchCommandLine = NULL;  // NULL until CreateCmdLine is called
};

constinit CCommandLine s_commandLine;
}  // namespace

ICommandLine *CommandLine()
{
	return &s_commandLine;
}

CCommandLineParam::CCommandLineParam( const char *pchName, const char *pchHelp ) : m_pchName( pchName ), m_pchHelp( pchHelp )
{
	std::lock_guard lock( s_mutex );
	m_pNext = std::exchange( s_pFirstParam, this );
}

CCommandLineParam::~CCommandLineParam()
{
	std::lock_guard lock( s_mutex );
	CCommandLineParam **ppLink = &s_pFirstParam;
	while ( *ppLink != this )
		ppLink = &( *ppLink )->m_pNext;
	*ppLink = m_pNext;
}

const char *CCommandLineParam::FindHelp( const char *pchName )
{
	std::lock_guard lock( s_mutex );
	for ( const CCommandLineParam *pParam = s_pFirstParam; pParam; pParam = pParam->m_pNext )
	{
		if ( Q_stricmp( pParam->m_pchName, pchName ) == 0 )
			return pParam->m_pchHelp;
	}
	return NULL;
}

#include "core1/convar.h"

#include "core0/strtools.h"
#include "public/core1/utlstring.h"

#include <algorithm>
#include <stdlib.h>

// Takes from the line what stands before the separator, or all of it, and then the blanks that follow.
static std::string_view TakeUntil( std::string_view &line, std::string_view separator )
{
	std::string_view word = line.substr( 0, line.find( separator ) );
	line.remove_prefix( std::min( word.size() + separator.size(), line.size() ) );
	line.remove_prefix( std::min( line.find_first_not_of( ' ' ), line.size() ) );
	return word;
}

static std::string_view TakeArgument( std::string_view &line )
{
	if ( !line.starts_with( '"' ) )
		return TakeUntil( line, " " );

	line.remove_prefix( 1 );
	constexpr std::string_view k_closing = "\" ";
	if ( line.find( k_closing ) == line.npos && line.ends_with( '"' ) )
		line.remove_suffix( 1 );
	return TakeUntil( line, k_closing );
}

void CConCommandArgs::Word_t::Set( std::string_view text )
{
	m_rgch[text.copy( m_rgch, sizeof( m_rgch ) - 1 )] = '\0';
}

void CConCommandArgs::Tokenize( const char *pchLine )
{
	std::string_view line = pchLine;
	m_command.Set( TakeUntil( line, " " ) );
	m_vecArgs.RemoveAll();
	while ( !line.empty() && ArgC() < k_cMaxTokenizedArgs )
	{
		int iArg = m_vecArgs.AddToTail();
		m_vecArgs[iArg].Set( TakeArgument( line ) );
	}
}

void CConCommandArgs::Set(
	const char *pchCommand, const char *pchArg1, const char *pchArg2, const char *pchArg3, const char *pchArg4 )
{
	m_command.Set( pchCommand );
	m_vecArgs.RemoveAll();
	for ( const char *pchArg : { pchArg1, pchArg2, pchArg3, pchArg4 } )
	{
		if ( pchArg && *pchArg )
			AddArg( true, pchArg );
	}
}

void CConCommandArgs::SetFromList( const char *pchCommand, const CUtlVector< CUtlString > &vecArgs )
{
	m_command.Set( pchCommand );
	for ( const CUtlString &strArg : vecArgs )
	{
		if ( !strArg.IsEmpty() )
			AddArg( true, strArg.Get() );
	}
}

void CConCommandArgs::AddArg( bool bAtEnd, const char *pchText )
{
	Word_t word = {};
	word.Set( pchText );  // first, for the text may be an argument that the insertion moves
	m_vecArgs.InsertBefore( bAtEnd ? ArgC() : 0, word );
}

const char *CConCommandArgs::Arg( int iArg ) const
{
	return iArg >= 1 && iArg <= ArgC() ? m_vecArgs[iArg - 1].m_rgch : "";
}

int32 CConCommandArgs::ArgAsInt( int iArg ) const
{
	return Q_atoi( Arg( iArg ) );
}

uint32 CConCommandArgs::ArgAsUint( int iArg ) const
{
	// As strtoul at 32 bits: a negative number wraps, and one that is out of range saturates.
	int64 nValue = strtoll( Arg( iArg ), NULL, 10 );
	return nValue > UINT32_MAX || nValue < -int64( UINT32_MAX ) ? UINT32_MAX : uint32( nValue );
}

bool CConCommandArgs::BArgAsUint64( int iArg, uint64 *pulValue ) const
{
	const char *pchArg = Arg( iArg );
	const char *pchEnd;
	*pulValue = Q_strtoui64( pchArg, &pchEnd, 10 );
	return pchEnd != pchArg;
}

bool CConCommandArgs::BCheckArgCount( int cArgs ) const
{
	if ( ArgC() != cArgs )
		_DMsg( "console", 1, "Incorrect number of arguments.  %d arguments required, %d were given.\n", cArgs, ArgC() );
	return ArgC() == cArgs;
}

bool CConCommandArgs::BCheckMaxArgs( int cMaxArgs ) const
{
	if ( ArgC() > cMaxArgs )
		_DMsg( "console", 1, "Too many arguments. %d arguments at most.", cMaxArgs );
	return ArgC() <= cMaxArgs;
}

// Checks whether a tree of facts meets a tree of requirements, such as a depot's "config" section.

#include "core1/KeyValues.h"

#include "core0/strtools.h"

namespace
{

// Splits a list into words in lower case. A word that is too long ends the list.
class CWordList
{
public:
	explicit CWordList( const char *pchList ) : m_pchRest( pchList ) {}

	// Returns NULL behind the last word. The word is valid until the next call.
	const char *Next()
	{
		m_pchRest += strspn( m_pchRest, k_pchSeparators );
		size_t cchWord = strcspn( m_pchRest, k_pchSeparators );
		if ( cchWord == 0 || cchWord >= sizeof( m_rgchWord ) )
			return NULL;
		memcpy( m_rgchWord, m_pchRest, cchWord );
		m_rgchWord[cchWord] = '\0';
		m_pchRest += cchWord;
		return _strlwr( m_rgchWord );
	}

private:
	static constexpr const char *k_pchSeparators = ", \t\n\v\f\r";

	const char *m_pchRest;
	char m_rgchWord[64];
};

}  // namespace

static bool BWordFits( const char *pchRequired, const char *pchActual )
{
	switch ( *pchRequired )
	{
	case '!':
		return strcmp( pchActual, pchRequired + 1 ) != 0;
	case '<':
		return Q_atoi( pchActual ) < Q_atoi( pchRequired + 1 );
	case '>':
		return Q_atoi( pchActual ) > Q_atoi( pchRequired + 1 );
	default:
		return strcmp( pchActual, pchRequired ) == 0;
	}
}

static bool BAnyWordFits( const char *pchRequiredList, const char *pchActualList )
{
	CWordList required( pchRequiredList );
	while ( const char *pchRequired = required.Next() )
	{
		CWordList actual( pchActualList );
		while ( const char *pchActual = actual.Next() )
		{
			if ( BWordFits( pchRequired, pchActual ) )
				return true;
		}
	}
	return false;
}

bool KeyValuesMatchTokens( KeyValues *pRequired, KeyValues *pActual )
{
	for ( KeyValues *pKey = pRequired->GetFirstValueKey(); pKey; pKey = pKey->GetNextValueKey() )
	{
		const char *pchRequired = pKey->GetString();
		if ( *pchRequired && !BAnyWordFits( pchRequired, pActual->GetString( pKey->GetName() ) ) )
			return false;
	}
	return true;
}

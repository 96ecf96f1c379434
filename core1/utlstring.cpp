#include "public/core1/utlstring.h"

#include "core0/dbg.h"
#include "core0/memalloc.h"
#include "core1/validate.h"

#include <algorithm>

namespace
{

std::string_view ViewOf( const char *pchText )
{
	return pchText ? pchText : "";
}

// Returns both strings joined in a new block of exactly their size, or NULL if both are empty.
char *AllocJoined( std::string_view first, std::string_view second = {} )
{
	size_t cch = first.size() + second.size();
	if ( cch == 0 )
		return NULL;
	char *pchBlock = static_cast< char * >( g_pMemAllocTavok->Alloc( cch + 1 ) );
	*std::ranges::copy( second, std::ranges::copy( first, pchBlock ).out ).out = '\0';
	return pchBlock;
}

int IndexIn( const char *pchText, const char *pchNeedle )
{
	const char *pchFound = strstr( pchText, pchNeedle ? pchNeedle : "" );
	return pchFound ? pchFound - pchText : -1;
}

// Returns the new length.
int SqueezeOutWhitespace( char *pchText, int cch )
{
	char *pchEnd = std::remove_if( pchText, pchText + cch, Q_isspace );
	*pchEnd = '\0';
	return pchEnd - pchText;
}

// The whole result of a printf. It is not written directly to the target string, because the arguments may point into that
// string. Short results stay on the stack.
class CFormatted
{
public:
	PRINTF_FORMAT( 2, 0 ) CFormatted( const char *pchFormat, va_list args )
	{
		va_list argsFirstTry;
		va_copy( argsFirstTry, args );
		bool bTruncated;
		m_cch = Q_vsnprintfRet( m_rgchShort, sizeof( m_rgchShort ), pchFormat, argsFirstTry, &bTruncated );
		va_end( argsFirstTry );
		if ( bTruncated )
			m_cch = Q_vasprintf( &m_pchLong, pchFormat, args );
	}
	~CFormatted() { g_pMemAllocTavok->Free( m_pchLong ); }

	const char *Get() const { return m_pchLong ? m_pchLong : m_rgchShort; }
	int Length() const { return m_cch; }  // negative when it failed

private:
	char m_rgchShort[512];
	char *m_pchLong = NULL;
	int m_cch;
};

// Replaces all occurrences. It counts them first, so that the result can be allocated with its exact size.
class CReplacement
{
public:
	CReplacement( const char *pchText, const char *pchFrom, const char *pchTo, bool bCaseless )
		: m_pchText( pchText ), m_from( ViewOf( pchFrom ) ), m_to( ViewOf( pchTo ) ), m_bCaseless( bCaseless )
	{
		if ( m_from.empty() )
			return;
		for ( const char *pch = Search( pchText ); pch; pch = Search( pch + m_from.size() ) )
			m_cOccurrences++;
	}

	int Count() const { return m_cOccurrences; }
	uint64 NewLength() const { return strlen( m_pchText ) + ( int64( m_to.size() ) - int64( m_from.size() ) ) * m_cOccurrences; }

	// Returns the result in a block of NewLength() + 1 bytes, or NULL if there is no memory.
	char *TryAllocResult() const
	{
		uint64 cchNew = NewLength();
		if ( cchNew > CUtlStringBuilder::k_nMaxStringSize )
			return NULL;
		char *pchResult = static_cast< char * >( g_pMemAllocTavok->TryAlloc( cchNew + 1 ) );
		if ( !pchResult )
			return NULL;

		char *pchOut = pchResult;
		const char *pchRest = m_pchText;
		while ( const char *pchFound = Search( pchRest ) )
		{
			pchOut = std::copy( pchRest, pchFound, pchOut );
			pchOut = std::ranges::copy( m_to, pchOut ).out;
			pchRest = pchFound + m_from.size();
		}
		strcpy( pchOut, pchRest );
		return pchResult;
	}

private:
	const char *Search( const char *pch ) const
	{
		return m_bCaseless ? Q_stristr( pch, m_from.data() ) : strstr( pch, m_from.data() );
	}

	const char *m_pchText;
	std::string_view m_from;
	std::string_view m_to;
	bool m_bCaseless;
	int m_cOccurrences = 0;
};

}  // namespace

// The body of a method with "...". It calls the method that takes a va_list.
#define RETURN_FORMATTED( FormatMethodV, pchFormat )                                                                             \
	va_list args;                                                                                                                \
	va_start( args, pchFormat );                                                                                                 \
	int cchFormatted = FormatMethodV( pchFormat, args );                                                                         \
	va_end( args );                                                                                                              \
	return cchFormatted

// Every change creates its new block before it calls this. So the source may be a part of the old string.
void CUtlString::Adopt( char *pchBlock )
{
	g_pMemAllocTavok->Free( std::exchange( m_pString, pchBlock ) );
}

void CUtlString::Set( const char *pValue )
{
	if ( pValue != m_pString )
		Adopt( AllocJoined( ViewOf( pValue ) ) );
}

void CUtlString::SetDirect( const char *pValue, int nChars )
{
	Assert( nChars >= 0 );
	Adopt( pValue && nChars > 0 ? AllocJoined( { pValue, size_t( nChars ) } ) : NULL );
}

void CUtlString::SetInPlace( const char *pValue )
{
	const size_t cub = strlen( pValue ) + 1;
	m_pString = static_cast< char * >( g_pMemAllocTavok->Realloc( m_pString, cub ) );
	memcpy( m_pString, pValue, cub );
}

void CUtlString::Append( const char *pchText )
{
	if ( pchText && pchText[0] )
		Adopt( AllocJoined( Get(), pchText ) );
}

int CUtlString::Format( const char *pchFormat, ... )
{
	RETURN_FORMATTED( FormatV, pchFormat );
}

int CUtlString::FormatV( const char *pchFormat, va_list args )
{
	CFormatted text( pchFormat, args );
	if ( text.Length() >= 0 )
		SetDirect( text.Get(), text.Length() );
	return text.Length();
}

int CUtlString::AppendFormat( const char *pchFormat, ... )
{
	RETURN_FORMATTED( AppendFormatV, pchFormat );
}

int CUtlString::AppendFormatV( const char *pchFormat, va_list args )
{
	CFormatted text( pchFormat, args );
	if ( text.Length() > 0 )
		Append( text.Get() );
	return text.Length();
}

void CUtlString::BinaryToHex( bool bAppend, const uint8 *pbInput, int cubInput )
{
	Assert( pbInput != NULL );
	if ( !pbInput || cubInput <= 0 )
		return;
	if ( cubInput > INT32_MAX / 2 )
		Error( "Out of memory: %d bytes as hexadecimal text\n", cubInput );

	int cubHex = 2 * cubInput + 1;
	CUtlString strHex;
	strHex.Adopt( static_cast< char * >( g_pMemAllocTavok->Alloc( cubHex ) ) );
	Q_binarytohex( pbInput, cubInput, strHex.m_pString, cubHex );
	if ( bAppend )
		Append( strHex );
	else
		*this = std::move( strHex );
}

int CUtlString::IndexOf( const char *pchNeedle ) const
{
	return IndexIn( Get(), pchNeedle );
}

int CUtlString::ReplaceAll( const char *pchFrom, const char *pchTo, bool bCaseless )
{
	CReplacement replacement( Get(), pchFrom, pchTo, bCaseless );
	if ( replacement.Count() == 0 )
		return 0;
	char *pchResult = replacement.TryAllocResult();
	if ( !pchResult )
		Error( "Out of memory: a text of %llu characters\n", replacement.NewLength() );
	Adopt( pchResult );
	return replacement.Count();
}

int CUtlString::RemoveWhitespace()
{
	int cchBefore = Length();
	return m_pString ? cchBefore - SqueezeOutWhitespace( m_pString, cchBefore ) : 0;
}

int CUtlString::Trim()
{
	return m_pString ? Q_StrTrim( m_pString ) : 0;
}

DEFINE_VALIDATE( CUtlString, m_pString )

CUtlStringBuilder::CUtlStringBuilder( const char *pchFormat, ... )
{
	va_list args;
	va_start( args, pchFormat );
	FormatV( pchFormat, args );
	va_end( args );
}

void CUtlStringBuilder::Reset()
{
	if ( m_data.IsHeap() )
		g_pMemAllocTavok->Free( m_data.m_heap.m_pchText );
	m_data = {};
}

void CUtlStringBuilder::SetError( bool bAssert )
{
	if ( HasError() )
		return;
	AssertMsg( !bAssert, "Error State on string being set." );
	Reset();
	m_data.m_heap = { NULL, 0, 0, {}, k_nFormError };
}

void CUtlStringBuilder::ClearError()
{
	if ( HasError() )
		Reset();
}

bool CUtlStringBuilder::SetLength( uint32 nLen )
{
	if ( HasError() || nLen > Capacity() )
		return false;
	if ( m_data.IsHeap() )
		m_data.m_heap.m_nLength = nLen;
	else
		m_data.m_heap.m_nForm = k_nMaxInline - nLen;
	Access()[nLen] = '\0';
	return true;
}

// Gives the text, which must fit, a block of exactly that capacity. Failure is the error state.
bool CUtlStringBuilder::BReallocate( uint32 nCapacity )
{
	char *pchOldBlock = m_data.IsHeap() ? m_data.m_heap.m_pchText : NULL;
	char *pchBlock = static_cast< char * >( g_pMemAllocTavok->TryRealloc( pchOldBlock, nCapacity + 1 ) );
	if ( !pchBlock )
	{
		SetError();
		return false;
	}

	uint32 nLength = m_data.Length();
	if ( !m_data.IsHeap() )
		memcpy( pchBlock, m_data.m_rgchInline, nLength + 1 );
	pchBlock[nCapacity] = '\0';
	m_data.m_heap = { pchBlock, nLength, nCapacity, {}, k_nFormHeap };
	return true;
}

char *CUtlStringBuilder::PrepareBuffer( uint32 nChars, bool bCopyOld, uint32 nMinCapacity )
{
	if ( HasError() )
		return NULL;
	Assert( nMinCapacity > Capacity() );
	Assert( nMinCapacity >= nChars );
	nMinCapacity = std::max( nMinCapacity, nChars );
	if ( nMinCapacity > k_nMaxStringSize )
	{
		Assert( nMinCapacity <= k_nMaxStringSize );
		SetError();
		return NULL;
	}

	if ( bCopyOld )
		SetLength( std::min( nChars, Length() ) );
	else
		Reset();

	if ( nMinCapacity <= k_nMaxInline )
	{
		CUtlStringBuilder old( std::move( *this ) );
		memcpy( m_data.m_rgchInline, old.Get(), old.Length() );
	}
	else
	{
		// A caller that needs no more capacity than the length is appending. It gets spare room for the next appends.
		uint32 nSlack = std::min( nChars / 2 + 32, k_nMaxSlack );
		if ( !BReallocate( nMinCapacity > nChars ? nMinCapacity : nChars + nSlack ) )
			return NULL;
	}
	SetLength( nChars );
	return Access();
}

void CUtlStringBuilder::SetDirect( const char *pchText, uint32 nChars )
{
	// A source inside the own text fits, and is moved before the new terminator may land in it.
	char *pchDest = nChars > Capacity() ? PrepareBuffer( nChars, false, nChars ) : Access();
	if ( pchDest && nChars > 0 )
		memmove( pchDest, pchText, nChars );
	SetLength( nChars );
}

void CUtlStringBuilder::Append( const char *pchText, uint32 nChars )
{
	if ( HasError() || nChars == 0 )
		return;
	uint32 nOldLength = Length();
	uint32 nNewLength = std::min< uint64 >( uint64( nOldLength ) + nChars, UINT32_MAX );
	if ( nNewLength > Capacity() )
	{
		uintptr_t nSourceOffset = uintptr_t( pchText ) - uintptr_t( Get() );
		if ( !PrepareBuffer( nNewLength, true, nNewLength ) )
			return;
		if ( nSourceOffset < nOldLength )
			pchText = Get() + nSourceOffset;
	}
	memcpy( Access() + nOldLength, pchText, nChars );
	SetLength( nNewLength );
}

int CUtlStringBuilder::Format( const char *pchFormat, ... )
{
	RETURN_FORMATTED( FormatV, pchFormat );
}

int CUtlStringBuilder::FormatV( const char *pchFormat, va_list args )
{
	CFormatted text( pchFormat, args );
	int len = text.Length();
	Assert( len > 0 || HasError() );
	if ( len > 0 )
		SetDirect( text.Get(), len );
	return HasError() ? 0 : len;
}

int CUtlStringBuilder::AppendFormat( const char *pchFormat, ... )
{
	RETURN_FORMATTED( AppendFormatV, pchFormat );
}

int CUtlStringBuilder::AppendFormatV( const char *pchFormat, va_list args )
{
	CFormatted text( pchFormat, args );
	if ( text.Length() > 0 )
		Append( text.Get(), text.Length() );
	return HasError() ? 0 : text.Length();
}

int CUtlStringBuilder::IndexOf( const char *pchNeedle ) const
{
	Assert( !m_data.HasError() );
	return IndexIn( Get(), pchNeedle );
}

int CUtlStringBuilder::ReplaceAll( const char *pchFrom, const char *pchTo, bool bCaseless )
{
	CReplacement replacement( Get(), pchFrom, pchTo, bCaseless );
	if ( replacement.Count() == 0 )
		return 0;
	char *pchResult = replacement.TryAllocResult();
	if ( !pchResult )
	{
		SetError();
		return 0;
	}

	uint32 nNewLength = replacement.NewLength();
	if ( nNewLength > Capacity() )
	{
		Attach( pchResult, nNewLength );
		return replacement.Count();
	}
	if ( nNewLength == 0 )
		Reset();
	else
		SetDirect( pchResult, nNewLength );
	g_pMemAllocTavok->Free( pchResult );
	return replacement.Count();
}

int CUtlStringBuilder::RemoveWhitespace()
{
	if ( HasError() )
		return 0;
	uint32 nOldLength = Length();
	SetLength( SqueezeOutWhitespace( Access(), nOldLength ) );
	return nOldLength - Length();
}

int CUtlStringBuilder::Trim()
{
	if ( !HasError() )
		SetLength( Q_StrTrim( Access() ) );
	return Length();
}

bool CUtlStringBuilder::MoveToHeap()
{
	return m_data.IsHeap() || BReallocate( Length() );
}

char *CUtlStringBuilder::Detach( uint32 *pnLength, uint32 *pnCapacity )
{
	MoveToHeap();
	if ( pnLength )
		*pnLength = Length();
	if ( pnCapacity )
		*pnCapacity = Capacity();
	return HasError() ? NULL : std::exchange( m_data, {} ).m_heap.m_pchText;
}

void CUtlStringBuilder::Attach( char *pBlock, uint32 nLen )
{
	if ( HasError() )
	{
		g_pMemAllocTavok->Free( pBlock );
		return;
	}
	Reset();
	pBlock[nLen] = '\0';
	m_data.m_heap = { pBlock, nLen, nLen, {}, k_nFormHeap };
}

void CUtlStringBuilder::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "CUtlStringBuilder", this, pchName );
	if ( m_data.IsHeap() )
		validator.ClaimMemory( m_data.m_heap.m_pchText );
}

CLargeFormatBuffer::CLargeFormatBuffer( const char *pchFormat, ... ) : m_pchText( new char[k_cubText] )
{
	va_list args;
	va_start( args, pchFormat );
	m_nLength = Q_vsnprintf( m_pchText, k_cubText, pchFormat, args );
	va_end( args );
}

void *Q_memcpy( void *pvDest, const void *pvSrc, uint32 cub )
{
	return memcpy( pvDest, pvSrc, cub );
}

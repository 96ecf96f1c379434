/*
 * Converts a string on demand between UTF-8, UTF-16 and UTF-32. Each constructor stores the
 * caller's pointer in one of three slots, and a To method fills its own slot at the first request,
 * then returns the same pointer.
 */
#include "core1/strautoconvert.h"

CStrAutoConvert::CStrAutoConvert( const char *pchUTF8, EStringConvertErrorPolicy ePolicy ) : m_ePolicy( ePolicy )
{
	m_utf8.m_pText = pchUTF8;
}

CStrAutoConvert::CStrAutoConvert( const char16_t *pu16Text, EStringConvertErrorPolicy ePolicy ) : m_ePolicy( ePolicy )
{
	m_utf16.m_pText = pu16Text;
}

CStrAutoConvert::CStrAutoConvert( const wchar_t *pwchText, EStringConvertErrorPolicy ePolicy ) : m_ePolicy( ePolicy )
{
	m_utf32.m_pText = pwchText;
}

template < class Unit >
template < class SourceUnit >
void CStrAutoConvert::Encoding_t< Unit >::Convert( const SourceUnit *pSource,
	int ( *pfnConvert )( const SourceUnit *, Unit *, int, EStringConvertErrorPolicy ), EStringConvertErrorPolicy ePolicy )
{
	// The first call only measures. Its result is in bytes, so 12 bytes become 3 wchar_t of 4
	// bytes each. If it is 0 or negative, m_pText stays NULL.
	int cubNeeded = pSource ? pfnConvert( pSource, NULL, 0, ePolicy ) : 0;
	if ( cubNeeded <= 0 )
		return;
	m_pOwned = std::make_unique_for_overwrite< Unit[] >( cubNeeded / sizeof( Unit ) );
	pfnConvert( pSource, m_pOwned.get(), cubNeeded, ePolicy );
	m_pText = m_pOwned.get();
}

// UTF-8 and UTF-16 are converted to each other through UTF-32.
const wchar_t *CStrAutoConvert::ToUTF32()
{
	if ( m_utf32.m_pText )
		return m_utf32.m_pText;
	// If the original was NULL, the UTF-16 branch passes NULL on, and Convert does nothing.
	if ( m_utf8.m_pText )
		m_utf32.Convert( m_utf8.m_pText, Q_UTF8ToUTF32, m_ePolicy );
	else
		m_utf32.Convert( m_utf16.m_pText, Q_UTF16ToUTF32, m_ePolicy );
	return m_utf32.m_pText;
}

const char *CStrAutoConvert::ToUTF8()
{
	if ( !m_utf8.m_pText )
		m_utf8.Convert( ToUTF32(), Q_UTF32ToUTF8, m_ePolicy );
	return m_utf8.m_pText;
}

const char16_t *CStrAutoConvert::ToUTF16()
{
	if ( !m_utf16.m_pText )
		m_utf16.Convert( ToUTF32(), Q_UTF32ToUTF16, m_ePolicy );
	return m_utf16.m_pText;
}

#pragma once

// Converts a string to other Unicode encodings:
//
//	CStrAutoConvert text( pchUTF8 );
//	Print( text.ToUTF16() );
//
// Each conversion is done on the first request, and its result lasts as long as the object. The original string is not copied, so
// it must outlive the object.
// Nothing in the product calls this unit.

#include "core0/unicode.h"

#include <memory>

class CStrAutoConvert
{
public:
	explicit CStrAutoConvert( const char *pchUTF8, EStringConvertErrorPolicy ePolicy = k_EStringConvertErrorReplace );
	explicit CStrAutoConvert( const char16_t *pu16Text, EStringConvertErrorPolicy ePolicy = k_EStringConvertErrorReplace );
	explicit CStrAutoConvert( const wchar_t *pwchText, EStringConvertErrorPolicy ePolicy = k_EStringConvertErrorReplace );

	// These return NULL if the string is NULL or cannot be converted.
	const char *ToUTF8();
	const char16_t *ToUTF16();
	const wchar_t *ToUTF32();

private:
	template < class Unit >
	struct Encoding_t
	{
		template < class SourceUnit >
		void Convert( const SourceUnit *pSource,
			int ( *pfnConvert )( const SourceUnit *, Unit *, int, EStringConvertErrorPolicy ),
			EStringConvertErrorPolicy ePolicy );

		const Unit *m_pText = NULL;
		std::unique_ptr< Unit[] > m_pOwned;  // the memory of m_pText, unless that is the original string
	};

	Encoding_t< char > m_utf8;
	Encoding_t< char16_t > m_utf16;
	Encoding_t< wchar_t > m_utf32;
	EStringConvertErrorPolicy m_ePolicy;
};

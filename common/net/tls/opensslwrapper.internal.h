#pragma once

// Helpers for the files that call OpenSSL.

#include <memory>
#include <openssl/err.h>

// Owns an object of OpenSSL, as in COpenSSLPtr< X509, X509_free >.
template < class T, auto pfnFree >
using COpenSSLPtr = std::unique_ptr< T, std::integral_constant< decltype( pfnFree ), pfnFree > >;

// Converts an OpenSSL error code to text, for the log.
class COpenSSLErrorText
{
public:
	explicit COpenSSLErrorText( unsigned long ulError ) { ERR_error_string_n( ulError, m_rgchText, sizeof( m_rgchText ) ); }
	const char *Get() const { return m_rgchText; }

private:
	char m_rgchText[256];
};

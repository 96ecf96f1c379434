#pragma once

#include "public/core1/utlstring.h"
#include "public/core1/utlvector.h"

class CValidator;

// The cookies that web servers have set, for as long as this object lives: none is written to disk, and none
// is dropped because its date has passed. A container that is switched off stores and sends nothing.
class CCookieContainer
{
public:
	explicit CCookieContainer( bool bEnabled ) : m_bEnabled( bEnabled ) {}

	// Applies one "Set-Cookie" value from the response to a request for that host and path: it adds, changes
	// or deletes a cookie. False, and nothing changes, only when the host may not speak for the domain named.
	bool BSetCookieFromHeader( const char *pchHost, const char *pchPath, const char *pchSetCookie );

	// The value of a request's "Cookie" header, "a=1;b=2" in order of arrival. Empty when there is none to send.
	CUtlString GetCookieHeader( const char *pchHost, const char *pchPath, bool bSecure, bool bAllowHTTPOnly ) const;

	void RemoveAllCookies() { m_vecCookies.RemoveAll(); }

	void Validate( CValidator &validator, const char *pchName );

private:
	class CCookieInfo
	{
	public:
		bool BIsSameCookie( const CCookieInfo &other ) const;
		bool BGoesToHost( const char *pchHost ) const;
		void Validate( CValidator &validator, const char *pchName );

		CUtlString m_strName;
		CUtlString m_strValue;
		CUtlString m_strDomain;  // one host, or with a leading '.' a family of hosts
		CUtlString m_strPath;    // what the request's path must begin with
		bool m_bSecure = false;
		bool m_bHTTPOnly = false;
		CUtlString m_strExpirationDate;  // as received
	};

	class CHeaderReader;

	int FindCookie( const CCookieInfo &cookie ) const;
	void StoreCookie( const CCookieInfo &cookie );
	void RemoveCookie( const CCookieInfo &cookie );

	CUtlVector< CCookieInfo > m_vecCookies;
	bool m_bEnabled;
};

#pragma once

// The pieces of URLs, and host names. Host names compare without regard to case.

#include "core0/platform.h"

// Every byte but letters, digits and "-_.~" becomes "%XX", which is right in a path and in a form alike.
// 3 * cubSrc + 1 bytes always suffice; else it writes the whole bytes that fit. Answers the length written.
CORE0_INTERFACE int Q_URLEncode( char *pchDest, int cubDest, const char *pchSrc, int cubSrc );

// Reads "%XX", and "+" as a blank; a "%" without two digits stands for itself. The result may hold NULs, and
// is terminated where there is room for that. Target and source may be the same. Answers the length.
CORE0_INTERFACE int Q_URLDecode( char *pchDest, int cubDest, const char *pchSrc, int cchSrc );

// True when the host of the URL, or the bare host name, is the domain itself or lies below it. A dot before
// the domain is not looked at.
CORE0_INTERFACE bool Q_URLContainsDomain( const char *pchURL, const char *pchDomain );

// Whether a name in a certificate covers the host. A first label "*" stands for exactly one label, never
// above a bare top domain ("*.com") and never in a numeric address; no other place takes a wildcard.
CORE0_INTERFACE bool Q_MatchWildcardDNSName( const char *pchCertificateName, const char *pchHost );

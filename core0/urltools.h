#pragma once

// Escapes in URLs, and comparisons of host names, which ignore case.

#include "core0/platform.h"

// Writes letters, digits and "-_.~" as they are, and every other byte as "%XX". The result can stand in a path or in a form.
// Returns its length. A target of 3 * cubSrc + 1 bytes is always large enough; in a smaller one, the result may be cut, but
// never inside an escape.
CORE0_INTERFACE int Q_URLEncode( char *pchDest, int cubDest, const char *pchSrc, int cubSrc );

// Replaces "%XX" by its byte and "+" by a blank. A "%" without two hexadecimal digits stays. The target may be the source.
// Returns the length, because the result may contain NULs. It is terminated if there is room for the terminator.
CORE0_INTERFACE int Q_URLDecode( char *pchDest, int cubDest, const char *pchSrc, int cchSrc );

// Returns whether the host is the domain itself or lies below it. The first argument may be a URL or only a host name. A dot
// in front of the domain is ignored.
CORE0_INTERFACE bool Q_URLContainsDomain( const char *pchURL, const char *pchDomain );

// Returns whether a name in a certificate covers the host. "*.example.com" covers "a.example.com", but neither "example.com"
// nor "a.b.example.com". A wildcard is only valid as the whole first label, never directly above a top-level domain
// ("*.com") and never in a numeric address.
CORE0_INTERFACE bool Q_MatchWildcardDNSName( const char *pchCertificateName, const char *pchHost );

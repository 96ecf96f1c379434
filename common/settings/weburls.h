#pragma once

// The addresses of the service's web sites in each universe. The host names are settings in deployment.h. A universe without its
// own sites uses the public ones. Returned strings last as long as the process.

#include "public/tavoktypes.h"

class CUtlString;

// Has no slash at the end. In the dev universe, this is a server on this machine, and never uses HTTPS.
const char *GetWebAPIBaseURL( EUniverse eUniverse, bool bUseHTTPS );

// These end with a slash.
void GetCommunityBaseURL( EUniverse eUniverse, CUtlString *pstrURL );
void GetCommunityCDNBaseURL( EUniverse eUniverse, CUtlString *pstrURL );  // only the public universe has a CDN
const char *GetCommunityMediaBaseURL( EUniverse eUniverse );
const char *GetStoreGraphicsBaseURL( EUniverse eUniverse );

// Turns what a user has typed into an absolute URL, cut to the buffer: "word" becomes "http://www.word.com". Returns false and
// changes nothing if the address is empty, or has another scheme than http or https.
bool BNormalizeWebURL( char *pchURL, uint32 cubURL );

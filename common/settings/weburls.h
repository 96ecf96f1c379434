#pragma once

// Where the service's web sites are for each universe. The hosts are settings of deployment.h; a universe
// without sites of its own gets the public ones. Returned texts live as long as the process.

#include "public/tavoktypes.h"

class CUtlString;

// Without a slash at the end. The dev universe is served by this machine, and never by HTTPS.
const char *GetWebAPIBaseURL( EUniverse eUniverse, bool bUseHTTPS );

// These end with a slash.
void GetCommunityBaseURL( EUniverse eUniverse, CUtlString *pstrURL );
void GetCommunityCDNBaseURL( EUniverse eUniverse, CUtlString *pstrURL );  // only the public universe has a CDN
const char *GetCommunityMediaBaseURL( EUniverse eUniverse );
const char *GetStoreGraphicsBaseURL( EUniverse eUniverse );

// Makes an absolute URL of what a user typed, cut to the buffer: "word" becomes "http://www.word.com". False, and
// no change, for an empty address and for a scheme other than http and https.
bool BNormalizeWebURL( char *pchURL, uint32 cubURL );

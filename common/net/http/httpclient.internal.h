#pragma once

// Helpers for the source files of the HTTP client.

#include "common/net/http/http.h"

inline bool BCanConnectTo( const netadr_t &adr )
{
	return adr.type != k_ENetAdrNone && adr.ip != 0 && adr.port != 0;
}

inline CUtlString HostWithoutPort( const CHTTPClientRequest &request )
{
	return CUtlString( request.GetHostname(), strcspn( request.GetHostname(), ":" ) );
}

// "https://host/path", without the query.
inline CUtlString DescribeForLog( const CHTTPClientRequest &request )
{
	CUtlString str;
	str.Format( "http%s://%s%s", request.BIsHTTPS() ? "s" : "", request.GetHostname(), request.GetURLForLog().Get() );
	return str;
}

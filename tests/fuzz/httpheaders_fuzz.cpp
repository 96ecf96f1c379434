/*
 * Splits arbitrary bytes into header lines and then tries each value as a list of content codings
 * and as URL-encoded parameters. What these two find is not checked.
 */
#include "common/net/http/http.h"
#include "tests/fuzz/fuzz.h"

static std::vector< std::string > Samples()
{
	return { "Content-Length: 12\r\nSet-Cookie: a=1\r\nset-cookie: b=2\r\n\r\n",
		"Accept-Encoding: gzip;q=0.5, identity,\r\n *;q=0\r\nX/y: ?a=%41&b\r\n\r\n" };
}

// The header lines of a response, and each value as the texts that one may hold.
static bool BReadHeaders( const uint8 *pubData, uint32 cubData )
{
	CUtlBuffer buf;
	// The buffer uses the block in place. A copy could have spare room behind it, which would hide
	// a read past the end.
	buf.SetExternalBuffer( const_cast< uint8 * >( pubData ), cubData, cubData );
	CKeyValuesAutoDelete pkvHeaders( new KeyValues( "headers" ) );
	int nOffset = 0;
	bool bError = false;
	// The loop ends at the last header as well as on an error, and only bError tells them apart.
	while ( CHTTPUtil::BFindNextHeader( NULL, &buf, &nOffset, pkvHeaders, &bError ) )
		continue;

	for ( KeyValues *pkvHeader = pkvHeaders->GetFirstSubKey(); pkvHeader; pkvHeader = pkvHeader->GetNextKey() )
	{
		const char *pchValue = pkvHeader->GetString();
		CHTTPUtil::BIsContentCodingAcceptable( pchValue, "gzip" );
		CHTTPRequest::Params_t vecParams;
		CHTTPRequest::RetrieveURLEncodedData( pchValue, Q_strlen( pchValue ), vecParams );
	}
	return !bError && !pkvHeaders->IsEmpty();
}

static CFuzzEntry s_entry( "httpheaders", Samples, BReadHeaders );

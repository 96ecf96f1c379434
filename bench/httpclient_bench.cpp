// A gibibyte in requests of a mebibyte on three connections, as a download of content fetches it. curl is the
// machine's own, and throws the bytes away; the client collects each body.

#include "bench/compare.h"
#include "tests/support/httpfixture.h"

#include <deque>
#include <sys/resource.h>

namespace
{
// 1,024 requests of 1,048,576 bytes are 2^30 bytes. The byte offsets in Range therefore still fit
// an int, but twice as many requests would overflow it.
constexpr int k_cubRequest = 1024 * 1024;
constexpr int k_cRequests = 1024;
constexpr int k_cConnections = 3;
// Two requests for each connection, so that another one is waiting when a connection finishes its
// own.
constexpr size_t k_cOutstanding = 2 * k_cConnections;

enum EMeasure
{
	k_EWall,
	k_EProcessor,
};

// Of this process and its children that have ended; the server is neither.
double ProcessorSeconds()
{
	double flSeconds = 0;
	// The system counts children only once they have been waited for. curl has ended by the time
	// RunCommand returns its output, so its time is included.
	for ( int nWho : { RUSAGE_SELF, RUSAGE_CHILDREN } )
	{
		rusage usage;
		getrusage( nWho, &usage );
		flSeconds += usage.ru_utime.tv_sec + usage.ru_stime.tv_sec + ( usage.ru_utime.tv_usec + usage.ru_stime.tv_usec ) * 1e-6;
	}
	return flSeconds;
}

// Both ends are included: request 0 is "0-1048575" and request 1 is "1048576-2097151".
std::string Range( int iRequest )
{
	return std::to_string( iRequest * k_cubRequest ) + "-" + std::to_string( ( iRequest + 1 ) * k_cubRequest - 1 );
}

bool BFetchWithClient( const std::string &strURL, const std::string &strTrustStore )
{
	CHTTPFixture http( { .m_cMaxConnections = k_cConnections, .m_strTrustStore = strTrustStore } );
	std::deque< HTTPHandle_t > outstanding;
	int cSent = 0;
	int cGood = 0;
	// Called again and again until it returns true. Good answers are counted before completed
	// handles are erased, since an erased one can no longer be asked. The first call finds the
	// queue empty and sends six requests, and later calls fill the gaps. The queue is empty at the
	// end of a call only when all 1,024 have been sent and completed.
	http.BRunUntil( [&] {
		cGood += std::ranges::count_if( outstanding, []( const HTTPHandle_t &pHandle ) {
			return pHandle->BSucceeded() && pHandle->AccessResponse()->GetBody().TellPut() == k_cubRequest;
		} );
		std::erase_if( outstanding, []( const HTTPHandle_t &pHandle ) { return pHandle->BIsCompleted(); } );
		while ( outstanding.size() < k_cOutstanding && cSent < k_cRequests )
		{
			HTTPRequest_t pRequest = NewHTTPRequest( strURL );
			pRequest->SetRequestHeaderValue( "Range", ( "bytes=" + Range( cSent++ ) ).c_str() );
			outstanding.push_back( http.Send( pRequest ) );
		}
		return outstanding.empty();
	} );
	return cGood == k_cRequests;
}

bool BFetchWithCurl( const std::string &strURL, const std::string &strTrustStore )
{
	std::string strConfig;
	std::string strExpected;
	for ( int i = 0; i < k_cRequests; i++ )
	{
		// Options count only up to the following "next", so each transfer repeats all of them, the
		// certificate below included.
		strConfig += std::string( i ? "next\n" : "" ) + "url=" + strURL + "\nrange=" + Range( i ) +
			"\noutput=/dev/null\nnoproxy=*\nipv4\nwrite-out=%{size_download},\n";
		if ( !strTrustStore.empty() )
			strConfig += "cacert=" + strTrustStore + "\n";
		// Each transfer prints its size and a comma. Transfers may end in any order, but as all
		// sizes are equal the text is the same, and a short or missing one changes it.
		strExpected += std::to_string( k_cubRequest ) + ",";
	}
	// -q works only as the first argument and keeps the user's own curl settings out. "--config -"
	// reads the configuration from standard input.
	std::string strCommand = "curl -q --no-progress-meter --parallel --parallel-immediate --config - --parallel-max ";
	return RunCommand( strCommand + std::to_string( k_cConnections ), strConfig ).m_strOutput == strExpected;
}

template < auto pfnFetch, bool bTLS, EMeasure eMeasure >
void Download( benchmark::State &state )
{
	CStandIn server( "http_server", { bTLS ? "tls=1" : "tls=0" } );
	std::string strURL = bTLS ? SecureURLOf( server, "/big" ) : URLOf( server, "/big" );
	// Both clocks are functions without parameters that return seconds, so one pointer serves for
	// either.
	auto fnNow = eMeasure == k_EWall ? Plat_FloatTime : ProcessorSeconds;
	for ( auto _ : state )
	{
		double flStart = fnNow();
		if ( !pfnFetch( strURL, bTLS ? server.Path( "authority.pem" ) : "" ) )
			state.SkipWithError( "not everything arrived" );
		// Reports the time taken here in place of the library's own, which is why BesideCurl asks
		// for the manual clock.
		state.SetIterationTime( fnNow() - flStart );
	}
}

template < bool bTLS, EMeasure eMeasure >
CComparison BesideCurl( const char *pchPath, double flAim )
{
	return { k_repetitionsFew, pchPath, Download< BFetchWithClient, bTLS, eMeasure >, "curl",
		Download< BFetchWithCurl, bTLS, eMeasure >, flAim, k_EBenchClockManual };
}

const CComparison k_rgComparisons[] = {
	BesideCurl< false, k_EWall >( "HTTP 1 GiB, wall time", 1.0 ),
	BesideCurl< false, k_EProcessor >( "HTTP 1 GiB, processor time", 1.5 ),
	BesideCurl< true, k_EWall >( "HTTPS 1 GiB, wall time", 1.0 ),
	BesideCurl< true, k_EProcessor >( "HTTPS 1 GiB, processor time", k_flNoAim ),
};
}  // namespace

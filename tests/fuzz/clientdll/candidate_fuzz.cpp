#include "tests/fuzz/fuzz.h"

#include "clientdll/p2p/candidate.h"
#include "core1/utlbuffer.h"
#include "tests/support/hexbytes.h"

#include <stdlib.h>

static std::vector< std::string > Samples()
{
	const std::string strRecord =
		HexBytes( "6100 75647000 31302e302e302e3100 6987 3f800000 7500 00 6c6f63616c00 6574683000 00000003 04" );
	return { strRecord, strRecord + strRecord, std::string( 1500, 'n' ) + strRecord };
}

// What was read never takes more room than it came in, but for the NAT type that a last record may lack.
static bool BReadCandidates( const uint8 *pubData, uint32 cubData )
{
	CUtlBuffer bufWritten;
	for ( const Candidate &candidate : CandidatesFromBlob( { pubData, cubData } ) )
		CandidateToBuffer( candidate, bufWritten );
	if ( uint32( bufWritten.TellPut() ) > cubData + 1 )
		abort();
	return bufWritten.TellPut() > 0;
}

static CFuzzEntry s_entry( "candidate", Samples, BReadCandidates );

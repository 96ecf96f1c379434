#include "clientdll/matchmaking/browser/masterserver.h"
#include "tests/fuzz/fuzz.h"

static std::vector< std::string > Samples()
{
	return { R"("MasterServers" { "qv1" { "0" { "addr" "10.0.0.1:27010" } "1" { "addr" "10.0.0.2" } } "qv2" { }
		"rdkf" { "x" { "addr" "nonsense" } "y" { } } "gms" { "0" { "addr" "10.0.0.3:27011" } } })" };
}

// Uses up each type's addresses, as a browser does whose masters are all silent.
static bool BReadMasterList( const uint8 *pubData, uint32 cubData )
{
	CMasterServerList list;
	if ( !list.BReadAddresses( std::string( pubData, pubData + cubData ).c_str() ) )
		return false;

	for ( int iMaster = 0; iMaster < list.k_cMasterTypes; iMaster++ )
	{
		while ( list.GetFirstAddress( iMaster ) )
			list.AdvanceMaster( iMaster );
	}
	return true;
}

static CFuzzEntry s_entry( "masterlist", Samples, BReadMasterList );

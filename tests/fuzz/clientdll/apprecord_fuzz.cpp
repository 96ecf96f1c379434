#include "clientdll/apps/clientapp.h"
#include "core1/utlbuffer.h"
#include "tests/fuzz/fuzz.h"

#include <stdlib.h>

static std::vector< std::string > Samples()
{
	return {
		R"("AppState" { "appid" "10" "universe" "1" "state" "4195590" "installdir" "/base/tavokapps/common/a..\\b" "size" "30"
		"UserConfig" { "BetaKey" "beta" "language" "" } "depots" { "11" { "manifest" "18446744073709551614" "size" "40" } }
		"executables" { "0" "bin\\game" } })"
	};
}

// Whatever the file says, the install folder lies in the library and no job is believed to be running.
static bool BReadRecord( const uint8 *pubData, uint32 cubData )
{
	CUtlBuffer buf( pubData, cubData, CUtlBuffer::READ_ONLY | CUtlBuffer::TEXT_BUFFER );
	CTavokClientApp app( 10 );
	if ( !app.BReadAppState( buf, CAppLibrary::OfBaseFolder( "/base" ), k_EUniversePublic ) )
		return false;

	CUtlString strFolder;
	app.GetInstallDir( &strFolder );
	const CUtlString strNormal = NormalizeFolder( strFolder );
	const bool bInside = strNormal.IsEmpty() || std::string_view( strNormal ).starts_with( "/base/tavokapps/common/" );
	if ( !bInside || !app.BIsInstalled() || app.BHasAnyState( k_unAppStatesOfJobs ) )
		abort();
	return true;
}

static CFuzzEntry s_entry( "apprecord", Samples, BReadRecord );

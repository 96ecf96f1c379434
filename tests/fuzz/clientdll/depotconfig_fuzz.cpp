#include "clientdll/content/builder/depotbuilder.h"
#include "clientdll/engine/tavokengine.h"
#include "tests/fixture/world.h"
#include "tests/fuzz/fuzz.h"
#include "tests/support/bytes.h"
#include "tests/support/files.h"

#include <stdlib.h>

static std::vector< std::string > Samples()
{
	return {
		R"("DepotBuild" { "DepotID" "11" "ContentRoot" "..\content"
		"FileMapping" { "LocalPath" "bin//*.s?" "DepotPath" "bin\x" "Recursive" "true" }
		"FileMapping" { "LocalPath" "/*" "DepotPath" "." }
		"FileExclusion" "game{2}/(a+b)[0]|^$*.pdb"
		"FileProperties" { "LocalPath" "cfg/*" "Attributes" "userconfig,ReadOnly" }
		"FileProperties" { "Attributes" "hidden" } })"
	};
}

// A refused configuration must leave no build behind.
static bool BReadConfig( const uint8 *pubData, uint32 cubData )
{
	CWorld::Shared();
	static CClient s_client = CClient::Local();
	const CTempDir folder;
	WriteWholeFile( folder.Path( "depot.vdf" ), AsString( pubData, cubData ) );

	bool bAccepted = false;
	OnEngine( [&] {
		CDepotBuilder builder( GTavokEngine().FindFirstClientUser() );
		bAccepted = builder.InitializeDepotBuildForConfigFile( folder.Path( "depot.vdf" ).c_str(), "", "" ) != 0;
		if ( builder.CloseDepotBuildHandle( 1 ) != bAccepted )
			abort();
	} );
	return bAccepted;
}

static CFuzzEntry s_entry( "depotconfig", Samples, BReadConfig );

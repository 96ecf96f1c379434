#pragma once

// What the tests of lobbies and of the server browser share. Their clocks stand still unless a test steps them, so that
// no batch of changes is sent and no query times out just because the machine is busy.

#include "core0/plattime.h"
#include "interfaces/iclientmatchmaking.h"
#include "tests/fixture/world.h"
#include "tests/support/matchers.h"
#include "tests/support/spewcapture.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

inline IClientMatchmaking &MatchmakingOf( const CClient &client )
{
	return client.Get( &IClientEngine::GetIClientMatchmaking );
}

class CMatchmakingWorld : public testing::Test, public CWorld
{
protected:
	~CMatchmakingWorld() override { Plat_MoveClocks( 1, 0 ); }

	// Several fields of the latest message of an id, with '|' between them.
	std::string Fields( int nMsg, const std::vector< std::string > &vecPaths )
	{
		std::string strFields;
		for ( const std::string &strPath : vecPaths )
			strFields += "|" + Service( "field " + std::to_string( nMsg ) + " -1 " + strPath );
		return strFields.substr( 1 );
	}
};

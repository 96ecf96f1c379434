/*
 * Validates arbitrary bytes as a session ticket for app 480, once as if a player had presented it
 * and once as if a game server had. Acceptance for either one counts. Validation runs on the
 * engine with a local client that is shared by all inputs.
 */
#include "clientdll/engine/tavokengine.h"
#include "clientdll/user/base/baseuser.h"
#include "clientdll/user/base/sessiontickets.h"
#include "tests/fixture/world.h"
#include "tests/fuzz/fuzz.h"

#include <stdlib.h>

using namespace std::literals;

static constexpr CTavokID k_idPlayer( 1001, k_EUniverseBeta, k_EAccountTypeIndividual );
static constexpr CTavokID k_idServer( 7, k_EUniverseBeta, k_EAccountTypeGameServer );

static std::vector< std::string > Samples()
{
	const uint32 rgunOfServer[] = { 0, 32, 1, 1, k_idServer.GetAccountID(), uint32( k_idServer.ToUint64() >> 32 ), 0, 0, 480,
		k_EUniverseBeta, 0 };
	// The first sample is three texts, each behind a four-byte length: the octal \10 is 8, the
	// length of "owner id".
	return { "\5\0\0\0token\6\0\0\0header\10\0\0\0owner id"s,
		std::string( reinterpret_cast< const char * >( rgunOfServer ), sizeof( rgunOfServer ) ) };
}

static bool BValidateTicket( const uint8 *pubData, uint32 cubData )
{
	CWorld::Shared();
	static CClient s_client = CClient::Local();

	bool bValid = false;
	OnEngine( [&] {
		for ( CTavokID idClaimed : { k_idPlayer, k_idServer } )
		{
			uint32 cubReported = 0;
			CTavokID idOwner;
			bValid |= GTavokEngine()
						  .FindUser( s_client.GetUser() )
						  ->GetSessionTickets()
						  .ValidateAuthSessionTicket( CGameID::FromAppID( 480 ), pubData, cubData, &cubReported, &idOwner,
							  idClaimed ) == k_EBeginAuthSessionResultOK;
			// Holds for refused tickets too, where a size that was never set remains 0.
			if ( cubReported > cubData )
				abort();
		}
	} );
	return bValid;
}

static CFuzzEntry s_entry( "ticket", Samples, BValidateTicket );

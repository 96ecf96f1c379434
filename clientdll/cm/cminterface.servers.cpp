// The addresses of the service's servers.

#include "clientdll/cm/cminterface.h"

#include "clientdll/engine/tavokengine.h"
#include "clientdll/user/user.h"
#include "common/jobs/job.h"
#include "common/log/enum_names.h"
#include "common/net/net_misc.h"
#include "core1/convar.h"
#include "tavokmessages_clientserver.pb.h"

#include <algorithm>

namespace
{
constexpr uint16 k_usSTUNPort = 3478;
constexpr uint16 k_usRelayPort = 4380;

constexpr uint32 k_cMicroSecMDSPoll = 100'000;
constexpr int64 k_cMicroSecMDSWait = 15'000'000;

// The name of the engine's cached list of content servers, which has no version.
constexpr char k_pchListCS[] = "CS";
constexpr int k_nListVersionCS = 0;

bool BIsComplete( const netadr_t &adr )
{
	return adr.ip != 0 && adr.port != 0;
}

void ForceCM( const CConCommandArgs &args )
{
	CTavokEngine &engine = GTavokEngine();
	engine.GetCMOverride().RemoveAll();
	if ( args.ArgC() == 0 )
	{
		Msg( "Removing CM Force override - returning to default CM list \n" );
	}
	else
	{
		netadr_t adr;
		adr.SetFromString( args.Arg( 1 ) );
		Msg( "CM IP Forced to : %s \n", NetAdrToString( adr ) );
		if ( adr.port == 0 )
			Msg( "Warning - no port specified\n" );
		engine.GetCMOverride().AddToTail( adr );
	}

	if ( const EUniverse eUniverse = EUniverseFromName( args.Arg( 2 ) ); eUniverse != k_EUniverseInvalid )
		engine.SetConnectedUniverse( eUniverse );
	if ( CUser *pUser = engine.FindFirstClientUser() )
		pUser->GetCMInterface().BuildCMList();
}

void DropFirstClientUser()
{
	Msg( "Disconnecting \n" );
	if ( CUser *pUser = GTavokEngine().FindFirstClientUser() )
		pUser->GetCMInterface().DropConnection();
}

ConCommand s_cmdForceChange(
	"cm_force_change",
	[]( uintptr_t, CConCommandArgs &args, ConCommand * ) { GTavokEngine().RunOnMainLoop( [&] { ForceCM( args ); } ); },
	"Change CM List" );

ConCommand s_cmdAsyncDisconnect(
	"async_disconnect", []( uintptr_t, CConCommandArgs &, ConCommand * ) { GTavokEngine().RunOnMainLoop( DropFirstClientUser ); },
	"async disconnect" );
}  // namespace

void CCMInterface::BuildCMList()
{
	m_cmChooser.BuildCMList();
	if ( m_cmChooser.GetCMList().IsEmpty() )
		return;
	m_netadrCM = m_cmChooser.GetCMList()[0];
	GTavokEngine().BReadCachedServerList( k_pchListCS, m_vecNetadrCS, k_nListVersionCS );
}

// A role that the message does not mention keeps its addresses.
void CCMInterface::HandleServerList( const CMsgClientServerList &body )
{
	CUtlVector< netadr_t > vecCS, vecGMS;
	for ( const CMsgClientServerList::Server &server : body.servers() )
	{
		const netadr_t adr( server.server_ip(), server.server_port() );
		if ( server.server_type() == k_EServerTypeUFS )
			m_netadrUFS = adr;
		else if ( server.server_type() == k_EServerTypeMDS )
			m_netadrMDS = adr;
		else if ( server.server_type() == k_EServerTypeCS )
			vecCS.AddToTail( adr );
		else if ( server.server_type() == k_EServerTypeGMS )
			vecGMS.AddToTail( adr );
	}

	if ( !vecCS.IsEmpty() )
		m_vecNetadrCS.Swap( vecCS );
	if ( !m_vecNetadrCS.IsEmpty() )
		GTavokEngine().BUpdateCachedServerList( k_pchListCS, m_vecNetadrCS, k_nListVersionCS );

	if ( !m_pVecNetadrGMS || !vecGMS.IsEmpty() )
		m_pVecNetadrGMS = std::make_unique< CUtlVector< netadr_t > >( std::move( vecGMS ) );
	ShuffleServers( *m_pVecNetadrGMS );
}

void CCMInterface::GetSTUNServerAddress( netadr_t *pAdr ) const
{
	*pAdr = netadr_t( m_netadrCM.ip, k_usSTUNPort );
}

void CCMInterface::GetRelayServerAddress( netadr_t *pAdr ) const
{
	*pAdr = netadr_t( m_netadrCM.ip, k_usRelayPort );
}

netadr_t CCMInterface::BYieldingGetMDSServerAddress()
{
	if ( BIsComplete( m_netadrMDS ) )
		return m_netadrMDS;

	// Even if this gives up, a logon may still succeed during the wait below.
	std::ignore = BYieldingTryCMConnection();
	const CSTime timeStart;
	while ( !BIsComplete( m_netadrMDS ) && timeStart.GetMicroSecsPassed() < k_cMicroSecMDSWait )
		GJobCur().BYieldingSleepForTime( k_cMicroSecMDSPoll );
	return m_netadrMDS;
}

void CCMInterface::GetContentServerList( CUtlVector< netadr_t > &vecServers ) const
{
	vecServers.AddVectorToTail( m_vecNetadrCS );
}

bool CCMInterface::BGetGMSServerList( const netadr_t **ppAddresses, int *pnCount ) const
{
	if ( !m_pVecNetadrGMS )
		return false;
	if ( ppAddresses )
		*ppAddresses = m_pVecNetadrGMS->Base();
	if ( pnCount )
		*pnCount = m_pVecNetadrGMS->Count();
	return true;
}

void CCMInterface::SetAvailableServices( CUtlVector< EServerType > &vecServerTypes )
{
	m_vecAvailableServices = std::move( vecServerTypes );
}

int CCMInterface::GetAvailableServiceCount( EServerType eServerType ) const
{
	return std::ranges::count( m_vecAvailableServices, eServerType );
}

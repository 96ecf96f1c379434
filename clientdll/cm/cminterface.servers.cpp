// Which CM the next attempt goes to and over which transport, and the addresses of the service's other servers.

#include "clientdll/cm/cminterface.h"

#include "clientdll/engine/config/configstore.h"
#include "clientdll/engine/tavokengine.h"
#include "clientdll/user/base/clientjob.h"
#include "clientdll/user/user.h"
#include "common/jobs/job.h"
#include "common/log/enum_names.h"
#include "common/net/net.h"
#include "common/net/net_misc.h"
#include "common/settings/deployment.h"
#include "core0/system.h"
#include "core1/checksum_crc.h"
#include "corestd/commandline.h"
#include "tavokmessages_clientserver.pb.h"

#include <ranges>

namespace
{
constexpr int k_cSecBadCMPenalty = 900;

constexpr uint32 k_cUDPFailuresTolerated = 4;
constexpr uint32 k_cUDPFailuresToleratedOnceTCPWorked = 1;
constexpr uint32 k_cTCPFailuresTolerated = 2;

// A UDP connection that lasts this long shows that UDP works here after all.
constexpr int64 k_cMicroSecUDPProven = 1800'000'000;

constexpr uint16 k_usSTUNPort = 3478;
constexpr uint16 k_usRelayPort = 4380;

constexpr uint32 k_cMicroSecMDSPoll = 100'000;
constexpr int64 k_cMicroSecMDSWait = 15'000'000;

// The names of the engine's cached lists. Content servers have no version.
constexpr char k_pchListCM[] = "CM";
constexpr char k_pchListCS[] = "CS";
constexpr int k_nListVersionCS = 0;

CCommandLineParam s_paramTCP( "-tcp", "forces connection to Tavok backend to be via TCP" );

// The CM of last resort is offered once in the life of the process.
bool s_bDefaultHostAdded = false;

// Only a job can look a name up without stopping the main loop. Without a network, that takes long.
class CAddDefaultHostJob final : public CBaseClientJob
{
public:
	using CBaseClientJob::CBaseClientJob;

private:
	bool BYieldingRunClientJob() override
	{
		netadr_t adr;
		CNet::YieldingHostStringToNetAdr( g_HostCMPublic.GetString(), &adr );
		if ( adr.ip == 0 || std::exchange( s_bDefaultHostAdded, true ) )
			return false;
		m_pBaseUser->GetCMInterface().AddCMAddressIfAbsent( adr.ip, adr.port );
		return true;
	}
};

const char *GetBuiltInCMList( EUniverse eUniverse )
{
	switch ( eUniverse )
	{
	case k_EUniversePublic:
		return g_CMListPublic.GetString();
	case k_EUniverseBeta:
		return g_CMListBeta.GetString();
	case k_EUniverseInternal:
		return g_CMListInternal.GetString();
	case k_EUniverseDev:
		return g_CMListDev.GetString();
	default:
		return "";
	}
}

void Shuffle( CUtlVector< netadr_t > &vecAddresses )
{
	for ( int i = 1; i < vecAddresses.Count(); i++ )
		std::swap( vecAddresses[i], vecAddresses[rand() % ( i + 1 )] );
}

bool BIsSameHost( netadr_t adr, const netadr_t &adrOther )
{
	adr.port = adrOther.port;
	return adr == adrOther;
}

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
	Assert( GTavokEngine().GetConnectedUniverse() > k_EUniverseInvalid && GTavokEngine().GetConnectedUniverse() < k_EUniverseMax );
	CTavokEngine &engine = GTavokEngine();

	CRC32_Init( &m_unCMListCRC );
	for ( auto entry : std::string_view( GetBuiltInCMList( engine.GetConnectedUniverse() ) ) | std::views::split( ';' ) )
	{
		const std::string sEntry( entry.begin(), entry.end() );
		CRC32_ProcessBuffer( &m_unCMListCRC, sEntry.data(), sEntry.size() );
		if ( netadr_t adr; adr.SetFromString( sEntry.c_str() ) )
			m_VecNetAdrCMs.AddToTail( adr );
	}
	CRC32_Final( &m_unCMListCRC );

	CUtlVector< netadr_t > vecBetter;
	vecBetter.AddVectorToTail( engine.GetCMOverride() );
	if ( vecBetter.IsEmpty() )
		engine.BReadCachedServerList( k_pchListCM, vecBetter, m_unCMListCRC );
	if ( !vecBetter.IsEmpty() )
		m_VecNetAdrCMs.Swap( vecBetter );
	AssertAsOrReturn( !m_VecNetAdrCMs.IsEmpty(), "Invalid CM configuration" );

	engine.BReadCachedServerList( k_pchListCS, m_vecNetadrCS, k_nListVersionCS );
	Shuffle( m_VecNetAdrCMs );
	m_netadrCM = m_VecNetAdrCMs[0];
}

void CCMInterface::SetCMList( const netadr_t *pAddresses, int nCount )
{
	m_VecNetAdrCMs.SetFromArray( pAddresses, nCount );
	Shuffle( m_VecNetAdrCMs );
}

void CCMInterface::AddCMAddressIfAbsent( uint32 unIP, uint16 usPort )
{
	const netadr_t adr( unIP, usPort );
	if ( !m_VecNetAdrCMs.HasElement( adr ) )
		m_VecNetAdrCMs.AddToTail( adr );
}

// Only caches the service's list, for the next call of BuildCMList. This session's working list does not change.
void CCMInterface::HandleCMList( const CMsgClientCMList &body )
{
	const bool bHasPorts = body.cm_ports_size() == body.cm_addresses_size();
	CUtlVector< netadr_t > vecCMs;
	for ( int i = 0; i < body.cm_addresses_size(); i++ )
		vecCMs.AddToTail( netadr_t( body.cm_addresses( i ), bHasPorts ? body.cm_ports( i ) : 0 ) );
	AssertAs( std::ranges::count( body.cm_addresses(), 0u ) == 0, "0 != uCMIP" );

	if ( !vecCMs.IsEmpty() )
		GTavokEngine().BUpdateCachedServerList( k_pchListCM, vecCMs, m_unCMListCRC );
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
	Shuffle( *m_pVecNetadrGMS );
}

// Sets every port of the host aside.
void CCMInterface::MarkCMBad( const netadr_t &adrCM )
{
	const RTime32 rtimePenaltyEnd = GTavokEngine().GetServerRealTime() + k_cSecBadCMPenalty;
	for ( int i = m_VecNetAdrCMs.Count() - 1; i >= 0; i-- )
	{
		if ( !BIsSameHost( m_VecNetAdrCMs[i], adrCM ) )
			continue;
		m_VecNetAdrBadCMs.AddToTail( { m_VecNetAdrCMs[i], rtimePenaltyEnd } );
		m_VecNetAdrCMs.Remove( i );
	}

	if ( m_VecNetAdrCMs.IsEmpty() )
		RestoreDefaultAndBadCMs();
	else if ( !m_ScheduledRestoreBadCMs.BIsScheduled() )
		m_ScheduledRestoreBadCMs.Schedule( k_cSecBadCMPenalty * 1'000'000ll );
}

void CCMInterface::ScheduledRestoreBadCMs()
{
	const RTime32 rtimeNow = GTavokEngine().GetServerRealTime();
	while ( !m_VecNetAdrBadCMs.IsEmpty() )
	{
		const BadCMData_t &oldest = m_VecNetAdrBadCMs[0];
		if ( oldest.m_rtimePenaltyEnd > rtimeNow )
		{
			m_ScheduledRestoreBadCMs.Schedule( ( oldest.m_rtimePenaltyEnd - rtimeNow ) * 1'000'000ll );
			return;
		}
		m_VecNetAdrCMs.AddToTail( oldest.m_adrCM );
		m_VecNetAdrBadCMs.Remove( 0 );
	}
}

void CCMInterface::RestoreDefaultAndBadCMs()
{
	if ( GTavokEngine().GetConnectedUniverse() == k_EUniversePublic && !s_bDefaultHostAdded )
		m_pBaseUser->StartJob( new CAddDefaultHostJob( m_pBaseUser, "CAddDefaultHostJob" ) );

	for ( const BadCMData_t &bad : m_VecNetAdrBadCMs )
		m_VecNetAdrCMs.AddToTail( bad.m_adrCM );
	m_VecNetAdrBadCMs.RemoveAll();
}

void CCMInterface::ForceConnectionType( EConnectionType eType )
{
	AssertAsOrReturn( m_hConnection == k_hConnectionInvalid, "Cannot force connection type once connection is already opened" );
	m_eForcedConnectionType = eType;
}

// UDP until it has failed too often, then TCP. When TCP fails twice as well, all counts start again with UDP.
EConnectionType CCMInterface::ChooseConnectionType()
{
	bool bUseTCP = s_paramTCP.BIsPresent() || GetCPUInformation().m_cPhysicalProcessors == 1;

	const uint32 cUDPLimit = m_bNCTF ? k_cUDPFailuresToleratedOnceTCPWorked : k_cUDPFailuresTolerated;
	if ( !bUseTCP && std::max( m_cUDPConnectFailures, m_cUDPIOFailures ) >= cUDPLimit )
	{
		// The CMs that were set aside may have failed only because UDP is blocked.
		if ( !std::exchange( m_bSwitchedToTCP, true ) )
			RestoreDefaultAndBadCMs();
		bUseTCP = true;
	}

	if ( bUseTCP && m_cTCPConnectFailures >= k_cTCPFailuresTolerated )
	{
		m_cUDPConnectFailures = m_cUDPIOFailures = m_cTCPConnectFailures = 0;
		bUseTCP = false;
	}

	if ( m_eForcedConnectionType )
		return m_eForcedConnectionType;
	return bUseTCP ? k_EConnectionTypeTCP : k_EConnectionTypeUDP;
}

void CCMInterface::OnTransportConnected( EConnectionType eType )
{
	m_cTCPConnectFailures = m_cUDPConnectFailures = 0;
	if ( eType == k_EConnectionTypeTCP )
		SetNCTF( true );
	else
		m_ScheduledClearForceTCP.Schedule( k_cMicroSecUDPProven );
}

void CCMInterface::ScheduledClearForceTCP()
{
	SetNCTF( false );
	m_cUDPIOFailures = 0;
}

void CCMInterface::SetNCTF( bool bTCPHasWorked )
{
	m_bNCTF = bTCPHasWorked;
	GTavokEngine().GetConfigStore().SetBool( k_EConfigStoreInstall, k_pchKeyNCTF, bTCPHasWorked );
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

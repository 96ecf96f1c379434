// Lists of CMs, and what decides between UDP and TCP.

#include "clientdll/cm/cmchooser.h"

#include "clientdll/cm/cminterface.h"
#include "clientdll/engine/config/configstore.h"
#include "clientdll/engine/tavokengine.h"
#include "clientdll/user/base/baseuser.h"
#include "clientdll/user/base/clientjob.h"
#include "common/net/net.h"
#include "common/settings/deployment.h"
#include "core0/system.h"
#include "core1/checksum_crc.h"
#include "core1/validate.h"
#include "corestd/commandline.h"
#include "tavokmessages_clientserver.pb.h"

#include <ranges>

namespace
{
constexpr char k_pchKeyNCTF[] = "Software\\Zorvo\\Tavok\\NCTF";
constexpr char k_pchListCM[] = "CM";  // the name of the engine's cached list
constexpr uint16 k_usDefaultCMPort = 27017;

constexpr int k_cSecBadCMPenalty = 900;

constexpr uint32 k_cUDPFailuresTolerated = 4;
constexpr uint32 k_cUDPFailuresToleratedOnceTCPWorked = 1;
constexpr uint32 k_cTCPFailuresTolerated = 2;

// A UDP connection that lasts this long shows that UDP works here after all.
constexpr int64 k_cMicroSecUDPProven = 1800'000'000;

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
		m_pBaseUser->GetCMInterface().GetCMChooser().AddCMAddressIfAbsent( adr.ip, adr.port );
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

bool BIsSameHost( netadr_t adr, const netadr_t &adrOther )
{
	adr.port = adrOther.port;
	return adr == adrOther;
}

// As opposed to a failure of the server, which the other transport would meet too.
bool BIsTransportFailure( EResult eResult )
{
	return eResult == k_EResultNoConnection || eResult == k_EResultInvalidState || eResult == k_EResultConnectionFailed ||
		eResult == k_EResultIOFailure;
}
}  // namespace

void ShuffleServers( CUtlVector< netadr_t > &vecAddresses )
{
	for ( int i = 1; i < vecAddresses.Count(); i++ )
		std::swap( vecAddresses[i], vecAddresses[rand() % ( i + 1 )] );
}

CCMChooser::CCMChooser() : m_bNCTF( GTavokEngine().GetConfigStore().GetBool( k_EConfigStoreInstall, k_pchKeyNCTF, false ) ) {}

void CCMChooser::BuildCMList()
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

	ShuffleServers( m_VecNetAdrCMs );
}

void CCMChooser::SetCMList( const netadr_t *pAddresses, int nCount )
{
	m_VecNetAdrCMs.SetFromArray( pAddresses, nCount );
	ShuffleServers( m_VecNetAdrCMs );
}

CUtlVector< netadr_t > CCMChooser::GetCMsToTry() const
{
	CUtlVector< netadr_t > vecCMs;
	vecCMs.AddVectorToTail( m_VecNetAdrCMs );
	for ( netadr_t &adr : vecCMs )
		adr.port = adr.port ? adr.port : k_usDefaultCMPort;
	return vecCMs;
}

void CCMChooser::AddCMAddressIfAbsent( uint32 unIP, uint16 usPort )
{
	const netadr_t adr( unIP, usPort );
	if ( !m_VecNetAdrCMs.HasElement( adr ) )
		m_VecNetAdrCMs.AddToTail( adr );
}

void CCMChooser::HandleCMList( const CMsgClientCMList &body )
{
	const bool bHasPorts = body.cm_ports_size() == body.cm_addresses_size();
	CUtlVector< netadr_t > vecCMs;
	for ( int i = 0; i < body.cm_addresses_size(); i++ )
		vecCMs.AddToTail( netadr_t( body.cm_addresses( i ), bHasPorts ? body.cm_ports( i ) : 0 ) );
	AssertAs( std::ranges::count( body.cm_addresses(), 0u ) == 0, "0 != uCMIP" );

	if ( !vecCMs.IsEmpty() )
		GTavokEngine().BUpdateCachedServerList( k_pchListCM, vecCMs, m_unCMListCRC );
}

void CCMChooser::MarkCMBad( const netadr_t &adrCM )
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

void CCMChooser::ScheduledRestoreBadCMs()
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

void CCMChooser::RestoreDefaultAndBadCMs()
{
	if ( GTavokEngine().GetConnectedUniverse() == k_EUniversePublic && !s_bDefaultHostAdded )
		m_pBaseUser->StartJob( new CAddDefaultHostJob( m_pBaseUser, "CAddDefaultHostJob" ) );

	for ( const BadCMData_t &bad : m_VecNetAdrBadCMs )
		m_VecNetAdrCMs.AddToTail( bad.m_adrCM );
	m_VecNetAdrBadCMs.RemoveAll();
}

// UDP until it has failed too often, then TCP. When TCP fails twice as well, all counts start again with UDP.
EConnectionType CCMChooser::ChooseConnectionType()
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

void CCMChooser::OnTransportConnected( EConnectionType eType )
{
	m_cTCPConnectFailures = m_cUDPConnectFailures = 0;
	if ( eType == k_EConnectionTypeTCP )
		SetNCTF( true );
	else
		m_ScheduledClearForceTCP.Schedule( k_cMicroSecUDPProven );
}

void CCMChooser::ScheduledClearForceTCP()
{
	SetNCTF( false );
	m_cUDPIOFailures = 0;
}

void CCMChooser::SetNCTF( bool bTCPHasWorked )
{
	m_bNCTF = bTCPHasWorked;
	GTavokEngine().GetConfigStore().SetBool( k_EConfigStoreInstall, k_pchKeyNCTF, bTCPHasWorked );
}

void CCMChooser::OnConnectFailed( EConnectionType eType, EResult eResult )
{
	if ( BIsTransportFailure( eResult ) )
		( eType == k_EConnectionTypeUDP ? m_cUDPConnectFailures : m_cTCPConnectFailures )++;
}

void CCMChooser::OnDisconnected( EConnectionType eType, EResult eResult )
{
	if ( eType == k_EConnectionTypeUDP && eResult == k_EResultIOFailure )
		m_cUDPIOFailures++;
	m_ScheduledClearForceTCP.Cancel();
}

DEFINE_VALIDATE( CCMChooser, m_VecNetAdrCMs, m_VecNetAdrBadCMs )

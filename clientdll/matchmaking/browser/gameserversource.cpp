#include "clientdll/matchmaking/browser/gameserversource.h"

#include "clientdll/matchmaking/browser/serversocket.h"
#include "core0/plattime.h"
#include "core0/system.h"
#include "core1/validate.h"
#include "core1/zprofscope.h"

#include <algorithm>

namespace
{
constexpr char k_chQueryServers = '1';
constexpr char k_chReplyServers = 'f';
constexpr int k_cubAddress = 6;

constexpr double k_flSecondsToReply = 3.0;
constexpr double k_flSecondsForFinder = 12.0;  // a missing finder stays "pending" for ever

// Unlike the rest of the query protocol, these records are big-endian.
netadr_t ReadAddress( CMsgBuffer &msg )
{
	const uint32 unIP = __builtin_bswap32( msg.ReadLong() );
	return netadr_t( unIP, __builtin_bswap16( msg.ReadShort() ) );
}
}  // namespace

CMasterServerGameServerSource::CMasterServerGameServerSource( IMasterServerResponse &owner ) : m_owner( owner )
{
	m_socket.AddMsgHandler( new CForwardingMsgHandler( *this ) );
}

void CMasterServerGameServerSource::MasterServer_t::SetState( EState eState )
{
	m_eState = eState;
	m_flStateTime = Plat_FloatTime();
}

void CMasterServerGameServerSource::StartRefresh( AppId_t nAppID, uint8 ubRegion, const char *pchFilter )
{
	m_ubRegion = ubRegion;
	m_strFilter = pchFilter;
	for ( int iMaster = 0; iMaster < CMasterServerList::k_cMasterTypes; iMaster++ )
	{
		m_rgMasters[iMaster].m_adrSeed = {};
		m_rgMasters[iMaster].SetState(
			g_MasterServerList.BTypeServesApp( iMaster, nAppID ) ? k_EStateNeedsMaster : k_EStateIdle );
		RunMaster( iMaster );
	}
}

void CMasterServerGameServerSource::StopRefresh()
{
	for ( MasterServer_t &master : m_rgMasters )
		master.SetState( k_EStateIdle );
}

bool CMasterServerGameServerSource::BAllMastersIdle() const
{
	return std::ranges::count( m_rgMasters, k_EStateIdle, &MasterServer_t::m_eState ) == CMasterServerList::k_cMasterTypes;
}

void CMasterServerGameServerSource::SendPendingQueries()
{
	for ( int iMaster = 0; iMaster < CMasterServerList::k_cMasterTypes; iMaster++ )
	{
		if ( m_rgMasters[iMaster].m_eState == k_EStatePageReceived )
			QueryMaster( iMaster );
	}
}

void CMasterServerGameServerSource::QueryMaster( int iMaster )
{
	MasterServer_t &master = m_rgMasters[iMaster];
	const netadr_t *pAdrMaster = g_MasterServerList.GetFirstAddress( iMaster );
	master.SetState( pAdrMaster ? k_EStateAsked : k_EStateNeedsMaster );
	if ( !pAdrMaster )
		return;

	char szSeed[k_cchNetAdrMax];
	master.m_adrSeed.ToString( szSeed, sizeof( szSeed ) );
	CMsgBuffer &msg = *m_socket.GetSendBuffer();
	msg.Clear();
	msg.WriteByte( k_chQueryServers );
	msg.WriteByte( m_ubRegion );
	msg.WriteString( szSeed );
	msg.WriteString( m_strFilter );
	m_socket.SendMessage( *pAdrMaster );
}

void CMasterServerGameServerSource::RunFrame()
{
	ZPROF_SCOPE( "CMasterServerGameServerSource::RunFrame", ClientDLL );
	m_socket.DispatchMessages();
	g_MasterServerList.PollMasterServerFinder();
	for ( int iMaster = 0; iMaster < CMasterServerList::k_cMasterTypes; iMaster++ )
		RunMaster( iMaster );
}

void CMasterServerGameServerSource::RunMaster( int iMaster )
{
	MasterServer_t &master = m_rgMasters[iMaster];
	if ( master.m_eState == k_EStateNeedsMaster )
	{
		if ( g_MasterServerList.GetFirstAddress( iMaster ) )
			QueryMaster( iMaster );
		else if ( !g_MasterServerList.BNeedsRefresh( iMaster ) || Plat_FloatTime() - master.m_flStateTime > k_flSecondsForFinder )
			master.SetState( k_EStateIdle );
		return;
	}

	if ( master.m_eState != k_EStateAsked || Plat_FloatTime() - master.m_flStateTime <= k_flSecondsToReply )
		return;
	if ( --master.m_nRetriesLeft > 0 )
		return QueryMaster( iMaster );

	// This sends nothing yet. The next master gets its first query when the time-out is over, which uses up one retry. So it
	// gets one retry more.
	g_MasterServerList.AdvanceMaster( iMaster );
	const bool bHasNext = g_MasterServerList.GetFirstAddress( iMaster ) != NULL;
	master.SetState( bHasNext ? k_EStateAsked : k_EStateNeedsMaster );
	master.m_nRetriesLeft = k_cSendsPerMaster + bHasNext;
}

// Returns -1 for a stranger. A host may be a master of several types: one that is waiting for it comes first.
int CMasterServerGameServerSource::FindMasterIndex( const netadr_t &adr ) const
{
	int iFound = -1;
	for ( int iMaster = 0; iMaster < CMasterServerList::k_cMasterTypes; iMaster++ )
	{
		if ( !g_MasterServerList.BIsAddressOfType( iMaster, adr ) )
			continue;
		if ( m_rgMasters[iMaster].m_eState == k_EStateAsked )
			return iMaster;
		if ( iFound < 0 )
			iFound = iMaster;
	}
	return iFound;
}

void CMasterServerGameServerSource::Process( CMsgBuffer &msg )
{
	// A page that comes after the listing was stopped must not start the list again.
	const int iMaster = FindMasterIndex( msg.GetNetAddress() );
	if ( iMaster < 0 || m_rgMasters[iMaster].m_eState == k_EStateIdle || msg.ReadByte() != k_chReplyServers )
		return;

	msg.ReadByte();
	const int cubRecords = msg.GetCurSize() - msg.GetReadCount();
	AssertAs( cubRecords % k_cubAddress == 0, "!( nNumAddresses % 6 )" );
	const int cRecords = cubRecords / k_cubAddress;
	if ( cRecords == 0 )
		return;

	CUtlVector< netadr_t > vecServers;
	netadr_t adrLast;
	for ( int iRecord = 0; iRecord < cRecords; iRecord++ )
	{
		adrLast = ReadAddress( msg );
		if ( adrLast.port != 0 )
			vecServers.AddToTail( adrLast );
	}

	// A record without a port, if it is the last, ends the listing.
	const bool bMorePages = adrLast.port != 0;
	MasterServer_t &master = m_rgMasters[iMaster];
	const bool bFirstPage = master.m_adrSeed == netadr_t();
	master.SetState( bMorePages ? k_EStatePageReceived : k_EStateIdle );
	master.m_nRetriesLeft = k_cSendsPerMaster;
	master.m_adrSeed = adrLast;

	// In random order, so that the servers at the top of a master's list are not every client's first.
	while ( !vecServers.IsEmpty() )
	{
		const int iServer = WeakRandomInt( 0, vecServers.Count() - 1 );
		m_owner.OnMasterListedServer( vecServers[iServer].ip, vecServers[iServer].port );
		vecServers.FastRemove( iServer );
	}

	if ( bMorePages )
		m_owner.OnMasterListedServer( adrLast.ip, adrLast.port );
	else if ( cRecords == 1 && bFirstPage )
		m_owner.OnMasterListedNone();
}

DEFINE_VALIDATE( CMasterServerGameServerSource, m_socket, m_strFilter )

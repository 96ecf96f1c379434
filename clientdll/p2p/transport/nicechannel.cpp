// The channel over libnice. Each channel is one agent with one stream of one component, in the compatibility mode whose
// candidates have the fields of our Candidate: a user name each, and a preference between 0 and 1.
//
// All agents run on one thread (nicetransport.h). Everything that is done to an agent is posted to that thread, except sending.

#include "clientdll/p2p/transport/checkfilter.h"
#include "clientdll/p2p/transport/nicetransport.h"
#include "common/crypto/crypto.h"

#include <algorithm>
#include <arpa/inet.h>
#include <fcntl.h>
#include <ifaddrs.h>
#include <net/if.h>
#include <sys/resource.h>

namespace
{
constexpr NiceCompatibility k_eCompatibility = NiceCompatibility( 1 );
constexpr guint k_iComponent = 1;
constexpr float k_flPriorityPerPreference = 1000;

// Until the relay has locked onto the peer, libnice pads each packet that it sends there to a multiple of 4 bytes, and the
// receiver cannot tell the padding from data. The lock takes one round trip, begun by a packet on the chosen pair. So a
// channel that uses its own relay first spends half a second on packets that the peer ignores.
constexpr int k_cLockPackets = 5;
constexpr guint k_cMillisecBetweenLockPackets = 100;
constexpr gchar k_rgchLockPacket[20] = { 0x01, 0x01 };  // the answer to a check that nobody has made

// A closing agent gives its relay address back. The end of the transport waits for that, so the relay gets little time.
constexpr guint k_cMillisecRelayRelease = 20;

// How often a check is sent. libnice waits half a second for the first answer, and then 1, 2, 4, 8 and 4 seconds. So a pair is
// checked for 19.5 seconds, about as long as a session's socket waits for its peer.
constexpr guint k_cCheckRetransmissions = 6;

// The two ends check their pair every 4 to 6 seconds, and libnice gives up for good when no answer has come for 50 seconds. A
// channel that hears nothing for this long counts as disconnected until it hears something again.
constexpr int k_cSecMaxSilence = 20;

// Each further address of a peer costs libnice more time, and all peers share one thread. A peer that gathers again after each
// loss still has room.
constexpr int k_cMaxRemoteAddresses = 256;

// GLib ends the process when it gets no descriptor, so the last ones are left to the host. A new agent takes up to 129: two for
// each of at most 64 addresses, and one more.
constexpr int k_cDescriptorsLeftToHost = 200;

bool BDescriptorsRunShort()
{
	rlimit limit = {};
	getrlimit( RLIMIT_NOFILE, &limit );
	int cFree = 0;
	for ( rlim_t fd = 0; fd < limit.rlim_cur && cFree < k_cDescriptorsLeftToHost; fd++ )
		cFree += fcntl( int( fd ), F_GETFD ) < 0;
	return cFree < k_cDescriptorsLeftToHost;
}

class CNiceChannel final : public IP2PChannel
{
public:
	CNiceChannel( CNiceTransport &transport, IP2PChannelListener &listener, const netadr_t *pAdrSTUN, const netadr_t *pAdrRelay )
		: m_transport( transport ), m_pListener( &listener ), m_adrSTUN( pAdrSTUN ? *pAdrSTUN : netadr_t() ),
		  m_adrRelay( pAdrRelay ? *pAdrRelay : netadr_t() )
	{
		CCrypto::GenerateRandomBlock( reinterpret_cast< uint8 * >( &m_unGeneration ), sizeof( m_unGeneration ) );
	}

	void Connect() override;
	void AddRemoteCandidates( std::span< const Candidate > candidates ) override;
	int SendPacket( std::span< const uint8 > packet ) override;
	void Release() override;

private:
	struct Interface_t
	{
		uint32 m_unIP;
		CUtlString m_strName;
	};

	struct Remote_t
	{
		netadr_t m_adr;
		Candidate m_candidate;
	};

	CUtlVector< Interface_t > ListInterfaces() const;
	const Interface_t *FindInterface( uint32 unIP ) const;
	void CreateAgent();
	void ConnectSignals();
	void Gather();
	void FeedCandidate( const Candidate &candidate );
	bool BAgentKnowsRemote( const netadr_t &adr ) const;
	void AddToAgent( const Remote_t &remote );
	void ReportCandidate( Candidate candidate, uint32 unBaseIP );
	void SetBestPair( const ChannelState_t &pair, bool bOwnRelay );
	void SendLockPacket();
	bool BIsSilent() const { return m_cSecSilent >= k_cSecMaxSilence; }
	void ReportState();
	void CloseAgent();
	void Delete();

	// libnice raises a signal on whichever thread is inside the agent, so the handlers of signals only post.
	static void OnNewCandidate( NiceAgent *, NiceCandidate *pCandidate, CNiceChannel *pThis );
	static void OnNewPair( NiceAgent *, guint, guint, NiceCandidate *pLocal, NiceCandidate *pRemote, CNiceChannel *pThis );
	static void OnComponentState( NiceAgent *, guint, guint, guint eState, CNiceChannel *pThis );
	static void OnReceive( NiceAgent *, guint, guint, guint cubPacket, gchar *pchPacket, gpointer pvThis );
	static gboolean OnRelayLockTimer( gpointer pvThis );
	static gboolean OnSilenceTimer( gpointer pvThis );
	static void OnAgentClosed( GObject *, GAsyncResult *, gpointer pvThis );

	CNiceTransport &m_transport;
	IP2PChannelListener *m_pListener;  // NULL after Release
	const netadr_t m_adrSTUN;
	const netadr_t m_adrRelay;
	uint32 m_unGeneration = 0;
	CUtlVector< Interface_t > m_vecInterfaces;
	CCheckFilter m_checkFilter;

	// Another thread may use these two once it has seen m_bConnected.
	NiceAgent *m_pAgent = NULL;
	guint m_iStream = 0;
	std::atomic< bool > m_bConnected = false;

	// Pairs through our relay that libnice already sends on, but whose SetBestPair still waits among the tasks.
	std::atomic< int > m_cUnseenRelayPairs = 0;

	ChannelState_t m_bestPair;
	bool m_bAgentConnected = false;
	CNiceTimer m_relayLockTimer;
	int m_cLockPacketsSent = 0;

	CUtlVector< int > m_vecDescriptors;  // of the agent's sockets
	CNiceTimer m_silenceTimer;           // once a second
	int m_cSecSilent = 0;

	uint32 m_cRemoteCandidates = 0;
	CUtlVector< Remote_t > m_vecRemotes;  // the peer's usable candidates, one for each address
};

netadr_t AddressFromNice( const NiceAddress &address )
{
	netadr_t adr;
	adr.SetFromSockadr( &address.s.addr );
	return adr;
}

const char *GetTypeName( const NiceCandidate &candidate )
{
	if ( candidate.type == NICE_CANDIDATE_TYPE_HOST )
		return k_szCandidateTypeLocal;
	return candidate.type == NICE_CANDIDATE_TYPE_RELAYED ? k_szCandidateTypeRelay : k_szCandidateTypeSTUN;
}

NiceCandidateType GetNiceType( const Candidate &candidate )
{
	if ( candidate.m_pchType == k_szCandidateTypeSTUN )
		return NICE_CANDIDATE_TYPE_SERVER_REFLEXIVE;
	return candidate.m_pchType == k_szCandidateTypeRelay ? NICE_CANDIDATE_TYPE_RELAYED : NICE_CANDIDATE_TYPE_HOST;
}

// Without an agent, the socket times out.
void CNiceChannel::Connect()
{
	m_transport.Post( [this] {
		if ( !m_transport.GetContext() || BDescriptorsRunShort() )
			return;
		CreateAgent();
		ConnectSignals();
		Gather();
	} );
}

void CNiceChannel::AddRemoteCandidates( std::span< const Candidate > candidates )
{
	for ( const Candidate &candidate : candidates )
	{
		m_transport.Post( [this, candidate] {
			if ( m_pAgent )
				FeedCandidate( candidate );
		} );
	}
}

int CNiceChannel::SendPacket( std::span< const uint8 > packet )
{
	if ( BLooksLikeCheck( packet ) )
		return -EILSEQ;

	// In this order: the count falls only after SetBestPair has cleared m_bConnected.
	if ( m_cUnseenRelayPairs > 0 || !m_bConnected || packet.empty() )
		return -EWOULDBLOCK;

	const int cubSent = Nice().nice_agent_send(
		m_pAgent, m_iStream, k_iComponent, packet.size(), reinterpret_cast< const gchar * >( packet.data() ) );
	return cubSent > 0 ? int( packet.size() ) : -EWOULDBLOCK;
}

void CNiceChannel::Release()
{
	CThreadEvent eventDetached;
	m_transport.Post( [this, &eventDetached] {
		m_pListener = NULL;
		eventDetached.Set();
		if ( m_pAgent )
			CloseAgent();
		else
			Delete();
	} );
	eventDetached.Wait();
}

// Left to itself, libnice would offer IPv6 addresses too. It ties each socket to its interface, so a server on this machine
// can be reached only from the loopback interface.
auto CNiceChannel::ListInterfaces() const -> CUtlVector< Interface_t >
{
	CUtlVector< Interface_t > vecInterfaces;
	ifaddrs *pList = NULL;
	if ( getifaddrs( &pList ) == 0 )
	{
		for ( const ifaddrs *pEntry = pList; pEntry; pEntry = pEntry->ifa_next )
		{
			netadr_t adr;
			const bool bUsable = ( pEntry->ifa_flags & ( IFF_UP | IFF_LOOPBACK ) ) == IFF_UP;
			if ( bUsable && pEntry->ifa_addr && adr.SetFromSockadr( pEntry->ifa_addr ) )
				vecInterfaces.AddToTail( { adr.ip, pEntry->ifa_name } );
		}
		freeifaddrs( pList );
	}

	auto BIsOnThisMachine = []( const netadr_t &adr ) { return adr.ip >> 24 == IN_LOOPBACKNET; };
	if ( vecInterfaces.IsEmpty() || BIsOnThisMachine( m_adrSTUN ) || BIsOnThisMachine( m_adrRelay ) )
		vecInterfaces.AddToTail( { INADDR_LOOPBACK, "lo" } );
	return vecInterfaces;
}

auto CNiceChannel::FindInterface( uint32 unIP ) const -> const Interface_t *
{
	const Interface_t *pInterface = std::ranges::find( m_vecInterfaces, unIP, &Interface_t::m_unIP );
	return pInterface != m_vecInterfaces.end() ? pInterface : NULL;
}

// The two ends are equals, so both are "controlling". Checks serve as keep-alives, or a dead peer would never show. By default
// libnice gives a pair up for good after 2 seconds without an answer, which a mere hiccup of the network or the peer can last.
void CNiceChannel::CreateAgent()
{
	m_pAgent = Nice().nice_agent_new_full( m_transport.GetContext(), k_eCompatibility, NICE_AGENT_OPTION_ICE_TRICKLE );
	Nice().g_object_set( m_pAgent, "controlling-mode", TRUE, "upnp", FALSE, "ice-tcp", FALSE, "keepalive-conncheck", TRUE,
		"stun-max-retransmissions", k_cCheckRetransmissions, nullptr );
	m_iStream = Nice().nice_agent_add_stream( m_pAgent, 1 );
}

void CNiceChannel::ConnectSignals()
{
	auto ConnectSignal = [this]( const char *pchSignal, auto *pfnHandler ) {
		Nice().g_signal_connect_data( m_pAgent, pchSignal, G_CALLBACK( pfnHandler ), this, NULL, GConnectFlags() );
	};
	ConnectSignal( "new-candidate-full", OnNewCandidate );
	ConnectSignal( "new-selected-pair-full", OnNewPair );
	ConnectSignal( "component-state-changed", OnComponentState );
	Nice().nice_agent_attach_recv( m_pAgent, m_iStream, k_iComponent, m_transport.GetContext(), OnReceive, this );
}

void CNiceChannel::Gather()
{
	m_vecInterfaces = ListInterfaces();
	for ( const Interface_t &interface : m_vecInterfaces )
	{
		NiceAddress address = {};
		Nice().nice_address_set_ipv4( &address, interface.m_unIP );
		Nice().nice_agent_add_local_address( m_pAgent, &address );
	}

	if ( m_adrSTUN.port )
	{
		Nice().g_object_set( m_pAgent, "stun-server", AddressToText( m_adrSTUN, true ).Get(), "stun-server-port",
			guint( m_adrSTUN.port ), nullptr );
	}

	// The relay asks for no credentials, but libnice makes this user name the relay candidate's, so it must be a secret.
	uint8 rgubSecret[CCheckFilter::k_cchUsername / 2];
	if ( m_adrRelay.port && CCrypto::GenerateRandomBlock( rgubSecret, sizeof( rgubSecret ) ) )
	{
		char szUsername[CCheckFilter::k_cchUsername + 1];
		Q_binarytohex( rgubSecret, sizeof( rgubSecret ), szUsername, sizeof( szUsername ) );
		Nice().nice_agent_set_relay_info( m_pAgent, m_iStream, k_iComponent, AddressToText( m_adrRelay, true ), m_adrRelay.port,
			szUsername, "", NICE_RELAY_TYPE_TURN_UDP );
	}

	// Gathering opens all of the agent's sockets. nice_agent_get_sockets would leave out those that talk to the relay.
	const std::vector< GPollFD > vecOfOthers = m_transport.ListDescriptors();
	Nice().nice_agent_gather_candidates( m_pAgent, m_iStream );
	for ( const GPollFD &descriptor : m_transport.ListDescriptors() )
	{
		if ( std::ranges::find( vecOfOthers, descriptor.fd, &GPollFD::fd ) != vecOfOthers.end() )
			continue;
		m_checkFilter.Guard( descriptor.fd );
		m_vecDescriptors.AddToTail( descriptor.fd );
	}
}

// The fields come unchecked from the peer. A host name is skipped, because looking it up would stop all channels.
void CNiceChannel::FeedCandidate( const Candidate &candidate )
{
	in_addr ip;
	if ( candidate.m_pchName != k_szP2PChannelName || Q_stricmp( candidate.m_pchProtocol, "udp" ) != 0 || !candidate.m_usPort ||
		inet_pton( AF_INET, candidate.m_pchAddress, &ip ) != 1 || candidate.m_pchUsername.IsEmpty() )
		return;

	const netadr_t adr( ntohl( ip.s_addr ), candidate.m_usPort );
	if ( m_vecRemotes.Count() >= k_cMaxRemoteAddresses ||
		std::ranges::find( m_vecRemotes, adr, &Remote_t::m_adr ) != m_vecRemotes.end() )
		return;

	m_vecRemotes.AddToTail( { adr, candidate } );
	if ( !BAgentKnowsRemote( adr ) )
		return AddToAgent( m_vecRemotes.Tail() );

	// The peer's check has overtaken its candidate, and the agent has noted the address. If it is given a known address while
	// checks are open, it aborts the process. A restart makes it forget; once a pair is chosen, the candidate is not needed.
	NiceCandidate *pLocal, *pRemote;
	if ( Nice().nice_agent_get_selected_pair( m_pAgent, m_iStream, k_iComponent, &pLocal, &pRemote ) )
		return;

	Nice().nice_agent_restart_stream( m_pAgent, m_iStream );
	for ( const Remote_t &remote : m_vecRemotes )
		AddToAgent( remote );
}

bool CNiceChannel::BAgentKnowsRemote( const netadr_t &adr ) const
{
	bool bKnown = false;
	GSList *pList = Nice().nice_agent_get_remote_candidates( m_pAgent, m_iStream, k_iComponent );
	for ( const GSList *pEntry = pList; pEntry; pEntry = pEntry->next )
	{
		auto *pRemote = static_cast< NiceCandidate * >( pEntry->data );
		bKnown = bKnown || AddressFromNice( pRemote->addr ) == adr;
		Nice().nice_candidate_free( pRemote );
	}
	Nice().g_slist_free( pList );
	return bKnown;
}

void CNiceChannel::AddToAgent( const Remote_t &remote )
{
	const Candidate &candidate = remote.m_candidate;
	NiceCandidate *pRemote = Nice().nice_candidate_new( GetNiceType( candidate ) );
	pRemote->transport = NICE_CANDIDATE_TRANSPORT_UDP;
	pRemote->stream_id = m_iStream;
	pRemote->component_id = k_iComponent;
	Nice().nice_address_set_ipv4( &pRemote->addr, remote.m_adr.ip );
	Nice().nice_address_set_port( &pRemote->addr, remote.m_adr.port );

	// libnice refuses the priority 0. The test is written so that a NaN fails it.
	const float flPriority = std::min( candidate.m_flPreference, 1.0f ) * k_flPriorityPerPreference;
	pRemote->priority = flPriority >= 1 ? guint32( flPriority + 0.5f ) : 1;
	Q_snprintf( pRemote->foundation, sizeof( pRemote->foundation ), "%u", ++m_cRemoteCandidates );
	pRemote->username = ( Nice().g_strdup )( candidate.m_pchUsername );
	pRemote->password = ( Nice().g_strdup )( candidate.m_pchPassword );

	const GSList listOfOne = { pRemote, NULL };
	Nice().nice_agent_set_remote_candidates( m_pAgent, m_iStream, k_iComponent, &listOfOne );
	Nice().nice_candidate_free( pRemote );
}

void CNiceChannel::OnNewCandidate( NiceAgent *, NiceCandidate *pCandidate, CNiceChannel *pThis )
{
	// Such a candidate comes from a check that the peer has answered, so the peer knows the address already.
	if ( pCandidate->type == NICE_CANDIDATE_TYPE_PEER_REFLEXIVE )
		return;

	const netadr_t adr = AddressFromNice( pCandidate->addr );
	Candidate candidate;
	candidate.m_pchName = k_szP2PChannelName;
	candidate.m_pchProtocol = "udp";
	candidate.m_pchAddress = AddressToText( adr, true );
	candidate.m_usPort = adr.port;
	candidate.m_flPreference = float( pCandidate->priority ) / k_flPriorityPerPreference;
	candidate.m_pchUsername = pCandidate->username;
	candidate.m_pchPassword = pCandidate->password;
	candidate.m_pchType = GetTypeName( *pCandidate );
	candidate.m_unGeneration = pThis->m_unGeneration;

	const uint32 unBaseIP = AddressFromNice( pCandidate->base_addr ).ip;
	pThis->m_transport.Post( [=] { pThis->ReportCandidate( candidate, unBaseIP ); } );
}

void CNiceChannel::ReportCandidate( Candidate candidate, uint32 unBaseIP )
{
	m_checkFilter.Admit( candidate.m_pchUsername.Get() );
	if ( const Interface_t *pInterface = FindInterface( unBaseIP ) )
		candidate.m_pchNetworkName = pInterface->m_strName;
	if ( m_pListener )
		m_pListener->OnChannelMessage( candidate );
}

void CNiceChannel::OnNewPair( NiceAgent *, guint, guint, NiceCandidate *pLocal, NiceCandidate *pRemote, CNiceChannel *pThis )
{
	// If the peer sees our relay under another address, the local candidate is a reflexive one whose base is the relay.
	const bool bOwnRelay =
		pLocal->type == NICE_CANDIDATE_TYPE_RELAYED || !pThis->FindInterface( AddressFromNice( pLocal->base_addr ).ip );
	ChannelState_t pair;
	pair.m_bRelayed = bOwnRelay || pRemote->type == NICE_CANDIDATE_TYPE_RELAYED;
	pair.m_adrRemote = AddressFromNice( pRemote->addr );
	pair.m_strDescription.Format( "%s %s -> %s %s", GetTypeName( *pLocal ),
		AddressToText( AddressFromNice( pLocal->addr ) ).Get(), GetTypeName( *pRemote ),
		AddressToText( pair.m_adrRemote ).Get() );

	// Clearing m_bConnected would not stop the senders: an earlier task may set it again before this one runs.
	pThis->m_cUnseenRelayPairs += bOwnRelay;
	pThis->m_transport.Post( [=] {
		pThis->SetBestPair( pair, bOwnRelay );
		pThis->m_cUnseenRelayPairs -= bOwnRelay;
	} );
}

void CNiceChannel::SetBestPair( const ChannelState_t &pair, bool bOwnRelay )
{
	m_bestPair = pair;
	m_relayLockTimer.Cancel();
	if ( m_pListener )
	{
		m_cSecSilent = 0;
		m_silenceTimer.Start( m_transport.GetContext(), 1000, OnSilenceTimer, this );
	}
	if ( bOwnRelay && m_pListener )
	{
		m_cLockPacketsSent = 0;
		SendLockPacket();
		m_relayLockTimer.Start( m_transport.GetContext(), k_cMillisecBetweenLockPackets, OnRelayLockTimer, this );
	}
	ReportState();
}

gboolean CNiceChannel::OnRelayLockTimer( gpointer pvThis )
{
	auto *pThis = static_cast< CNiceChannel * >( pvThis );
	if ( pThis->m_cLockPacketsSent < k_cLockPackets )
	{
		pThis->SendLockPacket();
		return G_SOURCE_CONTINUE;
	}

	pThis->m_relayLockTimer.Cancel();
	pThis->ReportState();
	return G_SOURCE_REMOVE;
}

// Seconds are counted, not measured, so that a machine that has slept gives the peer its full time.
gboolean CNiceChannel::OnSilenceTimer( gpointer pvThis )
{
	auto *pThis = static_cast< CNiceChannel * >( pvThis );
	const bool bWasSilent = pThis->BIsSilent();
	pThis->m_cSecSilent = CNiceTransport::BHasHeard( pThis->m_vecDescriptors ) ? 0 : pThis->m_cSecSilent + 1;
	if ( pThis->BIsSilent() != bWasSilent )
		pThis->ReportState();
	return G_SOURCE_CONTINUE;
}

void CNiceChannel::SendLockPacket()
{
	m_cLockPacketsSent++;
	Nice().nice_agent_send( m_pAgent, m_iStream, k_iComponent, sizeof( k_rgchLockPacket ), k_rgchLockPacket );
}

void CNiceChannel::OnComponentState( NiceAgent *, guint, guint, guint eState, CNiceChannel *pThis )
{
	pThis->m_transport.Post( [=] {
		pThis->m_bAgentConnected = eState == NICE_COMPONENT_STATE_CONNECTED || eState == NICE_COMPONENT_STATE_READY;
		if ( eState == NICE_COMPONENT_STATE_FAILED )
			pThis->m_bestPair = {};
		pThis->ReportState();
	} );
}

void CNiceChannel::ReportState()
{
	ChannelState_t state = m_bestPair;
	state.m_bConnected =
		m_bAgentConnected && state.m_adrRemote.port && !m_relayLockTimer.BRuns() && m_cUnseenRelayPairs == 0 && !BIsSilent();
	m_bConnected = state.m_bConnected;
	if ( m_pListener )
		m_pListener->OnChannelStateChanged( state );
}

void CNiceChannel::OnReceive( NiceAgent *, guint, guint, guint cubPacket, gchar *pchPacket, gpointer pvThis )
{
	if ( IP2PChannelListener *pListener = static_cast< CNiceChannel * >( pvThis )->m_pListener )
		pListener->OnReadPacket( { reinterpret_cast< const uint8 * >( pchPacket ), cubPacket } );
}

void CNiceChannel::CloseAgent()
{
	m_relayLockTimer.Cancel();
	m_silenceTimer.Cancel();
	Nice().g_object_set( m_pAgent, "stun-initial-timeout", k_cMillisecRelayRelease, "stun-max-retransmissions", 1u, nullptr );
	Nice().nice_agent_close_async( m_pAgent, OnAgentClosed, this );
}

void CNiceChannel::OnAgentClosed( GObject *, GAsyncResult *, gpointer pvThis )
{
	auto *pThis = static_cast< CNiceChannel * >( pvThis );
	pThis->m_transport.Post( [=] { pThis->Delete(); } );
}

// libnice may hold the agent a little longer, so it is cut off first. The tasks that it has posted until then still run.
void CNiceChannel::Delete()
{
	if ( m_pAgent )
	{
		Nice().g_signal_handlers_disconnect_matched( m_pAgent, G_SIGNAL_MATCH_DATA, 0, 0, NULL, NULL, this );
		Nice().nice_agent_attach_recv( m_pAgent, m_iStream, k_iComponent, NULL, NULL, NULL );
		Nice().g_object_unref( m_pAgent );
	}
	m_transport.Post( [this] {
		m_transport.OnChannelDeleted();
		delete this;
	} );
}
}  // namespace

IP2PChannel *CNiceTransport::CreateChannel( IP2PChannelListener &listener, const netadr_t *pAdrSTUN, const netadr_t *pAdrRelay )
{
	m_cChannels++;
	return new CNiceChannel( *this, listener, pAdrSTUN, pAdrRelay );
}

#pragma once

#include "core0/platform.h"

#include <atomic>

// Counters that the CM session reports to the service in CMsgClientConnectionStats. The names are those of the fields
// of its Stats_UDP and Stats_VConn.
#define UDP_SOCKET_STATS( FIELD )                                                                                                \
	FIELD( uint64, pkts_sent )                                                                                                   \
	FIELD( uint64, bytes_sent )                                                                                                  \
	FIELD( uint64, pkts_recv )                                                                                                   \
	FIELD( uint64, pkts_processed )                                                                                              \
	FIELD( uint64, bytes_recv )

#define UDP_CONNECTION_STATS( FIELD )                                                                                            \
	FIELD( uint32, connections_udp )                                                                                             \
	FIELD( uint64, pkts_abandoned )                                                                                              \
	FIELD( uint64, conn_req_received )                                                                                           \
	FIELD( uint64, pkts_resent )                                                                                                 \
	FIELD( uint64, msgs_sent )                                                                                                   \
	FIELD( uint64, msgs_sent_failed )                                                                                            \
	FIELD( uint64, msgs_recv )                                                                                                   \
	FIELD( uint64, datagrams_sent )                                                                                              \
	FIELD( uint64, datagrams_recv )                                                                                              \
	FIELD( uint64, bad_pkts_recv )                                                                                               \
	FIELD( uint64, unknown_conn_pkts_recv )                                                                                      \
	FIELD( uint64, missed_pkts_recv )                                                                                            \
	FIELD( uint64, dup_pkts_recv )                                                                                               \
	FIELD( uint64, failed_connect_challenges )                                                                                   \
	FIELD( uint32, micro_sec_avg_latency )                                                                                       \
	FIELD( uint32, micro_sec_min_latency )                                                                                       \
	FIELD( uint32, micro_sec_max_latency )                                                                                       \
	FIELD( uint32, mem_pool_msg_in_use )

// Counts the UDP traffic since the process started. Any thread may use the fields of UDP_SOCKET_STATS; the others
// belong to the main loop.
struct UDPConnectionStats_t
{
#define DECLARE_SHARED_FIELD( type, name ) std::atomic< type > name = 0;
#define DECLARE_FIELD( type, name ) type name = 0;
	UDP_SOCKET_STATS( DECLARE_SHARED_FIELD )
	UDP_CONNECTION_STATS( DECLARE_FIELD )
#undef DECLARE_FIELD
#undef DECLARE_SHARED_FIELD

	// These are not reported.
	uint64 m_cHandshakeTimeouts = 0;   // of channel encryption, over TCP too
	uint64 m_cConnectionlessPkts = 0;  // began with 0xFFFFFFFF
	uint64 m_cForeignPkts = 0;         // began with "ZQKW"
	uint64 m_cAcceptsReceived = 0;
	uint64 m_cGracefulDisconnects = 0;
	uint64 m_cEstablishedFailures = 0;
	uint64 m_cPrioritiesAdopted = 0;
	uint64 m_rgcAcceptedByPriority[3] = {};  // open connections by priority, from low to high
};

inline constinit UDPConnectionStats_t g_UDPConnectionStats;

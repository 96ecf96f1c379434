#pragma once

// Networking sockets and voice calls exchange their candidates in introducer messages (k_EMsgClientP2PIntroducerMessage).
// The payload of such a message is a TrackerHeader_t and a blob of candidates.
//
// A header is always seen from the side of the client that holds it. The service, "the tracker", swaps the two ids and
// the two keys when it passes a payload on, so "local" means this client in a sent and in a received header.

#include "clientdll/p2p/candidate.h"
#include "core1/netadr.h"
#include "public/tavokid.h"

struct MsgClientP2PIntroducerData_t;

// Which component an introducer message is for.
enum EIntroducerRouting : uint32
{
	k_EIntroducerRoutingVoice = 1,
	k_EIntroducerRoutingNetworking = 2,
};

enum ETrackerMsgKind : uint16
{
	_ClientToTrackerAddLocalCandidates = 0,
	TrackerToClientRequestConnectionNack = 1,  // passed on unchanged, so its ids are in the order of the side that refused
	TrackerToClientRelayRemoteCandidates = 2,
};

#pragma pack( push, 1 )

struct TrackerHeader_t
{
	void SetRelayServer( const netadr_t &adr );

	ETrackerMsgKind m_eKind = _ClientToTrackerAddLocalCandidates;
	CTavokID m_tavokIDLocal;
	CTavokID m_tavokIDRemote;
	uint64 m_ulLocalKey = 0;  // a voice call puts the id of its chat room into both keys
	uint64 m_ulRemoteKey = 0;
	uint8 m_bDialing = 0;  // networking sockets always send 1
	uint16 m_usRelayPort = 0;
	uint16 m_usPadding = 0;
	uint32 m_unRelayIP = 0;
	int32 m_eRelayAddressType = 0;
	uint16 m_usCandidateBlobSize = 0;
};
static_assert( sizeof( TrackerHeader_t ) == 49 );

#pragma pack( pop )

// A nack is a header that ends after the keys.
inline constexpr uint32 k_cubTrackerNack = 34;
static_assert( offsetof( TrackerHeader_t, m_bDialing ) == k_cubTrackerNack );

// Appends a whole payload: the header, with the blob's size filled in, and one candidate.
void WriteTrackerPayload( TrackerHeader_t header, const Candidate &candidate, CUtlBuffer &buf );

// The payload of a received message. It is empty if the message claims more bytes than it can hold.
std::span< const uint8 > GetTrackerPayload( const MsgClientP2PIntroducerData_t &body );

// Fields that lie beyond the end of a short payload read as 0. The caller judges the size.
TrackerHeader_t ReadTrackerHeader( std::span< const uint8 > payload );

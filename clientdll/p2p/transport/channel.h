#pragma once

// A channel carries packets between two peers: it gathers candidates, tries the peer's, and uses the best pair that works.
// This is all that a socket (socketclient.h) needs of the network. nicechannel.cpp implements it with libnice.

#include "clientdll/p2p/candidate.h"
#include "core1/netadr.h"

#include <memory>

// The name in every candidate. Candidates with another name are ignored.
inline constexpr char k_szP2PChannelName[] = "zorvop2p";

struct ChannelState_t
{
	bool m_bConnected = false;    // packets pass both ways
	bool m_bRelayed = false;      // the best pair goes through this end's relay or the peer's
	netadr_t m_adrRemote;         // of the best pair
	CUtlString m_strDescription;  // of the best pair; empty without one
};

// These calls come on the transport's thread, from Connect until Release.
class IP2PChannelListener
{
public:
	virtual void OnChannelMessage( const Candidate &localCandidate ) = 0;
	virtual void OnChannelStateChanged( const ChannelState_t &state ) = 0;
	virtual void OnReadPacket( std::span< const uint8 > packet ) = 0;

protected:
	~IP2PChannelListener() = default;
};

class IP2PChannel
{
public:
	// Starts gathering local candidates.
	virtual void Connect() = 0;
	virtual void AddRemoteCandidates( std::span< const Candidate > candidates ) = 0;

	// For any thread. Returns the number of bytes sent, or a negative errno value:
	//	-EWOULDBLOCK   the channel is not connected, or the system's buffer is full
	//	-EILSEQ        the peer's channel would take these bytes for a message of its own, and never deliver them
	virtual int SendPacket( std::span< const uint8 > packet ) = 0;

	// Deletes the channel. It waits until the listener is no longer being called, so hold no lock that the listener takes.
	virtual void Release() = 0;

protected:
	~IP2PChannel() = default;
};

// Makes channels, and owns the thread on which they run. It must outlive them.
class IP2PTransport
{
public:
	virtual ~IP2PTransport() = default;

	// NULL stands for no server.
	virtual IP2PChannel *CreateChannel( IP2PChannelListener &listener, const netadr_t *pAdrSTUN, const netadr_t *pAdrRelay ) = 0;
};

// On a machine without libnice its channels never connect. Returns NULL if its thread does not start.
std::unique_ptr< IP2PTransport > CreateNiceTransport();

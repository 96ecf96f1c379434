#pragma once

// A candidate is one way to reach a peer: an address of a local interface, an address as a STUN server sees it, or an
// address at a relay. Two peers send each other their candidates through the service, and then try all pairs.

#include "public/core1/utlstring.h"
#include "public/core1/utlvector.h"

#include <span>

class CUtlBuffer;
struct netadr_t;

// The values of Candidate::m_pchType.
inline constexpr char k_szCandidateTypeLocal[] = "local";
inline constexpr char k_szCandidateTypeSTUN[] = "stun";
inline constexpr char k_szCandidateTypeRelay[] = "relay";

// The members stand in the order of the wire form.
struct Candidate
{
	bool operator==( const Candidate & ) const = default;
	void Validate( CValidator &validator, const char *pchName );

	CUtlString m_pchName;      // of the transport's channel
	CUtlString m_pchProtocol;  // "udp" or "tcp"
	CUtlString m_pchAddress;   // dotted IPv4, without the port
	uint16 m_usPort = 0;
	float m_flPreference = 0;
	CUtlString m_pchUsername;
	CUtlString m_pchPassword;  // never goes to a log
	CUtlString m_pchType;
	CUtlString m_pchNetworkName;
	uint32 m_unGeneration = 0;  // identifies the sender's socket; a new socket has a new number
	int32 m_eNATType = 0;       // of the sender, 0 to 9; only voice calls set it
};

// "10.0.0.1:27015" for logs, or only the IP as a candidate holds it.
CUtlString AddressToText( const netadr_t &adr, bool bOnlyIP = false );

// Appends the wire form to a binary buffer: strings with their NUL, numbers big-endian, the NAT type as one byte.
void CandidateToBuffer( const Candidate &candidate, CUtlBuffer &buf );

// Replaces every member. Strings are cut to 1,023 characters, and the last record of a buffer may lack the NAT type.
// If the buffer ends inside the record, the rest reads as empty and the buffer has its get error.
void CandidateFromBuffer( Candidate *pCandidate, CUtlBuffer &buf );

// Reads records that follow one another. A record that is cut short is left out.
CUtlVector< Candidate > CandidatesFromBlob( std::span< const uint8 > blob );

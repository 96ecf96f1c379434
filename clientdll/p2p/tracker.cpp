/*
 * Packs one candidate behind a TrackerHeader_t for sending, and takes received payloads apart:
 * GetTrackerPayload bounds the bytes, and ReadTrackerHeader copies the header out of such a span.
 */
#include "clientdll/p2p/tracker.h"

#include "clientdll/user/base/baseusermessages.h"
#include "core1/utlbuffer.h"

#include <algorithm>
#include <limits.h>

void TrackerHeader_t::SetRelayServer( const netadr_t &adr )
{
	m_usRelayPort = adr.port;
	m_unRelayIP = adr.ip;
	m_eRelayAddressType = adr.type;
}

void WriteTrackerPayload( TrackerHeader_t header, const Candidate &candidate, CUtlBuffer &bufPayload )
{
	// Serialized first, because the header goes in front and must carry the blob's size.
	CUtlBuffer buf;
	CandidateToBuffer( candidate, buf );
	Assert( buf.TellPut() < SHRT_MAX );

	header.m_usCandidateBlobSize = uint16( buf.TellPut() );
	bufPayload.Put( &header, sizeof( header ) );
	bufPayload.Put( buf.Base(), buf.TellPut() );
}

std::span< const uint8 > GetTrackerPayload( const MsgClientP2PIntroducerData_t &body )
{
	return { body.m_Data, body.m_cubDataLen <= sizeof( body.m_Data ) ? body.m_cubDataLen : 0 };
}

TrackerHeader_t ReadTrackerHeader( std::span< const uint8 > payload )
{
	TrackerHeader_t header;
	// A 34-byte nack fills the fields up to m_ulRemoteKey; the rest keep their defaults.
	std::copy_n( payload.data(), std::min( payload.size(), sizeof( header ) ), reinterpret_cast< uint8 * >( &header ) );
	return header;
}

#pragma once

// Joins the parts of game server messages that were too long for one datagram. Every datagram begins with
// k_nMarkerSingle or k_nMarkerSplit. A part has one of two headers:
//
//	nine bytes:  k_nMarkerSplit, uint32 id, uint8 number << 4 | count
//	ten bytes:   k_nMarkerSplit, uint32 id, int8 count, int8 number
//
// The joined parts are a datagram with k_nMarkerSingle. If the top bit of the id is set, they are the size of that
// datagram, its CRC-32 and its bzip2 data instead; such parts always have the ten-byte header.

#include "common/messages/msgbuffer.h"
#include "public/core1/utlvector.h"

#include <bitset>
#include <optional>
#include <span>

inline constexpr int32 k_nMarkerSingle = -1;
inline constexpr int32 k_nMarkerSplit = -2;

// Joins one message at a time. Until it is complete, parts of other messages are dropped, and the third such part makes
// the joiner give up the unfinished message.
class CSplitMessageJoiner
{
public:
	using Bytes_t = std::span< const uint8 >;

	// A message may have more parts than this, but the joined message contains only the first ones.
	static constexpr int k_cMaxPartsKept = 16;

	// Adds a part. The datagram must begin with k_nMarkerSplit; the rest is checked. Returns true if the message is now
	// complete, and writes it to pMessage without its marker. pMessage must be empty. Parts that no longer fit are left
	// out.
	bool BAddPart( Bytes_t datagram, const netadr_t &adrFrom, CMsgBuffer *pMessage );

	void Validate( CValidator &validator, const char *pchName );

private:
	struct Part_t
	{
		int m_nNumber;
		int m_cParts;
		Bytes_t m_bytes;
	};

	struct Split_t
	{
		uint32 m_unID;
		netadr_t m_adrFrom;
		bool m_bCompressed;
		int m_cPartsExpected;
		int m_cMismatches = 0;
		std::bitset< INT8_MAX > m_received = {};
	};

	std::optional< Part_t > ReadPart( Bytes_t datagram, bool bCompressed );
	void KeepPart( const Part_t &part );
	void Join( CMsgBuffer *pJoined ) const;
	bool BFinish( CMsgBuffer *pMessage );

	std::optional< Split_t > m_split;         // the message that is being joined
	bool m_bTenByteForm = false;              // once a part has the ten-byte header, all later ones do
	CUtlVector< CMsgBuffer > m_SplitBuffers;  // the parts by number; the memory is reused for the next message
};

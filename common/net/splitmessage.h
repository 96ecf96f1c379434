#pragma once

// A game server's datagram begins with a marker. What is too long for one datagram is split, and each part has
// one of two headers:
//
//	nine bytes:  k_nMarkerSplit, uint32 id, uint8 number << 4 | count
//	ten bytes:   k_nMarkerSplit, uint32 id, int8 count, int8 number
//
// The parts add up to the single datagram that was too long, with its marker. With the top bit of the id set,
// they add up to that datagram's size, its CRC-32 and its bzip2 stream; such parts have ten bytes of header.

#include "common/messages/msgbuffer.h"
#include "core1/utlvector.h"

#include <bitset>
#include <optional>
#include <span>

inline constexpr int32 k_nMarkerSingle = -1;
inline constexpr int32 k_nMarkerSplit = -2;

// Puts split messages together, one at a time. While one is unfinished the parts of any other are dropped, and
// the third of them gives it up.
class CSplitMessageJoiner
{
public:
	using Bytes_t = std::span< const uint8 >;

	// Parts beyond these are awaited, but left out.
	static constexpr int k_cMaxPartsKept = 16;

	// Takes a datagram that begins with k_nMarkerSplit, whatever follows. True when it was the last one missing;
	// the message, without its marker, has then been written to the empty buffer, as far as whole parts fit.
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

	std::optional< Split_t > m_split;         // the unfinished message
	bool m_bTenByteForm = false;              // once seen, it is taken for every later part
	CUtlVector< CMsgBuffer > m_SplitBuffers;  // by number; kept from one message to the next
};

#pragma once

// The three headers that a packet of the protocol can begin with, and the registry of message ids.
//
// Headers are little-endian and packed, so their fields lie at any address: read and assign them, but never
// bind a reference or a pointer to one.

#include "common/ids/tavokid.h"
#include "common/messages/emsg.h"
#include "core1/utlhashmap.h"

enum EMsgFormatType
{
	k_EMsgFormatTypeStruct = 0,          // MsgHdr_t
	k_EMsgFormatTypeClientStruct = 1,    // ExtendedClientMsgHdr_t
	k_EMsgFormatTypeProtocolBuffer = 3,  // ProtoBufMsgHeader_t
};

// Set in the first word of a protobuf packet, and nowhere else.
constexpr uint32 k_unEMsgProtoBufFlag = 0x80000000;

// The largest packet that a connection carries.
constexpr uint32 k_cubMaxExpectedMsgDataSize = 6 * 1024 * 1024;

#pragma pack( push, 1 )

// Of the messages that concern a connection itself: encryption, file transfer, multi-messages.
struct MsgHdr_t
{
	const char *PchMsgName() const;
	const char *GetHeaderDescription() const;  // in a temporary text buffer

	EMsg m_EMsg = k_EMsgInvalid;
	JobID_t m_jobIdTarget = k_GIDNil;  // the job that this answers
	JobID_t m_jobIdSource = k_GIDNil;  // the job that waits for an answer to this
};
static_assert( sizeof( MsgHdr_t ) == 20 );

// Of the struct messages between a client and its connection manager.
struct ExtendedClientMsgHdr_t
{
	const char *PchMsgName() const;
	const char *GetHeaderDescription() const;  // in a temporary text buffer

	EMsg m_EMsg = k_EMsgInvalid;
	uint8 m_cubHeader = 36;
	uint16 m_nHeaderVersion = 2;
	JobID_t m_jobIdTarget = k_GIDNil;
	JobID_t m_jobIdSource = k_GIDNil;
	uint8 m_nCanary = 0xEF;
	CTavokID m_tavokId;  // the session fills in these two as it sends
	int32 m_nSessionId = 0;
};
static_assert( sizeof( ExtendedClientMsgHdr_t ) == 36 );

// Followed by a serialized CMsgProtoBufHeader, and that by the serialized body.
struct ProtoBufMsgHeader_t
{
	EMsg GetEMsg() const { return EMsg( m_EMsgFlagged & ~k_unEMsgProtoBufFlag ); }

	// Where the body begins. In 64 bits, since the length comes from the peer.
	uint64 CubBeforeBody() const { return sizeof( ProtoBufMsgHeader_t ) + uint64( m_cubProtoBufHeader ); }

	uint32 m_EMsgFlagged = k_unEMsgProtoBufFlag;
	uint32 m_cubProtoBufHeader = 0;
};
static_assert( sizeof( ProtoBufMsgHeader_t ) == 8 );

#pragma pack( pop )

// The table holds further bits, which only servers look at.
enum EMsgFlags : uint32
{
	k_EMsgFlagJobNameRouting = 1 << 0,    // a target job name in its header decides which job is started
	k_EMsgFlagClientReceivable = 1 << 1,  // a server may send it to a client
};

struct MsgInfo_t
{
	EMsg m_eMsg;
	const char *m_pchMsgName;
	uint32 m_nFlags;
	EServerType m_eServerType;  // which servers handle it
	uint32 m_cSent = 0;
	uint64 m_cubSent = 0;
	uint32 m_cSentSinceReset = 0;
	uint64 m_cubSentSinceReset = 0;
};
static_assert( sizeof( void * ) != 4 || sizeof( MsgInfo_t ) == 40 );

template < class THeader >
class CMsgBase_t;

// What is known about each message id, and how much was sent under it. Any thread may look an id up; the
// counters belong to the main loop.
class CMessageList
{
public:
	// The rows are not copied: they hold the counters. Of two with one id, which is reported, the later counts.
	CMessageList( MsgInfo_t *pInfos, int cInfos );

	// For an id without a row the flags are 0, the name is "Unknown", and the server type is left as it was.
	uint32 GetMessageFlags( uint32 eMsg, const char **ppchName = NULL, int *peServerType = NULL ) const;

	// Whether the id has any of these flags.
	bool BGetMessage( uint32 eMsg, const char **ppchName, int nFlagMask, int *peServerType = NULL ) const
	{
		return ( GetMessageFlags( eMsg, ppchName, peServerType ) & nFlagMask ) != 0;
	}

	// Both ignore an id without a row.
	void TrackSend( uint32 eMsg, uint32 cubBytes );
	void TrackSend( const CMsgBase_t< ExtendedClientMsgHdr_t > &msg );

	// The second pair of counters runs only while enabled, and from 0 each time.
	void EnableSinceResetStats( bool bEnable );

	// A table on the console, the most bytes or the most sends first. Ids never sent appear only with bShowAll.
	void PrintStats( bool bShowAll, bool bByCount, bool bSinceReset ) const;

	void Validate( CValidator &validator, const char *pchName );

private:
	CUtlHashMap< uint32, MsgInfo_t * > m_mapInfos;
	bool m_bSinceResetStats = false;
};

// The registry of the protocol's own ids.
CMessageList *GMessageList();

// "k_EMsgClientLogon", or "Unknown".
const char *PchMsgNameFromEMsg( uint32 eMsg );

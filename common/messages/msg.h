#pragma once

// The three headers that a packet of the protocol can begin with, and the registry of message ids.
//
// Headers are little-endian and packed, so their fields lie at any address: read and assign them, but never
// bind a reference or a pointer to one.

#include "common/messages/emsg.h"
#include "core1/utlhashmap.h"
#include "public/tavokid.h"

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

// The header of messages about the connection itself: encryption, file transfer, multi-messages.
struct MsgHdr_t
{
	const char *PchMsgName() const;
	const char *GetHeaderDescription() const;  // in a temporary text buffer

	EMsg m_EMsg = k_EMsgInvalid;
	JobID_t m_jobIdTarget = k_GIDNil;  // the job that this message replies to
	JobID_t m_jobIdSource = k_GIDNil;  // the job that waits for a reply
};
static_assert( sizeof( MsgHdr_t ) == 20 );

// The header of struct messages between a client and its connection manager (CM).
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
	CTavokID m_tavokId;  // the session sets this and m_nSessionId when it sends
	int32 m_nSessionId = 0;
};
static_assert( sizeof( ExtendedClientMsgHdr_t ) == 36 );

// The start of a protobuf packet. A serialized CMsgProtoBufHeader follows, then the serialized body.
struct ProtoBufMsgHeader_t
{
	EMsg GetEMsg() const { return EMsg( m_EMsgFlagged & ~k_unEMsgProtoBufFlag ); }

	// The offset of the body. It has 64 bits so that a header length chosen by the peer cannot overflow it.
	uint64 CubBeforeBody() const { return sizeof( ProtoBufMsgHeader_t ) + uint64( m_cubProtoBufHeader ); }

	uint32 m_EMsgFlagged = k_unEMsgProtoBufFlag;
	uint32 m_cubProtoBufHeader = 0;
};
static_assert( sizeof( ProtoBufMsgHeader_t ) == 8 );

#pragma pack( pop )

// emsg_table.inc has further flag bits, which only servers use.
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

// The name, flags and send counters of each message id. Any thread may look up an id; only the main loop may touch the
// counters.
class CMessageList
{
public:
	// pInfos is not copied, and its counters are updated in place. A duplicate id asserts, and the later row wins.
	CMessageList( MsgInfo_t *pInfos, int cInfos );

	// For an unknown id, returns 0, sets the name to "Unknown" and leaves *peServerType unchanged.
	uint32 GetMessageFlags( uint32 eMsg, const char **ppchName = NULL, int *peServerType = NULL ) const;

	// Returns true if the id has any of the flags in nFlagMask.
	bool BGetMessage( uint32 eMsg, const char **ppchName, int nFlagMask, int *peServerType = NULL ) const
	{
		return ( GetMessageFlags( eMsg, ppchName, peServerType ) & nFlagMask ) != 0;
	}

	// Counts a sent message. An unknown id is ignored.
	void TrackSend( uint32 eMsg, uint32 cubBytes );

	// The "since reset" counters run only while enabled, and restart from 0 each time.
	void EnableSinceResetStats( bool bEnable );

	// Prints the counters, sorted by bytes or by count. Ids that were never sent appear only with bShowAll.
	void PrintStats( bool bShowAll, bool bByCount, bool bSinceReset ) const;

	void Validate( CValidator &validator, const char *pchName );

private:
	CUtlHashMap< uint32, MsgInfo_t * > m_mapInfos;
	bool m_bSinceResetStats = false;
};

// The list of all ids in emsg_table.inc.
CMessageList *GMessageList();

// Returns a name such as "k_EMsgClientLogon", or "Unknown".
const char *PchMsgNameFromEMsg( uint32 eMsg );

// Unpacks received multi-messages.

#include "common/messages/netconnectionbuffer.h"

#include "common/messages/msgbase.h"
#include "common/messages/msgprotobuf.h"
#include "common/zip/zipbuffer.h"

#include "tavokmessages_base.pb.h"

#include <span>

namespace
{
constexpr uint32 k_cubUnzippedSuspect = 10 << 20;
constexpr uint32 k_cubUnzippedMax = 1 << 30;

// Packets are not freed before the call returns. A block with very many tiny parts could therefore use up the memory.
constexpr int k_cLivePacketsMax = 1'000'000;

// The differences between the struct form and the protobuf form.
struct MultiForm_t
{
	const char *m_pchSizeField;
	uint32 m_nSuspectRatio;
};

constexpr MultiForm_t k_structForm = { "m_cubUnzipped", 150 };
constexpr MultiForm_t k_protoBufForm = { "size_unzipped()", 250 };

using Block_t = std::span< const uint8 >;

// The nesting level. A variable of the thread, because a nested multi-message comes back through IConnectionCallback::RecvPkt.
constinit thread_local int t_cOpenMultiMsgs = 0;

bool BTakePart( Block_t &block, Block_t *pPart )
{
	uint32 cubPart;
	if ( block.size() < sizeof( cubPart ) )
		return false;
	memcpy( &cubPart, block.data(), sizeof( cubPart ) );
	if ( cubPart > block.size() - sizeof( cubPart ) )
		return false;

	*pPart = block.subspan( sizeof( cubPart ), cubPart );
	block = block.subspan( sizeof( cubPart ) + cubPart );
	return true;
}

void DeliverParts( Block_t block, HConnection hConnection, IConnectionCallback *pCallback )
{
	Block_t part;
	while ( BTakePart( block, &part ) )
	{
		if ( CNetPacket::GetLivePacketCount() >= k_cLivePacketsMax )
		{
			AssertMsg( false, "CNetConnectionBuffer::MultiplexMultiMsg: too many live packets, discarding the remaining parts." );
			return;
		}

		CNetPacket *pPart = CNetPacket::Alloc();
		pPart->Init( hConnection, part.data(), part.size() );
		pCallback->RecvPkt( pPart );
		pPart->Release();
	}
	AssertMsg( block.empty(),
		"CNetConnectionBuffer::MultiplexMultiMsg: cubSubPacket claims to be larger than remaining data, discarding message." );
}

// Returns false only for an impossible size. Unusual sizes assert, but are accepted.
bool BCheckClaimedSize( const MultiForm_t &form, uint32 cubZipped, uint32 cubUnzipped )
{
	const bool bGrows = cubZipped > 0 && cubUnzipped > cubZipped;
	AssertMsg( bGrows, "CNetConnectionBuffer::MultiplexMultiMsg: unzipped data isn't larger than zipped data - bad packet." );
	if ( !bGrows )
		return false;

	const uint64 nRatio = cubUnzipped / cubZipped;
	AssertMsg( cubUnzipped <= k_cubUnzippedSuspect,
		"CNetConnectionBuffer::MultiplexMultiMsg: msg.Body().%s very large (%d).", form.m_pchSizeField, cubUnzipped );
	AssertMsg( nRatio <= form.m_nSuspectRatio,
		"CNetConnectionBuffer::MultiplexMultiMsg: claimed compression ratio is suspect (%llu:1).", nRatio );
	return cubUnzipped <= k_cubUnzippedMax;
}

bool BUnzip( Block_t zipped, uint32 cubUnzipped, CUtlBuffer *pbufUnzipped )
{
	ZPROF_SCOPE( "CNetConnectionBuffer::MultiplexMultiMsg() unzipping multi", Network );
	EResult eResult = EDecompressBuffer( zipped.data(), zipped.size(), pbufUnzipped, cubUnzipped );
	if ( eResult == k_EResultOK && uint32( pbufUnzipped->TellPut() ) == cubUnzipped )
		return true;

	Assert( false );
	return false;
}

void UnpackBlock(
	const MultiForm_t &form, Block_t block, uint32 cubUnzipped, HConnection hConnection, IConnectionCallback *pCallback )
{
	CUtlBuffer bufUnzipped;
	if ( cubUnzipped != 0 )
	{
		if ( !BCheckClaimedSize( form, block.size(), cubUnzipped ) || !BUnzip( block, cubUnzipped, &bufUnzipped ) )
			return;
		block = Block_t( static_cast< const uint8 * >( bufUnzipped.Base() ), cubUnzipped );
	}
	DeliverParts( block, hConnection, pCallback );
}

void UnpackStructForm( IMsgNetPacket *pPacket, IConnectionCallback *pCallback )
{
	const CMsg< MsgMulti_t > msg( pPacket );
	if ( msg.BIsTooShort() )
		return;
	Block_t block( msg.PubVarData(), msg.CubVarData() );
	UnpackBlock( k_structForm, block, msg.Body().m_cubUnzipped, pPacket->GetHConnection(), pCallback );
}

// If the body is damaged, CProtoBufMsg has asserted. The fields before the damage are used.
void UnpackProtoBufForm( IMsgNetPacket *pPacket, IConnectionCallback *pCallback )
{
	const CProtoBufMsg< CMsgMulti > msg( pPacket );
	const std::string &strBlock = msg.Body().message_body();
	Block_t block( reinterpret_cast< const uint8 * >( strBlock.data() ), strBlock.size() );
	UnpackBlock( k_protoBufForm, block, msg.Body().size_unzipped(), pPacket->GetHConnection(), pCallback );
}
}  // namespace

void CNetConnectionBuffer::MultiplexMultiMsg( IMsgNetPacket *pPacket, IConnectionCallback *pCallback )
{
	if ( t_cOpenMultiMsgs >= k_cMaxMultiMsgDepth )
	{
		AssertMsg( false,
			"CNetConnectionBuffer::MultiplexMultiMsg: nested more than %d deep, discarding message.", k_cMaxMultiMsgDepth );
		return;
	}

	t_cOpenMultiMsgs++;
	if ( pPacket->GetEMsgFormatType() == k_EMsgFormatTypeProtocolBuffer )
		UnpackProtoBufForm( pPacket, pCallback );
	else
		UnpackStructForm( pPacket, pCallback );
	t_cOpenMultiMsgs--;
}

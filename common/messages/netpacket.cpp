#include "common/messages/netpacket.h"

#include "core0/memalloc.h"
#include "core0/strtools.h"
#include "core0/validator.h"
#include "core1/mempool.h"
#include "core1/utlqueue.h"
#include "core1/zprofscope.h"
#include "public/servertime.h"

#include <algorithm>

namespace
{
constexpr int k_cPacketsPerBlob = 128;
constexpr uint32 k_cubReportedMax = 20;

struct NetPacketToDelete_t
{
	CNetPacket *m_pPacket = NULL;
	CSTime m_timeReleased;
};

struct PacketStore_t
{
	CMemoryPool m_pool{ sizeof( CNetPacket ), k_cPacketsPerBlob, CMemoryPool::GROW_FAST };
	CUtlQueue< NetPacketToDelete_t > m_queueToDelete;
};

// Never destroyed, because destructors of other statics still release packets.
PacketStore_t &PacketStore()
{
	static PacketStore_t *const s_pStore = new PacketStore_t;
	return *s_pStore;
}
}  // namespace

CNetPacket *CNetPacket::Alloc()
{
	return new ( PacketStore().m_pool.Alloc() ) CNetPacket;
}

CNetPacket::~CNetPacket()
{
	Assert( m_cRef == 0 );
	if ( m_pubNetworkBuffer )
		g_pMemAllocTavok->Free( m_pubNetworkBuffer );
}

void CNetPacket::Init( HConnection hConnection, const void *pubData, uint32 cubData, void *pubNetworkBuffer )
{
	Assert( pubData );
	Assert( cubData );
	m_hConnection = hConnection;
	m_pubData = static_cast< uint8 * >( const_cast< void * >( pubData ) );
	m_cubData = cubData;
	m_pubNetworkBuffer = static_cast< uint8 * >( pubNetworkBuffer );
	AddRef();
}

void CNetPacket::AddRef()
{
	if ( ++m_cRef < 2 || m_pubNetworkBuffer || !m_pubData )
		return;

	ZPROF_SCOPE( "CNetPacket::AddRef - Copy", Network );
	uint8 *pubCopy = static_cast< uint8 * >( g_pMemAllocTavok->Alloc( m_cubData ) );
	memcpy( pubCopy, m_pubData, m_cubData );
	m_pubData = m_pubNetworkBuffer = pubCopy;
}

void CNetPacket::Release()
{
	// The packet may still be in the queue, if somebody added a reference after the last release. Do not queue it twice.
	if ( --m_cRef != 0 || m_bQueuedForDelete )
		return;
	m_bQueuedForDelete = true;
	PacketStore().m_queueToDelete.AddToTail( { this, CSTime() } );
}

void CNetPacket::Truncate( uint32 cubData )
{
	Assert( cubData <= m_cubData );
	m_cubData = std::min( m_cubData, cubData );
}

void CNetPacket::ReplaceData( uint8 *pubNew, uint32 cubNew )
{
	g_pMemAllocTavok->Free( m_pubNetworkBuffer );
	m_pubData = m_pubNetworkBuffer = pubNew;
	m_cubData = cubNew;
}

void CNetPacket::ProcessDeferredDeletes()
{
	CUtlQueue< NetPacketToDelete_t > &queue = PacketStore().m_queueToDelete;
	while ( !queue.IsEmpty() && queue.Element( queue.Head() ).m_timeReleased.GetMicroSecsPassed() >= k_cMicroSecDeleteDelay )
		queue.PopHead().m_pPacket->ReallyRelease();
}

void CNetPacket::ReallyRelease()
{
	m_bQueuedForDelete = false;
	if ( m_cRef != 0 || ( !m_pubData && m_cubData != 0 ) )
		ReportUnexpectedState();

	// Somebody added a reference after the last release. Keep the packet; its next last release queues it again.
	if ( m_cRef != 0 )
		return;

	this->~CNetPacket();
	PacketStore().m_pool.Free( this );
}

// Shows only bytes that the packet owns. Others, in a receive buffer, are no longer valid.
void CNetPacket::ReportUnexpectedState() const
{
	uint32 unFirstWord;
	if ( !m_pubNetworkBuffer || m_cubData < sizeof( unFirstWord ) )
	{
		AssertMsg( false, "CNetPacket::ReallyRelease() [%u] - null", m_cubData );
		return;
	}

	memcpy( &unFirstWord, m_pubData, sizeof( unFirstWord ) );
	const char *pchName = PchMsgNameFromEMsg( unFirstWord & ~k_unEMsgProtoBufFlag );
	char rgchHex[2 * k_cubReportedMax + 1];
	Q_binarytohex( m_pubData, std::min( m_cubData, k_cubReportedMax ), rgchHex, sizeof( rgchHex ) );
	AssertMsg( false, "CNetPacket::ReallyRelease() [%s] [%u] - %s", pchName, m_cubData, rgchHex );
}

int CNetPacket::GetLivePacketCount()
{
	return PacketStore().m_pool.Count();
}

void CNetPacket::ValidateStatics( CValidator &validator )
{
	PacketStore_t &store = PacketStore();
	validator.ClaimMemory( &store );
	store.m_pool.Validate( validator, "sm_MemPoolNetPacket" );
	store.m_queueToDelete.Validate( validator, "g_queuePacketsToDelete" );
	for ( const NetPacketToDelete_t &entry : store.m_queueToDelete )
		validator.ClaimMemory( entry.m_pPacket->m_pubNetworkBuffer );
}

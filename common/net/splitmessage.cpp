#include "common/net/splitmessage.h"

#include "core1/checksum_crc.h"
#include "core1/validate.h"

#include <bzlib.h>

namespace
{
using Bytes_t = CSplitMessageJoiner::Bytes_t;

constexpr uint32 k_unCompressedFlag = 0x80000000;
constexpr int k_cMaxMismatches = 2;
constexpr size_t k_cubMarker = sizeof( k_nMarkerSingle );

#pragma pack( push, 1 )

struct SPLITPACKET
{
	int32 m_nMarker;
	uint32 m_unID;
	uint8 m_ubNumberAndCount;
};
static_assert( sizeof( SPLITPACKET ) == 9 );

struct TenByteHeader_t
{
	int32 m_nMarker;
	uint32 m_unID;
	int8 m_cParts;
	int8 m_nNumber;
};
static_assert( sizeof( TenByteHeader_t ) == 10 );

struct CompressedHeader_t
{
	uint32 m_cubUncompressed;
	CRC32_t m_unCRC;
};
static_assert( sizeof( CompressedHeader_t ) == 8 );

#pragma pack( pop )

// Reads a T and removes it from the bytes. Returns nothing if there are not enough.
template < class T >
std::optional< T > Take( Bytes_t &bytes )
{
	if ( bytes.size() < sizeof( T ) )
		return std::nullopt;

	T value;
	memcpy( &value, bytes.data(), sizeof( T ) );
	bytes = bytes.subspan( sizeof( T ) );
	return value;
}

// The result does not include the marker.
bool BDecompress( Bytes_t joined, CMsgBuffer *pMessage )
{
	constexpr int k_nSmallMemory = 1;
	constexpr int k_nQuiet = 0;

	std::optional header = Take< CompressedHeader_t >( joined );
	if ( !header )
		return false;

	char rgchDatagram[CMsgBuffer::k_cubMaxSize];
	unsigned cubDatagram = sizeof( rgchDatagram );
	char *pchStream = const_cast< char * >( reinterpret_cast< const char * >( joined.data() ) );
	if ( BZ2_bzBuffToBuffDecompress( rgchDatagram, &cubDatagram, pchStream, joined.size(), k_nSmallMemory, k_nQuiet ) != BZ_OK )
		return false;
	if ( cubDatagram != header->m_cubUncompressed || cubDatagram < k_cubMarker ||
		CRC32_ProcessSingleBuffer( rgchDatagram, cubDatagram ) != header->m_unCRC )
		return false;

	pMessage->WriteBuf( cubDatagram - k_cubMarker, rgchDatagram + k_cubMarker );
	return true;
}
}  // namespace

bool CSplitMessageJoiner::BAddPart( Bytes_t datagram, const netadr_t &adrFrom, CMsgBuffer *pMessage )
{
	Bytes_t rest = datagram;
	std::optional header = Take< SPLITPACKET >( rest );
	if ( !header )
		return false;

	// Servers may use the same id, because each counts its own messages.
	const uint32 unID = header->m_unID & ~k_unCompressedFlag;
	if ( m_split && ( m_split->m_unID != unID || m_split->m_adrFrom != adrFrom ) )
	{
		if ( ++m_split->m_cMismatches > k_cMaxMismatches )
			m_split.reset();
		return false;
	}

	const bool bCompressed = m_split ? m_split->m_bCompressed : header->m_unID & k_unCompressedFlag;
	std::optional part = ReadPart( datagram, bCompressed );
	if ( !part )
		return false;
	if ( !m_split )
		m_split = Split_t{ unID, adrFrom, bCompressed, part->m_cParts };
	if ( part->m_nNumber >= m_split->m_cPartsExpected || m_split->m_received[part->m_nNumber] )
		return false;

	KeepPart( *part );
	return int( m_split->m_received.count() ) == m_split->m_cPartsExpected && BFinish( pMessage );
}

// The header does not say which of the two forms it has. So read it as nine bytes first. A ten-byte header then has a
// part count of 0, or is the first part but has no marker after it.
std::optional< CSplitMessageJoiner::Part_t > CSplitMessageJoiner::ReadPart( Bytes_t datagram, bool bCompressed )
{
	if ( !m_bTenByteForm && !bCompressed )
	{
		Bytes_t rest = datagram;
		const uint8 ubNumberAndCount = Take< SPLITPACKET >( rest )->m_ubNumberAndCount;
		const int nNumber = ubNumberAndCount >> 4;
		const int cParts = ubNumberAndCount & 0xF;
		if ( cParts > 0 && ( nNumber > 0 || Take< int32 >( rest ) == k_nMarkerSingle ) )
			return nNumber < cParts ? std::optional( Part_t{ nNumber, cParts, rest } ) : std::nullopt;
	}

	std::optional header = Take< TenByteHeader_t >( datagram );
	if ( !header || header->m_nNumber < 0 || header->m_nNumber >= header->m_cParts )
		return std::nullopt;

	if ( header->m_nNumber == 0 && !bCompressed )
	{
		std::optional nMarker = Take< int32 >( datagram );
		if ( !nMarker )
			return std::nullopt;
		AssertAs( nMarker == k_nMarkerSingle, "*(int *)(buffer +sizeof(SPLITPACKET) + 1) == -1" );
	}
	m_bTenByteForm = true;
	return Part_t{ header->m_nNumber, header->m_cParts, datagram };
}

void CSplitMessageJoiner::KeepPart( const Part_t &part )
{
	m_split->m_received.set( part.m_nNumber );
	if ( part.m_nNumber >= k_cMaxPartsKept )
		return;

	m_SplitBuffers.SetCount( std::max( m_SplitBuffers.Count(), part.m_nNumber + 1 ) );
	m_SplitBuffers[part.m_nNumber].Clear();
	m_SplitBuffers[part.m_nNumber].WriteBuf( part.m_bytes.size(), part.m_bytes.data() );
}

// Stops at the first part that does not fit. A shorter part after it would leave a gap in the message.
void CSplitMessageJoiner::Join( CMsgBuffer *pJoined ) const
{
	for ( int iPart = 0; iPart < std::min( m_split->m_cPartsExpected, k_cMaxPartsKept ); iPart++ )
	{
		const CMsgBuffer &part = m_SplitBuffers[iPart];
		if ( pJoined->GetCurSize() + part.GetCurSize() > CMsgBuffer::k_cubMaxSize )
			return;
		pJoined->WriteBuf( part.GetCurSize(), part.GetData() );
	}
}

// If the message cannot be decompressed, it stays unfinished until parts of other messages replace it.
bool CSplitMessageJoiner::BFinish( CMsgBuffer *pMessage )
{
	if ( m_split->m_bCompressed )
	{
		CMsgBuffer joined;
		Join( &joined );
		if ( !BDecompress( Bytes_t( joined.GetData(), joined.GetCurSize() ), pMessage ) )
			return false;
	}
	else
	{
		Join( pMessage );
	}
	m_split.reset();
	return true;
}

DEFINE_VALIDATE( CSplitMessageJoiner, m_SplitBuffers )

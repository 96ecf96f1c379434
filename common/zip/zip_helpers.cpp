#include "common/zip/zip_helpers.h"

#include "common/zip/zipdirectory.h"
#include "common/zip/zlibstream.h"
#include "core0/dbg.h"
#include "core1/checksum_crc.h"
#include "core1/utlbuffer.h"

#include <algorithm>
#include <span>

static constexpr uint32 k_nLevelMax = 9;
static constexpr int k_nLevelOfArchives = 6;

// The gzip signature, the method deflate, no flags, no time, and an unknown system.
static constexpr uint8 k_rgubGzipHeader[] = { 0x1F, 0x8B, 0x08, 0, 0, 0, 0, 0, 0, 0xFF };

struct GzipTrailer_t
{
	uint32 m_unCRC;
	uint32 m_cubContent;
};
static_assert( sizeof( GzipTrailer_t ) == 8 );

static uint8 *PubAt( CUtlBuffer *pBuf, int iOffset )
{
	return static_cast< uint8 * >( pBuf->Base() ) + iOffset;
}

static uint32 CubRoom( const CUtlBuffer *pBuf )
{
	if ( pBuf->IsReadOnly() || pBuf->TellPut() < 0 )
		return 0;
	return std::max( pBuf->NumAllocated() - pBuf->TellPut(), 0 );
}

// Lets the stream write behind the buffer's put position, at most cubMax bytes. If there is little room, the buffer first
// doubles, or grows by cubGuess if that is more. Returns false if there is no memory. A buffer that cannot grow offers the room
// that it has left.
static bool BOfferRoom( CZlibStream &stream, CUtlBuffer *pBuf, uint64 cubGuess, uint32 cubMax )
{
	constexpr uint32 k_cubLeastRoom = 1024;
	if ( CubRoom( pBuf ) < std::min( cubMax, k_cubLeastRoom ) && pBuf->IsGrowable() )
	{
		int64 cubHeld = pBuf->TellPut();
		int64 cubMore = std::min< int64 >( cubMax, std::max< int64 >( { cubHeld, int64( cubGuess ), k_cubLeastRoom } ) );
		if ( !pBuf->EnsureCapacity( std::min< int64 >( cubHeld + cubMore, INT32_MAX ) ) )
			return false;
	}
	uint32 cubRoom = std::min( CubRoom( pBuf ), cubMax );
	stream.SetOutput( cubRoom > 0 ? PubAt( pBuf, pBuf->TellPut() ) : NULL, cubRoom );
	return true;
}

// Runs inflate or deflate once, and moves the buffer's put position behind the output.
static int RunIntoBuffer( int ( *pfnRun )( z_stream *, int ), CZlibStream &stream, int nFlush, CUtlBuffer *pBuf )
{
	uint32 cubRoom = stream.avail_out;
	int nStatus = pfnRun( &stream, nFlush );
	pBuf->SeekPut( CUtlBuffer::SEEK_CURRENT, cubRoom - stream.avail_out );
	return nStatus;
}

static bool BPutWhole( CUtlBuffer *pBuf, const void *pv, uint32 cub )
{
	if ( cub > INT32_MAX || !pBuf->CheckPut( cub ) )
		return false;
	pBuf->Put( pv, cub );
	return true;
}

static bool BCanDeflate( const void *pSrc, uint32 cubSrc, uint32 nLevel )
{
	return nLevel <= k_nLevelMax && ( pSrc || cubSrc == 0 );
}

static EResult EDeflate( const void *pSrc, uint32 cubSrc, CUtlBuffer *pBuf, uint32 nLevel, int nWindowBits )
{
	if ( !BCanDeflate( pSrc, cubSrc, nLevel ) )
		return k_EResultInvalidParameter;
	CDeflateStream stream( nLevel, nWindowBits );
	if ( !stream.BIsReady() )
		return k_EResultFail;

	stream.SetInput( pSrc, cubSrc );
	int nStatus = Z_OK;
	while ( nStatus == Z_OK )
	{
		if ( !BOfferRoom( stream, pBuf, cubSrc / 2, INT32_MAX ) || stream.avail_out == 0 )
			return k_EResultFail;
		nStatus = RunIntoBuffer( deflate, stream, Z_FINISH, pBuf );
	}
	return nStatus == Z_STREAM_END ? k_EResultOK : k_EResultFail;
}

EResult ECompressDeflateRaw( const void *pSrc, uint32 cubSrc, CUtlBuffer *pBuf, uint32 nLevel )
{
	return EDeflate( pSrc, cubSrc, pBuf, nLevel, k_nZlibWindowRaw );
}

EResult ECompressDeflateZlib( const void *pSrc, uint32 cubSrc, CUtlBuffer *pBuf, uint32 nLevel )
{
	return EDeflate( pSrc, cubSrc, pBuf, nLevel, k_nZlibWindowWrapped );
}

EResult ECompressGzip( const void *pSrc, uint32 cubSrc, CUtlBuffer *pBuf, uint32 nLevel )
{
	if ( !BCanDeflate( pSrc, cubSrc, nLevel ) )
		return k_EResultInvalidParameter;
	if ( !BPutWhole( pBuf, k_rgubGzipHeader, sizeof( k_rgubGzipHeader ) ) )
		return k_EResultFail;
	if ( EResult eResult = ECompressDeflateRaw( pSrc, cubSrc, pBuf, nLevel ); eResult != k_EResultOK )
		return eResult;

	GzipTrailer_t trailer = { CRC32_ProcessSingleBuffer( pSrc, cubSrc ), cubSrc };
	return BPutWhole( pBuf, &trailer, sizeof( trailer ) ) ? k_EResultOK : k_EResultFail;
}

EResult ECompressionNotSupported()
{
	Assert( 0 );
	return k_EResultFail;
}

// Checks whether a stream that has used all its room is at its end, by offering one more byte. The remaining input does not tell,
// because the decompressor may still hold some bits.
static EResult EProbeForEnd( CInflateStream &stream )
{
	uint8 ubSpare;
	stream.SetOutput( &ubSpare, sizeof( ubSpare ) );
	int nStatus = inflate( &stream, Z_NO_FLUSH );
	if ( stream.avail_out == 0 )
		return k_EResultLimitExceeded;
	return nStatus == Z_STREAM_END ? k_EResultOK : k_EResultFail;
}

// Decompresses raw deflate data, for all formats. Afterwards, input contains the bytes behind that data.
static EResult EInflate( std::span< const uint8 > &input, CUtlBuffer *pBuf, uint32 cubMaxOut )
{
	CInflateStream stream;
	if ( !stream.BIsReady() )
		return k_EResultFail;
	stream.SetInput( input.data(), input.size() );

	// Enough for most content, and limited by the size of the input that is really there.
	constexpr uint32 k_cubGuessMax = 16 << 20;
	const uint64 cubGuess = std::min< uint64 >( uint64( input.size() ) * 4, k_cubGuessMax );

	int nStatus = Z_OK;
	while ( nStatus == Z_OK )
	{
		if ( !BOfferRoom( stream, pBuf, cubGuess, cubMaxOut - stream.total_out ) )
			return k_EResultFail;
		if ( stream.avail_out == 0 )
			break;
		nStatus = RunIntoBuffer( inflate, stream, Z_NO_FLUSH, pBuf );
	}

	EResult eResult = nStatus == Z_STREAM_END ? k_EResultOK : k_EResultFail;
	if ( nStatus == Z_OK )
		eResult = EProbeForEnd( stream );
	input = input.last( stream.avail_in );
	return eResult;
}

// Decompresses content with a known size and CRC. If they do not match, returns k_EResultDataCorrupted.
static EResult EInflateStated( std::span< const uint8 > input, CUtlBuffer *pBuf, uint32 cubStated, uint32 unCRC )
{
	int iStart = pBuf->TellPut();
	EResult eResult = EInflate( input, pBuf, cubStated );
	bool bHasStatedSize = uint32( pBuf->TellPut() - iStart ) == cubStated;
	if ( eResult == k_EResultLimitExceeded && bHasStatedSize )
		return k_EResultDataCorrupted;
	if ( eResult != k_EResultOK )
		return eResult;
	bool bAgrees = bHasStatedSize && CRC32_ProcessSingleBuffer( PubAt( pBuf, iStart ), cubStated ) == unCRC;
	return bAgrees ? k_EResultOK : k_EResultDataCorrupted;
}

static EResult ECheckInflateArguments( const void *pSrc, uint32 cubSrc, uint32 cubMaxOut )
{
	if ( !pSrc && cubSrc > 0 )
		return k_EResultInvalidParameter;
	return cubMaxOut > 0 ? k_EResultOK : k_EResultLimitExceeded;
}

EResult EInflateRawToBuffer( const void *pSrc, uint32 cubSrc, CUtlBuffer *pBuf, uint32 cubMaxOut )
{
	if ( EResult eResult = ECheckInflateArguments( pSrc, cubSrc, cubMaxOut ); eResult != k_EResultOK )
		return eResult;
	std::span input( static_cast< const uint8 * >( pSrc ), cubSrc );
	return EInflate( input, pBuf, cubMaxOut );
}

bool BBeginsLikeZlibStream( const uint8 *pubData, uint32 cubData )
{
	return cubData >= 2 && ( pubData[0] << 8 | pubData[1] ) % 31 == 0 && ( pubData[0] & 0x0F ) == Z_DEFLATED;
}

// Header and trailer are checked here because zlib has one error code for a wrong checksum and for malformed data.
EResult EInflateZlibToBufferLimited( const void *pSrc, uint32 cubSrc, CUtlBuffer *pBuf, uint32 cubMaxOut )
{
	constexpr uint8 k_ubFlagPresetDictionary = 0x20;
	if ( EResult eResult = ECheckInflateArguments( pSrc, cubSrc, cubMaxOut ); eResult != k_EResultOK )
		return eResult;

	std::span input( static_cast< const uint8 * >( pSrc ), cubSrc );
	if ( !BBeginsLikeZlibStream( input.data(), cubSrc ) )
		return k_EResultFail;
	int nWindowBits = ( input[0] >> 4 ) + 8;
	if ( nWindowBits > MAX_WBITS || ( input[1] & k_ubFlagPresetDictionary ) )
		return k_EResultFail;

	int iStart = pBuf->TellPut();
	input = input.subspan( 2 );
	if ( EResult eResult = EInflate( input, pBuf, cubMaxOut ); eResult != k_EResultOK )
		return eResult;

	uint32 unStated;
	if ( input.size() < sizeof( unStated ) )
		return k_EResultFail;
	memcpy( &unStated, input.data(), sizeof( unStated ) );
	uint32 unAdler = adler32( 1, PubAt( pBuf, iStart ), pBuf->TellPut() - iStart );
	return unAdler == be32toh( unStated ) ? k_EResultOK : k_EResultDataCorrupted;
}

EResult EInflateZlibToBuffer( const void *pSrc, uint32 cubSrc, CUtlBuffer *pBuf )
{
	return EInflateZlibToBufferLimited( pSrc, cubSrc, pBuf, k_cubDecompressMax );
}

bool BParseGzipHeader( const uint8 *pData, uint32 cubData, uint32 *pcubHeader, uint32 *pcubUncompressed, uint32 *pCRC )
{
	constexpr uint32 k_iFlags = 3;
	constexpr uint8 k_ubFlagHeaderCRC = 0x02;
	constexpr uint8 k_ubFlagExtra = 0x04;
	constexpr uint8 k_ubFlagName = 0x08;
	constexpr uint8 k_ubFlagComment = 0x10;
	constexpr uint8 k_ubFlagsReserved = 0xE0;

	GzipTrailer_t trailer;
	if ( !pData || cubData < sizeof( k_rgubGzipHeader ) + sizeof( trailer ) )
		return false;
	const uint8 ubFlags = pData[k_iFlags];
	if ( memcmp( pData, k_rgubGzipHeader, k_iFlags ) != 0 || ( ubFlags & k_ubFlagsReserved ) )
		return false;

	// If a field goes beyond the data, the header's end is then too large, and later fields only make it larger. So one check at
	// the end is enough.
	const uint32 iTrailer = cubData - sizeof( trailer );
	uint64 cubHeader = sizeof( k_rgubGzipHeader );
	if ( ubFlags & k_ubFlagExtra )
		cubHeader += 2 + ( pData[cubHeader] | pData[cubHeader + 1] << 8 );
	for ( uint8 ubTextFlag : { k_ubFlagName, k_ubFlagComment } )
	{
		if ( ( ubFlags & ubTextFlag ) && cubHeader <= iTrailer )
			cubHeader += strnlen( reinterpret_cast< const char * >( pData + cubHeader ), iTrailer - cubHeader ) + 1;
	}
	if ( ubFlags & k_ubFlagHeaderCRC )
		cubHeader += 2;
	if ( cubHeader > iTrailer )
		return false;

	memcpy( &trailer, pData + iTrailer, sizeof( trailer ) );
	if ( pcubHeader )
		*pcubHeader = cubHeader;
	if ( pcubUncompressed )
		*pcubUncompressed = trailer.m_cubContent;
	if ( pCRC )
		*pCRC = trailer.m_unCRC;
	return true;
}

EResult EGunzipToBuffer( const void *pSrc, uint32 cubSrc, CUtlBuffer *pBuf, uint32 cubMaxOut )
{
	std::span input( static_cast< const uint8 * >( pSrc ), cubSrc );
	uint32 cubHeader, cubContent, unCRC;
	if ( !BParseGzipHeader( input.data(), cubSrc, &cubHeader, &cubContent, &unCRC ) )
		return k_EResultFail;
	if ( cubContent > cubMaxOut )
		return k_EResultLimitExceeded;
	if ( cubContent == 0 )
		return k_EResultDataCorrupted;
	return EInflateStated( input.subspan( cubHeader ), pBuf, cubContent, unCRC );
}

bool BIsEmptyGzip( const void *pSrc, uint32 cubSrc )
{
	std::span input( static_cast< const uint8 * >( pSrc ), cubSrc );
	uint32 cubHeader, cubContent, unCRC;
	CUtlBuffer bufUnused;
	return BParseGzipHeader( input.data(), cubSrc, &cubHeader, &cubContent, &unCRC ) && cubContent == 0 &&
		EInflateStated( input.subspan( cubHeader ), &bufUnused, 0, unCRC ) == k_EResultOK;
}

// The first entry of an archive in memory. Its data is NULL when the local header is damaged or the data cut off.
struct FirstMember_t
{
	ZipMemberFields_t m_fields;
	const uint8 *m_pubData = NULL;
};

static bool BFindFirstMember( const void *pSrc, uint32 cubSrc, FirstMember_t *pMember )
{
	ZipSource_t source;
	ZipDirectory_t directory( source );
	if ( source.Open( pSrc, cubSrc, k_EZipSourceMemory ) != k_EZipResultOK || !directory.BOpen() || !directory.GetEntry() )
		return false;

	ZipMemberPlace_t place;
	pMember->m_fields = directory.GetEntry()->m_member;
	if ( directory.CheckLocalHeader( &place ) == k_EZipStatusOK )
		pMember->m_pubData = source.Peek( place.m_ulData, pMember->m_fields.m_cubCompressed );
	return true;
}

static EResult EUnzipMember( const FirstMember_t &member, CUtlBuffer *pBuf )
{
	const ZipMemberFields_t &fields = member.m_fields;
	if ( fields.m_usMethod == k_usZipMethodDeflate )
		return EInflateStated( { member.m_pubData, fields.m_cubCompressed }, pBuf, fields.m_cubUncompressed, fields.m_unCRC );

	uint32 cub = fields.m_cubCompressed;
	if ( cub != fields.m_cubUncompressed || CRC32_ProcessSingleBuffer( member.m_pubData, cub ) != fields.m_unCRC )
		return k_EResultDataCorrupted;
	if ( cub > CubRoom( pBuf ) && !pBuf->IsGrowable() )
		return k_EResultLimitExceeded;
	return BPutWhole( pBuf, member.m_pubData, cub ) ? k_EResultOK : k_EResultFail;
}

EResult EUnzipFirstMemberToBuffer( const void *pSrc, uint32 cubSrc, CUtlBuffer *pBuf, uint32 cubMaxOut )
{
	FirstMember_t member;
	if ( !BFindFirstMember( pSrc, cubSrc, &member ) )
		return k_EResultFail;

	// In an archive, a size with all bits set means 4 GiB or more.
	uint32 cubContent = member.m_fields.m_cubUncompressed;
	if ( cubContent > cubMaxOut || cubContent == UINT32_MAX )
		return k_EResultLimitExceeded;
	if ( !member.m_pubData )
		return k_EResultFail;

	int iStart = pBuf->TellPut();
	EResult eResult = EUnzipMember( member, pBuf );
	if ( eResult != k_EResultOK )
		pBuf->SeekPut( CUtlBuffer::SEEK_HEAD, iStart );
	return eResult == k_EResultDataCorrupted ? k_EResultFail : eResult;
}

bool BConvertZipToGzip( const void *pSrc, uint32 cubSrc, CUtlBuffer *pBuf )
{
	FirstMember_t member;
	if ( !BFindFirstMember( pSrc, cubSrc, &member ) || !member.m_pubData || member.m_fields.m_usMethod != k_usZipMethodDeflate )
		return false;

	GzipTrailer_t trailer = { member.m_fields.m_unCRC, member.m_fields.m_cubUncompressed };
	return BPutWhole( pBuf, k_rgubGzipHeader, sizeof( k_rgubGzipHeader ) ) &&
		BPutWhole( pBuf, member.m_pubData, member.m_fields.m_cubCompressed ) && BPutWhole( pBuf, &trailer, sizeof( trailer ) );
}

// The records before and behind the data in an archive with one member. They contain no time, so equal content gives equal
// archives.
struct SingleMemberHead_t
{
	ZipLocalHeader_t m_header;
	char m_chName = 'z';
};

struct SingleMemberTail_t
{
	ZipDirectoryEntry_t m_entry;
	char m_chName = 'z';
	ZipEndRecord_t m_end;
};
static_assert( sizeof( SingleMemberHead_t ) == 31 && sizeof( SingleMemberTail_t ) == 69 );

static void FrameSingleMember( uint8 *pubArchive, uint32 cubCompressed, uint32 cubContent, uint32 unCRC )
{
	SingleMemberHead_t head;
	head.m_header.m_member = { .m_usMethod = k_usZipMethodDeflate,
		.m_unCRC = unCRC,
		.m_cubCompressed = cubCompressed,
		.m_cubUncompressed = cubContent,
		.m_cubName = sizeof( head.m_chName ) };

	SingleMemberTail_t tail;
	tail.m_entry.m_member = head.m_header.m_member;
	tail.m_end = { .m_cEntriesOnThisDisk = 1,
		.m_cEntries = 1,
		.m_cubDirectory = sizeof( tail.m_entry ) + sizeof( tail.m_chName ),
		.m_unDirectoryOffset = uint32( sizeof( head ) + cubCompressed ) };

	memcpy( pubArchive, &head, sizeof( head ) );
	memcpy( pubArchive + sizeof( head ) + cubCompressed, &tail, sizeof( tail ) );
}

static void *FailCompression( const char *pchReport )
{
	AssertMsg( false, "%s", pchReport );
	return NULL;
}

void *CompressToZipArchiveInMemory( const void *pSrc, uint32 cubSrc, void *pDest, uint32 cubDest, uint32 *pcubWritten )
{
	CDeflateStream stream( k_nLevelOfArchives, k_nZlibWindowRaw );
	if ( !stream.BIsReady() )
		return FailCompression( "compression failed in mz_zip_writer_init_heap" );

	uint8 *pubArchive = static_cast< uint8 * >( pDest );
	stream.SetInput( pSrc, cubSrc );
	if ( pubArchive && cubDest > sizeof( SingleMemberHead_t ) )
		stream.SetOutput( pubArchive + sizeof( SingleMemberHead_t ), cubDest - sizeof( SingleMemberHead_t ) );
	if ( deflate( &stream, Z_FINISH ) != Z_STREAM_END )
		return FailCompression( "compression failed in mz_zip_writer_add_mem" );
	if ( stream.avail_out < sizeof( SingleMemberTail_t ) )
		return FailCompression( "compression failed in mz_zip_writer_finalize_heap_archive" );

	uint32 cubArchive = sizeof( SingleMemberHead_t ) + stream.total_out + sizeof( SingleMemberTail_t );
	if ( cubArchive == UINT32_MAX )
		return FailCompression( "compression failed, wrote more than 4GB" );

	FrameSingleMember( pubArchive, stream.total_out, cubSrc, CRC32_ProcessSingleBuffer( pSrc, cubSrc ) );
	if ( pcubWritten )
		*pcubWritten = cubArchive;
	return pDest;
}

int CubZipArchiveRoom( uint32 cubSrc )
{
	return std::clamp< int64 >( int64( cubSrc ) + cubSrc / 1000 + 1024, 2048, INT32_MAX );
}

void *CompressToZipArchiveUtlMemory( const void *pSrc, uint32 cubSrc, CUtlMemory< uint8 > &mem, uint32 *pcubWritten )
{
	// Memory that cannot grow may still hold the archive.
	mem.BTryEnsureCapacity( CubZipArchiveRoom( cubSrc ) );
	return CompressToZipArchiveInMemory( pSrc, cubSrc, mem.Base(), mem.NumAllocated(), pcubWritten );
}

/*
 * Builds a ZIP archive member by member, in a block of memory or straight into a file. Add opens a
 * source as a CZipMemberInput, describes it in a ZipMemberRecord_t, and has WriteMember put out a
 * provisional header, the stored or deflated data, and then the final header over the first. The
 * record joins m_vecMembers only when all of that worked, so the directory that End writes lists
 * complete members. Output goes through BWriteAt, which advances m_cubWritten, the position for
 * the next data. Create must come first, and the first GetMemory or Close ends the archive for
 * good.
 */
#include "common/zip/zipwriter.h"

#include "common/zip/zipdeflate.h"
#include "common/zip/zipformat.h"
#include "common/zip/ziphandle.h"
#include "core0/strtools.h"
#include "core1/checksum_crc.h"
#include "core1/pathmatch.h"
#include "core1/utlmemory.h"

#include <algorithm>
#include <errno.h>
#include <fcntl.h>
#include <optional>
#include <string.h>
#include <string>
#include <sys/stat.h>
#include <unistd.h>
#include <vector>

static constexpr uint16 k_usVersionMadeBy = 0x0B17;
static constexpr int k_nDeflateLevel = 8;

// The limit of sizes and offsets. They have 32 bits, and 0xFFFFFFFF has a special meaning.
static constexpr uint64 k_cubFieldMax = UINT32_MAX - 1;
static constexpr size_t k_cMembersMax = UINT16_MAX;

// The extra record with a member's times. The directory has only the first of them.
#pragma pack( push, 1 )
struct ZipExtraTimes_t
{
	ZipExtraHeader_t m_header = { k_usZipExtraTimes };
	uint8 m_ubFlags = k_ubZipTimeModify | k_ubZipTimeAccess | k_ubZipTimeCreate;
	uint32 m_unModify = 0;
	uint32 m_unAccess = 0;
	uint32 m_unChange = 0;
};
#pragma pack( pop )
// 4 bytes of header, 1 of flags and three times of 4 bytes. Directory entries take the first 9
// bytes, up to m_unAccess, so the order of the fields matters.
static_assert( sizeof( ZipExtraTimes_t ) == 17 );

// The data of a member that the directory needs.
struct ZipMemberRecord_t
{
	ZipDirectoryEntry_t m_entry;
	std::string m_sName;
	ZipExtraTimes_t m_times;
};

// Reads the data of one member, and calculates its size and CRC.
class CZipMemberInput
{
public:
	CZipMemberInput() { CRC32_Init( &m_crc ); }
	~CZipMemberInput();
	CZipMemberInput( const CZipMemberInput & ) = delete;
	CZipMemberInput &operator=( const CZipMemberInput & ) = delete;

	EZipResult Open( const void *pvSource, uint32 cubSource, uint32 eSource );
	const struct stat &GetStatus() const { return m_status; }

	// Returns 0 at the end, and -1 after a failure.
	int32 Read( uint8 *pubDest, uint32 cubDest );

	bool BFailed() const { return m_bFailed; }
	uint64 CubRead() const { return m_cubRead; }
	CRC32_t GetCRC() const;

private:
	EZipResult OpenMemory( const void *pv, uint32 cub );
	EZipResult OpenDescriptor( int fd );

	const uint8 *m_pubMemory = NULL;
	int m_fd = -1;
	// True only for a file opened by name. A caller's descriptor stays open after the member is
	// added.
	bool m_bOwnsDescriptor = false;
	struct stat m_status = {};
	uint64 m_cubRead = 0;
	CRC32_t m_crc;
	bool m_bFailed = false;
};

CZipMemberInput::~CZipMemberInput()
{
	if ( m_bOwnsDescriptor )
		close( m_fd );
}

EZipResult CZipMemberInput::Open( const void *pvSource, uint32 cubSource, uint32 eSource )
{
	if ( eSource == k_EZipSourceFolder )
		return k_EZipResultFailed;
	if ( !pvSource )
		return k_EZipResultArgs;

	switch ( eSource )
	{
	case k_EZipSourceMemory:
		return OpenMemory( pvSource, cubSource );

	case k_EZipSourceDescriptor:
		return ZipDescriptorFromPv( pvSource ) == -1 ? k_EZipResultArgs : OpenDescriptor( ZipDescriptorFromPv( pvSource ) );

	case k_EZipSourceFileName:
		m_fd = PathMatchOpen( static_cast< const char * >( pvSource ), O_RDONLY | O_CLOEXEC );
		// Set before OpenDescriptor tries fstat, so that the destructor closes the file even if
		// Open fails.
		m_bOwnsDescriptor = m_fd >= 0;
		return m_bOwnsDescriptor ? OpenDescriptor( m_fd ) : k_EZipResultNoFile;

	default:
		return k_EZipResultArgs;
	}
}

// Treats memory like a regular file that was written just now.
EZipResult CZipMemberInput::OpenMemory( const void *pv, uint32 cub )
{
	if ( cub == 0 )
		return k_EZipResultArgs;
	m_pubMemory = static_cast< const uint8 * >( pv );
	m_status.st_size = cub;
	m_status.st_mode = S_IFREG | S_IRUSR | S_IWUSR;
	m_status.st_atime = m_status.st_mtime = m_status.st_ctime = time( NULL );
	return k_EZipResultOK;
}

EZipResult CZipMemberInput::OpenDescriptor( int fd )
{
	m_fd = fd;
	if ( fstat( fd, &m_status ) != 0 )
		return k_EZipResultNoFile;
	// A caller's descriptor is not duplicated, so its position moves for the caller too.
	lseek( fd, 0, SEEK_SET );  // fails for a pipe, which is then read from its current position
	return k_EZipResultOK;
}

int32 CZipMemberInput::Read( uint8 *pubDest, uint32 cubDest )
{
	int32 cub;
	if ( m_pubMemory )
	{
		// A block of 40,000 bytes, read with a buffer of 16,384, gives 16,384, 16,384 and 7,232
		// bytes, and then 0 for the end.
		cub = std::min< uint64 >( cubDest, m_status.st_size - m_cubRead );
		memcpy( pubDest, m_pubMemory + m_cubRead, cub );
	}
	else
	{
		cub = TEMP_FAILURE_RETRY( read( m_fd, pubDest, cubDest ) );
	}

	// A failure sticks: later calls return -1 too, and the CRC and the count stay as they were.
	// WriteMember relies on this when it asks BFailed after the data.
	m_bFailed |= cub < 0;
	if ( m_bFailed )
		return -1;
	CRC32_ProcessBuffer( &m_crc, pubDest, cub );
	m_cubRead += cub;
	return cub;
}

CRC32_t CZipMemberInput::GetCRC() const
{
	CRC32_t crc = m_crc;
	CRC32_Final( &crc );
	return crc;
}

class CZipWriter
{
public:
	EZipResult Create( void *pvTarget, uint32 cubTarget, uint32 eTarget );
	EZipResult Add( const char *pchName, const void *pvSource, uint32 cubSource, uint32 eSource );
	EZipResult GetMemory( void **ppvData, uint32 *pcubData );
	EZipResult Close();

private:
	EZipResult CreateInMemory( void *pvTarget, uint32 cubTarget );
	bool BWriteAt( uint64 ulPosition, const void *pv, uint32 cub );
	bool BAppend( const void *pv, uint32 cub ) { return BWriteAt( m_cubWritten, pv, cub ); }

	EZipResult WriteMember( ZipMemberRecord_t &member, CZipMemberInput &input );
	EZipResult AppendData( const uint8 *pub, uint32 cub );
	EZipResult Store( CZipMemberInput &input );
	EZipResult Deflate( CZipMemberInput &input, uint16 *pusFlags );

	EZipResult End();
	EZipResult WriteCentralDirectory();

	// The output: either memory or a file.
	CUtlMemory< uint8 > m_memory;
	int m_fd = -1;

	uint64 m_cubWritten = 0;
	// Set when a write did not fit, and never cleared. Add then refuses members, but End still
	// tries to write the directory of the complete ones.
	bool m_bMemoryRanFull = false;
	std::vector< ZipMemberRecord_t > m_vecMembers;
	std::optional< EZipResult > m_eEndResult;  // the result of writing the directory, after it was tried
	uint8 m_rgubBuffer[16384];
};

bool BIsPrecompressedName( const char *pchName )
{
	static constexpr const char *k_rgpchEndings[] = { ".Z", ".zip", ".zoo", ".arc", ".lzh", ".arj", ".gz", ".tgz" };
	// Only the text from the last dot counts, in upper or lower case: "a.tar.GZ" matches ".gz",
	// but "a.gz.txt" does not match. A name without a dot gives NULL and thus false.
	const char *pchEnding = strrchr( pchName, '.' );
	return pchEnding &&
		std::ranges::any_of( k_rgpchEndings, [&]( const char *pch ) { return Q_stricmp( pchEnding, pch ) == 0; } );
}

// The archive has only permissions of the owner. The owner gets each permission that anybody has.
static uint32 ExternalAttributesFromMode( mode_t mode )
{
	// Reading is granted in any case. For a regular file with mode 0464, the group's write
	// permission gives the owner 0600. With S_IFREG that is 0x8180, and the shift makes it
	// 0x81800000, because ZIP keeps Unix modes in the upper 16 bits.
	uint32 unMode = ( S_ISDIR( mode ) ? S_IFDIR : S_IFREG ) | S_IRUSR;
	if ( mode & ( S_IWUSR | S_IWGRP | S_IWOTH ) )
		unMode |= S_IWUSR;
	if ( mode & ( S_IXUSR | S_IXGRP | S_IXOTH ) )
		unMode |= S_IXUSR;
	return unMode << 16;
}

static ZipMemberRecord_t DescribeMember( const char *pchName, const struct stat &status )
{
	ZipMemberRecord_t member;
	member.m_sName = pchName;
	std::ranges::replace( member.m_sName, '\\', '/' );
	member.m_times.m_unModify = status.st_mtime;
	member.m_times.m_unAccess = status.st_atime;
	member.m_times.m_unChange = status.st_ctime;

	ZipDirectoryEntry_t &entry = member.m_entry;
	entry.m_usVersionMadeBy = k_usVersionMadeBy;
	entry.m_unExternalAttributes = ExternalAttributesFromMode( status.st_mode );
	entry.m_member.m_usMethod = BIsPrecompressedName( pchName ) ? k_usZipMethodStored : k_usZipMethodDeflate;
	entry.m_member.m_unDosTime = DosTimeFromTime( status.st_mtime );
	entry.m_member.m_cubName = member.m_sName.size();
	return member;
}

// Returns a local header or directory entry, followed by the member's name and the first cubExtra bytes of its times.
template < class THeader >
static std::string SerializeHeader( THeader header, const ZipMemberRecord_t &member, uint16 cubExtra )
{
	// The header and the times are copies, so the record stays unchanged and can be serialized
	// again. The size in an extra record leaves out the record's own header: 17 bytes give 13, and
	// the directory's 9 give 5.
	ZipExtraTimes_t times = member.m_times;
	times.m_header.m_cubData = cubExtra - sizeof( times.m_header );
	header.m_member.m_cubExtra = cubExtra;
	return std::string( reinterpret_cast< const char * >( &header ), sizeof( header ) )
		.append( member.m_sName )
		.append( reinterpret_cast< const char * >( &times ), cubExtra );
}

static std::string SerializeLocalHeader( const ZipMemberRecord_t &member )
{
	return SerializeHeader( ZipLocalHeader_t{ .m_member = member.m_entry.m_member }, member, sizeof( ZipExtraTimes_t ) );
}

static std::string SerializeDirectoryEntry( const ZipMemberRecord_t &member )
{
	return SerializeHeader( member.m_entry, member, offsetof( ZipExtraTimes_t, m_unAccess ) );
}

EZipResult CZipWriter::Create( void *pvTarget, uint32 cubTarget, uint32 eTarget )
{
	if ( m_memory.Base() || m_fd >= 0 )
		return k_EZipResultNotInited;
	if ( eTarget == k_EZipSourceMemory )
		return CreateInMemory( pvTarget, cubTarget );
	if ( eTarget != k_EZipSourceFileName )
		return k_EZipResultArgs;

	if ( pvTarget )
		m_fd = PathMatchOpen( static_cast< const char * >( pvTarget ), O_RDWR | O_CREAT | O_TRUNC | O_CLOEXEC, 0666 );
	return m_fd >= 0 ? k_EZipResultOK : k_EZipResultNoFile;
}

EZipResult CZipWriter::CreateInMemory( void *pvTarget, uint32 cubTarget )
{
	if ( cubTarget == 0 )
		return k_EZipResultMemorySize;
	if ( pvTarget )
	{
		// A larger buffer from the caller is used only up to INT32_MAX bytes. Where the writer has
		// to allocate the memory itself, such a size is refused instead.
		m_memory.SetExternalBuffer( pvTarget, std::min< uint32 >( cubTarget, INT32_MAX ) );
		return k_EZipResultOK;
	}

	if ( cubTarget > INT32_MAX || !m_memory.BTryEnsureCapacity( cubTarget ) )
		return k_EZipResultNoMemory;
	memset( m_memory.Base(), 0, cubTarget );
	return k_EZipResultOK;
}

// After a failed write to a file, m_cubWritten includes the bytes that were written. The next data must come after them, so that
// the end record is at the end of the file.
bool CZipWriter::BWriteAt( uint64 ulPosition, const void *pv, uint32 cub )
{
	int64 cubDone = cub;
	if ( m_fd >= 0 )
	{
		// An error counts as 0 bytes written. A short write is not continued; it leaves cubDone
		// below cub, which makes the call fail.
		cubDone = std::max< int64 >( TEMP_FAILURE_RETRY( pwrite( m_fd, pv, cub, ulPosition ) ), 0 );
	}
	else if ( ulPosition + cub < uint32( m_memory.NumAllocated() ) )
	{
		// The last byte of the memory is never used. With 100 bytes allocated, 9 bytes at position
		// 90 end at 99 and fit; 10 bytes would end at 100 and are refused.
		memcpy( m_memory.Base() + ulPosition, pv, cub );
	}
	else
	{
		m_bMemoryRanFull = true;
		return false;
	}
	// The maximum keeps the end in place when a header is rewritten: 60 bytes at position 0 leave
	// an m_cubWritten of 5,000 as it is.
	m_cubWritten = std::max( m_cubWritten, ulPosition + cubDone );
	return cubDone == cub;
}

EZipResult CZipWriter::AppendData( const uint8 *pub, uint32 cub )
{
	if ( m_cubWritten + cub > k_cubFieldMax )
		return k_EZipResultFailed;
	if ( BAppend( pub, cub ) )
		return k_EZipResultOK;
	return m_bMemoryRanFull ? k_EZipResultMemorySize : k_EZipResultWrite;
}

EZipResult CZipWriter::Store( CZipMemberInput &input )
{
	// The loop ends at 0 and at -1 alike. WriteMember tells the two apart with BFailed.
	for ( int32 cub; ( cub = input.Read( m_rgubBuffer, sizeof( m_rgubBuffer ) ) ) > 0; )
	{
		if ( EZipResult eResult = AppendData( m_rgubBuffer, cub ); eResult != k_EZipResultOK )
			return eResult;
	}
	return k_EZipResultOK;
}

EZipResult CZipWriter::Deflate( CZipMemberInput &input, uint16 *pusFlags )
{
	struct Ends_t
	{
		CZipMemberInput &m_input;
		CZipWriter &m_writer;
		EZipResult m_eResult;
	} ends = { input, *this, k_EZipResultOK };

	auto Read = []( void *pvEnds, uint8 *pub, uint32 cub ) {
		return static_cast< Ends_t * >( pvEnds )->m_input.Read( pub, cub );
	};
	auto Flush = []( void *pvEnds, const uint8 *pub, uint32 *pcub ) {
		Ends_t *pEnds = static_cast< Ends_t * >( pvEnds );
		pEnds->m_eResult = pEnds->m_writer.AppendData( pub, *pcub );
		// Flush returns nothing, so a count left above 0 is the only sign it gives that the data
		// was not taken.
		if ( pEnds->m_eResult == k_EZipResultOK )
			*pcub = 0;
	};

	DeflateState_t state = { Read, Flush, &ends, k_nDeflateLevel, m_rgubBuffer };
	state.Compress( pusFlags );
	return state.m_pchError ? k_EZipResultFlate : ends.m_eResult;
}

// Writes the local header twice: first to reserve the space, and again when the CRC and the sizes are known.
EZipResult CZipWriter::WriteMember( ZipMemberRecord_t &member, CZipMemberInput &input )
{
	ZipMemberFields_t &fields = member.m_entry.m_member;
	// The CRC and the sizes are still unknown here. The final header replaces this flag with those
	// that Deflate reports, or with 0 for a stored member.
	fields.m_usFlags = k_usZipFlagSizesFollowData;
	std::string sHeader = SerializeLocalHeader( member );

	const uint64 ulHeader = m_cubWritten;
	const uint64 ulData = ulHeader + sHeader.size();
	if ( ulData > k_cubFieldMax )
		return k_EZipResultFailed;
	if ( !BAppend( sHeader.data(), sHeader.size() ) )
		return k_EZipResultWrite;

	uint16 usFlags = 0;
	EZipResult eResult = fields.m_usMethod == k_usZipMethodDeflate ? Deflate( input, &usFlags ) : Store( input );
	if ( eResult != k_EZipResultOK )
		return eResult;
	if ( input.BFailed() )
		return k_EZipResultRead;
	// The check of st_size in Add is not enough, because a pipe has no size in advance and a file
	// may grow while it is read.
	if ( input.CubRead() > k_cubFieldMax )
		return k_EZipResultFailed;

	member.m_entry.m_unLocalHeaderOffset = ulHeader;
	fields.m_usFlags = usFlags;
	fields.m_unCRC = input.GetCRC();
	fields.m_cubCompressed = m_cubWritten - ulData;
	fields.m_cubUncompressed = input.CubRead();
	// Only fields of fixed size have changed, so this header is exactly as long as the first and
	// cannot reach into the data. For "a.txt", both have 5 bytes of name and 17 of times after the
	// fixed part.
	sHeader = SerializeLocalHeader( member );
	return BWriteAt( ulHeader, sHeader.data(), sHeader.size() ) ? k_EZipResultOK : k_EZipResultWrite;
}

EZipResult CZipWriter::Add( const char *pchName, const void *pvSource, uint32 cubSource, uint32 eSource )
{
	if ( m_bMemoryRanFull )
		return k_EZipResultFailed;
	if ( m_eEndResult )
		return k_EZipResultEnded;
	if ( !pchName || !*pchName || strlen( pchName ) >= k_cchZipPathMax )
		return k_EZipResultArgs;

	CZipMemberInput input;
	if ( EZipResult eResult = input.Open( pvSource, cubSource, eSource ); eResult != k_EZipResultOK )
		return eResult;
	// Checked before anything is written, so a refused member leaves no bytes in the archive.
	if ( m_vecMembers.size() == k_cMembersMax || uint64( input.GetStatus().st_size ) > k_cubFieldMax )
		return k_EZipResultFailed;

	ZipMemberRecord_t member = DescribeMember( pchName, input.GetStatus() );
	EZipResult eResult = WriteMember( member, input );
	// After a failure, bytes that were already written stay in the archive, but no directory entry
	// leads to them.
	if ( eResult == k_EZipResultOK )
		m_vecMembers.push_back( std::move( member ) );
	return eResult;
}

EZipResult CZipWriter::WriteCentralDirectory()
{
	ZipEndRecord_t end;
	end.m_cEntries = end.m_cEntriesOnThisDisk = m_vecMembers.size();
	end.m_unDirectoryOffset = m_cubWritten;
	// This empties m_vecMembers, so the entries must be counted before it. The list is not needed
	// again, because End calls this only once.
	for ( const ZipMemberRecord_t &member : std::exchange( m_vecMembers, {} ) )
	{
		std::string sEntry = SerializeDirectoryEntry( member );
		if ( !BAppend( sEntry.data(), sEntry.size() ) )
			return k_EZipResultWrite;
	}
	end.m_cubDirectory = m_cubWritten - end.m_unDirectoryOffset;
	return BAppend( &end, sizeof( end ) ) ? k_EZipResultOK : k_EZipResultWrite;
}

EZipResult CZipWriter::End()
{
	// The directory is tried only once, even if that fails. A Close after GetMemory therefore
	// appends nothing and gets the stored result.
	if ( !m_eEndResult )
		m_eEndResult = WriteCentralDirectory();
	return *m_eEndResult;
}

EZipResult CZipWriter::GetMemory( void **ppvData, uint32 *pcubData )
{
	EZipResult eResult = End();
	// The outputs are set even if End failed. For an archive in a file, the pointer is NULL and
	// the result is k_EZipResultNotMemory at best, yet the archive is ended all the same.
	if ( ppvData )
		*ppvData = m_memory.Base();
	if ( pcubData )
		*pcubData = m_cubWritten;
	return eResult == k_EZipResultOK && !m_memory.Base() ? k_EZipResultNotMemory : eResult;
}

EZipResult CZipWriter::Close()
{
	// The directory is written through m_fd, so End must come before close. The exchange leaves
	// -1, so that a second call cannot close a descriptor number that has been reused since.
	EZipResult eResult = End();
	if ( m_fd >= 0 && close( std::exchange( m_fd, -1 ) ) != 0 )
		return k_EZipResultWrite;
	return eResult;
}

HZipArchive ZipWriterCreate( void *pvTarget, uint32 cubTarget, uint32 eTarget )
{
	// Loads the time zone into the C library. By convention, DOS times in ZIP files are local
	// times.
	tzset();
	return CZipWriterHandles::Create( [&]( CZipWriter &writer ) { return writer.Create( pvTarget, cubTarget, eTarget ); } );
}

EZipResult ZipWriterAdd( HZipArchive hArchive, const char *pchName, const void *pvSource, uint32 cubSource, uint32 eSource )
{
	return CZipWriterHandles::Call(
		hArchive, [&]( CZipWriter &writer ) { return writer.Add( pchName, pvSource, cubSource, eSource ); } );
}

EZipResult ZipWriterGetMemory( HZipArchive hArchive, void **ppvData, uint32 *pcubData )
{
	// Cleared first, so that the caller gets NULL and 0 even if the handle leads to no writer.
	if ( ppvData )
		*ppvData = NULL;
	if ( pcubData )
		*pcubData = 0;
	return CZipWriterHandles::Call( hArchive, [&]( CZipWriter &writer ) { return writer.GetMemory( ppvData, pcubData ); } );
}

EZipResult ZipWriterClose( HZipArchive hArchive )
{
	return CZipWriterHandles::Close( hArchive );
}

bool BIsZipWriterHandle( HZipArchive hArchive )
{
	return CZipWriterHandles::BIsOfKind( hArchive );
}

uint32 DescribeZipWriterResult( uint32 unResult, char *pchBuf, uint32 cubBuf )
{
	return CZipWriterHandles::Describe( unResult, pchBuf, cubBuf );
}

/*
 * Finds the central directory of a ZIP archive from its end, steps a cursor through the entries,
 * and streams the contents of one member at a time. BOpen comes first, because it stores the end
 * record and the prefix that later positions are computed from. OpenMember then checks the local
 * header of the entry under the cursor and creates a CZipMemberStream, which serves the reads
 * until CloseMember reports the CRC result. The cursor and the open member are separate state, so
 * moving the cursor does not disturb a member that is being read.
 */
#include "common/zip/zipdirectory.h"

#include "common/zip/zlibstream.h"
#include "core0/strtools.h"

#include <algorithm>
#include <new>
#include <optional>
#include <string.h>

// Reads the data of one member, and inflates it if it is compressed.
class CZipMemberStream
{
public:
	// Copies the fields but keeps a reference to the source, so the source must outlive the
	// stream. The copy lets the directory's cursor move on while the member is open.
	CZipMemberStream( const ZipSource_t &source, const ZipMemberFields_t &fields, const ZipMemberPlace_t &place, bool bCheckCRC )
		: m_source( source ), m_fields( fields ), m_unread( place ), m_cubCompressedLeft( fields.m_cubCompressed ),
		  m_bCheckCRC( bCheckCRC )
	{
		if ( fields.m_usMethod == k_usZipMethodDeflate )
			m_inflater.emplace();
	}

	bool BIsReady() const { return !m_inflater || m_inflater->BIsReady(); }
	uint32 Tell() const { return m_cubProduced; }
	bool BIsAtEnd() const { return m_cubProduced == m_fields.m_cubUncompressed; }
	// The CRC is compared only when all the contents were read, so a member that is closed early
	// does not count as damaged.
	bool BHasBadCRC() const { return m_bCheckCRC && BIsAtEnd() && m_unCRC != m_fields.m_unCRC; }

	int32 Read( void *pvDest, uint32 cubDest );
	int32 ReadLocalExtra( void *pvDest, uint32 cubDest );

private:
	int32 Copy( void *pvDest, uint32 cub );
	int32 Inflate( void *pvDest, uint32 cub );
	bool BRefillInflater();
	void Consume( uint32 cub );

	const ZipSource_t &m_source;
	const ZipMemberFields_t m_fields;
	ZipMemberPlace_t m_unread;  // the data and extra field that are not yet read
	// For a deflated member this counts what was not yet handed to zlib, so it can be 0 long
	// before the last output is produced.
	uint32 m_cubCompressedLeft;
	uint32 m_cubProduced = 0;
	const bool m_bCheckCRC;
	uint32 m_unCRC = 0;
	std::optional< CInflateStream > m_inflater;  // none for a stored member
	uint8 m_rgubInput[16384];
};

int32 CZipMemberStream::Read( void *pvDest, uint32 cubDest )
{
	// Stops at the listed size: with 60 of 100 bytes produced, a request for 64 gives 40.
	// m_cubProduced never passes the listed size, so the subtraction cannot wrap. INT32_MAX keeps
	// the count positive in the signed result.
	uint32 cubWanted = std::min< uint32 >( { cubDest, m_fields.m_cubUncompressed - m_cubProduced, INT32_MAX } );
	if ( cubWanted == 0 )
		return 0;
	if ( !pvDest )
		return k_EZipStatusBadParameter;

	int32 cubRead = m_inflater ? Inflate( pvDest, cubWanted ) : Copy( pvDest, cubWanted );
	// After an error, pvDest may already hold some output, but neither the position nor the CRC
	// includes it.
	if ( cubRead <= 0 )
		return cubRead;
	if ( m_bCheckCRC )
		m_unCRC = crc32( m_unCRC, static_cast< const Bytef * >( pvDest ), cubRead );
	m_cubProduced += cubRead;
	return cubRead;
}

void CZipMemberStream::Consume( uint32 cub )
{
	m_unread.m_ulData += cub;
	m_cubCompressedLeft -= cub;
}

int32 CZipMemberStream::Copy( void *pvDest, uint32 cub )
{
	// A stored member whose compressed size is below its uncompressed size fails here, rather than
	// reading into whatever follows its data.
	if ( cub > m_cubCompressedLeft || !m_source.BRead( m_unread.m_ulData, pvDest, cub ) )
		return k_EZipStatusReadFailed;
	Consume( cub );
	return cub;
}

// Passes the whole data at once if the archive is in memory, and a block of it if it is in a file.
bool CZipMemberStream::BRefillInflater()
{
	uint32 cub = m_cubCompressedLeft;
	const uint8 *pubInput = m_source.Peek( m_unread.m_ulData, cub );
	if ( !pubInput )
	{
		cub = std::min< uint32 >( cub, sizeof( m_rgubInput ) );
		pubInput = m_rgubInput;
		if ( !m_source.BRead( m_unread.m_ulData, m_rgubInput, cub ) )
			return false;
	}
	m_inflater->SetInput( pubInput, cub );
	// The input counts as consumed once zlib has it. For an archive in memory, one refill
	// therefore brings m_cubCompressedLeft to 0.
	Consume( cub );
	return true;
}

int32 CZipMemberStream::Inflate( void *pvDest, uint32 cub )
{
	CInflateStream &stream = *m_inflater;
	stream.SetOutput( pvDest, cub );
	while ( stream.avail_out > 0 )
	{
		// When no compressed data is left, inflate still runs, to deliver output that it holds
		// back. If it can make no progress it returns Z_BUF_ERROR, so truncated data ends the loop
		// with an error.
		if ( stream.avail_in == 0 && m_cubCompressedLeft > 0 && !BRefillInflater() )
			return k_EZipStatusReadFailed;

		int nStatus = inflate( &stream, Z_NO_FLUSH );
		// The deflate stream may end before the listed size is reached. The caller then gets a
		// short count, and 0 from the next read.
		if ( nStatus == Z_STREAM_END )
			break;
		if ( nStatus < 0 )
			return nStatus;
	}
	return cub - stream.avail_out;
}

int32 CZipMemberStream::ReadLocalExtra( void *pvDest, uint32 cubDest )
{
	// A NULL target asks how many bytes of the extra field are still unread. Other calls advance
	// through it: with 10 bytes and a target of 6, two calls return 6 and then 4.
	if ( !pvDest )
		return m_unread.m_cubExtra;

	uint32 cub = std::min( cubDest, m_unread.m_cubExtra );
	if ( !m_source.BRead( m_unread.m_ulExtra, pvDest, cub ) )
		return k_EZipStatusReadFailed;
	m_unread.m_ulExtra += cub;
	m_unread.m_cubExtra -= cub;
	return cub;
}

ZipDirectory_t::ZipDirectory_t( const ZipSource_t &source ) : m_source( source ) {}

// Defined here, where CZipMemberStream is a complete type, so that m_pMember can delete it.
ZipDirectory_t::~ZipDirectory_t() = default;

// Returns the position of the last end record, or 0. A comment of unknown length follows the record, so this searches backwards.
// The blocks overlap, so that a signature on a border is found.
uint64 ZipDirectory_t::FindEndRecord() const
{
	constexpr uint32 k_cubSearched = 65535;
	constexpr uint32 k_cubStep = 1024;
	constexpr uint32 k_cubSignature = sizeof( k_unZipEndRecordSignature );

	const uint64 cubSource = m_source.Size();
	const uint64 ulLowest = cubSource - std::min< uint64 >( cubSource, k_cubSearched );
	for ( uint64 ulBlock = cubSource; ulBlock > ulLowest; )
	{
		ulBlock -= std::min< uint64 >( ulBlock - ulLowest, k_cubStep );
		uint8 rgubBlock[k_cubStep + k_cubSignature];
		// In a source of 3000 bytes, the first block starts at 1976 and has only 1024 bytes to
		// read. The second starts at 952 and reads 1028, up to 1980, which covers a signature that
		// begins at 1975.
		uint32 cubBlock = std::min< uint64 >( cubSource - ulBlock, sizeof( rgubBlock ) );
		if ( !m_source.BRead( ulBlock, rgubBlock, cubBlock ) )
			return 0;

		for ( int i = int( cubBlock ) - int( k_cubSignature ); i >= 0; i-- )
		{
			if ( memcmp( rgubBlock + i, &k_unZipEndRecordSignature, k_cubSignature ) == 0 )
				return ulBlock + i;
		}
	}
	return 0;
}

bool ZipDirectory_t::BOpen()
{
	ZipEndRecord_t end;
	uint64 ulEndRecord = FindEndRecord();
	if ( ulEndRecord == 0 || !m_source.BRead( ulEndRecord, &end, sizeof( end ) ) )
		return false;
	// Archives that are split over several disks are refused.
	if ( end.m_cEntriesOnThisDisk != end.m_cEntries || end.m_usThisDisk != 0 || end.m_usDirectoryDisk != 0 )
		return false;

	uint64 ulDirectoryEnd = uint64( end.m_unDirectoryOffset ) + end.m_cubDirectory;
	if ( ulEndRecord < ulDirectoryEnd )
		return false;

	m_endRecord = end;
	m_ulEndRecord = ulEndRecord;
	// Data in front of the archive shifts all its stored offsets. If the directory should end at
	// 5000 but the end record is at 5300, the prefix is 300, which is added to the offsets of the
	// directory and the local headers.
	m_cubPrefix = ulEndRecord - ulDirectoryEnd;
	// The status is not passed on, so an archive without entries opens too.
	GoToFirstEntry();
	return true;
}

// An empty span means that the caller does not want this text. The terminator is written only if
// there is room: 5 characters get one in a span of 8, but not in a span of 5.
bool ZipDirectory_t::BReadText( uint64 ulPosition, uint32 cubText, std::span< char > text ) const
{
	if ( text.empty() )
		return true;
	if ( cubText < text.size() )
		text[cubText] = '\0';
	return m_source.BRead( ulPosition, text.data(), std::min< uint32 >( cubText, text.size() ) );
}

EZipStatus ZipDirectory_t::GetComment( std::span< char > comment ) const
{
	bool bRead = BReadText( m_ulEndRecord + sizeof( m_endRecord ), GetCommentLength(), comment );
	return bRead ? k_EZipStatusOK : k_EZipStatusReadFailed;
}

EZipStatus ZipDirectory_t::LoadEntry( int iEntry, uint64 ulPosition )
{
	// Returns before the cursor is touched, so a step past the last entry leaves the cursor on
	// that entry.
	if ( iEntry >= GetEntryCount() )
		return k_EZipStatusEndOfList;

	m_cursor.m_iEntry = iEntry;
	m_cursor.m_ulPosition = ulPosition;
	// The entry stays invalid until both the read and the signature check succeed.
	m_cursor.m_bValid = false;
	if ( !m_source.BRead( ulPosition, &m_cursor.m_entry, sizeof( m_cursor.m_entry ) ) )
		return k_EZipStatusReadFailed;
	if ( m_cursor.m_entry.m_unSignature != k_unZipDirectoryEntrySignature )
		return k_EZipStatusBadArchive;
	m_cursor.m_bValid = true;
	return k_EZipStatusOK;
}

EZipStatus ZipDirectory_t::GoToFirstEntry()
{
	return LoadEntry( 0, m_cubPrefix + m_endRecord.m_unDirectoryOffset );
}

EZipStatus ZipDirectory_t::GoToNextEntry()
{
	const ZipDirectoryEntry_t *pEntry = GetEntry();
	if ( !pEntry )
		return k_EZipStatusEndOfList;
	// Entries have no stored positions, only lengths. With a name of 10 bytes, an extra field of 4
	// and no comment, the next entry starts 14 bytes after the fixed part.
	uint32 cubEntry = sizeof( *pEntry ) + pEntry->m_member.m_cubName + pEntry->m_member.m_cubExtra + pEntry->m_cubComment;
	return LoadEntry( m_cursor.m_iEntry + 1, m_cursor.m_ulPosition + cubEntry );
}

EZipStatus ZipDirectory_t::GoToEntry( int iEntry )
{
	EZipStatus eStatus = k_EZipStatusOK;
	// The list can only be walked forwards. Going from entry 7 to 3 starts again at 0, while going
	// from 7 to 9 takes two steps.
	if ( iEntry < m_cursor.m_iEntry || !m_cursor.m_bValid )
		eStatus = GoToFirstEntry();
	while ( eStatus == k_EZipStatusOK && m_cursor.m_iEntry < iEntry )
		eStatus = GoToNextEntry();
	return eStatus;
}

EZipStatus ZipDirectory_t::LocateEntry( const char *pchName, bool bIgnoreCase )
{
	constexpr size_t k_cchCompared = 256;
	if ( strlen( pchName ) >= k_cchCompared )
		return k_EZipStatusBadParameter;

	const Cursor_t cursorBefore = m_cursor;
	for ( EZipStatus eStatus = GoToFirstEntry(); eStatus == k_EZipStatusOK; eStatus = GoToNextEntry() )
	{
		// A longer entry name is cut to 256 characters, and the extra byte keeps it terminated. It
		// cannot match by accident, because pchName has at most 255.
		char szEntryName[k_cchCompared + 1] = {};
		if ( GetEntryTexts( { szEntryName, k_cchCompared } ) != k_EZipStatusOK )
			break;
		if ( ( bIgnoreCase ? Q_stricmp( szEntryName, pchName ) : strcmp( szEntryName, pchName ) ) == 0 )
			return k_EZipStatusOK;
	}
	// Reached at the end of the list and after a read error alike. Only a match leaves the cursor
	// in a new place.
	m_cursor = cursorBefore;
	return k_EZipStatusEndOfList;
}

EZipStatus ZipDirectory_t::GetEntryTexts( std::span< char > name, std::span< char > extra, std::span< char > comment ) const
{
	const ZipDirectoryEntry_t *pEntry = GetEntry();
	if ( !pEntry )
		return k_EZipStatusEndOfList;

	const ZipMemberFields_t &member = pEntry->m_member;
	// The name, the extra field and the comment follow the fixed part in this order, so each
	// position needs the lengths before it, even if those texts are not wanted.
	uint64 ulName = m_cursor.m_ulPosition + sizeof( *pEntry );
	uint64 ulExtra = ulName + member.m_cubName;
	uint64 ulComment = ulExtra + member.m_cubExtra;
	bool bRead = BReadText( ulName, member.m_cubName, name ) && BReadText( ulExtra, member.m_cubExtra, extra ) &&
		BReadText( ulComment, pEntry->m_cubComment, comment );
	return bRead ? k_EZipStatusOK : k_EZipStatusReadFailed;
}

static bool BLocalFieldsAgree( const ZipMemberFields_t &local, const ZipMemberFields_t &listed )
{
	if ( local.m_usMethod != listed.m_usMethod || local.m_cubName != listed.m_cubName )
		return false;
	// With this flag, the CRC and the sizes are stored behind the data, so the local header cannot
	// confirm them. The values from the directory are used for reading in any case.
	if ( local.m_usFlags & k_usZipFlagSizesFollowData )
		return true;
	return local.m_unCRC == listed.m_unCRC && local.m_cubCompressed == listed.m_cubCompressed &&
		local.m_cubUncompressed == listed.m_cubUncompressed;
}

EZipStatus ZipDirectory_t::CheckLocalHeader( ZipMemberPlace_t *pPlace ) const
{
	const ZipDirectoryEntry_t *pEntry = GetEntry();
	if ( !pEntry )
		return k_EZipStatusBadParameter;

	ZipLocalHeader_t header;
	uint64 ulHeader = m_cubPrefix + pEntry->m_unLocalHeaderOffset;
	if ( !m_source.BRead( ulHeader, &header, sizeof( header ) ) || header.m_unSignature != k_unZipLocalHeaderSignature )
		return k_EZipStatusBadArchive;

	const ZipMemberFields_t &local = header.m_member;
	bool bKnownMethod = local.m_usMethod == k_usZipMethodStored || local.m_usMethod == k_usZipMethodDeflate;
	if ( !bKnownMethod || !BLocalFieldsAgree( local, pEntry->m_member ) )
		return k_EZipStatusBadArchive;

	// The local extra field can differ in length from the one in the directory, so the data is
	// located by the local lengths. A header at 1000 with 30 fixed bytes, a name of 5 and an extra
	// field of 4 puts the extra field at 1035 and the data at 1039.
	pPlace->m_ulExtra = ulHeader + sizeof( header ) + local.m_cubName;
	pPlace->m_cubExtra = local.m_cubExtra;
	pPlace->m_ulData = pPlace->m_ulExtra + local.m_cubExtra;
	return k_EZipStatusOK;
}

EZipStatus ZipDirectory_t::OpenMember( bool bCheckCRC )
{
	// Closes a member that is still open, without reporting its CRC, even if the new one then
	// fails to open.
	m_pMember.reset();
	ZipMemberPlace_t place;
	if ( EZipStatus eStatus = CheckLocalHeader( &place ); eStatus != k_EZipStatusOK )
		return eStatus;

	// GetEntry cannot be NULL here, because CheckLocalHeader has succeeded. A failed allocation
	// and an inflater that did not initialise both end in k_EZipStatusNoMemory.
	m_pMember.reset( new ( std::nothrow ) CZipMemberStream( m_source, GetEntry()->m_member, place, bCheckCRC ) );
	if ( m_pMember && m_pMember->BIsReady() )
		return k_EZipStatusOK;
	m_pMember.reset();
	return k_EZipStatusNoMemory;
}

int32 ZipDirectory_t::ReadMember( void *pvDest, uint32 cubDest )
{
	return m_pMember ? m_pMember->Read( pvDest, cubDest ) : k_EZipStatusBadParameter;
}

int64 ZipDirectory_t::TellMember() const
{
	return m_pMember ? int64( m_pMember->Tell() ) : int64( k_EZipStatusBadParameter );
}

int32 ZipDirectory_t::IsMemberAtEnd() const
{
	// Gives 1 or 0 for an open member, so callers must compare with the error status before they
	// treat the result as a truth value.
	return m_pMember ? int32( m_pMember->BIsAtEnd() ) : k_EZipStatusBadParameter;
}

int32 ZipDirectory_t::ReadMemberLocalExtra( void *pvDest, uint32 cubDest )
{
	return m_pMember ? m_pMember->ReadLocalExtra( pvDest, cubDest ) : k_EZipStatusBadParameter;
}

EZipStatus ZipDirectory_t::CloseMember()
{
	if ( !m_pMember )
		return k_EZipStatusBadParameter;
	// The result must be taken before the reset, which destroys the running CRC.
	bool bBadCRC = m_pMember->BHasBadCRC();
	m_pMember.reset();
	return bBadCRC ? k_EZipStatusBadCRC : k_EZipStatusOK;
}

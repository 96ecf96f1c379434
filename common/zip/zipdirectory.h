#pragma once

// The lower layer of the ZIP reader: a cursor over the directory of an archive, and access to the data of one member.

#include "common/zip/zipformat.h"
#include "common/zip/zipsource.h"

#include <memory>
#include <span>

// The results of this layer. ReadMember can also return an error code of zlib, which is negative too.
enum EZipStatus : int32
{
	k_EZipStatusOK = 0,
	k_EZipStatusReadFailed = -1,
	k_EZipStatusEndOfList = -100,
	k_EZipStatusBadParameter = -102,
	k_EZipStatusBadArchive = -103,
	k_EZipStatusNoMemory = -104,
	k_EZipStatusBadCRC = -105,
};

// The positions of a member's extra field and data in the source, from its local header.
struct ZipMemberPlace_t
{
	uint64 m_ulExtra = 0;
	uint32 m_cubExtra = 0;
	uint64 m_ulData = 0;
};

class CZipMemberStream;

// One entry of the directory is the current one, and at most one member is open. Going to another entry does not close it.
class ZipDirectory_t
{
public:
	// The source must outlive the directory.
	explicit ZipDirectory_t( const ZipSource_t &source );
	~ZipDirectory_t();

	// Finds the directory and goes to the first entry. Other data may precede the archive. Empty archives and archives that
	// are split over several disks are refused.
	bool BOpen();

	int GetEntryCount() const { return m_endRecord.m_cEntries; }
	uint32 GetCommentLength() const { return m_endRecord.m_cubComment; }

	// The text is cut to the buffer, and has a terminator only if it is shorter than the buffer.
	EZipStatus GetComment( std::span< char > comment ) const;

	// At the end of the list the current entry stays. After any other failure there is no current entry.
	EZipStatus GoToFirstEntry();
	EZipStatus GoToNextEntry();
	EZipStatus GoToEntry( int iEntry );

	// Goes to the first entry with the name. If there is none, the current entry stays. bIgnoreCase applies to ASCII letters
	// only. For a name of 256 bytes or more, returns k_EZipStatusBadParameter.
	EZipStatus LocateEntry( const char *pchName, bool bIgnoreCase );

	int GetEntryIndex() const { return m_cursor.m_iEntry; }

	// Returns the current entry, or NULL if there is none.
	const ZipDirectoryEntry_t *GetEntry() const { return m_cursor.m_bValid ? &m_cursor.m_entry : NULL; }
	EZipStatus GetEntryTexts( std::span< char > name, std::span< char > extra = {}, std::span< char > comment = {} ) const;

	// Reads the current entry's local header. Fails if it does not match the directory, or if the compression method is
	// neither "stored" nor "deflate".
	EZipStatus CheckLocalHeader( ZipMemberPlace_t *pPlace ) const;

	// Opens the current entry's data. With bCheckCRC, CloseMember also compares the CRC, which makes reading slower.
	EZipStatus OpenMember( bool bCheckCRC );

	// Reads the next bytes of the open member. Returns their number, 0 at the end, or a negative status.
	int32 ReadMember( void *pvDest, uint32 cubDest );

	// Return k_EZipStatusBadParameter if no member is open.
	int64 TellMember() const;
	int32 IsMemberAtEnd() const;

	// Reads the next bytes of the open member's extra field. With NULL, returns how many are left.
	int32 ReadMemberLocalExtra( void *pvDest, uint32 cubDest );

	// Returns k_EZipStatusBadCRC if the member was opened with bCheckCRC, was read completely, and has a wrong CRC.
	EZipStatus CloseMember();

private:
	struct Cursor_t
	{
		int m_iEntry = 0;
		uint64 m_ulPosition = 0;
		bool m_bValid = false;
		ZipDirectoryEntry_t m_entry;
	};

	uint64 FindEndRecord() const;
	EZipStatus LoadEntry( int iEntry, uint64 ulPosition );
	bool BReadText( uint64 ulPosition, uint32 cubText, std::span< char > text ) const;

	const ZipSource_t &m_source;
	ZipEndRecord_t m_endRecord;
	uint64 m_ulEndRecord = 0;
	uint64 m_cubPrefix = 0;  // the size of the data before the archive; to be added to every offset in it
	Cursor_t m_cursor;
	std::unique_ptr< CZipMemberStream > m_pMember;
};

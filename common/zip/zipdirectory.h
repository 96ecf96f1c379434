#pragma once

// The lower layer of reading a ZIP archive: a cursor over its directory, and the data of one member.

#include "common/zip/zipformat.h"
#include "common/zip/zipsource.h"

#include <memory>
#include <span>

// What this layer answers. Reading a member can also pass on one of zlib's codes, which are negative too.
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

// Where a member's parts lie in the source, as its local header says.
struct ZipMemberPlace_t
{
	uint64 m_ulExtra = 0;
	uint32 m_cubExtra = 0;
	uint64 m_ulData = 0;
};

class CZipMemberStream;

// One entry of the directory is current, and at most one member is open. Moving on leaves that member open.
class ZipDirectory_t
{
public:
	// The source must outlive the directory.
	explicit ZipDirectory_t( const ZipSource_t &source );
	~ZipDirectory_t();

	// Finds the end record and makes the first entry current. Other bytes may stand before the archive; one that
	// is spread over disks, or is nothing but its end record, is refused.
	bool BOpen();

	int GetEntryCount() const { return m_endRecord.m_cEntries; }
	uint32 GetCommentLength() const { return m_endRecord.m_cubComment; }

	// Texts are cut to their buffer, and terminated only when they are shorter than it.
	EZipStatus GetComment( std::span< char > comment ) const;

	// After a failure no entry is current, except at the end of the list.
	EZipStatus GoToFirstEntry();
	EZipStatus GoToNextEntry();
	EZipStatus GoToEntry( int iEntry );

	// The first entry of that name, by a walk from the start; when there is none, the current entry stays. Only
	// ASCII letters are folded, and a name of 256 bytes or more is a bad parameter.
	EZipStatus LocateEntry( const char *pchName, bool bIgnoreCase );

	int GetEntryIndex() const { return m_cursor.m_iEntry; }

	// NULL when no entry is current.
	const ZipDirectoryEntry_t *GetEntry() const { return m_cursor.m_bValid ? &m_cursor.m_entry : NULL; }
	EZipStatus GetEntryTexts( std::span< char > name, std::span< char > extra = {}, std::span< char > comment = {} ) const;

	// The current entry's local header must agree with the directory, and its method be stored or deflate.
	EZipStatus CheckLocalHeader( ZipMemberPlace_t *pPlace ) const;

	// The CRC costs time with every byte, so it is worked out only for a caller that wants it compared.
	EZipStatus OpenMember( bool bCheckCRC );

	// The next bytes of the open member: how many, 0 at its end, or a negative status.
	int32 ReadMember( void *pvDest, uint32 cubDest );

	// Each answers k_EZipStatusBadParameter when no member is open.
	int64 TellMember() const;
	int32 IsMemberAtEnd() const;
	int32 ReadMemberLocalExtra( void *pvDest, uint32 cubDest );  // goes on where it stopped; NULL asks how much is left

	// k_EZipStatusBadCRC when the member was opened for that, was read whole, and differs.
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
	uint64 m_cubPrefix = 0;  // what stands before the archive, and so is added to each of its offsets
	Cursor_t m_cursor;
	std::unique_ptr< CZipMemberStream > m_pMember;
};

#pragma once

// The records of the ZIP file format, without encryption, split archives or 64-bit extensions. All numbers are
// little-endian. An archive consists of:
//
//   local header, name, extra field, data        for each member
//   directory entry, name, extra field, comment  for each member
//   end record, comment

#include "core0/platform.h"

#include <time.h>

constexpr uint32 k_unZipLocalHeaderSignature = 0x04034B50;
constexpr uint32 k_unZipDirectoryEntrySignature = 0x02014B50;
constexpr uint32 k_unZipEndRecordSignature = 0x06054B50;

constexpr uint16 k_usZipMethodStored = 0;
constexpr uint16 k_usZipMethodDeflate = 8;

constexpr uint16 k_usZipFlagDeflatedBest = 0x2;
constexpr uint16 k_usZipFlagDeflatedFast = 0x4;
constexpr uint16 k_usZipFlagSizesFollowData = 0x8;  // the local header has no valid CRC and sizes

// The extra record "UT": a byte of flags, then one time in seconds since 1970 for each set flag, in this order.
constexpr uint16 k_usZipExtraTimes = 0x5455;
constexpr uint8 k_ubZipTimeModify = 0x1;
constexpr uint8 k_ubZipTimeAccess = 0x2;
constexpr uint8 k_ubZipTimeCreate = 0x4;

// Local time in steps of two seconds. The high 16 bits are the date, the low 16 bits the time of day.
constexpr uint32 k_unDosTimeFirst = 0x00210000;  // 1980-01-01 00:00:00
uint32 DosTimeFromTime( time_t time );           // an earlier time becomes the first
time_t TimeFromDosTime( uint32 unDosTime );
tm CalendarFromDosTime( uint32 unDosTime );

#pragma pack( push, 1 )

// The fields that both the local header and the directory entry of a member have.
struct ZipMemberFields_t
{
	uint16 m_usVersionNeeded = 20;
	uint16 m_usFlags = 0;
	uint16 m_usMethod = k_usZipMethodStored;
	uint32 m_unDosTime = k_unDosTimeFirst;
	uint32 m_unCRC = 0;
	uint32 m_cubCompressed = 0;
	uint32 m_cubUncompressed = 0;
	uint16 m_cubName = 0;
	uint16 m_cubExtra = 0;
};

struct ZipLocalHeader_t
{
	uint32 m_unSignature = k_unZipLocalHeaderSignature;
	ZipMemberFields_t m_member;
};
static_assert( sizeof( ZipLocalHeader_t ) == 30 );

struct ZipDirectoryEntry_t
{
	uint32 m_unSignature = k_unZipDirectoryEntrySignature;
	uint16 m_usVersionMadeBy = 0;
	ZipMemberFields_t m_member;
	uint16 m_cubComment = 0;
	uint16 m_usStartDisk = 0;
	uint16 m_usInternalAttributes = 0;
	uint32 m_unExternalAttributes = 0;  // the high half is a Unix mode
	uint32 m_unLocalHeaderOffset = 0;
};
static_assert( sizeof( ZipDirectoryEntry_t ) == 46 );

struct ZipEndRecord_t
{
	uint32 m_unSignature = k_unZipEndRecordSignature;
	uint16 m_usThisDisk = 0;
	uint16 m_usDirectoryDisk = 0;
	uint16 m_cEntriesOnThisDisk = 0;
	uint16 m_cEntries = 0;
	uint32 m_cubDirectory = 0;
	uint32 m_unDirectoryOffset = 0;
	uint16 m_cubComment = 0;
};
static_assert( sizeof( ZipEndRecord_t ) == 22 );

// An extra field consists of records: each has this header, followed by its data.
struct ZipExtraHeader_t
{
	uint16 m_usID = 0;
	uint16 m_cubData = 0;
};
static_assert( sizeof( ZipExtraHeader_t ) == 4 );

#pragma pack( pop )

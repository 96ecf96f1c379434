/*
 * Lists the entries of an archive, finds them by name and extracts them to memory, descriptors or
 * paths. The functions at the end check a handle, run one CZipReader method and record its result
 * for the thread. The reader has a single directory cursor and a single open member, so extracting
 * to memory in pieces lasts only until a call closes that member. Extracting to a descriptor or
 * path first describes the entry, because its attributes and times decide what is created.
 */
#include "common/zip/zipreader.h"

#include "common/zip/zipdirectory.h"
#include "common/zip/ziphandle.h"
#include "core1/fileio.h"
#include "core1/pathmatch.h"

#include <algorithm>
#include <errno.h>
#include <fcntl.h>
#include <limits.h>
#include <string.h>
#include <string>
#include <sys/stat.h>
#include <unistd.h>
#include <vector>

class CZipReader
{
public:
	EZipResult Open( const void *pvSource, uint32 cubSource, uint32 eSource, const char *pchRootFolder, bool bCreateFolders );
	EZipResult GetEntry( int32 iIndex, ZipEntry_t *pEntry );
	EZipResult FindEntry( const char *pchName, bool bIgnoreCase, int32 *piIndex, ZipEntry_t *pEntry );
	EZipResult Extract( int32 iIndex, void *pvTarget, uint32 cubTarget, uint32 eTarget );
	EZipResult Close();

private:
	static constexpr int32 k_iNone = -1;

	bool BSetRootFolder( const char *pchRootFolder );
	bool BIsEntryIndex( int32 iIndex ) const { return iIndex >= 0 && iIndex < m_directory.GetEntryCount(); }
	EZipResult Describe( int32 iIndex );
	bool BOpenMember( int32 iIndex );
	int32 ReadMember( void *pvDest, uint32 cubDest );
	void CloseMember();

	EZipResult ExtractToMemory( int32 iIndex, void *pvTarget, uint32 cubTarget );

	// These extract the entry of the last Describe.
	EZipResult ExtractFolder();
	EZipResult ExtractLink( const char *pchPath );
	EZipResult ExtractFile( const char *pchPath );
	EZipResult ExtractToDescriptor( int fd );

	bool BLinkStaysInside( std::string_view path, std::string_view target ) const;
	static void EnsureFolder( std::string_view root, std::string_view relative );

	// Must stay declared before m_directory, which keeps a reference to it: members are built in
	// this order and destroyed in reverse.
	ZipSource_t m_source;
	ZipDirectory_t m_directory{ m_source };
	std::string m_sRootFolder;
	bool m_bCreateFolders = false;
	int32 m_iOpenMember = k_iNone;
	int32 m_iDescribed = k_iNone;
	ZipEntry_t m_described;
};

// Archives may use both separators.
static constexpr char k_szSeparators[] = "/\\";

static bool BMayLeaveFolder( std::string_view path )
{
	return path.find_first_of( k_szSeparators ) == 0 || path.find( "../" ) != path.npos || path.find( "..\\" ) != path.npos;
}

// Either folder mark is enough. 0x41ED0010 gives 0xC000, 0xA1FF0000 gives 0xA000, and 0x81A40000
// stays 0x8000.
static uint32 AttributesFromExternal( uint32 unExternal )
{
	constexpr uint32 k_unDosFolder = 0x10;
	constexpr uint32 k_unUnixFolder = uint32( S_IFDIR ) << 16;
	constexpr uint32 k_unUnixLink = uint32( S_IFLNK | 0755 ) << 16;

	uint32 unAttributes = k_unZipAttributesFile;
	if ( unExternal & ( k_unDosFolder | k_unUnixFolder ) )
		unAttributes |= k_unZipAttributesFolder;
	// A link needs every bit of the mask, including the permissions 0755. One with mode 0644 is
	// treated as a plain file.
	if ( ( unExternal & k_unUnixLink ) == k_unUnixLink )
		unAttributes |= k_unZipAttributesLink;
	return unAttributes;
}

// Returns the data of the first record with the id, and everything after it. Empty if there is no such record.
static std::span< const uint8 > FindExtraRecord( std::span< const uint8 > extra, uint16 usID )
{
	ZipExtraHeader_t header;
	// Strictly less: a header with no byte after it is not accepted, so a record that is found has
	// at least one byte after its header, and ApplyExtraTimes can read record[0].
	for ( size_t i = 0; i + sizeof( header ) < extra.size(); i += sizeof( header ) + header.m_cubData )
	{
		memcpy( &header, &extra[i], sizeof( header ) );
		if ( header.m_usID == usID )
			return extra.subspan( i + sizeof( header ) );
	}
	return {};
}

// Replaces only the times that the record has. With flags 5, bytes 1 to 4 are the modify time and
// bytes 5 to 8 the create time, while the access time keeps its earlier value.
static void ApplyExtraTimes( std::span< const uint8 > extra, ZipEntry_t &entry )
{
	std::span< const uint8 > record = FindExtraRecord( extra, k_usZipExtraTimes );
	if ( record.empty() )
		return;

	std::span< const uint8 > times = record.subspan( 1 );
	// Each time taken moves the span forward, so the calls below must keep the order of the
	// format.
	auto TakeTime = [&]( uint8 ubFlag, time_t &time ) {
		uint32 unTime;
		if ( !( record[0] & ubFlag ) || times.size() < sizeof( unTime ) )
			return;
		memcpy( &unTime, times.data(), sizeof( unTime ) );
		time = unTime;
		times = times.subspan( sizeof( unTime ) );
	};
	TakeTime( k_ubZipTimeModify, entry.m_tModify );
	TakeTime( k_ubZipTimeAccess, entry.m_tAccess );
	TakeTime( k_ubZipTimeCreate, entry.m_tCreate );
}

bool CZipReader::BSetRootFolder( const char *pchRootFolder )
{
	if ( pchRootFolder && *pchRootFolder )
	{
		m_sRootFolder = pchRootFolder;
		return m_sRootFolder.size() < k_cchZipPathMax && m_sRootFolder.ends_with( '/' );
	}

	char szWorkingFolder[k_cchZipPathMax - 1];
	if ( !getcwd( szWorkingFolder, sizeof( szWorkingFolder ) ) )
		return false;
	m_sRootFolder = std::string( szWorkingFolder ) + '/';
	return true;
}

EZipResult CZipReader::Open(
	const void *pvSource, uint32 cubSource, uint32 eSource, const char *pchRootFolder, bool bCreateFolders )
{
	// BSetRootFolder stores the folder first, so a filled one means that Open ran before, even if
	// it then failed. Such a reader is not opened again.
	if ( !m_sRootFolder.empty() )
		return k_EZipResultNotInited;
	if ( !BSetRootFolder( pchRootFolder ) )
		return k_EZipResultArgs;
	m_bCreateFolders = bCreateFolders;

	if ( EZipResult eResult = m_source.Open( pvSource, cubSource, eSource ); eResult != k_EZipResultOK )
		return eResult;
	return m_directory.BOpen() ? k_EZipResultOK : k_EZipResultCorrupt;
}

EZipResult CZipReader::Close()
{
	CloseMember();
	m_source.Close();
	return k_EZipResultOK;
}

bool CZipReader::BOpenMember( int32 iIndex )
{
	CloseMember();
	if ( m_directory.GoToEntry( iIndex ) != k_EZipStatusOK || m_directory.OpenMember( false ) != k_EZipStatusOK )
		return false;
	m_iOpenMember = iIndex;
	return true;
}

// Fails if the data ends before the entry's size. The callers of ZipReaderExtract get no byte count and rely on that size.
int32 CZipReader::ReadMember( void *pvDest, uint32 cubDest )
{
	const int32 cubRead = m_directory.ReadMember( pvDest, cubDest );
	// A short read is fine only at the end of the member. If 100 bytes are asked for and 40 come,
	// the result is 40 at the end, and an error before it.
	const bool bEndedEarly = cubRead >= 0 && uint32( cubRead ) < cubDest && !m_directory.IsMemberAtEnd();
	return bEndedEarly ? k_EZipStatusBadArchive : cubRead;
}

void CZipReader::CloseMember()
{
	m_directory.CloseMember();
	m_iOpenMember = k_iNone;
}

EZipResult CZipReader::Describe( int32 iIndex )
{
	// On this path the directory's cursor may be at another entry, so the extracting methods call
	// BOpenMember, which goes there again.
	if ( iIndex == m_iDescribed )
		return k_EZipResultOK;
	// Cleared before the steps that can fail, so that half a description is not taken for a
	// finished one.
	m_iDescribed = k_iNone;
	// The zeros also end the name: GetEntryTexts gets one byte less than the array and may fill
	// all of it without a terminator.
	m_described = {};

	ZipMemberPlace_t place;
	if ( m_directory.GoToEntry( iIndex ) != k_EZipStatusOK ||
		m_directory.GetEntryTexts( { m_described.m_szName, k_cchZipPathMax - 1 } ) != k_EZipStatusOK ||
		m_directory.CheckLocalHeader( &place ) != k_EZipStatusOK )
		return k_EZipResultCorrupt;

	std::vector< uint8 > vecExtra( place.m_cubExtra );
	if ( !m_source.BRead( place.m_ulExtra, vecExtra.data(), place.m_cubExtra ) )
		return k_EZipResultRead;

	const ZipDirectoryEntry_t &listed = *m_directory.GetEntry();
	m_described.m_nIndex = iIndex;
	m_described.m_unAttributes = AttributesFromExternal( listed.m_unExternalAttributes );
	m_described.m_cubCompressed = listed.m_member.m_cubCompressed;
	m_described.m_cubUncompressed = listed.m_member.m_cubUncompressed;
	// The DOS time is the fallback for all three and must come before ApplyExtraTimes, which
	// overwrites the ones it finds.
	m_described.m_tAccess = m_described.m_tCreate = m_described.m_tModify = TimeFromDosTime( listed.m_member.m_unDosTime );
	ApplyExtraTimes( vecExtra, m_described );
	m_iDescribed = iIndex;
	return k_EZipResultOK;
}

EZipResult CZipReader::GetEntry( int32 iIndex, ZipEntry_t *pEntry )
{
	if ( !pEntry || ( iIndex != k_iNone && !BIsEntryIndex( iIndex ) ) )
		return k_EZipResultArgs;
	CloseMember();

	if ( iIndex == k_iNone )
	{
		*pEntry = {};
		pEntry->m_nIndex = m_directory.GetEntryCount();
		return k_EZipResultOK;
	}

	EZipResult eResult = Describe( iIndex );
	if ( eResult == k_EZipResultOK )
		*pEntry = m_described;
	return eResult;
}

EZipResult CZipReader::FindEntry( const char *pchName, bool bIgnoreCase, int32 *piIndex, ZipEntry_t *pEntry )
{
	if ( !pchName )
		return k_EZipResultArgs;

	// This moves the cursor but leaves the open member alone. After a failed search, an extraction
	// to memory can therefore continue.
	bool bFound = m_directory.LocateEntry( pchName, bIgnoreCase ) == k_EZipStatusOK;
	int32 iIndex = bFound ? m_directory.GetEntryIndex() : k_iNone;
	if ( piIndex )
		*piIndex = iIndex;
	if ( bFound )
	{
		CloseMember();
		return pEntry ? GetEntry( iIndex, pEntry ) : k_EZipResultOK;
	}

	if ( pEntry )
	{
		*pEntry = {};
		pEntry->m_nIndex = k_iNone;
	}
	return k_EZipResultNotFound;
}

EZipResult CZipReader::Extract( int32 iIndex, void *pvTarget, uint32 cubTarget, uint32 eTarget )
{
	if ( eTarget == k_EZipSourceMemory )
		return ExtractToMemory( iIndex, pvTarget, cubTarget );

	bool bByName = eTarget == k_EZipSourceFileName;
	if ( !bByName && eTarget != k_EZipSourceDescriptor )
		return k_EZipResultArgs;
	CloseMember();
	if ( !BIsEntryIndex( iIndex ) || ( bByName && !pvTarget ) )
		return k_EZipResultArgs;
	if ( EZipResult eResult = Describe( iIndex ); eResult != k_EZipResultOK )
		return eResult;

	if ( !bByName )
	{
		// A descriptor can take only file data. Folders and links succeed here without writing
		// anything.
		bool bIsFile = m_described.m_unAttributes == k_unZipAttributesFile;
		return bIsFile ? ExtractToDescriptor( ZipDescriptorFromPv( pvTarget ) ) : k_EZipResultOK;
	}
	switch ( m_described.m_unAttributes )
	{
	case k_unZipAttributesFile:
		return ExtractFile( static_cast< const char * >( pvTarget ) );
	case k_unZipAttributesLink:
		return ExtractLink( static_cast< const char * >( pvTarget ) );
	// Folders, 0xC000, and entries marked as both folder and link, 0xE000. The path in pvTarget is
	// not used for them; the folder gets its name from the archive.
	default:
		return ExtractFolder();
	}
}

EZipResult CZipReader::ExtractToMemory( int32 iIndex, void *pvTarget, uint32 cubTarget )
{
	if ( !BIsEntryIndex( iIndex ) )
	{
		CloseMember();
		return k_EZipResultArgs;
	}
	// The same index goes on where the last call stopped. For an entry of 100 bytes and a buffer
	// of 64, the calls read 64, 36 and 0 bytes, and only the last one closes the member.
	if ( iIndex != m_iOpenMember && !BOpenMember( iIndex ) )
		return k_EZipResultFlate;

	int32 cubRead = ReadMember( pvTarget, cubTarget );
	if ( cubRead > 0 )
		return k_EZipResultMore;
	CloseMember();
	return cubRead == 0 ? k_EZipResultOK : k_EZipResultFlate;
}

EZipResult CZipReader::ExtractFolder()
{
	if ( m_bCreateFolders && !BMayLeaveFolder( m_described.m_szName ) )
		EnsureFolder( m_sRootFolder, m_described.m_szName );
	return k_EZipResultOK;
}

EZipResult CZipReader::ExtractLink( const char *pchPath )
{
	// One byte more than is read, so that a target of full length still has a terminator.
	char szTarget[k_cchZipPathMax + 1] = {};
	bool bRead = BOpenMember( m_iDescribed ) && ReadMember( szTarget, k_cchZipPathMax ) >= 0;
	CloseMember();
	if ( !bRead || !BLinkStaysInside( pchPath, szTarget ) )
		return k_EZipResultWrite;

	// Creating a symbolic link does not replace an existing path, so that goes first. The target
	// was checked before, so a refused link leaves the old file in place.
	if ( PathMatchUnlink( pchPath ) != 0 && errno != ENOENT )
		return k_EZipResultWrite;
	return PathMatchSymlink( szTarget, pchPath ) == 0 ? k_EZipResultOK : k_EZipResultWrite;
}

// Returns the folder's path without symbolic links, ending with '/'. Empty if there is no such folder.
static std::string RealFolder( const std::string &sFolder )
{
	char szReal[PATH_MAX];
	if ( !TavokRealPath( sFolder.c_str(), szReal, sizeof( szReal ) ) )
		return {};
	std::string sReal = szReal;
	// With the '/' at the end, a prefix comparison stops at whole names: "/tmp/out/" is no prefix
	// of "/tmp/output/".
	return sReal.ends_with( '/' ) ? sReal : sReal + '/';
}

// Returns true if a link cannot lead out of the root folder, whatever later entries of the archive create. So ".." is allowed
// only at the start of the target, and only as often as there are folders below the root. After a name, ".." could start from
// the target of another link.
bool CZipReader::BLinkStaysInside( std::string_view path, std::string_view target ) const
{
	if ( target.starts_with( '/' ) )
		return false;

	int cClimbs = 0;
	bool bDescended = false;
	for ( size_t iStart = 0, iEnd; iStart < target.size(); iStart = iEnd + 1 )
	{
		iEnd = std::min( target.find( '/', iStart ), target.size() );
		std::string_view name = target.substr( iStart, iEnd - iStart );
		if ( name != ".." )
			bDescended |= !name.empty() && name != ".";
		else if ( bDescended )
			return false;
		else
			cClimbs++;
	}
	if ( cClimbs == 0 )
		return true;

	std::string sRoot = RealFolder( m_sRootFolder );
	// The '.' stands for the folder itself, and makes a path without any '/' mean the working
	// folder.
	std::string sFolder = RealFolder( std::string( path.substr( 0, path.rfind( '/' ) + 1 ) ) + '.' );
	// Counts the folders below the root: with the root "/tmp/out/" and the folder "/tmp/out/a/b/",
	// "a/b/" remains, which allows two climbs. An empty root must be ruled out first, since every
	// string starts with it.
	return !sRoot.empty() && sFolder.starts_with( sRoot ) &&
		std::count( sFolder.begin() + sRoot.size(), sFolder.end(), '/' ) >= cClimbs;
}

EZipResult CZipReader::ExtractFile( const char *pchPath )
{
	std::string_view path = pchPath;
	std::string_view folder = path.substr( 0, path.find_last_of( k_szSeparators ) + 1 );
	if ( m_bCreateFolders && !folder.empty() )
	{
		bool bHasDrive = folder.size() > 1 && folder[1] == ':';
		EnsureFolder( bHasDrive || BMayLeaveFolder( folder ) ? "" : m_sRootFolder, folder );
	}

	int fd = PathMatchOpen( pchPath, O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0777 );
	if ( fd < 0 )
		return k_EZipResultNoFile;
	EZipResult eResult = ExtractToDescriptor( fd );
	// close can report a write error that came late, so its failure overrides a good result.
	return close( fd ) == 0 ? eResult : k_EZipResultWrite;
}

EZipResult CZipReader::ExtractToDescriptor( int fd )
{
	bool bGood = BOpenMember( m_iDescribed );
	while ( bGood )
	{
		uint8 rgubBlock[16384];
		int32 cubRead = ReadMember( rgubBlock, sizeof( rgubBlock ) );
		if ( cubRead == 0 )
			break;
		bGood = cubRead > 0 && BWriteWholeToDescriptor( fd, rgubBlock, cubRead );
	}
	CloseMember();

	struct stat status;
	// Comes after the last write, which would change the modify time again. Pipes and devices are
	// left alone. There is no place for the create time, and a failure here does not change the
	// result.
	if ( fstat( fd, &status ) == 0 && S_ISREG( status.st_mode ) )
	{
		const timespec rgTimes[] = { { m_described.m_tAccess, 0 }, { m_described.m_tModify, 0 } };
		futimens( fd, rgTimes );
	}
	return bGood ? k_EZipResultOK : k_EZipResultWrite;
}

// Ignores errors. If a folder is missing afterwards, creating the file in it fails.
void CZipReader::EnsureFolder( std::string_view root, std::string_view relative )
{
	std::string sPath = std::string( root ).append( relative );
	std::ranges::replace( sPath, '\\', '/' );

	struct stat status;
	if ( PathMatchStat( sPath.c_str(), &status ) == 0 && S_ISDIR( status.st_mode ) )
		return;
	// Starts at 1 to skip the '/' of an absolute path. "/tmp/out/a" tries "/tmp" and "/tmp/out"
	// here, and the whole path below; those that exist just fail.
	for ( size_t i = sPath.find( '/', 1 ); i != sPath.npos; i = sPath.find( '/', i + 1 ) )
		PathMatchMkdir( sPath.substr( 0, i ).c_str(), 0777 );
	PathMatchMkdir( sPath.c_str(), 0777 );
}

HZipArchive ZipReaderOpen(
	const void *pvSource, uint32 cubSource, uint32 eSource, const char *pchRootFolder, bool bCreateFolders )
{
	return CZipReaderHandles::Create(
		[&]( CZipReader &reader ) { return reader.Open( pvSource, cubSource, eSource, pchRootFolder, bCreateFolders ); } );
}

EZipResult ZipReaderGetEntry( HZipArchive hArchive, int32 iIndex, ZipEntry_t *pEntry )
{
	return CZipReaderHandles::Call( hArchive, [&]( CZipReader &reader ) { return reader.GetEntry( iIndex, pEntry ); } );
}

EZipResult ZipReaderFindEntry( HZipArchive hArchive, const char *pchName, bool bIgnoreCase, int32 *piIndex, ZipEntry_t *pEntry )
{
	return CZipReaderHandles::Call(
		hArchive, [&]( CZipReader &reader ) { return reader.FindEntry( pchName, bIgnoreCase, piIndex, pEntry ); } );
}

EZipResult ZipReaderExtract( HZipArchive hArchive, int32 iIndex, void *pvTarget, uint32 cubTarget, uint32 eTarget )
{
	return CZipReaderHandles::Call(
		hArchive, [&]( CZipReader &reader ) { return reader.Extract( iIndex, pvTarget, cubTarget, eTarget ); } );
}

EZipResult ZipReaderClose( HZipArchive hArchive )
{
	// Deletes the reader and the handle, so the handle must not be used again, not even for
	// another Close.
	return CZipReaderHandles::Close( hArchive );
}

bool BIsZipReaderHandle( HZipArchive hArchive )
{
	return CZipReaderHandles::BIsOfKind( hArchive );
}

bool BUnzipFirstEntryToMemory( const void *pvZip, uint32 cubZip, void *pvDest, uint32 cubDest )
{
	// Lives on the stack without a handle, so Record is called by hand to let
	// DescribeZipReaderResult see the result.
	CZipReader reader;
	EZipResult eResult = reader.Open( pvZip, cubZip, k_EZipSourceMemory, NULL, true );
	if ( eResult == k_EZipResultOK )
		eResult = reader.Extract( 0, pvDest, cubDest, k_EZipSourceMemory );
	CZipReaderHandles::Record( eResult );
	// k_EZipResultMore is the usual success, since ExtractToMemory returns it whenever bytes were
	// copied, also if the entry is larger than the buffer.
	return eResult == k_EZipResultOK || eResult == k_EZipResultMore;
}

uint32 DescribeZipReaderResult( uint32 unResult, char *pchBuf, uint32 cubBuf )
{
	return CZipReaderHandles::Describe( unResult, pchBuf, cubBuf );
}

/*
 * Reads, writes, examines and deletes files by path, and formats times as text. A path usually
 * goes through CPathString and then to a PathMatch call. The queries share one status helper whose
 * all-zero result stands for failure, and they work out their answers from its fields. The
 * functions that write buffers to a path meet in one helper, which creates folders, opens a stream
 * and combines the results of writing and closing. No state is kept between calls, and a public
 * function closes what it opened before it returns.
 */
#include "core1/fileio.h"

#include "core0/memalloc.h"
#include "core0/pathtools.h"
#include "core0/plattime.h"
#include "core0/strtools.h"
#include "core0/unicode.h"
#include "core1/filedescriptor.h"
#include "core1/pathmatch.h"
#include "core1/utlbuffer.h"
#include "public/core1/utlstring.h"
#include "core1/validate.h"

#include <errno.h>
#include <fcntl.h>
#include <limits.h>
#include <memory>
#include <span>
#include <stdlib.h>
#include <sys/statvfs.h>
#include <unistd.h>

using FilePtr_t = std::unique_ptr< FILE, int ( * )( FILE * ) >;

// O_TRUNC is absent on purpose of the size change below: an existing file must keep its data when
// it is opened.
static constexpr int k_nCreateFlags = O_WRONLY | O_CREAT | O_CLOEXEC;

static char *DuplicateText( const char *pchText )
{
	// The count includes the final NUL. The copy belongs to the caller and must be freed through
	// g_pMemAllocTavok.
	size_t cubText = strlen( pchText ) + 1;
	return static_cast< char * >( memcpy( g_pMemAllocTavok->Alloc( cubText ), pchText, cubText ) );
}

CPathString::CPathString( const char *pchPath, const char *pchBaseDirectory )
{
	char rgchPath[MAX_UNICODE_PATH_IN_UTF8];
	// A NULL or unusable path becomes "", not a NULL pointer, so the copying members can call
	// strlen on m_pchPath without a test.
	if ( !pchPath || !Q_MakeAbsolutePath( rgchPath, sizeof( rgchPath ), pchPath, pchBaseDirectory ) )
		rgchPath[0] = '\0';
	V_FixDoubleSlashes( rgchPath );
	m_pchPath = DuplicateText( rgchPath );
}

// The wide form is not copied; the new object converts its own when asked.
CPathString::CPathString( const CPathString &other ) : m_pchPath( DuplicateText( other.m_pchPath ) ) {}

CPathString &CPathString::operator=( const CPathString &other )
{
	// The copy is made before the old text is freed, so assigning an object to itself works.
	g_pMemAllocTavok->Free( std::exchange( m_pchPath, DuplicateText( other.m_pchPath ) ) );
	// The cached wide form belongs to the old path. Without this reset, GetWidePath would go on
	// returning it.
	g_pMemAllocTavok->Free( std::exchange( m_pwchPath, nullptr ) );
	return *this;
}

CPathString::~CPathString()
{
	g_pMemAllocTavok->Free( m_pchPath );
	g_pMemAllocTavok->Free( m_pwchPath );
}

const wchar_t *CPathString::GetWidePath()
{
	PrecomputeWidePath();
	return m_pwchPath;
}

void CPathString::PrecomputeWidePath()
{
	if ( m_pwchPath )
		return;
	// UTF-8 never has fewer bytes than characters, so one wchar_t per byte is enough. A two-byte
	// letter gets room for two and uses one.
	int cubWide = ( Q_strlen( m_pchPath ) + 1 ) * sizeof( wchar_t );
	m_pwchPath = static_cast< wchar_t * >( g_pMemAllocTavok->Alloc( cubWide ) );
	Q_UTF8ToUTF32( m_pchPath, m_pwchPath, cubWide );
}

DEFINE_VALIDATE( CPathString, m_pchPath, m_pwchPath )

// All 0 when the path cannot be examined; anything that can has a kind in st_mode.
static struct stat StatusOf( const char *pchPath )
{
	struct stat status;
	if ( PathMatchStat( CPathString( pchPath ).GetFullPath(), &status ) != 0 )
		return {};
	return status;
}

static FilePtr_t OpenToRead( const char *pchPath )
{
	// The "e" in the mode sets close-on-exec, so child programs do not inherit the file.
	return FilePtr_t( PathMatchFopen( pchPath, "rbe" ), fclose );
}

bool BLoadFileIntoBuffer( const char *pchPath, CUtlBuffer &buffer, bool bText )
{
	buffer.SetBufferType( bText, bText );

	// The size is that of the file that was opened, even if another takes its name meanwhile.
	FilePtr_t pFile = OpenToRead( CPathString( pchPath ).GetFullPath() );
	struct stat status;
	// One more byte is needed for the NUL, and the sum must fit an int: 2147483646 bytes pass,
	// 2147483647 do not.
	if ( !pFile || fstat( fileno( pFile.get() ), &status ) != 0 || S_ISDIR( status.st_mode ) || status.st_size >= INT_MAX )
		return false;

	int cubFile = status.st_size;
	if ( buffer.IsReadOnly() || !buffer.EnsureCapacity( cubFile + 1 ) || !buffer.IsValid() )
		return false;
	// Clearing waits until the file is open and the capacity is there, so a missing file does not
	// empty the buffer. Only the buffer type has changed by then.
	buffer.Clear();

	char *pchData = static_cast< char * >( buffer.Base() );
	// With an item size of 1 the result is a byte count. If the file shrank meanwhile, the buffer
	// keeps the bytes that were read, but the function returns false.
	int cubRead = fread( pchData, 1, cubFile, pFile.get() );
	buffer.SeekPut( CUtlBuffer::SEEK_HEAD, cubRead );
	pchData[cubRead] = '\0';
	return cubRead == cubFile;
}

bool BLoadFileIntoBuffers( const char *pchPath, const CUtlVector< CUtlBuffer * > &vecBuffers )
{
	FilePtr_t pFile = OpenToRead( CPathString( pchPath ).GetFullPath() );
	if ( !pFile )
		return false;

	for ( CUtlBuffer *pBuffer : vecBuffers )
	{
		// Capacity decides the split, not the current contents: buffers of 16 and 100 bytes
		// receive bytes 0-15 and 16-115 of the file. A capacity of 0 skips fread, which would
		// return 0 and look like a failure.
		int cubWanted = pBuffer->NumAllocated();
		if ( !pBuffer->IsValid() || ( cubWanted > 0 && fread( pBuffer->Base(), cubWanted, 1, pFile.get() ) != 1 ) )
			return false;
		pBuffer->SeekPut( CUtlBuffer::SEEK_HEAD, cubWanted );
	}
	return true;
}

static bool BWriteFile( const char *pchPath, const char *pchMode, std::span< const CUtlBuffer *const > buffers, bool bFlush )
{
	CPathString path( pchPath );
	// The result is ignored because the open that follows decides whether the folder is usable.
	BCreateParentDirectories( path.GetFullPath() );
	FILE *pFile = PathMatchFopen( path.GetFullPath(), pchMode );
	if ( !pFile )
		return false;

	bool bWritten = true;
	for ( const CUtlBuffer *pBuffer : buffers )
	{
		// After one failure the remaining buffers are skipped, but the loop runs out so that
		// fclose is still reached. Empty buffers are passed over because fwrite returns 0 for
		// them.
		if ( bWritten && pBuffer->TellPut() > 0 )
			bWritten = fwrite( pBuffer->Base(), pBuffer->TellPut(), 1, pFile ) == 1;
	}
	// This hands the data to the system; it does not wait for the disk.
	if ( bWritten && bFlush )
		bWritten = fflush( pFile ) == 0;

	// The stream's buffer is written here, so a full disk may only show now.
	return fclose( pFile ) == 0 && bWritten;
}

bool BWriteWholeToDescriptor( int fd, const void *pvData, uint32 cubData )
{
	// When a disk becomes full, the first write is short. Only the next one fails and sets errno.
	const uint8 *pubNext = static_cast< const uint8 * >( pvData );
	while ( cubData > 0 )
	{
		// A call interrupted by a signal is repeated. If 600 of 1000 bytes are written, the next
		// round starts at byte 600 with 400 left.
		ssize_t cubWritten = TEMP_FAILURE_RETRY( write( fd, pubNext, cubData ) );
		if ( cubWritten <= 0 )
			return false;
		pubNext += cubWritten;
		cubData -= cubWritten;
	}
	return true;
}

bool BWriteBufferToFile( const CUtlBuffer &buffer, const char *pchPath, bool bFlush )
{
	const CUtlBuffer *rgpBuffers[] = { &buffer };
	return BWriteFile( pchPath, "w+e", rgpBuffers, bFlush );
}

bool BWriteBuffersToFile( const CUtlVector< CUtlBuffer * > &vecBuffers, const char *pchPath, bool bFlush )
{
	return BWriteFile( pchPath, "w+e", { vecBuffers.begin(), vecBuffers.end() }, bFlush );
}

bool BCreateFileIfMissing( const char *pchPath )
{
	// Append mode creates a missing file but does not truncate an existing one, and the empty list
	// writes nothing.
	return BWriteFile( pchPath, "ae", {}, false );
}

bool BFileExists( const char *pchPath )
{
	return StatusOf( pchPath ).st_mode != 0;
}

bool BDirectoryExists( const char *pchPath )
{
	return S_ISDIR( StatusOf( pchPath ).st_mode );
}

bool BIsSameFile( const char *pchPath, const char *pchOther )
{
	struct stat status = StatusOf( pchPath );
	struct stat other = StatusOf( pchOther );
	// Two missing paths would both have device 0 and inode 0, so the mode test keeps them from
	// counting as the same file. Inode numbers are unique only within one device.
	return status.st_mode != 0 && status.st_dev == other.st_dev && status.st_ino == other.st_ino;
}

int64 GetFileSizeByPath( const char *pchPath )
{
	struct stat status = StatusOf( pchPath );
	return S_ISREG( status.st_mode ) ? status.st_size : -1;
}

int64 GetFileModificationTime( const char *pchPath )
{
	return StatusOf( pchPath ).st_mtime;
}

int64 GetFileChangeTime( const char *pchPath )
{
	return StatusOf( pchPath ).st_ctime;
}

bool BFileIsReadOnly( const char *pchPath )
{
	mode_t mode = StatusOf( pchPath ).st_mode;
	// A missing file has mode 0 and so no write bits either, hence the first test. Mode 0444 gives
	// true and 0644 false, whoever the user is.
	return mode != 0 && !( mode & ( S_IWUSR | S_IWGRP | S_IWOTH ) );
}

bool BFileIsExecutable( const char *pchPath )
{
	mode_t mode = StatusOf( pchPath ).st_mode;
	// On a folder these bits permit entering it, not running it.
	return !S_ISDIR( mode ) && ( mode & ( S_IXUSR | S_IXGRP | S_IXOTH ) );
}

uint32 GetFileSystemBlockSize( const char *pchPath )
{
	constexpr uint32 k_cubUsualSector = 512;
	struct stat status = StatusOf( pchPath );
	return status.st_blksize > 0 ? status.st_blksize : k_cubUsualSector;
}

// The count of free blocks is in units of f_frsize, so 1000 blocks of 4096 bytes give 4096000. The
// cast makes the product 64 bits wide.
bool BGetFreeDiskSpace( const char *pchPath, uint64 *pcubFree )
{
	*pcubFree = 0;
	struct statvfs disk;
	if ( statvfs( CMatchedPath( pchPath ), &disk ) != 0 )
	{
		AssertMsg( false, "Failed to determine free disk space, error %d", errno );
		return false;
	}
	*pcubFree = uint64( disk.f_frsize ) * disk.f_bavail;
	return true;
}

bool BSetFileSize( const char *pchPath, int64 cubSize )
{
	CPathString path( pchPath );
	auto Open = [&] { return PathMatchOpen( path.GetFullPath(), k_nCreateFlags, S_IRWXU ); };
	int fd = Open();
	// Folders are created only after a failed open, so the usual case needs no extra calls.
	if ( fd < 0 && BCreateParentDirectories( path.GetFullPath() ) )
		fd = Open();

	CFileDescriptor file( fd );
	// A 10-byte file set to 4 keeps its first 4 bytes; set to 20 it gains 10 zero bytes. If
	// ftruncate fails, the destructor closes the file.
	return file.BIsOpen() && ftruncate( file.Get(), cubSize ) == 0 && file.BClose();
}

bool BMakeFileWritable( const char *pchPath )
{
	mode_t mode = StatusOf( pchPath ).st_mode;
	if ( mode == 0 )
		return false;
	// Adds only the owner's bit, so 0444 becomes 0644. If the bit is set already, nothing is
	// changed.
	return ( mode & S_IWUSR ) || PathMatchChmod( CPathString( pchPath ).GetFullPath(), mode | S_IWUSR ) == 0;
}

bool BSetFileTime( const char *pchPath, time_t time )
{
	utimbuf times = { time, time };
	return PathMatchUtime( CPathString( pchPath ).GetFullPath(), &times ) == 0;
}

bool BRenameFile( const char *pchFrom, const char *pchTo )
{
	return PathMatchRename( CPathString( pchFrom ).GetFullPath(), CPathString( pchTo ).GetFullPath() ) == 0;
}

bool BUnlinkFile( const char *pchPath )
{
	return PathMatchUnlink( CPathString( pchPath ).GetFullPath() ) == 0;
}

bool BDeleteFile( const char *pchPath )
{
	// A path that is too long comes out empty, and unlink would call that "not found".
	CPathString path( pchPath );
	if ( !*path.GetFullPath() )
		return false;

	// The error tells a file that is not there from one that this user cannot reach.
	CMatchedPath matched( path.GetFullPath() );
	// errno must be read before another call can change it. ENOTDIR means that a parent in the
	// path is not a folder, so the file cannot exist.
	if ( unlink( matched ) == 0 || errno == ENOENT || errno == ENOTDIR )
		return true;
	// Other errors get one more try with the write bit set. The result is ignored because the
	// second unlink decides.
	BMakeFileWritable( pchPath );
	return BUnlinkFile( pchPath );
}

bool BMoveFile( const char *, const char * )
{
	Assert( !"implement MoveFile" );
	return false;
}

int GetFileSystemType( const char * )
{
	AssertMsg( false, "Don't know how to check filesystem type on POSIX!" );
	return 0;
}

bool BGetTempFilePath( CUtlString *pstrPath )
{
	const char *pchFolder = getenv( "TMPDIR" );
	char rgchPath[PATH_MAX];
	// mkostemp replaces the six X in place, so rgchPath holds the real name afterwards. The
	// temporary descriptor object closes the file at once, and the empty file stays.
	Q_snprintf( rgchPath, sizeof( rgchPath ), "%s/%s", pchFolder && *pchFolder ? pchFolder : "/tmp", "tavokXXXXXX" );

	// Creates the file, so that no other user can take the name.
	if ( !CFileDescriptor( mkostemp( rgchPath, O_CLOEXEC ) ).BIsOpen() )
		return false;
	pstrPath->Set( rgchPath );
	return true;
}

static FilePtr_t OpenBesideProgram( const char *pchFileName )
{
	char rgchProgram[PATH_MAX];
	char rgchFolder[PATH_MAX];
	// A null pointer is returned if the folder is unknown; unique_ptr does not call fclose for it.
	if ( !PLAT_GetExecutablePath( rgchProgram, sizeof( rgchProgram ) ) ||
		!Q_ExtractFilePath( rgchProgram, rgchFolder, sizeof( rgchFolder ) ) )
		return FilePtr_t( NULL, fclose );
	return OpenToRead( CPathString( pchFileName, rgchFolder ).GetFullPath() );
}

uint32 ReadAppIDFromFile( const char *pchFileName )
{
	// The name as given comes first, so a file in the current folder wins over one beside the
	// program.
	FilePtr_t pFile = OpenToRead( pchFileName );
	if ( !pFile && !Q_IsAbsolutePath( pchFileName ) )
		pFile = OpenBesideProgram( pchFileName );

	char rgchLine[256];
	// An empty file makes fgets return NULL, which gives 0 like a missing file.
	return pFile && fgets( rgchLine, sizeof( rgchLine ), pFile.get() ) ? Q_atoi( rgchLine ) : 0;
}

// "02:05:33 PM" becomes "02:05 PM": the third run of digits goes, with what stands between it and the second.
static void RemoveSeconds( char *pchTime )
{
	// Skips to the next digit and then past the run. At the end of the text it stays on the NUL,
	// so text with fewer numbers is not overrun.
	auto EndOfNextNumber = []( char *pch ) {
		constexpr const char *k_pchDigits = "0123456789";
		pch += strcspn( pch, k_pchDigits );
		return pch + strspn( pch, k_pchDigits );
	};
	char *pchAfterMinutes = EndOfNextNumber( EndOfNextNumber( pchTime ) );
	char *pchAfterSeconds = EndOfNextNumber( pchAfterMinutes );
	// In the example the offsets are 5 and 8, and " PM" moves with its NUL. Source 8-11 and target
	// 5-8 overlap, which memcpy does not allow.
	memmove( pchAfterMinutes, pchAfterSeconds, strlen( pchAfterSeconds ) + 1 );
}

static bool BFormatCalendar( char *pchText, int cubText, const char *pchFormat, const tm &calendar )
{
	if ( cubText <= 0 )
		return false;
	if ( strftime( pchText, cubText, pchFormat, &calendar ) > 0 )
		return true;
	// strftime returns 0 if the text does not fit and leaves the buffer undefined, so it is made
	// an empty string.
	pchText[0] = '\0';
	return false;
}

bool BFormatLocalDateTime(
	time_t time, char *pchDate, int cubDate, char *pchTime, int cubTime, bool bShowSeconds, bool bShortDate )
{
	if ( time <= 0 )
		time = Plat_time();
	tm calendar;
	// The time is tested again because the clock itself may give no usable value.
	if ( time <= 0 || !Plat_localtime( &time, &calendar ) )
		return false;

	// The date is written first, so it stays filled if only the time fails. The long form looks
	// like "Tuesday Mar 05", without a year.
	if ( pchDate && !BFormatCalendar( pchDate, cubDate, bShortDate ? "%x" : "%A %b %d", calendar ) )
		return false;
	if ( pchTime && !BFormatCalendar( pchTime, cubTime, "%X", calendar ) )
		return false;
	// The seconds go only after formatting, so the buffer must have room for them: "14:05:33"
	// needs 9 bytes, although "14:05" takes 6.
	if ( pchTime && !bShowSeconds )
		RemoveSeconds( pchTime );
	return true;
}

bool BFormatLocalDate( time_t time, char *pchDate, int cubDate, bool bShortDate )
{
	return BFormatLocalDateTime( time, pchDate, cubDate, NULL, 0, false, bShortDate );
}

bool BFormatLocalTime( time_t time, char *pchTime, int cubTime, bool bShowSeconds )
{
	return BFormatLocalDateTime( time, NULL, 0, pchTime, cubTime, bShowSeconds, false );
}

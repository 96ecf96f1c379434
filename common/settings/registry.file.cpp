#include "common/settings/registry.file.h"

#include "core0/dbg.h"
#include "core0/pathtools.h"
#include "core0/plattime.h"
#include "core0/validator.h"
#include "core1/KeyValues.parser.h"
#include "core1/fileio.h"
#include "core1/pathmatch.h"
#include "core1/utlbuffer.h"
#include "core1/utlstring.h"

#include <tuple>

static constexpr const char *k_pchRootName = "Registry";

// Creates the file's folder if necessary, but no folder above it.
static bool BWriteRegistryFile( const CUtlBuffer &bufText, const char *pchPath )
{
	char rgchFolder[PATH_MAX];
	if ( !BFileExists( pchPath ) && Q_ExtractFilePath( pchPath, rgchFolder, sizeof( rgchFolder ) ) )
		BCreateDirectory( rgchFolder );
	return BReplaceFile( bufText, pchPath );
}

static bool BIsSameFile( const char *pchPathA, const char *pchPathB )
{
	struct stat a, b;
	return PathMatchStat( pchPathA, &a ) == 0 && PathMatchStat( pchPathB, &b ) == 0 && a.st_dev == b.st_dev &&
		a.st_ino == b.st_ino;
}

CRegistryFile::CRegistryFile() : m_timeLastSave( Plat_time() )
{
	char rgchHome[PATH_MAX];
	Plat_GetHomeFolder( rgchHome, sizeof( rgchHome ) );
	Q_snprintf( m_szFileName, sizeof( m_szFileName ), "%s/.tavok/registry.vdf", rgchHome );

	char rgchResolved[PATH_MAX];
	if ( TavokRealPath( m_szFileName, rgchResolved, sizeof( rgchResolved ) ) )
		Q_strncpy( m_szFileName, rgchResolved, sizeof( m_szFileName ) );

	RemoveAbandonedReplacements( m_szFileName );
	MigrateOlderFile( rgchHome );
}

// The older file replaces the current one, and is set aside only once that has worked. Where a link makes
// the two one file, setting it aside would take the registry away.
void CRegistryFile::MigrateOlderFile( const char *pchHome )
{
	CUtlStringBuilder strOlder( "%s/Tavok/registry.vdf", pchHome );
	CUtlBuffer bufText;
	if ( BIsSameFile( strOlder, m_szFileName ) || !BLoadFileIntoBuffer( strOlder, bufText, false ) )
		return;
	if ( BWriteRegistryFile( bufText, m_szFileName ) )
		std::ignore = BRenameFile( strOlder, CUtlStringBuilder( "%s.old", strOlder.Get() ) );
}

bool CRegistryFile::BChangedOnDisk() const
{
	struct stat status;
	return PathMatchStat( m_szFileName, &status ) == 0 && status.st_mtime > m_FileStat.st_mtime;
}

bool CRegistryFile::BBecameReadable() const
{
	CUtlBuffer bufText;
	return m_bUnread && BLoadFileIntoBuffer( m_szFileName, bufText, true );
}

KeyValues &CRegistryFile::GetTree()
{
	if ( !m_pRegistryKV || BChangedOnDisk() || BBecameReadable() )
		Load();
	return *m_pRegistryKV;
}

void CRegistryFile::Load()
{
	m_pRegistryKV.Assign( new KeyValues( k_pchRootName ) );
	m_bDirty = m_bUnread = m_bNoRoomForNames = false;

	// The status is taken first: a file that arrives in between is then read once more, and never missed. A damaged
	// file counts as seen too, or each operation would read it again and drop the changes that wait.
	if ( PathMatchStat( m_szFileName, &m_FileStat ) != 0 )
		return;

	CUtlBuffer bufText;
	m_bUnread = !BLoadFileIntoBuffer( m_szFileName, bufText, true );
	CKeyValuesTextParser parser( true );
	if ( !m_bUnread && !m_pRegistryKV->LoadFromBuffer( "registry", bufText, &parser ) )
		m_pRegistryKV.Assign( new KeyValues( k_pchRootName ) );
	m_bNoRoomForNames = parser.BRanOutOfNames();
}

void CRegistryFile::Save()
{
	// If the last read failed (say, EMFILE), the tree lacks the file's keys. Reload, or saving would erase them.
	if ( m_bDirty && BBecameReadable() )
		Load();
	if ( !m_bDirty )
		return;

	bool bLosesData = BChangedOnDisk() || ( m_bUnread && !m_bSaveFailing );
	AssertMsg( !bLosesData, "on disk registry has changed and is marked dirty - we're about to lose data." );

	CUtlBuffer bufText( 0, 0, CUtlBuffer::TEXT_BUFFER );
	bool bSaved = m_pRegistryKV->WriteAsText( bufText ) && BWriteRegistryFile( bufText, m_szFileName );
	if ( !bSaved && !m_bSaveFailing )
		Warning( "Failed to write registry file %s\n", m_szFileName );
	m_bDirty = m_bSaveFailing = !bSaved;
	m_bUnread = m_bUnread && !bSaved;

	// Also after a failure: what a write in place has left behind must not be taken for news.
	PathMatchStat( m_szFileName, &m_FileStat );
}

void CRegistryFile::MarkChanged()
{
	AssertOrReturn( BIsWritable() );
	m_bDirty = true;
	if ( !m_bDeferSaves )
		Save();
}

void CRegistryFile::RunFrame()
{
	m_bDeferSaves = true;
	if ( !m_bDirty )
		return;

	time_t timeNow = Plat_time();
	if ( timeNow > m_timeLastSave )
	{
		Save();
		m_timeLastSave = timeNow;
	}
}

void CRegistryFile::Shutdown()
{
	Save();
	Release();
	m_bDeferSaves = false;
}

void CRegistryFile::Release()
{
	m_pRegistryKV.Assign( NULL );
	m_bDirty = false;
}

void CRegistryFile::Validate( CValidator &validator, const char *pchName )
{
	if ( !m_pRegistryKV )
		return;
	CValidateScope scope( validator, "CRegistryFile", this, pchName );
	validator.ClaimMemory( m_pRegistryKV );
	m_pRegistryKV->Validate( validator, "m_pRegistryKV" );
}

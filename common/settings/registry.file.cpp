#include "common/settings/registry.file.h"

#include "core0/dbg.h"
#include "core0/pathtools.h"
#include "core0/plattime.h"
#include "core1/KeyValues.parser.h"
#include "core1/fileio.h"
#include "core1/pathmatch.h"
#include "core1/utlbuffer.h"
#include "public/core1/utlstring.h"
#include "core1/validate.h"

#include <tuple>

static constexpr const char *k_pchRootName = "Registry";

// Creates no folder above the file's own.
static void CreateFolderOf( const char *pchPath )
{
	char rgchFolder[PATH_MAX];
	if ( !BFileExists( pchPath ) && Q_ExtractFilePath( pchPath, rgchFolder, sizeof( rgchFolder ) ) )
		BCreateDirectory( rgchFolder );
}

CRegistryFile::CRegistryFile() : m_timeLastSave( Plat_time() )
{
	char rgchHome[PATH_MAX];
	Plat_GetHomeFolder( rgchHome, sizeof( rgchHome ) );
	Q_snprintf( m_szFileName, sizeof( m_szFileName ), "%s/.tavok/registry.vdf", rgchHome );

	char rgchResolved[PATH_MAX];
	if ( TavokRealPath( m_szFileName, rgchResolved, sizeof( rgchResolved ) ) )
		Q_strncpy( m_szFileName, rgchResolved, sizeof( m_szFileName ) );

	MigrateOlderFile( rgchHome );
}

// Copies the older file over the current one, and renames it after that has worked. If both paths lead to the same file, because
// of a link, it must not be renamed.
void CRegistryFile::MigrateOlderFile( const char *pchHome )
{
	CUtlStringBuilder strOlder( "%s/Tavok/registry.vdf", pchHome );
	CUtlBuffer bufText;
	if ( BIsSameFile( strOlder, m_szFileName ) || !BLoadFileIntoBuffer( strOlder, bufText, false ) )
		return;
	CreateFolderOf( m_szFileName );
	if ( BReplaceFile( bufText, m_szFileName ) )
		std::ignore = BRenameFile( strOlder, CUtlStringBuilder( "%s.old", strOlder.Get() ) );
}

bool CRegistryFile::BChangedOnDisk() const
{
	FileVersion_t version = GetFileVersion( m_szFileName );
	return version.BExists() && version != m_fileVersion;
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

	// Reads the version before the contents. If the file is replaced in between, it is then read again, and no change is missed.
	m_fileVersion = GetFileVersion( m_szFileName );
	if ( !m_fileVersion.BExists() )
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
	// If the last read failed (say, EMFILE), the tree lacks the file's keys, and saving it would erase them.
	if ( m_bDirty && BBecameReadable() )
		Load();
	if ( !m_bDirty )
		return;

	const bool bLosesData = BChangedOnDisk() || ( m_bUnread && !m_bSaveFailing );
	AssertMsg( !bLosesData, "on disk registry has changed and is marked dirty - we're about to lose data." );

	CreateFolderOf( m_szFileName );
	CUtlBuffer bufText( 0, 0, CUtlBuffer::TEXT_BUFFER );
	bool bSaved = m_pRegistryKV->WriteAsText( bufText ) && BReplaceFile( bufText, m_szFileName );
	if ( !bSaved && !m_bSaveFailing )
		Warning( "Failed to write registry file %s\n", m_szFileName );
	m_bDirty = m_bSaveFailing = !bSaved;
	m_bUnread = m_bUnread && !bSaved;

	// Store the version after a failure too. Otherwise, a partly written file would look like a change by another process.
	m_fileVersion = GetFileVersion( m_szFileName );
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
	m_pRegistryKV.Assign( NULL );
	m_bDirty = m_bDeferSaves = false;
}

void CRegistryFile::Validate( CValidator &validator, const char *pchName )
{
	if ( !m_pRegistryKV )
		return;
	CValidateScope scope( validator, "CRegistryFile", this, pchName );
	ValidateOwned( m_pRegistryKV );
}

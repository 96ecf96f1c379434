#include "common/log/logfile.h"

#include "common/log/logger.h"
#include "core0/strtools.h"
#include "core1/convar.h"
#include "core1/fileio.h"
#include "public/core1/utlstring.h"
#include "public/rtime.h"

#include <tuple>

namespace
{
// The lines are in a file of their own already. The logger's file gets them only at its most verbose level.
constexpr int k_nLogLevelOfLines = 5;

// Written when a file is opened, to separate the new lines from older ones.
constexpr std::string_view k_separator = "\n\n";

ConVar log_files_always_flush( "log_files_always_flush", "0", FCVAR_NONE, "Flush log files after every line" );

constinit std::atomic< CLogFile::BaseFolderFunc_t > s_pfnGetUserBaseFolder = NULL;
}  // namespace

void CLogFile::SetBaseFolderFunc( BaseFolderFunc_t pfnGetUserBaseFolder )
{
	s_pfnGetUserBaseFolder = pfnGetUserBaseFolder;
}

CLogFile::CLogFile( const char *pchName, int iLogGroup, uint32 cubMaxFileSize, int nLevel )
	: m_cubMaxFileSize( cubMaxFileSize ), m_nLevel( nLevel ), m_iLogGroup( iLogGroup )
{
	Q_strncpy( m_rgchName, pchName, sizeof( m_rgchName ) );
}

void CLogFile::SetName( const char *pchName )
{
	if ( Q_strncmp( m_rgchName, pchName, sizeof( m_rgchName ) - 1 ) == 0 )
		return;
	Close();
	Q_strncpy( m_rgchName, pchName, sizeof( m_rgchName ) );
}

void CLogFile::Log( const char *pchText, bool bFlush )
{
	if ( m_cubMaxFileSize == 0 )
		return;

	CUtlStringBuilder line( "[%s] %s\r\n", CRTime::FormatLocalDateTime( CRTime::RTime32TimeCur() ), pchText );
	CLogger::Log( m_iLogGroup, k_ESpewMessage, m_nLevel, k_nLogLevelOfLines, "%s", line.Get() );
	if ( !BIsOpen() && !BOpen() )
		return;

	std::ignore = Write( line.Get(), line.Length() );
	if ( bFlush || log_files_always_flush.GetBool() )
		Flush();
}

bool CLogFile::BOpen()
{
	BaseFolderFunc_t pfnGetUserBaseFolder = s_pfnGetUserBaseFolder;
	if ( !pfnGetUserBaseFolder )
		return false;

	const char *pchBaseFolder = pfnGetUserBaseFolder();
	CUtlStringBuilder current( "%s/logs/%s.txt", pchBaseFolder, m_rgchName );
	if ( GetFileSizeByPath( current ) >= m_cubMaxFileSize )
	{
		// If this fails, the new lines are appended to the full file.
		CUtlStringBuilder previous( "%s/logs/%s.previous.txt", pchBaseFolder, m_rgchName );
		BDeleteFile( previous );
		std::ignore = BRenameFile( current, previous );
	}

	if ( !BSetFile( current, true ) )
		return false;
	std::ignore = Write( k_separator.data(), k_separator.size() );
	return true;
}

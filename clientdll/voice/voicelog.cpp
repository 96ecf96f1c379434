/*
 * Keeps one log file for the whole process in s_fileLog. VoiceLog writes nothing until
 * OpenVoiceLog has opened the file, and stops again after CloseVoiceLog.
 */
#include "clientdll/voice/voicelog.h"

#include "core0/dbg.h"
#include "core1/filestream.h"
#include "core1/interface.h"
#include "public/core1/utlstring.h"
#include "corestd/commandline.h"
#include "public/rtime.h"

static CCommandLineParam s_paramLogVoice( "-log_voice", "writes voice chat data to the logs/voice_log.txt file" );
static CFileWriter s_fileLog;

bool BVoiceLogRequested()
{
	return s_paramLogVoice.BIsPresent();
}

void OpenVoiceLog()
{
	// A repeated call leaves the open file as it is.
	if ( s_fileLog.BIsOpen() || !BVoiceLogRequested() )
		return;

	// The host may name the folder. If it does not, the path is relative.
	static const auto s_pfnGetBaseUserDir =
		reinterpret_cast< void ( * )( char *, int, int ) >( GetModuleProcAddress( NULL, "GetBaseUserDir" ) );
	// It stays empty if the host has no such function, which gives "logs/voice_log.txt". With the
	// folder "/home/u" the path becomes "/home/u/logs/voice_log.txt".
	char szFolder[4096] = "";
	if ( s_pfnGetBaseUserDir )
		s_pfnGetBaseUserDir( szFolder, sizeof( szFolder ), 0 );

	// Voice works without its log.
	(void)s_fileLog.BSetFile( CUtlStringBuilder( "%s%slogs/voice_log.txt", szFolder, szFolder[0] ? "/" : "" ), true );
}

void CloseVoiceLog()
{
	s_fileLog.Close();
}

void VoiceLog( CTavokID tavokID, const char *pchFormat, ... )
{
	if ( !s_fileLog.BIsOpen() )
		return;

	char szText[2048];
	va_list args;
	va_start( args, pchFormat );
	Q_vsnprintf( szText, sizeof( szText ), pchFormat, args );
	va_end( args );

	char szLine[2048];
	s_fileLog.Printf( szLine, sizeof( szLine ), "[%s]%s : %s", CRTime::FormatLocalDateTime( CRTime::RefreshCurrentTime() ),
		tavokID.FormatText(), szText );
	// The console gets the bare text, without the time and the id.
	Msg( "%s", szText );
}

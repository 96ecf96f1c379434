#include "common/log/logger.instance.h"

#include "core0/strtools.h"
#include "core0/threadtools.h"
#include "core1/validate.h"

#include <utility>

namespace
{
constexpr int k_cRepeatsWritten = 5;

constinit CLogInstance::OpenFunc_t s_pfnOpen = NULL;

bool BEndsLine( std::string_view text )
{
	return text.ends_with( '\n' );
}
}  // namespace

void CLogInstance::SetOpenFunc( OpenFunc_t pfnOpen )
{
	s_pfnOpen = pfnOpen;
}

CLogInstance::CLogInstance( bool bPrimary, const char *pchPrefixFileName )
	: m_bPrimary( bPrimary ), m_strPrefixFileName( pchPrefixFileName )
{}

CLogInstance::~CLogInstance()
{
	if ( !BClose() )
		fclose( m_pFile );
}

bool CLogInstance::BOpen()
{
	AssertAs( !m_pFile, "NULL == m_pFile" );
	AssertAs( !m_strPrefixFileName.IsEmpty(), "0 != m_rgchPrefixFileName[0]" );
	if ( !s_pfnOpen )
		Assert( false );
	else if ( !m_pFile )
		m_pFile = s_pfnOpen( m_strPrefixFileName );
	return m_pFile != NULL;
}

bool CLogInstance::BClose()
{
	if ( !m_pFile )
		return true;

	Write( "Log stopped.\n" );
	if ( fflush( m_pFile ) != 0 )
		return false;
	m_cubWritten = 0;
	fclose( std::exchange( m_pFile, nullptr ) );
	return true;
}

bool CLogInstance::BSetFileName( const char *pchPrefixFileName )
{
	if ( !BClose() )
	{
		Write( "Close before rename failed. Log will keep its old name\n" );
		return false;
	}
	m_strPrefixFileName = pchPrefixFileName;
	return true;
}

bool CLogInstance::BTearOffLogFile()
{
	if ( BClose() )
		return BOpen();

	AssertMsgOnce( false, "Failed to close logfile with prefix %s during BTearOffLogFile call!", GetFileName() );
	return false;
}

void CLogInstance::EmitEventNow( const std::shared_ptr< CLogEvent > &pLogEvent, bool bFileOnly )
{
	AssertOrReturn( ThreadInMainThread() );
	AssertOrReturn( pLogEvent );

	const CLogEvent &event = *pLogEvent;
	char rgchText[k_cubText];
	event.DeserializeVaArgs( rgchText, sizeof( rgchText ) );

	bool bHooks = m_bPrimary && !bFileOnly;
	if ( bHooks )
		CLogger::PublishLogEvent( event, rgchText );

	// A watching log writes every event that its filters accept, whatever its levels.
	bool bFile = !m_bPrimary || BLogGroupPassesLog( event.m_iLogGroup, event.m_nLogLevel );
	bool bConsole = bHooks && BLogGroupPassesConsole( event.m_iLogGroup, event.m_nConsoleLevel );
	bool bFailure = bHooks && event.m_context.BIsFailure();
	if ( !( bFile || bConsole || bFailure ) || !BShortenRepeats( pLogEvent, rgchText ) )
		return;

	char rgchPrefixed[k_cubText];
	if ( bConsole )
	{
		event.GeneratePrefixFromLogWatchParam( rgchPrefixed, sizeof( rgchPrefixed ), rgchText, false );
		bool bAtLineStart = std::exchange( m_bConsoleAtLineStart, BEndsLine( rgchText ) );
		CLogger::CallConsoleOutput( event.m_context.m_eSpewType, bAtLineStart ? rgchPrefixed : rgchText );
	}

	event.GeneratePrefixFromLogWatchParam( rgchPrefixed, sizeof( rgchPrefixed ), rgchText, true );
	if ( bFile )
		WriteToLog( "%s", m_bFileAtLineStart ? rgchPrefixed : rgchText );
	if ( bFailure )
		CLogger::CallFailureOutput( event.m_context.m_eSpewType, rgchPrefixed, rgchText );
}

// Shortens the text if the message repeats. Returns false if nothing is to be written.
bool CLogInstance::BShortenRepeats( const std::shared_ptr< CLogEvent > &pLogEvent, char ( &rgchText )[k_cubText] )
{
	bool bProgressMark = strcmp( rgchText, "." ) == 0 || strcmp( rgchText, "*" ) == 0;
	if ( bProgressMark )
		return true;

	if ( m_pLogEventPrev && pLogEvent->BRepeats( *m_pLogEventPrev ) )
	{
		if ( ++m_cRepeats > k_cRepeatsWritten )
			Q_strncpy( rgchText, "...", k_cubText );
		return m_cRepeats <= k_cRepeatsWritten + 1;
	}

	if ( m_cRepeats > k_cRepeatsWritten )
	{
		CUtlStringBuilder text( "Last Message Repeated %d times.\n%s", m_cRepeats - k_cRepeatsWritten, rgchText );
		Q_strncpy( rgchText, text, k_cubText );
	}
	m_cRepeats = 0;
	m_pLogEventPrev = pLogEvent;
	return true;
}

void CLogInstance::WriteToLog( const char *pchFormat, ... )
{
	if ( !m_pFile || ( m_bFileAtLineStart && strcmp( pchFormat, "\n" ) == 0 ) )
		return;

	char rgchText[1024];
	va_list args;
	va_start( args, pchFormat );
	Q_vsnprintf( rgchText, sizeof( rgchText ), pchFormat, args );
	va_end( args );

	Write( rgchText );
	if ( m_cubWritten > k_cubTearOff && ThreadInMainThread() )
		BTearOffLogFile();
}

void CLogInstance::Write( const char *pchText )
{
	size_t cch = strlen( pchText );
	if ( cch == 0 )
		return;

	size_t ret = fwrite( pchText, cch, 1, m_pFile );
	Assert( 1 == ret );
	m_cubWritten += cch;
	m_bFileAtLineStart = BEndsLine( pchText );
}

void CLogInstance::FlushStream()
{
	if ( m_pFile )
		fflush( m_pFile );
}

void CLogInstance::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "CLogInstance", this, pchName );
	ValidateOwned( m_strPrefixFileName );

	// Several logs may hold the same event.
	if ( !validator.IsClaimed( m_pLogEventPrev.get() ) )
		ValidateOwned( m_pLogEventPrev );
}

#include "tests/recording/recorder.h"

#include "public/core1/utlstring.h"
#include "tests/support/bytes.h"

#include <utility>

static constexpr size_t k_cubShown = 24;
static constexpr std::string_view k_letters = "abcdefghijklmnop";

static std::string Quoted( const char *pchString )
{
	return pchString ? std::string( 1, '"' ).append( pchString ) + '"' : "NULL";
}

// So that a sanitizer notices a block that is smaller than the method was told.
static void TouchLastByte( const void *pvData, size_t cubData )
{
	if ( cubData > 0 )
		(void)uint8( static_cast< const volatile uint8 * >( pvData )[cubData - 1] );
}

std::string CRecorder::Take()
{
	std::lock_guard lock( m_mutex );
	return std::exchange( m_strCalls, {} );
}

void CRecorder::Begin( const char *pchMethod )
{
	m_strMethod = pchMethod;
	m_strArguments.clear();
	m_nNextOut = 3;
}

void CRecorder::EndLine()
{
	std::lock_guard lock( m_mutex );
	m_strCalls.append( m_strCalls.empty() ? "" : "; " ).append( m_strMethod );
	m_strCalls.append( m_strArguments.empty() ? "()" : "( " + m_strArguments + " )" );
}

void CRecorder::Add( std::string_view argument )
{
	m_strArguments.append( m_strArguments.empty() ? "" : ", " ).append( argument );
}

void CRecorder::AddInteger( int64 nValue )
{
	Add( std::to_string( nValue ) );
}

void CRecorder::AddFloat( double flValue )
{
	Add( CFormatBuffer< 32 >( "%g", flValue ).Get() );
}

void CRecorder::In( const char *pchString )
{
	Add( Quoted( pchString ) );
}

void CRecorder::In( CTavokID tavokID )
{
	Add( CFormatBuffer< 32 >( "id:%llu", tavokID.ToUint64() ).Get() );
}

void CRecorder::In( CGameID gameID )
{
	Add( CFormatBuffer< 32 >( "game:%llu", gameID.ToUint64() ).Get() );
}

void CRecorder::In( const IPCStringList_t *pList )
{
	std::string strList = "{";
	for ( int i = 0; pList && i < pList->m_cStrings; i++ )
		strList.append( i ? " " : "" ).append( Quoted( pList->m_ppchStrings[i] ) );
	Add( pList ? strList + '}' : "NULL" );
}

void CRecorder::AddBytes( const void *pvData, size_t cubData, size_t cubAlignment )
{
	TouchLastByte( pvData, cubData );
	if ( uintptr_t( pvData ) % cubAlignment != 0 )
		Add( "misaligned" );
	else if ( !pvData )
		Add( "NULL" );
	else if ( cubData > k_cubShown )
		Add( CFormatBuffer< 32 >( "<%zu bytes>", cubData ).Get() );
	else
		Add( CFormatBuffer< 64 >( "<%s>", Hex( { static_cast< const char * >( pvData ), cubData } ).c_str() ).Get() );
}

bool CRecorder::BAddOut( const void *pvValue )
{
	Add( pvValue ? "out" : "NULL" );
	return pvValue && m_bWriteOuts;
}

void CRecorder::Buffer( void *pvData, int32 cElements, size_t cubElement )
{
	Add( CFormatBuffer< 32 >( "%s[%d]", pvData ? "" : "NULL", cElements ).Get() );
	if ( cElements <= 0 )
		return;

	TouchLastByte( pvData, cElements * cubElement );
	if ( m_bWriteOuts )
		k_letters.copy( static_cast< char * >( pvData ), cElements * cubElement );
}

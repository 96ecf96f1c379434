#include "common/log/logger.event.h"

#include "core0/strtools.h"
#include "core0/unicode.h"
#include "public/core1/utlstring.h"
#include "core1/validate.h"
#include "public/rtime.h"
#include "public/tavokid.h"

#include <algorithm>
#include <string>
#include <tuple>

namespace
{
constexpr int k_cubInitialArguments = 80;
constexpr size_t k_cchMaxConversion = 47;
constexpr int k_cchGroupColumn = 9;
constexpr const char *k_pchNullString = "(null)";

enum EArgument
{
	k_EArgumentNone,  // "%%"
	k_EArgumentInt32,
	k_EArgumentInt64,
	k_EArgumentI32,
	k_EArgumentI64,
	k_EArgumentChar,
	k_EArgumentFloat,
	k_EArgumentDouble,
	k_EArgumentString,
	k_EArgumentWideString,

	// Not supported. The size of their arguments is unknown, so the arguments after them cannot be read either.
	k_EArgumentStar,
	k_EArgumentLong,
	k_EArgumentUnknown,
};

struct ConversionKind_t
{
	std::string_view m_qualifier;
	std::string_view m_letters;
	EArgument m_eArgument;
	const char *m_pchStoredQualifier;  // the qualifier for printing the stored value
};

constexpr ConversionKind_t k_rgConversionKinds[] = {
	{ "", "%", k_EArgumentNone, "" },
	{ "", "diuxXp", k_EArgumentInt32, "" },
	{ "h", "diuxX", k_EArgumentInt32, "h" },
	{ "ll", "diuxXo", k_EArgumentInt64, "ll" },
	{ "I32", "diuxX", k_EArgumentI32, "ll" },
	{ "I64", "diuxX", k_EArgumentI64, "ll" },
	{ "", "c", k_EArgumentChar, "" },
	{ "", "f", k_EArgumentFloat, "" },
	{ "", "eE", k_EArgumentDouble, "" },
	{ "", "s", k_EArgumentString, "" },
	{ "", "S", k_EArgumentWideString, "" },
	{ "l", "s", k_EArgumentWideString, "" },
};

// One conversion of a format, such as "%5.2f". Used both for storing the arguments and for printing them.
struct Conversion_t
{
	explicit Conversion_t( const char *pchPercent );

	bool BRefused() const { return m_eArgument >= k_EArgumentStar; }
	bool BOldQualifier() const { return m_eArgument == k_EArgumentI32 || m_eArgument == k_EArgumentI64; }

	// A string with a precision need not be terminated.
	size_t MaxStringLength() const
	{
		size_t iDot = m_options.find( '.' );
		return iDot == m_options.npos ? INT32_MAX : std::max( Q_atoi( m_options.data() + iDot + 1 ), 0 );
	}

	std::string_view m_options;  // flags, width and precision
	EArgument m_eArgument = k_EArgumentUnknown;
	const char *m_pchStoredQualifier = "";
	char m_chLetter = '\0';
	const char *m_pchEnd;  // the end of the conversion or, if it is not supported, of its options
};

Conversion_t::Conversion_t( const char *pchPercent )
	: m_options( pchPercent + 1, std::min( strspn( pchPercent + 1, "-+ #.0123456789" ), k_cchMaxConversion ) ),
	  m_pchEnd( m_options.end() )
{
	std::string_view rest( m_pchEnd );
	for ( const ConversionKind_t &kind : k_rgConversionKinds )
	{
		size_t iLetter = kind.m_qualifier.size();
		if ( !rest.starts_with( kind.m_qualifier ) || kind.m_letters.find( m_pchEnd[iLetter] ) == rest.npos )
			continue;

		m_eArgument = kind.m_eArgument;
		m_pchStoredQualifier = kind.m_pchStoredQualifier;
		m_chLetter = m_eArgument == k_EArgumentWideString ? 's' : rest[iLetter];
		m_pchEnd += iLetter + 1;
		return;
	}

	if ( rest.starts_with( '*' ) )
		m_eArgument = k_EArgumentStar;
	else if ( rest.starts_with( 'l' ) )
		m_eArgument = k_EArgumentLong;
}

void ReportStar()
{
	AssertMsg( false, "Logger does not handle * char as used for a width specifier (where width is a param)" );
}

void ReportRefusal( const Conversion_t &conversion )
{
	const char *pch = conversion.m_pchEnd;
	if ( conversion.m_eArgument == k_EArgumentStar )
		ReportStar();
	else if ( conversion.m_eArgument == k_EArgumentLong )
		AssertMsg( false, "Unsupported format qualifier %c%c", pch[0], pch[1] );
	else
		AssertMsg( false, "Unrecognized character code (%c) in format string, ignoring", pch[0] );
}

void PutText( CUtlBuffer &buffer, const char *pchText, size_t cchMax )
{
	pchText = pchText ? pchText : k_pchNullString;
	buffer.Put( pchText, strnlen( pchText, cchMax ) );
	buffer.PutChar( '\0' );
}

void PutWideText( CUtlBuffer &buffer, const wchar_t *pwchText, size_t cchMax )
{
	if ( !pwchText )
		return PutText( buffer, NULL, cchMax );

	std::wstring wstrText( pwchText, wcsnlen( pwchText, cchMax ) );
	std::string strText( Q_UTF32ToUTF8( wstrText.c_str(), NULL, 0 ), '\0' );
	Q_UTF32ToUTF8( wstrText.c_str(), strText.data(), strText.size() );
	PutText( buffer, strText.c_str(), cchMax );
}

void SerializeArgument( CUtlBuffer &buffer, const Conversion_t &conversion, va_list &args )
{
	switch ( conversion.m_eArgument )
	{
	case k_EArgumentInt32:
		return buffer.PutInt( va_arg( args, int ) );
	case k_EArgumentInt64:
	case k_EArgumentI64:
		return buffer.PutUint64( va_arg( args, uint64 ) );
	case k_EArgumentI32:
		return buffer.PutUint64(
			strchr( "di", conversion.m_chLetter ) ? int64( va_arg( args, int ) ) : int64( va_arg( args, uint ) ) );
	case k_EArgumentChar:
		return buffer.PutChar( va_arg( args, int ) );
	case k_EArgumentFloat:
		return buffer.PutFloat( va_arg( args, double ) );
	case k_EArgumentDouble:
		return buffer.PutDouble( va_arg( args, double ) );
	case k_EArgumentString:
		return PutText( buffer, va_arg( args, const char * ), conversion.MaxStringLength() );
	case k_EArgumentWideString:
		return PutWideText( buffer, va_arg( args, const wchar_t * ), conversion.MaxStringLength() );
	default:
		return;
	}
}

void SerializeVaArgs( CUtlBuffer &buffer, const char *pchFormat, va_list list )
{
	// SerializeArgument takes a reference. At 64 bits a va_list parameter is a pointer and cannot be passed to it.
	va_list args;
	va_copy( args, list );
	for ( const char *pch = strchr( pchFormat, '%' ); pch; )
	{
		Conversion_t conversion( pch );
		if ( conversion.BRefused() )
		{
			ReportRefusal( conversion );
			break;
		}

		AssertMsg( !conversion.BOldQualifier(), "Stop using I64/I32 - use lld or d, respectively" );
		SerializeArgument( buffer, conversion, args );
		pch = strchr( conversion.m_pchEnd, '%' );
	}
	va_end( args );
}

// Returns the number of characters written.
int FormatArgument( char *pchOut, int cubOut, const Conversion_t &conversion, CUtlBuffer &buffer )
{
	CFormatBuffer< 64 > format( "%%%.*s%s%c", int( conversion.m_options.size() ), conversion.m_options.data(),
		conversion.m_pchStoredQualifier, conversion.m_chLetter );
	auto Format = [&]( auto value ) { return Q_snprintf( pchOut, cubOut, format.Get(), value ); };

	switch ( conversion.m_eArgument )
	{
	case k_EArgumentInt32:
		return Format( buffer.GetInt() );
	case k_EArgumentInt64:
	case k_EArgumentI32:
	case k_EArgumentI64:
		return Format( buffer.GetUint64() );
	case k_EArgumentChar:
		return Format( buffer.GetChar() );
	case k_EArgumentFloat:
		return Format( buffer.GetFloat() );
	case k_EArgumentDouble:
		return Format( buffer.GetDouble() );
	case k_EArgumentString:
	case k_EArgumentWideString:
		return Format( buffer.GetStringFast() );
	default:
		return Q_snprintf( pchOut, cubOut, "%%" );
	}
}
}  // namespace

CLogEvent::CLogEvent(
	int iLogGroup, int nConsoleLevel, int nLogLevel, const LogContext_t &context, const char *pchFmt, va_list args )
	: m_iLogGroup( iLogGroup ), m_nConsoleLevel( nConsoleLevel ), m_nLogLevel( nLogLevel ), m_context( context ),
	  m_rtime( CRTime::RTime32TimeCur() ), m_bufferVarArgs( 0, k_cubInitialArguments )
{
	Q_strncpy( m_rgchFormat, pchFmt ? pchFmt : "", sizeof( m_rgchFormat ) );
	SerializeVaArgs( m_bufferVarArgs, m_rgchFormat, args );
}

std::string_view CLogEvent::Arguments() const
{
	return std::string_view( static_cast< const char * >( m_bufferVarArgs.Base() ), m_bufferVarArgs.TellPut() );
}

void CLogEvent::DeserializeVaArgs( char *pchOut, int cubOut ) const
{
	// Several logs may read the same event, so its own buffer's read position must not change.
	CUtlBuffer arguments;
	arguments.Put( m_bufferVarArgs.Base(), m_bufferVarArgs.TellPut() );

	const char *pch = m_rgchFormat;
	int cchOut = 0;
	while ( *pch && cchOut < cubOut - 1 )
	{
		if ( *pch != '%' )
		{
			pchOut[cchOut++] = *pch++;
			continue;
		}

		Conversion_t conversion( pch );
		if ( conversion.m_eArgument == k_EArgumentStar )
			ReportStar();
		else if ( conversion.BRefused() )
			Assert( !"Unrecognized character code in format string, ignoring" );
		if ( conversion.BRefused() )
			break;

		AssertMsg( !conversion.BOldQualifier(), "stop using I64/I32, use lld or d respectively" );
		cchOut += FormatArgument( pchOut + cchOut, cubOut - cchOut, conversion, arguments );
		pch = conversion.m_pchEnd;
	}
	Q_strncpy( pchOut + cchOut, pch, cubOut - cchOut );
}

void CLogEvent::GeneratePrefixFromLogWatchParam( char *pchOut, int cubOut, const char *pchText, bool bWithTime ) const
{
	if ( strcmp( pchText, "\n" ) == 0 )
		return Q_strncpy( pchOut, pchText, cubOut );

	CUtlStringBuilder prefix;
	if ( bWithTime )
		prefix.Format( "%s ", CRTime::FormatLocalDateTime( m_rtime ) );

	const char *pchGroup = GetLogGroupName( m_iLogGroup );
	prefix.AppendFormat( "[%s]%-*s", pchGroup, std::max( k_cchGroupColumn - Q_strlen( pchGroup ), 1 ), "" );

	if ( m_context.m_adr.ip != 0 )
	{
		char rgchAddress[k_cchNetAdrMax];
		m_context.m_adr.ToString( rgchAddress, sizeof( rgchAddress ), true );
		prefix.AppendFormat( "[IP:%s] ", rgchAddress );
	}
	if ( CTavokID( m_context.m_ulTavokID ).GetAccountID() != 0 )
		prefix.AppendFormat( "[ID:%s] ", CTavokID::FormatText( m_context.m_ulTavokID ) );
	if ( m_context.m_gidTransaction != k_GIDNil )
		prefix.AppendFormat( "[TXN:%llu] ", m_context.m_gidTransaction );

	Q_snprintf( pchOut, cubOut, "%s%s", prefix.Get(), pchText );
}

bool CLogEvent::BRepeats( const CLogEvent &other ) const
{
	auto Identity = []( const CLogEvent &event ) {
		const LogContext_t &context = event.m_context;
		return std::tuple( event.m_iLogGroup, event.m_nConsoleLevel, event.m_nLogLevel, context.m_ulTavokID, context.m_adr.ip,
			context.m_usServerType, context.m_gidTransaction, context.m_eSpewType, context.m_unFields,
			std::string_view( event.m_rgchFormat ), event.Arguments() );
	};
	return Identity( *this ) == Identity( other );
}

DEFINE_VALIDATE( CLogEvent, m_bufferVarArgs )

bool CLogWatchParam::BMatches( const LogContext_t &context ) const
{
	if ( m_unFields == k_unWildcard )
		return true;

	auto BFieldMatches = [&]( ELogContextField eField, uint64 ulWanted, uint64 ulAny, uint64 ulActual ) {
		return ( m_unFields & context.m_unFields & eField ) && ( ulWanted == ulAny || ulWanted == ulActual );
	};

	return BFieldMatches( k_ELogFieldTavokID, m_ulTavokID, 0, context.m_ulTavokID ) ||
		BFieldMatches( k_ELogFieldAddress, m_unIP, 0, context.m_adr.ip ) ||
		BFieldMatches( k_ELogFieldServerType, m_usServerType, k_usAnyServerType, context.m_usServerType ) ||
		BFieldMatches( k_ELogFieldTransaction, m_gidTransaction, k_GIDNil, context.m_gidTransaction );
}

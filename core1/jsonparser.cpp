#include "core1/jsonparser.h"

#include "core0/strtools.h"
#include "core1/jsonparser.table.h"

#include <new>
#include <stdlib.h>
#include <utility>

using JSONMachine::EAction;
using JSONMachine::EState;

namespace
{

constexpr JSONMachine::CTransitionTable k_transitions;

constexpr int k_nDefaultDepth = 127;
constexpr size_t k_cubInlineText = 3500;

constexpr uint16 k_unHighSurrogate = 0xD800;
constexpr uint16 k_unLowSurrogate = 0xDC00;
constexpr uint16 k_unSurrogateBits = 0x3FF;

// The kind of container at one level of nesting.
enum EMode : char
{
	k_EModeNone,
	k_EModeArray,
	k_EModeDone,    // the outermost level
	k_EModeKey,     // an object, before a member's colon
	k_EModeObject,  // an object, behind it
};

// A stack of bytes. It starts in a buffer inside the parser. When that is full, it doubles, with the configured allocation
// functions.
template < size_t cubInline >
class CByteStack
{
public:
	explicit CByteStack( const JSONParserConfig &config ) : m_config( config ) {}
	~CByteStack() { Release(); }
	CByteStack( const CByteStack & ) = delete;

	size_t Count() const { return m_cub; }
	char &Top() { return m_pch[m_cub - 1]; }
	void Pop() { --m_cub; }
	void Clear() { m_cub = 0; }

	// Returns the bytes as a terminated string. BPush must have reserved room for the terminator.
	const char *Terminate()
	{
		m_pch[m_cub] = '\0';
		return m_pch;
	}

	bool BPush( const char *pch, size_t cub, size_t cubSpare )
	{
		size_t cubWanted = m_cubCapacity;
		while ( cubWanted <= INT32_MAX && cubWanted - m_cub < cub + cubSpare )
			cubWanted *= 2;
		if ( !BReserve( cubWanted ) )
			return false;
		memcpy( m_pch + m_cub, pch, cub );
		m_cub += cub;
		return true;
	}

	bool BReserve( size_t cub )
	{
		if ( cub <= m_cubCapacity )
			return true;
		char *pchNew = cub <= INT32_MAX ? static_cast< char * >( m_config.m_pfnAlloc( cub ) ) : NULL;
		if ( !pchNew )
			return false;
		memcpy( pchNew, m_pch, m_cub );
		Release();
		m_pch = pchNew;
		m_cubCapacity = cub;
		return true;
	}

private:
	void Release()
	{
		if ( m_pch != m_rgchInline )
			m_config.m_pfnFree( m_pch );
	}

	const JSONParserConfig &m_config;
	char *m_pch = m_rgchInline;
	size_t m_cub = 0;
	size_t m_cubCapacity = cubInline;
	char m_rgchInline[cubInline];
};

// The error for a character that is not allowed in a state.
EJSONError ErrorFor( EState eState, int ch )
{
	using enum EState;
	if ( ch < 0 )
		return k_EJSONErrorInvalidChar;
	if ( eState == FirstElement || ( eState == Start && ( ch == '}' || ch == ']' ) ) )
		return k_EJSONErrorUnbalancedCollection;
	if ( eState == FirstKey || eState == Key )
		return k_EJSONErrorExpectedKey;
	if ( eState == Colon )
		return k_EJSONErrorExpectedColon;
	if ( eState == Escape && JSONMachine::BIsValidChar( ch ) )
		return k_EJSONErrorInvalidEscapeSequence;
	if ( eState >= Hex1 && eState <= LowSurrogateU )
		return k_EJSONErrorInvalidUnicodeSequence;
	if ( eState >= Minus && eState <= ExponentDigits && eState != Point )
		return k_EJSONErrorInvalidNumber;
	if ( eState >= T && eState <= Nul )
		return k_EJSONErrorInvalidKeyword;
	return k_EJSONErrorInvalidChar;
}

char Unescaped( char ch )
{
	size_t iLetter = std::string_view( "bfnrt" ).find( ch );
	return iLetter != std::string_view::npos ? "\b\f\n\r\t"[iLetter] : ch;
}

// Returns the number of bytes written.
int EncodeUTF8( uint32 unCodePoint, char ( &rgch )[4] )
{
	static constexpr uint8 k_rgubLeadMarks[] = { 0x00, 0xC0, 0xE0, 0xF0 };
	int cubTrail = ( unCodePoint >= 0x80 ) + ( unCodePoint >= 0x800 ) + ( unCodePoint >= 0x10000 );
	for ( int i = cubTrail; i > 0; --i, unCodePoint >>= 6 )
		rgch[i] = char( 0x80 | ( unCodePoint & 0x3F ) );
	rgch[0] = char( k_rgubLeadMarks[cubTrail] | unCodePoint );
	return cubTrail + 1;
}

bool BIsPlainStringChar( char ch )
{
	return uint8( ch ) >= ' ' && ch != '"' && ch != '\\';
}

}  // namespace

// Every method that returns bool returns false if the parser must stop.
struct JSONParser
{
	explicit JSONParser( const JSONParserConfig &config ) : m_config( config ) {}

	const JSONParserConfig &GetConfig() const { return m_config; }
	EJSONError GetLastError() const { return m_eError; }

	bool BInit();
	void Reset();
	bool BFeed( std::string_view text );
	bool BFeedChar( int ch );
	bool BDone();

private:
	bool BAct( EAction eAction, char ch );
	bool BFail( EJSONError eError );

	EMode GetMode() { return m_modes.Count() > 0 ? EMode( m_modes.Top() ) : k_EModeNone; }
	bool BOpen( EJSONValueType eType, EMode eMode );
	bool BClose( EJSONValueType eType, EMode eMode );
	bool BComma();
	bool BBeginComment();

	bool BBeginValue( EJSONValueType eType );
	bool BCollect( const char *pch, size_t cch );
	bool BEndString();
	bool BEndCodeUnit();
	bool BEmitPending();
	bool BEmit( EJSONValueType eType, const JSONValue_t *pValue = NULL ) const;

	const JSONParserConfig m_config;
	EState m_eState;
	EState m_eStateBehindComment;
	EJSONValueType m_ePending;  // the value that is being read, or has been and is not yet told
	EJSONError m_eError;
	bool m_bFailed;
	uint16 m_unCodeUnit = 0;   // the last four hex digits
	uint16 m_unHighSurrogate;  // waits for its low half; else 0
	CByteStack< k_nDefaultDepth + 1 > m_modes{ m_config };
	CByteStack< k_cubInlineText > m_text{ m_config };
};

// With a limit, all the room for nesting is taken now.
bool JSONParser::BInit()
{
	Reset();
	return m_config.m_nDepth < 0 || m_modes.BReserve( size_t( m_config.m_nDepth ) + 1 );
}

void JSONParser::Reset()
{
	const char chOutermost = k_EModeDone;
	m_eState = EState::Start;
	m_ePending = k_EJSONValueNone;
	m_eError = k_EJSONErrorNone;
	m_bFailed = false;
	m_unHighSurrogate = 0;
	m_text.Clear();
	m_modes.Clear();
	m_modes.BPush( &chOutermost, 1, 0 );
}

bool JSONParser::BFail( EJSONError eError )
{
	m_eError = eError;
	m_bFailed = true;
	return false;
}

bool JSONParser::BFeed( std::string_view text )
{
	while ( !text.empty() && !m_bFailed )
	{
		// Most characters are inside strings. Those are copied directly, without the state machine.
		size_t cchPlain = 0;
		while ( m_eState == EState::String && cchPlain < text.size() && BIsPlainStringChar( text[cchPlain] ) )
			++cchPlain;
		if ( cchPlain > 0 )
			BCollect( text.data(), cchPlain );
		else
			BFeedChar( uint8( text[0] ) );
		text.remove_prefix( cchPlain > 0 ? cchPlain : 1 );
	}
	return !m_bFailed;
}

bool JSONParser::BFeedChar( int ch )
{
	if ( m_bFailed )
		return false;
	JSONMachine::Transition_t transition = k_transitions.Find( m_eState, ch );
	if ( transition.m_eAction == EAction::Fail )
		return BFail( ErrorFor( m_eState, ch ) );
	m_eState = transition.m_eNext;
	m_bFailed = !BAct( transition.m_eAction, char( ch ) );
	return !m_bFailed;
}

bool JSONParser::BDone()
{
	if ( m_bFailed && m_eError != k_EJSONErrorNone )
		return false;
	if ( m_bFailed || ( m_eState != EState::Start && m_eState != EState::AfterValue ) || GetMode() != k_EModeDone )
		return BFail( k_EJSONErrorUnbalancedCollection );
	m_modes.Pop();
	return true;
}

bool JSONParser::BAct( EAction eAction, char ch )
{
	using enum EAction;
	switch ( eAction )
	{
	case Fail:
		return false;
	case Skip:
		return true;
	case Collect:
		return BCollect( &ch, 1 );
	case CollectInteger:
		return BBeginValue( k_EJSONValueInteger ) && BCollect( &ch, 1 );
	case CollectFloat:
		return BBeginValue( k_EJSONValueFloat ) && BCollect( &ch, 1 );
	case BeginTrue:
		return BBeginValue( k_EJSONValueTrue );
	case BeginFalse:
		return BBeginValue( k_EJSONValueFalse );
	case BeginNull:
		return BBeginValue( k_EJSONValueNull );
	case BeginString:
		return BBeginValue( GetMode() == k_EModeKey ? k_EJSONValueKey : k_EJSONValueString );
	case EndString:
		return BEndString();
	case Unescape:
		ch = Unescaped( ch );
		return BCollect( &ch, 1 );
	case HexDigit:
	case LastHexDigit:
		m_unCodeUnit = uint16( m_unCodeUnit << 4 | Q_HexDigitValue( ch ) );
		return eAction == HexDigit || BEndCodeUnit();
	case BeginObject:
		return BOpen( k_EJSONValueObjectBegin, k_EModeKey );
	case EndObject:
		return BClose( k_EJSONValueObjectEnd, k_EModeObject );
	case EndEmptyObject:
		return BClose( k_EJSONValueObjectEnd, k_EModeKey );
	case BeginArray:
		return BOpen( k_EJSONValueArrayBegin, k_EModeArray );
	case EndArray:
		return BClose( k_EJSONValueArrayEnd, k_EModeArray );
	case EndKey:
		m_modes.Top() = k_EModeObject;
		return true;
	case Comma:
		return BComma();
	case BeginComment:
		return BBeginComment();
	case EndComment:
		m_eState = m_eStateBehindComment;
		return true;
	}
	return false;
}

bool JSONParser::BOpen( EJSONValueType eType, EMode eMode )
{
	if ( !BEmit( eType ) )
		return false;
	if ( m_config.m_nDepth >= 0 && m_modes.Count() > size_t( m_config.m_nDepth ) )
		return BFail( k_EJSONErrorNestingDepthReached );
	const char chMode = eMode;
	return m_modes.BPush( &chMode, 1, 0 ) || BFail( k_EJSONErrorOutOfMemory );
}

bool JSONParser::BClose( EJSONValueType eType, EMode eMode )
{
	if ( !BEmitPending() || !BEmit( eType ) )
		return false;
	if ( GetMode() != eMode )
		return BFail( k_EJSONErrorUnbalancedCollection );
	m_modes.Pop();
	return true;
}

bool JSONParser::BComma()
{
	if ( !BEmitPending() )
		return false;
	if ( GetMode() != k_EModeObject )
		return GetMode() == k_EModeArray;
	m_modes.Top() = k_EModeKey;
	m_eState = EState::Key;
	return true;
}

bool JSONParser::BBeginComment()
{
	m_eStateBehindComment = std::exchange( m_eState, EState::CommentSlash );
	return m_config.m_bAllowComments && BEmitPending();
}

bool JSONParser::BBeginValue( EJSONValueType eType )
{
	m_ePending = eType;
	return true;
}

bool JSONParser::BCollect( const char *pch, size_t cch )
{
	return m_text.BPush( pch, cch, 1 ) || BFail( k_EJSONErrorOutOfMemory );
}

bool JSONParser::BEndString()
{
	if ( m_ePending == k_EJSONValueKey )
		m_eState = EState::Colon;
	return BEmitPending();
}

// A "\u" escape is complete. A low surrogate must come exactly when a high one waits.
bool JSONParser::BEndCodeUnit()
{
	uint16 unKind = m_unCodeUnit & ~k_unSurrogateBits;
	if ( ( unKind == k_unLowSurrogate ) != ( m_unHighSurrogate != 0 ) )
		return BFail( k_EJSONErrorInvalidUnicodeSequence );
	if ( unKind == k_unHighSurrogate )
	{
		m_unHighSurrogate = m_unCodeUnit;
		m_eState = EState::LowSurrogateBackslash;
		return true;
	}

	uint32 unCodePoint = m_unCodeUnit;
	if ( uint16 unHigh = std::exchange( m_unHighSurrogate, 0 ) )
		unCodePoint = 0x10000 + ( ( unHigh & k_unSurrogateBits ) << 10 ) + ( m_unCodeUnit & k_unSurrogateBits );
	char rgch[4];
	return BCollect( rgch, EncodeUTF8( unCodePoint, rgch ) );
}

bool JSONParser::BEmitPending()
{
	EJSONValueType eType = std::exchange( m_ePending, k_EJSONValueNone );
	if ( eType == k_EJSONValueNone )
		return true;
	if ( eType == k_EJSONValueTrue || eType == k_EJSONValueFalse || eType == k_EJSONValueNull )
		return BEmit( eType );

	JSONValue_t value = { 0, 0.0, m_text.Terminate(), int( m_text.Count() ) };
	if ( eType == k_EJSONValueInteger )
		value.m_nInteger = Q_atoi( value.m_pchText );
	else if ( eType == k_EJSONValueFloat && !m_config.m_bHandleFloatsManually )
		value.m_flFloat = Q_atof( value.m_pchText );
	m_text.Clear();
	return BEmit( eType, &value );
}

bool JSONParser::BEmit( EJSONValueType eType, const JSONValue_t *pValue ) const
{
	return !m_config.m_pfnCallback || m_config.m_pfnCallback( m_config.m_pvContext, eType, pValue ) != 0;
}

void JSONParserInitConfig( JSONParserConfig *pConfig )
{
	if ( !pConfig )
		return;
	*pConfig = {};
	pConfig->m_nDepth = k_nDefaultDepth;
	pConfig->m_pfnAlloc = malloc;
	pConfig->m_pfnFree = free;
}

JSONParser *JSONParserCreate( const JSONParserConfig *pConfig )
{
	JSONParserConfig config;
	JSONParserInitConfig( &config );
	if ( pConfig )
		config = *pConfig;
	if ( config.m_nDepth == 0 )
		config.m_nDepth = 1;
	if ( !config.m_pfnAlloc || !config.m_pfnFree )
	{
		config.m_pfnAlloc = malloc;
		config.m_pfnFree = free;
	}

	void *pvBlock = config.m_pfnAlloc( sizeof( JSONParser ) );
	if ( !pvBlock )
		return NULL;
	JSONParser *pParser = new ( pvBlock ) JSONParser( config );
	if ( pParser->BInit() )
		return pParser;
	JSONParserDestroy( pParser );
	return NULL;
}

void JSONParserDestroy( JSONParser *pParser )
{
	if ( !pParser )
		return;
	auto pfnFree = pParser->GetConfig().m_pfnFree;
	pParser->~JSONParser();
	pfnFree( pParser );
}

bool JSONParserReset( JSONParser *pParser )
{
	pParser->Reset();
	return true;
}

bool JSONParserFeedChar( JSONParser *pParser, int ch )
{
	return pParser->BFeedChar( ch );
}

bool JSONParserFeed( JSONParser *pParser, const char *pText, int nLength )
{
	if ( nLength == 0 )
		return true;
	std::string_view text( pText, nLength < 0 ? strlen( pText ) : size_t( nLength ) );
	if ( text.ends_with( '\0' ) )
		text.remove_suffix( 1 );
	return pParser->BFeed( text );
}

bool JSONParserDone( JSONParser *pParser )
{
	return pParser->BDone();
}

EJSONError JSONParserLastError( const JSONParser *pParser )
{
	return pParser->GetLastError();
}

bool JSONParserIsWhiteSpaceString( const char *pText )
{
	return pText && std::string_view( pText ).find_first_not_of( JSONMachine::k_whiteSpace ) == std::string_view::npos;
}

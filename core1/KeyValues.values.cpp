// What a node holds: how values are stored, and how each kind converts to the others.

#include "core1/KeyValues.h"

#include "core0/dbg.h"
#include "core0/memalloc.h"
#include "core0/strtools.h"
#include "core0/unicode.h"
#include "core1/utlbuffer.h"
#include "corestd/keyvaluessystem.h"

#include <algorithm>
#include <vector>
#include <wchar.h>
#include <xmmintrin.h>

// Enough for any float in "%f": the largest has 39 digits before the point, which makes 47
// characters with sign, point and six decimals.
static constexpr int k_cubNumberText = 64;

// The size limit for reading a wide string as a narrow one.
static constexpr int k_cubNarrowedText = 512;

// Lets a getter set the status and return its result in one expression. A caller that does not
// want the status passes NULL.
template < typename T >
static T WithStatus( T value, EConversionStatus eStatus, EConversionStatus *peCS )
{
	if ( peCS )
		*peCS = eStatus;
	return value;
}

// Like a cast, but defined for every float: a value that does not fit gives INT_MIN.
static int32 TruncateToInt( float flValue )
{
	// Rounds toward zero, so 2.9 gives 2 and -2.9 gives -2. NaN also gives INT_MIN.
	return _mm_cvtt_ss2si( _mm_set_ss( flValue ) );
}

// This and the next four functions share one shape, so that NumberFromText can take each of them
// as its parser.
static int ParseInt( const char *pchText, const char **ppchEnd )
{
	return Q_atoi( pchText, ppchEnd );
}

static int ParseWideInt( const wchar_t *pwchText, const wchar_t **ppwchEnd )
{
	// Parses in 64 bits and then clamps, so L"3000000000" gives 2147483647 instead of wrapping to
	// a negative number.
	return std::clamp< int64 >( wcstoll( pwchText, const_cast< wchar_t ** >( ppwchEnd ), 10 ), INT32_MIN, INT32_MAX );
}

static uint64 ParseUint64( const char *pchText, const char **ppchEnd )
{
	return Q_strtoui64( pchText, ppchEnd, 10 );
}

static uint64 ParseWideUint64( const wchar_t *pwchText, const wchar_t **ppwchEnd )
{
	return Q_wcstoui64( pwchText, ppwchEnd, 10 );
}

static float ParseFloat( const char *pchText, const char **ppchEnd )
{
	return float( Q_atof( pchText, ppchEnd ) );
}

template < typename T, typename Char >
static T NumberFromText(
	T ( *pfnParse )( const Char *, const Char ** ), const Char *pText, T defaultValue, EConversionStatus *peCS )
{
	// Only an empty text gives the default. Other text gives what the parser made of it, even if
	// the status is k_EConversionNotANumber: with ParseWideInt, L"12ab" gives 12 and L"abc" gives
	// 0.
	if ( !*pText )
		return WithStatus( defaultValue, k_EConversionNotANumber, peCS );
	const Char *pEnd;
	T value = pfnParse( pText, &pEnd );
	// Anything left behind the number counts, even a trailing space.
	return WithStatus( value, *pEnd ? k_EConversionNotANumber : k_EConversionOK, peCS );
}

int GetIntFromString( const char *pchText, int nDefault, EConversionStatus *peCS )
{
	// The assert only reports the mistake; WithStatus still accepts a NULL peCS. pchText, however,
	// must not be NULL, because NumberFromText reads its first character at once.
	AssertMsg( peCS, "GetIntFromString() did not get correct peCS parameter" );
	return NumberFromText( ParseInt, pchText, nDefault, peCS );
}

uint64 GetUint64FromString( const char *pchText, uint64 ulDefault, EConversionStatus *peCS )
{
	AssertMsg( peCS, "GetUint64FromString() did not get correct peCS parameter" );
	return NumberFromText( ParseUint64, pchText, ulDefault, peCS );
}

float GetFloatFromString( const char *pchText, float flDefault, EConversionStatus *peCS )
{
	AssertMsg( peCS, "GetFloatFromString() did not get correct peCS parameter" );
	return NumberFromText( ParseFloat, pchText, flDefault, peCS );
}

// "255 128 0 255"; components that the text lacks stay.
static Color ColorFromText( const char *pchText, Color color )
{
	// The order of this list is the order of the numbers in the text. "10 20" sets red and green
	// and keeps blue and alpha.
	for ( uint8 *pubComponent : { &color.m_ubRed, &color.m_ubGreen, &color.m_ubBlue, &color.m_ubAlpha } )
	{
		const char *pchNumber = pchText;
		// Moves pchText behind the number, where the next round begins. If it did not move, no
		// number was found, and the loop ends.
		float flComponent = ParseFloat( pchNumber, &pchText );
		if ( pchText == pchNumber )
			break;
		*pubComponent = uint8( TruncateToInt( flComponent ) );
	}
	return color;
}

// Values are only freed here, after the new value is complete. So a new value may be made from the old one.
void KeyValues::Store( EDataType eType, const Value_t &value, bool bHeapText )
{
	// There are three kinds of owned memory, and each is released the way it was allocated. Inline
	// text and plain numbers own nothing, so GetFirstSubKey must give NULL for them, or DeleteList
	// would get a bad pointer.
	if ( m_bHeapText )
		g_pMemAllocTavok->Free( m_value.m_pvHeapText );
	else if ( m_eType == TYPE_BINARY )
		delete[] m_value.m_binary.m_pch;
	else if ( KeyValues *pChildren = GetFirstSubKey() )
		DeleteList( pChildren );

	// A plain copy of the union: any pointer in it now belongs to this node, and the caller must
	// not free it.
	m_value = value;
	m_eType = eType;
	m_bHeapText = bHeapText;
}

// cubText includes the terminator.
void KeyValues::StoreText( EDataType eType, const void *pvText, size_t cubText, size_t cubInline )
{
	Value_t value = {};
	// The terminator is counted, so a text that fills the inline space exactly still stays inline.
	bool bHeapText = cubText > cubInline;
	// Inline text is copied to the start of the union, which is where the inline arrays begin.
	void *pvDest = &value;
	if ( bHeapText )
		pvDest = value.m_pvHeapText = g_pMemAllocTavok->Alloc( cubText, SOURCE_NAME, __LINE__ );
	memcpy( pvDest, pvText, cubText );
	Store( eType, value, bHeapText );
}

// Leaves the source an empty section.
void KeyValues::TakeValue( KeyValues &source )
{
	// Store frees the old value of this node first, so the source must be neither this node nor
	// one of its children.
	Store( EDataType( source.m_eType ), source.m_value, source.m_bHeapText );
	// The memory now belongs to this node. If the source kept its pointer, both nodes would free
	// it.
	source.m_value = {};
	source.m_eType = TYPE_NONE;
	source.m_bHeapText = false;
}

// Of a string or a binary value.
const char *KeyValues::Text() const
{
	// An empty binary value has no memory. One with data ends with the '\0' that SetBinary adds,
	// so it can be parsed as text up to its first zero byte.
	if ( m_eType == TYPE_BINARY )
		return m_value.m_binary.m_pch ? m_value.m_binary.m_pch : "";
	return m_bHeapText ? static_cast< const char * >( m_value.m_pvHeapText ) : m_value.m_rgchInline;
}

// Only for TYPE_WSTRING; the type is not checked. Inline text lies in the node itself, so the
// pointer is good only until the next Store.
const wchar_t *KeyValues::WideText() const
{
	return m_bHeapText ? static_cast< const wchar_t * >( m_value.m_pvHeapText ) : m_value.m_rgwchInline;
}

void KeyValues::Clear()
{
	// Also deletes the children, through Store. What remains is an empty section.
	Store( TYPE_NONE, {} );
}

void KeyValues::SetInt( int nValue )
{
	Store( TYPE_INT, { .m_nInt = nValue } );
}

void KeyValues::SetUint64( uint64 ulValue )
{
	Store( TYPE_UINT64, { .m_ulUint64 = ulValue } );
}

void KeyValues::SetFloat( float flValue )
{
	Store( TYPE_FLOAT, { .m_flFloat = flValue } );
}

void KeyValues::SetPtr( void *pvValue )
{
	Store( TYPE_PTR, { .m_pvPtr = pvValue } );
}

void KeyValues::SetColor( Color color )
{
	Store( TYPE_COLOR, { .m_color = color } );
}

void KeyValues::SetString( const char *pchValue )
{
	if ( !pchValue )
		pchValue = "";
	// The longest text that stays inline has k_cchInline - 1 characters.
	StoreText( TYPE_STRING, pchValue, strlen( pchValue ) + 1, k_cchInline );
}

void KeyValues::SetWString( const wchar_t *pwchValue )
{
	if ( !pwchValue )
		pwchValue = L"";
	// StoreText counts bytes, so both the length and the inline limit are multiplied by the size
	// of a wide character.
	StoreText( TYPE_WSTRING, pwchValue, ( wcslen( pwchValue ) + 1 ) * sizeof( wchar_t ), k_cwchInline * sizeof( wchar_t ) );
}

void KeyValues::SetBinary( const void *pvData, int cubData )
{
	Assert( cubData >= 0 );
	Value_t value = {};
	if ( cubData > 0 )
	{
		// The extra byte is for the terminator and is not counted in m_cub. Adding 1 after the
		// cast to size_t keeps INT_MAX from overflowing. The memory comes from new[] because Store
		// frees binary data with delete[].
		value.m_binary = { cubData, new char[size_t( cubData ) + 1] };
		memcpy( value.m_binary.m_pch, pvData, cubData );
		value.m_binary.m_pch[cubData] = '\0';
	}
	Store( TYPE_BINARY, value );
}

// Copies the value before creating the path, because creating the path may delete the node that contains the value.
template < typename... Args >
void KeyValues::SetAt( CKey key, void ( KeyValues::*pfnSet )( Args... ), Args... args )
{
	// A temporary node without a name holds the copy. The setter runs on it, and TakeValue then
	// moves the result over without copying the text again.
	KeyValues value( k_hKeySymbolInvalid );
	( value.*pfnSet )( args... );
	// If the path cannot be created, the value is dropped, and the caller is not told.
	if ( KeyValues *pNode = FindOrCreate( key ) )
		pNode->TakeValue( value );
}

void KeyValues::SetInt( CKey key, int nValue )
{
	// SetInt has several overloads, and the type argument selects the one that takes only a value.
	// The other setters with a key do the same.
	SetAt< int >( key, &KeyValues::SetInt, nValue );
}

void KeyValues::SetUint64( CKey key, uint64 ulValue )
{
	SetAt< uint64 >( key, &KeyValues::SetUint64, ulValue );
}

void KeyValues::SetFloat( CKey key, float flValue )
{
	SetAt< float >( key, &KeyValues::SetFloat, flValue );
}

void KeyValues::SetPtr( CKey key, void *pvValue )
{
	SetAt< void * >( key, &KeyValues::SetPtr, pvValue );
}

void KeyValues::SetColor( CKey key, Color color )
{
	SetAt< Color >( key, &KeyValues::SetColor, color );
}

void KeyValues::SetString( CKey key, const char *pchValue )
{
	SetAt< const char * >( key, &KeyValues::SetString, pchValue );
}

void KeyValues::SetWString( CKey key, const wchar_t *pwchValue )
{
	SetAt< const wchar_t * >( key, &KeyValues::SetWString, pwchValue );
}

void KeyValues::SetBinary( CKey key, const void *pvData, int cubData )
{
	SetAt< const void *, int >( key, &KeyValues::SetBinary, pvData, cubData );
}

// The status tells a missing node (k_EConversionNoKey) from one whose value is not numeric
// (k_EConversionNotANumber). Sections give the default with the latter.
int KeyValues::IntOf( const KeyValues *pNode, int nDefault, EConversionStatus *peCS )
{
	if ( !pNode )
		return WithStatus( nDefault, k_EConversionNoKey, peCS );

	const Value_t &value = pNode->m_value;
	switch ( pNode->m_eType )
	{
	case TYPE_STRING:
	case TYPE_BINARY:
		return NumberFromText( ParseInt, pNode->Text(), nDefault, peCS );
	case TYPE_WSTRING:
		return NumberFromText( ParseWideInt, pNode->WideText(), nDefault, peCS );
	case TYPE_INT:
	case TYPE_PTR:
	case TYPE_COLOR:
		// Reads the first 32 bits of the union whatever the kind. A pointer therefore gives its
		// lower half on a 64-bit machine, and a color its packed components.
		return WithStatus( value.m_nInt, k_EConversionOK, peCS );
	case TYPE_FLOAT:
		return WithStatus( TruncateToInt( value.m_flFloat ), k_EConversionOK, peCS );
	case TYPE_UINT64:
		AssertMsg( value.m_ulUint64 <= UINT32_MAX, "can't convert uint64 to int32 (data loss)" );
		// The full unsigned 32-bit range is accepted, so 4294967295 comes back as -1. A larger
		// value gives nDefault, with the status still k_EConversionOK.
		return WithStatus( value.m_ulUint64 <= UINT32_MAX ? int( value.m_ulUint64 ) : nDefault, k_EConversionOK, peCS );
	default:
		return WithStatus( nDefault, k_EConversionNotANumber, peCS );
	}
}

uint64 KeyValues::Uint64Of( const KeyValues *pNode, uint64 ulDefault, EConversionStatus *peCS )
{
	if ( !pNode )
		return WithStatus( ulDefault, k_EConversionNoKey, peCS );

	const Value_t &value = pNode->m_value;
	switch ( pNode->m_eType )
	{
	case TYPE_STRING:
	case TYPE_BINARY:
		return NumberFromText( ParseUint64, pNode->Text(), ulDefault, peCS );
	case TYPE_WSTRING:
		return NumberFromText( ParseWideUint64, pNode->WideText(), ulDefault, peCS );
	case TYPE_INT:
	case TYPE_PTR:
	case TYPE_COLOR:
		// The cast to uint32 prevents sign extension: -1 gives 4294967295 and not
		// 18446744073709551615.
		return WithStatus( uint32( value.m_nInt ), k_EConversionOK, peCS );
	case TYPE_FLOAT:
		// Floats pass through a signed 32-bit integer and are sign-extended, unlike integers
		// above: -1.5 gives 18446744073709551615.
		return WithStatus( int64( TruncateToInt( value.m_flFloat ) ), k_EConversionOK, peCS );
	case TYPE_UINT64:
		return WithStatus( value.m_ulUint64, k_EConversionOK, peCS );
	default:
		return WithStatus( ulDefault, k_EConversionNotANumber, peCS );
	}
}

float KeyValues::FloatOf( const KeyValues *pNode, float flDefault, EConversionStatus *peCS )
{
	if ( !pNode )
		return WithStatus( flDefault, k_EConversionNoKey, peCS );

	const Value_t &value = pNode->m_value;
	switch ( pNode->m_eType )
	{
	case TYPE_STRING:
	case TYPE_BINARY:
		return NumberFromText( ParseFloat, pNode->Text(), flDefault, peCS );
	case TYPE_INT:
		return WithStatus( float( value.m_nInt ), k_EConversionOK, peCS );
	case TYPE_FLOAT:
		return WithStatus( value.m_flFloat, k_EConversionOK, peCS );
	case TYPE_UINT64:
		return WithStatus( float( value.m_ulUint64 ), k_EConversionOK, peCS );
	// Wide strings, pointers, colors and sections give 0 here. flDefault is returned only for a
	// missing node or an empty text.
	default:
		return WithStatus( 0.0f, k_EConversionOK, peCS );
	}
}

bool KeyValues::BoolOf( const KeyValues *pNode, bool bDefault, EConversionStatus *peCS )
{
	// Reads pNode without a test, so the callers below check it first. Narrow text matches in any
	// case, wide text only in lower case: "TRUE" matches, L"TRUE" does not.
	auto BSpells = [pNode]( const char *pchWord, const wchar_t *pwchWord ) {
		if ( pNode->m_eType == TYPE_WSTRING )
			return wcscmp( pNode->WideText(), pwchWord ) == 0;
		return ( pNode->m_eType == TYPE_STRING || pNode->m_eType == TYPE_BINARY ) && Q_stricmp( pNode->Text(), pchWord ) == 0;
	};
	if ( pNode && BSpells( "true", L"true" ) )
		return WithStatus( true, k_EConversionOK, peCS );
	if ( pNode && BSpells( "false", L"false" ) )
		return WithStatus( false, k_EConversionOK, peCS );
	// Everything else follows the rules of IntOf, a missing node included. L"2" is true, while
	// L"yes" parses as 0 and is false even if bDefault is true.
	return IntOf( pNode, bDefault, peCS ) != 0;
}

void *KeyValues::PtrOf( const KeyValues *pNode, void *pvDefault )
{
	if ( !pNode )
		return pvDefault;
	// The default is for a missing node only; a node of another kind gives NULL.
	return pNode->m_eType == TYPE_PTR ? pNode->m_value.m_pvPtr : NULL;
}

Color KeyValues::ColorOf( const KeyValues *pNode, Color colorDefault )
{
	Color color = colorDefault;
	// A missing node is treated like an empty section, so both give the default color.
	switch ( pNode ? EDataType( pNode->m_eType ) : TYPE_NONE )
	{
	case TYPE_COLOR:
		return pNode->m_value.m_color;
	case TYPE_STRING:
		return ColorFromText( pNode->Text(), color );
	case TYPE_INT:
	case TYPE_FLOAT:
		// A single number sets only red, and the rest comes from the default: 200 with a default
		// of 0 0 0 255 gives 200 0 0 255.
		color.m_ubRed = uint8( IntOf( pNode ) );
		return color;
	default:
		return color;
	}
}

// False when the value is no number.
bool KeyValues::BFormatNumber( char *pchDest, int cubDest ) const
{
	switch ( m_eType )
	{
	case TYPE_INT:
	case TYPE_PTR:
		Q_snprintf( pchDest, cubDest, "%d", m_value.m_nInt );
		return true;
	case TYPE_FLOAT:
		Q_snprintf( pchDest, cubDest, "%f", m_value.m_flFloat );
		return true;
	case TYPE_UINT64:
		// Printed as signed, so a value with all bits set becomes "-1".
		Q_snprintf( pchDest, cubDest, "%lld", int64( m_value.m_ulUint64 ) );
		return true;
	default:
		return false;
	}
}

// Converts the node itself, not a copy: the text replaces the old value, and the returned pointer
// leads into the node until its value changes. This can lose precision. A float of 1e-7 becomes
// "0.000000", and FloatOf then reads 0.
const char *KeyValues::StringOf( KeyValues *pNode, const char *pchDefault, EConversionStatus *peCS )
{
	if ( !pNode )
		return WithStatus( pchDefault, k_EConversionNoKey, peCS );

	if ( pNode->m_eType != TYPE_STRING && pNode->m_eType != TYPE_BINARY )
	{
		char rgchText[k_cubNarrowedText];
		bool bConverted = pNode->m_eType == TYPE_WSTRING ? Q_UTF32ToUTF8( pNode->WideText(), rgchText, sizeof( rgchText ) ) > 0
														 : pNode->BFormatNumber( rgchText, k_cubNumberText );
		// Sections and colors end here, as does wide text that could not be converted. The node
		// keeps its value, and the status is k_EConversionOK although the default is returned.
		if ( !bConverted )
			return WithStatus( pchDefault, k_EConversionOK, peCS );
		pNode->SetString( rgchText );
	}
	return WithStatus( pNode->Text(), k_EConversionOK, peCS );
}

// Like StringOf, this changes the node: afterwards it is a TYPE_WSTRING, and the result points
// into it.
const wchar_t *KeyValues::WStringOf( KeyValues *pNode, const wchar_t *pwchDefault, EConversionStatus *peCS )
{
	if ( !pNode )
		return WithStatus( pwchDefault, k_EConversionNoKey, peCS );

	if ( pNode->m_eType != TYPE_WSTRING )
	{
		char rgchNumber[k_cubNumberText];
		if ( pNode->m_eType != TYPE_STRING && !pNode->BFormatNumber( rgchNumber, sizeof( rgchNumber ) ) )
			return WithStatus( pwchDefault, k_EConversionOK, peCS );

		const char *pchText = pNode->m_eType == TYPE_STRING ? pNode->Text() : rgchNumber;
		// One wide character for each byte is always enough, because a UTF-8 character takes at
		// least one byte. The size passed below is in bytes.
		std::vector< wchar_t > vecWide( strlen( pchText ) + 1 );
		Q_UTF8ToUTF32( pchText, vecWide.data(), vecWide.size() * sizeof( wchar_t ) );
		pNode->SetWString( vecWide.data() );
	}
	return WithStatus( pNode->WideText(), k_EConversionOK, peCS );
}

// Unlike StringOf, this leaves the node as it is. For a missing key it returns true and does not
// touch pchDest, so the caller must put a default there before the call.
bool KeyValues::GetStringIntoBuffer( CKey key, char *pchDest, int cubDest ) const
{
	const KeyValues *pNode = Find( key );
	if ( !pNode )
		return true;

	const Value_t &value = pNode->m_value;
	switch ( pNode->m_eType )
	{
	case TYPE_STRING:
		Q_strncpy( pchDest, pNode->Text(), cubDest );
		return true;
	case TYPE_WSTRING:
		return Q_UTF32ToUTF8( pNode->WideText(), pchDest, cubDest ) > 0;
	case TYPE_COLOR:
		// The color 255 128 0 255 becomes "RGBA: FF 80 00 FF".
		Q_snprintf( pchDest, cubDest, "RGBA: %.2X %.2X %.2X %.2X", value.m_color.m_ubRed, value.m_color.m_ubGreen,
			value.m_color.m_ubBlue, value.m_color.m_ubAlpha );
		return true;
	case TYPE_BINARY:
		// Cuts the data to leave room for the terminator: 10 bytes into a buffer of 8 give 7 bytes
		// and '\0'. Without the test, a size of 0 would give a negative count and a write to a
		// buffer without room.
		if ( cubDest > 0 )
			*std::copy_n( pNode->Text(), std::min( value.m_binary.m_cub, cubDest - 1 ), pchDest ) = '\0';
		return true;
	default:
		return pNode->BFormatNumber( pchDest, cubDest );
	}
}

bool KeyValues::GetBinaryIntoBuffer( CKey key, CUtlBuffer &buf ) const
{
	const KeyValues *pNode = Find( key );
	// buf stays untouched when this fails, and text is not accepted as binary data.
	if ( !pNode || pNode->m_eType != TYPE_BINARY )
		return false;
	buf.CopyBuffer( pNode->Text(), pNode->m_value.m_binary.m_cub );
	return buf.IsValid();
}

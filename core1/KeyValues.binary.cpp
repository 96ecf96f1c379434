// The binary form. A list is any number of records and then the byte TYPE_LISTEND; a record is a type byte,
// a name (text and a NUL, or a 32-bit symbol) and the value, little-endian:
//
//	section       a list                 int, float, colour   4 bytes
//	string        text and a NUL         uint64, pointer      8 bytes
//	wide string   int32 count, UTF-16 units, the last one 0
//	binary        int32 size, bytes

#include "core1/KeyValues.h"

#include "core0/dbg.h"
#include "core0/strtools.h"
#include "core0/unicode.h"
#include "core1/KeyValues.internal.h"
#include "core1/utlbuffer.h"
#include "corestd/keyvaluessystem.h"

#include <atomic>
#include <bit>
#include <emmintrin.h>
#include <string>

static constexpr uint8 k_ubTypeMask = 0x0F;
static constexpr int k_nMaxListDepth = 100;

// Zeroed memory looks like sections without a name, one inside the other. This limit ends them before the one above.
static constexpr int k_nMaxDepthOfEmptyName = 98;

// The limit for a wide string or a binary value in the data.
static constexpr int k_cubMaxValue = 65536;

static constexpr int k_cubMaxLowerCaseName = 1024;

class CKeyValuesBinaryWriter
{
public:
	CKeyValuesBinaryWriter( CUtlBuffer &buf, bool bSymbols ) : m_buf( buf ), m_bSymbols( bSymbols ) {}

	void WriteList( const KeyValues *pFirst, bool bAllPeers = true, bool bLowerCaseNames = false );

private:
	void WriteName( const KeyValues &node, bool bLowerCase );
	void WriteValue( const KeyValues &node );
	void WriteWideText( const wchar_t *pwchText );

	CUtlBuffer &m_buf;
	bool m_bSymbols;
};

void CKeyValuesBinaryWriter::WriteList( const KeyValues *pFirst, bool bAllPeers, bool bLowerCaseNames )
{
	// Damaged data can give a node the type TYPE_LISTEND. Written as it is, that would end the list, so another byte is written
	// that is read as the same type.
	constexpr uint8 k_ubListEndAsRecord = 0x10 | KeyValues::TYPE_LISTEND;

	for ( const KeyValues *pNode = pFirst; pNode; pNode = bAllPeers ? pNode->m_pNext : NULL )
	{
		m_buf.PutUnsignedChar( pNode->m_eType == KeyValues::TYPE_LISTEND ? k_ubListEndAsRecord : pNode->m_eType );
		WriteName( *pNode, bLowerCaseNames );
		WriteValue( *pNode );
	}
	m_buf.PutUnsignedChar( KeyValues::TYPE_LISTEND );
}

void CKeyValuesBinaryWriter::WriteName( const KeyValues &node, bool bLowerCase )
{
	if ( m_bSymbols )
		m_buf.PutInt( node.GetNameSymbol() );
	else if ( bLowerCase )
		m_buf.PutString( _strlwr( std::string( node.GetName() ).substr( 0, k_cubMaxLowerCaseName - 1 ).data() ) );
	else
		m_buf.PutString( node.GetName() );
}

void CKeyValuesBinaryWriter::WriteValue( const KeyValues &node )
{
	const KeyValues::Value_t &value = node.m_value;
	switch ( node.m_eType )
	{
	case KeyValues::TYPE_NONE:
		WriteList( node.GetFirstSubKey() );
		break;
	case KeyValues::TYPE_STRING:
		m_buf.PutString( node.Text() );
		break;
	case KeyValues::TYPE_INT:
	case KeyValues::TYPE_FLOAT:
	case KeyValues::TYPE_COLOR:
		m_buf.PutInt( value.m_nInt );
		break;
	case KeyValues::TYPE_PTR:
		m_buf.PutUint64( reinterpret_cast< uintptr_t >( value.m_pvPtr ) );
		break;
	case KeyValues::TYPE_UINT64:
		m_buf.PutUint64( value.m_ulUint64 );
		break;
	case KeyValues::TYPE_WSTRING:
		WriteWideText( node.WideText() );
		break;
	case KeyValues::TYPE_BINARY:
		m_buf.PutInt( value.m_binary.m_cub );
		m_buf.Put( node.Text(), value.m_binary.m_cub );
		break;
	}
}

void CKeyValuesBinaryWriter::WriteWideText( const wchar_t *pwchText )
{
	// A character needs at most two units.
	std::u16string units( 2 * wcslen( pwchText ) + 1, u'\0' );
	Q_UTF32ToUTF16( pwchText, units.data(), units.size() * sizeof( char16_t ) );
	int cUnits = units.find( u'\0' ) + 1;
	m_buf.PutInt( cUnits );
	m_buf.Put( units.data(), cUnits * sizeof( char16_t ) );
}

bool KeyValues::WriteAsBinary( CUtlBuffer &buf, bool bAllPeers, bool bSymbols, bool bLowerCaseNames ) const
{
	if ( buf.IsText() )
	{
		AssertMsg( false, "KeyValues::WriteAsBinary() called with a text buffer\n" );
		return false;
	}
	if ( !buf.IsValid() )
	{
		AssertMsg( false, "KeyValues::WriteAsBinary() called with an invalid buffer\n" );
		return false;
	}
	CKeyValuesBinaryWriter( buf, bSymbols ).WriteList( this, bAllPeers, bLowerCaseNames );
	AssertMsg( buf.IsValid(), "KeyValues::WriteAsBinary() overflowed buffer (%d bytes)\n", buf.TellPut() );
	return buf.IsValid();
}

static __m128i Load16( const char *pch )
{
	return _mm_loadu_si128( reinterpret_cast< const __m128i * >( pch ) );
}

// Bit i of the result is set if byte i is equal in both.
static uint32 EqualBytes( __m128i a, __m128i b )
{
	return _mm_movemask_epi8( _mm_cmpeq_epi8( a, b ) );
}

// Reads the rest of a buffer in place, which is faster than the buffer's own functions. At the end, the buffer gets its new
// position, and its error flag if the reader went beyond the data.
class CKeyValuesBytes
{
public:
	explicit CKeyValuesBytes( CUtlBuffer &buf ) : CKeyValuesBytes( buf, buf.PeekRemaining() ) {}
	~CKeyValuesBytes()
	{
		m_buf.SeekGet( CUtlBuffer::SEEK_CURRENT, m_pchNext - m_pchStart );
		if ( m_bOverrun )
			m_buf.CheckGet( m_buf.GetBytesRemaining() + 1 );
	}

	size_t CountLeft() const { return m_pchEnd - m_pchNext; }
	bool BMore() const { return m_pchNext != m_pchEnd; }

	// Returns NULL if there are not enough bytes. All later reads then fail too.
	const char *Take( size_t cub )
	{
		if ( cub <= CountLeft() ) [[likely]]
			return std::exchange( m_pchNext, m_pchNext + cub );
		m_bOverrun = true;
		m_pchEnd = m_pchNext;
		return NULL;
	}

	// Returns 0 if there are not enough bytes.
	template < typename T >
	T TakeNumber()
	{
		T value = 0;
		if ( const char *pchBytes = Take( sizeof( value ) ) )
			memcpy( &value, pchBytes, sizeof( value ) );
		return value;
	}

	// Returns the length of a short string, or -1 if it does not end within one register's width or the data is shorter than
	// that. Most strings are short, and this is faster than a call of strlen.
	int LengthOfShortText() const
	{
		uint32 unZeroes = CountLeft() >= sizeof( __m128i ) ? EqualBytes( Load16( m_pchNext ), _mm_setzero_si128() ) : 0;
		return unZeroes ? std::countr_zero( unZeroes ) : -1;
	}

	// Returns a terminated string, or NULL if the data ends inside it.
	const char *TakeText( int &cchText )
	{
		cchText = LengthOfShortText();
		if ( cchText < 0 )
			cchText = std::min( std::string_view( m_pchNext, m_pchEnd ).find( '\0' ), CountLeft() );
		return Take( size_t( cchText ) + 1 );
	}

private:
	CKeyValuesBytes( CUtlBuffer &buf, std::string_view rest )
		: m_buf( buf ), m_pchStart( rest.begin() ), m_pchNext( rest.begin() ), m_pchEnd( rest.end() )
	{}

	CUtlBuffer &m_buf;
	const char *m_pchStart;
	const char *m_pchNext;
	const char *m_pchEnd;
	bool m_bOverrun = false;
};

// A cache of short names and their symbols. A large tree repeats a few names again and again, and a comparison is faster than a
// look-up in the table of names.
class CRecentNames
{
public:
	// The name and its terminator must be within 16 readable bytes.
	HKeySymbol SymbolFor( const char *pchName, int cchName, EKeyValuesSource eSource )
	{
		// The slot depends only on the first four bytes, so it can be computed before the length is known.
		__m128i bytes = Load16( pchName );
		uint32 iSlot = uint32( _mm_cvtsi128_si32( bytes ) ) * 0x9E3779B1 >> ( 32 - k_cSlotBits );
		uint32 unNameAndNul = ( 2u << cchName ) - 1;
		if ( m_rghSymbols[iSlot] == k_hKeySymbolInvalid || ( ~EqualBytes( bytes, m_rgTexts[iSlot] ) & unNameAndNul ) )
		{
			m_rgTexts[iSlot] = bytes;
			m_rghSymbols[iSlot] = InternKeyName( pchName, cchName, eSource );
		}
		return m_rghSymbols[iSlot];
	}

private:
	static constexpr int k_cSlotBits = 7;

	HKeySymbol m_rghSymbols[1 << k_cSlotBits] = {};
	__m128i m_rgTexts[1 << k_cSlotBits];  // set where there is a symbol
};

class CKeyValuesBinaryReader
{
public:
	enum EList
	{
		k_EListRead,
		k_EListNone,     // empty, or refused for its depth: the enclosing list goes on where this one stopped
		k_EListDamaged,  // nothing behind it can be trusted
	};

	CKeyValuesBinaryReader( CUtlBuffer &buf, bool bSymbols, EKeyValuesSource eSource )
		: m_bytes( buf ), m_bSymbols( bSymbols ), m_eSource( eSource )
	{}

	// The first record fills first, an empty section; the others become its peers.
	EList ReadList( KeyValues &first, int nDepth );

private:
	// ReadList handles the most common records directly, because function calls would cost as much as the reading.
	[[gnu::always_inline]] inline HKeySymbol ReadName( int &cchName );
	[[gnu::always_inline]] inline bool BReadValue( KeyValues &node, uint8 ubType, int nDepth );
	[[gnu::always_inline]] inline bool BReadChildren( KeyValues &section, int nDepth );
	[[gnu::always_inline]] inline void ReadText( KeyValues &node );

	bool BReadWideText( KeyValues &node );
	bool BReadBytes( KeyValues &node );
	const char *TakeValueBytes( uint64 cub );

	CKeyValuesBytes m_bytes;
	bool m_bSymbols;
	EKeyValuesSource m_eSource;
	CRecentNames m_names;
};

CKeyValuesBinaryReader::EList CKeyValuesBinaryReader::ReadList( KeyValues &first, int nDepth )
{
	if ( !m_bytes.BMore() )
		return k_EListDamaged;
	if ( nDepth > k_nMaxListDepth )
	{
		static std::atomic< bool > s_bReported;
		AssertMsg( s_bReported.exchange( true ), "KeyValues::ReadAsBinary() stack depth > 100" );
		return k_EListNone;
	}

	uint8 ubType = m_bytes.TakeNumber< uint8 >();
	if ( ubType == KeyValues::TYPE_LISTEND )
		return k_EListNone;

	for ( KeyValues *pNode = &first;; pNode = pNode->m_pNext )
	{
		if ( m_bSymbols )
		{
			pNode->m_iName = m_bytes.TakeNumber< int32 >();
		}
		else
		{
			int cchName;
			HKeySymbol hName = ReadName( cchName );
			if ( hName == k_hKeySymbolInvalid )
				return k_EListDamaged;
			if ( cchName == 0 && nDepth > k_nMaxDepthOfEmptyName )
				return k_EListNone;
			pNode->m_iName = hName;
		}

		if ( !BReadValue( *pNode, ubType, nDepth ) || !m_bytes.BMore() )
			return k_EListDamaged;
		ubType = m_bytes.TakeNumber< uint8 >();
		if ( ubType == KeyValues::TYPE_LISTEND )
			return k_EListRead;
		if ( !m_bytes.BMore() )
			return k_EListDamaged;
		pNode->m_pNext = new KeyValues( k_hKeySymbolInvalid );
	}
}

// Returns the invalid symbol if the data ends inside the name, or the table of names is full.
HKeySymbol CKeyValuesBinaryReader::ReadName( int &cchName )
{
	cchName = m_bytes.LengthOfShortText();
	if ( cchName >= 0 )
		return m_names.SymbolFor( m_bytes.Take( cchName + 1 ), cchName, m_eSource );

	const char *pchName = m_bytes.TakeText( cchName );
	return pchName ? InternKeyName( pchName, cchName, m_eSource ) : k_hKeySymbolInvalid;
}

// The node is new, and all zeroes are the empty value of every kind. Running out of data shows in m_bytes.
bool CKeyValuesBinaryReader::BReadValue( KeyValues &node, uint8 ubType, int nDepth )
{
	node.m_eType = ubType & k_ubTypeMask;
	switch ( ubType )
	{
	case KeyValues::TYPE_NONE:
		return BReadChildren( node, nDepth + 1 );
	case KeyValues::TYPE_STRING:
		ReadText( node );
		return true;
	case KeyValues::TYPE_INT:
	case KeyValues::TYPE_FLOAT:
	case KeyValues::TYPE_COLOR:
		node.m_value.m_nInt = m_bytes.TakeNumber< int32 >();
		return true;
	case KeyValues::TYPE_PTR:
		node.m_value.m_pvPtr = reinterpret_cast< void * >( uintptr_t( m_bytes.TakeNumber< uint64 >() ) );
		return true;
	case KeyValues::TYPE_UINT64:
		node.m_value.m_ulUint64 = m_bytes.TakeNumber< uint64 >();
		return true;
	case KeyValues::TYPE_WSTRING:
		return BReadWideText( node );
	case KeyValues::TYPE_BINARY:
		return BReadBytes( node );
	default:
		return true;
	}
}

// A section gets all of its children or none.
bool CKeyValuesBinaryReader::BReadChildren( KeyValues &section, int nDepth )
{
	CKeyValuesAutoDelete pFirst( new KeyValues( k_hKeySymbolInvalid ) );
	EList eList = ReadList( *pFirst, nDepth );
	if ( eList == k_EListRead )
		section.m_value.m_section.m_pFirst = pFirst.Detach();
	return eList != k_EListDamaged;
}

void CKeyValuesBinaryReader::ReadText( KeyValues &node )
{
	int cchText;
	if ( const char *pchText = m_bytes.TakeText( cchText ) )
		node.StoreText( KeyValues::TYPE_STRING, pchText, cchText + 1, KeyValues::k_cchInline );
}

bool CKeyValuesBinaryReader::BReadWideText( KeyValues &node )
{
	int cUnits = m_bytes.TakeNumber< int32 >();
	if ( cUnits < 1 )
		return true;
	const char *pchUnits = TakeValueBytes( uint64( cUnits ) * sizeof( char16_t ) );
	if ( !pchUnits )
		return false;

	// The units in the buffer may be unaligned and not terminated.
	std::u16string units( cUnits, u'\0' );
	memcpy( units.data(), pchUnits, cUnits * sizeof( char16_t ) );
	std::wstring text( cUnits + 1, L'\0' );
	Q_UTF16ToUTF32( units.c_str(), text.data(), text.size() * sizeof( wchar_t ) );
	node.SetWString( text.c_str() );
	return true;
}

bool CKeyValuesBinaryReader::BReadBytes( KeyValues &node )
{
	uint32 cubData = m_bytes.TakeNumber< uint32 >();
	if ( cubData == 0 )
		return true;
	const char *pchData = TakeValueBytes( cubData );
	if ( !pchData )
		return false;
	node.SetBinary( pchData, cubData );
	return true;
}

// Returns NULL if the value is longer than the limit or than the data.
const char *CKeyValuesBinaryReader::TakeValueBytes( uint64 cub )
{
	return cub <= k_cubMaxValue && cub <= m_bytes.CountLeft() ? m_bytes.Take( cub ) : NULL;
}

bool KeyValues::ReadAsBinary( CUtlBuffer &buf, int nDepth, bool bSymbols )
{
	return BReadBinary( buf, nDepth, bSymbols, k_EKeyValuesTrusted );
}

bool KeyValues::ReadAsBinary( CUtlBuffer &buf, EKeyValuesSource eSource )
{
	return BReadBinary( buf, 0, false, eSource );
}

bool KeyValues::BReadBinary( CUtlBuffer &buf, int nDepth, bool bSymbols, EKeyValuesSource eSource )
{
	if ( buf.IsText() || !buf.IsValid() )
		return false;

	Clear();
	ReplacePeers( NULL );
	m_iName = k_hKeySymbolInvalid;
	m_bEscapes = false;
	return CKeyValuesBinaryReader( buf, bSymbols, eSource ).ReadList( *this, nDepth ) == CKeyValuesBinaryReader::k_EListRead;
}

KeyValues *KeyValues::CreateFromBinary( const void *pvData, int cubData, EKeyValuesSource eSource )
{
	KeyValues *pTree = new KeyValues( "" );
	if ( cubData > 0 )
	{
		CUtlBuffer buf( pvData, cubData, CUtlBuffer::READ_ONLY );
		pTree->ReadAsBinary( buf, eSource );
	}
	return pTree;
}

#pragma once

// Text that owns its memory:
//	CUtlString          a member that holds a text: one pointer, and exactly the bytes it needs
//	CUtlStringBuilder   a text that is put together piece by piece
//	CFormatBuffer< N >  one printf on the stack
// Each passes for a const char *; in a printf's arguments it takes Get(). Bytes are not interpreted, and
// numbers have the "C" form in every locale. Any argument may point into the text that is being changed.

#include "core0/strtools.h"

#include <compare>
#include <string_view>
#include <utility>

class CValidator;

class CUtlString
{
public:
	constexpr CUtlString() = default;
	CUtlString( const char *pValue ) { Set( pValue ); }
	CUtlString( const char *pValue, int nChars ) { SetDirect( pValue, nChars ); }
	explicit CUtlString( std::string_view value ) { SetDirect( value.data(), static_cast< int >( value.size() ) ); }
	CUtlString( const CUtlString &other ) { Set( other.m_pString ); }
	CUtlString( CUtlString &&other ) noexcept : m_pString( std::exchange( other.m_pString, nullptr ) ) {}
	~CUtlString() { Clear(); }

	CUtlString &operator=( const char *pValue )
	{
		Set( pValue );
		return *this;
	}
	CUtlString &operator=( const CUtlString &other ) { return *this = other.m_pString; }
	CUtlString &operator=( CUtlString &&other ) noexcept
	{
		Adopt( std::exchange( other.m_pString, nullptr ) );
		return *this;
	}

	// Never NULL; good until the string changes.
	const char *Get() const { return m_pString ? m_pString : ""; }
	operator const char *() const { return Get(); }
	explicit operator bool() const = delete;          // ask IsEmpty
	int Length() const { return Q_strlen( Get() ); }  // counts each time
	bool IsEmpty() const { return Get()[0] == '\0'; }

	// Byte for byte. NULL is the empty text, here and for every argument below.
	bool operator==( const char *pchOther ) const { return ( *this <=> pchOther ) == 0; }
	bool operator==( const CUtlString &other ) const { return *this == other.Get(); }
	std::strong_ordering operator<=>( const char *pchOther ) const { return strcmp( Get(), pchOther ? pchOther : "" ) <=> 0; }
	std::strong_ordering operator<=>( const CUtlString &other ) const { return *this <=> other.Get(); }

	void Set( const char *pValue );
	void SetDirect( const char *pValue, int nChars );  // the source needs no terminator
	void Clear()
	{
		if ( m_pString )
			Adopt( NULL );
	}

	// Every append allocates; many of them are a job for CUtlStringBuilder.
	void Append( const char *pchText );
	CUtlString &operator+=( const char *pchText )
	{
		Append( pchText );
		return *this;
	}

	// They answer how many characters were formatted: negative when that failed, and nothing has changed.
	int Format( const char *pchFormat, ... ) PRINTF_FORMAT( 2, 3 );
	int FormatV( const char *pchFormat, va_list args ) PRINTF_FORMAT( 2, 0 );
	int AppendFormat( const char *pchFormat, ... ) PRINTF_FORMAT( 2, 3 );
	int AppendFormatV( const char *pchFormat, va_list args ) PRINTF_FORMAT( 2, 0 );

	// Two lower-case digits a byte. No bytes change nothing.
	void BinaryToHex( bool bAppend, const uint8 *pbInput, int cubInput );

	// Where the needle first stands, or -1.
	int IndexOf( const char *pchNeedle ) const;

	// Every occurrence, from the left and without overlap; they answer how many.
	int Replace( const char *pchFrom, const char *pchTo ) { return ReplaceAll( pchFrom, pchTo, false ); }
	int ReplaceCaseless( const char *pchFrom, const char *pchTo ) { return ReplaceAll( pchFrom, pchTo, true ); }

	int RemoveWhitespace();  // everywhere; answers how many characters went
	int Trim();              // at both ends; answers the new length

	void Validate( CValidator &validator, const char *pchName );

private:
	void Adopt( char *pchBlock );
	int ReplaceAll( const char *pchFrom, const char *pchTo, bool bCaseless );

	char *m_pString = NULL;  // NULL is the empty text
};

// Up to 15 characters lie in the object itself; longer texts get a block with room to spare, so appending
// is cheap. When memory runs out the builder enters an error state in which it reads as empty and takes
// no changes: do all the work, then ask HasError once.
class CUtlStringBuilder
{
public:
	static constexpr uint32 k_nMaxStringSize = 0x7FFFFFFF;

	CUtlStringBuilder() = default;
	explicit CUtlStringBuilder( const char *pchFormat, ... ) PRINTF_FORMAT( 2, 3 );
	CUtlStringBuilder( CUtlStringBuilder &&other ) noexcept : m_data( std::exchange( other.m_data, {} ) ) {}
	CUtlStringBuilder &operator=( CUtlStringBuilder &&other ) noexcept
	{
		std::swap( m_data, other.m_data );
		return *this;
	}
	~CUtlStringBuilder() { Reset(); }

	const char *Get() const { return HasError() ? "" : m_data.Text(); }
	operator const char *() const { return Get(); }
	explicit operator bool() const = delete;  // ask IsEmpty or HasError
	char *Access() { return HasError() ? NULL : const_cast< char * >( m_data.Text() ); }
	uint32 Length() const { return HasError() ? 0 : m_data.Length(); }
	uint32 Capacity() const { return HasError() ? 0 : m_data.Capacity(); }  // without the terminator
	bool IsEmpty() const { return Length() == 0; }

	void Set( const char *pchText ) { SetDirect( pchText, pchText ? strlen( pchText ) : 0 ); }
	void SetDirect( const char *pchText, uint32 nChars );
	void Append( const char *pchText ) { Append( pchText, pchText ? strlen( pchText ) : 0 ); }
	void Append( const char *pchText, uint32 nChars );
	void AppendChar( char ch ) { Append( &ch, 1 ); }
	void Clear() { SetLength( 0 ); }  // keeps the memory

	// They answer how many characters were formatted. Format wants at least one: an empty result is
	// reported and leaves the old text.
	int Format( const char *pchFormat, ... ) PRINTF_FORMAT( 2, 3 );
	int FormatV( const char *pchFormat, va_list args ) PRINTF_FORMAT( 2, 0 );
	int AppendFormat( const char *pchFormat, ... ) PRINTF_FORMAT( 2, 3 );
	int AppendFormatV( const char *pchFormat, va_list args ) PRINTF_FORMAT( 2, 0 );

	// As CUtlString's.
	int IndexOf( const char *pchNeedle ) const;
	int Replace( const char *pchFrom, const char *pchTo ) { return ReplaceAll( pchFrom, pchTo, false ); }
	int ReplaceCaseless( const char *pchFrom, const char *pchTo ) { return ReplaceAll( pchFrom, pchTo, true ); }
	int RemoveWhitespace();
	int Trim();

	// For a caller that writes the text itself: grows to at least nMinCapacity, which must be more than
	// there is, and makes the text nChars long. NULL in the error state.
	char *PrepareBuffer( uint32 nChars, bool bCopyOld, uint32 nMinCapacity );
	bool SetLength( uint32 nLen );  // false beyond the capacity

	// Blocks of g_pMemAllocTavok change hands. Detach leaves the builder empty; NULL in the error state.
	char *Detach( uint32 *pnLength = NULL, uint32 *pnCapacity = NULL );
	void Attach( char *pBlock, uint32 nLen );  // of nLen + 1 bytes
	bool MoveToHeap();

	bool HasError() const { return m_data.HasError(); }
	void SetError( bool bAssert = true );
	void ClearError();  // back to an empty text

	void Validate( CValidator &validator, const char *pchName );

private:
	static constexpr uint32 k_nMaxInline = 2 * sizeof( char * ) + 7;  // 15 at 32 bits
	static constexpr uint32 k_nMaxSlack = 1000000;
	static constexpr uint8 k_nFormHeap = 0x80;
	static constexpr uint8 k_nFormError = 0xC0;

	// The last byte tells the form. Inline it counts the characters that would still fit, so that it is
	// the terminator of a text that fills the object.
	union Data_t
	{
		char m_rgchInline[k_nMaxInline + 1];
		struct
		{
			char *m_pchText;
			uint32 m_nLength;
			uint32 m_nCapacity;
			uint8 m_rgubUnused[sizeof( char * ) - 1];
			uint8 m_nForm;
		} m_heap = { NULL, 0, 0, {}, k_nMaxInline };

		bool IsHeap() const { return m_heap.m_nForm >= k_nFormHeap; }
		bool HasError() const { return m_heap.m_nForm == k_nFormError; }
		const char *Text() const { return IsHeap() ? m_heap.m_pchText : m_rgchInline; }
		uint32 Length() const { return IsHeap() ? m_heap.m_nLength : k_nMaxInline - m_heap.m_nForm; }
		uint32 Capacity() const { return IsHeap() ? m_heap.m_nCapacity : k_nMaxInline; }
	};
	static_assert( sizeof( Data_t ) == k_nMaxInline + 1 );

	void Reset();
	bool BReallocate( uint32 nCapacity );
	int ReplaceAll( const char *pchFrom, const char *pchTo, bool bCaseless );

	Data_t m_data;
};

// One printf, cut to N - 1 characters:  Log( CFormatBuffer< 256 >( "%d of %d", nDone, nTotal ) );
template < int N >
class CFormatBuffer
{
public:
	PRINTF_FORMAT( 2, 3 ) explicit CFormatBuffer( const char *pchFormat, ... )
	{
		va_list args;
		va_start( args, pchFormat );
		m_nLength = Q_vsnprintf( m_rgchText, N, pchFormat, args );
		va_end( args );
	}

	const char *Get() const { return m_rgchText; }
	operator const char *() const { return Get(); }
	int Length() const { return m_nLength; }

private:
	char m_rgchText[N];
	int m_nLength;
};

// The same for up to 8191 characters, which it keeps off the stack.
class CLargeFormatBuffer
{
public:
	explicit CLargeFormatBuffer( const char *pchFormat, ... ) PRINTF_FORMAT( 2, 3 );
	~CLargeFormatBuffer() { delete[] m_pchText; }
	CLargeFormatBuffer( const CLargeFormatBuffer & ) = delete;
	CLargeFormatBuffer &operator=( const CLargeFormatBuffer & ) = delete;

	const char *Get() const { return m_pchText; }
	operator const char *() const { return Get(); }
	int Length() const { return m_nLength; }

private:
	static constexpr int k_cubText = 8192;

	char *m_pchText;
	int m_nLength;
};

void *Q_memcpy( void *pvDest, const void *pvSrc, uint32 cub );

#pragma once

// String classes:
//
//	CUtlString          for members and results: one pointer, and exactly the memory that the string needs
//	CUtlStringBuilder   for building a string piece by piece
//	CFormatBuffer< N >  for one printf into a buffer on the stack
//
// All of them convert to const char *, but as an argument of printf they need Get(). Formatted numbers have a decimal point in
// every locale. Arguments may point into the string that is being changed.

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

	// Never returns NULL. The pointer is valid until the string changes.
	const char *Get() const { return m_pString ? m_pString : ""; }
	operator const char *() const { return Get(); }
	explicit operator bool() const = delete;          // use IsEmpty
	int Length() const { return Q_strlen( Get() ); }  // calls strlen each time
	bool IsEmpty() const { return Get()[0] == '\0'; }

	// Compares bytes. NULL means the empty string, here and for every argument below.
	bool operator==( const char *pchOther ) const { return ( *this <=> pchOther ) == 0; }
	bool operator==( const CUtlString &other ) const { return *this == other.Get(); }
	std::strong_ordering operator<=>( const char *pchOther ) const { return strcmp( Get(), pchOther ? pchOther : "" ) <=> 0; }
	std::strong_ordering operator<=>( const CUtlString &other ) const { return *this <=> other.Get(); }

	void Set( const char *pValue );
	void SetDirect( const char *pValue, int nChars );  // pValue need not be terminated

	// Like Set, but a value that is not longer stays at the string's place in memory. That is faster where many strings change
	// at once. pValue must not point into this string.
	void SetInPlace( const char *pValue );

	void Clear()
	{
		if ( m_pString )
			Adopt( NULL );
	}

	// Each append allocates new memory. For many appends, use a CUtlStringBuilder.
	void Append( const char *pchText );
	CUtlString &operator+=( const char *pchText )
	{
		Append( pchText );
		return *this;
	}

	// These return the number of formatted characters. On failure they return a negative number, and the string does not change.
	int Format( const char *pchFormat, ... ) PRINTF_FORMAT( 2, 3 );
	int FormatV( const char *pchFormat, va_list args ) PRINTF_FORMAT( 2, 0 );
	int AppendFormat( const char *pchFormat, ... ) PRINTF_FORMAT( 2, 3 );
	int AppendFormatV( const char *pchFormat, va_list args ) PRINTF_FORMAT( 2, 0 );

	// Writes two lower-case hexadecimal digits for each byte. With no bytes, the string does not change.
	void BinaryToHex( bool bAppend, const uint8 *pbInput, int cubInput );

	// Returns the first place of pchNeedle, or -1.
	int IndexOf( const char *pchNeedle ) const;

	// Replace every occurrence of pchFrom. These return the number of replacements.
	int Replace( const char *pchFrom, const char *pchTo ) { return ReplaceAll( pchFrom, pchTo, false ); }
	int ReplaceCaseless( const char *pchFrom, const char *pchTo ) { return ReplaceAll( pchFrom, pchTo, true ); }

	int RemoveWhitespace();  // also between words; returns the number of removed characters
	int Trim();              // only at both ends; returns the new length

	void Validate( CValidator &validator, const char *pchName );

private:
	void Adopt( char *pchBlock );
	int ReplaceAll( const char *pchFrom, const char *pchTo, bool bCaseless );

	char *m_pString = NULL;  // NULL for the empty string
};

// Up to 15 characters are stored in the object itself. Longer strings are stored in a block with spare room, so appending is
// fast.
//
// If there is no memory, the builder enters an error state: it is then empty and ignores all changes. So you can build the whole
// string first, and call HasError once at the end.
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
	explicit operator bool() const = delete;  // use IsEmpty or HasError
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

	// These return the number of formatted characters. If the result of Format or FormatV is empty, they assert and keep the old
	// string; use Clear instead.
	int Format( const char *pchFormat, ... ) PRINTF_FORMAT( 2, 3 );
	int FormatV( const char *pchFormat, va_list args ) PRINTF_FORMAT( 2, 0 );
	int AppendFormat( const char *pchFormat, ... ) PRINTF_FORMAT( 2, 3 );
	int AppendFormatV( const char *pchFormat, va_list args ) PRINTF_FORMAT( 2, 0 );

	// These work as in CUtlString.
	int IndexOf( const char *pchNeedle ) const;
	int Replace( const char *pchFrom, const char *pchTo ) { return ReplaceAll( pchFrom, pchTo, false ); }
	int ReplaceCaseless( const char *pchFrom, const char *pchTo ) { return ReplaceAll( pchFrom, pchTo, true ); }
	int RemoveWhitespace();
	int Trim();

	// For callers that write into the buffer. Grows the buffer to at least nMinCapacity, which must be more than the present
	// capacity, and sets the length to nChars. Returns NULL in the error state.
	char *PrepareBuffer( uint32 nChars, bool bCopyOld, uint32 nMinCapacity );
	bool SetLength( uint32 nLen );  // returns false if nLen is more than the capacity

	// Detach returns the string in a block of g_pMemAllocTavok that the caller must free, and empties the builder. It returns
	// NULL in the error state. Attach takes over such a block, which has nLen + 1 bytes.
	char *Detach( uint32 *pnLength = NULL, uint32 *pnCapacity = NULL );
	void Attach( char *pBlock, uint32 nLen );
	bool MoveToHeap();

	bool HasError() const { return m_data.HasError(); }
	void SetError( bool bAssert = true );
	void ClearError();  // the string is then empty

	void Validate( CValidator &validator, const char *pchName );

private:
	static constexpr uint32 k_nMaxInline = 2 * sizeof( char * ) + 7;  // 15 in a 32-bit build
	static constexpr uint32 k_nMaxSlack = 1000000;
	static constexpr uint8 k_nFormHeap = 0x80;
	static constexpr uint8 k_nFormError = 0xC0;

	// The last byte tells where the string is. For a string in the object itself, it is the number of characters that still fit.
	// That is 0 when the object is full, so the byte is then also the string's terminator.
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

// The result of one printf, cut to N - 1 characters:
//
//	Log( CFormatBuffer< 256 >( "%d of %d", nDone, nTotal ) );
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

// Like CFormatBuffer, for up to 8191 characters. The buffer is on the heap, because jobs have small stacks.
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

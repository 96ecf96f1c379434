#pragma once

#include "core1/utlmemory.h"

#include <bit>
#include <string.h>
#include <string_view>

class CUtlCharConversion;

// The byte buffer through which everything is serialised: files, messages and calls between processes.
// Reading (get) and writing (put) have a position each, and max-put ends the valid data:
//
//	0 ......... get ......... put ... max-put ......... capacity
//
// Errors are sticky. A read past the data returns 0, a write without room writes nothing, and every later read or write
// fails too. So run the whole sequence, then check IsValid once. Every size and offset is checked, so a value that came
// from the wire can be passed as it is.
class CUtlBuffer
{
public:
	enum BufferFlags_t
	{
		TEXT_BUFFER = 0x01,         // values are stored as text; a NUL follows the data but is not counted
		EXTERNAL_GROWABLE = 0x02,   // when the caller's block is full, the buffer moves to its own memory
		CONTAINS_CRLF = 0x04,       // lines end in CR LF; only ConvertCRLF cares
		READ_ONLY = 0x08,           // writes do nothing, and are no error
		AUTO_TABS_DISABLED = 0x10,  // text is never indented
		VALUE_CONVERSION = 0x20,    // values are in wire order, which is this processor's
	};

	enum SeekType_t
	{
		SEEK_HEAD = 0,
		SEEK_CURRENT = 1,
		SEEK_TAIL = 2,  // back from max-put
	};

	// Called when the block does not hold nSize bytes at the position. Returns true if it has made them available.
	typedef bool ( CUtlBuffer::*UtlBufferOverflowFunc_t )( int nSize );

	// A buffer that owns its memory. With nGrowSize 0 the block doubles; otherwise it grows in multiples of nGrowSize.
	explicit CUtlBuffer( int nGrowSize = 0, int nInitSize = 0, int nFlags = 0 );

	// A buffer over the caller's memory. With READ_ONLY, all nSize bytes are data (TellPut stays 0: use TellMaxPut).
	// Without it, the buffer starts empty and writes into that memory.
	CUtlBuffer( const void *pBuffer, int nSize, int nFlags = 0 );

	// Resets the buffer to use the caller's memory, whose first nInitialPut bytes are data.
	void SetExternalBuffer( void *pMemory, int nSize, int nInitialPut, int nFlags = 0 );

	// Switches between text and binary mode. Existing data is not converted.
	void SetBufferType( bool bIsText, bool bContainsCRLF );

	void *Base() { return m_Memory.Base(); }
	const void *Base() const { return m_Memory.Base(); }
	int NumAllocated() const { return m_Memory.NumAllocated(); }
	int TellGet() const { return m_Get; }
	int TellPut() const { return m_Put; }
	int TellMaxPut() const { return m_nMaxPut; }
	int GetBytesRemaining() const { return ClampToInt( int64( m_nMaxPut ) - m_Get ); }
	int GetFlags() const { return m_Flags; }
	bool IsValid() const { return m_Error == 0; }
	bool IsText() const { return m_Flags & TEXT_BUFFER; }
	bool IsReadOnly() const { return m_Flags & READ_ONLY; }
	bool IsGrowable() const { return !IsReadOnly() && ( !m_Memory.IsExternallyAllocated() || ( m_Flags & EXTERNAL_GROWABLE ) ); }
	bool ContainsCRLF() const { return IsText() && ( m_Flags & CONTAINS_CRLF ); }

	// Makes room for num bytes in total, plus a terminator. Returns false on failure: external memory that cannot grow
	// asserts, and a failed allocation sets the put error.
	bool EnsureCapacity( int num );

	void Clear();  // empties the buffer and clears errors; keeps the memory
	void Purge();  // like Clear, and frees owned memory
	void CopyBuffer( const void *pubData, int cubData );

	// Exchanges data, positions and errors; the flags stay where they are.
	void Swap( CUtlBuffer &other );

	// Exchanges memory with mem. All of mem's bytes become the buffer's data.
	void Swap( CUtlMemory< uint8 > &mem );

	// Returns the memory and leaves the buffer empty. If the buffer owned it, the caller frees it with
	// g_pMemAllocTavok.
	void *DetachMemory();

	// Seeking beyond max-put returns false and sets the get error. A successful seek clears the get error.
	bool SeekGet( int type, int offset );

	// Seeking back keeps max-put. Seeking beyond it raises it: use this after writing bytes through Base.
	void SeekPut( int type, int offset );

	// Reads size bytes. If there are fewer, it reads nothing, sets the get error and returns false.
	bool Get( void *pMem, int size );

	// Reads up to nSize bytes and returns how many. Never sets an error.
	int GetUpTo( void *pMem, int nSize );

	// A binary buffer reads little-endian bytes. A text buffer skips white space and parses a number: a value out of
	// range is clamped (8- and 16-bit types keep the low bits), and if there is no number the result is 0 and the
	// position stays.
	char GetChar() { return GetValue< char >( &CUtlBuffer::GetTextChar ); }
	uint8 GetUnsignedChar() { return GetValue< uint8 >( &CUtlBuffer::GetTextNumber< uint32 > ); }
	int16 GetShort() { return GetValue< int16 >( &CUtlBuffer::GetTextNumber< int32 > ); }
	uint16 GetUnsignedShort() { return GetValue< uint16 >( &CUtlBuffer::GetTextNumber< uint32 > ); }
	int32 GetInt() { return GetValue< int32 >( &CUtlBuffer::GetTextNumber< int32 > ); }
	int32 GetIntHex() { return GetValue< int32 >( &CUtlBuffer::GetTextNumber< int32, 16 > ); }
	uint32 GetUnsignedInt() { return GetValue< uint32 >( &CUtlBuffer::GetTextNumber< uint32 > ); }
	uint64 GetUint64() { return GetValue< uint64 >( &CUtlBuffer::GetTextNumber< uint64 > ); }
	float GetFloat() { return GetValue< float >( &CUtlBuffer::GetTextNumber< double > ); }
	double GetDouble() { return GetValue< double >( &CUtlBuffer::GetTextNumber< double > ); }

	// Reads a string: up to its NUL, or in a text buffer the next word. Returns false if there is none, or if it was
	// cut to nMaxChars - 1 characters; the rest of it is then skipped.
	bool GetString( char *pString, int nMaxChars );

	// Reads a string from a binary buffer without copying it. The pointer is valid until the buffer's memory changes.
	// If the data ends before the NUL, returns NULL and sets the get error.
	const char *GetStringFast();

	// The Peek functions never move the position or set an error. Offsets count from the get position.
	const void *PeekGet( int nMaxSize, int nOffset );  // NULL unless nMaxSize bytes are there
	std::string_view PeekRemaining();                  // all that can be read; nothing after a get error
	int PeekStringLength();                            // the room that GetString needs; 0 at the end
	bool PeekStringMatch( int nOffset, const char *pString, int nLen );

	// Writes size bytes, or nothing and sets the put error. pMem may point into this buffer.
	void Put( const void *pMem, int size );

	// A binary buffer writes little-endian bytes. A text buffer writes decimal digits, without separators.
	void PutChar( char c ) { PutValue< char >( c ); }
	void PutUnsignedChar( uint8 ub ) { PutValue< int32 >( ub ); }
	void PutShort( int16 s ) { PutValue< int32 >( s ); }
	void PutUnsignedShort( uint16 us ) { PutValue< int32 >( us ); }
	void PutInt( int32 i ) { PutValue< int32 >( i ); }
	void PutUnsignedInt( uint32 u ) { PutValue< uint32 >( u ); }
	void PutUint64( uint64 ull ) { PutValue< uint64 >( ull ); }
	void PutFloat( float f ) { PutValue< double >( f ); }
	void PutDouble( double d ) { PutValue< double >( d ); }

	// Writes the string, with its NUL in a binary buffer and without it in a text buffer. NULL is written as "".
	void PutString( const char *pString );

	// Formats at most 2047 characters and writes them like PutString.
	void Printf( const char *pFmt, ... ) PRINTF_FORMAT( 2, 3 );
	void VaPrintf( const char *pFmt, va_list list ) PRINTF_FORMAT( 2, 0 );

	// These change by one the number of tabs that is written at the start of each line of text.
	void PushTab() { ++m_nTab; }
	void PopTab() { m_nTab -= m_nTab > 0; }

	// For text buffers. Skipping to the end of the data sets the get error, so a loop can skip and then test IsValid.
	void EatWhiteSpace();
	bool EatCPPComment();               // skips from "//" to the end of the line; false if no comment starts here
	int PeekWhiteSpace( int nOffset );  // the first offset from there on that is not white space

	// Reads the next non-blank line, without leading white space and without CRs. A line that does not fit continues in
	// the next call.
	bool GetLine( char *pLine, int nMaxChars );

	// Moves past the next occurrence of the token, ignoring case. If there is none, returns false and does not move.
	bool GetToken( const char *pToken );

	// Reads the text between two delimiters and trims it. pStartingDelim must come next; a blank in it matches any
	// white space. If a delimiter is missing, returns false and does not move. If the text is empty, returns false and
	// moves past the delimiters.
	bool ParseToken( const char *pStartingDelim, const char *pEndingDelim, char *pTokenBuf, int nMaxLen );

	// Supports %c %d %i %u %x %f and %s, without widths or length modifiers. Returns the number of conversions. %s has
	// no length limit: use GetString for untrusted text.
	int Scanf( const char *pFmt, ... ) __attribute__( ( format( scanf, 2, 3 ) ) );
	int VaScanf( const char *pFmt, va_list list );

	// Copies the text and both positions to outBuf, converting the line ends. Returns false unless both are text
	// buffers that differ in CONTAINS_CRLF and the text fits.
	bool ConvertCRLF( CUtlBuffer &outBuf );

	// The Delimited functions handle quoted strings, with the escapes of a table from core1/utlcharconversion.h. In a
	// binary buffer, or without a table, they act like PutChar, PutString, GetChar, GetString and PeekStringLength.
	void PutDelimitedChar( const CUtlCharConversion *pConv, char c );
	void PutDelimitedString( const CUtlCharConversion *pConv, const char *pString );
	char GetDelimitedChar( const CUtlCharConversion *pConv );  // 0 for an unknown escape

	// Leaves pString unchanged if no quote comes next. A missing closing quote sets the get error. Characters beyond
	// nMaxChars - 1 are skipped; 0 means no limit.
	void GetDelimitedString( const CUtlCharConversion *pConv, char *pString, int nMaxChars );

	// Returns 1 plus the length of the next quoted string: its decoded length with bActualSize, else its length in the
	// buffer, quotes included. Returns 0 if no quote comes next.
	int PeekDelimitedStringLength( const CUtlCharConversion *pConv, bool bActualSize = true );

	// For direct access to the memory. CheckGet tests that nSize bytes can be read; CheckPut makes room to write them.
	// On failure they set the error and return false.
	bool CheckGet( int nSize );
	bool CheckPut( int nSize );
	bool CheckPeekGet( int nOffset, int nSize );

	// Reduces nIncrement to the number of bytes available at nOffset. Returns false if there are none.
	bool CheckArbitraryPeekGet( int nOffset, int &nIncrement );

	// Raises max-put to put, and terminates text there if the block has room or can get it.
	void AddNullTermination();

	void Validate( CValidator &validator, const char *pchName );

protected:
	void SetOverflowFuncs( UtlBufferOverflowFunc_t getFunc, UtlBufferOverflowFunc_t putFunc );
	bool OnGetOverflow( int nSize ) { return ( this->*m_GetOverflowFunc )( nSize ); }
	bool OnPutOverflow( int nSize ) { return ( this->*m_PutOverflowFunc )( nSize ); }

	// The default overflow handlers: reading gets no more data, and writing grows the block if that is allowed.
	bool GetOverflow( int nSize );
	bool PutOverflow( int nSize );

	CUtlMemory< uint8 > m_Memory;

private:
	enum ErrorFlags_t
	{
		PUT_OVERFLOW = 0x01,
		GET_OVERFLOW = 0x02,
	};

	static_assert( std::endian::native == std::endian::little, "values are stored as they lie in memory" );

	static int ClampToInt( int64 n ) { return n > INT32_MAX ? INT32_MAX : n < INT32_MIN ? INT32_MIN : int( n ); }
	static bool BFits( int nPosition, int cub, int nEnd ) { return nPosition >= 0 && nPosition <= nEnd - cub; }

	// m_Error and m_Flags are adjacent, so this compiles to one load and one test.
	bool BValidAndNot( int nFlags ) const { return ( ( m_Error | m_Flags << 8 ) & ( 0xFF | nFlags << 8 ) ) == 0; }

	// The fast path, which nearly every call takes: a binary buffer without error whose block is large enough. cub >=
	// 0.
	bool BCanGetDirectly( int cub ) const;
	bool BCanPutDirectly( int cub ) const;
	void GetDirectly( void *pMem, int cub );
	void PutDirectly( const void *pMem, int cub );

	template < class T, class TText >
	T GetValue( TText ( CUtlBuffer::*pfnGetText )() );
	template < class TText, class T >
	void PutValue( T value );
	template < class TText, class T >
	void PutValueIndirectly( T value );

	void Restart( int nPut );
	int SeekTarget( int type, int offset, int nCurrent ) const;
	bool BMakeGrowable();
	void PutGrowing( const void *pMem, int size );

	char GetTextChar();
	template < class T, int nBase = 10 >
	T GetTextNumber();
	template < class T, int nBase = 10 >
	bool BScanNumber( T *pValue );
	bool BScanConversion( char chConversion, va_list &list );
	bool BEatDelimiter( const char *pchDelimiter );
	char GetDelimitedCharInternal( const CUtlCharConversion *pConv );

	template < class T >
	void PutTextValue( T value );
	void PutText( std::string_view text );
	void PutIndentation();

	int m_Get = 0;
	int m_Put = 0;
	int m_nMaxPut = 0;
	uint16 m_nTab = 0;
	uint8 m_Error = 0;
	uint8 m_Flags;
	UtlBufferOverflowFunc_t m_GetOverflowFunc = &CUtlBuffer::GetOverflow;
	UtlBufferOverflowFunc_t m_PutOverflowFunc = &CUtlBuffer::PutOverflow;
};

inline bool CUtlBuffer::BCanGetDirectly( int cub ) const
{
	return BValidAndNot( TEXT_BUFFER ) && BFits( m_Get, cub, m_nMaxPut ) && BFits( m_Get, cub, NumAllocated() );
}

inline bool CUtlBuffer::BCanPutDirectly( int cub ) const
{
	return BValidAndNot( TEXT_BUFFER | READ_ONLY ) && BFits( m_Put, cub, NumAllocated() );
}

inline void CUtlBuffer::GetDirectly( void *pMem, int cub )
{
	const uint8 *pubSrc = m_Memory.Base() + m_Get;
	m_Get += cub;
	memcpy( pMem, pubSrc, cub );
}

inline void CUtlBuffer::PutDirectly( const void *pMem, int cub )
{
	uint8 *pubDest = m_Memory.Base() + m_Put;
	m_Put += cub;
	if ( m_Put > m_nMaxPut )
		m_nMaxPut = m_Put;
	memmove( pubDest, pMem, cub );
}

inline bool CUtlBuffer::Get( void *pMem, int size )
{
	bool bThere = ( size >= 0 && BCanGetDirectly( size ) ) || CheckGet( size );
	if ( bThere && size > 0 )
		GetDirectly( pMem, size );
	return bThere;
}

inline void CUtlBuffer::Put( const void *pMem, int size )
{
	if ( size <= 0 )
		return;
	if ( BCanPutDirectly( size ) ) [[likely]]
		PutDirectly( pMem, size );
	else
		PutGrowing( pMem, size );
}

template < class T, class TText >
inline T CUtlBuffer::GetValue( TText ( CUtlBuffer::*pfnGetText )() )
{
	if ( !BCanGetDirectly( sizeof( T ) ) ) [[unlikely]]
	{
		if ( IsText() )
			return static_cast< T >( ( this->*pfnGetText )() );
		if ( !CheckGet( sizeof( T ) ) )
			return 0;
	}
	T value;
	GetDirectly( &value, sizeof( T ) );
	return value;
}

template < class TText, class T >
inline void CUtlBuffer::PutValue( T value )
{
	if ( BCanPutDirectly( sizeof( T ) ) ) [[likely]]
		PutDirectly( &value, sizeof( T ) );
	else
		PutValueIndirectly< TText >( value );
}

// Out of line, so that the fast path keeps its value in a register and stays small.
template < class TText, class T >
[[gnu::noinline]] void CUtlBuffer::PutValueIndirectly( T value )
{
	if ( IsText() )
		PutTextValue< TText >( value );
	else
		PutGrowing( &value, sizeof( T ) );
}

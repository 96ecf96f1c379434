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
// Errors are sticky. A read past the data answers 0, a write without room writes nothing, and so does
// every read or write after it: run the whole sequence, then ask IsValid once. No size or offset is
// trusted, so one that came from the wire can be passed as it is.
class CUtlBuffer
{
public:
	enum BufferFlags_t
	{
		TEXT_BUFFER = 0x01,         // values are text, and a NUL that is no part of the data follows it
		EXTERNAL_GROWABLE = 0x02,   // a caller's block that runs full is replaced by an owned copy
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

	// Asked when the block does not hold nSize bytes at the position; true when it does now.
	typedef bool ( CUtlBuffer::*UtlBufferOverflowFunc_t )( int nSize );

	// With memory of its own. A grow size of 0 doubles; above 0 the block grows in multiples of it.
	explicit CUtlBuffer( int nGrowSize = 0, int nInitSize = 0, int nFlags = 0 );

	// Over the caller's block. With READ_ONLY all of it is data (put stays 0: ask TellMaxPut); without,
	// the buffer begins empty and writes into it.
	CUtlBuffer( const void *pBuffer, int nSize, int nFlags = 0 );

	// Starts anew over the caller's block, whose first nInitialPut bytes are data.
	void SetExternalBuffer( void *pMemory, int nSize, int nInitialPut, int nFlags = 0 );

	// How the bytes are read and written from here on; it converts none of them.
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

	// Room for num bytes in all, and a terminator. False when there is none: a caller's block that cannot
	// grow is reported, and memory that cannot be had is a put error.
	bool EnsureCapacity( int num );

	void Clear();  // empty and without error; the block stays
	void Purge();  // the same, and an owned block is freed
	void CopyBuffer( const void *pubData, int cubData );

	// Exchanges data, positions and errors; the flags stay where they are.
	void Swap( CUtlBuffer &other );

	// Takes the whole block as data, and leaves its own in exchange.
	void Swap( CUtlMemory< uint8 > &mem );

	// Gives up the block and is empty. The caller frees an owned one through g_pMemAllocTavok.
	void *DetachMemory();

	// False, and a get error, beyond max-put. Any other position clears the get error.
	bool SeekGet( int type, int offset );

	// Going back keeps max-put; going forward raises it, which is how bytes written through Base become data.
	void SeekPut( int type, int offset );

	// All of the bytes, or none and a get error.
	bool Get( void *pMem, int size );

	// As many as there are, which is never an error.
	int GetUpTo( void *pMem, int nSize );

	// Little-endian bytes, or in a text buffer a number after any white space: one beyond the type gives
	// its nearest limit (the narrow types: its low bits), and no number gives 0 and moves nothing.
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

	// The next string: up to its NUL, or in a text buffer the next run between white space. False when
	// there is none or it was cut to nMaxChars - 1; the rest of it is skipped.
	bool GetString( char *pString, int nMaxChars );

	// The next string of a binary buffer where it lies, good until the memory changes. NULL, and a get
	// error, when the data ends before its NUL.
	const char *GetStringFast();

	// Peeks move nothing and are never an error. Offsets count from get.
	const void *PeekGet( int nMaxSize, int nOffset );  // NULL unless nMaxSize bytes are there
	std::string_view PeekRemaining();                  // all that can be read; nothing after a get error
	int PeekStringLength();                            // the room that GetString needs; 0 at the end
	bool PeekStringMatch( int nOffset, const char *pString, int nLen );

	// All of the bytes, or none and a put error. They may lie in this buffer.
	void Put( const void *pMem, int size );

	// Little-endian bytes, or in a text buffer decimal digits with nothing around them.
	void PutChar( char c ) { PutValue< char >( c ); }
	void PutUnsignedChar( uint8 ub ) { PutValue< int32 >( ub ); }
	void PutShort( int16 s ) { PutValue< int32 >( s ); }
	void PutUnsignedShort( uint16 us ) { PutValue< int32 >( us ); }
	void PutInt( int32 i ) { PutValue< int32 >( i ); }
	void PutUnsignedInt( uint32 u ) { PutValue< uint32 >( u ); }
	void PutUint64( uint64 ull ) { PutValue< uint64 >( ull ); }
	void PutFloat( float f ) { PutValue< double >( f ); }
	void PutDouble( double d ) { PutValue< double >( d ); }

	// With its NUL in a binary buffer, without in a text buffer. NULL is the empty string.
	void PutString( const char *pString );

	// PutString of at most 2047 formatted characters.
	void Printf( const char *pFmt, ... ) PRINTF_FORMAT( 2, 3 );
	void VaPrintf( const char *pFmt, va_list list ) PRINTF_FORMAT( 2, 0 );

	// Each line of text written from here on begins with one tab more, or one fewer.
	void PushTab() { ++m_nTab; }
	void PopTab() { m_nTab -= m_nTab > 0; }

	// For text buffers. Running into the end of the data is a get error, so a reader that skips and
	// then asks IsValid stops exactly there.
	void EatWhiteSpace();
	bool EatCPPComment();               // from "//" through the line's end; false when none stands here
	int PeekWhiteSpace( int nOffset );  // the first offset from there on that is not white space

	// The next line that is not blank, without its leading white space and without any CR. A long one
	// comes in pieces.
	bool GetLine( char *pLine, int nMaxChars );

	// Moves behind the next occurrence of the token, in either case; stays when there is none.
	bool GetToken( const char *pToken );

	// The trimmed text between two delimiters, of which the first must come next; a blank in it stands for
	// any white space. False without moving when they are not there, false behind them when the text is empty.
	bool ParseToken( const char *pStartingDelim, const char *pEndingDelim, char *pTokenBuf, int nMaxLen );

	// Knows %c %d %i %u %x %f and %s, without widths or lengths; answers how many it converted. %s has no
	// limit: for text from outside there is GetString.
	int Scanf( const char *pFmt, ... ) __attribute__( ( format( scanf, 2, 3 ) ) );
	int VaScanf( const char *pFmt, va_list list );

	// Copies all text and both positions to a text buffer whose CONTAINS_CRLF differs, changing the line
	// ends. False for any other pair of buffers, and when the text does not fit.
	bool ConvertCRLF( CUtlBuffer &outBuf );

	// Quoted text with the escapes of a table (core1/utlcharconversion.h). In a binary buffer, or without a
	// table, they are PutChar, PutString, GetChar, GetString and PeekStringLength.
	void PutDelimitedChar( const CUtlCharConversion *pConv, char c );
	void PutDelimitedString( const CUtlCharConversion *pConv, const char *pString );
	char GetDelimitedChar( const CUtlCharConversion *pConv );  // 0 for an unknown escape

	// Leaves pString alone when no quote comes next; a missing closing quote is a get error. What exceeds
	// nMaxChars - 1 is skipped, and 0 means no limit.
	void GetDelimitedString( const CUtlCharConversion *pConv, char *pString, int nMaxChars );

	// One more than the characters that the string yields (bActualSize), or than the bytes it takes up here
	// with its quotes. 0 when no quote comes next.
	int PeekDelimitedStringLength( const CUtlCharConversion *pConv, bool bActualSize = true );

	// For those who work on the bytes in place: whether nSize bytes can be read at get, or written at put
	// (room is made). False is an error like that of Get or Put.
	bool CheckGet( int nSize );
	bool CheckPut( int nSize );
	bool CheckPeekGet( int nOffset, int nSize );

	// Lowers nIncrement to the bytes that are there; false when there are none.
	bool CheckArbitraryPeekGet( int nOffset, int &nIncrement );

	// Raises max-put to put, and terminates text there if the block has room or can get it.
	void AddNullTermination();

	void Validate( CValidator &validator, const char *pchName );

protected:
	void SetOverflowFuncs( UtlBufferOverflowFunc_t getFunc, UtlBufferOverflowFunc_t putFunc );
	bool OnGetOverflow( int nSize ) { return ( this->*m_GetOverflowFunc )( nSize ); }
	bool OnPutOverflow( int nSize ) { return ( this->*m_PutOverflowFunc )( nSize ); }

	// The handlers that every buffer begins with: it has no source of more data, and it grows if it may.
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

	// Errors and flags are neighbours, so this is one load and one test.
	bool BValidAndNot( int nFlags ) const { return ( ( m_Error | m_Flags << 8 ) & ( 0xFF | nFlags << 8 ) ) == 0; }

	// The short ways, which nearly every call takes: binary, no error, and the block as it is will do. cub >= 0.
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

// Out of line, so that the short way keeps its value in a register and stays small.
template < class TText, class T >
[[gnu::noinline]] void CUtlBuffer::PutValueIndirectly( T value )
{
	if ( IsText() )
		PutTextValue< TText >( value );
	else
		PutGrowing( &value, sizeof( T ) );
}

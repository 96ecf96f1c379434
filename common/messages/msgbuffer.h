#pragma once

#include "core1/netadr.h"

// One datagram whose fields are written or read in order, as in game server queries. Numbers are little-endian. A write
// that does not fit is dropped whole. A read past the end does not move the position and sets a flag, so a parser may
// read all fields and check BIsBadRead once.
class CMsgBuffer
{
public:
	static constexpr int32 k_cubMaxSize = 8192;

	typedef void ( *ErrorPrintf_t )( const char *pchFormat, ... );

	// pfnErrorPrintf is called for each dropped write. The name is not copied.
	explicit CMsgBuffer( const char *pszBufferName = "unnamed", ErrorPrintf_t pfnErrorPrintf = NULL )
		: m_pszBufferName( pszBufferName ), m_pfnErrorPrintf( pfnErrorPrintf )
	{}
	virtual ~CMsgBuffer() = default;

	// Empties and zeroes the buffer. The time and the address stay.
	void Clear();

	uint8 *GetData() { return m_rgData; }
	const uint8 *GetData() const { return m_rgData; }
	int32 GetCurSize() const { return m_nCurSize; }
	int32 GetReadCount() const { return m_nReadCount; }
	bool BIsBadRead() const { return m_bBadRead; }

	// When the datagram was received, in seconds, and its sender.
	void SetTime( double flTime ) { m_flTime = flTime; }
	double GetTime() const { return m_flTime; }
	void SetNetAddress( const netadr_t &adr ) { m_NetAdr = adr; }
	const netadr_t &GetNetAddress() const { return m_NetAdr; }

	// Saves and restores the read position. Only one position can be saved.
	void PushReadPosition();
	void PopReadPosition();

	void WriteByte( uint8 ubValue ) { WriteValue( ubValue ); }
	void WriteShort( int32 nValue ) { WriteValue( uint16( nValue ) ); }
	void WriteLong( int32 nValue ) { WriteValue( nValue ); }
	void WriteInt64( uint64 ulValue ) { WriteValue( ulValue ); }
	void WriteString( const char *pchText );        // with its terminator; NULL writes ""
	void WriteBuf( int32 cub, const void *pData );  // NULL writes nothing

	// Past the end, ReadByte, ReadShort and ReadLong return -1, the others 0. Bytes and shorts are unsigned.
	int32 ReadByte() { return ReadValue< uint8 >( -1 ); }
	int32 ReadShort() { return ReadValue< uint16 >( -1 ); }
	int32 ReadLong() { return ReadValue< int32 >( -1 ); }
	uint64 ReadInt64() { return ReadValue< uint64, uint64 >( 0 ); }
	float ReadFloat() { return ReadValue< float >( 0.0f ); }

	// Returns 1, or -1 without copying if fewer than cub bytes remain.
	int32 ReadBuf( int32 cub, void *pOut );

	// Reads up to a byte 0 or 0xFF. If there is none, returns the rest of the data and sets the bad-read flag. The
	// string is valid until this thread calls ReadString again, on any buffer.
	const char *ReadString();

private:
	template < class T >
	void WriteValue( T value )
	{
		WriteBuf( sizeof( value ), &value );
	}

	template < class T, class TResult >
	TResult ReadValue( TResult pastTheEnd )
	{
		T value;
		return ReadBuf( sizeof( value ), &value ) > 0 ? value : pastTheEnd;
	}

	const char *m_pszBufferName;
	ErrorPrintf_t m_pfnErrorPrintf;
	int32 m_nReadCount = 0;
	int32 m_nPushedReadCount = 0;
	bool m_bPushed = false;
	bool m_bBadRead = false;
	int32 m_nCurSize = 0;
	uint8 m_rgData[k_cubMaxSize] = {};
	double m_flTime = 0.0;
	netadr_t m_NetAdr;
};

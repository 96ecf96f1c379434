#include "common/ipc/interfacemap.h"

#include "core0/dbg.h"

#include <algorithm>
#include <google/protobuf/message_lite.h>

// This length byte stands for every longer string too: the reader looks for the NUL.
static constexpr size_t k_cubLongString = 255;

// Sets the get error, after which every read gives 0.
static void EndReading( CUtlBuffer &buf )
{
	buf.CheckGet( INT32_MAX );
}

template < class T >
static void StoreIfWanted( T *pDest, T value )
{
	if ( pDest )
		*pDest = value;
}

const void *IPCReadInPlace( CUtlBuffer &buf, int64 cub )
{
	if ( cub <= 0 || !buf.CheckGet( int( std::min< int64 >( cub, INT32_MAX ) ) ) )
		return NULL;

	const void *pvData = buf.PeekGet( int( cub ), 0 );
	buf.SeekGet( CUtlBuffer::SEEK_CURRENT, int( cub ) );
	return pvData;
}

void IPCReadUint8( CUtlBuffer &buf, uint8 *pubValue )
{
	StoreIfWanted( pubValue, buf.GetUnsignedChar() );
}

void IPCReadUint32( CUtlBuffer &buf, uint32 *punValue )
{
	StoreIfWanted( punValue, buf.GetUnsignedInt() );
}

void IPCReadUint64( CUtlBuffer &buf, uint64 *pulValue )
{
	StoreIfWanted( pulValue, buf.GetUint64() );
}

void IPCWriteUint64( CUtlBuffer &buf, uint64 ulValue )
{
	buf.PutUint64( ulValue );
}

void IPCWriteString( CUtlBuffer &buf, const char *pchString )
{
	size_t cub = pchString ? strlen( pchString ) + 1 : 0;
	buf.PutUnsignedChar( uint8( std::min( cub, k_cubLongString ) ) );
	buf.Put( pchString, int( cub ) );
}

void IPCReadString( CUtlBuffer &buf, const char **ppchString )
{
	*ppchString = NULL;
	size_t cub = buf.GetUnsignedChar();
	if ( cub == 0 )
		return;

	std::string_view rest = buf.PeekRemaining();
	size_t iNul = cub == k_cubLongString ? rest.find( '\0' ) : cub - 1;
	if ( iNul >= rest.size() || rest[iNul] != '\0' )
		return EndReading( buf );
	*ppchString = static_cast< const char * >( IPCReadInPlace( buf, int64( iNul ) + 1 ) );
}

void IPCReadBuffer( CUtlBuffer &buf, void *pvDest, int32 cub )
{
	if ( cub <= 0 )
		return;

	const void *pvData = buf.CheckPeekGet( 0, cub ) ? IPCReadInPlace( buf, cub ) : NULL;
	if ( pvDest && pvData )
		memcpy( pvDest, pvData, cub );
	else if ( pvDest )
		memset( pvDest, 0, cub );
}

void IPCWriteStringArray( CUtlBuffer &buf, const IPCStringList_t *pList )
{
	int32 cStrings = pList && pList->m_ppchStrings ? std::max( pList->m_cStrings, 0 ) : 0;
	buf.PutInt( cStrings );
	for ( int32 i = 0; i < cStrings; i++ )
		IPCWriteString( buf, pList->m_ppchStrings[i] );
}

void IPCReadStringArray( CUtlBuffer &buf, IPCStringList_t *pList, CUtlMemory< const char * > &storage )
{
	*pList = {};
	int32 cStrings = buf.GetInt();
	if ( cStrings <= 0 )
		return;

	// Each string takes at least its length byte.
	if ( cStrings > buf.GetBytesRemaining() || !storage.BTryEnsureCapacity( cStrings ) )
		return EndReading( buf );
	for ( int32 i = 0; i < cStrings; i++ )
		IPCReadString( buf, &storage[i] );
	if ( buf.IsValid() )
		*pList = { storage.Base(), cStrings };
}

void IPCWriteSHADigest( CUtlBuffer &buf, SHADigest_t digest )
{
	buf.Put( &digest, sizeof( digest ) );
}

void IPCReadSHADigest( CUtlBuffer &buf, SHADigest_t *pDigest )
{
	buf.Get( pDigest, sizeof( *pDigest ) );
}

void IPCWriteProtobuf( CUtlBuffer &buf, const google::protobuf::MessageLite *pMessage )
{
	int cub = pMessage ? int( pMessage->ByteSizeLong() ) : 0;
	buf.PutInt( cub );
	if ( cub == 0 || !buf.CheckPut( cub ) )
		return;

	pMessage->SerializeWithCachedSizesToArray( static_cast< uint8 * >( buf.Base() ) + buf.TellPut() );
	buf.SeekPut( CUtlBuffer::SEEK_CURRENT, cub );
}

void IPCReadProtobuf( CUtlBuffer &buf, google::protobuf::MessageLite *proto )
{
	proto->Clear();
	int32 cbProtobuf = buf.GetInt();
	if ( const void *pub = IPCReadInPlace( buf, uint32( cbProtobuf ) ) )
		Assert( proto->ParseFromArray( pub, cbProtobuf ) );
}

void IPCWriteFormatArgs( const char *pstrFormat, va_list args, CUtlBuffer &buf )
{
	AssertOrReturn( pstrFormat != NULL );

	for ( const char *pch = strchr( pstrFormat, '%' ); pch; pch = strchr( pch + 1, '%' ) )
	{
		pch++;
		if ( *pch == '%' )
			continue;

		int cLongs = 0;
		for ( ; *pch == 'l' && cLongs < 2; pch++ )
			cLongs++;

		switch ( *pch )
		{
		case '\0':
			return;
		case 'd':
		case 'u':
		case 'x':
		case 'X':
			if ( cLongs == 2 )
				buf.PutUint64( va_arg( args, uint64 ) );
			else
				buf.PutInt( cLongs == 1 ? int32( va_arg( args, long ) ) : va_arg( args, int ) );
			break;
		case 'c':
			buf.PutChar( char( va_arg( args, int ) ) );
			break;
		case 'f':
			buf.PutDouble( va_arg( args, double ) );
			break;
		case 's':
		{
			const char *pchValue = va_arg( args, const char * );
			buf.PutString( pchValue ? pchValue : "(null)" );
			break;
		}
		default:
			AssertMsg( false, "Unrecognized format character %c in \"%s\"", *pch, pstrFormat );
		}
	}
}

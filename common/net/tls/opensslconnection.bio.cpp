// The BIOs through which OpenSSL reads and writes a session's ciphertext. They do not own the buffers.

#include "common/net/tls/opensslconnection.h"

#include <openssl/bio.h>

namespace
{
constexpr int k_nBIOTypeSink = BIO_TYPE_SOURCE_SINK | 64;
constexpr int k_nBIOTypeSource = BIO_TYPE_SOURCE_SINK | 65;

using BIORead_t = int ( * )( BIO *, char *, int );
using BIOWrite_t = int ( * )( BIO *, const char *, int );
using BIOControl_t = long ( * )( BIO *, int, long, void * );

// A BIO without a read or write function returns an error for that direction.
BIO_METHOD *NewMethod( int nType, const char *pchName, BIORead_t pfnRead, BIOWrite_t pfnWrite, BIOControl_t pfnControl )
{
	BIO_METHOD *pMethod = BIO_meth_new( nType, pchName );
	if ( !pMethod )
		return NULL;
	if ( pfnRead )
		BIO_meth_set_read( pMethod, pfnRead );
	if ( pfnWrite )
		BIO_meth_set_write( pMethod, pfnWrite );
	BIO_meth_set_ctrl( pMethod, pfnControl );
	return pMethod;
}

BIO *NewBIO( const BIO_METHOD *pMethod, void *pvData )
{
	BIO *pBIO = pMethod ? BIO_new( pMethod ) : NULL;
	if ( pBIO )
		BIO_set_data( pBIO, pvData );
	return pBIO;
}

// For commands of newer versions of OpenSSL, 0 is correct too: it means "not at the end" and "not supported".
long CommonControl( BIO *pBIO, int nCommand, long nArgument, void * )
{
	switch ( nCommand )
	{
	case BIO_CTRL_GET_CLOSE:
		return BIO_get_shutdown( pBIO );
	case BIO_CTRL_SET_CLOSE:
		BIO_set_shutdown( pBIO, nArgument );
		return 1;
	case BIO_CTRL_FLUSH:
	case BIO_CTRL_DUP:
		return 1;
	default:
		return 0;
	}
}

CUtlBuffer &BufferOf( BIO *pBIO )
{
	return *static_cast< CUtlBuffer * >( BIO_get_data( pBIO ) );
}

long SourceControl( BIO *pBIO, int nCommand, long nArgument, void *pvArgument )
{
	if ( nCommand == BIO_CTRL_PENDING )
		return BufferOf( pBIO ).GetBytesRemaining();
	return CommonControl( pBIO, nCommand, nArgument, pvArgument );
}

int SourceRead( BIO *pBIO, char *pchOut, int cubWanted )
{
	BIO_clear_retry_flags( pBIO );
	if ( cubWanted <= 0 )
		return cubWanted < 0 ? -1 : 0;
	if ( int cubRead = BufferOf( pBIO ).GetUpTo( pchOut, cubWanted ) )
		return cubRead;

	BIO_set_retry_read( pBIO );
	return -1;
}

int SinkWrite( BIO *pBIO, const char *pchData, int cubData )
{
	BufferOf( pBIO ).Put( pchData, cubData );
	return BufferOf( pBIO ).IsValid() ? cubData : -1;
}
}  // namespace

BIO *COpenSSLConnection::CreateSourceBIO()
{
	static const BIO_METHOD *s_pMethod =
		NewMethod( k_nBIOTypeSource, "OpenSSLConnection source", SourceRead, NULL, SourceControl );
	return NewBIO( s_pMethod, &m_bufThreadCiphertext );
}

BIO *COpenSSLConnection::CreateSinkBIO()
{
	static const BIO_METHOD *s_pMethod = NewMethod( k_nBIOTypeSink, "CUtlBuffer sink", NULL, SinkWrite, CommonControl );
	return NewBIO( s_pMethod, &m_bufEncryptedSendBuffer );
}

/*
 * Builds each message as a string of bytes: a header of 20 bytes, the message number and sixteen
 * 0xFF, and then the message's own fields in the machine's byte order.
 */
#pragma once

// The messages that a server sends in a file transfer, written from docs/formats.md.

#include "tests/support/bytes.h"

#include <openssl/sha.h>

// The type of the argument sets the width of the field: a uint32 gives 4 bytes, a uint64 gives 8.
template < class T >
std::string TransferNumber( T value )
{
	return AsString( reinterpret_cast< const uint8 * >( &value ), sizeof( value ) );
}

inline std::string TransferHeader( uint32 unMsg )
{
	return TransferNumber( unMsg ) + std::string( 16, '\xFF' );
}

inline std::string TransferResponse( uint32 unResult, uint64 cubFile )
{
	return TransferHeader( 1201 ) + TransferNumber( unResult ) + TransferNumber( cubFile );
}

inline std::string TransferPiece( uint64 ulOffset, const std::string &strPiece )
{
	// The size is narrowed because size_t may have 8 bytes.
	return TransferHeader( 1202 ) + TransferNumber( ulOffset ) + TransferNumber< uint32 >( strPiece.size() ) + strPiece;
}

inline std::string TransferEnd( uint32 unResult, const std::string &strFile )
{
	uint8 rgubDigest[SHA_DIGEST_LENGTH];
	SHA1( Bytes( strFile ), strFile.size(), rgubDigest );
	return TransferHeader( 1203 ) + TransferNumber( unResult ) + AsString( rgubDigest );
}

#pragma once

// How the arguments and results of an interface call lie in its request and its reply. Values follow each other without
// tags, padding or alignment; both ends know the method's parameters from its function id.
//
//	number, id, record   its bytes as they lie in memory; a bool is one byte
//	string               NULL is the byte 0. Otherwise min( length + 1, 255 ) as one byte, then the text and its NUL
//	string list          a 32-bit count, then the strings
//	message              a 32-bit size, then the serialized message
//
// Readers never fail and never reach beyond the buffer. A value that does not fit reads as 0, NULL or empty, and sets the
// buffer's get error, so every later value reads the same way. Pointers that a reader returns lead into the buffer.
//
// interfacemap.trace.h writes calls to a log. clientdll/ipc/ has the proxies and dispatchers that are built on both.

#include "core1/utlbuffer.h"
#include "public/types/apps.h"
#include "public/types/stringlist.h"

namespace google::protobuf
{
class MessageLite;
}

// Returns the address of the next cub bytes and moves behind them. Returns NULL if cub is 0 or they are not all there.
const void *IPCReadInPlace( CUtlBuffer &buf, int64 cub );

// A NULL destination skips the value.
void IPCReadUint8( CUtlBuffer &buf, uint8 *pubValue );
void IPCReadUint32( CUtlBuffer &buf, uint32 *punValue );
void IPCReadUint64( CUtlBuffer &buf, uint64 *pulValue );
void IPCWriteUint64( CUtlBuffer &buf, uint64 ulValue );

void IPCWriteString( CUtlBuffer &buf, const char *pchString );
void IPCReadString( CUtlBuffer &buf, const char **ppchString );

// Reads the bytes of an out-buffer from a reply; a NULL destination skips them. If they are not all there, it fills the
// destination with zeros and leaves the buffer as it is, without an error.
void IPCReadBuffer( CUtlBuffer &buf, void *pvDest, int32 cub );

// A NULL list is written as an empty one. The reader keeps the array of pointers in `storage`.
void IPCWriteStringArray( CUtlBuffer &buf, const IPCStringList_t *pList );
void IPCReadStringArray( CUtlBuffer &buf, IPCStringList_t *pList, CUtlMemory< const char * > &storage );

// If the digest is not all there, the destination keeps its contents.
void IPCWriteSHADigest( CUtlBuffer &buf, SHADigest_t digest );
void IPCReadSHADigest( CUtlBuffer &buf, SHADigest_t *pDigest );

// A NULL message is written as an empty one. Bytes that do not parse raise an assertion, and are skipped all the same.
void IPCWriteProtobuf( CUtlBuffer &buf, const google::protobuf::MessageLite *pMessage );
void IPCReadProtobuf( CUtlBuffer &buf, google::protobuf::MessageLite *pMessage );

// Appends the values of a printf-style call, without the format. The service unpacks them, so this layout is fixed:
//
//	%d %u %x %X   4 bytes, also with "l"; 8 bytes with "ll"       %c   1 byte
//	%s            the text and its NUL; "(null)" for NULL         %f   8 bytes
//
// Any other conversion, and any flag, width or precision, raises an assertion and takes no value.
void IPCWriteFormatArgs( const char *pstrFormat, va_list args, CUtlBuffer &buf );

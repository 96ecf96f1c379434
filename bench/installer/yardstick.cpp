// The least work that an install or a validation must do, as plain loops. It shares no code with the library.
//
//	install_yardstick unpack KEY < LIST   on four threads; each line of LIST is "STORED-CHUNK TARGET-FILE OFFSET"
//	install_yardstick hash FILE...        the SHA-1 of each file, on two threads

#include <atomic>
#include <fcntl.h>
#include <functional>
#include <iostream>
#include <openssl/evp.h>
#include <openssl/sha.h>
#include <string.h>
#include <thread>
#include <unistd.h>
#include <vector>
#include <zlib.h>

namespace
{
using Bytes_t = std::vector< unsigned char >;

constexpr size_t k_cubChunk = 1 << 20;
constexpr int k_cubBlock = 16;
constexpr int k_cubZipHeader = 30 + 1;  // with the member's name of one letter

struct Chunk_t
{
	std::string m_strStored;  // its name ends with the digest of the unpacked bytes
	std::string m_strTarget;
	off_t m_nOffset;
};

// Leaves by _exit, which ends the process at once from any thread, without running destructors or
// waiting for the other threads.
void Require( bool bCondition, const std::string &strWhat )
{
	if ( bCondition )
		return;
	std::cerr << "install_yardstick: " << strWhat << " failed\n";
	_exit( 1 );
}

Bytes_t FromHex( const std::string &strHex )
{
	Bytes_t bytes( strHex.size() / 2 );
	Require( OPENSSL_hexstr2buf_ex( bytes.data(), bytes.size(), NULL, strHex.c_str(), 0 ), strHex );
	return bytes;
}

// Calls fn once for each index from 0 to cItems - 1. The threads draw from one counter, so a slow
// item holds up only its own thread. It returns when all are done, because the vector joins its
// threads as it is destroyed, which happens before the counter goes.
void ForEachOnThreads( int cThreads, size_t cItems, const std::function< void( size_t ) > &fn )
{
	std::atomic< size_t > iNext = 0;
	std::vector< std::jthread > vecThreads;
	while ( cThreads-- > 0 )
	{
		vecThreads.emplace_back( [&] {
			for ( size_t iItem; ( iItem = iNext++ ) < cItems; )
				fn( iItem );
		} );
	}
}

// cub must be a multiple of 16. With padding off, the update writes out all blocks and no final
// call is needed; with it on, the last block would be held back. Any padding stays in the buffer
// as ordinary bytes.
void DecryptInPlace( const EVP_CIPHER *pCipher, const Bytes_t &key, const unsigned char *pubIV, unsigned char *pub, int cub )
{
	EVP_CIPHER_CTX *pContext = EVP_CIPHER_CTX_new();
	EVP_DecryptInit( pContext, pCipher, key.data(), pubIV );
	EVP_CIPHER_CTX_set_padding( pContext, 0 );
	Require( EVP_DecryptUpdate( pContext, pub, &cub, pub, cub ), "decryption" );
	EVP_CIPHER_CTX_free( pContext );
}

void Unpack( const Chunk_t &chunk, const Bytes_t &key )
{
	// One pair of buffers for each thread, reused from chunk to chunk. A chunk that unpacks to
	// more than 1 MiB does not fit and ends the program as a failure to inflate.
	thread_local Bytes_t stored( 2 * k_cubChunk ), plain( k_cubChunk );

	int fd = open( chunk.m_strStored.c_str(), O_RDONLY );
	const int cubStored = read( fd, stored.data(), stored.size() );
	Require( cubStored > k_cubBlock + k_cubZipHeader && close( fd ) == 0, "reading " + chunk.m_strStored );

	// The first block is the IV of the rest.
	DecryptInPlace( EVP_aes_256_ecb(), key, NULL, stored.data(), k_cubBlock );
	// Has to follow the call above, which turns the first block into the IV that is used here.
	DecryptInPlace( EVP_aes_256_cbc(), key, stored.data(), &stored[k_cubBlock], cubStored - k_cubBlock );

	z_stream stream = {};
	stream.next_in = &stored[k_cubBlock + k_cubZipHeader];
	stream.avail_in = cubStored - k_cubBlock - k_cubZipHeader;
	stream.next_out = plain.data();
	stream.avail_out = plain.size();
	// Negative window bits mean bare deflate data without a zlib header, as zip members hold it.
	// Inflating stops at the end of that data, so whatever follows it in the buffer is ignored.
	Require( inflateInit2( &stream, -MAX_WBITS ) == Z_OK && inflate( &stream, Z_FINISH ) == Z_STREAM_END, "inflating" );
	const ssize_t cubPlain = stream.total_out;
	inflateEnd( &stream );

	Bytes_t digest( SHA_DIGEST_LENGTH );
	SHA1( plain.data(), cubPlain, digest.data() );
	// The digest is the part of the path after the last slash. Without a slash, rfind gives npos,
	// adding 1 makes it 0, and the whole name is taken.
	Require( digest == FromHex( chunk.m_strStored.substr( chunk.m_strStored.rfind( '/' ) + 1 ) ), "the digest" );

	// Not truncated on opening, because several chunks may belong to one target and other threads
	// may have written theirs already. pwrite takes its own offset, so the order of the chunks
	// does not matter.
	fd = open( chunk.m_strTarget.c_str(), O_WRONLY | O_CREAT, 0644 );
	Require( pwrite( fd, plain.data(), cubPlain, chunk.m_nOffset ) == cubPlain && close( fd ) == 0, "writing" );
}

void Hash( const char *pchPath )
{
	thread_local Bytes_t buffer( 128 * 1024 );

	const int fd = open( pchPath, O_RDONLY );
	EVP_MD_CTX *pContext = EVP_MD_CTX_new();
	EVP_DigestInit( pContext, EVP_sha1() );
	for ( ssize_t cub; ( cub = read( fd, buffer.data(), buffer.size() ) ) > 0; )
		EVP_DigestUpdate( pContext, buffer.data(), cub );
	// Overwrites the start of the read buffer. The digest is not shown, as only the work counts.
	EVP_DigestFinal( pContext, buffer.data(), NULL );
	EVP_MD_CTX_free( pContext );
	Require( close( fd ) == 0, std::string( "reading " ) + pchPath );
}
}  // namespace

int main( int argc, char **argv )
{
	Require( argc >= 3, "reading the arguments" );
	if ( strcmp( argv[1], "hash" ) == 0 )
	{
		ForEachOnThreads( 2, argc - 2, [&]( size_t iFile ) { Hash( argv[2 + iFile] ); } );
		return 0;
	}

	// Must come before the first read from std::cin to have its effect, which is faster input for
	// long lists.
	std::ios::sync_with_stdio( false );
	std::vector< Chunk_t > vecChunks;
	// Fields are split at white space, so paths must not contain any. Reading stops at the end or
	// at the first incomplete entry.
	for ( Chunk_t chunk; std::cin >> chunk.m_strStored >> chunk.m_strTarget >> chunk.m_nOffset; )
		vecChunks.push_back( chunk );

	const Bytes_t key = FromHex( argv[2] );
	// Starts only after the whole list is read, so the threads share a vector that no longer
	// changes.
	ForEachOnThreads( 4, vecChunks.size(), [&]( size_t iChunk ) { Unpack( vecChunks[iChunk], key ); } );
}

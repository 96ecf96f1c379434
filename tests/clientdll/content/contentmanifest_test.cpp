/*
 * Checks CContentManifest against hand-built bytes and against outside tools: the depot maker,
 * unzip and openssl. The helpers build a manifest from the inside out: FileEntry makes one file
 * record, Sections puts the records between an info and a signature section, and Packed zips the
 * result for BLoad. SerializedOf and Unpacked go the other way, from a manifest back to its bytes.
 * Names may be encrypted, so a test that reads them in clear sets the key and calls
 * BDecryptFilenames after loading. The test of damaged input keeps one manifest throughout, so a
 * refused load that changed it would show.
 */
#include "clientdll/content/contentmanifest.h"

#include "common/crypto/crypto.h"
#include "common/net/netfilter.h"
#include "common/settings/deployment.h"
#include "common/zip/zipbuffer.h"
#include "core1/checksum_adler.h"
#include "core1/checksum_crc.h"
#include "tests/clientdll/content/madedepot.h"
#include "tests/support/jobloop.h"

#include "tests/support/matchers.h"

using namespace std::string_literals;
using testing::ElementsAre;
using testing::HasSubstr;

namespace
{
// Copies the value as it lies in memory, so the length and CRC words come out low byte first on a
// little-endian machine, as the format has them.
std::string Word( uint32 unValue )
{
	return AsString( reinterpret_cast< const uint8 * >( &unValue ), sizeof( unValue ) );
}

// The length word counts the content only, not the eight bytes of marker and length before it.
std::string Section( const char *pchMarker, const std::string &strContent )
{
	return pchMarker + Word( strContent.size() ) + strContent;
}

// A protobuf field of bytes.
std::string Field( int nField, const std::string &strValue )
{
	// The tag is a single byte, which holds field numbers up to 15. The 2 is the wire type for a
	// value with a length in front.
	std::string strField( 1, char( nField << 3 | 2 ) );
	size_t cub = strValue.size();
	// The length is a varint, with the low seven bits first and the top bit set while more follow.
	// A length of 300 becomes AC 02: 300 & 0x7F is 0x2C, plus 0x80, then 300 >> 7 is 2.
	for ( ; cub >= 0x80; cub >>= 7 )
		strField += char( cub | 0x80 );
	return strField + char( cub ) + strValue;
}

// Brings the name to one form before hashing, so "Bin/Game" and "bin\GAME" have the same digest.
// That digest is how a mapping is found even while its name is encrypted.
std::string DigestOfName( std::string strName )
{
	std::ranges::transform( strName, strName.begin(), []( uint8 ch ) { return ch == '/' ? '\\' : tolower( ch ); } );
	return AsString( DigestOf( strName ).m_rgubDigest );
}

// Later fields replace earlier ones.
std::string FileEntry( const std::string &strName, const std::string &strLaterFields = "" )
{
	// The name digest is taken from strName and stays so when strLaterFields replaces the name.
	// Tests use this to pair an encrypted or a different name with the digest of strName.
	return Field(
		1, Field( 1, strName ) + Field( 2, DigestOfName( strName ) ) + Field( 5, std::string( 20, 'c' ) ) + strLaterFields );
}

std::string EncryptedName( const std::string &strName )
{
	// Both buffers have room for the longest name tested, 4096 bytes. Even a full envelope of 5000
	// bytes gives only 6668 Base64 characters, which fits in 7000 with the terminator.
	uint8 rgubEnvelope[5000];
	uint32 cubEnvelope = sizeof( rgubEnvelope );
	char rgchName[7000];
	EXPECT_TRUE(
		CCrypto::SymmetricEncrypt( Bytes( strName ), strName.size(), rgubEnvelope, &cubEnvelope, Bytes( k_strDepotKey ), 32 ) );
	EXPECT_TRUE( CCrypto::Base64Encode( rgubEnvelope, cubEnvelope, rgchName, sizeof( rgchName ), false ) );
	return rgchName;
}

// The CRC is computed from the strFiles passed in, so records that are malformed on purpose still
// carry a matching CRC and reach the checks behind it.
std::string Sections( const std::string &strFiles, bool bEncrypted = false )
{
	// Three protobuf fields: depot 11 as field 1, the flag for encrypted names as field 4, and the
	// CRC of the file section as field 5, a fixed 32-bit value with tag 0x2D.
	const std::string strInfo =
		"\x08\x0B\x20"s + char( bEncrypted ) + '\x2D' + Word( CRC32_ProcessSingleBuffer( strFiles.data(), strFiles.size() ) );
	return Section( "MINF", strInfo ) + Section( "MFIL", strFiles ) + Section( "MSIG", "" );
}

std::string Packed( const std::string &strSections )
{
	CUtlBuffer buf;
	BCompressToZipArchive( strSections.data(), strSections.size(), &buf, NULL );
	return std::string( buf.PeekRemaining() );
}

// Gives an empty string for a manifest that has not been finalized or loaded, because its buffer
// holds no bytes then.
std::string SerializedOf( const CContentManifest &manifest )
{
	const CUtlBuffer &buf = manifest.GetSerializedManifest( k_nManifestVersion );
	return AsString( static_cast< const uint8 * >( buf.Base() ), buf.TellPut() );
}

// Uses the unzip tool and not the library's own reader, so an error made alike in packing and
// unpacking cannot hide.
std::string Unpacked( const std::string &strPacked )
{
	CTempDir dir;
	WriteWholeFile( dir.Path( "m.zip" ), strPacked );
	return OutputOf( "unzip -p " + dir.Path( "m.zip" ) );
}

// With the default NULL key the signature is not checked, which lets the tests load manifests that
// have an empty signature section.
bool BLoad( CContentManifest &manifest, const std::string &strPacked, const ClientKey_t *pKey = NULL )
{
	return manifest.BLoadFromCompressedBuffer( strPacked.data(), strPacked.size(), pKey );
}

// Keeps the manifest's own order, which the tests compare as well as the names.
std::vector< std::string > NamesOf( const CContentManifest &manifest )
{
	std::vector< std::string > vecNames;
	int iFile;
	for ( auto *pFile = manifest.GetFirstFileMapping( &iFile ); pFile; pFile = manifest.GetNextFileMapping( &iFile ) )
		vecNames.push_back( pFile->GetName() );
	return vecNames;
}

// Copies at most the size of the key buffer. The rest of the buffer stays zero, and m_cubKey holds
// the number of bytes copied.
ClientKey_t KeyFrom( const std::string &strDER )
{
	ClientKey_t key = {};
	key.m_cubKey = strDER.copy( reinterpret_cast< char * >( key.m_rgubKey ), sizeof( key.m_rgubKey ) );
	return key;
}

// An RSA key pair made by openssl. The order of the fields matters, since they are initialized
// from top to bottom: the folder must exist before the PEM path is used, and making m_strPublic
// also writes the PEM file that m_private then reads.
struct SigningKey_t
{
	CTempDir m_dir;
	std::string m_strPEM = m_dir.Path( "key.pem" );
	std::string m_strPublic = OutputOf( "openssl genrsa 1024 | tee " + m_strPEM + " | openssl pkey -pubout -outform DER" );
	ClientKey_t m_public = KeyFrom( m_strPublic );
	ClientKey_t m_private = KeyFrom( OutputOf( "openssl pkcs8 -topk8 -nocrypt -outform DER -in " + m_strPEM ) );
};

// Builds k_mapDepotFiles, in reverse order, into a manifest and a store.
void BuildDepot( CContentManifest &manifest, CChunkDataStore &store )
{
	// Returns void because the ASSERT macros leave the function with a plain return. After such a
	// failure the caller still goes on.
	manifest.SetDepotID( k_unDepot );
	// Adding the files backwards means that a sorted result can only come from the manifest's own
	// sorting.
	for ( auto it = k_mapDepotFiles.rbegin(); it != k_mapDepotFiles.rend(); ++it )
	{
		auto [strName, strContent] = std::pair< std::string, std::string >( *it );
		std::ranges::replace( strName, '/', '\\' );
		CManifestFileMapping *pFile = manifest.AddFile( strName.c_str(), strContent.size(), 0, DigestOf( strContent ) );
		ASSERT_TRUE( pFile );
		// Chunks go in by rising offset, because AddChunk refuses one that would leave a gap. An
		// empty file gets no chunk.
		for ( size_t nOffset = 0; nOffset < strContent.size(); nOffset += k_cubTestChunk )
		{
			auto pChunk = MakeChunk( strContent.substr( nOffset, k_cubTestChunk ) );
			// Must come before AddChunk, which records the stored size that packing and encrypting
			// produce. Posting comes last because it gives the chunk away.
			ASSERT_TRUE( store.CompressAndEncryptChunk( pChunk.get() ) );
			ASSERT_TRUE( manifest.AddChunk(
				pFile, pChunk->m_SHA, 0, nOffset, pChunk->m_Index.m_uOriginalSize, pChunk->m_Index.m_uStoredSize ) );
			ASSERT_TRUE( BPost( store, std::move( pChunk ) ) );
		}
	}
}
}  // namespace

TEST( ContentManifest, WritesTheDocumentedBytes )
{
	CContentManifest manifest;
	manifest.SetDepotID( 10 );
	manifest.SetManifestGID( 0x1122334455667788 );
	manifest.SetCreationTime( 1 );
	CManifestFileMapping *pFile = manifest.AddFile( "Bin\\a.txt", 3, 0, DigestOf( "abc" ) );
	ASSERT_TRUE( manifest.AddChunk( pFile, DigestOf( "abc" ), 0x024A0126, 0, 3, 0 ) );

	// The file is covered up to offset 3, so a chunk at 4 would leave byte 3 without data.
	EXPECT_FALSE( manifest.AddChunk( pFile, {}, 0, 4, 1, 0 ) ) << "a gap";
	// Differs from the first name only in case, so it counts as the same file.
	EXPECT_FALSE( manifest.AddFile( "BIN\\A.TXT", 0, 0, {} ) );
	// A format version that is not supported is refused and leaves no serialized bytes behind.
	EXPECT_FALSE( manifest.BFinalizeManifest( 4, NULL ) );
	EXPECT_EQ( SerializedOf( manifest ), "" );

	ASSERT_TRUE( manifest.BFinalizeManifest( k_nManifestVersion, NULL ) );
	// The info section has 0x14 = 20 bytes and the file section 0x67 = 103. The chunk at the end
	// of the file record is field 6 (tag 0x32) with 0x28 = 40 bytes: digest 20, checksum 4, offset
	// 8, and two sizes of 4 each.
	EXPECT_EQ( Hex( Unpacked( SerializedOf( manifest ) ) ),
		"4d494e4614000000080a118877665544332211180120002d758f0126"
		"4d46494c670000000a650a0942696e5c612e7478741214ba15e0b0684f5d290253bb64f629b9adf002bb9c18002003"
		"2a14a9993e364706816aba3e25717850c26c9cd0d89d3228a9993e364706816aba3e25717850c26c9cd0d89d"
		"26014a0200000000000000000300000000000000"
		"4d53494700000000" );
	// Asking for another version than the finalized one gives an empty buffer, not the bytes of
	// the wrong version.
	EXPECT_EQ( manifest.GetSerializedManifest( 4 ).TellPut(), 0 );
}

TEST( ContentManifest, ReadsTheDepotMakersManifestAndRebuildsItsFilesFromTheStore )
{
	const SigningKey_t signer;
	const CMadeDepot depot( "signing-key=" + signer.m_strPEM );
	CContentManifest manifest;
	ASSERT_TRUE( manifest.BLoadFromFile( depot.m_strManifest.c_str(), &signer.m_public ) );
	EXPECT_TRUE( manifest.BIs( k_unDepot, 7 ) );
	EXPECT_FALSE( manifest.BIs( k_unDepot, 8 ) || manifest.BIs( 12, 7 ) );
	ASSERT_TRUE( manifest.BAreFilenamesEncrypted() );
	// The names are still encrypted here, so this lookup works by digest. The pointer is used
	// again after decryption, which therefore must not move the mappings.
	const CManifestFileMapping *pGame = manifest.FindFileMapping( "bin/GAME" );
	ASSERT_TRUE( pGame );

	const std::vector< std::string > vecEncryptedNames = NamesOf( manifest );
	// An empty key, one of 31 bytes, and one of the right length but with the wrong value. Each
	// must leave the encrypted names as they were.
	for ( const std::string &strKey : { ""s, k_strDepotKey.substr( 1 ), RandomBytes( 32, 5 ) } )
	{
		manifest.SetEncryptionKey( BufferOver( strKey ) );
		EXPECT_FALSE( manifest.BDecryptFilenames() );
		EXPECT_EQ( NamesOf( manifest ), vecEncryptedNames );
	}
	manifest.SetEncryptionKey( BufferOver( k_strDepotKey ) );
	ASSERT_TRUE( manifest.BDecryptFilenames() );
	// A second call finds the names in clear already and still reports success.
	EXPECT_TRUE( manifest.BDecryptFilenames() );
	// The order ignores case by comparing lower case: '_' (0x5F) comes before 'g' (0x67), but
	// would come after 'G' (0x47).
	EXPECT_THAT(
		NamesOf( manifest ), ElementsAre( "Bin", "Bin\\_under", "Bin\\Game", "empty", "read me \xC3\xA4.txt", "zeros" ) );
	EXPECT_STREQ( pGame->GetPathIn( "/apps/x" ), "/apps/x/Bin/Game" );
	EXPECT_TRUE( manifest.FindFileMapping( "bin" )->BIsDirectory() );
	EXPECT_FALSE( manifest.FindFileMapping( "Game" ) );
	// Decrypting changes the names in memory only. The serialized bytes stay those of the file,
	// which the signature covers.
	EXPECT_EQ( SerializedOf( manifest ), ReadWholeFile( depot.m_strManifest ) );

	CChunkDataStore store;
	ASSERT_TRUE( store.BOpenFileForReading( depot.m_strStore.c_str(), k_unDepot ) );
	store.SetEncryptionKey( Bytes( k_strDepotKey ), 32 );
	uint64 cubTotal = 0;
	for ( const auto &[strName, strContent] : k_mapDepotFiles )
	{
		const CManifestFileMapping *pFile = manifest.FindFileMapping( strName.c_str() );
		ASSERT_TRUE( pFile ) << strName;
		CUtlVector< const CManifestChunkData * > vecChunks;
		pFile->GetChunksSortedByOffset( vecChunks );

		std::string strRebuilt;
		for ( const CManifestChunkData *pRecord : vecChunks )
		{
			ChunkData_t chunk;
			// The digest is the key by which BReadChunk finds the chunk, so it is set before the
			// call.
			chunk.m_SHA = pRecord->m_SHA;
			ASSERT_TRUE( store.BReadChunk( &chunk ) );
			// m_unCompressedSize is the size in the store, after packing and encrypting. It is
			// compared before the chunk is unpacked.
			EXPECT_EQ( chunk.m_Index.m_uStoredSize, pRecord->m_unCompressedSize );
			ASSERT_TRUE( store.DecryptAndDecompressChunk( &chunk ) );
			uint32 unSum;
			Adler32Checksum( &unSum, chunk.m_Data.Base(), chunk.m_Index.m_uOriginalSize );
			EXPECT_EQ( pRecord->m_unCRC, unSum );
			// Each chunk must begin where the ones before it end, so the sorted chunks cover the
			// file without gap or overlap.
			EXPECT_EQ( pRecord->m_ulOffset, strRebuilt.size() );
			EXPECT_EQ( pFile->FindChunkBySHA( chunk.m_SHA )->m_SHA, chunk.m_SHA );
			EXPECT_EQ( manifest.FindChunkBySHA( chunk.m_SHA )->m_SHA, chunk.m_SHA );
			strRebuilt += DataOf( chunk );
		}
		EXPECT_EQ( strRebuilt, strContent ) << strName;
		EXPECT_EQ( pFile->m_SHAContent, DigestOf( strContent ) );
		cubTotal += strContent.size();
	}
	EXPECT_EQ( manifest.GetTotalSize(), cubTotal );

	CUtlVector< const CManifestChunkData * > vecRepeated;
	// The file "zeros" is three equal chunks, so one digest gives three records, the last at
	// offset 2000.
	manifest.FindFileMapping( "zeros" )->GetAllChunksBySHA( DigestOf( std::string( k_cubTestChunk, '\0' ) ), vecRepeated );
	ASSERT_EQ( vecRepeated.Count(), 3 );
	EXPECT_EQ( vecRepeated[2]->m_ulOffset, 2 * k_cubTestChunk );
	// "abc" is a chunk of another file, so searching in pGame must not find it although the
	// manifest has it. "abd" is in no file.
	EXPECT_FALSE( pGame->FindChunkBySHA( DigestOf( "abc" ) ) || manifest.FindChunkBySHA( DigestOf( "abd" ) ) );
	ManifestChunkSet_t setChunks;
	manifest.GetUniqueChunks( setChunks );
	// The files hold nine chunks in all: four in "Bin/Game", three in "zeros" and one each in two
	// small files. Four of the nine are the same block of zeros, which leaves six.
	EXPECT_EQ( setChunks.Count(), 6 );
	EXPECT_TRUE( setChunks.HasElement( DigestOf( "abc" ) ) );

	ASSERT_TRUE( manifest.BWriteTextSummary( depot.Path( "summary.txt" ).c_str() ) );
	const std::string strSummary = ReadWholeFile( depot.Path( "summary.txt" ) );
	EXPECT_THAT( strSummary, testing::ContainsRegex( "\nCreated  : ....-..-.. ..:..:..\n" ) );
	EXPECT_THAT( strSummary, HasSubstr( " 3      1 a9993e364706816aba3e25717850c26c9cd0d89d     0 read me" ) );
}

TEST( ContentManifest, TheDepotMakerExtractsWhatTheLibraryBuilt )
{
	const SigningKey_t signer;
	CTempDir dir;
	CContentManifest manifest;
	CChunkDataStore store;
	ASSERT_TRUE( store.BOpenFileForWriting( dir.Path( "new/s.csd" ).c_str(), k_unDepot, true ) );
	store.SetEncryptionKey( Bytes( k_strDepotKey ), 32 );
	BuildDepot( manifest, store );
	// The store is closed before the depot maker, a separate process, reads its files.
	ASSERT_TRUE( store.Close() );
	// The key must be set before finalizing, since that is when the names are encrypted.
	manifest.SetEncryptionKey( BufferOver( k_strDepotKey ) );
	ASSERT_TRUE( manifest.BThreadedFinalizeManifest( k_nManifestVersion, &signer.m_private ) );
	ASSERT_TRUE( manifest.BThreadedSaveToFile( dir.Path( "other/m" ).c_str() ) );

	// The spaces at the end of the paths separate the arguments on the command line.
	RunDepotMaker( "extract " + dir.Path( "other/m " ) + dir.Path( "new/s.csd " ) + dir.Path( "out" ) );
	for ( const auto &[strName, strContent] : k_mapDepotFiles )
		EXPECT_EQ( ReadWholeFile( dir.Path( "out/" + strName ) ), strContent ) << strName;
	EXPECT_THAT(
		RunDepotMaker( "list " + dir.Path( "other/m" ) ), testing::MatchesRegex( ".*_under.*Game.*empty.*read me.*zeros\n" ) );

	// PKCS#1 v1.5 signatures are deterministic.
	const std::string strSections = Unpacked( SerializedOf( manifest ) );
	// Cuts off the signature section: eight bytes of marker and length, and the 128 bytes of a
	// signature by a 1024-bit key. The signature covers all that comes before.
	const std::string strSigned = strSections.substr( 0, strSections.size() - 8 - 128 );
	EXPECT_EQ( strSections, strSigned + Section( "MSIG", OutputOf( "openssl dgst -sha1 -sign " + signer.m_strPEM, strSigned ) ) );
	EXPECT_EQ( strSections.find( "zeros" ), strSections.npos );

	// Finalizing encrypts the names of the manifest in memory too, so they have to be decrypted
	// before they can be read again.
	EXPECT_TRUE( manifest.BAreFilenamesEncrypted() );
	ASSERT_TRUE( manifest.BDecryptFilenames() );
	EXPECT_EQ( NamesOf( manifest ).back(), "zeros" );
}

TEST( ContentManifest, NamesThatCouldLeaveTheFolderAreRefusedOnEveryPath )
{
	// Dots are refused only where a whole path component is "..", so "..x" and "..." pass. The
	// longest valid name has 4095 bytes. The row with a zero byte reaches AddFile as ".." because
	// c_str ends there, while the loaded manifests carry all four bytes.
	const std::pair< std::string, bool > rgRows[] = { { "a", true }, { " a b ", true }, { ".hidden\\..x\\x..\\...", true },
		{ "\xC3\x84\xFF", true }, { std::string( 4095, 'n' ), true }, { std::string( 4096, 'n' ), false }, { "..", false },
		{ "..\\..\\x", false }, { "a\\..\\x", false }, { "a\\..", false }, { "a\\..\\", false }, { "\\a", false },
		{ "a\\\\b", false }, { "/etc/passwd", false }, { "a/../../x", false }, { "c:x", false }, { "a*", false }, { "a?", false },
		{ "a\"", false }, { "a<", false }, { "a>", false }, { "a|", false }, { "..\0x"s, false }, { "", false } };
	for ( const auto &[strName, bValid] : rgRows )
	{
		SCOPED_TRACE( strName.substr( 0, 30 ) );
		CContentManifest built, clear, encrypted;
		EXPECT_EQ( built.AddFile( strName.c_str(), 0, 0, {} ) != NULL, bValid );
		EXPECT_EQ( BLoad( clear, Packed( Sections( FileEntry( strName ) ) ) ), bValid );

		const std::string strGood = FileEntry( "good", Field( 1, EncryptedName( "good" ) ) );
		const std::string strRow = FileEntry( strName, Field( 1, strName.empty() ? "" : EncryptedName( strName ) ) );
		// Loading succeeds even for a bad name, because an encrypted name cannot be judged yet.
		// The check has to happen in BDecryptFilenames.
		ASSERT_TRUE( BLoad( encrypted, Packed( Sections( strGood + strRow, true ) ) ) );
		encrypted.SetEncryptionKey( BufferOver( k_strDepotKey ) );
		EXPECT_EQ( encrypted.BDecryptFilenames(), bValid );
		// The good entry comes first in the file, so a decryption that changed names one by one
		// would have replaced it before meeting the bad one. It is still found by its digest.
		EXPECT_EQ( encrypted.FindFileMapping( "good" )->m_strName == "good", bValid ) << "all names or none";
	}

	// Another name than its digest says, no Base64, no whole envelope, and more than any name needs.
	for ( const std::string &strName : { EncryptedName( "b" ), "?!"s, "AAAA"s, std::string( 100'000, 'A' ) } )
	{
		CContentManifest manifest;
		ASSERT_TRUE( BLoad( manifest, Packed( Sections( FileEntry( "a", Field( 1, strName ) ), true ) ) ) );
		manifest.SetEncryptionKey( BufferOver( k_strDepotKey ) );
		EXPECT_FALSE( manifest.BDecryptFilenames() ) << strName.substr( 0, 30 );
	}
}

TEST( ContentManifest, ADamagedManifestIsRefusedAndChangesNothing )
{
	// The unknown field between the files must be skipped, and the files are out of order so that
	// loading has to sort them.
	const std::string strGood = Sections( FileEntry( "b" ) + Field( 9, "an unknown field" ) + FileEntry( "A" ) );
	const std::string strPacked = Packed( strGood );
	CContentManifest manifest;
	// A gzip stream is accepted as well as a zip archive. The second load replaces the first.
	ASSERT_TRUE( BLoad( manifest, OutputOf( "gzip", strGood ) ) );
	ASSERT_TRUE( BLoad( manifest, strPacked ) );

	std::string strFlipped = strGood;
	// Changes one byte of a content digest. The structure stays valid, so only the CRC can tell.
	strFlipped[strGood.find( "ccc" )] = 'd';
	// Field 4, the file size, as a varint of ten bytes: nine times seven bits and one more make
	// 2^64 - 1. Two such sizes overflow the total.
	const std::string strHugeSize = "\x20" + std::string( 9, '\xFF' ) + '\x01';
	// Rows with encrypted names test the digests alone, since the names cannot be compared with
	// them. A length of 0x7F = 127 is more than the 49 bytes that follow it in the row of the long
	// file.
	const std::pair< const char *, std::string > rgRows[] = {
		{ "bytes left over", strGood + '\0' },
		{ "wrong CRC", strFlipped },
		{ "wrong marker", "MINX" + strGood.substr( 4 ) },
		{ "section of 4 GB", "MINF" + Word( 0xFFFFFFFF ) + strGood.substr( 8 ) },
		{ "file longer than its section", Sections( "\x0A\x7F" + FileEntry( "a" ) ) },
		{ "tag 0", Sections( FileEntry( "a" ) + '\0' ) },
		{ "short name digest", Sections( FileEntry( "a", Field( 2, std::string( 19, 'x' ) ) ), true ) },
		{ "long content digest", Sections( FileEntry( "a", Field( 5, std::string( 21, 'x' ) ) ) ) },
		{ "part of a chunk", Sections( FileEntry( "a", Field( 6, std::string( 79, 'x' ) ) ) ) },
		{ "one name twice", Sections( FileEntry( "a" ) + FileEntry( "A" ), true ) },
		{ "another name's digest", Sections( FileEntry( "a", Field( 1, "b" ) ) ) },
		{ "sizes that overflow", Sections( FileEntry( "a", strHugeSize ) + FileEntry( "b", strHugeSize ) ) },
	};
	for ( const auto &[pchWhat, strSections] : rgRows )
		EXPECT_FALSE( BLoad( manifest, Packed( strSections ) ) ) << pchWhat;
	// Includes the cut just before the signature section, so that section must be present even
	// when no key is given.
	for ( size_t cub = 1; cub < strGood.size(); cub++ )
		EXPECT_FALSE( BLoad( manifest, Packed( strGood.substr( 0, cub ) ) ) ) << "sections cut to " << cub;
	for ( size_t cub = 0; cub < strPacked.size(); cub++ )
		EXPECT_FALSE( BLoad( manifest, strPacked.substr( 0, cub ) ) ) << "archive cut to " << cub;
	EXPECT_FALSE( manifest.BLoadFromFile( "/no/such/manifest", NULL ) );

	// The manifest still holds the last good load after every refusal, both its names and its
	// packed bytes.
	EXPECT_THAT( NamesOf( manifest ), ElementsAre( "A", "b" ) );
	EXPECT_EQ( SerializedOf( manifest ), strPacked );
}

TEST( ContentManifest, OnlyANullKeySkipsTheSignatureCheck )
{
	const SigningKey_t signer, stranger;
	const CMadeDepot depot( "signing-key=" + signer.m_strPEM );
	const std::string strSigned = ReadWholeFile( depot.m_strManifest );
	std::string strOtherDepot = Unpacked( strSigned );
	// The depot number follows eight bytes of marker and length and one tag byte. The CRC covers
	// only the file section, so the change from 11 to 12 goes unnoticed unless the signature is
	// checked.
	strOtherDepot[9] = 12;

	CContentManifest manifest;
	for ( const std::string &strPacked : { Packed( strOtherDepot ), Packed( Sections( FileEntry( "unsigned" ) ) ) } )
	{
		EXPECT_FALSE( BLoad( manifest, strPacked, &signer.m_public ) );
		EXPECT_TRUE( BLoad( manifest, strPacked, NULL ) );
	}

	// No key, text that is not hex, hex that is only the start of a key, another signer's key, and
	// the right one. The pointer passed is never NULL here, so an empty or unusable key must
	// refuse the manifest and not skip the check.
	for ( const std::string &strSetting : { ""s, "no key"s, "3082"s, Hex( stranger.m_strPublic ), Hex( signer.m_strPublic ) } )
	{
		g_ManifestKeyUniverseBeta.SetValue( strSetting.c_str() );
		const ClientKey_t key = GetManifestKey( k_EUniverseBeta );
		EXPECT_EQ( BLoad( manifest, strSigned, &key ), strSetting == Hex( signer.m_strPublic ) ) << strSetting;
	}
	// The other universes get an empty key, which refuses every signed load as shown above.
	for ( EUniverse eUniverse : { k_EUniverseInvalid, k_EUniversePublic, k_EUniverseMax } )
		EXPECT_EQ( GetManifestKey( eUniverse ).m_cubKey, 0u );
}

TEST( ContentManifest, ThreadedOperationsLetTheJobWaitAndSurviveItsDeletion )
{
	CTempDir dir;
	const std::string strPath = dir.Path( "m" );
	CJobLoop loop;
	CContentManifest loaded;
	const JobID_t jobID = loop.StartJob( [&]( CJob & ) {
		CContentManifest built, copy;
		built.AddFile( "a", 5, 0, {} );
		EXPECT_TRUE( built.BThreadedFinalizeManifest( k_nManifestVersion, NULL ) );
		EXPECT_TRUE( built.BThreadedSaveToFile( strPath.c_str() ) );
		// The path runs through "m", which is a file by now, so no folder can be made there.
		EXPECT_FALSE( built.BThreadedSaveToFile( ( strPath + "/below/a/file" ).c_str() ) );
		EXPECT_TRUE( copy.BThreadedLoadFromFile( strPath.c_str(), NULL ) );
		EXPECT_TRUE( loaded.BThreadedLoadFromCompressedBuffer( copy.GetSerializedManifest( k_nManifestVersion ), NULL ) );
		// A failed load keeps what the successful one before it put into the manifest.
		EXPECT_FALSE( loaded.BThreadedLoadFromCompressedBuffer( BufferOver( "no archive" ), NULL ) );
	} );
	// StartJob has returned while the job is still in its first threaded call. If that call
	// blocked, the job would have ended by now.
	ASSERT_TRUE( loop.GetJobMgr().FindJob( jobID ) ) << "the job waits";
	ASSERT_TRUE( loop.BRunUntilEnded( jobID ) );
	EXPECT_THAT( NamesOf( loaded ), ElementsAre( "a" ) );

	// Lives outside the job, so it is still there to be examined once the job is gone.
	CContentManifest abandoned;
	const JobID_t jobIDDeleted = loop.StartJob( [&]( CJob & ) {
		const bool bLoaded = abandoned.BThreadedLoadFromFile( strPath.c_str(), NULL );
		ADD_FAILURE() << "the wait returned " << bLoaded;
	} );
	// The job is deleted while its load is under way. The wait must never return into the job, and
	// the result must not reach the manifest.
	CJob::DeleteJob( loop.GetJobMgr().FindJob( jobIDDeleted ) );
	EXPECT_EQ( abandoned.GetFileMappingCount(), 0 );
}

// The serialized form of a manifest, which docs/formats.md describes: three sections in a ZIP archive.

#include "clientdll/content/contentmanifest.h"

#include "common/crypto/crypto.h"
#include "common/net/netfilter.h"
#include "common/zip/zipbuffer.h"
#include "content_manifest.pb.h"
#include "core1/checksum_crc.h"
#include "core1/fileio.h"

#include <algorithm>
#include <google/protobuf/wire_format_lite.h>

using google::protobuf::internal::WireFormatLite;
using google::protobuf::io::CodedInputStream;

namespace
{
// Turns a manifest into packed bytes and back. Loading unpacks the bytes, lets CReader check the
// signature and the checksum and fill a scratch manifest, and swaps that in only on success.
// Finalizing lets CWriter serialize, sign and pack the files, then brings the manifest in memory
// into the state that a load would give: names as written, chunks in digest order. Both sides keep
// the packed bytes, and saving writes exactly those. The info section must be read before the
// files, since it tells whether names are encrypted.
constexpr uint32 k_cubManifestMax = 256 * 1024 * 1024;

constexpr std::string_view k_markerInfo = "MINF";
constexpr std::string_view k_markerFiles = "MFIL";
constexpr std::string_view k_markerSignature = "MSIG";

const uint8 *BytesOf( std::string_view data )
{
	return reinterpret_cast< const uint8 * >( data.data() );
}

// Takes a section from the front of the unread bytes.
bool BTakeSection( std::string_view &unread, std::string_view marker, std::string_view *pContent )
{
	uint32 cubContent;
	// Marker and length together take 8 bytes, which must be there before the length is copied
	// out.
	if ( unread.size() < marker.size() + sizeof( cubContent ) || !unread.starts_with( marker ) )
		return false;
	memcpy( &cubContent, unread.data() + marker.size(), sizeof( cubContent ) );
	unread.remove_prefix( marker.size() + sizeof( cubContent ) );
	// Compared after the header is removed: of 20 unread bytes 12 remain, so a length of 13 is
	// refused. After a failure the unread view may have moved already, so callers must give up.
	if ( cubContent > unread.size() )
		return false;

	*pContent = unread.substr( 0, cubContent );
	unread.remove_prefix( cubContent );
	return true;
}

void PutSection( CUtlBuffer &buf, std::string_view marker, std::string_view content )
{
	buf.Put( marker.data(), marker.size() );
	// BTakeSection expects this 32-bit length. BWrite limits the file list beforehand, so its size
	// fits.
	buf.PutUnsignedInt( content.size() );
	buf.Put( content.data(), content.size() );
}

bool BIsUsable( const ClientKey_t &key )
{
	// The upper bound matters because the RSA calls are told to read m_cubKey bytes from the fixed
	// array.
	return key.m_cubKey > 0 && key.m_cubKey <= sizeof( key.m_rgubKey );
}

bool BIsSignedBy( std::string_view data, std::string_view signature, const ClientKey_t &key )
{
	// An unsigned manifest has an empty signature section, so it fails here whenever the caller
	// demands a key.
	return BIsUsable( key ) && !signature.empty() &&
		CCrypto::RSAVerifySignature(
			BytesOf( data ), data.size(), BytesOf( signature ), signature.size(), key.m_rgubKey, key.m_cubKey );
}

void SortChunksByDigest( CManifestFileMapping &file )
{
	// The offset breaks ties, which makes the order of repeated digests definite although the sort
	// is not stable.
	std::ranges::sort( file.m_vecChunks, []( const CManifestChunkData &lhs, const CManifestChunkData &rhs ) {
		return lhs.m_SHA == rhs.m_SHA ? lhs.m_ulOffset < rhs.m_ulOffset : lhs.m_SHA < rhs.m_SHA;
	} );
}
}  // namespace

// Fills an empty manifest from unpacked bytes.
class CContentManifest::CReader
{
public:
	explicit CReader( CContentManifest &manifest ) : m_manifest( manifest ) {}

	bool BRead( std::string_view unpacked, const ClientKey_t *pVerifyKey )
	{
		std::string_view unread = unpacked, info, files, signature;
		if ( !BTakeSection( unread, k_markerInfo, &info ) || !BTakeSection( unread, k_markerFiles, &files ) )
			return false;
		// Must be computed before the signature section is taken. With 1000 unpacked bytes and 268
		// still unread, the first 732 are signed, including the markers and lengths of both
		// sections.
		const std::string_view signedPart = unpacked.substr( 0, unpacked.size() - unread.size() );
		if ( !BTakeSection( unread, k_markerSignature, &signature ) || !unread.empty() )
			return false;
		// Without a key the signature is not looked at, but the checksum of the file list is still
		// compared below.
		if ( pVerifyKey && !BIsSignedBy( signedPart, signature, *pVerifyKey ) )
			return false;
		return BReadInfo( info, CRC32_ProcessSingleBuffer( files.data(), files.size() ) ) && BReadFiles( files );
	}

private:
	bool BReadInfo( std::string_view info, CRC32_t crcFiles )
	{
		ContentManifestInfo msg;
		if ( !msg.ParseFromArray( info.data(), info.size() ) || msg.files_crc() != crcFiles )
			return false;

		m_manifest.m_unDepotID = msg.depot_id();
		m_manifest.m_GID = msg.manifest_id();
		m_manifest.m_RTime32CreationTime = msg.creation_time();
		m_manifest.m_bFilenamesEncrypted = msg.names_encrypted();
		m_manifest.m_bFilesSorted = msg.names_encrypted();  // encrypted names keep the order in which they came
		// Set before any file is added. That works because BAddFile uses AddFileMapping, which
		// does not test the flag as AddFile does.
		m_manifest.m_bIsFinalized = true;
		return true;
	}

	// Parses one file at a time into the same message. Parsing the whole list would cost five allocations for each
	// file, and a hostile list of empty entries would take fifty times its size before the first one is looked at.
	bool BReadFiles( std::string_view files )
	{
		constexpr uint32 k_unFileTag =
			WireFormatLite::MakeTag( ContentManifestFiles::kFilesFieldNumber, WireFormatLite::WIRETYPE_LENGTH_DELIMITED );

		CodedInputStream input( BytesOf( files ), files.size() );
		ContentManifestFiles::File msg;
		while ( !input.ExpectAtEnd() )
		{
			const uint32 unTag = input.ReadTag();
			// Other fields are passed over, so an addition to the list does not make it
			// unreadable. A malformed one fails the load.
			if ( unTag != k_unFileTag )
			{
				if ( !WireFormatLite::SkipField( &input, unTag ) )
					return false;
				continue;
			}

			int cubFile;
			if ( !input.ReadVarintSizeAsInt( &cubFile ) )
				return false;
			// The position is taken after the length prefix, so it is the first byte of the
			// message. Skip then proves that cubFile bytes exist before ParseFromArray reads them.
			const char *pchFile = files.data() + input.CurrentPosition();
			if ( !input.Skip( cubFile ) || !msg.ParseFromArray( pchFile, cubFile ) || !BAddFile( msg ) )
				return false;
		}
		return true;
	}

	bool BAddFile( const ContentManifestFiles::File &msg )
	{
		// The CSHA constructor gets only a pointer, so the digest lengths must be exact. The chunk
		// field is a plain array of CManifestChunkData and must hold whole elements; an empty
		// field passes.
		if ( msg.name_sha().size() != k_cubSHA1Hash || msg.content_sha().size() != k_cubSHA1Hash ||
			msg.chunks().size() % sizeof( CManifestChunkData ) != 0 )
			return false;

		const CSHA shaName( BytesOf( msg.name_sha() ) );
		// A readable name must match its digest, or lookups by name would find the wrong file. An
		// encrypted name cannot be compared this way, so it is only checked for a NUL, which would
		// cut the string short.
		if ( !m_manifest.m_bFilenamesEncrypted && ( !BIsValidFileName( msg.name() ) || GetNameDigest( msg.name() ) != shaName ) )
			return false;
		if ( m_manifest.m_bFilenamesEncrypted && msg.name().find( '\0' ) != std::string::npos )
			return false;

		// A repeated name digest or an overflowing total size refuses the whole manifest.
		CManifestFileMapping *pFile = m_manifest.AddFileMapping( shaName, msg.size() );
		if ( !pFile )
			return false;
		pFile->m_strName = CUtlString( std::string_view( msg.name() ) );
		pFile->m_unFlags = msg.flags();
		pFile->m_SHAContent = CSHA( BytesOf( msg.content_sha() ) );

		if ( const int cChunks = msg.chunks().size() / sizeof( CManifestChunkData ) )
		{
			pFile->m_vecChunks.EnsureCapacity( cChunks );  // exactly: most files have one chunk
			pFile->m_vecChunks.SetCount( cChunks );
			memcpy( static_cast< void * >( pFile->m_vecChunks.Base() ), msg.chunks().data(), msg.chunks().size() );
			// CWriter stores chunks by offset, while the lookups in memory need them by digest.
			SortChunksByDigest( *pFile );
		}
		return true;
	}

	CContentManifest &m_manifest;
};

// Makes the serialized form of a new manifest, without changing the manifest.
class CContentManifest::CWriter
{
public:
	explicit CWriter( const CContentManifest &manifest ) : m_manifest( manifest ) {}

	bool BWrite( const ClientKey_t *pSigningKey, CUtlBuffer *pbufPacked )
	{
		// GetFileMappings also sorts m_vecFiles, so message i belongs to m_vecFiles[i].
		// BFinalizeManifest relies on this when it copies the names back.
		for ( const CManifestFileMapping *pFile : m_manifest.GetFileMappings() )
		{
			if ( !BAddFile( *pFile ) )
				return false;
		}
		if ( m_msgFiles.ByteSizeLong() > k_cubManifestMax )
			return false;

		CUtlBuffer buf;
		// The checksum and the section must use the same bytes, so the list is serialized once and
		// kept.
		const std::string strFiles = m_msgFiles.SerializeAsString();
		PutSection( buf, k_markerInfo, MakeInfo( CRC32_ProcessSingleBuffer( strFiles.data(), strFiles.size() ) ) );
		PutSection( buf, k_markerFiles, strFiles );
		return BPutSignature( buf, pSigningKey ) && BPack( buf, pbufPacked );
	}

	// The name as it was written, by the file's position in GetFileMappings.
	const std::string &GetWrittenName( int iFile ) const { return m_msgFiles.files( iFile ).name(); }

private:
	bool BAddFile( const CManifestFileMapping &file )
	{
		ContentManifestFiles::File *pMsg = m_msgFiles.add_files();
		pMsg->set_name( file.GetName() );
		pMsg->set_name_sha( &file.m_SHAName, k_cubSHA1Hash );
		pMsg->set_flags( file.m_unFlags );
		pMsg->set_size( file.m_cubSize );
		pMsg->set_content_sha( &file.m_SHAContent, k_cubSHA1Hash );

		// AddChunk has kept the chunks in the order of their offsets.
		std::string *pstrChunks = pMsg->mutable_chunks();
		// The memory layout of CManifestChunkData is the stored format here, so changing its
		// members changes the format.
		for ( const CManifestChunkData &chunk : file.m_vecChunks )
			pstrChunks->append( reinterpret_cast< const char * >( &chunk ), sizeof( chunk ) );
		// Only the name in the message is encrypted. The digest set above is that of the plain
		// name, which keeps files findable.
		return !m_manifest.m_key.Get() || BEncryptName( *pMsg->mutable_name() );
	}

	bool BEncryptName( std::string &strName ) const
	{
		// Goes in as the capacity and comes back as the size used, which is what gets encoded
		// below.
		uint32 cubEnvelope = CCrypto::GetSymmetricEncryptedSize( strName.size() );
		CUtlMemory< uint8 > memEnvelope( 0, cubEnvelope );
		if ( !CCrypto::SymmetricEncrypt( BytesOf( strName ), strName.size(), memEnvelope.Base(), &cubEnvelope,
				 m_manifest.m_key.Get(), CDepotKey::k_cubKey ) )
			return false;

		uint32 cchName = CCrypto::Base64EncodeMaxOutput( cubEnvelope, "" );
		// Sized to the upper bound for the encoder, then cut to the length it reports.
		strName.resize( cchName );
		if ( !CCrypto::Base64Encode( memEnvelope.Base(), cubEnvelope, strName.data(), &cchName, "" ) )
			return false;
		strName.resize( cchName );
		return true;
	}

	std::string MakeInfo( CRC32_t crcFiles ) const
	{
		ContentManifestInfo msg;
		msg.set_depot_id( m_manifest.m_unDepotID );
		msg.set_manifest_id( m_manifest.m_GID );
		msg.set_creation_time( m_manifest.m_RTime32CreationTime );
		// Taken from the key, because m_bFilenamesEncrypted is set only after the writer has
		// succeeded.
		msg.set_names_encrypted( m_manifest.m_key.Get() != NULL );
		msg.set_files_crc( crcFiles );
		return msg.SerializeAsString();
	}

	static bool BPutSignature( CUtlBuffer &buf, const ClientKey_t *pKey )
	{
		if ( !buf.IsValid() || ( pKey && !BIsUsable( *pKey ) ) )
			return false;

		uint8 rgubSignature[sizeof( ClientKey_t::m_rgubKey )];  // a signature is shorter than its key
		// Without a key the section is still written, with length 0, since CReader requires all
		// three.
		uint32 cubSignature = pKey ? sizeof( rgubSignature ) : 0;
		// Signs everything in the buffer so far, which is the range that CReader verifies. It must
		// therefore run before the signature section is appended.
		if ( pKey &&
			!CCrypto::RSASign( static_cast< const uint8 * >( buf.Base() ), buf.TellPut(), rgubSignature, &cubSignature,
				pKey->m_rgubKey, pKey->m_cubKey ) )
			return false;
		PutSection( buf, k_markerSignature, { reinterpret_cast< const char * >( rgubSignature ), cubSignature } );
		return buf.IsValid();
	}

	static bool BPack( const CUtlBuffer &buf, CUtlBuffer *pbufPacked )
	{
		// Checked again because the info, the markers and the signature have been added to the
		// file list. The loader unpacks with the same limit.
		if ( uint32( buf.TellPut() ) > k_cubManifestMax )
			return false;

		// Digests do not compress, so there is room for an archive that is a little larger than its content.
		if ( !pbufPacked->EnsureCapacity( CubZipArchiveRoom( buf.TellPut() ) + buf.TellPut() / 1000 ) )
			return false;
		const bool bPacked = BCompressToZipArchive( buf.Base(), buf.TellPut(), pbufPacked, NULL ) != NULL;
		AssertMsg( bPacked, "Compression failed in CContentManifest::BFinalizeManifest()" );
		return bPacked;
	}

	const CContentManifest &m_manifest;
	ContentManifestFiles m_msgFiles;
};

bool CContentManifest::BLoadFromCompressedBuffer( const void *pubData, uint32 cubData, const ClientKey_t *pVerifyKey )
{
	CUtlBuffer bufUnpacked;
	if ( EDecompressBuffer( pubData, cubData, &bufUnpacked, k_cubManifestMax ) != k_EResultOK )
		return false;

	// Filled separately so that a failure at any step leaves this manifest as it was. After the
	// swap it holds the old contents, and its destructor frees them.
	CContentManifest loaded;
	if ( !CReader( loaded ).BRead( bufUnpacked.PeekRemaining(), pVerifyKey ) ||
		!loaded.m_bufSerialized.EnsureCapacity( cubData ) )
		return false;
	loaded.m_bufSerialized.Put( pubData, cubData );
	SwapContents( loaded );
	return true;
}

bool CContentManifest::BLoadFromFile( const char *pchPath, const ClientKey_t *pVerifyKey )
{
	CUtlBuffer buf;
	return BLoadFileIntoBuffer( pchPath, buf, false ) && BLoadFromCompressedBuffer( buf.Base(), buf.TellPut(), pVerifyKey );
}

bool CContentManifest::BSaveToFile( const char *pchPath ) const
{
	// A manifest that was neither loaded nor finalized has no packed bytes and cannot be saved.
	return m_bufSerialized.TellPut() > 0 && BCreateParentDirectories( pchPath ) && BReplaceFile( m_bufSerialized, pchPath );
}

bool CContentManifest::BFinalizeManifest( int nVersion, const ClientKey_t *pSigningKey )
{
	AssertOrReturn( !m_bIsFinalized, false );
	CWriter writer( *this );
	CUtlBuffer bufPacked;
	// Everything that can report failure happens here, before the first member is changed.
	if ( nVersion != k_nManifestVersion || !writer.BWrite( pSigningKey, &bufPacked ) )
		return false;

	m_bufSerialized.CopyBuffer( bufPacked.Base(), bufPacked.TellPut() );
	m_bIsFinalized = true;
	m_bFilenamesEncrypted = m_key.Get() != NULL;
	// The sort below moves chunks within their vectors, so the index's pointers would then lead to
	// other digests.
	m_vecChunkIndex.RemoveAll();
	for ( int iFile = 0; iFile < m_vecFiles.Count(); iFile++ )
	{
		// The entry exists already; the map is used because m_vecFiles gives only const access.
		CManifestFileMapping &file = *m_mapFilesByNameDigest.FindOrInsert( m_vecFiles[iFile]->m_SHAName );
		// m_bFilesSorted stays true, so encrypted names do not cause a new sort and positions keep
		// matching the writer's.
		file.m_strName = writer.GetWrittenName( iFile ).c_str();
		// Only possible after the write, which needs the offset order left by AddChunk.
		SortChunksByDigest( file );
	}
	return true;
}

// The bulk transfers to the upload service. A manifest goes first, and the reply tells which of its chunks the service
// lacks. Those follow in packets, of which only a window's worth may be unacknowledged at a time.

#include "clientdll/content/builder/mdsinterface.h"

#include "clientdll/content/builder/buildersupport.h"
#include "clientdll/content/chunkdatastore.h"
#include "clientdll/content/contentmanifest.h"
#include "common/log/enum_names.h"
#include "common/messages/msgprotobuf.h"
#include "common/net/net.h"
#include "common/zip/zipbuffer.h"
#include "core1/bitstring.h"
#include "core1/checksum_crc.h"
#include "core1/convar.h"
#include "public/rtime.h"
#include "tavokmessages_clientserver.pb.h"

#include <span>

namespace
{
// Sends a finalized manifest, and then the chunks that the service lacks, over the connection of
// CMDSInterface; a test with random bytes uses the same sending path.
// BYieldingUploadNewDepotVersion turns the reply to the manifest into a list of digests and passes
// it on in batches. For each batch a CChunkPacker fills one message after another on a pool
// thread, and BSendUploadPacket sends them from the job. Sending and receiving meet in
// m_uploadWindow: a send raises its count, OnAcknowledgement records the replies, and the chunks
// have arrived only once the count is back at 0.
ConVar s_cWindowSize( "@cDepotUploadWindowSize", "16", FCVAR_NONE, "Upload packets that may be unacknowledged at once" );
ConVar s_cPacketSizeKB( "@cDepotUploadPacketSizeKB", "1024", FCVAR_NONE, "An upload packet is sent once it has more than this" );

// This is 300 seconds. BYieldUntilWindowSize starts the time anew whenever the count changes, so a
// slow upload may take much longer in total.
constexpr int64 k_cMicroSecStallTimeout = 300'000'000;  // without any acknowledgement
constexpr int k_cSecBetweenProgressMarks = 5;
constexpr int k_cubManifestPiece = 1024 * 1024;
// Limits how many chunks share one CChunkPacker, and sets how often the upload logs its position
// and rate. A packet never spans two batches.
constexpr int k_cChunksPerBatch = 512;

// What a chunk's description counts towards the packet size and the totals.
constexpr uint32 k_cubChunkDescription = 36;

// Upper bounds of the real sizes on the wire, to keep a packet within the limit of a message.
constexpr uint32 k_cubChunkDescriptionOnWire = 64;
constexpr uint32 k_cubPacketHeadersOnWire = 256;

// Reads a batch of chunks from the store, checks them, and puts them into one packet after another. Decrypting and
// unzipping take several milliseconds for each chunk, so BFillPacket runs on a pool thread.
class CChunkPacker
{
public:
	// Has to run in the job, whose ID goes into the message. The packer keeps references to the
	// manifest and the store and a view of the digests, so all three must outlive it.
	CChunkPacker( const CContentManifest &manifest, std::span< const CSHA > chunks, CChunkDataStore &store, bool bOnlyMetaData )
		: m_manifest( manifest ), m_chunksLeft( chunks ), m_store( store ), m_bOnlyMetaData( bOnlyMetaData ),
		  m_cubLimit( std::clamp< int64 >( s_cPacketSizeKB.GetInt() * int64( 1024 ), 0, k_cubMaxExpectedMsgDataSize ) )
	{
		m_msg.SetSourceJobID( GJobCur().GetJobID() );
		m_msg.Body().set_depot_id( manifest.GetDepotID() );
		m_msg.Body().set_only_meta_data( bOnlyMetaData );
		manifest.BGetEncryptionKey( &m_bufKey );
	}
	// Wipes the depot key, which would otherwise stay behind in freed memory.
	~CChunkPacker() { explicit_bzero( m_bufKey.Base(), m_bufKey.TellPut() ); }

	bool BIsDone() const { return m_chunksLeft.empty(); }
	IProtoBufMsg &GetPacket() { return m_msg; }
	uint32 GetPacketBytes() const { return m_cubPacket; }

	// Takes chunks until the packet is over its limit, or the next one would not fit into a message.
	bool BFillPacket()
	{
		// The message is reused for the next packet, so the chunks of the previous one have to go
		// first. The depot and the other fields set by the constructor stay.
		m_msg.Body().clear_chunks();
		m_cubPacket = 0;
		// The first chunk is taken unchecked, so BIsDone must be false on entry. With the default
		// limit of 1,048,576 bytes and chunks of 400,000 stored bytes, the count is 800,072 after
		// two, which allows a third if a message may be that large. 1,200,108 then ends the
		// packet.
		do
		{
			if ( !BAddChunk( m_chunksLeft.front() ) )
				return false;
			m_chunksLeft = m_chunksLeft.subspan( 1 );
		} while ( !BIsDone() && m_cubPacket <= m_cubLimit && BHasRoomFor( m_chunksLeft.front() ) );
		return true;
	}

private:
	bool BHasRoomFor( const CSHA &sha ) const
	{
		ChunkIndexEntry_t entry;
		// A chunk that the store lacks counts as 0 bytes here. The read in BAddChunk is what
		// reports it.
		const uint64 cubData = !m_bOnlyMetaData && m_store.BFindChunk( sha, &entry ) ? entry.GetDataSize() : 0;
		// The chunk in question is included. If it is the 512th, the allowance is 256 + 512 * 64 =
		// 33,024 bytes.
		const uint64 cubOverhead = k_cubPacketHeadersOnWire + ( m_msg.Body().chunks_size() + 1 ) * k_cubChunkDescriptionOnWire;
		return m_cubPacket + cubData + cubOverhead <= k_cubMaxExpectedMsgDataSize;
	}

	// Adds the chunk in its stored form, and then decodes it to prove that it matches its digest.
	// A failure may leave a half-filled entry in the message, so the packet must not be sent then.
	bool BAddChunk( const CSHA &sha )
	{
		m_chunk.m_SHA = sha;
		if ( !m_store.BReadChunk( &m_chunk ) )
			return BDiscardStore( "reading chunk failed" );

		const ChunkIndexEntry_t &entry = m_chunk.m_Index;
		const uint32 cubStored = entry.GetDataSize();
		auto &description = *m_msg.Body().add_chunks();
		description.set_sha( sha.m_rgubDigest, k_cubSHA1Hash );
		description.set_compressed_chunk_size( cubStored );
		// The CRC and the copy of the data must be made before the decoding below, which puts the
		// original bytes into m_chunk.m_Data in place of the stored ones.
		description.set_compressed_crc( CRC32_ProcessSingleBuffer( m_chunk.m_Data.Base(), cubStored ) );
		if ( !m_bOnlyMetaData )
			description.mutable_data()->assign( reinterpret_cast< const char * >( m_chunk.m_Data.Base() ), cubStored );

		const uint32 cubOriginal =
			CChunkDataStore::DecryptAndUnzipToBuffer( m_bufKey, entry.m_uOriginalSize, cubStored, &m_chunk.m_Data );
		if ( cubOriginal == 0 || cubOriginal != entry.m_uOriginalSize )
			return BDiscardStore( "chunk size mismatch." );
		if ( DigestOf( m_chunk.m_Data.Base(), cubOriginal ) != sha )
			return BDiscardStore( "chunk SHA mismatch." );

		AssertMsg( entry.m_uStoredSize != 0, "Chunks should be compressed during depot building" );
		// The chunk's bytes have matched their digest by now. A disagreement with the manifest
		// therefore fails the upload, but leaves the store's files alone.
		const CManifestChunkData *pRecord = m_manifest.FindChunkBySHA( sha );
		if ( !pRecord )
			return BFail( "Failed getting chunk" );
		if ( pRecord->m_unOriginalSize != cubOriginal || entry.m_uStoredSize == 0 )
			return BFail( "invalid chunk sizes" );

		description.set_original_chunk_size( cubOriginal );
		description.set_rolling_crc( pRecord->m_unCRC );
		m_cubPacket += k_cubChunkDescription + ( m_bOnlyMetaData ? 0 : cubStored );
		return true;
	}

	static bool BFail( const char *pchReason )
	{
		BUILDER_LOG( Important, "BYieldingInternalUploadChunksToMDS: %s\n", pchReason );
		return false;
	}

	// A later build would continue the damaged store, and fail in the same way.
	bool BDiscardStore( const char *pchReason )
	{
		// This also empties the store's index in memory, so later reads from the same object fail.
		m_store.CloseAndDeleteFiles();
		return BFail( pchReason );
	}

	const CContentManifest &m_manifest;
	std::span< const CSHA > m_chunksLeft;
	CChunkDataStore &m_store;
	const bool m_bOnlyMetaData;
	const uint32 m_cubLimit;
	CUtlBuffer m_bufKey;
	ChunkData_t m_chunk;
	CProtoBufMsg< CMsgClientMDSUploadDepotChunks > m_msg{ k_EMsgClientMDSUploadDepotChunks };
	uint32 m_cubPacket = 0;
};

bool BIsBitSet( const CVariableBitStringBase &bits, int iBit )
{
	// Bit 0 is the lowest bit of the first word. Bit 37, for example, is bit 5 of word 1.
	return bits.GetInts()[iBit / 32] >> iBit % 32 & 1;
}

// Fails unless the bits are sure to name every missing chunk: the stored manifest would otherwise have holes.
bool BReadMissingChunks( const CMsgClientMDSUploadManifestResponse &response, int cUniqueChunks, CVariableBitStringBase *pBits )
{
	// With a count of 0 the bits get a size of 0, and the caller takes that as nothing to send.
	// Another count must equal our own, because bit i is matched to chunk i of our set.
	if ( response.unique_chunks() != 0 && response.unique_chunks() != uint32( cUniqueChunks ) )
		return false;
	pBits->Resize( response.unique_chunks() );
	if ( response.missing_chunks() == 0 )
		return true;

	std::string_view words = response.bitstring();
	CUtlBuffer bufUnpacked;
	if ( response.bitstring_size_uncompressed() != 0 )
	{
		if ( EDecompressBuffer( words.data(), words.size(), &bufUnpacked, response.bitstring_size_uncompressed() ) !=
			k_EResultOK )
			return false;
		// From here on the view points into bufUnpacked, which is why that buffer is declared
		// outside this block.
		words = { static_cast< const char * >( bufUnpacked.Base() ), size_t( bufUnpacked.TellPut() ) };
	}
	words.copy( reinterpret_cast< char * >( pBits->GetInts() ), pBits->GetNumInts() * sizeof( uint32 ) );

	// A reply that reports 5 missing chunks but names 4 is refused, and so is one that reports
	// missing chunks among 0 unique ones. Surplus bits are accepted, as they only cause more
	// chunks to be sent.
	uint32 cSetBits = 0;
	for ( int iBit = 0; iBit < pBits->Size(); iBit++ )
		cSetBits += BIsBitSet( *pBits, iBit );
	return cSetBits >= response.missing_chunks();
}

// The result is false in every case, so that a caller can log and fail in one statement.
PRINTF_FORMAT( 1, 2 ) bool BManifestUploadFailed( const char *pchFormat, ... )
{
	CUtlString strReason;
	va_list args;
	va_start( args, pchFormat );
	strReason.FormatV( pchFormat, args );
	va_end( args );
	BUILDER_LOG( Important, "CMDSInterface::BYieldingInternalUploadManifestToMDS: %s\n", strReason.Get() );
	return false;
}

// The secure generator makes only some 10 MB a second: the test would measure that instead of the line, and stall the main
// loop. So it only makes a key, and the noise is whatever the string held, encrypted with that key.
bool BFillWithNoise( std::string &strData, uint32 cubData )
{
	uint8 rgubKey[CDepotKey::k_cubKey];
	// The encrypted form may be longer than the data. The string is therefore made large enough
	// for it, encrypted in place, and cut back to cubData afterwards.
	uint32 cubEncrypted = CCrypto::GetSymmetricEncryptedSize( cubData );
	strData.resize( cubEncrypted );
	auto *pubData = reinterpret_cast< uint8 * >( strData.data() );
	const bool bFilled = CCrypto::GenerateRandomBlock( rgubKey, sizeof( rgubKey ) ) &&
		CCrypto::SymmetricEncrypt( pubData, cubData, pubData, &cubEncrypted, rgubKey, sizeof( rgubKey ) );
	strData.resize( cubData );
	return bFilled;
}

// 0 during the first second.
uint32 PerSecond( uint64 ulAmount, const CRTime &rtStart )
{
	// The result is rounded down: 10,240 after 3 seconds gives 3,413. The unit is the caller's, KB
	// in the upload and bytes in the test.
	const int32 cSeconds = rtStart.CSecsPassed();
	return cSeconds > 0 ? ulAmount / cSeconds : 0;
}
}  // namespace

void CNetWindowResponse::SetResult( EResult eResult )
{
	// Passing k_EResultOK changes nothing, so the result of an acknowledgement can be handed in
	// without a check.
	if ( m_eResult == k_EResultOK )
		m_eResult = eResult;
}

bool CNetWindowResponse::BDecreasePendingRequest()
{
	// One acknowledgement too many would otherwise wrap the unsigned count to 4,294,967,295, and
	// the window would look full from then on.
	AssertAsOrReturn( m_unPendingRequests > 0, "Sliding Window - too many acks", false );
	m_unPendingRequests--;
	m_cAcknowledged++;
	return true;
}

// With 16 packets pending and a limit of 15, one acknowledgement ends the wait. A failure recorded
// earlier returns false at once, even if the window has room.
bool CNetWindowResponse::BYieldUntilWindowSize( uint32 unMaxPending )
{
	while ( m_eResult == k_EResultOK && m_unPendingRequests > unMaxPending )
	{
		const uint32 unPending = m_unPendingRequests;
		auto BHasNews = [&] { return m_unPendingRequests != unPending || !CNet::BIsConnected( m_hConnection ); };
		// Each round waits for one change, with a fresh time limit. The count is looked at before
		// the connection, so an acknowledgement that came just before the connection was lost
		// still counts.
		if ( !BYieldingWaitUntil( BHasNews, k_cMicroSecStallTimeout ) )
			SetResult( k_EResultTimeout );
		else if ( m_unPendingRequests == unPending )
			SetResult( k_EResultNoConnection );
	}
	return m_eResult == k_EResultOK;
}

void CMDSInterface::ResetUploadWindow()
{
	// The fields not named here get their initial values, so m_cAcknowledged is 0 again. The
	// handle has to be the current one, since BYieldUntilWindowSize watches it for a lost
	// connection.
	m_uploadWindow = { k_EResultOK, uint32( s_cWindowSize.GetInt() ), 0, m_hConnectionMDS };
}

void CMDSInterface::OnAcknowledgement( IMsgNetPacket *pPacket )
{
	Assert( m_uploadWindow.BDecreasePendingRequest() );
	// Whatever is not a reply to the test is read as a reply to a chunk packet, so only these two
	// kinds may be passed in.
	const bool bTest = pPacket->GetEMsg() == k_EMsgClientMDSUploadRateTestResponse;
	BUILDER_LOG( Progress, "Received upload %sresponse, pending windows size is %u \n", bTest ? "test " : "",
		m_uploadWindow.m_unPendingRequests );
	// A refusal does not interrupt the job. It takes effect when the job next looks at the window.
	m_uploadWindow.SetResult(
		EResult( bTest ? CProtoBufMsg< CMsgClientMDSUploadRateTestResponse >( pPacket ).Body().eresult()
					   : CProtoBufMsg< CMsgClientMDSUploadDepotChunksResponse >( pPacket ).Body().eresult() ) );
}

bool CMDSInterface::BSendUploadPacket( IProtoBufMsg &msg )
{
	if ( !BIsConnected() )
	{
		BUILDER_LOG( Important, "CMDSInterface::BSendUploadPacket: no connection\n" );
		m_uploadWindow.SetResult( k_EResultNoConnection );
		return false;
	}
	// One less than the window leaves room for this packet: with a window of 16, the job waits
	// until at most 15 are pending.
	if ( !m_uploadWindow.BYieldUntilWindowSize( m_uploadWindow.m_unWindowSize - 1 ) )
	{
		BUILDER_LOG( Important, "CMDSInterface::BSendUploadPacket: wait window failed (%s)\n",
			PchNameFromEResult( m_uploadWindow.m_eResult ) );
		return false;
	}
	if ( EResult eResult = SafeAsyncSend( msg ); eResult != k_EResultOK )
	{
		BUILDER_LOG( Important, "CMDSInterface::BSendUploadPacket: SafeAsyncSend failed (%s)\n", PchNameFromEResult( eResult ) );
		return false;
	}
	// A packet that could not be sent gets no acknowledgement, so counting it would leave the
	// lead-out waiting until its timeout. The count must also rise before the job yields below, as
	// the acknowledgement may arrive meanwhile.
	m_uploadWindow.m_unPendingRequests++;
	return GJobCur().BYieldingYieldIfTimeSliceUsed();
}

bool CMDSInterface::BYieldingSendManifest(
	const CContentManifest &manifest, bool bMakePublic, uint32 unBuildID, bool bLocalCSBuild )
{
	AssertAs( manifest.BAreFilenamesEncrypted(), "manifest.BAreFilenamesEncrypted()" );
	const CUtlBuffer &bufManifest = manifest.GetSerializedManifest( k_nManifestVersion );
	const int cubManifest = bufManifest.TellPut();
	if ( cubManifest == 0 )
		return BManifestUploadFailed( "Empty serialized manifest" );

	CJobLocal< CProtoBufMsg< CMsgClientMDSUploadManifestRequest > > msg( k_EMsgClientMDSUploadManifestRequest );
	msg->Body().set_depot_id( manifest.GetDepotID() );
	// The pieces below carry an offset and data but no total, so the size is announced here.
	msg->Body().set_manifest_size_compressed( cubManifest );
	msg->Body().set_make_public( bMakePublic );
	msg->Body().set_build_id( unBuildID );
	msg->Body().set_local_cs_build( bLocalCSBuild );
	if ( EYieldingSendRequest( *msg, "BYieldingInternalUploadManifestToMDS:" ) != k_EResultOK )
		return false;

	CJobLocal< CProtoBufMsg< CMsgClientMDSTransmitManifestDataChunk > > msgPiece( k_EMsgClientMDSTransmitManifestDataChunk );
	// A manifest of 2,500,000 bytes goes out as pieces at 0, 1,048,576 and 2,097,152, the last
	// with 402,848 bytes. The pieces bypass the upload window; the caller waits for a single reply
	// after the last one.
	for ( int nOffset = 0; nOffset < cubManifest; nOffset += k_cubManifestPiece )
	{
		msgPiece->Body().set_offset( nOffset );
		msgPiece->Body().set_data(
			static_cast< const uint8 * >( bufManifest.Base() ) + nOffset, std::min( cubManifest - nOffset, k_cubManifestPiece ) );
		if ( EResult eResult = SafeAsyncSend( *msgPiece ); eResult != k_EResultOK )
			return BManifestUploadFailed( "chunk send failed (%s)", PchNameFromEResult( eResult ) );
	}
	BUILDER_LOG( Progress, "Manifest uploaded\n" );
	return true;
}

// Bit i of pbsMissingChunks, which must be empty, stands for the i-th distinct chunk in the order of the digests.
bool CMDSInterface::BYieldingInternalUploadManifestToMDS( CContentManifest *pManifest, int cUniqueChunks,
	CVariableBitStringBase *pbsMissingChunks, bool bMakePublic, uint32 unBuildID, bool bLocalCSBuild, GID_t *pgidManifest,
	bool *pbPreviousReused )
{
	BUILDER_LOG( Trace, "CMDSInterface::BYieldingInternalUploadManifestToMDS\n" );
	if ( !BIsConnected() )
	{
		// This lets BHasConnectionFailed tell the owner that another attempt may succeed.
		m_uploadWindow.SetResult( k_EResultNoConnection );
		return BManifestUploadFailed( "Not connected" );
	}
	if ( !BYieldingSendManifest( *pManifest, bMakePublic, unBuildID, bLocalCSBuild ) )
		return false;

	CJobLocal< CProtoBufMsg< CMsgClientMDSUploadManifestResponse > > msgResponse;
	if ( !BYieldingWaitForMDSResponseMsg( *msgResponse, k_EMsgClientMDSUploadManifestResponse ) )
		return BManifestUploadFailed( "timed out waiting for response" );

	const CMsgClientMDSUploadManifestResponse &response = msgResponse->Body();
	// A refusal of the manifest is not entered in m_uploadWindow, so BHasConnectionFailed does not
	// blame the connection for it.
	if ( response.eresult() != k_EResultOK )
		return BManifestUploadFailed( "MDS responded to manifest upload with error %d", response.eresult() );
	// The manifest's ID and the reuse flag are handed out only after this check, so an unusable
	// reply leaves the caller's values as they were.
	if ( !BReadMissingChunks( response, cUniqueChunks, pbsMissingChunks ) )
		return BManifestUploadFailed( "bitstring unzip failed" );

	*pgidManifest = response.new_manifest();
	*pbPreviousReused = response.is_prev_manifest();
	BUILDER_LOG( Trace, "CMDSInterface::BYieldingInternalUploadManifestToMDS: A-OK\n" );
	return true;
}

bool CMDSInterface::BYieldingInternalUploadChunksToMDS( CContentManifest *pManifest, const CSHA *rgChunks, int cChunks,
	CChunkDataStore *pChunkStore, bool bOnlyMetaData, uint32 *pcubSent )
{
	// The packer is on the heap because the pool thread works on it while the job is paused.
	CJobLocal< std::unique_ptr< CChunkPacker > > pOwnedPacker(
		std::make_unique< CChunkPacker >( *pManifest, std::span( rgChunks, cChunks ), *pChunkStore, bOnlyMetaData ) );
	CChunkPacker *pPacker = pOwnedPacker->get();

	*pcubSent = 0;
	CRTime rtLastMark;
	// The pool thread and the job take turns with the packer. After a failure, *pcubSent covers
	// the packets sent before it.
	while ( !pPacker->BIsDone() )
	{
		if ( !BYieldingRunOnThread( [pPacker] { return pPacker->BFillPacket(); } ) || !BSendUploadPacket( pPacker->GetPacket() ) )
			return false;

		*pcubSent += pPacker->GetPacketBytes();
		BUILDER_LOG( Progress, "Sent %schunks msg, %u bytes\n", pPacker->BIsDone() ? "last " : "", pPacker->GetPacketBytes() );
		// The time starts anew with each batch, so a batch that takes no more than 5 seconds shows
		// no mark.
		if ( rtLastMark.CSecsPassed() > k_cSecBetweenProgressMarks )
		{
			BUILDER_LOG( Important, "." );
			rtLastMark = CRTime();
		}
	}
	return true;
}

bool CMDSInterface::BYieldingUploadNewDepotVersion( CContentManifest *pManifest, CChunkDataStore *pChunkStore, bool bMakePublic,
	bool bForLocalCS, uint32 unBuildID, uint64 *pcubUploaded, GID_t *pgidManifest, bool *pbPreviousReused )
{
	BUILDER_LOG( Trace, "CMDSInterface::BYieldingUploadNewDepotVersion\n" );
	*pcubUploaded = 0;
	*pgidManifest = k_GIDNil;
	*pbPreviousReused = false;
	if ( !BYieldingOpenFor( "BYieldingUploadNewDepotVersion" ) )
		return false;

	// The bits in the reply refer to positions in this set, so the loop below has to walk it in
	// the same order.
	CJobLocal< ManifestChunkSet_t > setChunks;
	pManifest->GetUniqueChunks( *setChunks );
	CJobLocal< CVariableBitStringBase > bitsMissing;
	if ( !BYieldingInternalUploadManifestToMDS(
			 pManifest, setChunks->Count(), &*bitsMissing, bMakePublic, unBuildID, bForLocalCS, pgidManifest, pbPreviousReused ) )
		return false;
	if ( bitsMissing->Size() == 0 )
		return true;

	CJobLocal< CUtlVector< CSHA > > vecMissing;
	CJobLocal< CUtlVector< int > > vecPositions;  // of the missing chunks among all, for the progress lines
	for ( int iChunk = 0; const CManifestChunkData *pChunk : *setChunks )
	{
		if ( BIsBitSet( *bitsMissing, iChunk ) )
		{
			vecMissing->AddToTail( pChunk->m_SHA );
			vecPositions->AddToTail( iChunk );
		}
		// Chunks that the service has are counted too, since the position is the number of the
		// bit. BReadMissingChunks has made sure that there is a bit for each chunk.
		iChunk++;
	}

	const CRTime rtStart;
	int cSent = 0;
	while ( cSent < vecMissing->Count() )
	{
		// 1,200 missing chunks, for example, go as batches of 512, 512 and 176.
		const int cBatch = std::min( vecMissing->Count() - cSent, k_cChunksPerBatch );
		uint32 cubSent;
		const bool bSent = BYieldingInternalUploadChunksToMDS(
			pManifest, vecMissing->Base() + cSent, cBatch, pChunkStore, bForLocalCS, &cubSent );
		*pcubUploaded += cubSent;
		// The bytes of a failed batch have been added already, while cSent counts whole batches
		// only. The summary may thus show more bytes than its chunks account for.
		if ( !bSent )
			break;

		cSent += cBatch;
		// The line shows where the last chunk sent lies among all chunks of the manifest, not how
		// many were sent.
		if ( cBatch == k_cChunksPerBatch )
			BUILDER_LOG( Progress, "%u/%u - %u KB/s\n", ( *vecPositions )[cSent - 1], setChunks->Count(),
				PerSecond( *pcubUploaded / 1024, rtStart ) );
	}

	bool bFinished = cSent == vecMissing->Count();
	// Up to a whole window of packets may still be unacknowledged here, and the service may yet
	// refuse one. Only an empty window without a failure makes the upload a success.
	if ( bFinished && !m_uploadWindow.BYieldUntilWindowSize( 0 ) )
	{
		BUILDER_LOG( Important, "CMDSInterface::BYieldingUploadNewDepotVersion: lead-out failed\n" );
		bFinished = false;
	}
	BUILDER_LOG( Important, "\nUpload %s - sent %u of %u changed chunks: %llu bytes in %u seconds (%u KB/s)\n",
		bFinished ? "finished" : "failed", cSent, vecMissing->Count(), *pcubUploaded, rtStart.CSecsPassed(),
		PerSecond( *pcubUploaded / 1024, rtStart ) );
	return bFinished;
}

EResult CMDSInterface::EYieldingRunUploadTest( uint32 cubTotal, uint32 cubPerMessage, uint32 *pcubPerSecond )
{
	*pcubPerSecond = 0;
	// With 0 bytes per message the loop below would not end. For a total of 0 the message size
	// does not matter, as the loop is skipped.
	if ( cubTotal > 0 && ( cubPerMessage == 0 || cubPerMessage > k_cubMaxExpectedMsgDataSize ) )
		return k_EResultInvalidParameter;
	if ( !BYieldingOpenFor( "EYieldingRunUploadTest" ) )
		return k_EResultNoConnection;

	CJobLocal< CProtoBufMsg< CMsgClientMDSUploadRateTest > > msg( k_EMsgClientMDSUploadRateTest );
	CMsgClientMDSUploadRateTest &test = msg->Body();
	const CRTime rtStart;
	// 2,500,000 bytes in messages of 1,000,000 go as two full ones and one of 500,000. The size
	// just sent is read back from the message.
	for ( uint32 cubLeft = cubTotal; cubLeft > 0; cubLeft -= test.test_data_size() )
	{
		std::string &strData = *test.mutable_test_data();
		if ( !BFillWithNoise( strData, std::min( cubLeft, cubPerMessage ) ) )
			return k_EResultFail;
		test.set_serial_number( test.serial_number() + 1 );
		test.set_test_data_size( strData.size() );
		test.set_test_data_crc( CRC32_ProcessSingleBuffer( strData.data(), strData.size() ) );

		if ( !BSendUploadPacket( *msg ) )
			return k_EResultFail;
		BUILDER_LOG( Important, "P" );
	}

	BUILDER_LOG( Important, "F" );
	// Waiting for the last acknowledgement before taking the time makes the rate cover bytes that
	// have arrived, not bytes that were merely queued.
	if ( !m_uploadWindow.BYieldUntilWindowSize( 0 ) )
		return k_EResultFail;
	*pcubPerSecond = PerSecond( cubTotal, rtStart );
	return k_EResultOK;
}

/*
 * Opens bytes in memory as a zip archive and exercises description, lookup and extraction on at
 * most sixteen of its entries. Samples builds well-formed archives, and BReadArchive passes
 * entries of one archive to BReadEntry, combining the answers into a single verdict. Both are
 * registered under the name "zip".
 */
#include "common/zip/zipreader.h"
#include "tests/fuzz/fuzz.h"
#include "tests/support/archives.h"

static std::vector< std::string > Samples()
{
	const std::string strText = CompressibleBytes( 3000 );
	const std::string strMixed = ZipFromPython( "a = entry( 'dir/file', 0o100644 ); a.extra = b'UT\\15\\0\\7' + bytes( 12 ); "
												"a.comment = b'note'; z.writestr( a, data[:300], zipfile.ZIP_DEFLATED ); "
												"z.writestr( entry( 'dir/', 0o40755 ), '' ); "
												"z.writestr( entry( 'link', 0o120777 ), 'dir/file' ); z.comment = b'archive'",
		strText );
	// The second sample puts six bytes in front of the same archive, so its contents no longer
	// start at offset 0.
	return { strMixed, "a stub" + strMixed,
		ZipFromPython( "z.writestr( entry( 'z', 0 ), data, zipfile.ZIP_DEFLATED )", strText ) };
}

static bool BReadEntry( HZipArchive hArchive, int32 iIndex )
{
	ZipEntry_t entry;
	bool bDescribed = ZipReaderGetEntry( hArchive, iIndex, &entry ) == k_EZipResultOK;
	if ( bDescribed )
		ZipReaderFindEntry( hArchive, entry.m_szName, iIndex % 2, NULL, NULL );

	// The 3000-byte entry cannot fit in 700 bytes, so extraction must resume across several calls.
	uint8 rgubPiece[700];
	EZipResult eResult = k_EZipResultMore;
	while ( eResult == k_EZipResultMore )
		eResult = ZipReaderExtract( hArchive, iIndex, rgubPiece, sizeof( rgubPiece ), k_EZipSourceMemory );
	return bDescribed && eResult == k_EZipResultOK;
}

static bool BReadArchive( const uint8 *pubData, uint32 cubData )
{
	constexpr int32 k_cEntriesTried = 16;
	HZipArchive hArchive = ZipReaderOpen( pubData, cubData, k_EZipSourceMemory, "/", false );
	ZipEntry_t count;
	// Index -1 asks for the archive itself, whose m_nIndex is then the number of entries.
	if ( ZipReaderGetEntry( hArchive, -1, &count ) != k_EZipResultOK )
		return false;

	bool bAccepted = count.m_nIndex > 0;
	// A failed entry clears the verdict but does not stop the loop, so later entries are still
	// read.
	for ( int32 i = 0; i < count.m_nIndex && i < k_cEntriesTried; i++ )
		bAccepted &= BReadEntry( hArchive, i );
	ZipReaderClose( hArchive );
	return bAccepted;
}

static CFuzzEntry s_entry( "zip", Samples, BReadArchive );

/*
 * Decodes and encodes JPEG by deriving a reader and a writer from libjpeg's own records, so that
 * the destructor releases what the library allocated. Every libjpeg call that can fail runs inside
 * BRun of the guard in the base class, where an error ends the step with false. The reader must be
 * used in the order header, pixels, end, and not any further after a failure. The writer does its
 * work in one step and passes the output on through a staging buffer, either to a file or to a
 * CUtlBuffer.
 */
#include "common/images/jpegloader_common.h"

#include "common/images/codecguard.h"
#include "core1/filestream.h"
#include "core1/utlbuffer.h"
#include "core1/zprofscope.h"

#include <algorithm>
#include <jpeglib.h>

namespace
{
// Each scan of a progressive file costs a pass over the whole picture, even if it holds no data. Encoders write about ten.
constexpr int k_cScansMax = 100;

// A compressor or decompressor. An error in it ends CCodecGuard::BRun, without a message.
template < class TRecord >
class CJpegCodec : public TRecord
{
public:
	// TRecord() fills the record with zeros. The destructor depends on it: jpeg_destroy does
	// nothing while the record has no memory manager, as when jpeg_create was never reached.
	CJpegCodec() : TRecord()
	{
		this->err = jpeg_std_error( &m_errorManager );
		// The error handler is a plain function pointer and gets just the record, so client_data
		// has to lead it to the guard.
		this->client_data = &m_guard;
		m_errorManager.error_exit = []( j_common_ptr pCodec ) { static_cast< CCodecGuard * >( pCodec->client_data )->Abandon(); };
	}
	~CJpegCodec() { jpeg_destroy( reinterpret_cast< j_common_ptr >( static_cast< TRecord * >( this ) ) ); }
	CJpegCodec( const CJpegCodec & ) = delete;
	CJpegCodec &operator=( const CJpegCodec & ) = delete;

protected:
	CCodecGuard m_guard;

private:
	jpeg_error_mgr m_errorManager;
};

class CJpegReader : private CJpegCodec< jpeg_decompress_struct >
{
public:
	// Null data or a negative size counts as empty input, and BReadHeader then fails. The data is
	// not copied and must outlive the reader.
	CJpegReader( const uint8 *pubData, int cubData );

	bool BReadHeader( int *pnWidth, int *pnHeight );
	bool BReadPixels( uint8 *pubPixels, int cubPixel );
	bool BReadEnd();

	int GetBytesLeft() const { return m_source.bytes_in_buffer; }

private:
	static void Skip( j_decompress_ptr pCodec, long cubWanted );
	static void CheckScanCount( j_common_ptr pCodec );

	jpeg_source_mgr m_source;
	jpeg_progress_mgr m_progress = {};
};

// libjpeg's own memory source accepts truncated files and fills the missing rows with grey. This source makes the decoder
// fail instead.
CJpegReader::CJpegReader( const uint8 *pubData, int cubData )
{
	m_source.next_input_byte = pubData;
	m_source.bytes_in_buffer = pubData ? std::max( cubData, 0 ) : 0;
	m_source.init_source = []( j_decompress_ptr ) {};
	// FALSE tells libjpeg that no more bytes are available now, which suspends it. The call in
	// progress then returns early with JPEG_SUSPENDED, FALSE or 0 rows, and the methods below
	// treat each of these as failure.
	m_source.fill_input_buffer = []( j_decompress_ptr ) -> boolean { return FALSE; };
	m_source.skip_input_data = Skip;
	m_source.resync_to_restart = jpeg_resync_to_restart;
	m_source.term_source = []( j_decompress_ptr ) {};
	m_progress.progress_monitor = CheckScanCount;
}

// libjpeg calls this monitor while it works through the scans. Scan 101 raises an ordinary libjpeg
// error, so the BRun in progress returns false.
void CJpegReader::CheckScanCount( j_common_ptr pCodec )
{
	if ( reinterpret_cast< j_decompress_ptr >( pCodec )->input_scan_number > k_cScansMax )
		pCodec->err->error_exit( pCodec );
}

void CJpegReader::Skip( j_decompress_ptr pCodec, long cubWanted )
{
	jpeg_source_mgr &source = *pCodec->src;
	// A length from the file can exceed the data. If 500 bytes should be skipped and 120 are left,
	// all 120 go, and the next read finds the source empty and suspends.
	const long cubSkipped = std::clamp< long >( cubWanted, 0, source.bytes_in_buffer );
	source.next_input_byte += cubSkipped;
	source.bytes_in_buffer -= cubSkipped;
}

bool CJpegReader::BReadHeader( int *pnWidth, int *pnHeight )
{
	return m_guard.BRun( [&] {
		// Clears the record except for err and client_data, so src and progress have to be set
		// after it.
		jpeg_create_decompress( this );
		src = &m_source;
		progress = &m_progress;
		if ( jpeg_read_header( this, TRUE ) != JPEG_HEADER_OK )
			return false;
		*pnWidth = image_width;
		*pnHeight = image_height;
		return true;
	} );
}

bool CJpegReader::BReadPixels( uint8 *pubPixels, int cubPixel )
{
	return m_guard.BRun( [&] {
		// Must stand between the header, which sets a default colour space, and
		// jpeg_start_decompress, which fixes the output format. JCS_EXT_RGBA is an extension of
		// libjpeg-turbo; it sets alpha to 255.
		out_color_space = cubPixel == k_cubPixelRGBA ? JCS_EXT_RGBA : JCS_RGB;
		// The caller has reserved cubPixel bytes per pixel, so a different number of components
		// would write rows of the wrong length.
		if ( !jpeg_start_decompress( this ) || output_components != cubPixel )
			return false;
		while ( output_scanline < output_height )
		{
			JSAMPROW pubRow = pubPixels + output_scanline * output_width * cubPixel;
			if ( jpeg_read_scanlines( this, &pubRow, 1 ) != 1 )
				return false;
		}
		return true;
	} );
}

// Reads on to the end marker. If the data stops before it, the result is false, even though all
// rows were decoded.
bool CJpegReader::BReadEnd()
{
	return m_guard.BRun( [&] { return jpeg_finish_decompress( this ) == TRUE; } );
}

// Writes the compressor's output to a file or a buffer, in pieces of k_cubStaging bytes.
struct JpegMemoryDestination_t : jpeg_destination_mgr
{
	static constexpr int k_cubStaging = 10240;

	explicit JpegMemoryDestination_t( CFileWriter *pFile ) : m_pFile( pFile ) {}
	explicit JpegMemoryDestination_t( CUtlBuffer *pBuffer ) : m_pBuffer( pBuffer ) {}

	// Gives libjpeg the whole staging buffer again. This has to happen before the first byte and
	// after each full piece.
	void StartPiece()
	{
		next_output_byte = static_cast< JOCTET * >( m_bufStaging.Base() );
		free_in_buffer = k_cubStaging;
	}

	bool BWritePiece( int cubPiece )
	{
		if ( m_pFile )
			return m_pFile->Write( m_bufStaging.Base(), cubPiece );
		m_pBuffer->Put( m_bufStaging.Base(), cubPiece );
		// Put is judged by the state of the buffer afterwards.
		return m_pBuffer->IsValid() && !m_pBuffer->IsReadOnly();
	}

	// The constructors set exactly one of these two pointers; the target is not owned.
	CFileWriter *m_pFile = NULL;
	CUtlBuffer *m_pBuffer = NULL;
	CUtlBuffer m_bufStaging{ 0, k_cubStaging };
};

class CJpegWriter : private CJpegCodec< jpeg_compress_struct >
{
public:
	template < class TTarget >
	explicit CJpegWriter( TTarget *pTarget ) : m_destination( pTarget )
	{
		m_destination.init_destination = []( j_compress_ptr pCodec ) { From( pCodec ).m_destination.StartPiece(); };
		m_destination.empty_output_buffer = OnPieceFull;
		m_destination.term_destination = OnLastPiece;
	}

	bool BWrite( int nQuality, int nWidth, int nHeight, const CUtlBuffer &bufRGB );

private:
	// The record is a base class of the writer, so a cast leads back from a callback; client_data
	// is already taken by the guard.
	static CJpegWriter &From( j_compress_ptr pCodec ) { return *static_cast< CJpegWriter * >( pCodec ); }
	static boolean OnPieceFull( j_compress_ptr pCodec );
	static void OnLastPiece( j_compress_ptr pCodec );

	void Configure( int nQuality, int nWidth, int nHeight );
	void WritePiece( int cubPiece );

	JpegMemoryDestination_t m_destination;
};

boolean CJpegWriter::OnPieceFull( j_compress_ptr pCodec )
{
	// libjpeg expects the full buffer to be written here, whatever free_in_buffer says. An output
	// of 25000 bytes leaves as two such pieces of 10240 and a last one of 4520 from OnLastPiece.
	From( pCodec ).WritePiece( JpegMemoryDestination_t::k_cubStaging );
	return TRUE;
}

void CJpegWriter::OnLastPiece( j_compress_ptr pCodec )
{
	From( pCodec ).WritePiece( JpegMemoryDestination_t::k_cubStaging - pCodec->dest->free_in_buffer );
}

// Runs only in callbacks below BWrite, so the guard's jump target is valid. A failed write stops
// the compression at once.
void CJpegWriter::WritePiece( int cubPiece )
{
	if ( !m_destination.BWritePiece( cubPiece ) )
		m_guard.Abandon();
	m_destination.StartPiece();
}

void CJpegWriter::Configure( int nQuality, int nWidth, int nHeight )
{
	// The order matters: jpeg_set_defaults reads the input colour space and overwrites the DCT
	// method and the quality, so those two follow it.
	dest = &m_destination;
	image_width = nWidth;
	image_height = nHeight;
	input_components = k_cubPixelRGB;
	in_color_space = JCS_RGB;
	jpeg_set_defaults( this );
	dct_method = JDCT_FLOAT;
	jpeg_set_quality( this, nQuality, TRUE );
}

// Reads the rows without checking the buffer; both callers test it with BHoldsPixels first.
bool CJpegWriter::BWrite( int nQuality, int nWidth, int nHeight, const CUtlBuffer &bufRGB )
{
	return m_guard.BRun( [&] {
		jpeg_create_compress( this );
		Configure( nQuality, nWidth, nHeight );
		jpeg_start_compress( this, TRUE );
		for ( int y = 0; y < nHeight; y++ )
		{
			// libjpeg does not change the row, although its parameter is not const.
			JSAMPROW pubRow = static_cast< JSAMPROW >( const_cast< void * >( bufRGB.Base() ) ) + y * nWidth * k_cubPixelRGB;
			jpeg_write_scanlines( this, &pubRow, 1 );
		}
		// Writes out the last piece, so a failure there also makes BWrite return false.
		jpeg_finish_compress( this );
		return true;
	} );
}

bool BDecodeJpeg(
	const uint8 *pubData, int cubData, int cubPixel, CUtlBuffer &buf, int *pnWidth, int *pnHeight, int *pcubConsumed )
{
	ZPROF_SCOPE( "ConvertJpegToRGB", TavokUI );
	// Set first, so that every early return leaves 0.
	if ( pcubConsumed )
		*pcubConsumed = 0;

	// The limit is always calculated for RGB, so that RGB and RGBA decoding accept the same files.
	CJpegReader reader( pubData, cubData );
	if ( !reader.BReadHeader( pnWidth, pnHeight ) || !BIsDecodableImageSize( *pnWidth, *pnHeight, k_cubPixelRGB ) )
		return false;

	uint8 *pubPixels = AllocatePixels( buf, *pnWidth, *pnHeight, cubPixel );
	if ( !pubPixels || !reader.BReadPixels( pubPixels, cubPixel ) )
		return false;

	// Get the count before BReadEnd: it skips other data on its way to the end marker.
	const int cubConsumed = cubData - reader.GetBytesLeft();
	if ( !reader.BReadEnd() )
		return false;
	if ( pcubConsumed )
		*pcubConsumed = cubConsumed;
	return true;
}
}  // namespace

bool BGetJpegImageSize( const uint8 *pubData, int cubData, int *pnWidth, int *pnHeight )
{
	return CJpegReader( pubData, cubData ).BReadHeader( pnWidth, pnHeight );
}

bool ConvertJpegToRGB( const uint8 *pubData, int cubData, CUtlBuffer &buf, int *pnWidth, int *pnHeight, int *pcubConsumed )
{
	return BDecodeJpeg( pubData, cubData, k_cubPixelRGB, buf, pnWidth, pnHeight, pcubConsumed );
}

bool ConvertJpegToRGBA( const uint8 *pubData, int cubData, CUtlBuffer &buf, int *pnWidth, int *pnHeight, int *pcubConsumed )
{
	return BDecodeJpeg( pubData, cubData, k_cubPixelRGBA, buf, pnWidth, pnHeight, pcubConsumed );
}

bool ConvertRGBToJpegFile( const char *pchFileName, int nQuality, int nWidth, int nHeight, const CUtlBuffer &bufRGB )
{
	CFileWriter file;
	// The pixels are checked before BSetFile, so a request with too few of them does not touch an
	// existing file.
	return BHoldsPixels( bufRGB, nWidth, nHeight, k_cubPixelRGB ) && file.BSetFile( pchFileName ) &&
		CJpegWriter( &file ).BWrite( nQuality, nWidth, nHeight, bufRGB );
}

bool ConvertRGBToJpegBuffer( CUtlBuffer *pbufOut, int nQuality, int nWidth, int nHeight, const CUtlBuffer &bufRGB )
{
	return BHoldsPixels( bufRGB, nWidth, nHeight, k_cubPixelRGB ) &&
		CJpegWriter( pbufOut ).BWrite( nQuality, nWidth, nHeight, bufRGB );
}

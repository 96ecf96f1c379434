/*
 * Decodes PNG data in memory to RGBA through libpng. The reader hands libpng its bytes through a
 * callback and keeps its position between calls, so BReadPixels continues where BReadHeader
 * stopped and must follow it. Both run inside the guard, to which the error callback jumps. The
 * size is checked between the two steps, before memory for the pixels is allocated.
 */
#include "common/images/jpegloader_common.h"

#include "common/images/codecguard.h"
#include "core0/dbg.h"

#include <algorithm>
#include <png.h>

namespace
{
class CPNGReader
{
public:
	CPNGReader( const uint8 *pubData, int cubData ) : m_pubNext( pubData ), m_cubLeft( pubData && cubData > 0 ? cubData : 0 ) {}
	// libpng accepts null pointers here, so this also works if BCreateCodec was never reached or
	// failed halfway.
	~CPNGReader() { png_destroy_read_struct( &m_pCodec, &m_pInfo, NULL ); }
	CPNGReader( const CPNGReader & ) = delete;
	CPNGReader &operator=( const CPNGReader & ) = delete;

	bool BReadHeader( int *pnWidth, int *pnHeight );
	bool BReadPixels( uint8 *pubRGBA, int nWidth, int nHeight );

private:
	static void OnWarning( png_structp, const char *pchText ) { Warning( "PNG load error %s\n", pchText ); }
	static void OnError( png_structp pCodec, const char *pchText );
	static void OnRead( png_structp pCodec, png_bytep pubOut, size_t cubWanted );

	bool BHasSignature() const;
	bool BCreateCodec();
	void RequestRGBA();

	const uint8 *m_pubNext;
	size_t m_cubLeft;
	png_structp m_pCodec = NULL;
	png_infop m_pInfo = NULL;
	CCodecGuard m_guard;
};

void CPNGReader::OnError( png_structp pCodec, const char *pchText )
{
	OnWarning( pCodec, pchText );
	static_cast< CCodecGuard * >( png_get_error_ptr( pCodec ) )->Abandon();
}

void CPNGReader::OnRead( png_structp pCodec, png_bytep pubOut, size_t cubWanted )
{
	CPNGReader &reader = *static_cast< CPNGReader * >( png_get_io_ptr( pCodec ) );
	// png_error does not return, so the copy below runs only if enough bytes are left.
	if ( cubWanted > reader.m_cubLeft )
		png_error( pCodec, "read past the end of the data" );
	std::copy_n( reader.m_pubNext, cubWanted, pubOut );
	reader.m_pubNext += cubWanted;
	reader.m_cubLeft -= cubWanted;
}

// Does not consume the bytes, because libpng reads the signature again through OnRead. Data of
// another format is refused here quietly; libpng itself would report an error, and OnError would
// print a warning.
bool CPNGReader::BHasSignature() const
{
	constexpr size_t k_cubSignature = 8;
	return m_cubLeft >= k_cubSignature && png_sig_cmp( m_pubNext, 0, k_cubSignature ) == 0;
}

bool CPNGReader::BCreateCodec()
{
	m_pCodec = png_create_read_struct( PNG_LIBPNG_VER_STRING, &m_guard, OnError, OnWarning );
	m_pInfo = png_create_info_struct( m_pCodec );
	// One test covers both calls: without a codec, png_create_info_struct returns NULL as well.
	if ( !m_pInfo )
		return false;
	png_set_read_fn( m_pCodec, this, OnRead );

	// Skip all chunks that are not needed for the pixels. Otherwise libpng would inflate every text chunk, which can take a
	// thousand times the size of the file.
	constexpr int k_nAllButThePixelChunks = -1;
	png_set_keep_unknown_chunks( m_pCodec, PNG_HANDLE_CHUNK_NEVER, NULL, k_nAllButThePixelChunks );
	return true;
}

bool CPNGReader::BReadHeader( int *pnWidth, int *pnHeight )
{
	return m_guard.BRun( [&] {
		if ( !BHasSignature() || !BCreateCodec() )
			return false;
		png_read_info( m_pCodec, m_pInfo );
		*pnWidth = png_get_image_width( m_pCodec, m_pInfo );
		*pnHeight = png_get_image_height( m_pCodec, m_pInfo );
		return true;
	} );
}

// Each call affects only the kinds of images that need it.
void CPNGReader::RequestRGBA()
{
	png_set_expand( m_pCodec );  // palettes, grey of less than 8 bits, and transparent colours
	png_set_strip_16( m_pCodec );
	png_set_gray_to_rgb( m_pCodec );
	// Adds an alpha byte only where the image has none after the expansion: 10, 20, 30 becomes 10,
	// 20, 30, 255.
	png_set_filler( m_pCodec, k_ubAlphaOpaque, PNG_FILLER_AFTER );
}

bool CPNGReader::BReadPixels( uint8 *pubRGBA, int nWidth, int nHeight )
{
	return m_guard.BRun( [&] {
		RequestRGBA();
		// Returns 7 for an interlaced image and 1 otherwise. It has to precede
		// png_read_update_info, which makes the requested conversions count in the row size tested
		// below.
		const int cPasses = png_set_interlace_handling( m_pCodec );
		png_read_update_info( m_pCodec, m_pInfo );

		const size_t cubRow = nWidth * k_cubPixelRGBA;
		if ( png_get_rowbytes( m_pCodec, m_pInfo ) != cubRow )
			return false;
		// Each pass adds its own pixels to the rows of the earlier passes, so every pass must get
		// the same row addresses.
		for ( int iPass = 0; iPass < cPasses; iPass++ )
		{
			for ( int y = 0; y < nHeight; y++ )
				png_read_row( m_pCodec, pubRGBA + y * cubRow, NULL );
		}
		// Reads up to the closing chunk, so a file that is cut off after its pixels still fails.
		png_read_end( m_pCodec, NULL );
		return true;
	} );
}
}  // namespace

bool BGetPNGImageSize( const uint8 *pubData, int cubData, int *pnWidth, int *pnHeight )
{
	return CPNGReader( pubData, cubData ).BReadHeader( pnWidth, pnHeight );
}

bool ConvertPNGToRGBA( const uint8 *pubData, int cubData, CUtlBuffer &buf, int *pnWidth, int *pnHeight )
{
	CPNGReader reader( pubData, cubData );
	if ( !reader.BReadHeader( pnWidth, pnHeight ) || !BIsDecodableImageSize( *pnWidth, *pnHeight, k_cubPixelRGBA ) )
		return false;

	uint8 *pubRGBA = AllocatePixels( buf, *pnWidth, *pnHeight, k_cubPixelRGBA );
	return pubRGBA && reader.BReadPixels( pubRGBA, *pnWidth, *pnHeight );
}

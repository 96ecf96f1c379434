#include "common/images/tgaloader.h"

#include "common/images/pixelbuffer.h"
#include "core0/dbg.h"
#include "core1/pathmatch.h"

#include <algorithm>
#include <memory>
#include <string.h>

namespace
{
enum ETGAImageType : uint8
{
	k_ETGAImageTypePlain = 2,
	k_ETGAImageTypeRunLength = 10,
};

constexpr uint8 k_ubDescriptorTopRowFirst = 0x20;

struct [[gnu::packed]] TGAHeader_t
{
	uint8 m_cubImageID;  // the size of a field between the header and the pixels
	uint8 m_ubColorMapType;
	ETGAImageType m_eImageType;
	uint8 m_rgubColorMap[5];
	uint16 m_usOriginX;
	uint16 m_usOriginY;
	uint16 m_usWidth;
	uint16 m_usHeight;
	uint8 m_cBitsPerPixel;
	uint8 m_ubDescriptor;
};

constexpr int k_cubHeader = 18;
static_assert( sizeof( TGAHeader_t ) == k_cubHeader );

// Reads the pixels of a file in order, and converts them to RGBA. A run-length encoded file consists of packets: each is one
// pixel that repeats, or a series of pixels. Packets continue across row ends. A plain file is treated as one long series.
class CTGAPixelReader
{
public:
	CTGAPixelReader( const TGAHeader_t &header, const uint8 *pubBegin, const uint8 *pubEnd )
		: m_pubNext( pubBegin ), m_pubEnd( pubEnd ), m_cubPixel( header.m_cBitsPerPixel / 8 ),
		  m_cLeftInPacket( header.m_eImageType == k_ETGAImageTypePlain ? INT32_MAX : 0 )
	{}

	// Returns false if the data ends too early.
	bool BRead( uint8 *pubRGBA, int cPixels );

private:
	bool BStartPacket();
	bool BReadSeries( uint8 *pubRGBA, int cPixels );
	void Repeat( uint8 *pubRGBA, int cPixels ) const;

	const uint8 *m_pubNext;
	const uint8 *m_pubEnd;
	int m_cubPixel;
	int m_cLeftInPacket;
	bool m_bRepeating = false;
	uint8 m_rgubRepeated[k_cubPixelRGBA] = {};
};

bool CTGAPixelReader::BRead( uint8 *pubRGBA, int cPixels )
{
	while ( cPixels > 0 )
	{
		if ( m_cLeftInPacket == 0 && !BStartPacket() )
			return false;

		const int cTaken = std::min( cPixels, m_cLeftInPacket );
		if ( m_bRepeating )
			Repeat( pubRGBA, cTaken );
		else if ( !BReadSeries( pubRGBA, cTaken ) )
			return false;
		pubRGBA += cTaken * k_cubPixelRGBA;
		cPixels -= cTaken;
		m_cLeftInPacket -= cTaken;
	}
	return true;
}

bool CTGAPixelReader::BStartPacket()
{
	constexpr uint8 k_ubRepeatBit = 0x80;
	if ( m_pubNext == m_pubEnd )
		return false;

	const uint8 ubPacket = *m_pubNext++;
	m_cLeftInPacket = ( ubPacket & ~k_ubRepeatBit ) + 1;
	m_bRepeating = ubPacket & k_ubRepeatBit;
	return !m_bRepeating || BReadSeries( m_rgubRepeated, 1 );
}

bool CTGAPixelReader::BReadSeries( uint8 *pubRGBA, int cPixels )
{
	const int cubPixel = m_cubPixel;
	const uint8 *pubFrom = m_pubNext;
	if ( cPixels * cubPixel > m_pubEnd - pubFrom )
		return false;

	m_pubNext += cPixels * cubPixel;
	for ( int i = 0; i < cPixels; i++, pubFrom += cubPixel, pubRGBA += k_cubPixelRGBA )
	{
		pubRGBA[0] = pubFrom[2];
		pubRGBA[1] = pubFrom[1];
		pubRGBA[2] = pubFrom[0];
		pubRGBA[k_iChannelAlpha] = cubPixel == k_cubPixelRGBA ? pubFrom[k_iChannelAlpha] : k_ubAlphaOpaque;
	}
	return true;
}

void CTGAPixelReader::Repeat( uint8 *pubRGBA, int cPixels ) const
{
	for ( int i = 0; i < cPixels; i++ )
		memcpy( pubRGBA + i * k_cubPixelRGBA, m_rgubRepeated, k_cubPixelRGBA );
}

void Tell( int *pnOptional, int nValue )
{
	if ( pnOptional )
		*pnOptional = nValue;
}

bool BIsSupported( const TGAHeader_t &header )
{
	if ( header.m_eImageType != k_ETGAImageTypePlain && header.m_eImageType != k_ETGAImageTypeRunLength )
	{
		Msg( "LoadTGA: Only type 2 and 10 targa RGB images supported\n" );
		return false;
	}
	if ( header.m_ubColorMapType != 0 || ( header.m_cBitsPerPixel != 24 && header.m_cBitsPerPixel != 32 ) )
	{
		Msg( "Texture_LoadTGA: Only 32 or 24 bit images supported (no colormaps)\n" );
		return false;
	}
	return true;
}

bool BReadHeader( int cubData, const uint8 *pubData, TGAHeader_t *pHeader, int *pnWidth, int *pnHeight )
{
	if ( !pubData || cubData < k_cubHeader )
		return false;

	memcpy( pHeader, pubData, k_cubHeader );
	const bool bSupported = BIsSupported( *pHeader );
	Tell( pnWidth, bSupported ? pHeader->m_usWidth : 0 );
	Tell( pnHeight, bSupported ? pHeader->m_usHeight : 0 );
	return bSupported;
}

bool BReadRows( const TGAHeader_t &header, CTGAPixelReader reader, uint8 *pubRGBA )
{
	const bool bTopRowFirst = header.m_ubDescriptor & k_ubDescriptorTopRowFirst;
	for ( int iRow = 0; iRow < header.m_usHeight; iRow++ )
	{
		const int y = bTopRowFirst ? iRow : header.m_usHeight - 1 - iRow;
		if ( !reader.BRead( pubRGBA + y * header.m_usWidth * k_cubPixelRGBA, header.m_usWidth ) )
			return false;
	}
	return true;
}

template < class TNumber >
TNumber TakeNumber( const uint8 *&pubCursor )
{
	TNumber nNumber;
	memcpy( &nNumber, pubCursor, sizeof( nNumber ) );
	pubCursor += sizeof( nNumber );
	return nNumber;
}
}  // namespace

bool BGetTGAImageSize( int cubData, const uint8 *pubData, int *pnWidth, int *pnHeight )
{
	TGAHeader_t header;
	return BReadHeader( cubData, pubData, &header, pnWidth, pnHeight );
}

bool LoadTGA( int cubData, const uint8 *pubData, uint8 **ppubRGBA, int *pcubRGBA, int *pnWidth, int *pnHeight )
{
	TGAHeader_t header;
	if ( !BReadHeader( cubData, pubData, &header, pnWidth, pnHeight ) )
		return false;
	const int iFirstPixel = k_cubHeader + header.m_cubImageID;
	if ( iFirstPixel >= cubData )
		return false;

	const int cubRGBA = std::min< int64 >( int64( header.m_usWidth ) * header.m_usHeight * k_cubPixelRGBA, INT32_MAX );
	Tell( pcubRGBA, cubRGBA );
	if ( !BIsDecodableImageSize( header.m_usWidth, header.m_usHeight, k_cubPixelRGBA ) )
		return false;

	std::unique_ptr< uint8[] > pubRGBA( new ( std::nothrow ) uint8[cubRGBA] );
	if ( !pubRGBA || !BReadRows( header, CTGAPixelReader( header, pubData + iFirstPixel, pubData + cubData ), pubRGBA.get() ) )
		return false;
	*ppubRGBA = pubRGBA.release();
	return true;
}

bool WriteTGA( const char *pchFileName, const uint8 *pubPixels, int nWidth, int nHeight )
{
	if ( nWidth > UINT16_MAX || nHeight > UINT16_MAX || !BPixelsFit( nWidth, nHeight, k_cubPixelRGBA, INT32_MAX ) )
		return false;
	FILE *pFile = PathMatchFopen( pchFileName, "w+e" );
	if ( !pFile )
		return false;

	TGAHeader_t header = {};
	header.m_eImageType = k_ETGAImageTypePlain;
	header.m_usWidth = nWidth;
	header.m_usHeight = nHeight;
	header.m_cBitsPerPixel = 32;
	const bool bWritten =
		fwrite( &header, k_cubHeader, 1, pFile ) == 1 && fwrite( pubPixels, nWidth * nHeight * k_cubPixelRGBA, 1, pFile ) == 1;
	return fclose( pFile ) == 0 && bWritten;
}

int16 ReadLittleInt16( const uint8 *&pubCursor )
{
	return TakeNumber< int16 >( pubCursor );
}

int32 ReadLittleInt32( const uint8 *&pubCursor )
{
	return TakeNumber< int32 >( pubCursor );
}

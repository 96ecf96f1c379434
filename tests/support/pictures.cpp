#include "tests/support/pictures.h"

#include "tests/support/bytes.h"
#include "tests/support/files.h"
#include "tests/support/process.h"

#include <sstream>

static size_t CountChannels( const Picture_t &picture )
{
	return picture.m_strPixels.size() / ( picture.m_nWidth * picture.m_nHeight );
}

Picture_t Picture_t::WithChannels( int cChannels ) const
{
	const size_t cChannelsNow = CountChannels( *this );
	Picture_t picture = { m_nWidth, m_nHeight, {} };
	for ( size_t i = 0; i < m_strPixels.size(); i += cChannelsNow )
		picture.m_strPixels += ( m_strPixels.substr( i, cChannelsNow ) + '\xFF' ).substr( 0, cChannels );
	return picture;
}

std::string Picture_t::ToNetpbm() const
{
	std::ostringstream header;
	if ( CountChannels( *this ) == 3 )
		header << "P6\n" << m_nWidth << ' ' << m_nHeight << "\n255\n";
	else
		header << "P7\nWIDTH " << m_nWidth << "\nHEIGHT " << m_nHeight << "\nDEPTH 4\nMAXVAL 255\nTUPLTYPE RGB_ALPHA\nENDHDR\n";
	return header.str() + m_strPixels;
}

std::ostream &operator<<( std::ostream &stream, const Picture_t &picture )
{
	return stream << picture.m_nWidth << " x " << picture.m_nHeight << " in " << picture.m_strPixels.size()
				  << " bytes, beginning " << Hex( picture.m_strPixels.substr( 0, 48 ) );
}

Picture_t TestPicture( int nWidth, int nHeight, int cChannels )
{
	const std::string strNoise = RandomBytes( nWidth * nHeight );
	Picture_t picture = { nWidth, nHeight, {} };
	for ( int y = 0; y < nHeight; y++ )
	{
		for ( int x = 0; x < nWidth; x++ )
		{
			const bool bFlat = x / 5 % 2;
			const int nAcross = bFlat ? x / 5 * 5 : x;
			const char rgchPixel[] = { char( nAcross * 255 / nWidth ), char( y * 255 / nHeight ),
				bFlat ? '\x80' : strNoise[y * nWidth + x], char( nAcross * 7 + y * 31 ) };
			picture.m_strPixels.append( rgchPixel, cChannels );
		}
	}
	return picture;
}

Picture_t PictureFromCommand( const std::string &strCommand, std::string_view file )
{
	const std::string strPAM = OutputOf( strCommand + " | pamtopam", file );
	constexpr std::string_view k_headerEnd = "ENDHDR\n";
	Picture_t picture;
	if ( sscanf( strPAM.c_str(), "P7 WIDTH %d HEIGHT %d", &picture.m_nWidth, &picture.m_nHeight ) != 2 )
		throw std::runtime_error( "no picture came from " + strCommand );
	picture.m_strPixels = strPAM.substr( strPAM.find( k_headerEnd ) + k_headerEnd.size() );
	return picture;
}

#pragma once

// Pictures for tests, and the way to netpbm, cjpeg and djpeg, which make and read the image files.

#include "core1/utlbuffer.h"

#include <ostream>
#include <string>

struct Picture_t
{
	bool operator==( const Picture_t & ) const = default;

	// The same pixels with three or four channels: alpha is dropped, or added as opaque.
	Picture_t WithChannels( int cChannels ) const;

	// The picture as netpbm takes it: PPM, or PAM when it has alpha.
	std::string ToNetpbm() const;

	// A buffer that reads the pixels where they lie.
	CUtlBuffer View() const { return CUtlBuffer( m_strPixels.data(), m_strPixels.size(), CUtlBuffer::READ_ONLY ); }

	int m_nWidth = 0;
	int m_nHeight = 0;
	std::string m_strPixels;
};

std::ostream &operator<<( std::ostream &stream, const Picture_t &picture );

inline Picture_t PictureOf( int nWidth, int nHeight, std::initializer_list< uint8 > channels )
{
	return { nWidth, nHeight, std::string( channels.begin(), channels.end() ) };
}

// Slopes, flat stretches and noise, different in each channel and in each corner.
Picture_t TestPicture( int nWidth, int nHeight, int cChannels );

// What a command prints as PPM or PAM when it is given the file, with 8 bits a channel.
Picture_t PictureFromCommand( const std::string &strCommand, std::string_view file );

// All that was put into a buffer.
inline Picture_t PictureIn( const CUtlBuffer &buf, int nWidth, int nHeight )
{
	return { nWidth, nHeight, std::string( static_cast< const char * >( buf.Base() ), buf.TellPut() ) };
}

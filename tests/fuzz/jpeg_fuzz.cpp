#include "tests/fuzz/imagefuzz.h"

#include <utility>

static std::vector< std::string > Samples()
{
	return ImageSamples( 3,
		{ "cjpeg", "cjpeg -sample 1x1 -optimize -restart 1B", "cjpeg -grayscale | wrjpgcom -comment note", "cjpeg -progressive",
			"cjpeg -arithmetic" } );
}

// libjpeg warns of damage on the C library's error stream. The sanitizers write to the descriptor, and stay heard.
static bool BReadQuietly( const uint8 *pubData, uint32 cubData )
{
	static FILE *s_pNowhere = fopen( "/dev/null", "we" );
	FILE *pErrors = std::exchange( stderr, s_pNowhere );
	const bool bAccepted = BMakeThumbnail( pubData, cubData );
	stderr = pErrors;
	return bAccepted;
}

static CFuzzEntry s_entry( "jpeg", Samples, BReadQuietly );

/*
 * Passes TGA pictures, run-length encoded or not, straight to the shared decoding and scaling.
 */
#include "tests/fuzz/imagefuzz.h"

static std::vector< std::string > Samples()
{
	return ImageSamples( 4,
		{ "pamtotga -rgb -name=identified", "pamtotga -rgb -norle", "pamtopnm | pamtotga -rgb",
			"pamtopnm | pamtotga -rgb -norle" } );
}

static CFuzzEntry s_entry( "tga", Samples, BMakeThumbnail );

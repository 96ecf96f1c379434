// Methods whose work belongs to the image cache, which this library does not have.

#include "clientdll/engine/tavokengine.h"

bool CTavokEngine::GetImageSize( int32, uint32 *, uint32 * )
{
	return false;
}

bool CTavokEngine::GetImageRGBA( int32, void *, int32 )
{
	return false;
}

// Stands in for the overlay module inside a game. It is an older one, which cannot tell whether it needs a present.

#define EXPORT extern "C" __attribute__( ( visibility( "default" ) ) )

static int s_ePosition = -1;
static bool s_bHooked = false;

EXPORT bool IsOverlayEnabled()
{
	return true;
}

EXPORT bool ZorvoHookScreenshots( bool bHook )
{
	return s_bHooked = bHook;
}

EXPORT void SetNotificationPosition( int ePosition )
{
	s_ePosition = ePosition;
}

// Only tests call the remaining exports.
EXPORT int GetNotificationPosition()
{
	return s_ePosition;
}

EXPORT bool BScreenshotsAreHooked()
{
	return s_bHooked;
}

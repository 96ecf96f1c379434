// Stands in for the overlay module inside a game. It is an older one, which cannot tell whether it needs a present.

#define EXPORT extern "C" __attribute__( ( visibility( "default" ) ) )

static int s_ePosition = -1;

EXPORT bool IsOverlayEnabled()
{
	return true;
}

EXPORT bool ZorvoHookScreenshots( bool bHook )
{
	return bHook;
}

EXPORT void SetNotificationPosition( int ePosition )
{
	s_ePosition = ePosition;
}

// For the test alone.
EXPORT int GetNotificationPosition()
{
	return s_ePosition;
}

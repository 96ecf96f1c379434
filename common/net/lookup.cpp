#include "common/net/lookup.h"

// The thread starts detached, because std::thread's detach is unsafe for short threads: pthread_detach reads the thread's record
// once more after the thread has become detached. By then the thread may have ended, and a newer thread may have that record.
// pthread_detach can then free it while it is in use, and a later detach fails and ends the process.
bool StartDetachedThread( CThread::ThreadProc_t pfnRun, void *pv )
{
	pthread_attr_t attributes;
	pthread_attr_init( &attributes );
	pthread_attr_setdetachstate( &attributes, PTHREAD_CREATE_DETACHED );
	pthread_t thread;
	bool bStarted = pthread_create( &thread, &attributes, pfnRun, pv ) == 0;
	pthread_attr_destroy( &attributes );
	return bStarted;
}

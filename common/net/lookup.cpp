#include "common/net/lookup.h"

// The thread is detached from its start. std::thread's detach calls pthread_detach, which looks at the thread again after it has
// let go of it. By then that memory may belong to a newer thread, which it would free; the next detach then ends the process.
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

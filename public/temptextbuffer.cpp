#include "public/temptextbuffer.h"

#include "core0/strtools.h"
#include "core0/threadtools.h"
#include "core0/validator.h"
#include "core1/utlvector.h"

#include <mutex>

namespace
{
constexpr int k_cBuffersPerThread = 5;

// One block holds all of a thread's buffers.
struct ThreadBuffers_t
{
	char m_rgrgchText[k_cBuffersPerThread][GetTempTextBufferSize()];
	int m_iLast = 0;
};

struct AllBuffers_t
{
	CThreadMutex m_mutex;
	CUtlVector< ThreadBuffers_t * > m_vecBuffers;
};

struct FreeAtThreadEnd_t
{
	~FreeAtThreadEnd_t() { FreeTempTextBuffers(); }
};

constinit thread_local ThreadBuffers_t *t_pBuffers = NULL;

// Never destroyed: threads log while the process exits.
AllBuffers_t &AllBuffers()
{
	static AllBuffers_t *s_pAll = new AllBuffers_t;
	return *s_pAll;
}

ThreadBuffers_t *CreateThreadBuffers()
{
	thread_local FreeAtThreadEnd_t t_freeAtThreadEnd;

	ThreadBuffers_t *pBuffers = new ThreadBuffers_t;
	std::lock_guard lock( AllBuffers().m_mutex );
	AllBuffers().m_vecBuffers.AddToTail( pBuffers );
	return pBuffers;
}
}  // namespace

char *GetTempTextBuffer()
{
	if ( !t_pBuffers )
		t_pBuffers = CreateThreadBuffers();

	ThreadBuffers_t &buffers = *t_pBuffers;
	buffers.m_iLast = ( buffers.m_iLast + 1 ) % k_cBuffersPerThread;
	return buffers.m_rgrgchText[buffers.m_iLast];
}

const char *FormatTempText( const char *pchFormat, ... )
{
	char *pchText = GetTempTextBuffer();
	va_list args;
	va_start( args, pchFormat );
	Q_vsnprintf( pchText, GetTempTextBufferSize(), pchFormat, args );
	va_end( args );
	return pchText;
}

void FreeTempTextBuffers()
{
	std::lock_guard lock( AllBuffers().m_mutex );
	AllBuffers().m_vecBuffers.FindAndRemove( t_pBuffers );
	delete t_pBuffers;
	t_pBuffers = NULL;
}

void ValidateTempTextBuffers( CValidator &validator )
{
	std::lock_guard lock( AllBuffers().m_mutex );
	for ( const ThreadBuffers_t *pBuffers : AllBuffers().m_vecBuffers )
		validator.ClaimMemory( pBuffers );
	AllBuffers().m_vecBuffers.Validate( validator, "g_vecTempTextBuffer" );
}

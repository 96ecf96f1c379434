// A module for LD_PRELOAD that ends its process as kill -9 does, at a chosen point of its work on the disk:
//
//	TAVOK_KILL_AT_WRITE=5    before the fifth pwrite, which is how chunks are written
//	TAVOK_KILL_AT_CHANGE=5   before the fifth rename or removal of a file or folder

#include <atomic>
#include <dlfcn.h>
#include <signal.h>
#include <stdlib.h>
#include <sys/types.h>

namespace
{
struct Countdown_t
{
	void Count()
	{
		const char *pchLimit = getenv( m_pchVariable );
		if ( pchLimit && ++m_cCalls == atoi( pchLimit ) )
			raise( SIGKILL );
	}

	const char *m_pchVariable;
	std::atomic< int > m_cCalls = 0;
};

constinit Countdown_t s_writes{ "TAVOK_KILL_AT_WRITE" };
constinit Countdown_t s_changes{ "TAVOK_KILL_AT_CHANGE" };
}  // namespace

// The function gets its linker name by a label, so that it cannot clash with a declaration in a system header.
#define INTERCEPT( countdown, TResult, name, parameters, arguments )                                                             \
	__attribute__( ( visibility( "default" ) ) ) TResult Intercept_##name parameters asm( #name );                               \
	TResult Intercept_##name parameters                                                                                          \
	{                                                                                                                            \
		countdown.Count();                                                                                                       \
		return reinterpret_cast< decltype( &Intercept_##name ) >( dlsym( RTLD_NEXT, #name ) ) arguments;                         \
	}

// clang-format off
INTERCEPT( s_writes, ssize_t, pwrite, ( int fd, const void *pv, size_t cub, long nOffset ), ( fd, pv, cub, nOffset ) )
INTERCEPT( s_writes, ssize_t, pwrite64, ( int fd, const void *pv, size_t cub, off64_t nOffset ), ( fd, pv, cub, nOffset ) )
INTERCEPT( s_changes, int, rename, ( const char *pchFrom, const char *pchTo ), ( pchFrom, pchTo ) )
INTERCEPT( s_changes, int, remove, ( const char *pchPath ), ( pchPath ) )
INTERCEPT( s_changes, int, rmdir, ( const char *pchPath ), ( pchPath ) )
INTERCEPT( s_changes, int, unlink, ( const char *pchPath ), ( pchPath ) )
INTERCEPT( s_changes, int, unlinkat, ( int fdFolder, const char *pchPath, int nFlags ), ( fdFolder, pchPath, nFlags ) )
// clang-format on

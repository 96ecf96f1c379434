/*
 * Diverts the process's spew into one mutex-guarded string, which Take hands out and empties,
 * until the destructor puts the former output function back.
 */
#include "tests/support/spewcapture.h"

#include <mutex>
#include <utility>

static std::mutex s_mutex;
static std::string s_strSaid;

CSpewCapture::CSpewCapture() : m_pfnBefore( GetSpewOutputFunc() )
{
	Take();
	// A lambda without captures converts to the plain function pointer needed here, so the text
	// and its lock are statics.
	SpewOutputFunc( []( int, const char *pchText ) {
		std::lock_guard lock( s_mutex );
		s_strSaid += pchText;
	} );
}

CSpewCapture::~CSpewCapture()
{
	SpewOutputFunc( m_pfnBefore );
}

std::string CSpewCapture::Take()
{
	std::lock_guard lock( s_mutex );
	return std::exchange( s_strSaid, std::string() );
}

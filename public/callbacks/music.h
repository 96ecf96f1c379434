#pragma once

// Callback records of the music player. They go to the user interface. The handle is that of the song that was started
// last, or -1 if none has been.

#include "public/callbacks/callback.h"

template < int iCallback >
struct SongCallback_t
{
	static constexpr int k_iCallback = iCallback;
	uint32 m_hSong = 0;
};

using SongStarted_t = SongCallback_t< 2401 >;
using SongStopped_t = SongCallback_t< 2402 >;
using SongPaused_t = SongCallback_t< 2403 >;
using SongResumed_t = SongCallback_t< 2404 >;
static_assert( sizeof( SongStarted_t ) == 4 );

#pragma once

#include <sched.h>
#include <stdexcept>
#include <sys/mount.h>

// Gives this process and its later children an empty /dev/shm that no other process sees. Call it before any thread.
inline void UsePrivateSharedMemory()
{
	if ( unshare( CLONE_NEWNS ) != 0 || mount( "none", "/", NULL, MS_REC | MS_PRIVATE, NULL ) != 0 ||
		mount( "tmpfs", "/dev/shm", "tmpfs", 0, NULL ) != 0 )
		throw std::runtime_error( "cannot mount a private /dev/shm: the tests must run as root" );
}

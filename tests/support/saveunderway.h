#pragma once

#include "core1/folderlock.h"
#include "tests/support/bytes.h"

#include <optional>
#include <stdexcept>
#include <string>
#include <sys/inotify.h>
#include <thread>

// Another process that is about to save a file, and has locked its folder. It writes the text when somebody opens the folder, as
// one does who wants the lock, and then lets go.
class CSaveUnderWay
{
public:
	CSaveUnderWay( const std::string &strPath, const std::string &strText )
		: m_lock( strPath.c_str() ), m_watch( inotify_init1( IN_CLOEXEC ) )
	{
		if ( inotify_add_watch( m_watch.Get(), strPath.substr( 0, strPath.rfind( '/' ) ).c_str(), IN_OPEN ) < 0 )
			throw std::runtime_error( "no watch on the folder of " + strPath );
		m_thread = std::jthread( [=, this] {
			char rgchEvent[4096];
			std::ignore = read( m_watch.Get(), rgchEvent, sizeof( rgchEvent ) );
			WriteWholeFile( strPath, strText );
			m_lock.reset();
		} );
	}

private:
	std::optional< CFolderLock > m_lock;
	CFileDescriptor m_watch;
	std::jthread m_thread;
};

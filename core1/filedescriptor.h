#pragma once

#include <unistd.h>
#include <utility>

// Owns a descriptor, or the -1 of a call that failed.
class CFileDescriptor
{
public:
	explicit CFileDescriptor( int fd ) : m_fd( fd ) {}
	~CFileDescriptor() { BClose(); }
	CFileDescriptor( const CFileDescriptor & ) = delete;
	CFileDescriptor &operator=( const CFileDescriptor & ) = delete;

	bool BIsOpen() const { return m_fd >= 0; }
	int Get() const { return m_fd; }

	// A writer must ask: some file systems tell of a failed write only here.
	bool BClose() { return BIsOpen() && close( std::exchange( m_fd, -1 ) ) == 0; }

private:
	int m_fd;
};

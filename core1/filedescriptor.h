#pragma once

#include <unistd.h>
#include <utility>

// Owns a file descriptor and closes it at the end. The descriptor may be -1, so the result of open() can be passed directly.
class CFileDescriptor
{
public:
	explicit CFileDescriptor( int fd ) : m_fd( fd ) {}
	~CFileDescriptor() { BClose(); }
	CFileDescriptor( const CFileDescriptor & ) = delete;
	CFileDescriptor &operator=( const CFileDescriptor & ) = delete;

	bool BIsOpen() const { return m_fd >= 0; }
	int Get() const { return m_fd; }

	// Returns false if closing fails. Check the result after writing, because some file systems report a failed write only here.
	bool BClose() { return BIsOpen() && close( std::exchange( m_fd, -1 ) ) == 0; }

private:
	int m_fd;
};

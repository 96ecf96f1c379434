#pragma once

#include <gtest/gtest.h>
#include <linux/capability.h>
#include <sys/syscall.h>
#include <unistd.h>

// While it stands, permissions bind this thread even when it is root's. Threads that it starts meanwhile stay bound.
class CWithoutPrivileges
{
public:
	CWithoutPrivileges()
	{
		EXPECT_EQ( syscall( SYS_capget, &m_header, m_rgBefore ), 0 );
		__user_cap_data_struct rgNone[] = { m_rgBefore[0], m_rgBefore[1] };
		rgNone[0].effective = rgNone[1].effective = 0;
		EXPECT_EQ( syscall( SYS_capset, &m_header, rgNone ), 0 );
	}
	~CWithoutPrivileges() { syscall( SYS_capset, &m_header, m_rgBefore ); }

private:
	__user_cap_header_struct m_header = { _LINUX_CAPABILITY_VERSION_3, 0 };
	__user_cap_data_struct m_rgBefore[2] = {};
};

#pragma once

#include "common/jobs/workthreadpool.h"

// Ends the sleep of the server's thread. There is one, and it stays open to the end of the process, because a pool thread
// may be inside Signal while the server's thread ends. Signal never waits.
class CWorkThreadPoolSignal final : public IWorkThreadPoolSignal
{
public:
	static CWorkThreadPoolSignal &Get();

	void Signal() override;

	// Readable from Signal until Clear. The sleeper looks for work after it has called Clear, never before.
	int GetDescriptor() const { return m_fd; }
	void Clear();

private:
	CWorkThreadPoolSignal();

	const int m_fd;
	std::atomic< bool > m_bSignalled = false;
};

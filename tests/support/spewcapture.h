#pragma once

#include "core0/dbg.h"

#include <string>

// Collects what the system says, on any thread, while it stands: a test that provokes a report takes it
// from here, and one that expects none finds the text empty. One at a time.
class CSpewCapture
{
public:
	CSpewCapture();
	~CSpewCapture();
	CSpewCapture( const CSpewCapture & ) = delete;
	CSpewCapture &operator=( const CSpewCapture & ) = delete;

	// What was said since the last call.
	std::string Take();

private:
	SpewOutputFunc_t m_pfnBefore;
};

#pragma once

#include "core0/dbg.h"

#include <mutex>
#include <string>
#include <utility>

// Collects what the system says while it stands, in place of the console: a test that provokes a report
// takes it from here, and one that expects none finds the text empty.
class CSpewCapture
{
public:
	CSpewCapture()
	{
		Text().clear();
		SpewOutputFunc( []( int, const char *pchText ) {
			std::lock_guard lock( Mutex() );
			Text() += pchText;
		} );
	}
	~CSpewCapture() { SpewOutputFunc( NULL ); }
	CSpewCapture( const CSpewCapture & ) = delete;
	CSpewCapture &operator=( const CSpewCapture & ) = delete;

	// What was said since the last call.
	std::string Take()
	{
		std::lock_guard lock( Mutex() );
		return std::exchange( Text(), std::string() );
	}

private:
	static std::string &Text()
	{
		static std::string s_str;
		return s_str;
	}
	static std::mutex &Mutex()
	{
		static std::mutex s_mutex;
		return s_mutex;
	}
};

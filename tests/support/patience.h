#pragma once

// How long a test waits for another thread or process before it fails.

#include <chrono>
#include <functional>
#include <thread>

inline constexpr unsigned k_cMillisecondsPatience = 60000;

// Polls until the condition holds; false if it never does.
[[nodiscard]] inline bool BEventually( const std::function< bool() > &fnCondition )
{
	const auto deadline = std::chrono::steady_clock::now() + std::chrono::milliseconds( k_cMillisecondsPatience );
	while ( !fnCondition() )
	{
		if ( std::chrono::steady_clock::now() > deadline )
			return false;
		std::this_thread::sleep_for( std::chrono::milliseconds( 1 ) );
	}
	return true;
}

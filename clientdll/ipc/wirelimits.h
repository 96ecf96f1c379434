#pragma once

#include "common/ipc/framereader.h"

// The largest out-buffer of a call. A proxy offers no more, whatever the caller's buffer holds, and a dispatcher refuses a
// call that asks for more. It cannot be smaller: an HTTP body of this size is fetched in one piece.
inline constexpr int32 k_cubMaxOutBuffer = k_cubLongestFrame - 64 * 1024;

// Room that is reserved behind a large array or buffer, so that the few values after it do not make its block double.
inline constexpr int32 k_cubAfterBulk = 256;

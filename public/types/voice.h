#pragma once

// What the voice methods of a user return.

#include "core0/platform.h"

enum EVoiceResult : uint32
{
	k_EVoiceResultOK = 0,
	k_EVoiceResultNotInitialized = 1,  // there is no voice engine, no voice system, or no decoder for a record
	k_EVoiceResultNotRecording = 2,
	k_EVoiceResultNoData = 3,  // ask again in the next frame
	k_EVoiceResultBufferTooSmall = 4,
	k_EVoiceResultDataCorrupted = 5,
	k_EVoiceResultRestricted = 6,  // the service does not let this user chat
	k_EVoiceResultUnsupportedCodec = 7,
};

#pragma once

// What the interface for messages between a game and its own servers returns.

#include "core0/platform.h"

enum EGCResult : uint32
{
	k_EGCResultOK = 0,
	k_EGCResultNoMessage = 1,
	k_EGCResultBufferTooSmall = 2,  // the message stays; IsMessageAvailable tells its size
	k_EGCResultNotLoggedOn = 3,
	k_EGCResultInvalidMessage = 4,  // no app, or no bytes
};

#pragma once

#include "core0/platform.h"

// The type of a message. A variable can have any value that a peer sends, but never contains the bit that marks a packet's
// protobuf form.
enum EMsg : uint32
{
#define MSG( eName, nId, nFlags, serverType ) eName = nId,
#include "common/messages/emsg_table.inc"
#undef MSG

	// These have no row in the registry: logs call them "Unknown", and their sends are not counted.
	k_EMsgInvalid = 0,
	k_EMsgMulti = 1,
	k_EMsgJobKeepAlive = 123,
	k_EMsgClientFavoritesList = 786,
	k_EMsgChannelEncryptResult = 1305,
	k_EMsgClientRequestAuthList = 5431,
	k_EMsgClientUCMPublishedFileDeleted = 7368,
};

#pragma once

#include "core0/platform.h"

// What a message is. It can hold any number that a peer sends, and never holds the bit that marks a packet's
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

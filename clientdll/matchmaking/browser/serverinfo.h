#pragma once

// What a game server says about itself in reply to a details query.

#include "public/types/serverbrowser.h"

class CMsgBuffer;

// A reply describes a game server, a spectator relay, both or neither: the ports tell which.
struct serverinfo_t
{
	// Reads a reply of either format. One that ends early is taken too: its missing strings are empty and its missing
	// numbers -1. Returns false for any other message, and for the replies of two games that the browser hides.
	[[nodiscard]] bool BRead( CMsgBuffer &msg );

	// Copies all but the query address, the ping and the version into a game's record, as the game server or as the relay.
	void CopyTo( serveritem_t &item, bool bSpectator ) const;

	int32 m_nProtocolVersion = 0;
	char m_szServerName[256] = {};
	char m_szSpectatorName[256] = {};
	char m_szMap[256] = {};
	char m_szGameDir[256] = {};  // in lower case
	char m_szGameDescription[256] = {};
	int32 m_cPlayers = 0;
	int32 m_cMaxPlayers = 0;
	int32 m_cBots = 0;
	char m_chServerType = 0;
	bool m_bPassword = false;
	bool m_bSecure = false;
	AppId_t m_nAppID = 0;
	char m_szVersion[128] = {};
	char m_szTags[128] = {};
	uint16 m_usGamePort = 0;
	uint16 m_usSpectatorPort = 0;
	CTavokID m_tavokID;
};

// "1.0.2.3" gives 1023. NULL and a string of more than 31 characters give 0.
int32 ParseServerVersion( const char *pchVersion );

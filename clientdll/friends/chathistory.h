#pragma once

#include "core1/utlqueue.h"
#include "public/core1/utlvector.h"
#include "public/types/friends.h"

// The entries of one conversation or chat room, oldest first. An entry's position is its chat id, so the ids shift
// when old entries are dropped.
class CChatHistory
{
public:
	static constexpr int k_cubMaxPayloads = 1024 * 1024;

	int Count() const { return m_queueEntries.Count(); }
	bool BHasEntry( int iChatID ) const { return iChatID >= 0 && iChatID < Count(); }

	// Appends an entry, then drops the oldest ones until the payloads fit the limit. Returns the new entry's chat id, or
	// -1 if it exceeds the limit by itself.
	int Add( EChatEntryType eType, CTavokID tavokIDSender, const void *pvData, int cubData );

	// Copies as much of an existing entry's payload as fits, and returns that size. The last two arguments may be NULL.
	int Read( int iChatID, void *pvData, int cubData, EChatEntryType *peType, CTavokID *pTavokIDSender ) const;

	void Clear() { *this = {}; }
	void Validate( CValidator &validator, const char *pchName ) { m_queueEntries.Validate( validator, pchName ); }

private:
	struct ClChatMsg_t
	{
		void Validate( CValidator &validator, const char *pchName ) { m_vecChatMsg.Validate( validator, pchName ); }

		EChatEntryType m_eChatEntryType;
		CTavokID m_tavokIDSender;
		CUtlVector< uint8 > m_vecChatMsg;
	};

	CUtlQueue< ClChatMsg_t > m_queueEntries;
	int64 m_cubPayloads = 0;
};

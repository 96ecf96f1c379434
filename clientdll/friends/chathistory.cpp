#include "clientdll/friends/chathistory.h"

#include <algorithm>

int CChatHistory::Add( EChatEntryType eType, CTavokID tavokIDSender, const void *pvData, int cubData )
{
	ClChatMsg_t entry{ eType, tavokIDSender, {} };
	if ( pvData && cubData > 0 )
		entry.m_vecChatMsg.AddCountToTail( cubData, static_cast< const uint8 * >( pvData ) );
	m_cubPayloads += entry.m_vecChatMsg.Count();
	m_queueEntries.AddToTail( std::move( entry ) );

	while ( m_cubPayloads > k_cubMaxPayloads )
		m_cubPayloads -= m_queueEntries.PopHead().m_vecChatMsg.Count();
	return Count() - 1;
}

int CChatHistory::Read( int iChatID, void *pvData, int cubData, EChatEntryType *peType, CTavokID *pTavokIDSender ) const
{
	// The queue's indices are sequence numbers of 31 bits.
	const ClChatMsg_t &entry = m_queueEntries.Element( ( uint32( m_queueEntries.Head() ) + iChatID ) & INT32_MAX );
	if ( peType )
		*peType = entry.m_eChatEntryType;
	if ( pTavokIDSender )
		*pTavokIDSender = entry.m_tavokIDSender;

	const int cubCopied = std::clamp( cubData, 0, entry.m_vecChatMsg.Count() );
	std::copy_n( entry.m_vecChatMsg.Base(), cubCopied, static_cast< uint8 * >( pvData ) );
	return cubCopied;
}

// Messages between the user and one other user.

#include "clientdll/friends/userfriends.internal.h"
#include "common/messages/msgprotobuf.h"
#include "tavokmessages_clientserver.pb.h"

// Returns NULL for an unknown user.
Conversation_t *CUserFriends::FindConversation( CTavokID tavokID )
{
	const ClFriend_t *pFriend = GetClFriendByTavokID( tavokID );
	return pFriend ? &m_state.m_mapConversations.FindOrInsert( pFriend->m_TavokID ) : NULL;
}

int32 CUserFriends::GetChatMessagesCount( CTavokID tavokID )
{
	const Conversation_t *pConversation = !BChatRestricted() && tavokID.IsValid() ? FindConversation( tavokID ) : NULL;
	return pConversation ? pConversation->m_history.Count() : 0;
}

int32 CUserFriends::GetChatMessage(
	CTavokID tavokID, int32 iChatID, void *pvData, int32 cubData, EChatEntryType *peType, CTavokID *pTavokIDChatter )
{
	if ( peType )
		*peType = k_EChatEntryTypeInvalid;
	const Conversation_t *pConversation = BChatRestricted() ? NULL : FindConversation( tavokID );
	if ( !pConversation || !pConversation->m_history.BHasEntry( iChatID ) )
		return 0;
	return pConversation->m_history.Read( iChatID, pvData, cubData, peType, pTavokIDChatter );
}

int32 CUserFriends::GetFriendMessage( CTavokID tavokID, int32 iChatID, void *pvData, int32 cubData, EChatEntryType *peType )
{
	return GetChatMessage( tavokID, iChatID, pvData, cubData, peType, NULL );
}

void CUserFriends::ClearChatHistory( CTavokID tavokID )
{
	if ( Conversation_t *pConversation = FindConversation( tavokID ) )
		pConversation->m_history.Clear();
}

bool CUserFriends::SendMsgToFriend( CTavokID tavokID, EChatEntryType eType, const void *pvData, int32 cubData )
{
	if ( !m_pUser->BLoggedOn() || !BPassFriendsActionGate() || BChatRestricted() )
		return false;
	EchoFriendMessage( tavokID, eType, pvData, cubData );

	CProtoBufMsg< CMsgClientFriendMsg > msg( k_EMsgClientFriendMsg );
	msg.Body().set_tavokid( tavokID.ToUint64() );
	msg.Body().set_chat_entry_type( eType );
	msg.Body().set_message( pvData ? pvData : "", pvData ? cubData : 0 );
	m_pUser->GetCMInterface().BSendProtoBufMsg( msg );
	return true;
}

bool CUserFriends::ReplyToFriendMessage( CTavokID tavokID, const char *pchText )
{
	return pchText && SendMsgToFriend( tavokID, k_EChatEntryTypeChatMsg, pchText, Q_strlen( pchText ) + 1 );
}

void CUserFriends::EchoFriendMessage( CTavokID tavokID, EChatEntryType eType, const void *pvData, int cubData )
{
	Conversation_t *pConversation = BIsStoredBySender( eType ) && !BChatRestricted() ? FindConversation( tavokID ) : NULL;
	if ( !pConversation )
		return;

	FriendChatMsg_t callback{ tavokID, m_pUser->GetTavokID(), uint8( eType ) };
	callback.m_iChatID = pConversation->m_history.Add( eType, m_pUser->GetTavokID(), pvData, cubData );
	m_pUser->PostCallbackToUI( callback );
}

void CUserFriends::OnFriendMessage(
	CTavokID tavokID, EChatEntryType eType, bool bLimitedAccount, const void *pvData, int cubData )
{
	if ( BChatRestricted() )
		return;

	Conversation_t *pConversation = FindConversation( tavokID );
	FriendChatMsg_t callback{ tavokID, tavokID, uint8( eType ), bLimitedAccount };
	callback.m_iChatID = pConversation ? pConversation->m_history.Add( eType, tavokID, pvData, cubData ) : -1;

	callback.m_bNoGameListens = !m_chatRooms.RelayFriendMessage( tavokID, callback.m_iChatID );
	m_pUser->PostCallbackToUI( callback );
}

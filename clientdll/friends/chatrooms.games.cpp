// How a game takes part in the chat room of a clan, and hears of messages from friends.

#include "clientdll/friends/ingamechat.h"
#include "clientdll/friends/userfriends.internal.h"

CInGameChat *CChatRooms::GetOrCreateInGameChat()
{
	const AppId_t nAppID = GetCallingApp();
	if ( nAppID == k_uAppIdInvalid )
		return NULL;

	std::unique_ptr< CInGameChat > &pInGameChat = m_mapAppToInGameChat.FindOrInsert( nAppID );
	if ( !pInGameChat )
		pInGameChat = std::make_unique< CInGameChat >( &m_user );
	pInGameChat->AddReferencingPipe( GetCallingPipe() );
	return pInGameChat.get();
}

static void WarnOfUnknownRoom( const char *pchMethod, CTavokID tavokIDChat )
{
	WarnGame( "%s( %s ) called with unknown chat room\n", pchMethod, tavokIDChat.FormatText() );
}

// Returns NULL if the caller is no game, or the user is not in the room.
ClChatRoom_t *CChatRooms::GetClanChatRoomForGame( const char *pchMethod, CTavokID tavokIDClan )
{
	if ( !GetOrCreateInGameChat() )
		return NULL;

	const CTavokID tavokIDChat = CTavokID::MakeClanChatID( tavokIDClan );
	ClChatRoom_t *pRoom = GetClChatRoomByTavokID( tavokIDChat );
	if ( !pRoom )
		WarnOfUnknownRoom( pchMethod, tavokIDChat );
	return pRoom;
}

void CChatRooms::NotifyInGameChatsOfJoin( ClChatRoom_t *pRoom )
{
	for ( const auto &[nAppID, pInGameChat] : m_mapAppToInGameChat )
		pInGameChat->OnRoomJoined( pRoom );
}

TavokAPICall_t CChatRooms::JoinClanChatRoom( CTavokID tavokIDClan )
{
	CInGameChat *pInGameChat = GetOrCreateInGameChat();
	return pInGameChat ? pInGameChat->JoinClanChatRoom( CTavokID::MakeClanChatID( tavokIDClan ) ) : k_uAPICallInvalid;
}

bool CChatRooms::LeaveClanChatRoom( CTavokID tavokIDClan )
{
	CInGameChat *pInGameChat = GetOrCreateInGameChat();
	ClChatRoom_t *pRoom = GetClanChatRoomForGame( "LeaveClanChatRoom", tavokIDClan );
	if ( !pRoom )
		return pInGameChat == NULL;
	pInGameChat->LeaveClanChatRoom( pRoom );
	return true;
}

int32 CChatRooms::GetClanChatMemberCount( CTavokID tavokIDClan )
{
	return m_friends.GetFriendCountFromSource( CTavokID::MakeClanChatID( tavokIDClan ) );
}

CTavokID CChatRooms::GetChatMemberByIndex( CTavokID tavokIDClan, int32 iMember )
{
	return m_friends.GetFriendFromSourceByIndex( CTavokID::MakeClanChatID( tavokIDClan ), iMember );
}

bool CChatRooms::SendClanChatMessage( CTavokID tavokIDClan, const char *pchText )
{
	const ClChatRoom_t *pRoom = GetClanChatRoomForGame( "SendClanChatMessage", tavokIDClan );
	if ( !pRoom || !pchText )
		return false;
	if ( pRoom->m_cInGameUses > 0 )
		return SendChatMsg( pRoom->m_TavokID, k_EChatEntryTypeChatMsg, pchText, Q_strlen( pchText ) + 1 );

	WarnOfUnknownRoom( "SendClanChatMessage", pRoom->m_TavokID );
	return false;
}

int32 CChatRooms::GetClanChatMessage(
	CTavokID tavokIDClan, int32 iChatID, void *pvData, int32 cubData, EChatEntryType *peType, CTavokID *pTavokIDSender )
{
	const ClChatRoom_t *pRoom = GetClanChatRoomForGame( "GetClanChatMessage", tavokIDClan );
	return pRoom ? GetChatRoomEntry( pRoom->m_TavokID, iChatID, pTavokIDSender, pvData, cubData, peType ) : 0;
}

bool CChatRooms::IsClanChatAdmin( CTavokID tavokIDClan, CTavokID tavokID )
{
	constexpr uint32 k_unDetailsOfAdmins = 0x1 | 0x2 | 0x10;

	const ClChatRoom_t *pRoom = GetClanChatRoomForGame( "IsClanChatAdmin", tavokIDClan );
	if ( !pRoom )
		return false;
	const ClChatMember_t *pMember = pRoom->m_mapChatMembers.FindElement( tavokID );
	if ( !pMember )
		WarnGame( "IsClanChatAdmin( %s ) called with unknown user room\n", tavokID.FormatText() );
	return pMember && pMember->m_unDetails & k_unDetailsOfAdmins;
}

bool CChatRooms::IsClanChatWindowOpenInTavok( CTavokID tavokIDClan )
{
	const ClChatRoom_t *pRoom = GetClanChatRoomForGame( "IsClanChatWindowOpenInTavok", tavokIDClan );
	return pRoom && pRoom->m_bWindowOpen;
}

bool CChatRooms::OpenClanChatWindowInTavok( CTavokID tavokIDClan )
{
	const ClChatRoom_t *pRoom = GetClanChatRoomForGame( "OpenClanChatWindowInTavok", tavokIDClan );
	if ( !pRoom )
		return false;
	if ( !pRoom->m_bWindowOpen )
		JoinChatRoom( pRoom->m_TavokID );
	return true;
}

bool CChatRooms::CloseClanChatWindowInTavok( CTavokID tavokIDClan )
{
	const ClChatRoom_t *pRoom = GetClanChatRoomForGame( "CloseClanChatWindowInTavok", tavokIDClan );
	if ( !pRoom )
		return false;
	if ( pRoom->m_bWindowOpen )
		LeaveChatRoom( pRoom->m_TavokID );
	return true;
}

bool CChatRooms::SetListenForFriendsMessages( bool bListen )
{
	if ( CInGameChat *pInGameChat = GetOrCreateInGameChat() )
		pInGameChat->SetListenForFriendsMessages( bListen );
	return true;
}

bool CChatRooms::RelayFriendMessage( CTavokID tavokIDFriend, int iChatID )
{
	bool bRelayed = false;
	for ( const auto &[nAppID, pInGameChat] : m_mapAppToInGameChat )
		bRelayed |= pInGameChat->RelayFriendMessage( tavokIDFriend, iChatID );
	return bRelayed;
}

void CChatRooms::OnPipeReleased( HTavokPipe hPipe )
{
	for ( int i : m_mapAppToInGameChat.Indices() )
	{
		if ( m_mapAppToInGameChat.Element( i )->RemoveReferencingPipe( hPipe ) == 0 )
			m_mapAppToInGameChat.RemoveAt( i );
	}
}

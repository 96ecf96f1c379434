#include "clientdll/friends/friendsstate.h"

#include "core1/validateptr.h"

void FriendsState_t::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "FriendsState_t", this, pchName );
	ValidateObj( m_sPersonaName );
	ValidateObj( m_sFacebookName );
	ValidateObj( m_mapFriends );
	ValidateObj( m_mapClans );
	ValidateObj( m_vecClClans );
	ValidateObj( m_mapClFriendSources );
	ValidateObj( m_groups );
	ValidateObj( m_vecTavokIDInvites );
	ValidateObj( m_treeTavokIDInvitesPosted );
	ValidateObj( m_mapConversations );
	ValidateObj( m_mapPlayerNicknames );
	ValidateObj( m_mapPersonaFeedSubscriptions );
	ValidateObj( m_mapEvents );
	ValidateObj( m_vecPClChatRooms );
	ValidateObj( m_mapNameHistories );
	ValidateObj( m_mapPersonaHistoryInFlight );
	ValidateObj( m_mapCoplayEvents );
	ValidateObj( m_MapFriendsWhoPlayGames );

	for ( auto &[tavokID, pFriend] : m_mapFriends )
		ValidatePtr( pFriend );
	for ( ClClan_t *pClan : m_vecClClans )
		ValidatePtr( pClan );
	for ( auto &pRoom : m_vecPClChatRooms )
		ValidatePtr( pRoom );
}

#include "clientdll/friends/friendsstate.h"

#include "core1/validate.h"

void FriendsState_t::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "FriendsState_t", this, pchName );
	ValidateOwned( m_sPersonaName, m_sFacebookName, m_mapFriends, m_mapClans, m_vecClClans, m_mapClFriendSources,
		m_vecTavokIDInvites, m_treeTavokIDInvitesPosted, m_mapConversations, m_mapPersonaFeedSubscriptions, m_mapEvents,
		m_mapNameHistories, m_mapPersonaHistoryInFlight, m_mapCoplayEvents, m_MapFriendsWhoPlayGames );

	for ( auto &[tavokID, pFriend] : m_mapFriends )
		ValidateOwned( pFriend );
	for ( ClClan_t *pClan : m_vecClClans )
		ValidateOwned( pClan );
}

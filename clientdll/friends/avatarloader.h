#pragma once

// The pictures of users and clans, as handles of the engine's image cache.
//
//	SetClFriendAvatar( pFriend, hash ) ─ the cache downloads the small and the medium picture ─ PersonaStateChange_t
//	GetLargeFriendAvatar( tavokID )    ─ returns -1 at first, and the handle after AvatarImageLoaded_t
//
// The handles stand in the Avatar_t of each record (friendrecords.h). Until a new picture has arrived, the former one is shown.
//
// Many users have the same picture, and the cache calls back only the first who asked for it. So each loader notes who waits
// for which handle, and one callback serves the waiters of every user of the engine.

#include "clientdll/friends/friendrecords.h"
#include "clientdll/user/base/userpart.h"
#include "common/jobs/scheduledfunction.h"
#include "core1/utlqueue.h"

class CUser;
class CUserFriends;
enum EAvatarSize : int32;

class CAvatarLoader final : public CUserPart
{
public:
	CAvatarLoader( CUser &user, CUserFriends &friends );

	// These serve IClientFriends. They take the id of a user or a clan.
	int32 GetSmallFriendAvatar( CTavokID tavokID );
	int32 GetMediumFriendAvatar( CTavokID tavokID );
	int32 GetLargeFriendAvatar( CTavokID tavokID );

	// These take a new hash and fetch the small and medium pictures. They return true if the small one is at hand.
	bool SetClFriendAvatar( ClFriend_t *pFriend, const AvatarHash_t &hash );
	bool SetClClanAvatar( ClClan_t *pClan, const AvatarHash_t &hash );

	// The last known hash is kept in the local settings. A record without one gets the blank picture.
	void StoreAvatarHash( CTavokID tavokID, const AvatarHash_t &hash );
	void LoadStoredAvatar( ClFriend_t *pFriend );

	void Validate( CValidator &validator, const char *pchName );

private:
	// Who waits for a picture that is being downloaded.
	struct AvatarWaiter_t
	{
		auto operator<=>( const AvatarWaiter_t & ) const = default;

		CTavokID m_tavokID;
		EAvatarSize m_eSize;
	};

	void OnAccountChanged( CTavokID tavokIDFormer ) override;

	static void OnAvatarDownloadEnded( void *, uint64, uint64, int iImage, bool bSuccess );
	int GetFriendAvatar( CTavokID tavokID, EAvatarSize eSize );
	bool BSetAvatar( CTavokID tavokID, Avatar_t &avatar, const AvatarHash_t &hash );
	int FindOrRequestAvatar( CTavokID tavokID, const AvatarHash_t &hash, EAvatarSize eSize );
	void AwaitAvatar( AvatarWaiter_t waiter, const AvatarHash_t &hash, int iImage );
	void StartPostponedAvatarDownloads();
	Avatar_t *FindAvatarRecord( CTavokID tavokID );
	void ServeAvatarWaiters( int iImage, bool bSuccess );
	void OnFriendAvatarImageLoaded( ClFriend_t *pFriend, int iImage, EAvatarSize eSize );
	void OnClanAvatarImageLoaded( ClClan_t *pClan, int iImage, EAvatarSize eSize );
	bool BTakeArrivedAvatar( CTavokID tavokID, Avatar_t &avatar, int iImage, EAvatarSize eSize );
	void PostAvatarImageLoaded( CTavokID tavokID, int iImage );

	CUser &m_user;
	CUserFriends &m_friends;
	CUtlMap< int, CUtlRBTree< AvatarWaiter_t > > m_mapAvatarWaiters;  // by image handle
	CUtlQueue< AvatarWaiter_t > m_queuePostponedAvatars;              // whose downloads start in later frames
	int m_cAvatarDownloadsStarted = 0;                                // in this frame
	CScheduledFunction< CAvatarLoader > m_AvatarDownloadTimer{ this, &CAvatarLoader::StartPostponedAvatarDownloads };
};

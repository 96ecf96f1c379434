#include "clientdll/friends/avatarloader.h"

#include "clientdll/friends/userfriends.internal.h"
#include "clientdll/web/cdncache.h"
#include "common/settings/weburls.h"
#include "core1/validate.h"

namespace
{
constexpr char k_szDefaultAvatarHash[] = "fef49e7fa7e1997310d705b2a6158ff8dc1cdfeb";

// A list of 2,000 friends needs 4,000 pictures. Starting them all at once would stall the main loop.
constexpr int k_cMaxDownloadsStartedPerFrame = 100;
constexpr int64 k_cMicroSecUntilNextFrame = 1000;

// A clan's large picture comes from the community site, and not from the paths of the other pictures.
bool BIsLargeClanAvatar( CTavokID tavokID, EAvatarSize eSize )
{
	return tavokID.BClanAccount() && eSize == k_EAvatarSizeFull;
}

CUtlString BuildLargeClanAvatarURL( CTavokID tavokIDClan, const AvatarHash_t &hash )
{
	CUtlString strHash = k_szDefaultAvatarHash;
	if ( hash != AvatarHash_t() )
		strHash.BinaryToHex( false, hash.data(), hash.size() );

	CUtlString strURL;
	GetCommunityCDNBaseURL( tavokIDClan.GetEUniverse(), &strURL );
	strURL.AppendFormat( "gid/%llu/clientavatar/.jpg?size=184&avatar=%s", tavokIDClan.ToUint64(), strHash.Get() );
	return strURL;
}

// Returns the picture's handle, or 0 if nobody has requested it.
int FindAvatar( CTavokID tavokID, const AvatarHash_t &hash, EAvatarSize eSize )
{
	CCDNCache &cache = GTavokEngine().GetCDNCache();
	if ( BIsLargeClanAvatar( tavokID, eSize ) )
		return cache.FindImage( k_ECDNRequestTypeAbsoluteURL, BuildLargeClanAvatarURL( tavokID, hash ) );
	return cache.FindAvatarImage( hash.data(), eSize );
}

// A picture whose download has failed does not replace another picture. It does replace 0, because every message about a user or
// clan whose handle is 0 sets the picture again and writes the settings.
void ReplaceAvatar( int &iStored, int iImage )
{
	uint32 nWidth, nHeight;
	if ( iStored == 0 || GTavokEngine().GetCDNCache().GetImageSize( iImage, &nWidth, &nHeight ) )
		iStored = iImage;
}
}  // namespace

CAvatarLoader::CAvatarLoader( CUser &user, CUserFriends &friends ) : CUserPart( user ), m_user( user ), m_friends( friends ) {}

void CAvatarLoader::OnAccountChanged( CTavokID )
{
	m_mapAvatarWaiters.RemoveAll();
	m_queuePostponedAvatars.RemoveAll();
}

int32 CAvatarLoader::GetSmallFriendAvatar( CTavokID tavokID )
{
	return GetFriendAvatar( tavokID, k_EAvatarSizeSmall );
}

int32 CAvatarLoader::GetMediumFriendAvatar( CTavokID tavokID )
{
	return GetFriendAvatar( tavokID, k_EAvatarSizeMedium );
}

int32 CAvatarLoader::GetLargeFriendAvatar( CTavokID tavokID )
{
	return GetFriendAvatar( tavokID, k_EAvatarSizeFull );
}

int CAvatarLoader::GetFriendAvatar( CTavokID tavokID, EAvatarSize eSize )
{
	if ( m_friends.BChatRestricted() )
		return GTavokEngine().GetCDNCache().FindAvatarImage( AvatarHash_t().data(), eSize );

	Avatar_t *pAvatar = NULL;
	if ( tavokID.BClanAccount() )
		pAvatar = FindAvatarRecord( tavokID );
	else if ( !tavokID.BIndividualAccount() )
		WarnGame( "GetFriendAvatar() called with bad tavokID %s\n", tavokID.FormatText() );
	else if ( ClFriend_t *pFriend = m_friends.GetClFriendByTavokID( tavokID ) )
	{
		pAvatar = &pFriend->m_avatar;
		tavokID = pFriend->m_TavokID;
	}

	if ( !pAvatar )
		return 0;
	if ( eSize != k_EAvatarSizeFull )
		return eSize == k_EAvatarSizeMedium ? pAvatar->m_iAvatarMedium : pAvatar->m_iAvatarSmall;

	if ( pAvatar->m_iAvatarLarge == Avatar_t::k_iImageNotLoaded )
	{
		if ( int iImage = FindOrRequestAvatar( tavokID, pAvatar->m_shaAvatarHash, eSize ) )
			pAvatar->m_iAvatarLarge = iImage;
	}
	return pAvatar->m_iAvatarLarge;
}

void CAvatarLoader::StoreAvatarHash( CTavokID tavokID, const AvatarHash_t &hash )
{
	m_user.SetUserConfigBinary( k_EUserConfigSectionFriends, FriendConfigKey( tavokID, "avatar" ), hash.data(), hash.size() );
}

// Gives a new record the user's last known picture, or else the blank one.
void CAvatarLoader::LoadStoredAvatar( ClFriend_t *pFriend )
{
	AvatarHash_t hash = {};
	uint32 cubHash = hash.size();
	const bool bStored = m_user.BGetUserConfigBinary(
		k_EUserConfigSectionFriends, FriendConfigKey( pFriend->m_TavokID, "avatar" ), hash.data(), &cubHash );
	pFriend->m_bAvatarKnown = bStored;
	SetClFriendAvatar( pFriend, bStored ? hash : AvatarHash_t() );
}

bool CAvatarLoader::SetClFriendAvatar( ClFriend_t *pFriend, const AvatarHash_t &hash )
{
	const int iFormer = pFriend->m_avatar.m_iAvatarSmall;
	if ( !BSetAvatar( pFriend->m_TavokID, pFriend->m_avatar, hash ) )
		return false;
	if ( pFriend->m_avatar.m_iAvatarSmall != iFormer )
		pFriend->m_unPersonaChangeFlags |= k_EPersonaChangeAvatar;
	return true;
}

bool CAvatarLoader::SetClClanAvatar( ClClan_t *pClan, const AvatarHash_t &hash )
{
	return BSetAvatar( pClan->m_TavokID, pClan->m_avatar, hash );
}

// Until a new small or medium picture has arrived, the former one is shown. Returns true if the small one is at hand.
bool CAvatarLoader::BSetAvatar( CTavokID tavokID, Avatar_t &avatar, const AvatarHash_t &hash )
{
	if ( BUpdate( avatar.m_shaAvatarHash, hash ) )
		avatar.m_iAvatarLarge = Avatar_t::k_iImageNotLoaded;
	avatar.m_bSettled = false;
	ReplaceAvatar( avatar.m_iAvatarMedium, FindOrRequestAvatar( tavokID, hash, k_EAvatarSizeMedium ) );

	const int iSmall = FindOrRequestAvatar( tavokID, hash, k_EAvatarSizeSmall );
	if ( iSmall == 0 )
		return false;
	ReplaceAvatar( avatar.m_iAvatarSmall, iSmall );
	avatar.m_bSettled = true;
	return true;
}

// Returns the handle of a picture whose download has ended. Otherwise returns 0, and the picture is stored on arrival.
int CAvatarLoader::FindOrRequestAvatar( CTavokID tavokID, const AvatarHash_t &hash, EAvatarSize eSize )
{
	const int iImage = FindAvatar( tavokID, hash, eSize );
	if ( GTavokEngine().GetCDNCache().BImageLoadedOrPending( iImage ) )
		return iImage;

	// A large picture is never postponed, because a caller has just asked for it.
	if ( iImage == 0 && eSize != k_EAvatarSizeFull && m_cAvatarDownloadsStarted >= k_cMaxDownloadsStartedPerFrame )
		m_queuePostponedAvatars.AddToTail( { tavokID, eSize } );
	else
		AwaitAvatar( { tavokID, eSize }, hash, iImage );
	return 0;
}

// iImage is the picture's handle, or 0 if its download has yet to be started.
void CAvatarLoader::AwaitAvatar( AvatarWaiter_t waiter, const AvatarHash_t &hash, int iImage )
{
	CCDNCache &cache = GTavokEngine().GetCDNCache();
	if ( iImage == 0 )
	{
		if ( m_cAvatarDownloadsStarted++ == 0 )
			m_AvatarDownloadTimer.Schedule( k_cMicroSecUntilNextFrame );
		iImage = BIsLargeClanAvatar( waiter.m_tavokID, waiter.m_eSize )
			? cache.RequestImage( k_ECDNRequestTypeAbsoluteURL, BuildLargeClanAvatarURL( waiter.m_tavokID, hash ),
				  OnAvatarDownloadEnded, NULL, 0, 0 )
			: cache.RequestAvatarImage( hash.data(), waiter.m_eSize, OnAvatarDownloadEnded, NULL, 0 );
	}
	m_mapAvatarWaiters.FindOrInsert( iImage ).InsertIfAbsent( waiter );

	// If the download has ended already, the cache will not call back any more.
	uint32 nWidth, nHeight;
	if ( cache.BImageLoadedOrPending( iImage ) )
		ServeAvatarWaiters( iImage, cache.GetImageSize( iImage, &nWidth, &nHeight ) );
}

// Runs in the frame after each one in which a download was started.
void CAvatarLoader::StartPostponedAvatarDownloads()
{
	m_cAvatarDownloadsStarted = 0;
	while ( !m_queuePostponedAvatars.IsEmpty() && m_cAvatarDownloadsStarted < k_cMaxDownloadsStartedPerFrame )
	{
		// The record may have another hash by now, or be gone.
		const AvatarWaiter_t waiter = m_queuePostponedAvatars.PopHead();
		if ( const Avatar_t *pAvatar = FindAvatarRecord( waiter.m_tavokID ) )
		{
			const AvatarHash_t &hash = pAvatar->m_shaAvatarHash;
			AwaitAvatar( waiter, hash, FindAvatar( waiter.m_tavokID, hash, waiter.m_eSize ) );
		}
	}
}

Avatar_t *CAvatarLoader::FindAvatarRecord( CTavokID tavokID )
{
	if ( ClFriend_t *pFriend = m_friends.FindClFriend( tavokID ) )
		return &pFriend->m_avatar;
	ClClan_t *pClan = m_friends.GetClClanByTavokID( tavokID );
	return pClan ? &pClan->m_avatar : NULL;
}

void CAvatarLoader::OnAvatarDownloadEnded( void *, uint64, uint64, int iImage, bool bSuccess )
{
	for ( CBaseUser *pBaseUser : GTavokEngine().GetUsers() )
	{
		if ( CUser *pUser = pBaseUser->GetCUser() )
			pUser->UserFriends().GetAvatars().ServeAvatarWaiters( iImage, bSuccess );
	}
}

void CAvatarLoader::ServeAvatarWaiters( int iImage, bool bSuccess )
{
	auto *pWaiters = m_mapAvatarWaiters.FindElement( iImage );
	if ( !pWaiters )
		return;
	const auto waiters = std::move( *pWaiters );
	m_mapAvatarWaiters.Remove( iImage );

	bool bInviteMayBeReady = false;
	for ( const auto &[tavokID, eSize] : waiters )
	{
		Avatar_t *pAvatar = FindAvatarRecord( tavokID );
		if ( !pAvatar )
			continue;

		// If one size fails, the others are not to be expected. A console account has one picture for all sizes.
		pAvatar->m_bSettled |= !bSuccess || eSize == k_EAvatarSizeSmall || tavokID.GetEAccountType() == k_EAccountTypeConsoleUser;
		bInviteMayBeReady |= m_friends.BInvitePending( tavokID );
		if ( !bSuccess )
			continue;
		if ( ClFriend_t *pFriend = m_friends.FindClFriend( tavokID ) )
			OnFriendAvatarImageLoaded( pFriend, iImage, eSize );
		else
			OnClanAvatarImageLoaded( m_friends.GetClClanByTavokID( tavokID ), iImage, eSize );
	}
	if ( bInviteMayBeReady )
		m_friends.PostOutstandingRequestFriendshipCallbacks();
}

void CAvatarLoader::OnFriendAvatarImageLoaded( ClFriend_t *pFriend, int iImage, EAvatarSize eSize )
{
	Avatar_t &avatar = pFriend->m_avatar;

	// A console account has one picture for all sizes.
	if ( pFriend->m_TavokID.GetEAccountType() == k_EAccountTypeConsoleUser )
	{
		if ( !BUpdate( avatar.m_iAvatarSmall, iImage ) )
			return;
		avatar.m_iAvatarMedium = avatar.m_iAvatarLarge = iImage;
		pFriend->m_unPersonaChangeFlags |= k_EPersonaChangeAvatar;
		PostAvatarImageLoaded( pFriend->m_TavokID, iImage );
		m_friends.PostPersonaStateCallback( pFriend );
	}
	else if ( BTakeArrivedAvatar( pFriend->m_TavokID, avatar, iImage, eSize ) )
	{
		pFriend->m_unPersonaChangeFlags |= k_EPersonaChangeAvatar;
		m_friends.PostPersonaStateCallback( pFriend );
	}
}

void CAvatarLoader::OnClanAvatarImageLoaded( ClClan_t *pClan, int iImage, EAvatarSize eSize )
{
	if ( BTakeArrivedAvatar( pClan->m_TavokID, pClan->m_avatar, iImage, eSize ) )
		m_user.PostCallbackToUI( ClanInfoChanged_t{ .m_tavokIDClan = pClan->m_TavokID, .m_bAvatarChanged = true } );
}

// Stores the picture, and announces a large one. Returns true if the small picture has changed.
bool CAvatarLoader::BTakeArrivedAvatar( CTavokID tavokID, Avatar_t &avatar, int iImage, EAvatarSize eSize )
{
	if ( eSize == k_EAvatarSizeFull )
		PostAvatarImageLoaded( tavokID, iImage );  // even if it is outdated, because a caller waits for it

	// The hash may have changed again while the picture was on its way.
	if ( FindAvatar( tavokID, avatar.m_shaAvatarHash, eSize ) != iImage )
		return false;
	if ( eSize == k_EAvatarSizeSmall )
		return BUpdate( avatar.m_iAvatarSmall, iImage );
	( eSize == k_EAvatarSizeMedium ? avatar.m_iAvatarMedium : avatar.m_iAvatarLarge ) = iImage;
	return false;
}

void CAvatarLoader::PostAvatarImageLoaded( CTavokID tavokID, int iImage )
{
	AvatarImageLoaded_t loaded{ tavokID, iImage };
	GTavokEngine().GetCDNCache().GetImageSize( iImage, &loaded.m_nWidth, &loaded.m_nHeight );
	m_user.PostCallbackToAll( loaded );
}

DEFINE_VALIDATE( CAvatarLoader, m_mapAvatarWaiters, m_queuePostponedAvatars )

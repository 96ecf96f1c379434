// The slots that adapters.tbl marks "by hand", in the order of that table. Those of the Apps family are in
// adapters.apps.cpp. As in every interface, a caller may pass NULL for an out-value.

#include "library/adapters.byhand.h"

#include "clientdll/interfaces/adapter.h"
#include "core0/dbg.h"
#include "core0/strtools.h"
#include "core0/system.h"
#include "interfaces/iclientengine.h"
#include "interfaces/iclientfriends.h"
#include "interfaces/iclientgameserver.h"
#include "interfaces/iclientremotestorage.h"
#include "interfaces/iclientuser.h"
#include "interfaces/iclientuserstats.h"
#include "interfaces/iclientutils.h"

// Games built against an earlier client version have no slot with which to shut the engine down.
static constexpr int k_nFirstClientWithShutdownSlot = 10;

bool ByHand::BReleaseTavokPipe( const HeldInterfaces_t &held, HTavokPipe hPipe )
{
	ReleaseAdaptersOfPipe( hPipe );
	bool bReleased = ClientEngine().BReleaseTavokPipe( hPipe );
	if ( held.m_nVersion < k_nFirstClientWithShutdownSlot )
		ClientEngine().BShutdownIfAllPipesClosed();
	return bReleased;
}

void ByHand::ReleaseUser( const HeldInterfaces_t &, HTavokPipe hPipe, HTavokUser hUser )
{
	ClientEngine().ReleaseUser( hPipe, hUser );
	ReleaseAdaptersOfUser( hUser, hPipe );
}

void ByHand::RefreshTavok2Login( const HeldInterfaces_t & )
{
	Plat_OutputDebugStringRaw( "RefreshTavok2Login removed" );
}

bool ByHand::SendTextMsgToFriend(
	const HeldInterfaces_t &held, CTavokID tavokIDFriend, EChatEntryType eType, const char *pchText )
{
	return held.m_pIClientFriends->SendMsgToFriend( tavokIDFriend, eType, pchText, pchText ? Q_strlen( pchText ) + 1 : 0 );
}

bool ByHand::GetFriendGameAddress( const HeldInterfaces_t &held, CTavokID tavokIDFriend, uint32, uint32 *punIP, uint16 *pusPort )
{
	return GetFriendGamePlayedFields( held, tavokIDFriend, NULL, punIP, pusPort, NULL );
}

bool ByHand::GetFriendGamePlayedNoQueryPort(
	const HeldInterfaces_t &held, CTavokID tavokIDFriend, CGameID *pGameID, uint32 *punIP, uint16 *pusPort )
{
	return GetFriendGamePlayedFields( held, tavokIDFriend, pGameID, punIP, pusPort, NULL );
}

bool ByHand::GetFriendGamePlayedFields(
	const HeldInterfaces_t &held, CTavokID tavokIDFriend, CGameID *pGameID, uint32 *punIP, uint16 *pusPort, uint16 *pusQueryPort )
{
	FriendGamePlayed_t played;
	if ( !held.m_pIClientFriends->GetFriendGamePlayed( tavokIDFriend, &played ) )
		played = {};

	CGameID gameID = played.m_gameID;
	if ( pGameID )
		*pGameID = gameID;
	if ( punIP )
		*punIP = played.m_unGameIP;
	if ( pusPort )
		*pusPort = played.m_usGamePort;
	if ( pusQueryPort )
		*pusQueryPort = played.m_usQueryPort;
	return gameID.IsValid();
}

int32 ByHand::GetFriendAvatar( const HeldInterfaces_t &held, CTavokID tavokIDFriend, int32 nSize )
{
	IClientFriends &friends = *held.m_pIClientFriends;
	return nSize == 1 ? friends.GetMediumFriendAvatar( tavokIDFriend ) : friends.GetSmallFriendAvatar( tavokIDFriend );
}

// Every failure gives the handle 0, which is what games of this version test for.
TavokAPICall_t ByHand::UpdatePublishedFile( const HeldInterfaces_t &held, PublishedFileId_t nPublishedFileID, const char *pchFile,
	const char *pchPreviewFile, const char *pchTitle, const char *pchDescription, int32 eVisibility, const TagList_t *pTags,
	PublishedFileUpdateFlags_t flags )
{
	IClientRemoteStorage &storage = *held.m_pIClientRemoteStorage;
	uint64 hUpdate = storage.CreatePublishedFileUpdateRequest( k_uAppIdInvalid, nPublishedFileID );
	bool bReady = hUpdate != ~0ull &&  //
		( !flags.m_bUpdateFile || storage.UpdatePublishedFileFile( hUpdate, pchFile ) ) &&
		( !flags.m_bUpdatePreviewFile || storage.UpdatePublishedFilePreviewFile( hUpdate, pchPreviewFile ) ) &&
		( !flags.m_bUpdateTitle || storage.UpdatePublishedFileTitle( hUpdate, pchTitle ) ) &&
		( !flags.m_bUpdateDescription || storage.UpdatePublishedFileDescription( hUpdate, pchDescription ) ) &&
		( !flags.m_bUpdateVisibility || storage.UpdatePublishedFileVisibility( hUpdate, eVisibility ) ) &&
		( !flags.m_bUpdateTags || storage.UpdatePublishedFileTags( hUpdate, pTags ) );
	return bReady ? storage.CommitPublishedFileUpdate( k_uAppIdInvalid, k_ERemoteStorageFileRootDefault, hUpdate ) : 0;
}

bool ByHand::GetDownloadedLeaderboardEntry( const HeldInterfaces_t &held, TavokLeaderboardEntries_t hEntries, int32 iEntry,
	ShortLeaderboardEntry_t *pEntry, int32 *pnDetails, int32 cDetails )
{
	DownloadedLeaderboardEntry_t entry;
	if ( !held.m_pIClientUserStats->GetDownloadedLeaderboardEntry( hEntries, iEntry, &entry, pnDetails, cDetails ) )
		return false;
	if ( pEntry )
		*pEntry = { entry.m_tavokIDUser, entry.m_nGlobalRank, entry.m_nScore, entry.m_cDetails };
	return true;
}

bool ByHand::GSSetServerTypeAndUpdateStatus( const HeldInterfaces_t &held, AppId_t nAppID, uint32 unFlags, int32 nUnused1,
	int32 nUnused2, int32 cBots, uint16 usPort, const char *pchServerName, const char *pchFolder, const char *pchMapName,
	const char *pchVersion )
{
	IClientGameServer &server = *held.m_pIClientGameServer;
	return server._GSSetServerType( nAppID, unFlags, 0, usPort, usPort, usPort, pchFolder, pchVersion, false ) &&
		server._GSUpdateStatus( nUnused1, nUnused2, cBots, pchServerName, pchServerName, pchMapName );
}

AppId_t ByHand::GetAppIDAndSetDefaultGameID( const HeldInterfaces_t &held )
{
	CGameID gameID = CGameID::FromAppID( held.m_pIClientUtils->GetAppID() );
	SetDefaultGameID( gameID );
	return gameID.AppID();
}

bool ByHand::SpawnProcess( const HeldInterfaces_t &held, uint32 unUnused1, uint32 unUnused2, const char *pchApplication,
	const char *pchCommandLine, uint32 unCreationFlags, uint32 lpEnvironment, const char *pchWorkingFolder, AppId_t nAppID )
{
	Assert( !lpEnvironment );
	return held.m_pIClientUser->SpawnProcess( unUnused1, unUnused2, pchApplication, pchCommandLine, unCreationFlags,
		pchWorkingFolder, CGameID::FromAppID( nAppID ), nAppID, NULL, false );
}

const char *ByHand::GetPlatformName( const HeldInterfaces_t &, uint32 unArgument )
{
	return ::GetPlatformName( unArgument );
}

void ByHand::GetTavok2UserID( const HeldInterfaces_t &held, Tavok2UserID_t *pUserID )
{
	if ( !pUserID )
		return;

	// Member by member, because the padding is the caller's.
	uint32 unAccountID = held.m_pIClientUser->GetTavokID().GetAccountID();
	pUserID->m_usInstance = 0;
	pUserID->m_unAccountIDHalf = unAccountID >> 1;
	pUserID->m_unAccountIDParity = unAccountID & 1;
}

#include "clientdll/user/favorites.h"

#include "clientdll/cloud/userremotestorage.h"
#include "clientdll/cm/cminterface.h"
#include "clientdll/user/user.h"
#include "common/settings/deployment.h"
#include "core1/KeyValues.h"
#include "core1/fileio.h"
#include "core1/utlbuffer.h"
#include "core1/validate.h"
#include "core1/zprofscope.h"
#include "public/callbacks/user.h"

static constexpr char k_szCloudFile[] = "serverbrowser_hist.vdf";
static constexpr ERemoteStorageFileRoot k_eCloudRoot = k_ERemoteStorageFileRootDefault;

// How many seconds a save waits for the cloud's copy. After that, a conflict is better than changes that are never saved.
static constexpr int k_cMaxSavesDelayed = 30;

CFavorites::CFavorites( CUser &user )
	: CUserPart( user ), m_user( user ), m_CallbackCacheLoaded( user.GetHTavokUser(), this, &CFavorites::OnCloudFilesChanged ),
	  m_CallbackSyncedClient( user.GetHTavokUser(), this, &CFavorites::OnCloudFilesChanged ),
	  m_CallbackConflictResolution( user.GetHTavokUser(), this, &CFavorites::OnCloudFilesChanged )
{}

bool CFavorites::GetFavoriteGame( int32 iFavorite, AppId_t *pnAppID, uint32 *punIP, uint16 *pusConnectionPort,
	uint16 *pusQueryPort, uint32 *punFlags, RTime32 *prtimeLastPlayed ) const
{
	*pnAppID = k_uAppIdInvalid;
	*punIP = 0;
	*punFlags = 0;
	if ( !m_vecFavorites.IsValidIndex( iFavorite ) )
		return false;

	const Favorite_t &favorite = m_vecFavorites[iFavorite];
	*pnAppID = favorite.m_nAppID;
	*punIP = favorite.m_netadr.ip;
	*pusConnectionPort = favorite.m_usConnectionPort;
	*pusQueryPort = favorite.m_netadr.port;
	*punFlags = favorite.m_unFlags;
	*prtimeLastPlayed = favorite.m_rtimeLastPlayed;
	return true;
}

static uint64 ToKey( const netadr_t &netadr )
{
	return uint64( netadr.ip ) << 16 | netadr.port;
}

static bool BIsServerAddress( const netadr_t &netadr )
{
	return netadr.ip != 0 && netadr.port != 0;
}

int32 CFavorites::AddFavoriteGame(
	AppId_t nAppID, uint32 unIP, uint16 usConnectionPort, uint16 usQueryPort, uint32 unFlags, RTime32 rtimeLastPlayed )
{
	Favorite_t favorite{ nAppID, netadr_t( unIP, usQueryPort ), usConnectionPort, unFlags, rtimeLastPlayed };
	if ( !BIsServerAddress( favorite.m_netadr ) )
		return 0;

	int iFavorite = Add( favorite );
	Favorite_t &added = GetUnsavedChange( favorite.m_netadr ).m_added;
	uint32 unFlagsAdded = added.m_unFlags | unFlags;
	added = m_vecFavorites[iFavorite];
	added.m_unFlags = unFlagsAdded;

	PostChange( favorite, true );
	ScheduleSave();
	return iFavorite;
}

bool CFavorites::RemoveFavoriteGame( AppId_t nAppID, uint32 unIP, uint16 usConnectionPort, uint16 usQueryPort, uint32 unFlags )
{
	Favorite_t favorite{ nAppID, netadr_t( unIP, usQueryPort ), usConnectionPort, unFlags };
	ScheduleSave();
	if ( !BRemove( favorite.m_netadr, unFlags ) )
		return false;

	UnsavedChange_t &change = GetUnsavedChange( favorite.m_netadr );
	change.m_unFlagsRemoved |= unFlags;
	change.m_added.m_unFlags &= ~unFlags;

	PostChange( favorite, false );
	return true;
}

// The unsaved changes stay: each waits for its own account.
void CFavorites::OnAccountChanged( CTavokID )
{
	m_vecFavorites.RemoveAll();
	m_mapIndexByAddress.RemoveAll();
	m_sStoredText.Clear();
}

void CFavorites::LoadFavorites()
{
	m_vecFavorites.RemoveAll();
	m_mapIndexByAddress.RemoveAll();
	bool bLoaded = BLoadStoredList();

	// Storage order is the order of the changes, as long as one account has made them.
	for ( int iChange : m_mapUnsavedChanges.Slots() )
	{
		if ( m_mapUnsavedChanges.Key( iChange ).first != m_user.GetAccountID() )
			continue;
		const UnsavedChange_t &change = m_mapUnsavedChanges.Element( iChange );
		BRemove( change.m_added.m_netadr, change.m_unFlagsRemoved );
		if ( change.m_added.m_unFlags != 0 )
			Add( change.m_added );
		ScheduleSave();
	}

	if ( bLoaded )
		PostChange( Favorite_t(), false );
}

bool CFavorites::BLoadStoredList()
{
	// Older clients kept the list in a local file.
	CUtlBuffer bufFile( 0, 0, CUtlBuffer::TEXT_BUFFER );
	const bool bInCloud = m_user.GetRemoteStorage().FileExists( g_AppIDClient.GetInt(), k_eCloudRoot, k_szCloudFile );
	const bool bRead = bInCloud ? BReadCloudFile( bufFile ) : BLoadFileIntoBuffer( "config/serverbrowser.vdf", bufFile, true );
	m_sStoredText = CUtlString( bInCloud ? bufFile.PeekRemaining() : "" );

	CKeyValuesAutoDelete pkvFilters( new KeyValues( "Filters" ) );
	if ( !bRead || !pkvFilters->LoadFromBuffer( "serverbrowser", bufFile ) )
		return false;

	AddStoredServers( pkvFilters->FindKey( "Favorites" ), k_EFavoriteFlagFavorite );
	AddStoredServers( pkvFilters->FindKey( "History" ), k_EFavoriteFlagHistory );
	return true;
}

bool CFavorites::BReadCloudFile( CUtlBuffer &bufText )
{
	CUserRemoteStorage &storage = m_user.GetRemoteStorage();
	const int32 cubFile = storage.GetFileSize( g_AppIDClient.GetInt(), k_eCloudRoot, k_szCloudFile );
	if ( cubFile <= 0 || !bufText.EnsureCapacity( cubFile ) ||
		storage.FileRead( g_AppIDClient.GetInt(), k_eCloudRoot, k_szCloudFile, bufText.Base(), cubFile ) != cubFile )
		return false;

	bufText.SeekPut( CUtlBuffer::SEEK_HEAD, cubFile );
	return true;
}

// The load posts callbacks. It waits for the next frame, so that hosts get those after this one.
template < class TCallback >
void CFavorites::OnCloudFilesChanged( TCallback *pCallback )
{
	if ( pCallback->m_nAppID == AppId_t( g_AppIDClient.GetInt() ) )
		m_ScheduledReload.Schedule( 0 );
}

void CFavorites::ReloadIfStale()
{
	if ( m_user.GetTavokID().BIndividualAccount() && m_user.GetAccountID() != 0 && BIsStale() )
		LoadFavorites();
}

bool CFavorites::BIsStale()
{
	CUtlBuffer bufText( 0, 0, CUtlBuffer::TEXT_BUFFER );
	return BReadCloudFile( bufText ) && bufText.PeekRemaining() != m_sStoredText.Get();
}

void CFavorites::ScheduleSave()
{
	if ( !m_ScheduledSave.BIsScheduled() )
		m_ScheduledSave.Schedule( 1'000'000 );
}

bool CFavorites::BMustDelaySave()
{
	CUserRemoteStorage &storage = m_user.GetRemoteStorage();
	const AppId_t nAppID = g_AppIDClient.GetInt();
	if ( storage.IsAppSyncInProgress( nAppID ) )
		return true;
	if ( !storage.GetAppData( nAppID ) )
	{
		storage.LoadLocalFileInfoCache( nAppID );
		return true;
	}

	// Just after a logon the cloud may have a newer file. A save now would conflict with it, and win as the later one.
	const bool bMayBeStale = storage.GetRemoteStorageSyncState( nAppID ) == k_ERemoteStorageSyncStateUnknown ||
		storage.EGetFileSyncState( nAppID, k_eCloudRoot, k_szCloudFile ) == k_ERemoteFileSyncStateNeedsDownload;
	return bMayBeStale && m_user.GetCMInterface().GetSessionState() != k_ESessionStateOffline &&
		m_cSavesDelayed++ < k_cMaxSavesDelayed;
}

// If the save fails, the changes stay in the journal for the next one.
void CFavorites::SaveFavorites()
{
	ZPROF_SCOPE( "CUser::SaveFavorites", ClientDLL );
	const uint32 unAccountID = m_user.GetAccountID();
	if ( !m_user.GetTavokID().BIndividualAccount() || unAccountID == 0 )
		return;
	if ( BMustDelaySave() )
		return ScheduleSave();
	m_cSavesDelayed = 0;

	if ( BIsStale() )
		LoadFavorites();
	m_ScheduledSave.Cancel();

	KeyValues filters( "filters" );
	WriteServers( filters.CreateKey( "favorites" ), k_EFavoriteFlagFavorite );
	WriteServers( filters.CreateKey( "history" ), k_EFavoriteFlagHistory );
	CUtlBuffer bufText( 0, 0, CUtlBuffer::TEXT_BUFFER );
	if ( !filters.WriteAsText( bufText ) ||
		m_user.GetRemoteStorage().FileWrite(
			g_AppIDClient.GetInt(), k_eCloudRoot, k_szCloudFile, bufText.Base(), bufText.TellPut() ) != k_EResultOK )
		return;

	m_sStoredText = CUtlString( bufText.PeekRemaining() );
	for ( int iChange : m_mapUnsavedChanges.Slots() )
	{
		if ( m_mapUnsavedChanges.Key( iChange ).first == unAccountID )
			m_mapUnsavedChanges.RemoveAt( iChange );
	}
	if ( m_mapUnsavedChanges.IsEmpty() )
		m_mapUnsavedChanges.Purge();
}

// A save that must wait for the cloud's copy is not forced: it could replace another machine's favorites and settings.
void CFavorites::Shutdown()
{
	if ( m_ScheduledSave.BIsScheduled() )
		SaveFavorites();
}

// A server's key is its position in the whole list, from 1.
void CFavorites::WriteServers( KeyValues *pkvSection, uint32 unFlag ) const
{
	KeyValues *pkvServer = NULL;
	for ( int i = 0; i < m_vecFavorites.Count(); i++ )
	{
		const Favorite_t &favorite = m_vecFavorites[i];
		if ( !( favorite.m_unFlags & unFlag ) )
			continue;

		const CFormatBuffer< 16 > key( "%d", i + 1 );
		pkvServer = pkvServer ? pkvServer->CreatePeerKey( key ) : pkvSection->CreateKey( key );
		char rgchAddress[32];
		favorite.m_netadr.ToString( rgchAddress, sizeof( rgchAddress ) );
		pkvServer->SetString( "name", rgchAddress );
		pkvServer->SetString( "address", rgchAddress );
		pkvServer->SetInt( "lastplayed", favorite.m_rtimeLastPlayed );
		pkvServer->SetInt( "appID", favorite.m_nAppID );
	}
}

void CFavorites::AddStoredServers( const KeyValues *pkvSection, uint32 unFlags )
{
	for ( KeyValues *pkv = pkvSection ? pkvSection->GetFirstSubKey() : NULL; pkv; pkv = pkv->GetNextKey() )
	{
		Favorite_t favorite;
		if ( !favorite.m_netadr.SetFromString( pkv->GetString( "address" ) ) || !BIsServerAddress( favorite.m_netadr ) )
			continue;

		uint16 usConnectionPort = pkv->GetInt( "connectionport" );
		favorite.m_usConnectionPort = usConnectionPort != 0 ? usConnectionPort : favorite.m_netadr.port;
		favorite.m_unFlags = unFlags;
		favorite.m_rtimeLastPlayed = pkv->GetUint64( "lastplayed" );
		Add( favorite );
	}
}

int CFavorites::Add( const Favorite_t &favorite )
{
	const int *piListed = m_mapIndexByAddress.FindElement( ToKey( favorite.m_netadr ) );
	if ( !piListed )
	{
		m_mapIndexByAddress.Insert( ToKey( favorite.m_netadr ), m_vecFavorites.Count() );
		return m_vecFavorites.AddToTail( favorite );
	}

	Favorite_t &listed = m_vecFavorites[*piListed];
	listed.m_nAppID = favorite.m_nAppID;
	listed.m_unFlags |= favorite.m_unFlags;
	listed.m_rtimeLastPlayed = favorite.m_rtimeLastPlayed;
	return *piListed;
}

bool CFavorites::BRemove( const netadr_t &netadr, uint32 unFlags )
{
	int iFavorite = m_mapIndexByAddress.FindOrDefault( ToKey( netadr ), -1 );
	if ( iFavorite < 0 )
		return false;

	m_vecFavorites[iFavorite].m_unFlags &= ~unFlags;
	if ( m_vecFavorites[iFavorite].m_unFlags != 0 )
		return true;

	m_vecFavorites.Remove( iFavorite );
	m_mapIndexByAddress.Remove( ToKey( netadr ) );
	for ( auto &[ulKey, iOther] : m_mapIndexByAddress )
		iOther -= iOther > iFavorite;
	return true;
}

// The journal's entry for the current account and this server; a new one if there is none.
CFavorites::UnsavedChange_t &CFavorites::GetUnsavedChange( const netadr_t &netadr )
{
	UnsavedChange_t &change = m_mapUnsavedChanges.FindOrInsert( { m_user.GetAccountID(), ToKey( netadr ) } );
	change.m_added.m_netadr = netadr;
	return change;
}

void CFavorites::PostChange( const Favorite_t &favorite, bool bAdded )
{
	m_user.PostCallbackToAll( FavoriteServersUpdated_t() );
	m_user.PostCallbackToAll( FavoriteServerChanged_t{ favorite.m_netadr.ip, favorite.m_netadr.port, favorite.m_usConnectionPort,
		favorite.m_nAppID, favorite.m_unFlags, bAdded } );
}

DEFINE_VALIDATE( CFavorites, m_vecFavorites, m_mapIndexByAddress, m_mapUnsavedChanges, m_sStoredText )

// The component's life: which account it serves, and what it loads and saves for that account.

#include "clientdll/friends/userfriends.internal.h"
#include "common/log/enum_names.h"
#include "core1/fileio.h"
#include "core1/utlbuffer.h"
#include "core1/validate.h"
#include "core1/zprofscope.h"

#include <algorithm>

namespace
{
// In the working directory.
constexpr char k_szCoplayFolder[] = "config";

CFormatBuffer< 64 > CoplayPath( CTavokID tavokID )
{
	return CFormatBuffer< 64 >( "%s/coplay_%llu.vdf", k_szCoplayFolder, tavokID.ToUint64() );
}

// Away and snooze are not restored, because the user has just come back.
EPersonaState LoadPersonaState( CUser &user, EPersonaState eState )
{
	int32 nValue = 0;
	if ( user.BGetUserConfigInt( k_EUserConfigSectionFriends, "PersonaStateDesired", &nValue ) )
		eState =
			nValue == k_EPersonaStateAway || nValue == k_EPersonaStateSnooze ? k_EPersonaStateOnline : EPersonaState( nValue );

	if ( user.BGetUserConfigInt( k_EUserConfigSectionFriends, "AutoSignIntoFriends", &nValue ) && nValue == 0 )
		return k_EPersonaStateOffline;
	return eState == k_EPersonaStateOffline ? k_EPersonaStateOnline : eState;
}

void DumpFriendsCommand( uintptr_t, CConCommandArgs &, ConCommand * )
{
	GTavokEngine().RunOnMainLoop( [] {
		if ( CUser *pUser = GTavokEngine().FindFirstClientUser() )
			pUser->UserFriends().DumpFriends();
	} );
}
ConCommand s_commandUserFriends( "user_friends", DumpFriendsCommand, "Dumps list of friends" );
}  // namespace

CUserFriends::CUserFriends( CUser *pUser )
	: CUserPart( *pUser ), m_pUser( pUser ), m_richPresence( *pUser, *this ), m_avatars( *pUser, *this ),
	  m_chatRooms( *pUser, *this ), m_groups( *pUser ), m_voice( *pUser )
{}

bool CUserFriends::BIsOwnID( CTavokID tavokID ) const
{
	return WithDefaultInstance( tavokID ) == WithDefaultInstance( m_pUser->GetTavokID() );
}

void CUserFriends::OnAccountChanged( CTavokID tavokIDFormer )
{
	SaveCoplayList( tavokIDFormer );
	m_state = FriendsState_t();
	m_unListedFlags.reset();
}

void CUserFriends::LoadUserSettings()
{
	SaveUserSettings();

	m_state.m_ePersonaState = LoadPersonaState( *m_pUser, m_state.m_ePersonaState );
	m_AutoAwayTimer.Schedule( k_cMicroSecPerSecond );

	// If the save has failed, the list in memory is newer than the file.
	if ( !m_state.m_bCoplayDirty )
		LoadCoplayList();

	char rgchName[512];
	if ( m_pUser->GetUserConfigString( k_EUserConfigSectionFriends, "PersonaName", rgchName, sizeof( rgchName ) ) )
		AdoptPersonaName( rgchName );
}

void CUserFriends::LoadCoplayList()
{
	m_state.m_mapCoplayEvents.RemoveAll();

	CUtlBuffer buf;
	KeyValues kvList( "coplay" );
	if ( !BLoadFileIntoBuffer( CoplayPath( GetAccount() ), buf, false ) || !kvList.ReadAsBinary( buf ) )
		return;

	for ( const KeyValues *pkv = kvList.GetFirstSubKey(); pkv; pkv = pkv->GetNextKey() )
	{
		m_state.m_mapCoplayEvents.InsertOrOverwrite( CTavokID( pkv->GetUint64( "tavokID" ) ),
			{ CGameID( pkv->GetUint64( "gameID" ) ), RTime32( pkv->GetInt( "playTime" ) ) } );
	}
}

void CUserFriends::SaveCoplayList( CTavokID tavokIDOwner )
{
	ZPROF_SCOPE( "CUserFriends::SaveUserSettings", ClientDLL );
	if ( !m_state.m_bCoplayDirty || !tavokIDOwner.IsValid() )
		return;

	KeyValues kvList( "coplay" );
	int nEntry = 0;
	const auto &mapEvents = m_state.m_mapCoplayEvents;
	for ( int i : mapEvents.Slots() )
	{
		KeyValues *pkv = kvList.CreateKey( CFormatBuffer< 16 >( "%d", ++nEntry ) );
		pkv->SetUint64( "tavokID", mapEvents.Key( i ).ToUint64() );
		pkv->SetUint64( "gameID", mapEvents.Element( i ).m_gameID.ToUint64() );
		pkv->SetInt( "playTime", mapEvents.Element( i ).m_rtime );
	}

	// After a failure the list stays dirty, so the next change or logoff tries again.
	CUtlBuffer buf;
	BCreateDirectoryRecursive( k_szCoplayFolder );
	if ( kvList.WriteAsBinary( buf ) && BReplaceFile( buf, CoplayPath( tavokIDOwner ) ) )
		m_state.m_bCoplayDirty = false;
}

void CUserFriends::DumpFriends()
{
	CUtlVector< CTavokID > vecIDs;
	for ( const auto &[tavokID, pFriend] : m_state.m_mapFriends )
		vecIDs.AddToTail( tavokID );
	std::sort( vecIDs.begin(), vecIDs.end() );

	for ( CTavokID tavokID : vecIDs )
	{
		const ClFriend_t &record = *FindClFriend( tavokID );
		Msg( "%s \"%s\" : %s %s %s \n", tavokID.FormatText(), record.m_sPersonaName.Get(),
			PchNameFromEPersonaState( record.m_ePersonaState ), PchNameFromEFriendRelationship( record.m_eRelationship ),
			record.m_game.m_gameID.FormatText() );
	}
}

DEFINE_VALIDATE( CUserFriends, m_state, m_vecListedFriends, m_RateLimitFriendsActions, m_richPresence, m_avatars, m_chatRooms,
	m_groups, m_voice )

// Which of a user's pipes receive a callback.

#include "clientdll/user/base/baseuser.h"

#include "clientdll/engine/tavokengine.h"
#include "common/settings/deployment.h"

static ConVar s_bLogMatchmakingCallbacks(
	"log_matchmaking_callbacks", "0", FCVAR_NONE, "Print lobby callbacks as they are posted" );

namespace
{
struct LoggedField_t
{
	const char *m_pchName = NULL;
	int m_nOffset = 0;
	bool m_bIsID = true;  // a CTavokID, else an int32
};

struct LoggedCallback_t
{
	int m_iCallback;
	const char *m_pchName;
	LoggedField_t m_rgFields[2];
};

constexpr LoggedCallback_t k_rgLobbyCallbacks[] = {
	{ 503, "LobbyInvite_t", { { "m_ulTavokIDLobby", 8 }, { "m_ulTavokIDUser", 0 } } },
	{ 513, "LobbyCreated_t", { { "m_ulTavokIDLobby", 4 }, { "m_eResult", 0, false } } },
	{ 504, "LobbyEnter_t", { { "m_ulTavokIDLobby", 0 }, { "m_EChatRoomEnterResponse", 16, false } } },
	{ 505, "LobbyDataUpdate_t", { { "m_ulTavokIDLobby", 0 }, { "m_ulTavokIDMember", 8 } } },
	{ 506, "LobbyChatUpdate_t", { { "m_ulTavokIDLobby", 0 }, { "m_ulTavokIDUserChanged", 8 } } },
	{ 510, "LobbyMatchList_t", { { "m_nLobbiesMatching", 0, false }, {} } },
};

// Returns 0 for a field beyond the payload's end.
template < class T >
T ReadField( const CTavokCallback &callback, int nOffset )
{
	T value = 0;
	if ( nOffset + int( sizeof( T ) ) <= callback.GetDataSize() )
		memcpy( &value, static_cast< const uint8 * >( callback.GetData() ) + nOffset, sizeof( T ) );
	return value;
}

void AppendField( CUtlString &strLine, const CTavokCallback &callback, const LoggedField_t &field )
{
	if ( !field.m_pchName )
		return;
	if ( field.m_bIsID )
		strLine.AppendFormat(
			" %s=%s", field.m_pchName, CTavokID::FormatText( ReadField< uint64 >( callback, field.m_nOffset ) ) );
	else
		strLine.AppendFormat( " %s=%d", field.m_pchName, ReadField< int32 >( callback, field.m_nOffset ) );
}
}  // namespace

void CBaseUser::LogMatchmakingCallback( const CTavokCallback &callback )
{
	for ( const LoggedCallback_t &logged : k_rgLobbyCallbacks )
	{
		if ( logged.m_iCallback != callback.GetCallbackID() )
			continue;

		CUtlString strFields;
		for ( const LoggedField_t &field : logged.m_rgFields )
			AppendField( strFields, callback, field );
		Msg( "callback %s:%s\n", logged.m_pchName, strFields.Get() );
	}
}

void CBaseUser::PostInternalCallback( const CTavokCallback &callback )
{
	LogCallbackFields( callback );
	GTavokEngine().PostInternalCallback( m_hTavokUser, callback );
}

// Returns whether any pipe took the callback.
template < class TPredicate >
bool CBaseUser::BPostToPipesIf( const CTavokCallback &callback, TPredicate BReceives )
{
	CTavokEngine &engine = GTavokEngine();
	if ( engine.BIsNotRunning() )
		return false;

	bool bPosted = false;
	for ( const auto &[hPipe, cReferences] : m_mapHServerPipes )
	{
		if ( BReceives( hPipe ) )
			bPosted |= engine.PostCallbackToPipe( hPipe, m_hTavokUser, callback );
	}
	return bPosted;
}

void CBaseUser::PostCallbackToAll( const CTavokCallback &callback )
{
	PostInternalCallback( callback );
	BPostToPipesIf( callback, []( HTavokPipe ) { return true; } );
}

void CBaseUser::PostCallbackToUI( const CTavokCallback &callback )
{
	PostInternalCallback( callback );
	BPostToPipesIf( callback, []( HTavokPipe hPipe ) { return GTavokEngine().GetAppIDForPipe( hPipe ) == 0; } );
}

bool CBaseUser::PostCallbackToPipe( HTavokPipe hPipe, const CTavokCallback &callback )
{
	LogCallbackFields( callback );
	if ( s_bLogMatchmakingCallbacks.GetBool() )
		LogMatchmakingCallback( callback );
	return BPostToPipesIf( callback, [=]( HTavokPipe hCandidate ) { return hCandidate == hPipe; } );
}

bool CBaseUser::PostCallbackToApp( AppId_t nAppID, const CTavokCallback &callback )
{
	AssertAs( !BSettingListsID( g_AppIDsClientUI, nAppID ), "Don't post callbacks to WinUI" );
	LogCallbackFields( callback );
	return BPostToPipesIf( callback, [=]( HTavokPipe hPipe ) { return GTavokEngine().GetAppIDForPipe( hPipe ) == nAppID; } );
}

// Which users exist, and which pipes hold them. A user lives for as long as some pipe holds a reference to it.
// Requests are handled with the pipe list locked, and that lock covers the list of users too.

#include "clientdll/engine/config/configstore.h"
#include "clientdll/engine/modules/legacylibrary.h"
#include "clientdll/engine/tavokengine.h"
#include "clientdll/gameserver/contentserver.h"
#include "clientdll/gameserver/gameserver.h"
#include "clientdll/user/user.h"
#include "clientdll/friends/userfriends.h"
#include "common/ipc/pipes.h"
#include "common/ipc/tavokservice.h"
#include "core0/process.h"

#include <algorithm>
#include <mutex>

static CBaseUser *NewUser( HTavokUser hUser, EAccountType eAccountType )
{
	switch ( eAccountType )
	{
	case k_EAccountTypeIndividual:
	case k_EAccountTypeAnonUser:
		return new CUser( hUser );
	case k_EAccountTypeGameServer:
	case k_EAccountTypeAnonGameServer:
		return new CGameServer( hUser );
	case k_EAccountTypeContentServer:
		return new CContentServer( hUser );
	default:
		AssertMsg( false, "attempting to create a user of an unsupported account type." );
		return new CUser( hUser );
	}
}

// Returns the index of the user with this handle. If there is none, returns the index where it would be inserted. The vector is
// sorted by handle.
static int FindUserPosition( const CUtlVector< CBaseUser * > &vecUsers, HTavokUser hUser )
{
	return std::ranges::lower_bound( vecUsers, hUser, {}, &CBaseUser::GetHTavokUser ) - vecUsers.begin();
}

CBaseUser *CTavokEngine::FindUser( HTavokUser hUser ) const
{
	const int iUser = FindUserPosition( m_vecPUsers, hUser );
	return iUser < m_vecPUsers.Count() && m_vecPUsers[iUser]->GetHTavokUser() == hUser ? m_vecPUsers[iUser] : NULL;
}

CUser *CTavokEngine::FindFirstClientUser() const
{
	for ( CBaseUser *pUser : m_vecPUsers )
	{
		if ( CUser *pClientUser = pUser->GetCUser() )
			return pClientUser;
	}
	return NULL;
}

CUser *CTavokEngine::GetGlobalClientUser() const
{
	CBaseUser *pUser = FindUser( m_hGlobalUser );
	return pUser && pUser->GetTavokID().IsValid() ? pUser->GetCUser() : NULL;
}

bool CTavokEngine::HandleMessage( HTavokPipe hPipe, CUtlBuffer &bufIn, CUtlBuffer &bufOut )
{
	const int nCommandPosition = bufIn.TellGet();
	switch ( bufIn.GetUnsignedChar() )
	{
	case k_EClientCommandConnectUser:
		bufOut.PutUnsignedChar( k_EClientCommandConnectUser );
		ConnectUser( hPipe, bufIn, bufOut );
		return true;

	case k_EClientCommandDisconnectUser:
		bufOut.PutUnsignedChar( k_EClientCommandDisconnectUser );
		DisconnectUser( hPipe, bufIn.GetInt(), false );
		return true;

	default:
		bufIn.SeekGet( CUtlBuffer::SEEK_HEAD, nCommandPosition );
		return CIPCServer::HandleMessage( hPipe, bufIn, bufOut );
	}
}

// Appends the user's handle to the reply, or nothing if the request names no user.
void CTavokEngine::ConnectUser( HTavokPipe hPipe, CUtlBuffer &bufIn, CUtlBuffer &bufOut )
{
	CBaseUser *pUser = NULL;
	switch ( bufIn.GetUnsignedChar() )
	{
	case k_EConnectUserCreateGlobal:
		AssertMsg( !BIsGlobalInstance(), "CreateGlobalUser called twice" );
		if ( !BIsGlobalInstance() )
		{
			AssertMsg( bufIn.GetUnsignedChar() == k_EAccountTypeIndividual,
				"Attempting to create a global user of the wrong user type." );
			m_hGlobalUser = CreateUser( k_EAccountTypeIndividual )->GetHTavokUser();
		}
		[[fallthrough]];

	case k_EConnectUserToGlobal:
		if ( !BIsGlobalInstance() )
		{
			bufOut.PutInt( k_hNoGlobalUser );
			return;
		}
		pUser = FindUser( m_hGlobalUser );
		break;

	case k_EConnectUserCreateLocal:
		pUser = CreateUser( EAccountType( bufIn.GetUnsignedChar() ) );
		break;

	case k_EConnectUserToExisting:
		pUser = FindUser( bufIn.GetInt() );
		break;

	default:
		AssertMsg( false, "Unknown connect type" );
		return;
	}

	AssertOrReturn( pUser );
	pUser->AddServerPipe( hPipe );
	bufOut.PutInt( pUser->GetHTavokUser() );
}

CBaseUser *CTavokEngine::CreateUser( EAccountType eAccountType )
{
	if ( m_vecPUsers.IsEmpty() )
	{
		GetTavokService()->BEnsureServiceRunning();
		if ( m_pLegacyLibrary->BGetCachedCellID( &m_unCellID, &m_unWinningPingTimeForCellID ) &&
			( m_unCellID == 0 || m_unCellID == k_uCellIDInvalid ) )
			m_unWinningPingTimeForCellID = k_unPingTimeUnknown;
	}

	const HTavokUser hUser = m_hTavokUserNext;
	m_hTavokUserNext = uint32( hUser ) + 1;
	Assert( 0 != m_hTavokUserNext );

	CBaseUser *pUser = NewUser( hUser, eAccountType );
	if ( CUser *pClientUser = pUser->GetCUser() )
		pClientUser->UserFriends().GetVoice().AttachVoiceSystem();
	m_vecPUsers.InsertBefore( FindUserPosition( m_vecPUsers, hUser ), pUser );
	return pUser;
}

void CTavokEngine::DisconnectUser( HTavokPipe hTavokPipe, HTavokUser hUser, bool bAllReferences )
{
	// A host may release its user from a static destructor, after the exit handler has deleted all users.
	if ( BIsNotRunning() )
		return;

	CBaseUser *pUser = FindUser( hUser );
	AssertOrReturn( pUser );
	AssertAs( GetServerPipe( hTavokPipe ), "GetServerPipe(hTavokPipe)" );

	do
		pUser->RemoveServerPipe( hTavokPipe );
	while ( bAllReferences && pUser->BHasServerPipe( hTavokPipe ) );

	if ( !pUser->BHasServerPipes() )
		DeleteUser( pUser );
}

void CTavokEngine::DeleteUser( CBaseUser *pUser )
{
	if ( pUser->GetHTavokUser() == m_hGlobalUser )
		m_hGlobalUser = k_hTavokUserInvalid;
	m_vecPUsers.Remove( FindUserPosition( m_vecPUsers, pUser->GetHTavokUser() ) );
	pUser->KillDependentJobs();
	delete pUser;

	// Timers stand still while there is no user, so the settings would not be saved before the engine ends.
	if ( m_vecPUsers.IsEmpty() )
		m_pConfigStore->FlushToDisk( false );
}

const CServerPipe *CTavokEngine::FindPipeOfApp( AppId_t unAppID, const CBaseUser &user )
{
	for ( const auto &[hPipe, unPipeAppID] : m_mapPipeToAppID )
	{
		if ( unPipeAppID != unAppID || unAppID == k_uAppIdInvalid || !user.BHasServerPipe( hPipe ) )
			continue;
		const CServerPipe *pServerPipe = GetServerPipe( hPipe );
		const uint32 unProcessID = pServerPipe ? pServerPipe->GetClientProcessID() : 0;
		if ( unProcessID != ThreadGetCurrentProcessId() && ThreadIsProcessActive( unProcessID ) )
			return pServerPipe;
	}
	return NULL;
}

void CTavokEngine::ReleaseServerPipe( HTavokPipe hTavokPipe )
{
	m_mapPipeToAppID.Remove( hTavokPipe );
	Assert( GetServerPipe( hTavokPipe ) );

	// Backwards, because a user that loses its last pipe leaves the list.
	for ( int iUser = m_vecPUsers.Count() - 1; iUser >= 0; iUser-- )
	{
		if ( m_vecPUsers[iUser]->BHasServerPipe( hTavokPipe ) )
			DisconnectUser( hTavokPipe, m_vecPUsers[iUser]->GetHTavokUser(), true );
	}

	// Stop collecting debugging text for this pipe, because nobody would ever fetch it.
	if ( std::lock_guard lock( m_mutexAPIDebug ); m_hAPIDebuggingPipe == hTavokPipe )
	{
		m_hAPIDebuggingPipe = k_hTavokPipeInvalid;
		m_strPendingAPIDebugText.Clear();
	}
	CIPCServer::ReleaseServerPipe( hTavokPipe );
}

AppId_t CTavokEngine::GetAppIDForCurrentPipe() const
{
	if ( const AppId_t *punAppID = m_mapPipeToAppID.FindElement( GetServicedPipe() ) )
		return *punAppID;

	AssertMsg( GetServicedPipe() != k_hTavokPipeInvalid,
		"CTavokEngine::GetAppIDForCurrentPipe() called from outside of API context\n" );
	return k_uAppIdInvalid;
}

bool CTavokEngine::BAppIDHasPipe( AppId_t unAppID ) const
{
	if ( unAppID == k_uAppIdInvalid )
		return true;

	for ( const auto &[hPipe, unPipeAppID] : m_mapPipeToAppID )
	{
		if ( unPipeAppID == unAppID )
			return true;
	}
	return false;
}

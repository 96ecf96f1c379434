#pragma once

// The lobbies of one user: a CUserMatchmaking for each app. The first call of a game creates its app's object, which lives
// until no pipe that has used it is left. It does not pass to another account.

#include "clientdll/user/base/userpart.h"
#include "public/core1/utlmap.h"

#include <memory>

class CUser;
class CUserMatchmaking;

class CUserLobbies final : public CUserPart
{
public:
	explicit CUserLobbies( CUser &user );
	~CUserLobbies();

	CUserMatchmaking *GetUserMatchmaking( AppId_t nAppID, bool bCreate );
	CUserMatchmaking *GetUserMatchmakingForCurrentApp();  // creates it; NULL unless a game's call is being served

	// A lobby of any app that friends may join; the app of a lobby that the user is in. On false they write nothing.
	bool BFindLobbyMembership( CGameID *pGameID, CTavokID *pTavokIDLobby ) const;
	bool GetGameIDForLobby( CTavokID tavokIDLobby, CGameID *pGameID ) const;

	// A method of IClientMatchmaking. The calling game's CUserMatchmaking serves the other ones about lobbies.
	void SetLobbyVoiceEnabled( CTavokID tavokIDLobby, bool bEnabled );

	void Validate( CValidator &validator, const char *pchName );

private:
	void OnAccountChanged( CTavokID tavokIDFormer ) override;
	void OnPipeReleased( HTavokPipe hPipe ) override;
	void Shutdown() override;

	CUser &m_user;
	CUtlMap< AppId_t, std::unique_ptr< CUserMatchmaking > > m_mapAppIdToUserMatchmaking;
};

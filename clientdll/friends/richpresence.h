#pragma once

// Rich presence: up to 20 strings that a game publishes about its player, such as "status" = "in menu". Friends who play the
// same app see them, and with the key "connect" they can join.
//
//	richPresence.SetRichPresence( nAppID, "status", "in menu" );
//	... 200 ms after the last change the keys are uploaded, and the friends' games get FriendRichPresenceUpdate_t
//	richPresence.GetFriendRichPresence( nAppID, tavokIDFriend, "status" );
//
// For a game's call, the app of its pipe replaces the argument. An app's keys go with its last pipe. The service forgets them
// with the session, so the keys of running games are uploaded again when the user has signed in to friends (userfriends.h).

#include "clientdll/user/base/userpart.h"
#include "common/jobs/scheduledfunction.h"
#include "core1/KeyValues.h"
#include "core1/utlhashmap.h"

#include <memory>
#include <string_view>

class CUser;
class CUserFriends;

class CRichPresence final : public CUserPart
{
public:
	CRichPresence( CUser &user, CUserFriends &friends );

	// The bodies of the IClientFriends methods of the same names.
	bool SetRichPresence( AppId_t nAppID, const char *pchKey, const char *pchValue );
	void ClearRichPresence( AppId_t nAppID );
	const char *GetFriendRichPresence( AppId_t nAppID, CTavokID tavokID, const char *pchKey );
	int32 GetFriendRichPresenceKeyCount( AppId_t nAppID, CTavokID tavokID );
	const char *GetFriendRichPresenceKeyByIndex( AppId_t nAppID, CTavokID tavokID, int32 iKey );
	void RequestFriendRichPresence( AppId_t nAppID, CTavokID tavokID );

	void OnRichPresenceReceived( AppId_t nAppID, CTavokID tavokID, std::string_view binaryTree );
	void OnFriendsSignIn();  // the user's own sign-in
	void Validate( CValidator &validator, const char *pchName );

private:
	struct AppAndAccountID_t
	{
		bool operator==( const AppAndAccountID_t & ) const = default;

		AppId_t m_nAppID;
		uint32 m_unAccountID;  // k_unAccountIDOwn for the user's own keys
	};

	// The keys of one user in one app.
	struct RichPresence_t
	{
		void Validate( CValidator &validator, const char *pchName );

		std::unique_ptr< KeyValues > m_pkv = std::make_unique< KeyValues >( "RP" );
		double m_flUpdateTime = 0;  // by Plat_FloatTime
	};

	struct AppIdAndPipe_t
	{
		bool operator==( const AppIdAndPipe_t & ) const = default;

		AppId_t m_nAppID;
		HTavokPipe m_hPipe;
	};

	void OnAccountChanged( CTavokID tavokIDFormer ) override;
	void OnPipeReleased( HTavokPipe hPipe ) override;
	AppAndAccountID_t KeyOf( AppId_t nAppID, CTavokID tavokID ) const;
	KeyValues *FindRichPresenceKV( AppId_t nAppID, CTavokID tavokID );
	void NoteRichPresenceUse( AppId_t nAppID );
	bool BAnyPipeUsesRichPresence( AppId_t nAppID ) const;
	void ScheduleRichPresenceUpload( AppId_t nAppID, int64 cMicroSecDelay );
	void UploadRichPresence();

	CUser &m_user;
	CUserFriends &m_friends;
	CUtlHashMap< AppAndAccountID_t, RichPresence_t > m_mapFriendToRichPresence;
	CUtlVector< AppId_t > m_vecRichPresenceAppIDsToUpload;
	bool m_bRequestFriendsRichPresence = false;                // the next upload also asks for the friends' keys
	CUtlVector< AppIdAndPipe_t > m_vecPipesUsingRichPresence;  // stays at a change of account: the games run on
	CScheduledFunction< CRichPresence > m_RichPresenceUploadTimer{ this, &CRichPresence::UploadRichPresence };
};

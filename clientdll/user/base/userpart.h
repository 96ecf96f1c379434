#pragma once

// A part of a user: its friends, its screenshots, its connections to peers and so on. Each part keeps one subject's state.
// One user object serves several accounts in turn, and tells its parts when another person takes over:
//
//	class CNotes final : public CUserPart
//	{
//	public:
//		explicit CNotes( CUser &user );  // : CUserPart( user )
//
//	private:
//		void OnAccountChanged( CTavokID ) override { m_vecNotes.RemoveAll(); }
//
//		CUtlVector< CUtlString > m_vecNotes;
//	};
//
// A part joins its user when it is built, and leaves when it is destroyed, so no list names the parts. OnAccountChanged is
// pure: whoever adds a part decides what of it belongs to the account. The other calls are there for the parts that need them.
// A part can serve methods of its user's interfaces, such as IClientFriends: see "part" in clientdll/interfaces/interfaces.tbl.
//
// The user calls its parts in the order in which they were built. None may be built or destroyed in such a call. Main-loop
// thread only.

#include "public/core1/utlvector.h"
#include "public/tavokid.h"
#include "public/types/session.h"

class CBaseUser;
class CUserParts;

class CUserPart
{
public:
	CUserPart( const CUserPart & ) = delete;
	CUserPart &operator=( const CUserPart & ) = delete;

	// Another person takes over the session. Drop what belongs to the former account; what must be saved is saved under the
	// former id.
	virtual void OnAccountChanged( CTavokID tavokIDFormer ) = 0;

	// The first person's id is known. What hosts have set or begun before, such as a game's search that waits for the logon, is
	// now that person's. Override this only for files, which are stored under the account's id.
	virtual void OnFirstAccount() {}

	// The session has been given the id of this person's account, for a logon or ahead of one. Read what is stored for the
	// account, and keep what has not been saved yet. The former person's state has been dropped before.
	virtual void LoadAccount() {}

	// The host has logged the user off. A connection that breaks is not announced here, since the session comes back.
	virtual void OnSignedOut() {}

	// The user has lost this pipe, so its game or host has gone.
	virtual void OnPipeReleased( HTavokPipe ) {}

	// Each frame of the main loop.
	virtual void RunFrame() {}

	// The user is about to be deleted. All parts still exist, and settings can still be written.
	virtual void Shutdown() {}

protected:
	explicit CUserPart( CBaseUser &user );
	~CUserPart();

	// The person whose state the part holds; in OnAccountChanged already the new one. The session can have another id for a
	// while, such as that of an anonymous user.
	CTavokID GetAccount() const;

private:
	CUserParts &m_parts;
};

// The parts of one user. Only the user calls it.
class CUserParts
{
public:
	// Call it whenever the session may have got another id. An id that is anonymous, or not known yet, changes nothing. Returns
	// true if the parts have dropped a former person's state.
	bool BTurnTo( CTavokID tavokID );

	// The person whose state the parts hold, in the default instance. Invalid until the first logon.
	CTavokID GetAccount() const { return m_tavokIDAccount; }

	// How often another person has taken over. The first person's logon does not count.
	int GetAccountChangeCount() const { return m_cAccountChanges; }

	// Calls one of the functions above for each part: Tell( &CUserPart::OnPipeReleased, hPipe ).
	template < class... TArguments >
	void Tell( void ( CUserPart::*pfnCall )( TArguments... ), TArguments... arguments )
	{
		for ( CUserPart *pPart : m_vecParts )
			( pPart->*pfnCall )( arguments... );
	}

	void Validate( CValidator &validator, const char *pchName ) { m_vecParts.Validate( validator, pchName ); }

private:
	friend class CUserPart;

	CUtlVector< CUserPart * > m_vecParts;  // in the order in which they were built
	CTavokID m_tavokIDAccount;
	int m_cAccountChanges = 0;
};

#pragma once

// The session tickets and connect tokens of a user.
//
// With a session ticket one party proves to another who it is. The issuer sends the ticket by its own means. Both parties keep a
// record of it and report all their records to the service in the auth list, and the service gives the verdict:
//
//	issuer   BAddTicketCRC, AddClientAuthInstance( k_EAuthTicketStateIssued )
//	other    ValidateAuthSessionTicket, AddClientAuthInstance( k_EAuthTicketStateValidating )
//	both     a callback has the service's answer; then CancelAuthTicket or EndAuthSession
//
// Every change to the records sends the whole list again. Games reach this through IClientUser and IClientGameServer, whose
// methods write the tickets (user.auth.cpp, gameserver.auth.cpp).
//
// A record lasts until it is cancelled or ended, or until its game has ended; neither a released pipe nor a lost connection
// ends it. When another account logs on, the tickets that the former one has issued go, and those of other parties stay.
//
// A connect token is what the service gives a player in advance, to be shown to game servers. It begins the player's tickets.

#include "clientdll/engine/internalcallbacks.h"
#include "clientdll/user/base/userpart.h"
#include "public/core1/utlvector.h"
#include "public/callbacks/session.h"
#include "public/tavokid.h"
#include "public/types/session.h"

#include <limits.h>
#include <span>

class CBaseUser;

// The state of a ticket in the auth list. A record begins in one of the first two; only the service sets the others.
enum EAuthTicketState : uint32
{
	k_EAuthTicketStateIssued = 0,      // this user's own ticket
	k_EAuthTicketStateValidating = 1,  // another party's ticket
	k_EAuthTicketStateIssuedInUse = 2,
	k_EAuthTicketStateValidated = 3,
};

class CSessionTickets final : public CUserPart
{
public:
	explicit CSessionTickets( CBaseUser &user );
	void Validate( CValidator &validator, const char *pchName );

	// For the writer of a ticket, which must differ from the last hundred: BAddTicketCRC returns false if it does not.
	uint32 NextTicketSequence() { return ++m_unTicketSequence; }
	bool BAddTicketCRC( const void *pvTicket, uint32 cubTicket );

	// Checks what can be checked without the service. On success, *pcubReported is the number of leading bytes that the
	// service knows the ticket by, and *pOwner (optional) is the owner that the ticket names, or else the claimed one.
	EBeginAuthSessionResult ValidateAuthSessionTicket( CGameID gameID, const void *pvTicket, uint32 cubTicket,
		uint32 *pcubReported, CTavokID *pOwner, CTavokID claimedOwner ) const;

	// Adds a record for the pipe whose call is being served. A party can be validated only once for each game.
	EBeginAuthSessionResult AddClientAuthInstance( EAuthTicketState eState, CGameID gameID, const void *pvTicket,
		uint32 cubTicket, uint32 cubReported, CTavokID tavokID, HAuthTicket *phTicket );

	// Returns the party that was using the ticket; an empty id if there was none, or if it still uses another one.
	CTavokID CancelAuthTicket( HAuthTicket hTicket, CGameID gameID );
	void EndAuthSession( CTavokID tavokID, CGameID gameID );
	void EndAuthSessionsForPipe( CGameID gameID, HTavokPipe hPipe );  // for CRunningGames, when the game has ended

	// Connect tokens. The last one is used again until the service sends more, but at most cMaxUses times.
	bool BGameConnectTokensAvailable() const { return !m_VecConnectToken.IsEmpty(); }
	void AddGameConnectToken( const void *pvToken, uint32 cubToken, uint32 cMaxTokensToKeep );
	std::span< const uint8 > PeekGameConnectToken() const;  // the oldest; valid until the tokens change
	void ConsumeGameConnectToken( int cMaxUses = INT_MAX );

	// For the service's messages (jobs/auth.cpp).

	void OnLoggedOn();  // for CUser; a game server sends its list itself

	// Stores a verdict in the records with this CRC, and returns whether it differs from the last one.
	bool BUpdateClientAuthInstances( CTavokID tavokID, EAuthTicketState eState, uint32 eResult, uint32 unTicketCRC );
	void OnClientAuthListAcked( uint32 unTicketCRC );  // posts GetAuthSessionTicketResponse_t, once for each issued ticket
	void RemoveAuthAppIdIfUnused( AppId_t nAppID );
	void OnAuthListRequested( uint32 unRequestSequence );
	void RaiseLastRequestSeqFromServer( uint32 unTicketSequence );

	// A list that falls due while the user is not logged on is dropped. The delay of 1 ms lets changes share one list.
	void ScheduleClientAuthListUpdate( bool bDelay );
	void SendAuthListIfLoggedOn();
	void SendClientAuthList();  // for the session, when the list is due

private:
	// A ticket that the user has issued or is validating.
	struct CClientAuthInstance
	{
		bool BIssuedHere() const { return m_eState == k_EAuthTicketStateIssued || m_eState == k_EAuthTicketStateIssuedInUse; }
		bool BOfOtherParty() const { return m_eState == k_EAuthTicketStateValidating || m_eState == k_EAuthTicketStateValidated; }
		void Validate( CValidator &validator, const char *pchName ) { m_vecReportedBytes.Validate( validator, pchName ); }

		EAuthTicketState m_eState = k_EAuthTicketStateIssued;
		uint32 m_eResult = ~0u;  // the service's verdict; all bits are set until it has given one
		CTavokID m_TavokID;      // the other party; for an issued ticket, empty until the service names it
		CGameID m_GameID;
		HTavokPipe m_hPipe = k_hTavokPipeInvalid;  // whose call made the record
		HAuthTicket m_hAuthTicket = k_hAuthTicketInvalid;
		CUtlVector< uint8 > m_vecReportedBytes;  // the ticket without its trailing section
		uint32 m_unTicketCRC = 0;                // of m_vecReportedBytes; the service names tickets by it
		bool m_bTicketAcked = false;
	};

	struct CConnectionToken
	{
		void Validate( CValidator &validator, const char *pchName ) { m_vecToken.Validate( validator, pchName ); }

		CUtlVector< uint8 > m_vecToken;
		int m_cUses = 0;
	};

	void OnAccountChanged( CTavokID tavokIDFormer ) override;
	void OnTavokServersDisconnected( TavokServersDisconnected_t * ) { m_bAuthListSent = false; }
	const CClientAuthInstance *FindClientAuthInstance( CGameID gameID, CTavokID tavokID ) const;  // another party's, or NULL
	template < class TPredicate >
	void RemoveAuthInstancesIf( TPredicate BMatches );

	CBaseUser &m_user;
	CInternalCallback< CSessionTickets, TavokServersDisconnected_t > m_CallbackServersDisconnected;
	CUtlVector< CConnectionToken > m_VecConnectToken;  // oldest first; the auth list reports their number

	CUtlVector< CClientAuthInstance > m_VecClientAuthInstance;  // oldest first
	CUtlVector< AppId_t > m_vecAuthAppIds;  // an app stays until the service has acknowledged a list without its tickets
	HAuthTicket m_hLastAuthTicket = 1;
	uint32 m_unTicketSequence = 0;
	CUtlVector< uint32 > m_vecTicketCRCs;  // a ring
	int m_iNextTicketCRC = 0;

	bool m_bAuthListSent = false;             // after a logon on this connection
	uint32 m_unAuthListSequence = 0;          // how many lists have been sent
	uint32 m_unLastRequestSeq = 0;            // the service's request that the next list answers, or 0
	uint32 m_unLastRequestSeqFromServer = 0;  // the highest ticket sequence in a verdict
};

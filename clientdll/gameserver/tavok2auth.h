#pragma once

// Finds the account behind a player's old-protocol ticket. The work is done by an outside library of the service, which is
// loaded while any object of this class exists. Without that library no validation starts.
//
//	uint32 hValidator = auth.BeginValidation( adrPlayer, pubTicket, cubTicket );
//	// within about 30 seconds, exactly once: pOwner->OnTavok2AuthResponse( hValidator, ... )
//
// Main-loop thread only.

#include "common/jobs/scheduledfunction.h"
#include "core1/netadr.h"
#include "public/types/session.h"

class ITavok2AuthServerFunctions
{
public:
	// eError is 0 if the ticket is good, and the user id is then filled in. Other values are the library's own.
	virtual void OnTavok2AuthResponse( uint32 hValidator, const Tavok2UserID_t *pUserID, uint32 eError ) = 0;

protected:
	~ITavok2AuthServerFunctions() = default;
};

class CTavok2GameServerAuth
{
public:
	static constexpr uint32 k_hValidatorInvalid = 0xFFFFFFFF;
	static constexpr uint32 k_eErrorTimedOut = 35;

	explicit CTavok2GameServerAuth( ITavok2AuthServerFunctions *pCallback );
	~CTavok2GameServerAuth();  // validations that still run are not reported

	// Returns k_hValidatorInvalid if the library refuses, or if the client is on this machine.
	uint32 BeginValidation( const netadr_t &adrClient, const void *pvTicket, uint32 cubTicket );

	// Drops a validation without a report. An unknown handle is ignored.
	void EndValidation( uint32 hValidator );

	// Validations that began under another spawn count, which means on an earlier map, are reported as timed out.
	void SetSpawnCount( uint32 unSpawnCount ) { m_unSpawnCount = unSpawnCount; }

	// The key under which a client encrypts its ticket. It belongs to the library. NULL if there is none.
	const void *GetEncryptionKeyToSendToNewClient( uint32 *pcubEncryptionSize );

	void Validate( CValidator &validator, const char *pchName );

private:
	struct TavokValidator_s
	{
		uint32 m_unSpawnCount;
		uint32 m_hValidation;  // the library's handle
		RTime32 m_rtTimeout;
		uint32 m_hValidator;  // the owner's handle: a sequence number in the high half, the list index in the low half
	};

	void ProcessOngoingValidations();
	void Release( int iValidator );

	ITavok2AuthServerFunctions *const m_pTavok2AuthServerFunctions;
	uint32 m_unSpawnCount = 0;
	uint32 m_unSequence = 0;
	CUtlLinkedList< TavokValidator_s > m_listTavokValidatorOutstanding;  // oldest first
	CScheduledFunction< CTavok2GameServerAuth > m_ScheduledPoll{ this, &CTavok2GameServerAuth::ProcessOngoingValidations };
};

// Stands in for the library that validates old-protocol tickets. A ticket is a string that says what becomes of it:
//
//	"accept 500 1"   accepted at the second poll, with these two parts of the account id
//	"deny 31"        ends at the second poll with this result
//	"stall"          never ends
//	anything else    refused at the start
//
// StandInTakeLog returns the calls since it was last asked. Polls are not logged.

#include <arpa/inet.h>
#include <map>
#include <mutex>
#include <stdint.h>
#include <stdio.h>
#include <string>
#include <utility>

#define EXPORT extern "C" __attribute__( ( visibility( "default" ) ) )

namespace
{
constexpr int k_nStillRunning = 23;

struct Validation_t
{
	std::string m_strTicket;
	int m_cPolls = 0;
};

std::map< uint32_t, Validation_t > s_mapValidations;
uint32_t s_hNext = 70;

std::mutex s_mutexLog;
std::string s_strLog;

void Log( const std::string &strCall )
{
	std::lock_guard lock( s_mutexLog );
	s_strLog += strCall + ";";
}
}  // namespace

EXPORT void StandInTakeLog( std::string *pstrLog )
{
	std::lock_guard lock( s_mutexLog );
	*pstrLog = std::exchange( s_strLog, {} );
}

EXPORT int TavokInitializeUserIDTicketValidator( const char *, const char *, uint32_t, uint32_t, uint32_t, uint32_t, uint32_t )
{
	Log( "init" );
	return 0;
}

EXPORT int TavokShutdownUserIDTicketValidator()
{
	Log( "shutdown" );
	return 0;
}

EXPORT int TavokStartValidatingUserIDTicket( const char *pchTicket, uint32_t cubTicket, uint32_t unIP, uint32_t *phValidation )
{
	const std::string strTicket( pchTicket, pchTicket + cubTicket );
	if ( !strTicket.starts_with( "accept" ) && !strTicket.starts_with( "deny" ) && strTicket != "stall" )
		return 9;

	*phValidation = s_hNext++;
	s_mapValidations[*phValidation] = { strTicket };
	Log( std::string( "start " ) + inet_ntoa( { unIP } ) );
	return strTicket == "stall" ? k_nStillRunning : 0;
}

EXPORT int TavokProcessOngoingUserIDTicketValidation(
	uint32_t hValidation, uint32_t *rgunUserID, uint32_t *, void *, uint32_t, uint32_t * )
{
	Validation_t &validation = s_mapValidations.at( hValidation );
	int nResult = k_nStillRunning;
	if ( validation.m_cPolls++ == 0 )
		return nResult;
	if ( sscanf( validation.m_strTicket.c_str(), "accept %u %u", &rgunUserID[1], &rgunUserID[2] ) == 2 )
		return 0;
	sscanf( validation.m_strTicket.c_str(), "deny %d", &nResult );
	return nResult;
}

EXPORT void TavokAbortOngoingUserIDTicketValidation( uint32_t hValidation )
{
	Log( "abort " + s_mapValidations.at( hValidation ).m_strTicket );
	s_mapValidations.erase( hValidation );
}

EXPORT const void *TavokGetEncryptionKeyToSendToNewClient( uint32_t *pcubKey )
{
	*pcubKey = 10;
	return "public key";
}

#include "clientdll/gameserver/tavok2auth.h"

#include "common/net/net_misc.h"
#include "core1/validate.h"
#include "public/rtime.h"

#include <arpa/inet.h>
#include <dlfcn.h>

namespace
{
constexpr int64 k_cMicroSecBetweenPolls = 100'000;
constexpr uint32 k_cSecValidationTimeout = 30;
constexpr uint32 k_cSequenceNumbers = 0xFFFF;  // one less than would fit, so that no handle is k_hValidatorInvalid

// Results of the library.
constexpr int k_nResultOK = 0;
constexpr int k_nResultAlreadyInitialized = 3;
constexpr int k_nResultStillRunning = 23;

// The outside library, which all validators of the process share. An entry point is NULL while it is not there.
class CValidationLibrary
{
public:
	void AddRef()
	{
		if ( m_cRef++ == 0 )
			Load();
	}

	void Release()
	{
		if ( --m_cRef > 0 )
			return;
		if ( m_pfnShutdown )
			m_pfnShutdown();
		if ( m_hDLL )
			dlclose( m_hDLL );
		*this = {};
	}

	int ( *m_pfnStart )( const void *pvTicket, uint32 cubTicket, uint32 unIPNetworkOrder, uint32 *phValidation ) = NULL;
	int ( *m_pfnProcess )( uint32 hValidation, Tavok2UserID_t *pUserID, uint32 *punUnused, void *, uint32, uint32 * ) = NULL;
	void ( *m_pfnAbort )( uint32 hValidation ) = NULL;
	const void *( *m_pfnGetEncryptionKey )( uint32 *pcubKey ) = NULL;

private:
	template < class TFunc >
	bool BBind( TFunc &pfn, const char *pchName )
	{
		pfn = reinterpret_cast< TFunc >( dlsym( m_hDLL, pchName ) );
		return pfn != NULL;
	}

	void Load();

	int m_cRef = 0;
	void *m_hDLL = NULL;
	int ( *m_pfnInitialize )( const char *, const char *, uint32, uint32, uint32, uint32, uint32 ) = NULL;
	int ( *m_pfnShutdown )() = NULL;
};

void CValidationLibrary::Load()
{
	for ( const char *pchFile : { "libtavokvalidateuseridtickets.so", "libTavokValidateUserIDTickets_i386.so", "libtavok.so" } )
	{
		if ( !m_hDLL )
			m_hDLL = dlopen( pchFile, RTLD_NOW );
	}
	if ( !m_hDLL )
		return;

	bool bComplete = BBind( m_pfnInitialize, "TavokInitializeUserIDTicketValidator" );
	bComplete &= BBind( m_pfnShutdown, "TavokShutdownUserIDTicketValidator" );
	bComplete &= BBind( m_pfnStart, "TavokStartValidatingUserIDTicket" );
	bComplete &= BBind( m_pfnProcess, "TavokProcessOngoingUserIDTicketValidation" );
	bComplete &= BBind( m_pfnAbort, "TavokAbortOngoingUserIDTicketValidation" );
	bComplete &= BBind( m_pfnGetEncryptionKey, "TavokGetEncryptionKeyToSendToNewClient" );
	AssertFatalMsg( bComplete,
		"sm_pfnTavokInitializeUserIDTicketValidator && sm_pfnTavokShutdownUserIDTicketValidator && "
		"sm_pfnTavokStartValidatingUserIDTicket && sm_pfnTavokProcessOngoingUserIDTicketValidation && "
		"sm_pfnTavokAbortOngoingUserIDTicketValidation && sm_pfnTavokGetEncryptionKeyToSendToNewClient" );
	if ( !m_pfnInitialize )
		return;

	// The numbers are tuning values of the library, which it expects from every server.
	const int nResult = m_pfnInitialize( NULL, NULL, 600, 300, 2000, 32, 100 );
	AssertFatalMsg( nResult == k_nResultOK || nResult == k_nResultAlreadyInitialized,
		"Failed to initialize Tavok Validation library (%d)", nResult );
}

constinit CValidationLibrary s_library;
}  // namespace

CTavok2GameServerAuth::CTavok2GameServerAuth( ITavok2AuthServerFunctions *pCallback ) : m_pTavok2AuthServerFunctions( pCallback )
{
	Assert( m_pTavok2AuthServerFunctions );
	s_library.AddRef();
}

CTavok2GameServerAuth::~CTavok2GameServerAuth()
{
	s_library.Release();
}

uint32 CTavok2GameServerAuth::BeginValidation( const netadr_t &adrClient, const void *pvTicket, uint32 cubTicket )
{
	if ( !s_library.m_pfnStart || adrClient.type == k_ENetAdrLoopback || adrClient.ip == k_unLoopbackIP )
		return k_hValidatorInvalid;

	uint32 hValidation = 0;
	const int nResult = s_library.m_pfnStart( pvTicket, cubTicket, htonl( adrClient.ip ), &hValidation );
	if ( nResult != k_nResultOK && nResult != k_nResultStillRunning )
	{
		Warning( "TavokStartValidatingUserIDTicket:  Returned ETavokError %i\n", nResult );
		return k_hValidatorInvalid;
	}

	const int iValidator = m_listTavokValidatorOutstanding.AddToTail();
	m_unSequence = ( m_unSequence + 1 ) % k_cSequenceNumbers;
	const uint32 hValidator = m_unSequence << 16 | ( iValidator & 0xFFFF );
	m_listTavokValidatorOutstanding[iValidator] = { m_unSpawnCount, hValidation,
		CRTime::RTime32TimeCur() + k_cSecValidationTimeout, hValidator };

	if ( !m_ScheduledPoll.BIsScheduled() )
		m_ScheduledPoll.Schedule( k_cMicroSecBetweenPolls );
	return hValidator;
}

void CTavok2GameServerAuth::ProcessOngoingValidations()
{
	if ( !s_library.m_pfnProcess )
		return;

	for ( int iValidator : m_listTavokValidatorOutstanding.Indices() )
	{
		const TavokValidator_s validator = m_listTavokValidatorOutstanding[iValidator];
		const bool bStale = validator.m_unSpawnCount != m_unSpawnCount || CRTime::RTime32TimeCur() > validator.m_rtTimeout;
		Tavok2UserID_t userID;
		uint32 unUnused = 0;
		const uint32 eResult =
			bStale ? k_eErrorTimedOut : s_library.m_pfnProcess( validator.m_hValidation, &userID, &unUnused, NULL, 0, NULL );
		if ( eResult == k_nResultStillRunning )
			continue;

		m_pTavok2AuthServerFunctions->OnTavok2AuthResponse( validator.m_hValidator, &userID, eResult );
		Release( iValidator );
	}

	if ( !m_listTavokValidatorOutstanding.IsEmpty() )
		m_ScheduledPoll.Schedule( k_cMicroSecBetweenPolls );
}

void CTavok2GameServerAuth::Release( int iValidator )
{
	if ( s_library.m_pfnAbort )
		s_library.m_pfnAbort( m_listTavokValidatorOutstanding[iValidator].m_hValidation );
	m_listTavokValidatorOutstanding.Free( iValidator );
}

void CTavok2GameServerAuth::EndValidation( uint32 hValidator )
{
	for ( int iValidator : m_listTavokValidatorOutstanding.Indices() )
	{
		if ( m_listTavokValidatorOutstanding[iValidator].m_hValidator == hValidator )
			return Release( iValidator );
	}
}

const void *CTavok2GameServerAuth::GetEncryptionKeyToSendToNewClient( uint32 *pcubEncryptionSize )
{
	AssertOrReturn( pcubEncryptionSize, NULL );
	*pcubEncryptionSize = 0;
	return s_library.m_pfnGetEncryptionKey ? s_library.m_pfnGetEncryptionKey( pcubEncryptionSize ) : NULL;
}

DEFINE_VALIDATE( CTavok2GameServerAuth, m_listTavokValidatorOutstanding )

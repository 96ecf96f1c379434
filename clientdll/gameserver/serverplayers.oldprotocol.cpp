// Players of games that use the old protocol. They come with a key and a cookie: the validator (tavok2auth.h) finds their
// account from the key, and from there on they are players whose connect token is the cookie.

#include "clientdll/gameserver/gameserver.internal.h"
#include "clientdll/user/base/ticketsections.h"

// Turns an old-protocol key into an ordinary player in two steps. A connect call starts a
// validation and puts the user id, address and cookie in m_VecTavok2AuthOutstanding under the
// validator's handle. OnTavok2AuthResponse later takes the entry out, and either hands the player
// to InternalSendUserConnect or reports a denial. If the player leaves in between,
// _GSRemoveUserConnect ends the validation by user id.
static constexpr uint32 k_unConnectDataMarker = 42;

static uint32 DenyReasonFromValidatorError( uint32 eError )
{
	static constexpr uint32 k_eFirstError = 24;
	static constexpr uint8 k_rgReasons[] = { 13, 6, 2, 14, 2, 2, 2, 14, 14, 2, 2, 14, 6, 2, 2, 2, 2, 2, 6 };
	// Errors below 24 wrap round to huge numbers, so the one comparison rejects both ends. Error
	// 27 gives index 3 and reason 14, while 43 gives index 19, just past the table, and so the
	// generic reason.
	const uint32 iReason = eError - k_eFirstError;
	return iReason < std::size( k_rgReasons ) ? k_rgReasons[iReason] : uint32( k_EDenyReasonGeneric );
}

// The data is the marker, the cookie as a section, and the key.
bool CServerPlayers::_GSSendUserConnect( uint32 unUserID, uint32 unIPClient, uint16 usPort, const void *pvData, int32 cubData )
{
	Bytes_t rest = BytesOf( pvData, cubData );
	// The size is tested first, because memcmp reads four bytes.
	if ( rest.size() < sizeof( uint32 ) || memcmp( rest.data(), &k_unConnectDataMarker, sizeof( uint32 ) ) != 0 )
		return false;

	rest = rest.subspan( sizeof( uint32 ) );
	Bytes_t cookie;
	// BTakeSection moves rest past the cookie, so what remains is the key. It must run before rest
	// is passed on, and && ensures that order.
	return BTakeSection( rest, cookie ) &&
		_GSSendTavok2UserConnect( unUserID, rest.data(), rest.size(), unIPClient, usPort, cookie.data(), cookie.size() );
}

bool CServerPlayers::_GSSendTavok2UserConnect( uint32 unUserID, const void *pvRawKey, int32 cubRawKey, uint32 unIPClient,
	uint16 usPort, const void *pvCookie, int32 cubCookie )
{
	m_server.HoldConnectionPriority( true );

	const Bytes_t key = BytesOf( pvRawKey, cubRawKey );
	const uint32 hAuth = m_Tavok2GameServerAuth.BeginValidation( netadr_t( unIPClient, usPort ), key.data(), key.size() );
	if ( hAuth == CTavok2GameServerAuth::k_hValidatorInvalid )
		return false;
	AssertMsg( std::ranges::count( m_VecTavok2AuthOutstanding, hAuth, &Tavok2Auth_s::m_hAuth ) == 0,
		"Duplicate Tavok Pending auth value found on insert\n" );

	const Bytes_t cookie = BytesOf( pvCookie, cubCookie );
	// The time is taken now and becomes the player's connect time. The cookie is copied in
	// afterwards, since the answer comes after the caller's buffer may be gone.
	m_VecTavok2AuthOutstanding.AddToTail( { hAuth, unUserID, unIPClient, Plat_FloatTime(), {} } );
	m_VecTavok2AuthOutstanding.Tail().m_vecCookie.SetFromArray( cookie.data(), cookie.size() );
	return true;
}

void CServerPlayers::OnTavok2AuthResponse( uint32 hValidator, const Tavok2UserID_t *pUserID, uint32 eError )
{
	Tavok2Auth_s *pFound = std::ranges::find( m_VecTavok2AuthOutstanding, hValidator, &Tavok2Auth_s::m_hAuth );
	if ( pFound == m_VecTavok2AuthOutstanding.end() )
	{
		Warning( "Got Tavok2 authentication response for unknown user\n" );
		return;
	}

	// The entry is moved out and removed before anything else is called, so nothing below depends
	// on a pointer into the list.
	const Tavok2Auth_s auth = std::move( *pFound );
	m_VecTavok2AuthOutstanding.Remove( pFound - m_VecTavok2AuthOutstanding.Base() );
	AssertMsg( std::ranges::count( m_VecTavok2AuthOutstanding, hValidator, &Tavok2Auth_s::m_hAuth ) == 0,
		"Duplicate Tavok Pending auth value found on auth response\n" );

	if ( eError == 0 )
	{
		// The key is good even if the guest limit refuses the record, so the game is told either way.
		const uint32 unAccountID = 2 * pUserID->m_unAccountIDHalf + pUserID->m_unAccountIDParity;
		// The account id is twice the half plus the parity: 5 and 1 give 11. pUserID is read only
		// when there is no error.
		CTavokID tavokID( unAccountID, m_server.GetTavokID().GetEUniverse(), k_EAccountTypeIndividual );
		// If the account is already playing, tavokID becomes the guest's id, and the approval
		// below carries that one.
		InternalSendUserConnect( &tavokID, auth.m_unIPPublic, auth.m_vecCookie, auth.m_flTimeAdded );
		m_server.GetCMInterface().PostTavok2AuthApproved( auth.m_unUserID, tavokID );
	}
	else if ( !m_server.BHasServerFlag( k_EServerFlagLAN ) )
	{
		// A LAN server drops the denial in silence, as OnUserDenied does.
		m_server.GetCMInterface().PostTavok2AuthDenied( auth.m_unUserID, DenyReasonFromValidatorError( eError ) );
	}
}

bool CServerPlayers::_GSRemoveUserConnect( uint32 unUserID )
{
	// Finding nothing is normal, as the entry goes once the validator has answered.
	// _GSSendUserDisconnect ignores the result for that reason.
	const Tavok2Auth_s *pFound = std::ranges::find( m_VecTavok2AuthOutstanding, unUserID, &Tavok2Auth_s::m_unUserID );
	if ( pFound == m_VecTavok2AuthOutstanding.end() )
		return false;

	// The handle is in the entry, so the validation must be ended before the entry is removed.
	m_Tavok2GameServerAuth.EndValidation( pFound->m_hAuth );
	m_VecTavok2AuthOutstanding.Remove( pFound - m_VecTavok2AuthOutstanding.Base() );
	return true;
}

bool CServerPlayers::_GSGetTavok2GetEncryptionKeyToSendToNewClient( void *pvKey, uint32 *pcubKey, int32 cubMaxKey )
{
	const size_t cubRoom = BytesOf( pvKey, cubMaxKey ).size();
	// The whole buffer is cleared first, so after a failure it holds zeros and no leftovers.
	std::fill_n( static_cast< uint8 * >( pvKey ), cubRoom, 0 );

	uint32 cubKey = 0;
	const void *pvLibraryKey = m_Tavok2GameServerAuth.GetEncryptionKeyToSendToNewClient( &cubKey );
	if ( !pvLibraryKey )
		return false;

	*pcubKey = cubKey;
	// The size has already been stored, so the caller learns how much room is needed. A key of 100
	// bytes and room for 64 give false, with *pcubKey at 100 and no part of the key copied.
	if ( cubKey > cubRoom )
		return false;
	std::copy_n( static_cast< const uint8 * >( pvLibraryKey ), cubKey, static_cast< uint8 * >( pvKey ) );
	return true;
}

#include "clientdll/user/user.internal.h"
#include "common/log/enum_names.h"
#include "core1/checksum_crc.h"

#include <algorithm>

static constexpr char k_szKeyConnectCache[] = "Software\\Zorvo\\Tavok\\ConnectCache";
static constexpr char k_szKeyAccounts[] = "Software\\Zorvo\\Tavok\\Accounts";
static constexpr char k_szKeyNoSavePersonalInfo[] = "Software\\Zorvo\\Tavok\\NoSavePersonalInfo";
static constexpr char k_szKeyTavok2Ticket[] = "Tavok2Ticket";
static constexpr char k_szKeyTavok2TicketUniverse[] = "Tavok2TicketUniverse";

static constexpr int k_cchAccountName = 64;
static constexpr int k_cubMaxTavok2Ticket = 4096;

namespace
{
// A login key in its cached form, padded with zeros. The destructor wipes it.
struct CachedLoginKey_t
{
	~CachedLoginKey_t() { explicit_bzero( m_rgch, sizeof( m_rgch ) ); }

	char m_rgch[20] = {};
};
}  // namespace

// The cache does not show account names: an entry is named after a hash of the name, and the universe.
static CFormatBuffer< 128 > BuildConnectCacheKeyName( const char *pchAccountName )
{
	char rgchName[k_cchAccountName];
	Q_strncpy( rgchName, OrEmpty( pchAccountName ), sizeof( rgchName ) );
	_strlwr( rgchName );
	return CFormatBuffer< 128 >( "%s\\%x%x", k_szKeyConnectCache, CRC32_ProcessSingleBuffer( rgchName, Q_strlen( rgchName ) ),
		GTavokEngine().GetConnectedUniverse() );
}

// Returns false if the store has no key for the account. A damaged entry counts as none.
static bool BReadCachedLoginKey( CConfigStore &store, const char *pchAccountName, CachedLoginKey_t *pKey )
{
	uint32 cubKey = store.GetBinaryWatermarked(
		k_EConfigStoreInstall, BuildConnectCacheKeyName( pchAccountName ), pKey->m_rgch, sizeof( pKey->m_rgch ) );
	return cubKey != 0 && cubKey <= sizeof( pKey->m_rgch ) && pKey->m_rgch[sizeof( pKey->m_rgch ) - 1] == '\0';
}

static CUtlString BuildTavokIDKeyName( const char *pchAccountName )
{
	CUtlString strKey = k_szKeyAccounts;
	EUniverse eUniverse = GTavokEngine().GetConnectedUniverse();
	if ( eUniverse != k_EUniversePublic )
		strKey.AppendFormat( "\\%s", PchNameFromEUniverse( eUniverse ) );
	strKey.AppendFormat( "\\%s\\TavokID", OrEmpty( pchAccountName ) );
	return strKey;
}

static bool BMaySavePersonalInfo()
{
	return !GTavokEngine().GetConfigStore().GetBool( k_EConfigStoreInstall, k_szKeyNoSavePersonalInfo, false );
}

// Names the account of the next logon. If that is another one, the session drops what it holds of the former account.
void CUser::SetSessionAccountName( const char *pchAccountName )
{
	if ( Q_stricmp( OrEmpty( pchAccountName ), GetCMInterface().GetAccountName() ) != 0 )
	{
		GetCMInterface().SetPassword( NULL );
		GetCMInterface().SetRememberPassword( false );
		ForgetLoginKey();
		if ( m_bGuardCodeTried )  // else it was set ahead of the name, for the new account
			Set2ndFactorAuthCode( NULL, false );
	}
	GetCMInterface().SetAccountName( pchAccountName );
}

// A session cannot change its account. The new name is for another session, so the service must see the end of this one, and
// the former account's settings must be saved while its id is known.
void CUser::EndSessionOfOtherAccount( const char *pchAccountName )
{
	const bool bSameAccount =
		!GetTavokID().BAnonAccount() && Q_stricmp( OrEmpty( pchAccountName ), GetCMInterface().GetAccountName() ) == 0;
	if ( GetCMInterface().BAccountInUse() && !bSameAccount )
		LogOff();
}

void CUser::SetLoginInformation( const char *pchAccountName, const char *pchPassword, bool bRemember )
{
	EndSessionOfOtherAccount( pchAccountName );
	SetSessionAccountName( pchAccountName );
	GetCMInterface().SetPassword( pchPassword );
	GetCMInterface().SetRememberPassword( bRemember );
	ForgetLoginKey();
	m_bCachedCredentialLogon = false;
	GetConfigStore().FlushToDisk( true );

	// A cached key still serves this logon if the password is empty. The service will send a new one.
	CachedLoginKey_t key;
	if ( BReadCachedLoginKey( GetConfigStore(), pchAccountName, &key ) )
	{
		GetCMInterface().SetLoginKey( key.m_rgch );
		GetConfigStore().RemoveKey( k_EConfigStoreInstall, BuildConnectCacheKeyName( pchAccountName ) );
	}

	GetTavokIDForAccountName( pchAccountName );
	PostLoginInformationSet();
}

bool CUser::SetAccountNameForCachedCredentialLogin( const char *pchAccountName, bool bKnownIdentity )
{
	// Without a key no other logon can follow, so a live session stays as it is.
	CachedLoginKey_t key;
	const bool bHasKey = BReadCachedLoginKey( GetConfigStore(), pchAccountName, &key );
	if ( !bHasKey && !bKnownIdentity && GetCMInterface().BAccountInUse() )
		return false;

	EndSessionOfOtherAccount( pchAccountName );
	SetSessionAccountName( pchAccountName );
	if ( bHasKey )
	{
		GetCMInterface().SetRememberPassword( true );
		GetCMInterface().SetPassword( NULL );
		GetCMInterface().SetLoginKey( key.m_rgch );
		m_bHaveLoginKey = true;
	}
	else if ( !bKnownIdentity )
	{
		Assert( !m_bHaveLoginKey );
		ForgetLoginKey();
		return false;
	}

	m_bCachedCredentialLogon = true;
	bool bRecalled = GetTavokIDForAccountName( pchAccountName );
	if ( bKnownIdentity && !bRecalled )
		return false;
	if ( !bKnownIdentity )
		PostLoginInformationSet();
	return true;
}

void CUser::ForgetLoginKey()
{
	m_bHaveLoginKey = false;
	GetCMInterface().SetLoginKey( NULL );
}

// Gives the session the id that is remembered for the account, or else the provisional one. A live session has the account's
// id already. Returns true if both the id and the account's old-protocol ticket were remembered.
bool CUser::GetTavokIDForAccountName( const char *pchAccountName )
{
	CTavokID tavokID( GetConfigStore().GetUint64( k_EConfigStoreInstall, BuildTavokIDKeyName( pchAccountName ), 0 ) );
	if ( !GetCMInterface().BAccountInUse() )
		SetSessionAccount( tavokID.IsValid() ? tavokID : GetProvisionalTavokID() );
	return LoadTavok2Ticket( true );
}

void CUser::PostLoginInformationSet()
{
	LoginInformationSet_t callback;
	callback.m_tavokID = GetTavokID();
	Q_strncpy( callback.m_rgchAccountName, GetCMInterface().GetAccountName(), sizeof( callback.m_rgchAccountName ) );
	callback.m_bRememberPassword = IsPasswordRemembered();
	PostCallbackToAll( callback );
}

void CUser::SaveTavokIDForAccountName( const char *pchAccountName, CTavokID tavokID )
{
	if ( BMaySavePersonalInfo() )
		GTavokEngine().GetConfigStore().SetUint64(
			k_EConfigStoreInstall, BuildTavokIDKeyName( pchAccountName ), tavokID.ToUint64() );
}

void CUser::ClearAllLoginInformation()
{
	GetConfigStore().RemoveKey( k_EConfigStoreInstall, k_szKeyConnectCache );
	GetCMInterface().SetRememberPassword( false );  // else the next reconnect would store a new key
}

void CUser::OnNewLoginKey( const char *pchLoginKey )
{
	m_bHaveLoginKey = true;
	GetCMInterface().SetPassword( NULL );
	GetCMInterface().SetLoginKey( pchLoginKey );

	if ( IsPasswordRemembered() && BMaySavePersonalInfo() )
	{
		CachedLoginKey_t key;
		Q_strncpy( key.m_rgch, pchLoginKey, sizeof( key.m_rgch ) );
		GetConfigStore().SetBinaryWatermarked( k_EConfigStoreInstall,
			BuildConnectCacheKeyName( GetCMInterface().GetAccountName() ), key.m_rgch, sizeof( key.m_rgch ) );

		// The service is about to drop the former key. If only that were on the disk, a crash would cost the user a password.
		GTavokEngine().GetConfigStore().FlushNow();
	}
	PostCallbackToUI( LogOnCredentialsChanged_t() );
}

void CUser::OnPasswordChanged( const char *pchPassword )
{
	if ( !m_bHaveLoginKey )
		GetCMInterface().SetPassword( pchPassword );
}

void CUser::Set2ndFactorAuthCode( const char *pchCode, bool bDontRememberComputer )
{
	GetCMInterface().Set2ndFactorAuthCode( pchCode, bDontRememberComputer );
	m_bGuardCodeTried = false;
}

bool CUser::GetAccountName( char *pchName, int32 cchName )
{
	const char *pchAccountName = GetCMInterface().GetAccountName();
	if ( cchName <= Q_strlen( pchAccountName ) )
		return false;
	Q_strncpy( pchName, pchAccountName, cchName );
	return true;
}

bool CUser::IsPasswordRemembered()
{
	return GetCMInterface().BRememberPassword();
}

void CUser::SetAccountNameFromTavok2( const char *pchAccountName )
{
	SetSessionAccountName( pchAccountName );
}

bool CUser::SetPasswordFromTavok2( const char *pchPassword )
{
	if ( !m_bCachedCredentialLogon || m_bHaveLoginKey )
		return true;
	GetCMInterface().SetPassword( pchPassword );
	GetCMInterface().SetRememberPassword( true );  // the older library has remembered it
	return false;
}

void CUser::SetTavok2Ticket( const void *pvTicket, int32 cubTicket )
{
	GetCMInterface().SetTavok2Ticket( pvTicket, cubTicket );
}

void CUser::SetTavok2FullASTicket( const void *pvTicket, int32 cubTicket )
{
	GetCMInterface().SetTavok2FullASTicket( pvTicket, cubTicket );
}

uint32 CUser::GetTavok2FullASTicket( void *pvTicket, int32 cubTicket )
{
	return GetCMInterface().GetTavok2FullASTicket( pvTicket, cubTicket );
}

void CUser::SaveTavok2Ticket( const void *pvTicket, uint32 cubTicket )
{
	if ( !BMaySavePersonalInfo() )
		return;
	GetConfigStore().SetBinary( k_EConfigStoreUserLocal, k_szKeyTavok2Ticket, pvTicket, cubTicket );
	GetConfigStore().SetInt( k_EConfigStoreUserLocal, k_szKeyTavok2TicketUniverse, GTavokEngine().GetConnectedUniverse() );
}

// The ticket's layout is the old library's business, but the account's name stands somewhere in it, with its terminator.
static bool BTicketNamesAccount( std::span< const uint8 > ticket, const char *pchAccountName )
{
	std::string_view name( pchAccountName, strlen( pchAccountName ) + 1 );
	auto BSameLetter = []( uint8 a, uint8 b ) { return Q_tolower( a ) == Q_tolower( b ); };
	return !std::ranges::search( ticket, name, BSameLetter ).empty();
}

// Returns whether a ticket is stored for the session's account. With bApply the session gets it.
bool CUser::LoadTavok2Ticket( bool bApply )
{
	if ( !GetTavokID().IsValid() || GetAccountID() == 0 )
		return false;
	if ( GetConfigStore().GetInt( k_EConfigStoreUserLocal, k_szKeyTavok2TicketUniverse, 0 ) !=
		GTavokEngine().GetConnectedUniverse() )
		return false;

	uint8 rgubTicket[k_cubMaxTavok2Ticket];
	uint32 cubStored =
		GetConfigStore().GetBinary( k_EConfigStoreUserLocal, k_szKeyTavok2Ticket, rgubTicket, sizeof( rgubTicket ) );
	uint32 cubTicket = std::min< uint32 >( cubStored, sizeof( rgubTicket ) );
	if ( cubTicket == 0 )
		return false;

	bool bFound = BTicketNamesAccount( { rgubTicket, cubTicket }, GetCMInterface().GetAccountName() );
	if ( !bFound )
		GetConfigStore().RemoveKey( k_EConfigStoreUserLocal, k_szKeyTavok2Ticket );
	else if ( bApply )
		SetTavok2FullASTicket( rgubTicket, cubTicket );
	explicit_bzero( rgubTicket, cubTicket );
	return bFound;
}

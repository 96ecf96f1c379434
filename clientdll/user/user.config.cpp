#include "clientdll/user/user.internal.h"
#include "clientdll/user/usermessages.h"
#include "common/settings/clientdirectories.h"
#include "core0/pathtools.h"
#include "core1/fileio.h"

#include <atomic>

static constexpr int k_cchMaxLanguage = 256;
static constexpr uint32 k_cubMaxDepotKey = 128;

bool CUser::SetConfigString( uint32 eSection, const char *pchKey, const char *pchValue )
{
	return SetUserConfigString( EUserConfigSection( eSection ), OrEmpty( pchKey ), OrEmpty( pchValue ) );
}

bool CUser::GetConfigString( uint32 eSection, const char *pchKey, char *pchValue, int32 cchValue )
{
	return GetUserConfigString( EUserConfigSection( eSection ), OrEmpty( pchKey ), pchValue, cchValue );
}

bool CUser::SetConfigInt( uint32 eSection, const char *pchKey, int32 nValue )
{
	return SetUserConfigInt( EUserConfigSection( eSection ), OrEmpty( pchKey ), nValue );
}

bool CUser::GetConfigInt( uint32 eSection, const char *pchKey, int32 *pnValue )
{
	return BGetUserConfigInt( EUserConfigSection( eSection ), OrEmpty( pchKey ), pnValue );
}

bool CUser::GetConfigStoreKeyName( uint32 eSection, const char *pchKey, char *pchName, int32 cchName )
{
	return BuildUserConfigKey( EUserConfigSection( eSection ), OrEmpty( pchKey ), pchName, cchName );
}

bool CUser::SetLanguage( const char *pchLanguage )
{
	if ( Q_strlen( OrEmpty( pchLanguage ) ) >= k_cchMaxLanguage )
		return false;
	m_sLanguage = pchLanguage;
	return true;
}

bool CUser::GetLanguage( char *pchLanguage, int32 cchLanguage )
{
	Q_strncpy( pchLanguage, m_sLanguage, cchLanguage );
	return true;
}

const char *CUser::GetUserBaseFolder()
{
	return ::GetUserBaseFolder();
}

// Writes the path of a folder below the account's own, and creates that folder.
static bool BMakeAccountFolder( uint32 unAccountID, const char *pchSubFolder, char *pchFolder, int32 cchFolder )
{
	if ( unAccountID == 0 )
	{
		static std::atomic_flag s_bReported;
		AssertAs( s_bReported.test_and_set(), "Calling GetUserConfigFolder before we know our TavokID" );
		return false;
	}

	CUtlStringBuilder path( "%s/userdata/%u/%s", GetUserBaseFolder(), unAccountID, pchSubFolder );
	Q_FixSlashes( path.Access() );
	Q_strncpy( pchFolder, path, cchFolder );
	if ( int( path.Length() ) >= cchFolder )
		return false;

	BCreateDirectoryRecursive( path );
	return true;
}

bool CUser::GetUserConfigFolder( char *pchFolder, int32 cchFolder )
{
	return BMakeAccountFolder( GetAccountID(), "config", pchFolder, cchFolder );
}

bool CUser::GetUserDataFolder( CGameID gameID, char *pchFolder, int32 cchFolder )
{
	AssertAsOrReturn( pchFolder, "pchBuffer", false );
	return BMakeAccountFolder( GetAccountID(), CFormatBuffer< 32 >( "%s/local", gameID.FormatText() ), pchFolder, cchFolder );
}

void CUser::TrackAppUsageEvent( CGameID gameID, uint32 eEvent, const char *pchExtraInfo )
{
	CBaseUser::TrackAppUsageEvent( gameID, eEvent, OrEmpty( pchExtraInfo ) );
}

void CUser::TrackNatTraversalStat( const NatTraversalStat_t *pStat )
{
	if ( !pStat )
		return;

	CClientMsg< MsgClientNatTraversalStatEvent_t > msg;
	memcpy( msg.Body().m_rgubStat, pStat, sizeof( msg.Body().m_rgubStat ) );
	GetCMInterface().BSendClientMsgIfLoggedOn( msg );
}

void CUser::SetClientStat( EClientStat eStat, int64 llValue, AppId_t nAppID, CellID_t unCellID, DepotId_t unDepotID )
{
	GetCMInterface().GetClientStats().AddClientStat2( eStat, llValue, nAppID, unCellID, unDepotID );
}

static CFormatBuffer< 64 > BuildDepotKeyName( DepotId_t unDepotID )
{
	return CFormatBuffer< 64 >( "Software\\Zorvo\\Tavok\\Depots\\%u\\DecryptionKey", unDepotID );
}

void CUser::SetDepotDecryptionKey( DepotId_t unDepotID, const CUtlBuffer &bufKey )
{
	CConfigStore &configStore = GTavokEngine().GetConfigStore();
	if ( bufKey.TellPut() == 0 )
		configStore.RemoveKey( k_EConfigStoreInstall, BuildDepotKeyName( unDepotID ) );
	else
		configStore.SetBinary( k_EConfigStoreInstall, BuildDepotKeyName( unDepotID ), bufKey.Base(), bufKey.TellPut() );
}

// Returns the number of bytes written.
static uint32 ReadKeyFromDepotCache( const char *pchKeyName, uint8 *pubKey )
{
	CUtlBuffer bufFile;
	CKeyValuesAutoDelete pkvKeys( new KeyValues( "depotkeys" ) );
	if ( !BLoadFileIntoBuffer( "depotcache\\depotkeys.vdf", bufFile, true ) || !pkvKeys->LoadFromBuffer( "depotkeys", bufFile ) )
		return 0;

	const char *pchHex = pkvKeys->GetString( pchKeyName );
	return Q_hextobinary( pchHex, Q_strlen( pchHex ), pubKey, k_cubMaxDepotKey );
}

// Older versions of the client kept keys in the user's configuration, and before that in a file of their own.
bool CUser::BGetDepotDecryptionKey( DepotId_t unDepotID, CUtlBuffer *pbufKey )
{
	CFormatBuffer< 32 > olderKeyName( "%u/DecryptionKey3", unDepotID );
	uint8 rgubKey[k_cubMaxDepotKey];
	uint32 cubStored = GTavokEngine().GetConfigStore().GetBinary(
		k_EConfigStoreInstall, BuildDepotKeyName( unDepotID ), rgubKey, sizeof( rgubKey ) );
	if ( cubStored == 0 && GetAccountID() != 0 )
	{
		cubStored = sizeof( rgubKey );
		(void)BGetUserConfigBinary( k_EUserConfigSectionDepots, olderKeyName, rgubKey, &cubStored );  // false if it is only cut
	}
	if ( cubStored == 0 )
		cubStored = ReadKeyFromDepotCache( olderKeyName, rgubKey );
	if ( cubStored == 0 )
		return false;

	pbufKey->Clear();
	pbufKey->Put( rgubKey, std::min( cubStored, k_cubMaxDepotKey ) );
	explicit_bzero( rgubKey, sizeof( rgubKey ) );
	return pbufKey->IsValid();
}

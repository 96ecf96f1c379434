// A user's settings, by section and key.

#include "clientdll/user/base/baseuser.h"

#include "clientdll/engine/config/configstore.h"
#include "common/settings/clientdirectories.h"
#include "core0/pathtools.h"
#include "core1/fileio.h"

namespace
{
class CFullKey
{
public:
	CFullKey( const CBaseUser &user, EUserConfigSection eSection, const char *pchKey )
	{
		user.BuildUserConfigKey( eSection, pchKey, m_rgchKey, sizeof( m_rgchKey ) );
	}

	operator const char *() const { return m_rgchKey; }

private:
	char m_rgchKey[1024];
};

const char *GetDepotsSectionName( EUniverse eUniverse )
{
	if ( eUniverse == k_EUniverseBeta )
		return "depots_beta";
	return eUniverse == k_EUniverseDev ? "depots_dev" : "depots";
}
}  // namespace

const char *CBaseUser::GetUserConfigSectionName( EUserConfigSection eSection ) const
{
	switch ( eSection )
	{
	case k_EUserConfigSectionNews:
		return "news";
	case k_EUserConfigSectionApps:
		return "apps";
	case k_EUserConfigSectionSubscriptions:
		return "subs";
	case k_EUserConfigSectionGameServers:
		return "gs";
	case k_EUserConfigSectionFriends:
		return "friends";
	case k_EUserConfigSectionSystem:
		return "system";
	case k_EUserConfigSectionDepots:
		return GetDepotsSectionName( GetTavokID().GetEUniverse() );
	case k_EUserConfigSectionCache:
		return "cache";
	}
	return "";
}

bool CBaseUser::BuildUserConfigKey( EUserConfigSection eSection, const char *pchKey, char *pchFullKey, int cchFullKey ) const
{
	return cchFullKey > 0 &&
		Q_snprintf( pchFullKey, cchFullKey, "%s\\%s", GetUserConfigSectionName( eSection ), pchKey ? pchKey : "" ) > 0;
}

bool CBaseUser::SetUserConfigString( EUserConfigSection eSection, const char *pchKey, const char *pchValue )
{
	return m_pConfigStore->SetString( k_EConfigStoreUserLocal, CFullKey( *this, eSection, pchKey ), pchValue );
}

bool CBaseUser::SetUserConfigInt( EUserConfigSection eSection, const char *pchKey, int32 nValue )
{
	return m_pConfigStore->SetInt( k_EConfigStoreUserLocal, CFullKey( *this, eSection, pchKey ), nValue );
}

bool CBaseUser::SetUserConfigBinary( EUserConfigSection eSection, const char *pchKey, const void *pvData, uint32 cubData )
{
	return m_pConfigStore->SetBinary( k_EConfigStoreUserLocal, CFullKey( *this, eSection, pchKey ), pvData, cubData );
}

bool CBaseUser::RemoveUserConfigKey( EUserConfigSection eSection, const char *pchKey )
{
	return m_pConfigStore->RemoveKey( k_EConfigStoreUserLocal, CFullKey( *this, eSection, pchKey ) );
}

bool CBaseUser::GetUserConfigString( EUserConfigSection eSection, const char *pchKey, char *pchValue, int cchValue )
{
	const char *pchStored = m_pConfigStore->GetString( k_EConfigStoreUserLocal, CFullKey( *this, eSection, pchKey ), NULL );
	if ( pchStored && cchValue > 0 )
		Q_strncpy( pchValue, pchStored, cchValue );
	return pchStored != NULL;
}

bool CBaseUser::BGetUserConfigInt( EUserConfigSection eSection, const char *pchKey, int32 *pnValue )
{
	Assert( GetTavokID().GetAccountID() );
	CFullKey key( *this, eSection, pchKey );
	bool bSet = m_pConfigStore->IsSet( k_EConfigStoreUserLocal, key );
	*pnValue = bSet ? m_pConfigStore->GetInt( k_EConfigStoreUserLocal, key, 0 ) : 0;
	return bSet;
}

bool CBaseUser::BGetUserConfigBinary( EUserConfigSection eSection, const char *pchKey, void *pvData, uint32 *pcubData )
{
	uint32 cubBuffer = *pcubData;
	*pcubData = m_pConfigStore->GetBinary( k_EConfigStoreUserLocal, CFullKey( *this, eSection, pchKey ), pvData, cubBuffer );
	return *pcubData != 0 && *pcubData <= cubBuffer;
}

bool CBaseUser::GetUserConfigFolder( char *pchFolder, int32 cchFolder )
{
	AssertAsOrReturn( pchFolder, "pchBuffer", false );
	if ( cchFolder <= 0 )
		return false;

	CLargeFormatBuffer folder( "%s/%s", GetUserBaseFolder(), "config" );
	Q_strncpy( pchFolder, folder, cchFolder );
	Q_FixSlashes( pchFolder );
	if ( folder.Length() >= cchFolder )
		return false;

	BCreateDirectoryRecursive( pchFolder );
	return true;
}

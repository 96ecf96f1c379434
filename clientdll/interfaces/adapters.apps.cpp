// The slots of the Apps family that adapters.tbl marks "by hand".

#include "library/adapters.byhand.h"

#include "clientdll/interfaces/adapter.h"
#include "core0/strtools.h"
#include "core0/threadtools.h"
#include "interfaces/iclientappmanager.h"
#include "interfaces/iclientapps.h"
#include "interfaces/iclientuser.h"

#include <map>
#include <mutex>

namespace
{

constexpr int k_cchShortValue = 32;
constexpr int k_cchLanguageList = 255;

// A string that a slot returns by address, or remembers between calls. If a lookup finds no value, the earlier one stays.
class CKeptText
{
public:
	// The lookup works on a copy: the lock is not held while it waits for the engine, and a text that another thread is
	// reading is not written unless it has changed.
	template < class Lookup >
	const char *Update( Lookup fnLookup )
	{
		char szText[sizeof( m_szText )] = {};
		if ( fnLookup( szText ) > 0 )
		{
			std::lock_guard lock( m_mutex );
			if ( strcmp( m_szText, szText ) != 0 )
				Q_strncpy( m_szText, szText, sizeof( m_szText ) );
		}
		return m_szText;
	}

	bool BEquals( const char *pchText )
	{
		std::lock_guard lock( m_mutex );
		return strcmp( m_szText, pchText ) == 0;
	}

private:
	CThreadMutex m_mutex;
	char m_szText[k_cchLanguageList + 1] = {};
};

// All adapters of one version share these.
struct KeptTexts_t
{
	CKeptText m_lowViolence;
	CKeptText m_language;
	CKeptText m_languageList;
};

KeptTexts_t &TextsOfVersion( const HeldInterfaces_t &held )
{
	static CThreadMutex s_mutex;
	static auto &s_mapTexts = *new std::map< int, KeptTexts_t >;  // never destroyed: games keep the addresses
	std::lock_guard lock( s_mutex );
	return s_mapTexts[held.m_nVersion];
}

AppId_t CurrentApp()
{
	return GetDefaultGameID().AppID();
}

// A setting of the current app. Versions without the app manager read it from the app's info.
int32 GetCurrentAppSetting( const HeldInterfaces_t &held, const char *pchKey, char *pchValue )
{
	if ( held.m_pIClientAppManager )
		return held.m_pIClientAppManager->GetAppConfigValue( CurrentApp(), pchKey, pchValue, k_cchShortValue );
	return held.m_pIClientApps->GetAppData( CurrentApp(), pchKey, pchValue, k_cchShortValue );
}

bool BHasRoom( const char *pchValue, int32 cchValue )
{
	return pchValue && cchValue > 0;
}

// Copies as much as fits. Returns the size of the whole text with its NUL.
int32 CopyAnswer( const char *pchAnswer, char *pchValue, int32 cchValue )
{
	if ( BHasRoom( pchValue, cchValue ) )
		Q_strncpy( pchValue, pchAnswer, cchValue );
	return Q_strlen( pchAnswer ) + 1;
}

// Old games choose their low-violence edition by the country "de", so they are told that country exactly when they are
// to use it.
int32 GetDerivedCountry( IClientApps &apps, AppId_t nAppID, char *pchValue, int32 cchValue )
{
	char szLowViolence[k_cchShortValue + 1] = {};
	char szCountry[k_cchShortValue + 1] = {};
	apps.GetAppData( nAppID, "lv", szLowViolence, k_cchShortValue );
	apps.GetAppData( nAppID, "purchasecountry", szCountry, k_cchShortValue );
	if ( Q_atoi( szLowViolence ) >= 1 )
		return CopyAnswer( "de", pchValue, cchValue );
	if ( Q_stricmp( szCountry, "de" ) == 0 )
		return CopyAnswer( "--", pchValue, cchValue );

	int32 cchWhole = CopyAnswer( szCountry, pchValue, cchValue );
	return BHasRoom( pchValue, cchValue ) ? std::min( cchWhole, cchValue ) : cchWhole;
}

}  // namespace

int32 ByHand::GetAppDataWithDerivedKeys(
	const HeldInterfaces_t &held, AppId_t nAppID, const char *pchKey, char *pchValue, int32 cchValue )
{
	auto BKeyIs = [=]( const char *pchName ) { return pchKey && Q_stricmp( pchKey, pchName ) == 0; };

	int32 cchFound = held.m_pIClientApps->GetAppData( nAppID, pchKey, pchValue, cchValue );
	if ( BKeyIs( "country" ) )
		return GetDerivedCountry( *held.m_pIClientApps, nAppID, pchValue, cchValue );
	if ( cchFound > 0 )
		return cchFound;
	return BKeyIs( "installed" ) || BKeyIs( "subscribed" ) ? CopyAnswer( "0", pchValue, cchValue ) : 0;
}

// If the app has no "lv" value, the older interface versions return the result of the previous call. The version that has an
// app manager returns false.
bool ByHand::BIsCurrentAppLowViolence( const HeldInterfaces_t &held )
{
	CKeptText ofThisCall;
	CKeptText &text = held.m_pIClientAppManager ? ofThisCall : TextsOfVersion( held ).m_lowViolence;
	text.Update( [&]( char *pchValue ) { return GetCurrentAppSetting( held, "lv", pchValue ); } );
	return text.BEquals( "1" );
}

const char *ByHand::GetCurrentAppLanguage( const HeldInterfaces_t &held )
{
	return TextsOfVersion( held ).m_language.Update(
		[&]( char *pchValue ) { return GetCurrentAppSetting( held, "language", pchValue ); } );
}

const char *ByHand::GetCurrentAppLanguageList( const HeldInterfaces_t &held )
{
	return TextsOfVersion( held ).m_languageList.Update( [&]( char *pchValue ) {
		return held.m_pIClientApps->GetAppData( CurrentApp(), "extended/languages", pchValue, k_cchLanguageList );
	} );
}

RTime32 ByHand::GetAppPurchaseTime( const HeldInterfaces_t &held, AppId_t nAppID )
{
	RTime32 rtPurchased = 0;
	char szCountry[3] = {};
	held.m_pIClientUser->GetAppOwnershipInfo( nAppID, &rtPurchased, szCountry );
	return rtPurchased;
}

bool ByHand::GetCurrentAppBetaName( const HeldInterfaces_t &held, char *pchName, int32 cchName )
{
	return held.m_pIClientAppManager->GetAppConfigValue( CurrentApp(), "BetaKey", pchName, cchName ) > 0;
}

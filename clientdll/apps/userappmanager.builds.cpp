// Which build of an app the user gets: the configuration, the depots that fit it, and the passwords of branches.

#include "clientdll/apps/userappmanager.internal.h"

#include "clientdll/apps/info/userappinfo.h"
#include "public/callbacks/apps.h"
#include "tavokmessages_clientserver.pb.h"

#include <algorithm>

namespace
{
// A branch's password, as the install store holds it. It is wiped when it is destroyed.
class CBranchPassword
{
public:
	// The password stays "" if the name gives no key. The limit passed is one less than the
	// buffer's size, so the last byte remains the NUL from the initializer.
	CBranchPassword( AppId_t nAppID, const char *pchBranch )
	{
		if ( const CUtlString strKey = GetKey( nAppID, pchBranch ); !strKey.IsEmpty() )
			GTavokEngine().GetConfigStore().GetBinaryWatermarked( k_EConfigStoreInstall, strKey, m_szPassword, k_cchMaxPassword );
	}
	// A plain memset just before the end of the object's life could be optimized away;
	// explicit_bzero is not.
	~CBranchPassword() { explicit_bzero( m_szPassword, sizeof( m_szPassword ) ); }

	const char *Get() const { return m_szPassword; }  // "" if none is stored

	// Stores the characters without a NUL, and refuses an empty or too long password instead of
	// cutting it.
	static bool BStore( AppId_t nAppID, const char *pchBranch, std::string_view password )
	{
		const CUtlString strKey = GetKey( nAppID, pchBranch );
		return !strKey.IsEmpty() && !password.empty() && password.size() <= k_cchMaxPassword &&
			GTavokEngine().GetConfigStore().SetBinaryWatermarked(
				k_EConfigStoreInstall, strKey, password.data(), password.size() );
	}

private:
	// The store's limit for a binary value includes the watermark, so the password gets only the
	// rest.
	static constexpr int k_cchMaxPassword = CConfigStore::k_cubMaxBinary - CConfigStore::k_cubWatermark;

	// Empty for a name that would lead to another key of the store.
	static CUtlString GetKey( AppId_t nAppID, const char *pchBranch )
	{
		CUtlString strKey;
		if ( *pchBranch && !strpbrk( pchBranch, "/\\" ) )
			strKey.Format( "Software\\Zorvo\\Tavok\\BetaPasswords\\%u\\%s", nAppID, pchBranch );
		return strKey;
	}

	char m_szPassword[k_cchMaxPassword + 1] = {};
};

KeyValues *FindDepotsSection( AppId_t nAppID )
{
	return GTavokEngine().GetAppInfoCache().FindSection( nAppID, k_EAppInfoSectionDepots );
}

// Whether a child of the section "depots" is a depot with content for this machine and configuration.
bool BDepotPassesFilter( const KeyValues &kvDepot, KeyValues *pkvFilter )
{
	// A depot without this section fits any configuration.
	KeyValues *pkvRequired = kvDepot.FindKey( "config" );
	return GetDepotIDOfKey( kvDepot ) != k_uDepotIdInvalid && !kvDepot.GetBool( "NoContentDLC" ) &&
		( !pkvRequired || KeyValuesMatchTokens( pkvRequired, pkvFilter ) );
}
}  // namespace

bool CUserAppManager::SetAppConfig( AppId_t nAppID, const uint8 *pubConfig, int32 cubConfig, bool )
{
	if ( nAppID == k_uAppIdInvalid || !pubConfig || cubConfig <= 0 )
		return false;

	CUtlBuffer buf( pubConfig, cubConfig, CUtlBuffer::READ_ONLY );
	KeyValues kvConfig( "" );
	if ( !kvConfig.ReadAsBinary( buf, k_EKeyValuesFromOutside ) )
		return false;

	// The return value says that the config could be read, not that it changed anything. The app
	// is evaluated again only if the merge reports true.
	if ( Applications().GetOrCreateApplication( nAppID ).BMergeUserConfig( kvConfig ) )
		EvaluateApp( nAppID );
	return true;
}

int32 CUserAppManager::GetAppConfigValue( AppId_t nAppID, const char *pchKey, char *pchValue, int32 cchValue )
{
	return m_user.GetAppInfo().GetUserAppConfigValue( nAppID, pchKey, pchValue, cchValue );
}

CKeyValuesAutoDelete CUserAppManager::MakeDepotFilter( KeyValues *pkvConfig )
{
	// The country is set anew for each filter, as it may change while the client runs. The app's
	// config goes into a copy, so it does not leak into the filters of other apps.
	m_pkvClientConfig->SetString( "ipcountry", GTavokEngine().GetIPCountry() );
	CKeyValuesAutoDelete pkvFilter( m_pkvClientConfig->MakeCopy() );
	if ( pkvConfig )
		pkvFilter->MergeFrom( pkvConfig );
	return pkvFilter;
}

bool CUserAppManager::BuildDepotDependency(
	AppId_t nAppID, KeyValues *pkvConfig, CUtlVector< DepotInfo_s > *pvecDepots, const OwnedIDs_t *pvecOwned )
{
	// The binary search needs pvecOwned in ascending order. Without a list, the user's licenses
	// decide.
	const auto BOwns = [&]( uint32 unID ) {
		return pvecOwned ? std::ranges::binary_search( *pvecOwned, unID ) : m_user.GetLicenses().BOwnsAppOrDepot( unID );
	};

	// Apps share depots, so a user can own some of an app that belongs to another account. An update to those would delete
	// the rest.
	pvecDepots->RemoveAll();
	KeyValues *pkvDepots = FindDepotsSection( nAppID );
	if ( !pkvDepots || !BOwns( nAppID ) )
		return false;

	const CKeyValuesAutoDelete pkvFilter = MakeDepotFilter( pkvConfig );
	const CUtlString strBranch = pkvFilter->GetString( "BetaKey" );
	// Lives until the method returns, because the loop passes its buffer to ResolveBranchManifest
	// for each depot.
	const CBranchPassword password( nAppID, strBranch );
	for ( const KeyValues *pkvDepot = pkvDepots->GetFirstSectionKey(); pkvDepot; pkvDepot = pkvDepot->GetNextSectionKey() )
	{
		const DepotId_t unDepotID = GetDepotIDOfKey( *pkvDepot );
		if ( !BDepotPassesFilter( *pkvDepot, pkvFilter ) || !BOwns( unDepotID ) )
			continue;

		DepotInfo_s depot;
		// One depot that cannot be resolved voids the whole result. A shorter list would look like
		// a complete build that has dropped this depot.
		if ( !ResolveBranchManifest( pkvDepots, unDepotID, strBranch, password.Get(), &depot, NULL ) )
		{
			pvecDepots->RemoveAll();
			return false;
		}
		// A nil manifest is no failure: the depot just has no content to install here. Of three
		// depots with one nil, two are listed; if all are nil, the result is false.
		if ( depot.m_gidManifest != k_GIDNil )
			pvecDepots->AddToTail( depot );
	}
	return !pvecDepots->IsEmpty();
}

bool CUserAppManager::BHasBuild( const CTavokClientApp &app )
{
	CUtlVector< DepotInfo_s > vecDepots;
	return BuildDepotDependency( app.GetAppID(), app.GetUserConfig(), &vecDepots );
}

bool CUserAppManager::BAreDlcDepotsMounted( AppId_t nAppID, AppId_t nDLCAppID )
{
	const CTavokClientApp *pApp = FindInstalledApp( nAppID );
	const KeyValues *pkvDepots = FindDepotsSection( nAppID );
	const CKeyValuesAutoDelete pkvFilter = MakeDepotFilter( pApp ? pApp->GetUserConfig() : NULL );
	// A DLC for which no depot passes the filter counts as mounted, since nothing is left to
	// install for it.
	for ( const KeyValues *pkv = pkvDepots ? pkvDepots->GetFirstSectionKey() : NULL; pkv; pkv = pkv->GetNextSectionKey() )
	{
		if ( AppId_t( pkv->GetUint64( "dlcappid" ) ) != nDLCAppID || !BDepotPassesFilter( *pkv, pkvFilter ) )
			continue;
		// Compares only depot ids, so a depot that is mounted with an older manifest counts too.
		// If the app is not installed, the first matching depot gives false.
		if ( !pApp || std::ranges::count( pApp->GetMountedDepots(), GetDepotIDOfKey( *pkv ), &DepotInfo_s::m_unDepotID ) == 0 )
			return false;
	}
	return true;
}

bool CUserAppManager::BCacheBetaPassword( AppId_t nAppID, const char *pchBranch, const char *pchPassword )
{
	// The password is tested before it is stored, so a wrong entry does not replace a good one.
	if ( !pchBranch || !BPasswordFitsBranch( FindDepotsSection( nAppID ), pchBranch, pchPassword ) ||
		!CBranchPassword::BStore( nAppID, pchBranch, pchPassword ) )
		return false;

	EvaluateApp( nAppID );  // the app may have been on this branch, unable to read its manifest ids
	return true;
}

bool CUserAppManager::BIsCachedBetaPasswordValid( AppId_t nAppID, const char *pchBranch )
{
	// Tests the stored password against the app info of this moment. If none is stored, "" is
	// tested.
	return pchBranch && BPasswordFitsBranch( FindDepotsSection( nAppID ), pchBranch, CBranchPassword( nAppID, pchBranch ).Get() );
}

bool CUserAppManager::BRequestBetaPasswords( AppId_t nAppID )
{
	CProtoBufMsg< CMsgClientGetAppBetaPasswords > msg( k_EMsgClientGetAppBetaPasswords );
	msg.Body().set_app_id( nAppID );
	// True means only that the request was sent. The passwords arrive later, in
	// RecvAppBetaPasswords.
	return m_user.GetCMInterface().BSendProtoBufMsgIfLoggedOn( msg );
}

void CUserAppManager::RecvAppBetaPasswords( const CMsgClientGetAppBetaPasswordsResponse &response )
{
	for ( const auto &branch : response.betapasswords() )
		CBranchPassword::BStore( response.app_id(), branch.betaname().c_str(), branch.betapassword() );
	// All passwords are stored before the one evaluation, and the callback comes last, so its
	// receivers find the app already evaluated.
	EvaluateApp( response.app_id() );
	m_user.PostCallbackToAll( AppBetaPasswordsReceived_t{ response.app_id() } );
}

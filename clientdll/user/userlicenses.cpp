#include "clientdll/user/userlicenses.h"

#include "clientdll/apps/info/appinfocache.h"
#include "clientdll/apps/info/packageinfocache.h"
#include "clientdll/apps/info/userappinfo.h"
#include "clientdll/apps/userappmanager.h"
#include "clientdll/cm/cmmessages.h"
#include "clientdll/friends/userfriends.h"
#include "clientdll/user/base/messagejob.h"
#include "clientdll/user/user.internal.h"
#include "common/messages/messageobjects.h"
#include "common/settings/deployment.h"
#include "common/settings/registry.h"
#include "core1/utlbuffer.h"
#include "core1/validate.h"
#include "corestd/commandline.h"
#include "public/rtime.h"
#include "tavokmessages_clientserver.pb.h"

#include <algorithm>
#include <vector>

static CCommandLineParam s_paramCyberCafe( "-cybercafe", "Forces cyber cafe mode for debugging" );

static constexpr PackageId_t k_unPackageIDBase = 0;
static constexpr PackageId_t k_unPackageIDPlaceholder = 0x7FFFFFFF;  // no info exists for it

static constexpr char k_szKeyLicenses[] = "Licenses";
static constexpr int k_cubMaxStoredLicense = 1024;
static constexpr int k_cMaxIDsToPrint = 31;

namespace
{
#pragma pack( push, 1 )
struct MsgClientCancelLicense_t
{
	static constexpr EMsg k_eMsg = k_EMsgClientCancelLicense;
	PackageId_t m_unPackageID;
	int32 m_nCancelReason;
};
#pragma pack( pop )
}  // namespace

void CTavokLicense::SetPurchaseCountryCode( const char *pchCode )
{
	memset( m_rgchPurchaseCountryCode, 0, sizeof( m_rgchPurchaseCountryCode ) );
	Q_strncpy( m_rgchPurchaseCountryCode, pchCode, sizeof( m_rgchPurchaseCountryCode ) );
}

bool CTavokLicense::BIsExpired( RTime32 rtimeNow ) const
{
	return ( m_unFlags & k_ELicenseFlagsExpired ) || ( m_rtimeNextProcess != 0 && rtimeNow > m_rtimeNextProcess );
}

bool CTavokLicense::BWriteToBuf( CUtlBuffer &buf ) const
{
	CLicenseInfo info;
	info.SetPackageID( m_unPackageID );
	info.SetTimeCreated( m_rtimeCreated );
	info.SetTimeNextProcess( m_rtimeNextProcess );
	info.SetMinuteLimit( m_nMinuteLimit );
	info.SetMinutesUsed( m_nMinutesUsed );
	info.SetPaymentMethod( m_ePaymentMethod );
	info.SetPurchaseCountryCode( m_rgchPurchaseCountryCode );
	info.SetFlags( m_unFlags );
	info.SetTerritoryCode( m_nTerritoryCode );
	info.SetLicenseType( m_eLicenseType );
	return info.BWriteToBuffer( buf );
}

bool CTavokLicense::BReadFromBuf( CUtlBuffer &buf )
{
	CLicenseInfo info;
	if ( !info.BReadFromBuffer( buf ) )
		return false;

	m_unPackageID = info.GetPackageID();
	m_rtimeCreated = info.GetTimeCreated();
	m_rtimeNextProcess = info.GetTimeNextProcess();
	m_nMinuteLimit = info.GetMinuteLimit();
	m_nMinutesUsed = info.GetMinutesUsed();
	m_ePaymentMethod = EPaymentMethod( info.GetPaymentMethod() );
	SetPurchaseCountryCode( info.GetPurchaseCountryCode() );
	m_unFlags = info.GetFlags();
	m_nTerritoryCode = info.GetTerritoryCode();
	m_eLicenseType = ELicenseType( info.GetLicenseType() );
	return true;
}

CUserLicenses::CUserLicenses( CUser &user ) : CUserPart( user ), m_user( user ) {}

DEFINE_VALIDATE( CUserLicenses, m_vecLicenses, m_treeLicensesChanged, m_vecAppIDs )

void CUserLicenses::OnAccountChanged( CTavokID )
{
	m_vecLicenses.RemoveAll();
	m_treeLicensesChanged.RemoveAll();
	m_bLicensesReceived = false;
	m_bLicensesChanged = false;
	m_bAppsChanged = false;
	m_vecAppIDs.RemoveAll();
	m_bCyberCafe = false;
	m_bAcademicAccount = false;
}

void CUserLicenses::LoadAccount()
{
	LoadLicenses();
	m_bLicensesReceived = false;
}

void CUserLicenses::LoadLicenses()
{
	CConfigStore &configStore = m_user.GetConfigStore();
	m_vecLicenses.RemoveAll();
	int cKeys = configStore.GetSubKeyCount( k_EConfigStoreUserLocal, k_szKeyLicenses );
	for ( int iKey = 0; iKey < cKeys; iKey++ )
	{
		CFormatBuffer< 64 > key(
			"%s\\%s", k_szKeyLicenses, configStore.GetSubKeyName( k_EConfigStoreUserLocal, k_szKeyLicenses, iKey ) );
		uint8 rgubStored[k_cubMaxStoredLicense];
		uint32 cubStored = configStore.GetBinaryWatermarked( k_EConfigStoreUserLocal, key, rgubStored, sizeof( rgubStored ) );
		if ( cubStored == 0 )
			continue;

		CUtlBuffer buf( rgubStored, std::min< uint32 >( cubStored, sizeof( rgubStored ) ), CUtlBuffer::READ_ONLY );
		int iLicense = m_vecLicenses.AddToTail();
		bool bRead = m_vecLicenses[iLicense].BReadFromBuf( buf );
		AssertAs( bRead, "m_vecLicenses[ m_vecLicenses.AddToTail() ].BReadFromBuf( buf )" );
	}
}

void CUserLicenses::SaveLicenses() const
{
	CConfigStore &configStore = m_user.GetConfigStore();
	configStore.RemoveKey( k_EConfigStoreUserLocal, k_szKeyLicenses );
	CUtlBuffer buf;
	for ( const CTavokLicense &license : m_vecLicenses )
	{
		buf.Clear();
		bool bWritten = license.BWriteToBuf( buf );
		AssertAs( bWritten, "m_vecLicenses[ iLicense ].BWriteToBuf( buf )" );
		configStore.SetBinaryWatermarked( k_EConfigStoreUserLocal,
			CFormatBuffer< 64 >( "%s\\%u", k_szKeyLicenses, license.m_unPackageID ), buf.Base(), buf.TellPut() );
	}
}

static std::vector< LicenseInfo_t > SortedWithoutDuplicates( const CUtlVector< CTavokLicense > &vecLicenses )
{
	std::vector< LicenseInfo_t > vecSorted( vecLicenses.begin(), vecLicenses.end() );
	std::ranges::sort( vecSorted );
	vecSorted.erase( std::ranges::unique( vecSorted ).begin(), vecSorted.end() );
	return vecSorted;
}

// Swaps the lists, or returns false if vecNew holds the same records. It compares sorted copies: searching one list for each
// record of the other takes seconds with 10,000 licenses.
bool CUserLicenses::BReplace( CUtlVector< CTavokLicense > &vecNew )
{
	std::vector< LicenseInfo_t > vecInOnlyOne;
	std::ranges::set_symmetric_difference(
		SortedWithoutDuplicates( m_vecLicenses ), SortedWithoutDuplicates( vecNew ), std::back_inserter( vecInOnlyOne ) );
	if ( vecInOnlyOne.empty() )
		return false;

	for ( const LicenseInfo_t &license : vecInOnlyOne )
		m_treeLicensesChanged.InsertIfAbsent( license.m_unPackageID );
	m_vecLicenses.Swap( vecNew );
	return true;
}

bool CUserLicenses::SetLicenses( CUtlVector< CTavokLicense > &vecNew )
{
	bool bChanged = BReplace( vecNew );
	if ( bChanged )
		SaveLicenses();

	// The first list after a logon is announced even if it equals the stored one.
	bool bFirst = !std::exchange( m_bLicensesReceived, true );
	m_bLicensesChanged |= bChanged || bFirst;
	BCheckLicensesUpdated( true );
	if ( bFirst )
		m_user.GetAppInfo().BSendClientAppInfoUpdate( true );
	return bChanged;
}

bool CUserLicenses::BIsBasePackage( PackageId_t unPackageID )
{
	return unPackageID == k_unPackageIDBase || unPackageID == PackageId_t( g_PackageIDAnonymous.GetInt() );
}

// Creates the app's record, so an app that is not known is asked for.
static bool BAppKnown( AppId_t nAppID )
{
	const CAppData *pApp = GTavokEngine().GetAppInfoCache().GetAppData( nAppID );
	return pApp->BHasInfo() || pApp->BIsUnknownToService();
}

// It never stops early, so that all that is missing goes into one request. A list without a base package is incomplete.
bool CUserLicenses::BLicensedProductsKnown() const
{
	bool bAllKnown = true;
	bool bClientAppKnown = false;
	for ( const CTavokLicense &license : m_vecLicenses )
	{
		if ( license.m_unPackageID == k_unPackageIDPlaceholder || license.m_unPackageID == k_uPackageIdInvalid )
			continue;

		const CPackageInfo *pPackage = GTavokEngine().GetPackageInfoCache().GetPackageInfo( license.m_unPackageID, true );
		bAllKnown &= pPackage->BHasInfo() || pPackage->BIsUnknownToService();
		for ( AppId_t nAppID : pPackage->GetAppIDs() )
			bAllKnown &= BAppKnown( nAppID );
		if ( BIsBasePackage( license.m_unPackageID ) )
			bClientAppKnown = BAppKnown( g_AppIDClient.GetInt() );
	}
	return bAllKnown && bClientAppKnown;
}

CUtlVector< AppId_t > CUserLicenses::CollectAppIDs() const
{
	CUtlVector< AppId_t > vecAppIDs;
	for ( const CTavokLicense &license : m_vecLicenses )
	{
		if ( const CPackageInfo *pPackage = GTavokEngine().GetPackageInfoCache().GetPackageInfo( license.m_unPackageID, false ) )
			vecAppIDs.AddVectorToTail( pPackage->GetAppIDs() );
	}
	return vecAppIDs;
}

bool CUserLicenses::BCheckLicensesUpdated( bool bRefreshMissingApps )
{
	// A package can gain apps, or become known to the service, while the licenses stay the same.
	if ( CUtlVector< AppId_t > vecAppIDs = CollectAppIDs(); !std::ranges::equal( vecAppIDs, m_vecAppIDs ) )
	{
		m_vecAppIDs.Swap( vecAppIDs );
		m_bAppsChanged = bRefreshMissingApps = true;
	}
	if ( !m_bLicensesChanged && !m_bAppsChanged )
		return true;
	if ( !m_bLicensesReceived )
		return false;

	if ( bRefreshMissingApps )
		GTavokEngine().GetAppInfoCache().MarkUnknownAppsForUpdate();
	if ( !BLicensedProductsKnown() )
		return false;

	m_bLicensesChanged = false;
	m_bAppsChanged = false;
	UpdateCyberCafeAndAcademicFlags();
	m_user.GetAppManager().OnLicensesComplete();
	m_user.PostCallbackToUI( LicensesUpdated_t() );
	for ( PackageId_t unPackageID : std::exchange( m_treeLicensesChanged, {} ) )
		m_user.PostCallbackToUI( LicenseChanged_t{ unPackageID } );
	return true;
}

void CUserLicenses::GrantAnonymousLicense()
{
	CTavokLicense license;
	license.m_unPackageID = g_PackageIDAnonymous.GetInt();
	license.m_rtimeCreated = GTavokEngine().GetServerRealTime();
	license.m_eLicenseType = k_ELicenseTypeSinglePurchase;
	license.SetPurchaseCountryCode( GTavokEngine().GetIPCountry() );

	CUtlVector< CTavokLicense > vecLicenses;
	vecLicenses.AddToTail( license );
	m_bLicensesReceived = false;  // it is the first list of this logon, even if an earlier logon made an equal one
	SetLicenses( vecLicenses );
}

// The account of a cyber cafe is shared by its guests, so it appears online only if the owner has asked for that.
static bool BCafeAllowsFriends()
{
	uint32 unEnabled = 0;
	return BGetRegistryValueUint(
			   k_ERegKeyRootCurrentUser, "Software\\Zorvo\\Tavok\\Cafe", "FriendsAutoLoginEnabled", &unEnabled ) &&
		unEnabled != 0;
}

void CUserLicenses::UpdateCyberCafeAndAcademicFlags()
{
	m_bCyberCafe = GTavokEngine().GetConnectedUniverse() != k_EUniversePublic && s_paramCyberCafe.BIsPresent();
	m_bAcademicAccount = false;

	RTime32 rtimeNow = GTavokEngine().GetServerRealTime();
	for ( const CTavokLicense &license : m_vecLicenses )
	{
		if ( !license.BIsActive( rtimeNow ) )
			continue;
		m_bCyberCafe |= license.m_unPackageID == PackageId_t( g_PackageIDCyberCafe.GetInt() );
		m_bAcademicAccount |= BSettingListsID( g_PackageIDsAcademic, license.m_unPackageID );
	}

	if ( m_bCyberCafe && !BCafeAllowsFriends() )
		m_user.UserFriends().SetPersonaState( k_EPersonaStateOffline );
}

const CTavokLicense &CUserLicenses::GetLicense( uint32 nLicenseIndex ) const
{
	static constexpr CTavokLicense k_licenseNone;
	AssertAsOrReturn(
		nLicenseIndex < GetNumLicenses(), "nLicenseIndex < static_cast<uint32>( m_vecLicenses.Count() )", k_licenseNone );
	return m_vecLicenses[nLicenseIndex];
}

bool CUserLicenses::GetLicenseInfo( uint32 i, RTime32 *prtimeCreated, RTime32 *prtimeNextProcess, uint32 *pnMinuteLimit,
	uint32 *pnMinutesUsed, EPaymentMethod *pePaymentMethod, uint32 *punFlags, uint32 *pnTerritoryCode,
	char *pchCountryCode ) const
{
	if ( i >= GetNumLicenses() )
		return false;

	const CTavokLicense &license = GetLicense( i );
	*prtimeCreated = license.m_rtimeCreated;
	*prtimeNextProcess = license.GetTimeNextProcess();
	*pnMinuteLimit = license.m_nMinuteLimit;
	*pnMinutesUsed = license.m_nMinutesUsed;
	*pePaymentMethod = license.m_ePaymentMethod;
	*punFlags = license.m_unFlags;
	*pnTerritoryCode = license.m_nTerritoryCode;
	Q_strncpy( pchCountryCode, license.m_rgchPurchaseCountryCode, sizeof( license.m_rgchPurchaseCountryCode ) );
	return true;
}

bool CUserLicenses::BOwnsAppOrDepot( uint32 unAppOrDepotID ) const
{
	RTime32 rtimeNow = GTavokEngine().GetServerRealTime();
	for ( const CTavokLicense &license : m_vecLicenses )
	{
		if ( license.BIsActive( rtimeNow ) && m_user.BPackageIncludes( license.m_unPackageID, unAppOrDepotID ) )
			return true;
	}
	return false;
}

bool CUserLicenses::GetAppOwnershipInfo( AppId_t nAppID, RTime32 *prtimeCreated, char *pchCountryCode ) const
{
	const CTavokLicense *pOldest = NULL;
	for ( const CTavokLicense &license : m_vecLicenses )
	{
		if ( ( !pOldest || license.m_rtimeCreated < pOldest->m_rtimeCreated ) &&
			m_user.BPackageIncludes( license.m_unPackageID, nAppID ) )
			pOldest = &license;
	}
	if ( !pOldest )
		return false;

	*prtimeCreated = pOldest->m_rtimeCreated;
	Q_strncpy( pchCountryCode, pOldest->m_rgchPurchaseCountryCode, sizeof( pOldest->m_rgchPurchaseCountryCode ) );
	return true;
}

bool CUserLicenses::CancelLicense( PackageId_t unPackageID, int32 nCancelReason )
{
	CClientMsg< MsgClientCancelLicense_t > msg;
	msg.Body() = { unPackageID, nCancelReason };
	return m_user.GetCMInterface().BSendClientMsgIfLoggedOn( msg );
}

static void PrintIDs( const char *pchHeading, const CUtlVector< uint32 > &vecIDs )
{
	CUtlString strIDs = vecIDs.Count() > k_cMaxIDsToPrint ? "..." : "";
	for ( int i = 0; i < vecIDs.Count() && vecIDs.Count() <= k_cMaxIDsToPrint; i++ )
		strIDs.AppendFormat( "%u, ", vecIDs[i] );
	Msg( "%s%s (%u in total)\n", pchHeading, strIDs.Get(), vecIDs.Count() );
}

void CUserLicenses::PrintLicenses() const
{
	for ( const CTavokLicense &license : m_vecLicenses )
	{
		CPackageInfo *pPackage = GTavokEngine().GetPackageInfoCache().GetPackageInfo( license.m_unPackageID, false );
		if ( !pPackage || !pPackage->BHasInfo() )
		{
			Msg( "License Unknown (%u): missing package data\n", license.m_unPackageID );
			continue;
		}

		Msg( "License %s (%u):\n", pPackage->GetName(), license.m_unPackageID );
		Msg( " - State   : %s%s", license.BIsActive( GTavokEngine().GetServerRealTime() ) ? "Active" : "Expired",
			license.m_unFlags & k_ELicenseFlagsLowViolence ? " - Low Violence " : "" );
		Msg(
			" - Created : %s in %s\n", CRTime::FormatLocalDateTime( license.m_rtimeCreated ), license.m_rgchPurchaseCountryCode );
		PrintIDs( " - Apps    : ", pPackage->GetAppIDs() );
		PrintIDs( " - Depots   : ", pPackage->GetDepotIDs() );
	}
}

static void PrintLicensesCommand( uintptr_t, CConCommandArgs &, ConCommand * )
{
	GTavokEngine().RunOnMainLoop( [] {
		if ( CUser *pUser = GTavokEngine().FindFirstClientUser() )
			pUser->GetLicenses().PrintLicenses();
	} );
}
static ConCommand s_commandPrintLicenses( "licenses_print3", PrintLicensesCommand, "display users's Tavok3 licenses" );

static CTavokLicense ToLicense( const CMsgClientLicenseList::License &entry )
{
	CTavokLicense license;
	license.m_unPackageID = entry.package_id();
	license.m_rtimeCreated = entry.time_created();
	license.m_rtimeNextProcess = entry.time_next_process();
	license.m_nMinuteLimit = entry.minute_limit();
	license.m_nMinutesUsed = entry.minutes_used();
	license.m_ePaymentMethod = EPaymentMethod( entry.payment_method() );
	license.m_unFlags = entry.flags();
	license.SetPurchaseCountryCode( entry.purchase_country_code().c_str() );
	license.m_nTerritoryCode = entry.territory_code();
	license.m_eLicenseType = ELicenseType( entry.license_type() );
	return license;
}

static void OnLicenseList( CUser &user, CProtoBufMsg< CMsgClientLicenseList > &msg )
{
	if ( msg.Body().eresult() != k_EResultOK )
		return;

	CUtlVector< CTavokLicense > vecLicenses( 0, msg.Body().licenses_size() );
	for ( const CMsgClientLicenseList::License &entry : msg.Body().licenses() )
	{
		vecLicenses.AddToTail( ToLicense( entry ) );
		GTavokEngine().GetPackageInfoCache().SetLatestChangeNumber( entry.package_id(), entry.change_number() );
	}
	user.GetLicenses().SetLicenses( vecLicenses );
}

static const CMessageJobType s_licenseList( "LicenseList", k_EMsgClientLicenseList, OnLicenseList );
static const CUICallbackJobType s_cancelLicenseResponse(
	"CancelLicenseResponse", k_EMsgClientCancelLicenseResponse,
	[]( const MsgClientGenericResponse_t &body ) { return CancelLicenseResult_t{ body.m_eResult }; }, k_EShortMsgReadsZeros );

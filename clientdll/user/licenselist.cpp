#include "clientdll/user/licenselist.h"

#include "clientdll/engine/config/configstore.h"
#include "common/messages/messageobjects.h"
#include "core1/utlbuffer.h"

#include <algorithm>
#include <vector>

static constexpr char k_szKeyLicenses[] = "Licenses";
static constexpr int k_cubMaxStoredLicense = 1024;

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

const CTavokLicense &CLicenseList::GetLicense( uint32 nLicenseIndex ) const
{
	static constexpr CTavokLicense k_licenseNone;
	AssertAsOrReturn(
		nLicenseIndex < uint32( Count() ), "nLicenseIndex < static_cast<uint32>( m_vecLicenses.Count() )", k_licenseNone );
	return m_vecLicenses[nLicenseIndex];
}

static std::vector< LicenseInfo_t > SortedWithoutDuplicates( const CUtlVector< CTavokLicense > &vecLicenses )
{
	std::vector< LicenseInfo_t > vecSorted( vecLicenses.begin(), vecLicenses.end() );
	std::ranges::sort( vecSorted );
	vecSorted.erase( std::ranges::unique( vecSorted ).begin(), vecSorted.end() );
	return vecSorted;
}

// Compares sorted copies: searching one list for each record of the other takes seconds with 10,000 licenses.
bool CLicenseList::BReplace( CUtlVector< CTavokLicense > &vecNew )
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

CUtlVector< PackageId_t > CLicenseList::TakeChangedPackages()
{
	CUtlVector< PackageId_t > vecPackages;
	for ( PackageId_t unPackageID : m_treeLicensesChanged )
		vecPackages.AddToTail( unPackageID );
	m_treeLicensesChanged.RemoveAll();
	return vecPackages;
}

void CLicenseList::Load( CConfigStore &configStore )
{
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

void CLicenseList::Save( CConfigStore &configStore ) const
{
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

void CLicenseList::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "CLicenseList", this, pchName );
	ValidateObj( m_vecLicenses );
	ValidateObj( m_treeLicensesChanged );
}

#pragma once

// The licenses of the user's account: one record for each package that it holds.
//
//	if ( m_user.GetLicenses().BOwnsAppOrDepot( nAppID ) ) ...
//	for ( const CTavokLicense &license : m_user.GetLicenses() ) ...
//
// The service sends the whole list after each logon and after every change. LicensesUpdated_t tells the hosts of it, and
// LicenseChanged_t names each package that changed. Both wait until the info about all licensed packages and their apps has
// arrived: the licenses are "complete" then. A copy of the list is kept in the user-local configuration, so that the licenses
// are known before the next logon and in offline mode.

#include "clientdll/user/base/userpart.h"
#include "public/core1/utlrbtree.h"
#include "public/core1/utlvector.h"
#include "public/tavoktypes.h"

#include <compare>

class CUser;
class CUtlBuffer;

// A new member also goes into CLicenseInfo (messageobjects.h), BWriteToBuf, BReadFromBuf and ToLicense.
struct LicenseInfo_t
{
	auto operator<=>( const LicenseInfo_t & ) const = default;

	PackageId_t m_unPackageID = k_uPackageIdInvalid;
	RTime32 m_rtimeCreated = 0;
	RTime32 m_rtimeNextProcess = 0;  // when the service renews or ends the license; 0 for never
	int32 m_nMinuteLimit = 0;
	int32 m_nMinutesUsed = 0;
	EPaymentMethod m_ePaymentMethod = {};
	uint32 m_unFlags = 0;                    // of ELicenseFlags
	char m_rgchPurchaseCountryCode[3] = {};  // zeros behind the string, so that records compare as a whole
	int32 m_nTerritoryCode = 0;
	ELicenseType m_eLicenseType = k_ELicenseTypeNone;
};

class CTavokLicense : public LicenseInfo_t
{
public:
	// Keeps the first two characters.
	void SetPurchaseCountryCode( const char *pchCode );

	// 1, a time long past, for a license that is flagged as expired.
	RTime32 GetTimeNextProcess() const { return m_unFlags & k_ELicenseFlagsExpired ? 1 : m_rtimeNextProcess; }

	// rtimeNow is the service's time, not this machine's.
	bool BIsExpired( RTime32 rtimeNow ) const;
	bool BIsActive( RTime32 rtimeNow ) const { return !BIsExpired( rtimeNow ); }

	// The stored form, a binary CLicenseInfo. A failed read leaves the record as it was.
	[[nodiscard]] bool BWriteToBuf( CUtlBuffer &buf ) const;
	[[nodiscard]] bool BReadFromBuf( CUtlBuffer &buf );
};

class CUserLicenses final : public CUserPart
{
public:
	explicit CUserLicenses( CUser &user );

	// Whether the list has come since the last LogOn, and whether it is complete.
	bool BHasReceivedLicenses() const { return m_bLicensesReceived; }
	bool BLicensesComplete() const { return m_bLicensesReceived && !m_bLicensesChanged; }

	// Whether an active license includes the app or depot. It looks through the whole list.
	bool BOwnsAppOrDepot( uint32 unAppOrDepotID ) const;

	// The packages that cost nothing: the one that every account holds, and the one of anonymous accounts.
	static bool BIsBasePackage( PackageId_t unPackageID );

	// The records, active or not, in the service's order.
	const CTavokLicense *begin() const { return m_vecLicenses.begin(); }
	const CTavokLicense *end() const { return m_vecLicenses.end(); }

	// Methods of IClientUser. GetAppOwnershipInfo gives time and country of the oldest license that includes the app; it
	// returns false, writing nothing, if none does. The two flags are up to date when the licenses are complete.
	bool BIsSubscribedApp( AppId_t nAppID ) const { return BOwnsAppOrDepot( nAppID ); }
	bool GetAppOwnershipInfo( AppId_t nAppID, RTime32 *prtimeCreated, char *pchCountryCode ) const;
	bool BIsCyberCafe() const { return m_bCyberCafe; }
	bool BIsAcademicAccount() const { return m_bAcademicAccount; }

	// Methods of IClientBilling. An index out of range asserts and reads as a default record.
	uint32 GetNumLicenses() const { return m_vecLicenses.Count(); }
	const CTavokLicense &GetLicense( uint32 nLicenseIndex ) const;
	PackageId_t GetLicensePackageID( uint32 i ) const { return GetLicense( i ).m_unPackageID; }
	RTime32 GetLicenseTimeCreated( uint32 i ) const { return GetLicense( i ).m_rtimeCreated; }
	RTime32 GetLicenseTimeNextProcess( uint32 i ) const { return GetLicense( i ).GetTimeNextProcess(); }
	uint32 GetLicenseMinuteLimit( uint32 i ) const { return GetLicense( i ).m_nMinuteLimit; }
	uint32 GetLicenseMinutesUsed( uint32 i ) const { return GetLicense( i ).m_nMinutesUsed; }
	EPaymentMethod GetLicensePaymentMethod( uint32 i ) const { return GetLicense( i ).m_ePaymentMethod; }
	uint32 GetLicenseFlags( uint32 i ) const { return GetLicense( i ).m_unFlags; }
	uint32 GetLicenseTerritoryCode( uint32 i ) const { return GetLicense( i ).m_nTerritoryCode; }
	const char *GetLicensePurchaseCountryCode( uint32 i ) const { return GetLicense( i ).m_rgchPurchaseCountryCode; }
	bool GetLicenseInfo( uint32 i, RTime32 *prtimeCreated, RTime32 *prtimeNextProcess, uint32 *pnMinuteLimit,
		uint32 *pnMinutesUsed, EPaymentMethod *pePaymentMethod, uint32 *punFlags, uint32 *pnTerritoryCode,
		char *pchCountryCode ) const;  // false for an index out of range
	bool CancelLicense( PackageId_t unPackageID, int32 nCancelReason );

	// Takes the service's list and returns whether it differs from the last one; if so, vecNew receives the old records.
	bool SetLicenses( CUtlVector< CTavokLicense > &vecNew );

	// For an anonymous account, to which the service sends no list. All of them hold the same package.
	void GrantAnonymousLicense();

	// Posts LicensesUpdated_t and the changed packages if that is due and possible. Returns false while it is still due.
	// CProductInfoJob calls it when it has brought info about packages or apps.
	bool BCheckLicensesUpdated( bool bRefreshMissingApps );

	void PrintLicenses() const;
	void Validate( CValidator &validator, const char *pchName );

private:
	void OnAccountChanged( CTavokID tavokIDFormer ) override;
	void LoadAccount() override;
	bool BReplace( CUtlVector< CTavokLicense > &vecNew );
	void LoadLicenses();
	void SaveLicenses() const;
	bool BLicensedProductsKnown() const;
	CUtlVector< AppId_t > CollectAppIDs() const;  // of all packages, in the order of the licenses
	void UpdateCyberCafeAndAcademicFlags();

	CUser &m_user;
	CUtlVector< CTavokLicense > m_vecLicenses;
	CUtlRBTree< PackageId_t > m_treeLicensesChanged;  // the packages that the next LicensesUpdated_t is about
	bool m_bLicensesReceived = false;                 // since the last LogOn
	bool m_bLicensesChanged = false;                  // LicensesUpdated_t is due, and until then the list is not complete
	bool m_bAppsChanged = false;                      // LicensesUpdated_t is due for a package's new apps
	CUtlVector< AppId_t > m_vecAppIDs;                // CollectAppIDs at the last BCheckLicensesUpdated
	bool m_bCyberCafe = false;
	bool m_bAcademicAccount = false;
};

#pragma once

// The licenses of one account: one record for each package that it holds.

#include "core1/utlrbtree.h"
#include "core1/utlvector.h"
#include "public/tavoktypes.h"

#include <compare>

class CConfigStore;
class CUtlBuffer;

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

// The service always sends the whole list. This class works out which packages that changed, and keeps a copy in the
// user-local configuration, so that the licenses are known before the next logon and in offline mode.
class CLicenseList
{
public:
	int Count() const { return m_vecLicenses.Count(); }
	const CTavokLicense *begin() const { return m_vecLicenses.begin(); }
	const CTavokLicense *end() const { return m_vecLicenses.end(); }

	// An index out of range asserts and gives a default record.
	const CTavokLicense &GetLicense( uint32 nLicenseIndex ) const;

	// Returns false, and keeps its order, if vecNew holds the same records. Otherwise the two lists are swapped.
	bool BReplace( CUtlVector< CTavokLicense > &vecNew );

	// The packages whose records BReplace added, removed or changed since the last call, in ascending order.
	CUtlVector< PackageId_t > TakeChangedPackages();

	void Load( CConfigStore &configStore );
	void Save( CConfigStore &configStore ) const;

	void Validate( CValidator &validator, const char *pchName );

private:
	CUtlVector< CTavokLicense > m_vecLicenses;  // in the service's order
	CUtlRBTree< PackageId_t > m_treeLicensesChanged;
};

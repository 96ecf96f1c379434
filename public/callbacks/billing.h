#pragma once

// Callback records about licenses, guest passes, the wallet and purchases inside a game.
// "UI" means the user's pipes that belong to no app.

#include "public/tavoktypes.h"

#pragma pack( push, 4 )

// To the UI: the license list has arrived, or the apps of a licensed package have changed. The info of every licensed package and
// app is known.
struct LicensesUpdated_t
{
	static constexpr int k_iCallback = 125;
	uint8 m_ubUnused = 0;
};
static_assert( sizeof( LicensesUpdated_t ) == 1 );

// To the UI, after LicensesUpdated_t: a license for this package was added, removed or changed.
struct LicenseChanged_t
{
	static constexpr int k_iCallback = 905;
	PackageId_t m_unPackageID = 0;
};
static_assert( sizeof( LicenseChanged_t ) == 4 );

// To the UI: the service's answer to CancelLicense.
struct CancelLicenseResult_t
{
	static constexpr int k_iCallback = 409;
	EResult m_eResult = {};
};
static_assert( sizeof( CancelLicenseResult_t ) == 4 );

// To the UI: one answer to RequestGiftTargetList or RequestGuestPassTargetList, as the service sent it.
struct GiftTarget_t
{
	static constexpr int k_iCallback = 902;
	uint32 m_rgunValues[5] = {};
	uint8 m_ubValue = 0;
	uint8 m_rgubPadding[3] = {};
};
static_assert( sizeof( GiftTarget_t ) == 24 );

// To the UI: the result of SendGuestPassByEmail or SendGuestPassByAccountID.
struct GuestPassSent_t
{
	static constexpr int k_iCallback = 916;
	EResult m_eResult = {};
};
static_assert( sizeof( GuestPassSent_t ) == 4 );

// To the UI: the result of AckGuestPass.
struct GuestPassAcked_t
{
	static constexpr int k_iCallback = 917;
	EResult m_eResult = {};
	PackageId_t m_unPackageID = 0;
	uint32 m_rgunValues[4] = {};  // passed on from the service
};
static_assert( sizeof( GuestPassAcked_t ) == 24 );

// To the UI: both lists of guest passes were replaced.
struct GuestPassesUpdated_t
{
	static constexpr int k_iCallback = 919;
	EResult m_eResult = {};
	uint32 m_cPassesToGive = 0;
	uint32 m_cPassesToRedeem = 0;
};
static_assert( sizeof( GuestPassesUpdated_t ) == 12 );

// To the UI: a running game wants to sell something. The user answers with AuthorizeMicroTxn.
struct MicroTxnAuthRequest_t
{
	static constexpr int k_iCallback = 944;
	GID_t m_gidTransaction = 0;
	AppId_t m_nAppID = 0;
};
static_assert( sizeof( MicroTxnAuthRequest_t ) == 12 );

// The call result of AuthorizeMicroTxn.
struct AuthorizeMicroTxnResult_t
{
	static constexpr int k_iCallback = 945;
	EResult m_eResult = {};
};
static_assert( sizeof( AuthorizeMicroTxnResult_t ) == 4 );

// The call result of RequestMicroTxnInfo.
struct MicroTxnInfoResult_t
{
	static constexpr int k_iCallback = 947;
	EResult m_eResult = {};
	GID_t m_gidTransaction = 0;  // k_GIDNil after a failure
};
static_assert( sizeof( MicroTxnInfoResult_t ) == 12 );

// To the game that asked for a purchase: what the user decided.
struct MicroTxnDecision_t
{
	static constexpr int k_iCallback = 152;
	AppId_t m_nAppID = 0;
	uint64 m_ulOrderID = 0;
	bool m_bAuthorized = false;
	uint8 m_rgubPadding[3] = {};
};
static_assert( sizeof( MicroTxnDecision_t ) == 16 );

// To every pipe: BGetWalletBalance has new values.
struct WalletChanged_t
{
	static constexpr int k_iCallback = 948;
	uint8 m_ubUnused = 0;
};
static_assert( sizeof( WalletChanged_t ) == 1 );

#pragma pack( pop )

#pragma once

// What the service has told the client about one account. One CUser can serve several accounts in turn, and nothing
// of one may reach the next, so all such values stand in one struct that CUser replaces as a whole.

#include "public/core1/utlmap.h"
#include "public/core1/utlvector.h"
#include "public/tavoktypes.h"

enum EAccountSecurityPolicyFlags : uint32
{
	k_EAccountSecurityPolicyChangeNeedsCode = 2,  // to change the password or the secret question
	k_EAccountSecurityPolicyRemindAboutEmail = 8,
};

struct GuardSettings_t
{
	int32 m_cAuthedComputers = 0;
	int32 m_nProvider = 0;
	bool m_bLockedByIPT = false;
	bool m_bRequireCodeByDefault = false;
	bool m_bShowProviderOptions = false;
	bool m_bMobileProviderIsOption = false;
};

struct AppMinutesPlayed_t
{
	uint32 GetMinutesOfSession() const;  // 0 while the app does not run

	AppId_t m_nAppID = k_uAppIdInvalid;
	uint32 m_cMinutesForever = 0;
	uint32 m_cMinutesLastTwoWeeks = 0;
	RTime32 m_rtimeSessionStart = k_RTime32Nil;  // set while the app runs; those minutes are not counted above yet
};

struct MarketingMessage_t
{
	void Validate( CValidator &validator, const char *pchName ) { m_strURL.Validate( validator, pchName ); }

	GID_t m_gid = k_GIDNil;
	CUtlString m_strURL;
	uint32 m_unFlags = 0;
};

// The OAuth token of one app.
struct OAuthToken_t
{
	void Validate( CValidator &validator, const char *pchName );

	RTime32 m_rtimeReceived = k_RTime32Nil;
	CUtlString m_strScope;  // of the last request
	CUtlString m_strToken;
	JobID_t m_jobIDRequest = k_GIDNil;  // the job that is asking the service for a new token
	bool m_bInvalidated = true;
};

struct AccountValues_t
{
	// NULL if the app has no entry.
	AppMinutesPlayed_t *FindMinutesPlayed( AppId_t nAppID );

	void Validate( CValidator &validator, const char *pchName );

	CUtlString m_sEmail;
	bool m_bEmailValidated = false;
	uint32 m_unSecurityPolicyFlags = 0;  // of EAccountSecurityPolicyFlags
	bool m_bLimited = false;
	bool m_bCommunityBanned = false;
	GuardSettings_t m_guard;

	CUtlVector< AppMinutesPlayed_t > m_vecAppMinutesPlayed;
	CUtlVector< MarketingMessage_t > m_vecMarketingMessages;

	CUtlString m_sWGAuthToken;  // for the service's web sites
	CUtlMap< AppId_t, OAuthToken_t > m_mapOAuthTokens;
};

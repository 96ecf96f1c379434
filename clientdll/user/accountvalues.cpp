#include "clientdll/user/accountvalues.h"

#include "core1/validate.h"
#include "public/rtime.h"

#include <algorithm>

uint32 AppMinutesPlayed_t::GetMinutesOfSession() const
{
	// The machine's clock may have been set back meanwhile.
	return m_rtimeSessionStart != k_RTime32Nil ? std::max( CRTime( m_rtimeSessionStart ).CSecsPassed(), 0 ) / 60 : 0;
}

void OAuthToken_t::Validate( CValidator &validator, const char * )
{
	ValidateOwned( m_strScope, m_strToken );
}

AppMinutesPlayed_t *AccountValues_t::FindMinutesPlayed( AppId_t nAppID )
{
	for ( AppMinutesPlayed_t &played : m_vecAppMinutesPlayed )
	{
		if ( played.m_nAppID == nAppID )
			return &played;
	}
	return NULL;
}

DEFINE_VALIDATE( AccountValues_t, m_sEmail, m_vecAppMinutesPlayed, m_vecMarketingMessages, m_sWGAuthToken, m_mapOAuthTokens )

#include "clientdll/user/accountvalues.h"

#include "public/rtime.h"

#include <algorithm>

uint32 AppMinutesPlayed_t::GetMinutesOfSession() const
{
	// The machine's clock may have been set back meanwhile.
	return m_rtimeSessionStart != k_RTime32Nil ? std::max( CRTime( m_rtimeSessionStart ).CSecsPassed(), 0 ) / 60 : 0;
}

void OAuthToken_t::Validate( CValidator &validator, const char * )
{
	ValidateObj( m_strScope );
	ValidateObj( m_strToken );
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

void AccountValues_t::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "AccountValues_t", this, pchName );
	ValidateObj( m_sEmail );
	ValidateObj( m_vecAppMinutesPlayed );
	ValidateObj( m_vecMarketingMessages );
	ValidateObj( m_sWGAuthToken );
	ValidateObj( m_mapOAuthTokens );
}

// The service keeps the client's picture of the account up to date: its flags, e-mail address, limits and play time.

#include "clientdll/cloud/jobsendlogs.h"
#include "clientdll/user/base/messagejob.h"
#include "clientdll/user/user.internal.h"
#include "clientdll/friends/userfriends.h"
#include "public/callbacks/utils.h"
#include "tavokmessages_clientserver.pb.h"

namespace
{
void UpdateGuardSettings( GuardSettings_t &guard, const CMsgClientAccountInfo &body )
{
	if ( body.has_count_authed_computers() )
		guard.m_cAuthedComputers = body.count_authed_computers();
	if ( body.has_locked_with_ipt() )
		guard.m_bLockedByIPT = body.locked_with_ipt();
	if ( body.has_tavok_guard_provider() )
		guard.m_nProvider = body.tavok_guard_provider();
	if ( body.has_tavokguard_require_code_default() )
		guard.m_bRequireCodeByDefault = body.tavokguard_require_code_default();
	if ( body.has_tavokguard_show_providers() )
	{
		guard.m_bShowProviderOptions = body.tavokguard_show_providers();
		guard.m_bMobileProviderIsOption = body.tavokguard_can_use_mobile_provider();
	}
}

// A field that is absent keeps its value.
void OnAccountInfo( CUser &user, CProtoBufMsg< CMsgClientAccountInfo > &msg )
{
	const CMsgClientAccountInfo &body = msg.Body();
	user.UserFriends().OnAccountNameReceived( body.persona_name().c_str() );

	if ( body.has_ip_country() && body.ip_country() != GTavokEngine().GetIPCountry() )
	{
		GTavokEngine().SetIPCountry( body.ip_country().c_str() );
		user.PostCallbackToAll( IPCountry_t() );
	}
	UpdateGuardSettings( user.GetAccountValues().m_guard, body );
	if ( body.has_account_flags() )
	{
		const uint32 unFlagsAdded = body.account_flags() & ~user.GetAccountFlags();
		user.SetAccountFlags( body.account_flags() );
		if ( unFlagsAdded & k_EAccountFlagsPendingLogRequestActive )
			StartSendLogsJob( user );
	}
	if ( body.has_facebook_id() && body.has_facebook_name() )
		user.UserFriends().SetFacebookInfo( body.facebook_id(), body.facebook_name().c_str() );
	user.PostCallbackToUI( AccountInfoUpdated_t() );
}

void OnEmailAddrInfo( CUser &user, CProtoBufMsg< CMsgClientEmailAddrInfo > &msg )
{
	const CMsgClientEmailAddrInfo &body = msg.Body();
	uint32 unPolicyFlags = 0;
	if ( body.password_or_secretqa_change_requires_code() )
		unPolicyFlags |= k_EAccountSecurityPolicyChangeNeedsCode;
	if ( body.remind_user_about_email() )
		unPolicyFlags |= k_EAccountSecurityPolicyRemindAboutEmail;

	user.SetEmailInfo( unPolicyFlags, body.email_is_validated() );
	user.SetEmail( body.email_address().c_str() );
	user.PostCallbackToAll( AccountInfoUpdated_t{ body.email_validation_changed() } );
}

void OnIsLimitedAccount( CUser &user, CProtoBufMsg< CMsgClientIsLimitedAccount > &msg )
{
	user.SetAccountLimited( msg.Body().bis_limited_account() );
	user.SetAccountCommunityBanned( msg.Body().bis_community_banned() );
}

// The minutes of a game that is running now are no longer counted here: the service has its own record of them.
void OnAppMinutesPlayed( CUser &user, CProtoBufMsg< CMsgClientAppMinutesPlayedData > &msg )
{
	CUtlVector< AppMinutesPlayed_t > &vecPlayed = user.GetAccountValues().m_vecAppMinutesPlayed;
	vecPlayed.RemoveAll();
	for ( const auto &entry : msg.Body().minutes_played() )
		vecPlayed.AddToTail( { entry.app_id(), uint32( entry.forever() ), uint32( entry.last_two_weeks() ) } );
	for ( const auto &entry : msg.Body().minutes_played() )
		user.PostCallbackToUI( AppMinutesPlayedChanged_t{ entry.app_id() } );
}

const CMessageJobType s_accountInfo( "AccountInfo", k_EMsgClientAccountInfo, OnAccountInfo );
const CMessageJobType s_emailAddrInfo( "EmailAddrInfo", k_EMsgClientEmailAddrInfo, OnEmailAddrInfo );
const CMessageJobType s_isLimitedAccount( "k_EMsgClientIsLimitedAccount", k_EMsgClientIsLimitedAccount, OnIsLimitedAccount );
const CMessageJobType s_appMinutesPlayed( "AppMinutesPlayed", k_EMsgClientAppMinutesPlayedData, OnAppMinutesPlayed );
}  // namespace

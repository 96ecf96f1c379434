// What the account owns and how long it has played. Each list comes whole, after a logon and after every change.

#include "clientdll/apps/info/packageinfocache.h"
#include "clientdll/cm/cmmessages.h"
#include "clientdll/user/base/messagejob.h"
#include "clientdll/user/user.internal.h"
#include "tavokmessages_clientserver.pb.h"

namespace
{
CTavokLicense ToLicense( const CMsgClientLicenseList::License &entry )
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

void OnLicenseList( CUser &user, CProtoBufMsg< CMsgClientLicenseList > &msg )
{
	if ( msg.Body().eresult() != k_EResultOK )
		return;

	CUtlVector< CTavokLicense > vecLicenses( 0, msg.Body().licenses_size() );
	for ( const CMsgClientLicenseList::License &entry : msg.Body().licenses() )
	{
		vecLicenses.AddToTail( ToLicense( entry ) );
		GTavokEngine().GetPackageInfoCache().SetLatestChangeNumber( entry.package_id(), entry.change_number() );
	}
	user.SetLicenses( vecLicenses );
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

const CMessageJobType s_licenseList( "LicenseList", k_EMsgClientLicenseList, OnLicenseList );
const CMessageJobType s_appMinutesPlayed( "AppMinutesPlayed", k_EMsgClientAppMinutesPlayedData, OnAppMinutesPlayed );
const CUICallbackJobType s_cancelLicenseResponse(
	"CancelLicenseResponse", k_EMsgClientCancelLicenseResponse,
	[]( const MsgClientGenericResponse_t &body ) { return CancelLicenseResult_t{ body.m_eResult }; }, k_EShortMsgReadsZeros );
}  // namespace

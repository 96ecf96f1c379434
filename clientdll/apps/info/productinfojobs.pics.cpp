// The product-info protocol (PICS): apps and packages together, digests first, and access tokens.

#include "clientdll/apps/info/productinfojobs.internal.h"

#include "clientdll/apps/applog.h"
#include "common/messages/msgprotobuf.h"
#include "tavokmessages_clientserver.pb.h"

#include <algorithm>

// Marks cached records as out of date but fetches no info itself; that is left to the info job.
class CPICSJobRequestProductInfoChanges final : public CProductInfoJob
{
public:
	explicit CPICSJobRequestProductInfoChanges( CBaseUser *pUser ) : CProductInfoJob( pUser, "CPICSJobRequestProductInfoChanges" )
	{}

	~CPICSJobRequestProductInfoChanges() override
	{
		// The destructor covers each way the job can end, including deletion while it waits.
		// m_bAnswered is still false then, so the change list is asked for again later.
		if ( !m_bAnswered )
			m_schedule.RetryChangeListLater();
	}

private:
	void YieldingAskService() override
	{
		// One request covers both kinds, so it starts from the lower number. With apps at 120 and
		// packages at 100 it asks from 100; asking from 120 would lose the package changes in
		// between.
		const uint32 unSince = std::min( m_schedule.m_unAppChangeNumber, m_schedule.m_unPackageChangeNumber );
		m_bAnswered = BSendChangesRequest( unSince ) && BYieldingWaitForResponse( m_msgResponse, k_EMsgPICSChangesSinceResponse );
		if ( !m_bAnswered )
			return;

		const CMsgPICSChangesSinceResponse &changes = m_msgResponse.Body();
		const int cAppsChanged = MarkApps( changes );
		const int cPackagesChanged = MarkPackages( changes );
		// Both numbers move only after the records are marked. Moving them without marking would
		// make the next request start beyond changes that the caches never noted.
		m_schedule.m_unAppChangeNumber = m_schedule.m_unPackageChangeNumber = changes.current_change_number();
		AppInfoLog( "ProductInfoChanges: change number %u->%u, apps: %u/%u, packages: %u/%u", unSince,
			changes.current_change_number(), cAppsChanged, changes.app_changes_size(), cPackagesChanged,
			changes.package_changes_size() );
	}

	bool BSendChangesRequest( uint32 unSince )
	{
		CProtoBufMsg< CMsgPICSChangesSinceRequest > msg( k_EMsgPICSChangesSinceRequest );
		msg.Body().set_since_change_number( unSince );
		msg.Body().set_send_app_info_changes( true );
		msg.Body().set_send_package_info_changes( true );
		return BSendRequest( msg );
	}

	// These two return how many of the listed records are out of date.
	int MarkApps( const CMsgPICSChangesSinceResponse &changes )
	{
		int cChanged = 0;
		for ( const auto &change : changes.app_changes() )
		{
			cChanged += m_apps.MarkChanged( change.appid(), change.change_number() );

			const CAppData *pApp = m_apps.FindAppData( change.appid() );
			// Once an app needs no token, an old token or denial is dropped. A denial left in
			// place would keep the info job asking with only_public set. Records that have neither
			// are not opened for editing.
			if ( pApp && !change.needs_token() && ( pApp->GetAccessToken() != 0 || pApp->BHasFlag( k_EAppDataFlagTokenDenied ) ) )
				m_apps.EditAppData( change.appid() )->SetAccessToken( 0, false );
		}
		if ( changes.force_full_update() )
			m_apps.MarkAllOutOfDate();
		// Runs after each answer, even one that lists no changes.
		m_apps.ClearTried();
		return cChanged;
	}

	int MarkPackages( const CMsgPICSChangesSinceResponse &changes )
	{
		int cChanged = 0;
		for ( const auto &change : changes.package_changes() )
		{
			const CPackageInfo *pPackage = m_packages.GetPackageInfo( change.packageid(), false );
			// Packages without a record are passed over, as are changes the record already has. A
			// record at 50 ignores change 50, while change 51 marks it.
			if ( !pPackage || pPackage->GetChangeNumber() >= change.change_number() )
				continue;

			cChanged++;
			m_packages.SetLatestChangeNumber( change.packageid(), change.change_number() );
		}
		if ( changes.force_full_update() )
			m_packages.MarkAllOutOfDate();
		m_packages.ClearTried();
		return cChanged;
	}

	CProtoBufMsg< CMsgPICSChangesSinceResponse > m_msgResponse;
	bool m_bAnswered = false;
};

namespace
{
// Bounds the repetition, so a record that never becomes current cannot keep the job, and with it
// the schedule's turn, forever.
constexpr int k_cMaxRounds = 3;

// Asks for the digests, then for the tokens that are missing, then for the info that differs. What the answers have left out
// is asked for again at once.
class CPICSJobRequestProductInfoUpdate final : public CInfoUpdateJob
{
public:
	explicit CPICSJobRequestProductInfoUpdate( CBaseUser *pUser )
		: CInfoUpdateJob( pUser, "CPICSJobRequestProductInfoUpdate", k_EProductsApps | k_EProductsPackages )
	{}

private:
	using Self = CPICSJobRequestProductInfoUpdate;

	void YieldingAskService() override
	{
		// A failed round ends the loop before RemoveAnswered. Once both lists are empty, the
		// remaining rounds succeed without sending anything.
		for ( int iRound = 0; iRound < k_cMaxRounds && BYieldingRunRound(); iRound++ )
			RemoveAnswered();
	}

	bool BYieldingRunRound()
	{
		// These lists belong to one round. Ids left from the round before would be fetched again
		// even if they had been answered.
		m_vecAppsWithoutToken.RemoveAll();
		m_vecAppsToFetch.RemoveAll();
		m_vecPackagesToFetch.RemoveAll();
		// The order matters: the metadata fills the list for the token request, and both together
		// fill the lists for the full request. The first step that fails skips the rest.
		return BYieldingRequestInfo( m_vecApps, m_vecPackages, true, &Self::OnMetadata ) && BYieldingRequestTokens() &&
			BYieldingRequestInfo( m_vecAppsToFetch, m_vecPackagesToFetch, false, &Self::OnFullInfo );
	}

	void RemoveAnswered()
	{
		const auto RemoveIf = []( CUtlVector< uint32 > &vecIDs, auto fnIsAnswered ) {
			// remove_if moves the kept ids to the front in their old order and returns the
			// leftover tail. If 20 is answered in 10, 20, 30, the tail has size 1 and the count
			// becomes 2, so the list stays ascending.
			vecIDs.SetCount( vecIDs.Count() - std::ranges::remove_if( vecIDs, fnIsAnswered ).size() );
		};
		RemoveIf( m_vecApps, [this]( AppId_t nAppID ) { return m_apps.GetAppData( nAppID )->BIsCurrent(); } );
		RemoveIf( m_vecPackages, [this]( PackageId_t unPackageID ) {
			const CPackageInfo *pPackage = m_packages.GetPackageInfo( unPackageID, false );
			return !pPackage || pPackage->BIsCurrent() || pPackage->BIsUnknownToService();
		} );
	}

	bool BYieldingRequestInfo( const CUtlVector< AppId_t > &vecApps, const CUtlVector< PackageId_t > &vecPackages,
		bool bMetadataOnly, void ( Self::*pfnOnResponse )( const CMsgPICSProductInfoResponse & ) )
	{
		// Nothing to ask counts as success, so a round in which no digest differs does not end as
		// a failure.
		if ( vecApps.IsEmpty() && vecPackages.IsEmpty() )
			return true;
		if ( !BSendInfoRequest( vecApps, vecPackages, bMetadataOnly ) )
			return false;

		for ( ;; )
		{
			if ( !BYieldingWaitForResponse( m_msgInfo, k_EMsgPICSProductInfoResponse ) )
				return false;

			// The answer to the request for metadata can come twice.
			if ( m_msgInfo.Body().meta_data_only() && !bMetadataOnly )
				continue;

			for ( AppId_t nAppID : m_msgInfo.Body().unknown_appids() )
				OnUnknownApp( nAppID );
			for ( PackageId_t unPackageID : m_msgInfo.Body().unknown_packageids() )
				OnUnknownPackage( unPackageID );
			( this->*pfnOnResponse )( m_msgInfo.Body() );
			// A pending response means that more messages follow for the same request. Each one is
			// handled before the next wait overwrites m_msgInfo.
			if ( !m_msgInfo.Body().response_pending() )
				return true;
		}
	}

	bool BSendInfoRequest(
		const CUtlVector< AppId_t > &vecApps, const CUtlVector< PackageId_t > &vecPackages, bool bMetadataOnly )
	{
		CProtoBufMsg< CMsgPICSProductInfoRequest > msg( k_EMsgPICSProductInfoRequest );
		msg.Body().set_meta_data_only( bMetadataOnly );
		for ( PackageId_t unPackageID : vecPackages )
			msg.Body().add_packages()->set_packageid( unPackageID );
		for ( AppId_t nAppID : vecApps )
		{
			const CAppData &app = *m_apps.GetAppData( nAppID );
			CMsgPICSProductInfoRequest::AppInfo &asked = *msg.Body().add_apps();
			asked.set_appid( nAppID );
			// A denied app has its token set to 0, so it is asked for with only_public and without
			// an access token.
			asked.set_only_public( app.BHasFlag( k_EAppDataFlagTokenDenied ) );
			if ( app.GetAccessToken() != 0 )
				asked.set_access_token( app.GetAccessToken() );
		}
		return BSendRequest( msg );
	}

	void OnMetadata( const CMsgPICSProductInfoResponse &response )
	{
		for ( const auto &info : response.packages() )
			OnPackageMetadata( info.packageid(), info.change_number(), DigestFrom( info.sha() ), m_vecPackagesToFetch );

		for ( const auto &info : response.apps() )
		{
			CAppData *pApp = EditAskedApp( info.appid() );
			if ( !pApp )
				continue;

			pApp->SetAccess( info.missing_token(), info.only_public() );
			// An app can go on both lists: here because its digest differs, and below because its
			// token is missing. One that was denied a token before is not put up for another token
			// request.
			if ( !pApp->BConfirm( info.change_number(), DigestFrom( info.sha() ) ) )
				m_vecAppsToFetch.AddToTail( info.appid() );
			if ( info.missing_token() && !pApp->BHasFlag( k_EAppDataFlagTokenDenied ) )
				m_vecAppsWithoutToken.AddToTail( info.appid() );
		}
	}

	bool BYieldingRequestTokens()
	{
		if ( m_vecAppsWithoutToken.IsEmpty() )
			return true;
		if ( !BSendTokenRequest() || !BYieldingWaitForResponse( m_msgTokens, k_EMsgPICSAccessTokenResponse ) )
			return false;

		for ( const auto &token : m_msgTokens.Body().app_access_tokens() )
		{
			// Tokens for apps that this job has not asked about are dropped.
			if ( CAppData *pApp = EditAskedApp( token.appid() ) )
			{
				pApp->SetAccessToken( token.access_token(), false );
				// The app is fetched with its new token even if BConfirm has just accepted the
				// digest that came without one.
				m_vecAppsToFetch.AddToTail( token.appid() );
			}
		}
		for ( AppId_t nAppID : m_msgTokens.Body().app_denied_tokens() )
		{
			// A denied app is not added to the fetch list; it is there only if its digest
			// differed.
			if ( CAppData *pApp = EditAskedApp( nAppID ) )
				pApp->SetAccessToken( 0, true );
		}

		// An app with both a new token and another digest has been listed twice.
		std::ranges::sort( m_vecAppsToFetch );
		// unique finds only neighbouring duplicates, hence the sort. 30, 10, 30 becomes 10, 30,
		// 30; one is left over, and the count drops from 3 to 2.
		m_vecAppsToFetch.SetCount( m_vecAppsToFetch.Count() - std::ranges::unique( m_vecAppsToFetch ).size() );
		return true;
	}

	bool BSendTokenRequest()
	{
		CProtoBufMsg< CMsgPICSAccessTokenRequest > msg( k_EMsgPICSAccessTokenRequest );
		msg.Body().mutable_appids()->Add( m_vecAppsWithoutToken.begin(), m_vecAppsWithoutToken.end() );
		return BSendRequest( msg );
	}

	void OnFullInfo( const CMsgPICSProductInfoResponse &response )
	{
		for ( const auto &info : response.packages() )
			OnPackageInfo( info.packageid(), info.change_number(), DigestFrom( info.sha() ), info.buffer() );

		for ( const auto &info : response.apps() )
		{
			CAppData *pApp = EditAskedApp( info.appid() );
			const bool bApplied = pApp && pApp->BReplaceFromText( info.buffer(), info.change_number(), DigestFrom( info.sha() ) );
			// The access state is taken over only together with the text it came with. OnAppInfo
			// hears of the app in either case.
			if ( bApplied )
				pApp->SetAccess( info.missing_token(), info.only_public() );
			OnAppInfo( info.appid(), bApplied );
		}
	}

	CUtlVector< AppId_t > m_vecAppsWithoutToken;
	CUtlVector< AppId_t > m_vecAppsToFetch;
	CUtlVector< PackageId_t > m_vecPackagesToFetch;
	CProtoBufMsg< CMsgPICSProductInfoResponse > m_msgInfo;
	CProtoBufMsg< CMsgPICSAccessTokenResponse > m_msgTokens;
};
}  // namespace

CJob *NewProductInfoChangesJob( CBaseUser *pUser )
{
	return new CPICSJobRequestProductInfoChanges( pUser );
}

CJob *NewProductInfoUpdateJob( CBaseUser *pUser )
{
	return new CPICSJobRequestProductInfoUpdate( pUser );
}

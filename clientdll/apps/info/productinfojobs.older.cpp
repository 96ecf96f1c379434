// The older protocol: apps by sections, and packages in a job of their own. Its change list needs no job, because the
// answer comes as a message of its own.

#include "clientdll/apps/info/productinfojobs.internal.h"

#include "common/messages/msgprotobuf.h"
#include "tavokmessages_clientserver.pb.h"

namespace
{
// Sends one request for all of m_vecApps and applies each answer as it arrives, so apps from
// earlier answers keep their new info if a later wait fails.
class CClientJobRequestAppInfoUpdate final : public CInfoUpdateJob
{
public:
	explicit CClientJobRequestAppInfoUpdate( CBaseUser *pUser )
		: CInfoUpdateJob( pUser, "CClientJobRequestAppInfoUpdate", k_EProductsApps )
	{}

private:
	void YieldingAskService() override
	{
		// An empty list ends the job with m_eResult still at its initial OK, so having nothing to
		// ask is not a failure.
		if ( m_vecApps.IsEmpty() || !BSendInfoRequest() )
			return;

		while ( BYieldingWaitForResponse( m_msgResponse, k_EMsgClientAppInfoResponse ) )
		{
			for ( AppId_t nAppID : m_msgResponse.Body().apps_unknown() )
				OnUnknownApp( nAppID );
			for ( const auto &info : m_msgResponse.Body().apps() )
				Apply( info );
			// The answer can be spread over several messages. Zero pending apps marks the last
			// one; otherwise the loop waits again, and a failed wait also ends it, with m_eResult
			// set.
			if ( m_msgResponse.Body().apps_pending() == 0 )
				return;
		}
	}

	bool BSendInfoRequest()
	{
		CProtoBufMsg< CMsgClientAppInfoRequest > msg( k_EMsgClientAppInfoRequest );
		msg.Body().set_supports_batches( true );
		for ( AppId_t nAppID : m_vecApps )
		{
			const CAppData &app = *m_apps.GetAppData( nAppID );
			CMsgClientAppInfoRequest::App &asked = *msg.Body().add_apps();
			// The bit for k_EAppInfoSectionAll is set for each app; the loop adds one bit for each
			// section that has a CRC. The CRCs carry no section number, so only ascending order
			// ties them to their bits. With CRCs for sections 2 and 3, the loop adds 4 and 8, then
			// lists the CRC of 2 before that of 3.
			uint32 unSections = 1 << k_EAppInfoSectionAll;
			for ( int iSection = CAppData::k_iFirstSection; iSection <= CAppData::k_iLastSection; iSection++ )
			{
				if ( uint32 unCRC; app.BGetSectionCRC( iSection, &unCRC ) )
				{
					unSections |= 1 << iSection;
					asked.add_section_crc( unCRC );
				}
			}
			asked.set_app_id( nAppID );
			asked.set_section_flags( unSections );
		}
		return BSendRequest( msg );
	}

	void Apply( const CMsgClientAppInfoResponse::App &info )
	{
		CUtlVector< CAppData::SectionBytes_t > vecSections;
		for ( const auto &section : info.sections() )
			vecSections.AddToTail( { section.section_id(), section.section_kv() } );

		CAppData *pApp = EditAskedApp( info.app_id() );
		// An app that was not asked for gives NULL and is passed on as not applied, without
		// touching a record.
		OnAppInfo( info.app_id(), pApp && pApp->BUpdateSections( vecSections, info.change_number() ) );
	}

	CProtoBufMsg< CMsgClientAppInfoResponse > m_msgResponse;
};

// Asks for the digests, then for the info that differs.
class CClientJobRequestPackageInfoUpdate final : public CInfoUpdateJob
{
public:
	// Takes packages only; apps have the job above.
	explicit CClientJobRequestPackageInfoUpdate( CBaseUser *pUser )
		: CInfoUpdateJob( pUser, "CClientJobRequestPackageInfoUpdate", k_EProductsPackages )
	{}

private:
	void YieldingAskService() override
	{
		// Both exchanges share m_msgResponse, and the second answer overwrites the first.
		// Everything needed from the digests must therefore be in m_vecPackagesToFetch before the
		// second request. Unlike the app job, this one expects a single message for each request.
		if ( !BYieldingRequestInfo( m_vecPackages, true ) )
			return;
		for ( PackageId_t unPackageID : m_msgResponse.Body().packages_unknown() )
			OnUnknownPackage( unPackageID );
		for ( const auto &info : m_msgResponse.Body().packages() )
			OnPackageMetadata( info.package_id(), info.change_number(), GetDigest( info ), m_vecPackagesToFetch );

		// If no digest differs, the job is done after one exchange.
		if ( m_vecPackagesToFetch.IsEmpty() || !BYieldingRequestInfo( m_vecPackagesToFetch, false ) )
			return;
		for ( const auto &info : m_msgResponse.Body().packages() )
			OnPackageInfo( info.package_id(), info.change_number(), GetDigest( info ), info.buffer() );
	}

	bool BYieldingRequestInfo( const CUtlVector< PackageId_t > &vecPackages, bool bMetadataOnly )
	{
		return BSendInfoRequest( vecPackages, bMetadataOnly ) &&
			BYieldingWaitForResponse( m_msgResponse, k_EMsgClientPackageInfoResponse );
	}

	bool BSendInfoRequest( const CUtlVector< PackageId_t > &vecPackages, bool bMetadataOnly )
	{
		CProtoBufMsg< CMsgClientPackageInfoRequest > msg( k_EMsgClientPackageInfoRequest );
		msg.Body().mutable_package_ids()->Add( vecPackages.begin(), vecPackages.end() );
		msg.Body().set_meta_data_only( bMetadataOnly );
		return BSendRequest( msg );
	}

	static CSHA GetDigest( const CMsgClientPackageInfoResponse::Package &info )
	{
		AssertMsg( info.sha().size() == sizeof( CSHA ), "ClientPackageInfoResponse SHA size mismatch" );
		// A digest of the wrong size becomes all zeros here, so the copy does not read past a
		// short string.
		return DigestFrom( info.sha() );
	}

	CUtlVector< PackageId_t > m_vecPackagesToFetch;
	CProtoBufMsg< CMsgClientPackageInfoResponse > m_msgResponse;
};
}  // namespace

CJob *NewAppInfoUpdateJob( CBaseUser *pUser )
{
	return new CClientJobRequestAppInfoUpdate( pUser );
}

CJob *NewPackageInfoUpdateJob( CBaseUser *pUser )
{
	return new CClientJobRequestPackageInfoUpdate( pUser );
}

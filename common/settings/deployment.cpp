/*
 * Gives each deployment-specific value its built-in default and holds it as text in a global
 * setting, which other code reaches through the extern declarations of the header. The quoted name
 * is what a line of the developer configuration file must use, so renaming a setting cuts it off
 * from existing files. Numbers and lists stay text until someone reads them. For lists of ids,
 * BSettingListsID does that reading afresh on each call, so it sees the value that is current at
 * that moment.
 */
#include "common/settings/deployment.h"

#include "core0/strtools.h"

ConVar g_HostWebAPIPublic( "@HostWebAPIPublic", "api.tavok.example", FCVAR_NONE, "Web API of the public universe" );
ConVar g_HostWebAPIBeta( "@HostWebAPIBeta", "api.beta.tavok.example", FCVAR_NONE, "Web API of the beta universe" );
ConVar g_HostCommunityPublic( "@HostCommunityPublic", "community.tavok.example", FCVAR_NONE, "Community site" );
ConVar g_HostCommunityBeta(
	"@HostCommunityBeta", "community.beta.tavok.example", FCVAR_NONE, "Community site of the beta universe" );
ConVar g_HostCommunityCDN( "@HostCommunityCDN", "cdn.community.tavok.example", FCVAR_NONE, "Avatars and other community images" );
ConVar g_HostMedia( "@HostMedia", "media.tavok.example", FCVAR_NONE, "Community media files" );
ConVar g_HostVideo( "@HostVideo", "video.example", FCVAR_NONE, "The host of the watch pages of published videos" );
ConVar g_HostCDNTest( "@HostCDNTest", "cdntest.tavok.example", FCVAR_NONE, "Community media files of the beta universe" );
ConVar g_HostStoreGraphics( "@HostStoreGraphics", "cdn.store.tavok.example", FCVAR_NONE, "The store's graphics" );
ConVar g_DomainInternal( "@DomainInternal", "internal.zorvo.example", FCVAR_NONE, "Domain of the developers' machines" );

ConVar g_CMListPublic( "@CMListPublic", "192.0.2.1:27017", FCVAR_NONE, "Connection managers of the public universe" );
ConVar g_CMListBeta( "@CMListBeta", "192.0.2.2:27017", FCVAR_NONE, "Connection managers of the beta universe" );
ConVar g_CMListInternal( "@CMListInternal", "192.0.2.3:27017", FCVAR_NONE, "Connection managers of the internal universe" );
// Unlike the other three lists, this default leads to the local machine, and it shows the form
// without a port.
ConVar g_CMListDev( "@CMListDev", "127.0.0.1", FCVAR_NONE, "Connection managers of the dev universe" );
ConVar g_HostCMPublic( "@HostCMPublic", "cm.tavok.example", FCVAR_NONE, "Connection manager of last resort" );
// XOR undoes itself: 5 XOR 3 is 6, and 6 XOR 3 is 5 again. So the servers recover the address only
// if they apply the same mask.
ConVar g_PrivateIPMask( "@PrivateIPMask", "0", FCVAR_NONE, "Mask of the private address in a logon, decimal or 0x..." );

ConVar g_PublicKeyUniversePublic( "@PublicKeyUniversePublic", "", FCVAR_NONE, "RSA key of the public universe" );
ConVar g_PublicKeyUniverseBeta( "@PublicKeyUniverseBeta", "", FCVAR_NONE, "RSA key of the beta universe" );
ConVar g_PublicKeyUniverseInternal( "@PublicKeyUniverseInternal", "", FCVAR_NONE, "RSA key of the internal universe" );
ConVar g_PublicKeyUniverseDev( "@PublicKeyUniverseDev", "", FCVAR_NONE, "RSA key of the dev universe" );

// These check signatures, while the keys above encrypt towards the servers. A universe needs both
// kinds, and one cannot stand in for the other.
ConVar g_ManifestKeyUniversePublic( "@ManifestKeyUniversePublic", "", FCVAR_NONE, "Manifest key of the public universe" );
ConVar g_ManifestKeyUniverseBeta( "@ManifestKeyUniverseBeta", "", FCVAR_NONE, "Manifest key of the beta universe" );
ConVar g_ManifestKeyUniverseInternal( "@ManifestKeyUniverseInternal", "", FCVAR_NONE, "Manifest key of the internal universe" );
ConVar g_ManifestKeyUniverseDev( "@ManifestKeyUniverseDev", "", FCVAR_NONE, "Manifest key of the dev universe" );

ConVar g_FallbackDepotID( "@FallbackDepotID", "", FCVAR_NONE, "The depot whose chunks may need a second key" );
// The 64 digits make 32 bytes. Change the key together with the id above, since it belongs to that
// depot alone.
ConVar g_FallbackDepotKey( "@FallbackDepotKey", "", FCVAR_NONE, "The second key of that depot" );

// These addresses are reserved for documentation, and lead nowhere.
ConVar g_AddressCSER( "@AddressCSER", "192.0.2.13:27013", FCVAR_NONE, "Where games send their error reports" );
// Semicolons separate these addresses, so BSettingListsID, which splits at commas, does not suit
// this kind of list.
ConVar g_DirectoryServersBeta( "@DirectoryServersBeta", "192.0.2.21;192.0.2.22", FCVAR_NONE, "Older directory servers of beta" );
ConVar g_DirectoryServersInternal(
	"@DirectoryServersInternal", "192.0.2.31", FCVAR_NONE, "Older directory servers of the internal universe" );

ConVar g_TrustStorePath( "@TrustStorePath", "/etc/ssl/certs/ca-certificates.crt", FCVAR_NONE, "Authorities that HTTPS trusts" );

ConVar g_ReservedPersonaWord( "@ReservedPersonaWord", "", FCVAR_NONE, "One more word that is masked in persona names" );

// Exceeds 2,147,483,647, so it must be read as an unsigned number.
ConVar g_WatermarkStep( "@WatermarkStep", "2634536401", FCVAR_NONE, "The step of the watermark's keystream" );
// The compiler joins the two literals into one string of 9 + 8 = 17 numbers. The comma that ends
// the first literal is needed, or its last number would fuse with the first of the next.
ConVar g_WatermarkTable( "@WatermarkTable",
	"3112754102,1336757109,994037229,2568783694,3518434453,815284359,1666384700,2326461277,3393039929,"
	"4235527655,3497683019,2513845690,491922567,3885812472,1235735938,2020229260,2410375606",
	FCVAR_NONE, "The table of the watermark's keystream" );
ConVar g_UsageEventFileMask( "@UsageEventFileMask", "2449562991", FCVAR_NONE, "Scrambles the file of queued usage events" );

ConVar g_AppIDClient( "@AppIDClient", "900001", FCVAR_NONE, "The client's own app" );
ConVar g_AppIDsClientUI( "@AppIDsClientUI", "900002,900003", FCVAR_NONE, "The apps of the client's own user interfaces" );
ConVar g_AppIDScreenshots( "@AppIDScreenshots", "900004", FCVAR_NONE, "The app of the screenshot library" );
ConVar g_AppIDClientLogs( "@AppIDClientLogs", "900005", FCVAR_NONE, "The app under which logs are uploaded" );
// Packages are numbered apart from apps: 900001 is also the client's app above, without any link
// between the two.
ConVar g_PackageIDAnonymous( "@PackageIDAnonymous", "900001", FCVAR_NONE, "The package of anonymous accounts" );
ConVar g_PackageIDCyberCafe( "@PackageIDCyberCafe", "900002", FCVAR_NONE, "The package that marks a cyber cafe" );
ConVar g_PackageIDsAcademic( "@PackageIDsAcademic", "900003,900004", FCVAR_NONE, "The packages that mark an academic account" );
ConVar g_AppIDsKD( "@AppIDsKD", "900011,900012,900013", FCVAR_NONE, "The apps that bAllowGMSQueryViaCM_KD governs" );
ConVar g_AppIDGMSQueryAlways( "@AppIDGMSQueryAlways", "900014", FCVAR_NONE, "The app that may always query through the CM" );
ConVar g_AppIDsNeverServed( "@AppIDsNeverServed", "", FCVAR_NONE, "Reserved apps that no game server serves" );
ConVar g_AppIDLauncherTool( "@AppIDLauncherTool", "900015", FCVAR_NONE, "A launcher tool, not tracked as a game" );
// By default the range runs from 900200 through 900399.
ConVar g_AppIDFirstLauncherTool( "@AppIDFirstLauncherTool", "900200", FCVAR_NONE, "The first of 200 further launcher tools" );

ConVar g_AppIDFerrox( "@AppIDFerrox", "101", FCVAR_NONE, "The app that servers of the older engine family count as" );
ConVar g_AppIDLastFerrox( "@AppIDLastFerrox", "199", FCVAR_NONE, "The last app of the older engine family" );
ConVar g_AppIDNoExtraData( "@AppIDNoExtraData", "65001", FCVAR_NONE, "The app whose servers' details have no extra data" );
// By default this adjoins the last app of the older family, 199, so that whole family uses the qv1
// masters. Moving one bound without the other changes that.
ConVar g_AppIDFirstOfQv2Masters( "@AppIDFirstOfQv2Masters", "200", FCVAR_NONE, "Apps below this one use the qv1 masters" );
ConVar g_AppIDsOfQv1Masters( "@AppIDsOfQv1Masters", "900021,900022", FCVAR_NONE, "Further apps that use the qv1 masters" );
ConVar g_AppIDOfRdkfMasters( "@AppIDOfRdkfMasters", "900023", FCVAR_NONE, "The app that uses the rdkf masters" );

// Compares whole numbers, so 90000 is not found in "900002,900003". For 900003, the first pass
// reads 900002 and moves to the comma, and the second reads 900003 and returns true.
bool BSettingListsID( const ConVar &setting, uint32 unID )
{
	for ( const char *pch = setting.GetString();; pch++ )
	{
		// Parses in 64 bits, so that an entry too large for 32 bits is not cut down to a matching
		// id: 4294967297 does not count as 1.
		const char *pchEnd = NULL;
		// An entry without digits parses as 0, and the end pointer then stays at its start. This
		// test keeps such an entry from matching id 0. It must follow the call that sets the
		// pointer.
		if ( Q_strtoui64( pch, &pchEnd, 10 ) == unID && pchEnd != pch )
			return true;
		// Skips whatever follows the number up to the comma; the loop's increment then steps over
		// the comma itself.
		pch = strchr( pchEnd, ',' );
		if ( !pch )
			return false;
	}
}

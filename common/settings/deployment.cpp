#include "common/settings/deployment.h"

ConVar g_HostWebAPIPublic( "@HostWebAPIPublic", "api.tavok.example", FCVAR_NONE, "Web API of the public universe" );
ConVar g_HostWebAPIBeta( "@HostWebAPIBeta", "api.beta.tavok.example", FCVAR_NONE, "Web API of the beta universe" );
ConVar g_HostCommunityPublic( "@HostCommunityPublic", "community.tavok.example", FCVAR_NONE, "Community site" );
ConVar g_HostCommunityBeta(
	"@HostCommunityBeta", "community.beta.tavok.example", FCVAR_NONE, "Community site of the beta universe" );
ConVar g_HostCommunityCDN( "@HostCommunityCDN", "cdn.community.tavok.example", FCVAR_NONE, "Avatars and other community images" );
ConVar g_HostMedia( "@HostMedia", "media.tavok.example", FCVAR_NONE, "Community media files" );
ConVar g_HostCDNTest( "@HostCDNTest", "cdntest.tavok.example", FCVAR_NONE, "Community media files of the beta universe" );
ConVar g_HostStoreGraphics( "@HostStoreGraphics", "cdn.store.tavok.example", FCVAR_NONE, "The store's graphics" );
ConVar g_DomainInternal( "@DomainInternal", "internal.zorvo.example", FCVAR_NONE, "Domain of the developers' machines" );

ConVar g_PublicKeyUniversePublic( "@PublicKeyUniversePublic", "", FCVAR_NONE, "RSA key of the public universe" );
ConVar g_PublicKeyUniverseBeta( "@PublicKeyUniverseBeta", "", FCVAR_NONE, "RSA key of the beta universe" );
ConVar g_PublicKeyUniverseInternal( "@PublicKeyUniverseInternal", "", FCVAR_NONE, "RSA key of the internal universe" );
ConVar g_PublicKeyUniverseDev( "@PublicKeyUniverseDev", "", FCVAR_NONE, "RSA key of the dev universe" );

ConVar g_TrustStorePath( "@TrustStorePath", "/etc/ssl/certs/ca-certificates.crt", FCVAR_NONE, "Authorities that HTTPS trusts" );

ConVar g_ReservedPersonaWord( "@ReservedPersonaWord", "", FCVAR_NONE, "One more word that is masked in persona names" );

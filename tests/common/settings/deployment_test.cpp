/*
 * Runs a configuration file through the console variable parser and checks that keys, a host and a
 * path arrive in their variables, with or without quotes. The variables are global, so the work
 * happens in a process of its own.
 */
#include "common/settings/deployment.h"
#include "tests/support/bytes.h"
#include "tests/support/files.h"
#include "tests/support/ownprocess.h"

TEST( Deployment, TheConfigurationFileBringsKeysHostsAndPaths )
{
	CTempDir dir;
	std::string strPublicKey = Hex( RandomBytes( 160, 1 ) );
	std::string strDevKey = Hex( RandomBytes( 160, 2 ) );
	// The path holds a space, so its quotes keep it one value.
	WriteWholeFile( dir.Path( "tavok_dev.cfg" ),
		"@PublicKeyUniversePublic " + strPublicKey + "\n@PublicKeyUniverseDev \"" + strDevKey + "\"\n" +
			"@HostWebAPIPublic \"127.0.0.1:8080\"\n@TrustStorePath \"/tmp/own authority.pem\"\n" );

	RunInOwnProcess( [&] {
		ExecConVarConfigFile( dir.Path( "tavok_dev.cfg" ).c_str() );
		EXPECT_EQ( g_PublicKeyUniversePublic.GetString(), strPublicKey );
		EXPECT_EQ( g_PublicKeyUniverseDev.GetString(), strDevKey );
		EXPECT_STREQ( g_PublicKeyUniverseBeta.GetString(), "" );
		EXPECT_STREQ( g_HostWebAPIPublic.GetString(), "127.0.0.1:8080" );
		EXPECT_STREQ( g_TrustStorePath.GetString(), "/tmp/own authority.pem" );
	} );
}

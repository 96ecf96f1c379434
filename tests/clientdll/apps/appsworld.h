#pragma once

// The world of the tests of app info and installed apps. Alice owns package 100, which holds app 10 and its depot 11.

#include "clientdll/apps/applicationmanager.h"
#include "clientdll/apps/info/appinfocache.h"
#include "clientdll/apps/userappmanager.h"
#include "interfaces/iclientapps.h"
#include "interfaces/iclientconfigstore.h"
#include "public/callbacks/apps.h"
#include "tests/clientdll/user/userworld.h"

#include <filesystem>

inline IClientApps &AppsOf( const CClient &client )
{
	return client.Get( &IClientEngine::GetIClientApps );
}

inline IClientAppManager &AppManagerOf( const CClient &client )
{
	return client.Get( &IClientEngine::GetIClientAppManager );
}

// The value, or the result in brackets if there is none.
inline std::string AppValue( const CClient &client, AppId_t nAppID, const char *pchKey )
{
	char szValue[512];
	const int32 nResult = AppsOf( client ).GetAppData( nAppID, pchKey, szValue, sizeof( szValue ) );
	return nResult > 0 ? szValue : '[' + std::to_string( nResult ) + ']';
}

// Starts an engine that downloads nothing, and waits until Alice's licenses are complete.
inline CClient StartAlice()
{
	CClient ui = CClient::Global();
	AppManagerOf( ui ).SetDownloadingEnabled( false );
	ui.LogOn( "alice" );
	ui.WaitFor< LicensesUpdated_t >();
	return ui;
}

// Has the service asked about an app, and waits for the answer.
inline AppInfoUpdateComplete_t RefreshApp( CClient &client, AppId_t nAppID )
{
	client.TakeAll< AppInfoUpdateComplete_t >();
	EXPECT_TRUE( AppsOf( client ).RequestAppInfoUpdate( &nAppID, 1, true ) );
	return client.WaitFor< AppInfoUpdateComplete_t >();
}

class CAppsWorld : public testing::Test, public CWorld
{
protected:
	CAppsWorld()
	{
		Service( "account alice" );
		Service( R"(app 10 common/name="A Game" config/installdir=game depots/11/manifests/public="1100")" );
		Service( "package 100 apps={ 10 } depots={ 11 }" );
		Service( "licence alice 100" );
	}
};

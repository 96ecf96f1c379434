#include "tools/tavokcmd/application.h"
#include "tools/tavokcmd/utils.h"

int main( int argc, char **argv )
{
	CApplication app( argc, argv );
	const bool bStarted = app.CheckCommandline() && app.InitTavok() && app.LogOn();
	while ( bStarted && app.RunFrame() )
		mSleep( CApplication::k_cMillisecPerFrame );

	app.ShutdownTavok();
	return bStarted ? app.GetExitCode() : 1;
}

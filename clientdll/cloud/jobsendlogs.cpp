#include "clientdll/cloud/jobsendlogs.h"

#include "clientdll/cloud/userremotestorage.h"
#include "clientdll/cm/cminterface.h"
#include "clientdll/user/base/clientjob.h"
#include "clientdll/user/user.h"
#include "common/jobs/joblocal.h"
#include "common/messages/msgprotobuf.h"
#include "common/settings/clientdirectories.h"
#include "common/settings/deployment.h"
#include "core1/filedescriptor.h"
#include "core1/fileio.h"
#include "core1/filestream.h"
#include "tavokmessages_clientserver.pb.h"

#include <fcntl.h>
#include <sys/stat.h>

namespace
{
ConVar s_LogUploadSourceFolder( "@LogUploadSourceFolder", "/tmp", FCVAR_NONE, "Where a log upload finds the logs of games" );

// Everybody can write to the source folder. A link there could lead to any file of this user, and a FIFO would block. A file
// that is too large for the cloud is not copied.
void CopyOwnRegularFile( const char *pchFrom, const char *pchTo )
{
	CFileDescriptor source( open( pchFrom, O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC ) );
	struct stat status;
	CFileWriter target;
	if ( !source.BIsOpen() || fstat( source.Get(), &status ) != 0 || !S_ISREG( status.st_mode ) || status.st_uid != geteuid() ||
		status.st_size > CUserRemoteStorage::k_cubMaxFileWrite || !target.BSetFile( pchTo ) )
		return;

	char rgchPiece[32768];
	ssize_t cubRead;
	while ( ( cubRead = read( source.Get(), rgchPiece, sizeof( rgchPiece ) ) ) > 0 && target.Write( rgchPiece, cubRead ) )
		;
}

class CJobSendLogs final : public CClientJob
{
public:
	explicit CJobSendLogs( CUser &user ) : CClientJob( &user, "CJobSendLogs" ) {}

private:
	bool BYieldingRunClientJob() override
	{
		BYieldingSleepOneFrame();
		YieldingGatherLogs( "*.log" );
		YieldingGatherLogs( "*.log.last" );

		const AppId_t nAppID = g_AppIDClientLogs.GetInt();
		CUserRemoteStorage &storage = m_pUser->GetRemoteStorage();
		CJobLocal< CDirIterator > logs( CLargeFormatBuffer( "%s/logs", GetUserBaseFolder() ), "*.*" );
		while ( logs->BNextFile() )
		{
			storage.FilePersist(
				nAppID, k_ERemoteStorageFileRootTavokUserBaseStorage, CLargeFormatBuffer( "logs/%s", logs->CurrentFileName() ) );
			BYieldingYieldIfTimeSliceUsed();
		}
		storage.SynchronizeApp( nAppID, false, true );

		CProtoBufMsg< CMsgClientSentLogs > msg( k_EMsgClientSentLogs );
		m_pUser->GetCMInterface().BSendProtoBufMsg( msg );
		m_pUser->SetAccountFlags( m_pUser->GetAccountFlags() & ~k_EAccountFlagsPendingLogRequestActive );
		return true;
	}

	void YieldingGatherLogs( const char *pchPattern )
	{
		CJobLocal< CDirIterator > found( s_LogUploadSourceFolder.GetString(), pchPattern );
		while ( found->BNextFile() )
		{
			CopyOwnRegularFile( CLargeFormatBuffer( "%s/%s", s_LogUploadSourceFolder.GetString(), found->CurrentFileName() ),
				CLargeFormatBuffer( "%s/logs/%s", GetUserBaseFolder(), found->CurrentFileName() ) );
			BYieldingYieldIfTimeSliceUsed();
		}
	}
};
}  // namespace

void StartSendLogsJob( CUser &user )
{
	user.StartJob( new CJobSendLogs( user ) );
}

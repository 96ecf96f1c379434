#include "clientdll/engine/modules/overlaylauncher.h"

#include "clientdll/engine/tavokengine.h"
#include "clientdll/user/user.h"
#include "common/ipc/sharedmemstream.h"
#include "core1/zprofscope.h"
#include "public/callbacks/utils.h"

#include <algorithm>
#include <charconv>
#include <errno.h>
#include <sys/uio.h>
#include <sys/wait.h>
#include <unistd.h>

namespace
{
constexpr char k_szStreamName[] = "Quillhud_PIDStream";
constexpr uint32 k_cubStream = 1024;
constexpr uint32 k_cMilliSecStreamTimeout = 20;
constexpr int k_cMaxRequestsPerStep = 2;

// A game that is killed while it holds the stream's mutex makes every read time out. This keeps the cost small.
constexpr int64 k_cMicroSecPauseAfterFailure = 1000000;

// Any other kind asks for the overlay program.
enum EOverlayRequest : uint32
{
	k_EOverlayRequestAddProcess = 2,
	k_EOverlayRequestTVMode = 3,
};

// Returns this process's environment, with the given "NAME=value" entries in place of those of the same names.
CUtlVector< const char * > BuildEnvironment( const CUtlVector< CUtlString > &vecChanges )
{
	CUtlVector< const char * > vecEntries;
	for ( const CUtlString &strChange : vecChanges )
		vecEntries.AddToTail( strChange );

	for ( char **ppchEntry = environ; *ppchEntry; ppchEntry++ )
	{
		const std::string_view nameAndEquals( *ppchEntry, strcspn( *ppchEntry, "=" ) + 1 );
		auto BReplacesEntry = [&]( const char *pchChange ) { return std::string_view( pchChange ).starts_with( nameAndEquals ); };
		if ( std::ranges::none_of( vecChanges, BReplacesEntry ) )
			vecEntries.AddToTail( *ppchEntry );
	}
	vecEntries.AddToTail( NULL );
	return vecEntries;
}

// Returns the child's process id, or -1. The first argument is the program's path.
int ForkAndExecute( const char *const *ppchArguments, const char *const *ppchEnvironment, const char *pchFolder )
{
	CUtlStringBuilder strFailure( "Failed to execute process '%s': ", ppchArguments[0] );
	const int nProcessID = fork();
	if ( nProcessID != 0 )
		return nProcessID;

	// Another thread may have held any lock at the fork, so the child only makes system calls.
	if ( chdir( pchFolder ) == 0 )
		execve( ppchArguments[0], const_cast< char *const * >( ppchArguments ), const_cast< char *const * >( ppchEnvironment ) );

	char rgchError[16];
	char *pchEnd = std::to_chars( rgchError, rgchError + sizeof( rgchError ) - 1, errno ).ptr;
	*pchEnd++ = '\n';
	const iovec rgParts[] = { { strFailure.Access(), strFailure.Length() }, { rgchError, size_t( pchEnd - rgchError ) } };
	[[maybe_unused]] ssize_t cubWritten = writev( STDERR_FILENO, rgParts, std::size( rgParts ) );
	_exit( 1 );
}
}  // namespace

#pragma pack( push, 4 )
struct COverlayLauncher::Request_t
{
	uint32 m_unProcessID;
	uint64 m_ulGameID;
	EOverlayRequest m_eKind;
	uint32 m_unValue;
};
#pragma pack( pop )

COverlayLauncher::COverlayLauncher() = default;

COverlayLauncher::~COverlayLauncher()
{
	ReapEndedPrograms();
}

void COverlayLauncher::CheckForOverlayInstancesNeeded( CUser *pGlobalUser )
{
	ZPROF_SCOPE( "CTavokEngine::CheckForOverlayInstancesNeeded", ClientDLL );
	ReapEndedPrograms();

	Request_t request;
	for ( int i = 0; pGlobalUser && i < k_cMaxRequestsPerStep && BReadRequest( &request ); i++ )
		HandleRequest( *pGlobalUser, request );
}

bool COverlayLauncher::BReadRequest( Request_t *pRequest )
{
	static_assert( sizeof( Request_t ) == 20 );
	if ( m_STimeNextAttempt.GetMicroSecsPassed() < 0 )
		return false;

	if ( !m_pStream )
		m_pStream = std::make_unique< CSharedMemStream >( k_szStreamName, k_cubStream, k_cMilliSecStreamTimeout );

	if ( !m_pStream->BIsInitialized() )
		m_pStream.reset();
	else if ( !m_pStream->BHasUnreadData() )
		return false;
	else if ( m_pStream->Get( pRequest, sizeof( *pRequest ) ) == sizeof( *pRequest ) )
		return true;

	m_STimeNextAttempt.SetToServerTimePlus( k_cMicroSecPauseAfterFailure );
	return false;
}

void COverlayLauncher::HandleRequest( CUser &user, const Request_t &request )
{
	const CGameID gameID( request.m_ulGameID );
	if ( !user.BIsAppOverlayEnabled( gameID.AppID() ) )
		return;

	if ( request.m_eKind == k_EOverlayRequestAddProcess )
	{
		user.GetRunningGames().AddGameProcessID( gameID, request.m_unProcessID );
	}
	else if ( request.m_eKind == k_EOverlayRequestTVMode )
	{
		user.GetRunningGames().SetOverlayStateForProcess( request.m_unProcessID, k_eOverlayStateTVMode );
		g_pTavokEngine->PostCallbackToAllUsers( AppLaunchVistrelOverlay_t{
			.m_GameID = request.m_ulGameID, .m_nPid = request.m_unProcessID, .m_unRequestValue = request.m_unValue } );
	}
	else
	{
		StartOverlayProgram( user, request.m_unProcessID, gameID );
	}
}

void COverlayLauncher::StartOverlayProgram( CUser &user, uint32 unGameProcessID, CGameID gameID )
{
	CUtlVector< CUtlString > vecVariables;
	if ( g_pTavokEngine->GetConnectedUniverse() != k_EUniversePublic )
		vecVariables[vecVariables.AddToTail()].Format( "TavokUniverse=%d", g_pTavokEngine->GetConnectedUniverse() );

	const CUtlVector< uint32 > *pvecProcessIDs = user.GetRunningGames().GetGameProcessIDs( gameID );
	if ( pvecProcessIDs && !pvecProcessIDs->IsEmpty() )
	{
		CUtlString &strVariable = vecVariables[vecVariables.AddToTail()];
		for ( uint32 unProcessID : *pvecProcessIDs )
			strVariable.AppendFormat( "%s%u", strVariable.IsEmpty() ? "TAVOK_GAME_PIDS=" : ",", unProcessID );
	}

	// The program expects each option and its value in one argument.
	const char *pchInstallPath = g_pTavokEngine->GetInstallPath();
	const CUtlStringBuilder strProgram( "%s/quillhudui", pchInstallPath );
	const CUtlStringBuilder strProcessID( "-pid %d", int( unGameProcessID ) );
	const CUtlStringBuilder strClearFrames(
		"-manuallyclearframes %d", Q_atoi( user.GetAppInfoValue( gameID.AppID(), "extended/OverlayManuallyClearScreen" ) ) == 1 );
	const char *const rgpchArguments[] = { strProgram, strProcessID, strClearFrames, NULL };

	const int nChildProcessID = ForkAndExecute( rgpchArguments, BuildEnvironment( vecVariables ).Base(), pchInstallPath );
	if ( nChildProcessID < 0 )
		return;

	m_vecChildProcessIDs.AddToTail( nChildProcessID );
	user.GetRunningGames().BSetOverlayPIDForGame( unGameProcessID, gameID, nChildProcessID );
}

// Only our own children are reaped, because the host may wait for others. An error means that somebody else was first.
void COverlayLauncher::ReapEndedPrograms()
{
	for ( int i = m_vecChildProcessIDs.Count() - 1; i >= 0; i-- )
	{
		if ( waitpid( m_vecChildProcessIDs[i], NULL, WNOHANG ) != 0 )
			m_vecChildProcessIDs.FastRemove( i );
	}
}

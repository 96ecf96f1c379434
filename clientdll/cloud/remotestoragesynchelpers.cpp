// The connection to the file server, and what the three operations share.

#include "clientdll/cloud/remotestoragesynchelpers.h"

#include "clientdll/cloud/syncaction.h"
#include "clientdll/cloud/userremotestorage.h"
#include "clientdll/cm/cminterface.h"
#include "clientdll/engine/tavokclient.h"
#include "clientdll/engine/tavokengine.h"
#include "clientdll/user/base/clientmsg.h"
#include "clientdll/user/user.h"
#include "common/jobs/joblocal.h"
#include "common/net/clientkeymgr.h"
#include "common/net/net.h"
#include "core1/fileio.h"
#include "core1/validate.h"
#include "tavokmessages_clientserver.pb.h"

static constexpr uint32 k_nUFSProtocolVersion = 65576;
static constexpr uint32 k_cMicroSecConnect = 20'000'000;
static constexpr uint32 k_uUFSNetFlags = k_uNetFlagNoIOCP | k_uNetFlagBindPortRange | k_uNetFlagEncrypt;

CRemoteStorageSyncHelpers::CRemoteStorageSyncHelpers( CUser &user, ISyncProgressCallback *pProgressCallback )
	: m_user( user ), m_pProgressCallback( pProgressCallback ), m_TavokID( user.GetTavokID() )
{}

CRemoteStorageSyncHelpers::~CRemoteStorageSyncHelpers()
{
	DestroyConnection();
}

CUserRemoteStorage &CRemoteStorageSyncHelpers::Storage() const
{
	return m_user.GetRemoteStorage();
}

void CRemoteStorageSyncHelpers::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "CRemoteStorageSyncHelpers", this, pchName );
	ValidateOwned( m_KeyCurrentFile, m_FileAtStart, m_sLocalPath, m_FileCacheData );
	if ( !m_bThreadStepRunning )
		ValidateOwned( m_bufThreadFileBuffer );
}

bool CRemoteStorageSyncHelpers::BYieldingLogOn( std::span< const AppId_t > apps )
{
	if ( CNet::BIsConnected( m_hConnectionUFS ) )
		return true;

	CJobLocal< CProtoBufMsg< CMsgClientUFSLoginRequest > > msgRequest( k_EMsgClientUFSLoginRequest );
	CJobLocal< CProtoBufMsg< CMsgClientUFSLoginResponse > > msgReply;
	msgRequest->Body().set_protocol_version( k_nUFSProtocolVersion );
	msgRequest->Body().mutable_apps()->Add( apps.begin(), apps.end() );
	if ( BYieldingConnect() )
	{
		m_TavokID = m_user.GetTavokID();
		msgRequest->Body().set_am_session_token( m_user.GetCurrentSessionToken() );
		if ( BYieldingAsk( *msgRequest, *msgReply, k_EMsgClientUFSLoginResponse ) && msgReply->Body().eresult() == k_EResultOK )
			return true;
	}
	CloseUFSConnection();
	return false;
}

bool CRemoteStorageSyncHelpers::BYieldingConnect()
{
	DestroyConnection();
	const netadr_t adrServer = m_user.GetCMInterface().GetUFSServerAddress();
	if ( !m_user.BLoggedOn() || adrServer.ip == 0 || adrServer.port == 0 )
		return false;

	const netadr_t adrLocal = GTavokClient().GetLocalIPBinding();
	m_hConnectionUFS = CNet::AsyncConnectDefaultParser(
		k_EConnectionTypeTCP, this, &adrServer, k_uUFSNetFlags, &g_ClientKeyMgr, NULL, &adrLocal );

	// The kernel would take two minutes to give up a server behind a firewall, and a game may wait for its saves.
	m_bConnectingUFS = m_hConnectionUFS != k_hConnectionInvalid;
	if ( m_bConnectingUFS )
		m_eventConnectEnded.YieldingWait( k_cMicroSecConnect );
	return CNet::BIsConnected( m_hConnectionUFS );
}

void CRemoteStorageSyncHelpers::CloseUFSConnection()
{
	if ( m_hConnectionUFS != k_hConnectionInvalid )
		CNet::AsyncDisconnect( m_hConnectionUFS );
	DestroyConnection();
}

void CRemoteStorageSyncHelpers::DestroyConnection()
{
	if ( m_hConnectionUFS == k_hConnectionInvalid )
		return;

	CNet::BRemoveConnectionCallback( m_hConnectionUFS, this );
	CNet::DestroyConnection( std::exchange( m_hConnectionUFS, k_hConnectionInvalid ) );
}

void CRemoteStorageSyncHelpers::OnConnectEnded( HConnection hConnection )
{
	Assert( m_hConnectionUFS == hConnection );
	m_bConnectingUFS = false;
	m_eventConnectEnded.Signal();
}

void CRemoteStorageSyncHelpers::ConnectSucceeded( HConnection hConnection )
{
	OnConnectEnded( hConnection );
}

void CRemoteStorageSyncHelpers::ConnectFailed( HConnection hConnection, EResult )
{
	OnConnectEnded( hConnection );
}

void CRemoteStorageSyncHelpers::ConnectionDisconnected( HConnection hConnection, EResult )
{
	OnConnectEnded( hConnection );
	DestroyConnection();
}

// Only the job that waits here gets messages, and none starts a job. The job may end, and delete this object, in the call.
void CRemoteStorageSyncHelpers::RecvPkt( CNetPacket *pPacket )
{
	ZPROF_SCOPE( "CRemoteStorageSyncHelpers::RecvPkt", ClientDLL );
	const CRefPtr< IMsgNetPacket > pMsg = AdoptRef( IMsgNetPacketFromCNetPacket( pPacket, true ) );
	if ( !pMsg || m_JobIDWaiting == k_GIDNil || pMsg->GetTargetJobID() != m_JobIDWaiting )
		return;

	const EMsg eMsg = pMsg->GetEMsg();
	if ( GMessageList()->BGetMessage( eMsg, NULL, k_EMsgFlagClientReceivable ) )
		GTavokEngine().GetJobMgr().BRouteMsgToJob( this, pMsg, { pMsg->GetSourceJobID(), m_JobIDWaiting, eMsg } );
}

bool CRemoteStorageSyncHelpers::BYieldingAsk( IProtoBufMsg &msgRequest, IProtoBufMsg &msgReply, EMsg eReply )
{
	msgRequest.SetTavokID( m_TavokID );
	msgRequest.SetSessionID( 0 );
	msgRequest.SetSourceJobID( GJobCur().GetJobID() );
	return msgRequest.BAsyncSend( m_hConnectionUFS ) && BYieldingWaitForReply( msgReply, eReply );
}

// A timeout closes the connection: a late reply could be taken for the reply about the next file. Passes over the rest of a
// download that was broken off. The packet is held by msgReply only. A job that kept them all would run out of memory in a
// large synchronization.
bool CRemoteStorageSyncHelpers::BYieldingWaitForReply( IProtoBufMsg &msgReply, EMsg eReply )
{
	CJob &job = GJobCur();
	while ( true )
	{
		IMsgNetPacket *pPacket = NULL;
		m_JobIDWaiting = job.GetJobID();
		const bool bReceived = job.BYieldingWaitForMsg( &pPacket );
		m_JobIDWaiting = k_GIDNil;

		const bool bIsReply = bReceived && pPacket->GetEMsg() == eReply;
		const bool bRead = bIsReply && BReadMsg( msgReply, pPacket );
		if ( pPacket )
			job.ReleaseNetPacket( pPacket );
		if ( !bReceived )
			CloseUFSConnection();
		if ( !bReceived || bIsReply )
			return bRead;
	}
}

// Returns false if the file has no record.
bool CRemoteStorageSyncHelpers::BBeginFileOperation( const RemoteFileCacheKey_t &key )
{
	m_KeyCurrentFile = key;
	m_bufThreadFileBuffer.Purge();
	const RemoteFileCacheData_t *pFile = FindCurrentFile();
	if ( pFile )
		m_FileCacheData = m_FileAtStart = *pFile;
	return pFile != NULL;
}

// After a change of accounts this returns NULL, because the records no longer belong to this connection's account.
RemoteFileCacheData_t *CRemoteStorageSyncHelpers::FindCurrentFile() const
{
	return Storage().GetAccountID() == m_TavokID.GetAccountID() ? Storage().GetRemoteFileCacheData( m_KeyCurrentFile ) : NULL;
}

CUtlString CRemoteStorageSyncHelpers::GetRootedFileName() const
{
	return FormatRootedFileName( m_KeyCurrentFile.m_eFileRoot, m_KeyCurrentFile.m_sFileName.Get() );
}

EResult CRemoteStorageSyncHelpers::EYieldingDeleteFile( const RemoteFileCacheKey_t &key )
{
	if ( !BBeginFileOperation( key ) )
		return k_EResultInvalidParameter;

	CJobLocal< CProtoBufMsg< CMsgClientUFSDeleteFileRequest > > msgRequest( k_EMsgClientUFSDeleteFileRequest );
	CJobLocal< CProtoBufMsg< CMsgClientUFSDeleteFileResponse > > msgReply;
	msgRequest->Body().set_app_id( key.m_nAppID );
	msgRequest->Body().set_file_name( GetRootedFileName().Get() );
	msgRequest->Body().set_is_explicit_delete( m_FileCacheData.BDeleted() );
	if ( !BYieldingAsk( *msgRequest, *msgReply, k_EMsgClientUFSDeleteFileResponse ) )
		return k_EResultTimeout;
	if ( msgReply->Body().file_name() != msgRequest->Body().file_name() )
		return k_EResultFail;

	const EResult eResult = EResult( msgReply->Body().eresult() );
	return eResult == k_EResultDuplicateRequest ? k_EResultOK : eResult;
}

// Whether two records of a file agree in all that a caller's operations change.
static bool BSameLocalState( const RemoteFileCacheData_t &a, const RemoteFileCacheData_t &b )
{
	return a.m_shaFile == b.m_shaFile && a.m_unFileSize == b.m_unFileSize && a.m_LocalTimeStamp == b.m_LocalTimeStamp &&
		a.m_TimeStamp == b.m_TimeStamp && a.m_ePersistState == b.m_ePersistState &&
		a.m_unPlatformsToSync == b.m_unPlatformsToSync;
}

void CRemoteStorageSyncHelpers::UpdateCacheAfterDelete()
{
	RemoteFileCacheData_t *pFile = FindCurrentFile();
	if ( !pFile )
		return;

	// Now the cloud has the content that was transferred.
	if ( m_FileCacheData.BPersisted() )
	{
		pFile->m_RemoteTimeStamp = m_FileCacheData.m_TimeStamp;
		pFile->m_shaRemote = m_FileCacheData.m_shaFile;
	}
	if ( !BSameLocalState( *pFile, m_FileAtStart ) )
		return;

	pFile->m_shaFile = m_FileCacheData.m_shaFile;
	pFile->m_unFileSize = m_FileCacheData.m_unFileSize;
	pFile->m_LocalTimeStamp = m_FileCacheData.m_LocalTimeStamp;
	pFile->m_TimeStamp = m_FileCacheData.m_TimeStamp;
	pFile->m_bSyncing = false;

	// The persist state says what is left: a file in sync, one that is kept on this machine only, or none.
	const SyncAction_t done{ k_ERemoteFileSyncStateInSync, m_FileCacheData.m_ePersistState };
	if ( !BTakeAction( pFile, done, NULL ) || ( done == k_syncKeepHere && Storage().BIsConsole() ) )
		Storage().RemoveRemoteFileCacheData( m_KeyCurrentFile );
}

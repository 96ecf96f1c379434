// The connection to the upload service, the logon, and the requests that have one reply.

#include "clientdll/content/builder/mdsinterface.h"

#include "clientdll/cm/cminterface.h"
#include "clientdll/content/builder/buildersupport.h"
#include "clientdll/content/chunkdatastore.h"
#include "clientdll/content/contentmanifest.h"
#include "clientdll/engine/tavokclient.h"
#include "clientdll/user/base/baseuser.h"
#include "common/jobs/jobmgr.h"
#include "common/log/enum_names.h"
#include "common/messages/msgprotobuf.h"
#include "common/net/clientkeymgr.h"
#include "common/net/net.h"
#include "tavokmessages_clientserver.pb.h"

namespace
{
constexpr int64 k_cMicroSecWaitForOtherOpener = 15'000'000;
constexpr int64 k_cMicroSecConnectTimeout = 60'000'000;
constexpr int64 k_cMicroSecWaitForToken = 10'000'000;
constexpr int64 k_cMicroSecSendTimeout = 60'000'000;

// Encrypts a secret with the public key of the engine's universe.
bool BEncryptForService( const void *pubSecret, uint32 cubSecret, std::string *pstrEncrypted )
{
	const ClientKey_t *pKey = g_ClientKeyMgr.GetKey( k_EKeyClassSystem, GTavokEngine().GetConnectedUniverse() );
	uint8 rgubEncrypted[1024];
	uint32 cubEncrypted = sizeof( rgubEncrypted );
	if ( !pKey ||
		!CCrypto::RSAEncrypt( static_cast< const uint8 * >( pubSecret ), cubSecret, rgubEncrypted, &cubEncrypted, pKey->m_rgubKey,
			pKey->m_cubKey ) )
		return false;
	pstrEncrypted->assign( rgubEncrypted, rgubEncrypted + cubEncrypted );
	return true;
}

// The AES key that protects the depot key on its way here. It is used once.
class COneTimeKey
{
public:
	~COneTimeKey() { explicit_bzero( m_rgubKey, sizeof( m_rgubKey ) ); }

	bool BGenerate( std::string *pstrEncrypted )
	{
		return CCrypto::GenerateRandomBlock( m_rgubKey, sizeof( m_rgubKey ) ) &&
			BEncryptForService( m_rgubKey, sizeof( m_rgubKey ), pstrEncrypted );
	}

	bool BDecryptDepotKey( const std::string &strEncrypted, CUtlBuffer *pbufDepotKey ) const
	{
		uint32 cubKey = CDepotKey::k_cubKey;
		pbufDepotKey->Clear();
		const bool bDecrypted = pbufDepotKey->EnsureCapacity( cubKey ) &&
			CCrypto::SymmetricDecrypt( reinterpret_cast< const uint8 * >( strEncrypted.data() ), strEncrypted.size(),
				static_cast< uint8 * >( pbufDepotKey->Base() ), &cubKey, m_rgubKey, sizeof( m_rgubKey ) );
		AssertAsOrReturn( bDecrypted && cubKey == CDepotKey::k_cubKey, "cubBufferAESKey == k_nSymmetricKeyLen", false );
		pbufDepotKey->SeekPut( CUtlBuffer::SEEK_HEAD, cubKey );
		return true;
	}

private:
	uint8 m_rgubKey[CDepotKey::k_cubKey] = {};
};
}  // namespace

CMDSInterface::~CMDSInterface()
{
	AssertMsg( !BIsConnected(), "You should close the MDS connection before destructing, shutdown won't be clean otherwise" );
	DropConnection();
}

bool CMDSInterface::BIsConnected() const
{
	return CNet::BIsConnected( m_hConnectionMDS );
}

bool CMDSInterface::BYieldingOpenConnection()
{
	BUILDER_LOG( Trace, "CMDSInterface::BYieldingOpenConnection\n" );
	if ( BIsConnected() )
		return true;
	if ( m_bConnecting )
	{
		AssertMsg( false, "BYieldingOpenMDSConnection called while connection already in progress!" );
		return BYieldingWaitUntil( [this] { return !m_bConnecting; }, k_cMicroSecWaitForOtherOpener ) && BIsConnected();
	}

	DropConnection();
	m_bConnecting = true;
	const netadr_t adrServer = m_pUser->GetCMInterface().BYieldingGetMDSServerAddress();
	if ( adrServer.ip == 0 || adrServer.port == 0 )
	{
		AssertMsg( false, "Trying to connect to MDS, but no MDS address known!" );
		m_bConnecting = false;
		return false;
	}

	BUILDER_LOG( Trace, "CMDSInterface::BYieldingOpenConnection connecting\n" );
	const netadr_t adrLocal = GTavokClient().GetLocalIPBinding();
	m_hConnectionMDS = CNet::AsyncConnectDefaultParser( k_EConnectionTypeTCP, this, &adrServer,
		k_uNetFlagNoIOCP | k_uNetFlagBindPortRange | k_uNetFlagLargeSendBuffer, NULL, NULL, &adrLocal, eNetQOSLevelHigh );

	// If this ends without a connection, the logon says so.
	(void)BYieldingWaitUntil(
		[this] { return BIsConnected() || m_hConnectionMDS == k_hConnectionInvalid; }, k_cMicroSecConnectTimeout );

	ResetUploadWindow();
	BUILDER_LOG( Trace, "CMDSInterface::BYieldingOpenConnection connected, logging on\n" );
	if ( BYieldingLogonToMDS() )
		BUILDER_LOG( Trace, "CMDSInterface::BYieldingOpenConnection connected, A-OK\n" );
	else
	{
		BUILDER_LOG( Progress, "CMDSInterface::BYieldingOpenConnection sad panda\n" );
		YieldingCloseConnection();
	}

	m_bConnecting = false;
	return BIsConnected();
}

bool CMDSInterface::BYieldingOpenFor( const char *pchOperation )
{
	if ( BYieldingOpenConnection() )
		return true;
	m_uploadWindow.SetResult( k_EResultNoConnection );
	BUILDER_LOG( Important, "CMDSInterface::%s: No connection to MDS.", pchOperation );
	return false;
}

bool CMDSInterface::BYieldingLogonToMDS()
{
	// The token follows the user's logon in a message of its own, so a build that starts or reconnects at once may be ahead of
	// it. If none comes, the service decides whether the former session's token still counts.
	(void)BYieldingWaitUntil(
		[this] { return m_pUser->GetCMInterface().BTokenReceived() || !BIsConnected(); }, k_cMicroSecWaitForToken );

	if ( !BIsConnected() )
	{
		BUILDER_LOG( Important, "CMDSInterface::BYieldingLogonToMDS called while not connected, can't logon\n" );
		return false;
	}

	CJobLocal< CProtoBufMsg< CMsgClientMDSLoginRequest > > msg( k_EMsgClientMDSLoginRequest );
	const uint64 ulToken = m_pUser->GetCurrentSessionToken();
	if ( !BEncryptForService( &ulToken, sizeof( ulToken ), msg->Body().mutable_encrypted_session_key() ) )
	{
		BUILDER_LOG( Important, "CMDSInterface::BYieldingLogonToMDS crypto failure\n" );
		return false;
	}
	if ( EYieldingSendRequest( *msg, "BYieldingLogonToMDS" ) != k_EResultOK )
		return false;

	CJobLocal< CProtoBufMsg< CMsgClientMDSLoginResponse > > msgResponse;
	if ( !BYieldingWaitForMDSResponseMsg( *msgResponse, k_EMsgClientMDSLoginResponse ) )
	{
		BUILDER_LOG( Important, "CMDSInterface::BYieldingLogonToMDS timed out waiting for login response\n" );
		return false;
	}
	if ( msgResponse->Body().eresult() != k_EResultOK )
	{
		BUILDER_LOG( Important, "CMDSInterface::BYieldingLogonToMDS login denied, eresult %d\n", msgResponse->Body().eresult() );
		m_uploadWindow.SetResult( EResult( msgResponse->Body().eresult() ) );
		return false;
	}
	BUILDER_LOG( Trace, "CMDSInterface::BYieldingLogonToMDS A-OK\n" );
	return true;
}

void CMDSInterface::YieldingCloseConnection()
{
	BUILDER_LOG( Trace, "CMDSInterface::YieldingCloseConnection\n" );
	if ( BIsConnected() )
	{
		BUILDER_LOG( Trace, "CMDSInterface::YieldingCloseConnection actually performing a close\n" );
		CNet::BRemoveConnectionCallback( m_hConnectionMDS, this );
		if ( CNet::AsyncDisconnect( m_hConnectionMDS ) )
			(void)BYieldingWaitUntil( [this] { return !BIsConnected(); }, k_cMicroSecSendTimeout );
	}
	DropConnection();
}

// Also aborts a pending connect: it has no time limit of its own, and would call this object after it is gone.
void CMDSInterface::DropConnection()
{
	const HConnection hConnection = std::exchange( m_hConnectionMDS, k_hConnectionInvalid );
	CNet::BRemoveConnectionCallback( hConnection, this );
	CNet::DestroyConnection( hConnection );
	m_bConnecting = false;
}

void CMDSInterface::ConnectSucceeded( HConnection hConnection )
{
	Assert( m_hConnectionMDS == hConnection );
	m_bConnecting = false;
}

void CMDSInterface::ConnectFailed( HConnection hConnection, EResult )
{
	AssertOrReturn( m_hConnectionMDS == hConnection );
	DropConnection();
}

void CMDSInterface::ConnectionDisconnected( HConnection hConnection, EResult eResult )
{
	if ( hConnection != m_hConnectionMDS )
	{
		AssertMsg( false, "Hit CMDSInterface::ConnectionDisconnected with mismatched hConnection" );
		CNet::DestroyConnection( hConnection );
		return;
	}
	BUILDER_LOG( Trace, "CMDSInterface::ConnectionDisconnected %d\n", eResult );
	DropConnection();

	// A reply can no longer come. The job that waits for it may end, and delete this object, before the call returns.
	GTavokEngine().GetJobMgr().BTimeOutWaitForMsg( m_JobIDWaiting );
}

void CMDSInterface::RecvPkt( CNetPacket *pNetPacket )
{
	const CRefPtr< IMsgNetPacket > pPacket = AdoptRef( IMsgNetPacketFromCNetPacket( pNetPacket, true ) );
	if ( !pPacket || !GMessageList()->BGetMessage( pPacket->GetEMsg(), NULL, k_EMsgFlagClientReceivable ) )
		return;

	const EMsg eMsg = pPacket->GetEMsg();
	if ( eMsg == k_EMsgClientMDSUploadDepotChunksResponse || eMsg == k_EMsgClientMDSUploadRateTestResponse )
		return OnAcknowledgement( pPacket );

	// The connection is not authenticated. So a message never starts a job, and reaches no job but the one
	// that waits for this service. That job may end, and delete this object, before the call returns.
	CJobMgr &jobMgr = GTavokEngine().GetJobMgr();
	if ( pPacket->GetTargetJobID() == m_JobIDWaiting && jobMgr.FindJob( m_JobIDWaiting ) )
		jobMgr.BRouteMsgToJob(
			this, pPacket, { .m_JobIDTarget = m_JobIDWaiting, .m_EMsg = eMsg, .m_eServerType = k_EServerTypeClient } );
}

// Waits while the connection can take no more data.
EResult CMDSInterface::SafeAsyncSend( IProtoBufMsg &msg )
{
	const bool bBlocked =
		!BYieldingWaitUntil( [this] { return !CNet::BIsSendBlocked( m_hConnectionMDS ); }, k_cMicroSecSendTimeout );
	msg.SetTavokID( m_pUser->GetTavokID() );
	if ( !bBlocked && msg.BAsyncSend( m_hConnectionMDS ) )
		return k_EResultOK;

	m_uploadWindow.SetResult( k_EResultNoConnection );
	return bBlocked ? k_EResultBusy : k_EResultNoConnection;
}

EResult CMDSInterface::EYieldingSendRequest( IProtoBufMsg &msg, const char *pchLogPrefix )
{
	msg.SetSourceJobID( GJobCur().GetJobID() );
	const EResult eResult = SafeAsyncSend( msg );
	if ( eResult != k_EResultOK )
		BUILDER_LOG( Important, "CMDSInterface::%s SafeAsyncSend failed (%s)\n", pchLogPrefix, PchNameFromEResult( eResult ) );
	return eResult;
}

bool CMDSInterface::BYieldingWaitForMDSResponseMsg( IProtoBufMsg &msgResponse, EMsg eMsgExpected )
{
	CJob &job = GJobCur();
	EMsg eMsg;
	do
	{
		IMsgNetPacket *pPacket;
		m_JobIDWaiting = job.GetJobID();
		const bool bReceived = job.BYieldingWaitForMsg( &pPacket );
		m_JobIDWaiting = k_GIDNil;
		if ( !bReceived )
		{
			BUILDER_LOG( Progress, "CMDSInterface::BYieldingWaitForMDSResponseMsg timed out\n" );
			m_uploadWindow.SetResult( k_EResultTimeout );
			YieldingCloseConnection();
			return false;
		}

		eMsg = pPacket->GetEMsg();
		if ( eMsg == eMsgExpected )
			msgResponse.InitFromPacket( pPacket );
		job.ReleaseNetPacket( pPacket );
	} while ( eMsg == k_EMsgClientMDSHeartbeat );

	AssertMsg( eMsg == eMsgExpected, "CMDSInterface::BYieldingWaitForMDSResponseMsg expected msg %u but received %u",
		eMsgExpected, eMsg );
	return eMsg == eMsgExpected && msgResponse.BIsValid();
}

// Returns the reply's result, or why there is no reply.
template < class TResponse >
EResult CMDSInterface::EYieldingExchange( IProtoBufMsg &msg, const char *pchLogPrefix, TResponse &msgResponse, EMsg eMsgExpected )
{
	if ( EResult eResult = EYieldingSendRequest( msg, pchLogPrefix ); eResult != k_EResultOK )
		return eResult;
	if ( !BYieldingWaitForMDSResponseMsg( msgResponse, eMsgExpected ) )
		return k_EResultTimeout;
	return EResult( msgResponse.Body().eresult() );
}

EResult CMDSInterface::EYieldingRegisterAppBuild(
	AppId_t unAppID, bool bForLocalCS, const char *pchDescription, uint32 *punBuildID )
{
	if ( !BYieldingOpenFor( "EYieldingRegisterAppBuild" ) )
		return k_EResultNoConnection;

	CJobLocal< CProtoBufMsg< CMsgClientMDSRegisterAppBuild > > msg( k_EMsgClientMDSRegisterAppBuild );
	msg->Body().set_app_id( unAppID );
	msg->Body().set_description( pchDescription );
	msg->Body().set_for_local_cs( bForLocalCS );

	CJobLocal< CProtoBufMsg< CMsgClientMDSRegisterAppBuildResponse > > msgResponse;
	const EResult eResult =
		EYieldingExchange( *msg, "EYieldingRegisterAppBuild", *msgResponse, k_EMsgClientMDSRegisterAppBuildResponse );
	if ( eResult == k_EResultOK )
	{
		*punBuildID = msgResponse->Body().build_id();
		AssertAs( *punBuildID != 0, "buildIDReturned != 0" );
	}
	return eResult;
}

EResult CMDSInterface::EYieldingInitDepotBuildAndGetParameters( DepotId_t unDepotID, GID_t *pgidBaseManifest,
	CUtlBuffer *pbufDepotKey, uint32 *pcubChunkSize, bool bForLocalCS, bool bNoBaseline, uint32 unBuildID )
{
	*pcubChunkSize = 0;
	*pgidBaseManifest = k_GIDNil;
	if ( !BYieldingOpenFor( "EYieldingInitDepotBuildAndGetParameters" ) )
		return k_EResultNoConnection;

	CJobLocal< COneTimeKey > key;
	CJobLocal< CProtoBufMsg< CMsgClientMDSInitDepotBuildRequest > > msg( k_EMsgClientMDSInitDepotBuildRequest );
	if ( !key->BGenerate( msg->Body().mutable_encrypted_aes_key() ) )
		return k_EResultEncryptionFailure;
	msg->Body().set_depot_id( unDepotID );
	msg->Body().set_build_id( unBuildID );
	msg->Body().set_for_local_cs( bForLocalCS );
	msg->Body().set_no_baseline( bNoBaseline );

	CJobLocal< CProtoBufMsg< CMsgClientMDSInitDepotBuildResponse > > msgResponse;
	const EResult eResult = EYieldingExchange(
		*msg, "BYieldingInitDepotBuildAndGetParameters:", *msgResponse, k_EMsgClientMDSInitDepotBuildResponse );
	if ( eResult != k_EResultOK )
		return eResult;

	const CMsgClientMDSInitDepotBuildResponse &response = msgResponse->Body();
	if ( !key->BDecryptDepotKey( response.encrypted_depot_key(), pbufDepotKey ) )
		return k_EResultEncryptionFailure;
	if ( response.default_chunk_size() == 0 || response.default_chunk_size() > k_cubChunkOriginalMax )
		return k_EResultFail;

	*pcubChunkSize = response.default_chunk_size();
	if ( !bNoBaseline )
		*pgidBaseManifest = response.base_manifest();
	return k_EResultOK;
}

EResult CMDSInterface::EYieldingFetchDepotManifest( DepotId_t unDepotID, GID_t gidManifest, CContentManifest *pManifest )
{
	if ( !BYieldingOpenFor( "EYieldingFetchDepotManifest" ) )
		return k_EResultNoConnection;

	CJobLocal< CProtoBufMsg< CMsgClientMDSGetDepotManifest > > msg( k_EMsgClientMDSGetDepotManifest );
	msg->Body().set_depot_id( unDepotID );
	msg->Body().set_manifest_id( gidManifest );
	msg->Body().set_manifest_version( k_nManifestVersion );

	CJobLocal< CProtoBufMsg< CMsgClientMDSGetDepotManifestResponse > > msgResponse;
	CJobLocal< CUtlBuffer > bufManifest;
	EResult eResult =
		EYieldingExchange( *msg, "EYieldingFetchDepotManifest:", *msgResponse, k_EMsgClientMDSGetDepotManifestResponse );
	if ( eResult == k_EResultOK )
		eResult = EYieldingReceiveManifest( msgResponse->Body().manifest_size_compressed(), *bufManifest );
	if ( eResult != k_EResultOK )
		return eResult;

	// An empty key fails every manifest.
	const ClientKey_t key = GetManifestKey( GTavokEngine().GetConnectedUniverse() );
	AssertMsgOnce( key.m_cubKey > 0, "Can't decode content manifest public key" );
	if ( !pManifest->BThreadedLoadFromCompressedBuffer( *bufManifest, &key ) )
		return k_EResultEncryptionFailure;
	AssertAs( pManifest->BAreFilenamesEncrypted(), "manifest.BAreFilenamesEncrypted()" );
	return k_EResultOK;
}

// The pieces follow the reply at once, so nothing here may wait for anything else.
EResult CMDSInterface::EYieldingReceiveManifest( uint32 cubManifest, CUtlBuffer &bufManifest )
{
	if ( cubManifest == 0 || cubManifest >= uint32( INT_MAX ) || !bufManifest.EnsureCapacity( cubManifest ) )
		return k_EResultFail;

	CJobLocal< CProtoBufMsg< CMsgClientMDSGetDepotManifestChunk > > msgPiece;
	for ( uint64 cubReceived = 0; cubReceived < cubManifest; )
	{
		if ( !BYieldingWaitForMDSResponseMsg( *msgPiece, k_EMsgClientMDSGetDepotManifestChunk ) )
			return k_EResultTimeout;

		const uint64 ulOffset = msgPiece->Body().offset();
		const std::string &strData = msgPiece->Body().data();
		AssertMsg( ulOffset == cubReceived, "Data arrived out of order for MsgClientMDSGetDepotManifestChunk_t" );
		cubReceived += strData.size();
		if ( ulOffset + strData.size() > cubManifest || cubReceived > cubManifest )
			return k_EResultFail;
		memcpy( static_cast< uint8 * >( bufManifest.Base() ) + ulOffset, strData.data(), strData.size() );
	}
	bufManifest.SeekPut( CUtlBuffer::SEEK_HEAD, cubManifest );
	return k_EResultOK;
}

bool CMDSInterface::BYieldingFinishAppBuild(
	AppId_t unAppID, uint32 unBuildID, const char *pchBetaKey, bool bSetLive, uint32 cSkipDepots )
{
	if ( !BYieldingOpenFor( "BYieldingFinishAppBuild" ) )
		return false;

	CJobLocal< CProtoBufMsg< CMsgMDSSetAppBuildLive > > msg( k_EMsgClientMDSSetAppBuildLive );
	msg->Body().set_build_id( unBuildID );
	msg->Body().set_app_id( unAppID );
	msg->Body().set_beta_key( pchBetaKey );
	msg->Body().set_only_finish( !bSetLive );
	msg->Body().set_num_skip_depots( cSkipDepots );
	if ( EYieldingSendRequest( *msg, "BYieldingFinishAppBuild:" ) != k_EResultOK )
		return false;

	CJobLocal< CProtoBufMsg< CMsgMDSSetAppBuildLiveResponse > > msgResponse;
	if ( !BYieldingWaitForMDSResponseMsg( *msgResponse, k_EMsgClientMDSSetAppBuildLiveResponse ) )
	{
		BUILDER_LOG( Important, "CMDSInterface::BYieldingFinishAppBuild: Timed out" );
		return false;
	}

	const EResult eResult = EResult( msgResponse->Body().eresult() );
	if ( eResult != k_EResultOK )
		BUILDER_LOG( Important, "CMDSInterface::BYieldingFinishAppBuild: %s (%s)", msgResponse->Body().error_string().c_str(),
			PchNameFromEResult( eResult ) );
	return eResult == k_EResultOK;
}

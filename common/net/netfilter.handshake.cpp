// The handshake of channel encryption.

#include "common/log/enum_names.h"
#include "common/log/logger.h"
#include "common/messages/msgbase.h"
#include "common/net/net_misc.h"
#include "common/net/netfilter.encryption.h"
#include "common/net/netfilter.workitem.h"
#include "core1/checksum_crc.h"
#include "core1/convar.h"

namespace
{
// This is half of k_cMicroSecHandshakeTimeout, so an item that gets no thread in time can still
// end the handshake with its own error before the 20-second limit for a silent peer runs out.
constexpr int64 k_cMicroSecKeyWorkTimeout = 10'000'000;
// Both work items size their buffers with this. RSA output is as long as the modulus, so the block
// of a 2048-bit key (256 bytes) just fits.
constexpr uint32 k_cubMaxEncryptedSessionKey = 256;

// A limit is needed because every request causes RSA work and restarts the time limit, and anyone can send one.
constexpr uint32 k_cRequestsPerHandshakeMax = 16;

// Configuration files may set these; nothing reads them.
ConVar s_cHandshakeWorkMaxLowPri( "@cNetEncryptionHandshakeWorkMax_LowPri", "2000", FCVAR_TUNABLE );
ConVar s_cHandshakeWorkMaxMedPri( "@cNetEncryptionHandshakeWorkMax_MedPri", "4000", FCVAR_TUNABLE );
ConVar s_cHandshakeWorkMaxHighPri( "@cNetEncryptionHandshakeWorkMax_HighPri", "8000", FCVAR_TUNABLE );

// The handlers read Body() without a check of their own, so a message must have the plain header
// and at least the whole fixed part. Longer messages pass, because variable data may follow the
// body.
template < class TBody >
bool BIsWhole( const IMsgNetPacket &packet )
{
	return packet.GetEMsg() == TBody::k_eMsg && !packet.GetProtoBufHeader() &&
		packet.CubData() >= sizeof( MsgHdr_t ) + sizeof( TBody );
}
}  // namespace

// For the client: creates a session key and encrypts it for the server.
class CNetFilterEncryption::CWorkItemNetEncryptionHandshakeEncrypt final
	: public CNamedWorkItem< "CWorkItemNetEncryptionHandshakeEncrypt", CNetFilterWorkItem< CNetFilterEncryption > >
{
public:
	// Runs on the main loop, and notes the number of the request that it answers so that
	// OnCompleted can recognise an outdated item.
	CWorkItemNetEncryptionHandshakeEncrypt( CNetFilterEncryption *pFilter, const ClientKey_t *pRSAKey )
		: CNamedWorkItem( pFilter->m_pNetConnection, pFilter ), m_pRSAKey( pRSAKey ), m_nRequest( pFilter->m_cRequests )
	{
		SetTimeout( k_cMicroSecKeyWorkTimeout );
	}

private:
	bool ThreadProcess( CWorkThread * ) override
	{
		uint8 *pubSessionKey = m_sessionKey.m_rgubSessionKey;
		// m_cubEncryptedSessionKey goes in as the buffer's capacity, 256, and comes out as the
		// length of the encrypted key. If no random bytes can be had, the && skips the encryption.
		m_bSuccess = CCrypto::GenerateRandomBlock( pubSessionKey, k_nSymmetricKeyLen ) &&
			CCrypto::RSAEncrypt( pubSessionKey, k_nSymmetricKeyLen, m_rgubEncryptedSessionKey, &m_cubEncryptedSessionKey,
				m_pRSAKey->m_rgubKey, m_pRSAKey->m_cubKey );
		AssertMsg( m_bSuccess, "CNetFilterEncryption: failed to encrypt session key" );
		return m_bSuccess;
	}

	void OnCompleted( CNetFilterEncryption &filter ) override
	{
		// While the pool worked, the handshake may have ended, or the server may have sent another
		// request. If the item was made for request 1 and m_cRequests is now 2, its key is dropped
		// and the item of request 2 answers.
		if ( filter.m_EHandshakeState != k_EHandshakeStateInProgress || filter.m_cRequests != m_nRequest )
			return;
		// m_bSuccess is still false if the item timed out before a thread ran it, so that case
		// fails the handshake as well.
		if ( m_bSuccess )
			filter.SendResponse( m_sessionKey, { m_rgubEncryptedSessionKey, m_cubEncryptedSessionKey } );
		else
			filter.FailHandshake( k_EResultEncryptionFailure );
	}

	// Only the pointer is copied. This relies on the rule of INetFilterKeyCallback that keys stay
	// valid and unchanged.
	const ClientKey_t *const m_pRSAKey;
	const uint32 m_nRequest;
	uint8 m_rgubEncryptedSessionKey[k_cubMaxEncryptedSessionKey];
	uint32 m_cubEncryptedSessionKey = sizeof( m_rgubEncryptedSessionKey );
	SessionKey_t m_sessionKey;
	bool m_bSuccess = false;
};

// For the server: decrypts the session key that a client has sent.
class CNetFilterEncryption::CWorkItemNetEncryptionHandshake final
	: public CNamedWorkItem< "CWorkItemNetEncryptionHandshake", CNetFilterWorkItem< CNetFilterEncryption > >
{
public:
	// Copies the encrypted key and the peer's address, because the caller's bytes and the
	// connection may be gone when the pool thread runs.
	CWorkItemNetEncryptionHandshake( CNetFilterEncryption *pFilter, const ClientKey_t *pRSAKey,
		const uint8 *pubEncryptedSessionKey, uint32 cubEncryptedSessionKey )
		: CNamedWorkItem( pFilter->m_pNetConnection, pFilter ), m_pRSAKey( pRSAKey ),
		  m_adrRemote( pFilter->m_pNetConnection->GetRemoteAddress() )
	{
		Assert( pRSAKey );
		Assert( pubEncryptedSessionKey );
		bool bFits = cubEncryptedSessionKey >= k_nSymmetricKeyLen && cubEncryptedSessionKey <= k_cubMaxEncryptedSessionKey;
		AssertAs( bFits,
			"(cubEncryptedSessionKey >= k_nSymmetricKeyLen ) && ( cubEncryptedSessionKey <= Q_ARRAYSIZE( "
			"m_rgubEncryptedSessionKey ) )" );

		// An unusable input leaves the length at 0. With 300 bytes, for example, bFits is false,
		// nothing is copied, ThreadProcess skips the decryption, and OnCompleted fails the
		// handshake on the main loop.
		if ( pRSAKey && pubEncryptedSessionKey && bFits )
			m_cubEncryptedSessionKey = cubEncryptedSessionKey;
		std::copy_n( pubEncryptedSessionKey, m_cubEncryptedSessionKey, m_rgubEncryptedSessionKey );
		SetTimeout( k_cMicroSecKeyWorkTimeout );
	}

private:
	bool ThreadProcess( CWorkThread * ) override
	{
		// Larger than a session key, so that a plaintext of the wrong length can be decrypted and
		// then refused by its length.
		uint8 rgubDecrypted[1024];
		uint32 cubSessionKey = sizeof( rgubDecrypted );
		bool bRet = m_cubEncryptedSessionKey > 0 &&
			CCrypto::RSADecrypt( m_rgubEncryptedSessionKey, m_cubEncryptedSessionKey, rgubDecrypted, &cubSessionKey,
				m_pRSAKey->m_rgubKey, m_pRSAKey->m_cubKey );
		AssertAs( k_nSymmetricKeyLen == cubSessionKey || !bRet, "Q_ARRAYSIZE( m_rgubSessionKey ) == cubSessionKey || !bRet" );

		// The length must match exactly: a shorter plaintext would fill the rest of the key with
		// uninitialised stack bytes, and a longer one would be cut off silently.
		m_bSuccess = bRet && cubSessionKey == k_nSymmetricKeyLen;
		if ( m_bSuccess )
			memcpy( m_sessionKey.m_rgubSessionKey, rgubDecrypted, k_nSymmetricKeyLen );
		else
			CLogger::Log( k_ELogGroupCrypto, k_ESpewMessage, 3, 3,
				"CWorkItemNetEncryption::Process failed to decrypt valid session key from %s.\n", NetAdrToString( m_adrRemote ) );
		// The compiler may remove a plain memset of a buffer that is not read again;
		// explicit_bzero is kept. The key lives on in m_sessionKey.
		explicit_bzero( rgubDecrypted, sizeof( rgubDecrypted ) );
		return m_bSuccess;
	}

	void OnCompleted( CNetFilterEncryption &filter ) override
	{
		// The handshake may have failed, for instance by its time limit, while the item was in the
		// pool. The owner has been told then and must not get a second callback.
		if ( filter.m_EHandshakeState != k_EHandshakeStateInProgress )
			return;
		if ( m_bSuccess )
			filter.SendResult( m_sessionKey );
		else
			filter.FailHandshake( k_EResultIOFailure );
	}

	const ClientKey_t *const m_pRSAKey;
	const netadr_t m_adrRemote;
	uint8 m_rgubEncryptedSessionKey[k_cubMaxEncryptedSessionKey];
	uint32 m_cubEncryptedSessionKey = 0;
	SessionKey_t m_sessionKey;
	bool m_bSuccess = false;
};

void CNetFilterEncryption::RecvHandshakePkt( CNetPacket *pPacket )
{
	// Comes before the parsing, so even a packet that cannot be read counts as a sign of life.
	// Such a packet is then ignored, whereas a readable message of another type, or one that is
	// too short, ends the handshake.
	RestartHandshakeTimeout();
	IMsgNetPacket *pMsg = IMsgNetPacketFromCNetPacket( pPacket, false );
	if ( !pMsg )
		return;

	if ( BIsWhole< MsgChannelEncryptRequest_t >( *pMsg ) )
		OnEncryptRequest( pMsg );
	else if ( BIsWhole< MsgChannelEncryptResult_t >( *pMsg ) )
		OnEncryptResult( pMsg );
	else
		RefuseMessage( pMsg->GetEMsg() );
	pMsg->Release();
}

void CNetFilterEncryption::OnEncryptRequest( IMsgNetPacket *pPacket )
{
	if ( !BCheckClientMode() )
		return;
	// The 16th request is still answered and the 17th is refused. The new count also makes the
	// items of earlier requests outdated.
	if ( ++m_cRequests > k_cRequestsPerHandshakeMax )
		return RefuseMessage( k_EMsgChannelEncryptRequest );
	// Until the response to this request is sent, OnEncryptResult refuses a successful result,
	// which could only belong to an earlier key.
	m_bResponseSent = false;

	// The body is copied because the temporary CMsg is gone after this statement.
	const MsgChannelEncryptRequest_t request = CMsg< MsgChannelEncryptRequest_t >( pPacket ).Body();
	// Only a newer protocol is refused; a server with an older version may continue.
	if ( request.m_unProtocolVer > k_unProtocolVer )
	{
		CLogger::LogWithNetAdr( k_ELogGroupCrypto, k_ESpewWarning, 2, 1, &m_pNetConnection->GetRemoteAddress(),
			"CNetFilterEncryption: host has newer protocol version (%d) than ours (%d), can't connect\n", request.m_unProtocolVer,
			k_unProtocolVer );
		FailHandshake( k_EResultInvalidProtocol );
		return;
	}

	const EUniverse eUniverse = request.m_EUniverse;
	INetFilterKeyCallback *pKeyCallback = m_pNetConnection->GetKeyCallback();
	// The universe comes from the peer, so its range is checked before the callback sees it. Both
	// limits are excluded.
	bool bCanAsk = pKeyCallback && eUniverse > k_EUniverseInvalid && eUniverse < k_EUniverseMax;
	const ClientKey_t *pRSAKey = bCanAsk ? pKeyCallback->GetKey( k_EKeyClassSystem, eUniverse ) : NULL;
	AssertMsg( pRSAKey, "Failed to get public key for universe %s, encrypted connection setup failed\n", BIsValidEUniverse( eUniverse ) ? PchNameFromEUniverse( eUniverse ) : "Unknown" );

	// Without a key no item is created. Otherwise the handshake goes on in the item's OnCompleted.
	if ( !pRSAKey || !CNet::BQueueWorkItem( new CWorkItemNetEncryptionHandshakeEncrypt( this, pRSAKey ) ) )
		FailHandshake( k_EResultEncryptionFailure );
}

// After the body come the encrypted key, its CRC and a zero. For a key of 256 bytes that makes 256
// + 4 + 4 = 264 bytes.
void CNetFilterEncryption::SendResponse( const SessionKey_t &sessionKey, std::span< const uint8 > encryptedSessionKey )
{
	CMsg< MsgChannelEncryptResponse_t > msg;
	msg.Body() = { .m_unProtocolVer = k_unProtocolVer, .m_cubEncryptedKey = uint32( encryptedSessionKey.size() ) };
	msg.AddVarData( encryptedSessionKey.data(), encryptedSessionKey.size() );
	msg.AddUintData( CRC32_ProcessSingleBuffer( encryptedSessionKey.data(), encryptedSessionKey.size() ) );
	msg.AddUintData( uint32( 0 ) );

	m_sessionKey = sessionKey;
	m_bResponseSent = m_pNetConnection->BInternalAsyncSend( msg.PubPkt(), msg.CubPkt(), false );
	if ( !m_bResponseSent )
		FailHandshake( k_EResultIOFailure );
}

void CNetFilterEncryption::OnEncryptResult( IMsgNetPacket *pPacket )
{
	if ( !BCheckClientMode() )
		return;

	// The server may report a failure at any time, even before the response has been sent. Success
	// counts only after it, because before that the two sides share no key.
	if ( CMsg< MsgChannelEncryptResult_t >( pPacket ).Body().m_EResult != k_EResultOK )
		FailHandshake( k_EResultHandshakeFailed );
	else if ( !m_bResponseSent )
		RefuseMessage( k_EMsgChannelEncryptResult );
	else
		CompleteHandshake();
}

// If this returns false, the handshake has already failed and the owner has been told, so callers
// just return.
bool CNetFilterEncryption::BCheckClientMode()
{
	const EConnectionMode eMode = m_pNetConnection->GetConnectionMode();
	if ( eMode == k_EConnectionModeClient )
		return true;

	AssertMsg( false, "unexpected connection mode %d on connection from %s", eMode, NetAdrToString( m_pNetConnection->GetRemoteAddress() ) );
	FailHandshake( k_EResultInvalidProtocol );
	return false;
}

// Ends the handshake, so a caller must do nothing more with the message.
void CNetFilterEncryption::RefuseMessage( EMsg eMsg )
{
	CLogger::LogWithNetAdr( k_ELogGroupCrypto, k_ESpewWarning, 2, 1, &m_pNetConnection->GetRemoteAddress(),
		"CNetFilterEncryption: invalid message (msg type/1st 4 bytes %d) from during encryption handshake, closing connection\n",
		eMsg );
	FailHandshake( k_EResultInvalidState );
}

// A client never sends the request.
void CNetFilterEncryption::StartServerHandshake()
{
	Assert( false );
}

// The item copies the bytes, so the span needs to last only for this call, but pRSAKey must
// outlive the item. SendResult or FailHandshake follows later on the main loop.
void CNetFilterEncryption::AcceptSessionKey( const ClientKey_t *pRSAKey, std::span< const uint8 > encryptedSessionKey )
{
	CNet::BQueueWorkItem(
		new CWorkItemNetEncryptionHandshake( this, pRSAKey, encryptedSessionKey.data(), encryptedSessionKey.size() ) );
}

void CNetFilterEncryption::SendResult( const SessionKey_t &sessionKey )
{
	CMsg< MsgChannelEncryptResult_t > msg;
	msg.Body().m_EResult = k_EResultOK;

	// The key must be in place before CompleteHandshake, which calls the owner; the owner may send
	// from within that call.
	m_sessionKey = sessionKey;
	if ( m_pNetConnection->BInternalAsyncSend( msg.PubPkt(), msg.CubPkt(), false ) )
		CompleteHandshake();
	else
		FailHandshake( k_EResultIOFailure );
}

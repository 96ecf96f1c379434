// Encrypts and decrypts the messages after the handshake.

#include "common/net/netfilter.encryption.h"

#include "common/log/logger.h"
#include "common/messages/netpacket.h"
#include "common/net/net_misc.h"
#include "common/net/netfilter.workitem.h"
#include "core0/memalloc.h"

// Encrypts one message. The plaintext is copied to the buffer of the ciphertext, so encrypting it also overwrites it.
class CNetFilterEncryption::CWorkItemNetFilterEncrypt final
	: public CNamedWorkItem< "CWorkItemNetFilterEncrypt", CNetFilterWorkItem< CNetFilterEncryption > >
{
public:
	CWorkItemNetFilterEncrypt( CNetFilterEncryption *pFilter, const void *pubData, uint32 cubData, bool bDatagram )
		: CNamedWorkItem( pFilter->m_pNetConnection, pFilter ), m_sessionKey( pFilter->m_sessionKey ), m_cubPlaintext( cubData ),
		  m_cubEnvelope( CCrypto::GetSymmetricEncryptedSize( cubData ) ),
		  m_pubEnvelope( static_cast< uint8 * >( g_pMemAllocTavok->Alloc( m_cubEnvelope ) ) ), m_bDatagram( bDatagram )
	{
		std::copy_n( static_cast< const uint8 * >( pubData ), cubData, PubPlaintext() );
	}

	~CWorkItemNetFilterEncrypt() override
	{
		if ( !m_bSuccess )
			explicit_bzero( PubPlaintext(), m_cubPlaintext );
		g_pMemAllocTavok->Free( m_pubEnvelope );
	}

	bool BSendOn( CNetConnection *pConnection ) const
	{
		return pConnection->BInternalAsyncSend( m_pubEnvelope, m_cubEnvelope, m_bDatagram );
	}

	void Validate( CValidator &validator, const char * ) override { validator.ClaimMemory( m_pubEnvelope ); }

private:
	uint8 *PubPlaintext() const { return m_pubEnvelope + k_nSymmetricBlockSize; }

	bool ThreadProcess( CWorkThread * ) override
	{
		m_bSuccess = CCrypto::SymmetricEncrypt(
			PubPlaintext(), m_cubPlaintext, m_pubEnvelope, &m_cubEnvelope, m_sessionKey.m_rgubSessionKey, k_nSymmetricKeyLen );
		AssertMsg( m_bSuccess, "Failed to encrypt outgoing data" );
		return m_bSuccess;
	}

	void OnCompleted( CNetFilterEncryption &filter ) override
	{
		if ( m_bSuccess )
			filter.SendOrHoldBack( this );
	}

	const SessionKey_t m_sessionKey;
	const uint32 m_cubPlaintext;
	uint32 m_cubEnvelope;
	uint8 *const m_pubEnvelope;
	const bool m_bDatagram;
	bool m_bSuccess = false;
};

// Decrypts one message in place. The pool thread uses only the packet's bytes; everything else of the packet belongs to
// the main loop.
class CNetFilterEncryption::CWorkItemNetFilterDecrypt final
	: public CNamedWorkItem< "CWorkItemNetFilterDecrypt", CNetFilterWorkItem< CNetFilterEncryption > >
{
public:
	CWorkItemNetFilterDecrypt( CNetFilterEncryption *pFilter, CNetPacket *pPacket )
		: CNamedWorkItem( pFilter->m_pNetConnection, pFilter ), m_pNetPacket( pPacket ), m_sessionKey( pFilter->m_sessionKey )
	{
		m_pNetPacket->AddRef();  // this may copy the data, so PubData must be called after it
		m_pubData = m_pNetPacket->PubData();
		m_cubData = m_pNetPacket->CubData();
		pFilter->m_cubRecvBacklog += CubHeld();
	}

	~CWorkItemNetFilterDecrypt() override { m_pNetPacket->Release(); }

private:
	// Includes the item and the packet. Otherwise many tiny messages would use far more memory than the limit.
	int64 CubHeld() const { return sizeof( *this ) + sizeof( CNetPacket ) + m_pNetPacket->CubData(); }

	bool ThreadProcess( CWorkThread * ) override
	{
		m_bSuccess = CCrypto::SymmetricDecrypt(
			m_pubData, m_cubData, m_pubData, &m_cubData, m_sessionKey.m_rgubSessionKey, k_nSymmetricKeyLen );
		return m_bSuccess;
	}

	void OnCompleted( CNetFilterEncryption &filter ) override
	{
		filter.m_cubRecvBacklog -= CubHeld();
		if ( !m_bSuccess )
		{
			const netadr_t &adrRemote = filter.m_pNetConnection->GetRemoteAddress();
			CLogger::LogWithNetAdr( k_ELogGroupCrypto, k_ESpewMessage, 4, 3, &adrRemote,
				"CNetFilterEncryption: failed to decrypt incoming data from %s\n", NetAdrToString( adrRemote ) );
			return;
		}

		const uint32 cubDecryptedData = m_cubData;
		Assert( cubDecryptedData <= (uint) m_pNetPacket->CubData() );
		m_pNetPacket->Truncate( cubDecryptedData );
		filter.m_pConnectionCallbackOrig->RecvPkt( m_pNetPacket );
	}

	CNetPacket *const m_pNetPacket;
	const SessionKey_t m_sessionKey;
	uint8 *m_pubData;
	uint32 m_cubData;
	bool m_bSuccess = false;
};

CNetFilterEncryption::~CNetFilterEncryption()
{
	if ( BHasQueuedSends() )
		m_pNetConnection->RemoveFromPolling();
	while ( BHasQueuedSends() )
		m_queueBlockedSends.PopHead()->Release();
}

void CNetFilterEncryption::RecvPkt( CNetPacket *pPacket )
{
	if ( m_EHandshakeState == k_EHandshakeStateComplete )
		CNet::BQueueWorkItem( new CWorkItemNetFilterDecrypt( this, pPacket ) );
	else if ( m_EHandshakeState == k_EHandshakeStateInProgress )
		RecvHandshakePkt( pPacket );
	else if ( m_EHandshakeState != k_EHandshakeStateFailed )
		Assert( false );
}

bool CNetFilterEncryption::BAsyncSend( const void *pubData, uint32 cubData, bool bDatagram )
{
	Assert( m_pNetConnection );
	Assert( k_EHandshakeStateComplete == m_EHandshakeState );
	if ( !BIsHandshakeComplete() )
		return false;

	// The connection would refuse it later, and then close.
	if ( bDatagram && CCrypto::GetSymmetricEncryptedSize( cubData ) > k_cubMaxDatagramSize )
	{
		AssertMsg( false, "CNetFilterEncryption: datagram of %u bytes is too long to be encrypted, failing send", cubData );
		return false;
	}
	return CNet::BQueueWorkItem( new CWorkItemNetFilterEncrypt( this, pubData, cubData, bDatagram ) );
}

void CNetFilterEncryption::SendOrHoldBack( CWorkItemNetFilterEncrypt *pItem )
{
	if ( !BHasQueuedSends() )
	{
		// BIsSendBlocked costs a system call. It is not needed if nothing is queued.
		if ( !m_pNetConnection->BHasQueuedSends() || !m_pNetConnection->BIsSendBlocked() )
		{
			Send( *pItem );
			return;
		}
		m_pNetConnection->AddToPolling();
	}
	pItem->AddRef();
	m_queueBlockedSends.AddToTail( pItem );
}

bool CNetFilterEncryption::BFlushSends()
{
	bool bSentAny = false;
	while ( BHasQueuedSends() && !m_pNetConnection->BIsSendBlocked() )
	{
		CWorkItemNetFilterEncrypt *pItem = m_queueBlockedSends.PopHead();
		Send( *pItem );
		pItem->Release();
		bSentAny = true;
	}

	if ( bSentAny && !BHasQueuedSends() )
	{
		m_queueBlockedSends = {};
		m_pNetConnection->RemoveFromPolling();
	}
	return bSentAny;
}

// If this send fails, the connection must close, because BAsyncSend has already returned true for the message.
void CNetFilterEncryption::Send( const CWorkItemNetFilterEncrypt &item )
{
	if ( !item.BSendOn( m_pNetConnection ) && m_pNetConnection->BIsConnected() )
		m_pNetConnection->NotifyDisconnect( k_EResultInvalidState );
}

#pragma once

// Channel encryption for TCP and reliable UDP. The server starts the handshake:
//
//	server: MsgChannelEncryptRequest_t    names the universe whose public key the client is to use
//	client: MsgChannelEncryptResponse_t   sends a new session key, encrypted with that public key
//	server: MsgChannelEncryptResult_t     confirms that it has the session key
//
// After that, each message is encrypted with AES (CCrypto::SymmetricEncrypt). The "CNet Encrypt" pool does all of this
// work. It completes its items in the order in which they were queued, which keeps the messages in order.

#include "common/crypto/crypto.h"
#include "common/messages/emsg.h"
#include "common/net/netfilter.h"
#include "core1/utlqueue.h"

#include <span>
#include <string.h>

class IMsgNetPacket;

#pragma pack( push, 1 )

// Each of these bodies follows a MsgHdr_t.
struct MsgChannelEncryptRequest_t
{
	static constexpr EMsg k_eMsg = k_EMsgChannelEncryptRequest;

	uint32 m_unProtocolVer;
	EUniverse m_EUniverse;
};
static_assert( sizeof( MsgChannelEncryptRequest_t ) == 8 );

// Followed by the encrypted session key, its CRC-32, and a uint32 of 0.
struct MsgChannelEncryptResponse_t
{
	static constexpr EMsg k_eMsg = k_EMsgChannelEncryptResponse;

	uint32 m_unProtocolVer;
	uint32 m_cubEncryptedKey;
};
static_assert( sizeof( MsgChannelEncryptResponse_t ) == 8 );

struct MsgChannelEncryptResult_t
{
	static constexpr EMsg k_eMsg = k_EMsgChannelEncryptResult;

	EResult m_EResult;
};
static_assert( sizeof( MsgChannelEncryptResult_t ) == 4 );

#pragma pack( pop )

class CNetFilterEncryption final : public CNetFilter
{
public:
	static constexpr uint32 k_unProtocolVer = 1;

	~CNetFilterEncryption() override;

	// If a message cannot be decrypted, it is logged and dropped, and the connection continues.
	void RecvPkt( CNetPacket *pPacket ) override;
	int64 CubRecvBacklog() override { return m_cubRecvBacklog + m_pConnectionCallbackOrig->CubRecvBacklog(); }

	// Queues the message for encryption. If the connection refuses the encrypted message later, the connection ends. A
	// datagram that would be too long after encryption is refused at once.
	bool BAsyncSend( const void *pubData, uint32 cubData, bool bDatagram ) override;

	bool BFlushSends() override;
	bool BHasQueuedSends() const override { return !m_queueBlockedSends.IsEmpty(); }
	const char *GetFilterName() const override { return "Encryption"; }

	// For the accepting side: decrypts the session key from a client's response, and sends the result.
	void AcceptSessionKey( const ClientKey_t *pRSAKey, std::span< const uint8 > encryptedSessionKey );

private:
	// Each work item has its own copy. The destructor wipes the key.
	struct SessionKey_t
	{
		~SessionKey_t() { explicit_bzero( m_rgubSessionKey, sizeof( m_rgubSessionKey ) ); }

		uint8 m_rgubSessionKey[k_nSymmetricKeyLen] = {};
	};

	class CWorkItemNetEncryptionHandshakeEncrypt;
	class CWorkItemNetEncryptionHandshake;
	class CWorkItemNetFilterEncrypt;
	class CWorkItemNetFilterDecrypt;

	void StartServerHandshake() override;
	void RecvHandshakePkt( CNetPacket *pPacket );
	void OnEncryptRequest( IMsgNetPacket *pPacket );
	void OnEncryptResult( IMsgNetPacket *pPacket );
	bool BCheckClientMode();
	void RefuseMessage( EMsg eMsg );
	void SendResponse( const SessionKey_t &sessionKey, std::span< const uint8 > encryptedSessionKey );
	void SendResult( const SessionKey_t &sessionKey );

	void SendOrHoldBack( CWorkItemNetFilterEncrypt *pItem );
	void Send( const CWorkItemNetFilterEncrypt &item );

	SessionKey_t m_sessionKey;
	int64 m_cubRecvBacklog = 0;    // bytes of memory that messages use while they wait for decryption
	uint32 m_cRequests = 0;        // received so far; only the latest one gets a response
	bool m_bResponseSent = false;  // to the latest request; a result that arrives earlier is refused
	CUtlQueue< CWorkItemNetFilterEncrypt * > m_queueBlockedSends;  // encrypted but not yet sent; holds references
};

#pragma once

// Channel encryption, over either transport. The server speaks first:
//
//	server: MsgChannelEncryptRequest_t    which universe's public key to use
//	client: MsgChannelEncryptResponse_t   a fresh session key, encrypted under it
//	server: MsgChannelEncryptResult_t     that it has the session key
//
// From then on each message travels in CCrypto's AES envelope. All cryptography runs on the "CNet Encrypt" pool,
// whose items complete in the order of their queueing; that alone keeps messages in order.

#include "common/crypto/crypto.h"
#include "common/messages/emsg.h"
#include "common/net/netfilter.h"
#include "core1/utlqueue.h"

#include <span>
#include <string.h>

class IMsgNetPacket;

#pragma pack( push, 1 )

// All three follow a MsgHdr_t.
struct MsgChannelEncryptRequest_t
{
	static constexpr EMsg k_eMsg = k_EMsgChannelEncryptRequest;

	uint32 m_unProtocolVer;
	EUniverse m_EUniverse;
};
static_assert( sizeof( MsgChannelEncryptRequest_t ) == 8 );

// The variable data is the encrypted key, its CRC-32, and 32 bits of zero.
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

	// A message that cannot be decrypted is logged and dropped; the connection stays.
	void RecvPkt( CNetPacket *pPacket ) override;
	int64 CubRecvBacklog() override { return m_cubRecvBacklog + m_pConnectionCallbackOrig->CubRecvBacklog(); }

	// Only queues the encryption. When the connection refuses the message afterwards, that ends the connection.
	// A datagram whose envelope would be too long for one is refused at once.
	bool BAsyncSend( const void *pubData, uint32 cubData, bool bDatagram ) override;

	bool BFlushSends() override;
	bool BHasQueuedSends() const override { return !m_queueBlockedSends.IsEmpty(); }
	const char *GetFilterName() const override { return "Encryption"; }

	// For the side that has accepted the connection: opens the key of a client's response, and answers with the result.
	void AcceptSessionKey( const ClientKey_t *pRSAKey, std::span< const uint8 > encryptedSessionKey );

private:
	// Each work item has a copy, and each copy is wiped as it goes.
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
	int64 m_cubRecvBacklog = 0;    // the memory of the messages that wait for decryption
	uint32 m_cRequests = 0;        // only the latest one is answered
	bool m_bResponseSent = false;  // to that one. Before, no result can mean that the server has our key
	CUtlQueue< CWorkItemNetFilterEncrypt * > m_queueBlockedSends;  // encrypted, each with a reference
};

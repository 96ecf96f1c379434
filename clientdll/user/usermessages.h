#pragma once

// The bodies of the struct messages that the client user sends, and of their replies.

#include "common/messages/emsg.h"
#include "public/tavoktypes.h"

#pragma pack( push, 1 )

struct MsgClientCancelLicense_t
{
	static constexpr EMsg k_eMsg = k_EMsgClientCancelLicense;
	PackageId_t m_unPackageID;
	int32 m_nCancelReason;
};

struct MsgClientAckPurchaseReceipt_t
{
	static constexpr EMsg k_eMsg = k_EMsgClientAckPurchaseReceipt;
	GID_t m_gidTransaction;
};

struct MsgClientMicroTxnAuthorize_t
{
	static constexpr EMsg k_eMsg = k_EMsgClientMicroTxnAuthorize;
	GID_t m_gidTransaction;
	EMicroTxnAuthResponse m_eResponse;
};

// Followed by a CClientWalletInfo if the flag is set.
struct MsgClientMicroTxnAuthorizeResponse_t
{
	static constexpr EMsg k_eMsg = k_EMsgClientMicroTxnAuthorizeResponse;
	EResult m_eResult;
	uint8 m_bHasWalletInfo;
};

struct MsgClientGetMicroTxnInfo_t
{
	static constexpr EMsg k_eMsg = k_EMsgClientGetMicroTxnInfo;
	GID_t m_gidTransaction;
};

// Followed by a CClientMicroTxnInfo, and then by a CClientWalletInfo if the flag is set.
struct MsgClientGetMicroTxnInfoResponse_t
{
	static constexpr EMsg k_eMsg = k_EMsgClientGetMicroTxnInfoResponse;
	EResult m_eResult;
	uint8 m_bHasWalletInfo;
};

// Followed by the recipient's e-mail address, which is empty if the account id is set.
struct MsgClientSendGuestPass_t
{
	static constexpr EMsg k_eMsg = k_EMsgClientSendGuestPass;
	GID_t m_gidPass;
	uint8 m_bResending;
	uint32 m_unAccountID;
};

struct MsgClientAckGuestPass_t
{
	static constexpr EMsg k_eMsg = k_EMsgClientAckGuestPass;
	uint8 m_rgubPassID[8];
};

struct MsgClientGetGiftTargetList_t
{
	static constexpr EMsg k_eMsg = k_EMsgClientGetGiftTargetList;
	PackageId_t m_unPackageID;
};

// Followed by the id of the acknowledged message as a string. The number is always k_GIDNil.
struct MsgClientAckMessage_t
{
	static constexpr EMsg k_eMsg = k_EMsgClientAckMessageByGID;
	GID_t m_gid;
};

struct MsgClientSystemIMAck_t
{
	static constexpr EMsg k_eMsg = k_EMsgClientSystemIMAck;
	GID_t m_gidMessage;
};

struct MsgClientNatTraversalStatEvent_t
{
	static constexpr EMsg k_eMsg = k_EMsgClientNatTraversalStatEvent;
	uint8 m_rgubStat[13];  // a NatTraversalStat_t without its padding
	uint8 m_rgubPadding[3];
};

#pragma pack( pop )

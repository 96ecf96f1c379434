#pragma once

// What the account has bought and may still buy: its wallet, purchases inside games ("microtransactions"), purchase receipts
// and guest passes. All of it comes from the service, and nothing is stored on disk.
//
// A purchase inside a game, as the client's own interface sees it:
//
//	... MicroTxnAuthRequest_t: the service asks whether the user wants to pay
//	purchases.BGetMicroTxnPrice( gidTransaction, &amtTotal, &amtTax, &bVAT );
//	purchases.AuthorizeMicroTxn( gidTransaction, eResponse );                // ... AuthorizeMicroTxnResult_t
//	purchases.NotifyAppMicroTxnAuthResponse( nAppID, gidOrder, true );       // ... MicroTxnDecision_t, in the game
//
// These are methods of IClientUser and IClientBilling; interfaces.tbl says which. Their out-parameters are never NULL, but any
// string argument may be.

#include "clientdll/user/base/userpart.h"
#include "common/messages/messageobjects.h"
#include "public/core1/utlmap.h"
#include "public/core1/utlvector.h"
#include "public/tavoktypes.h"

class CMsgBase;
class CUser;

class CPurchases final : public CUserPart
{
public:
	explicit CPurchases( CUser &user );

	// The wallet, and purchases inside games (purchases.cpp). For an unknown transaction the getters return 0 or false and
	// write nothing.
	bool BGetWalletBalance( bool *pbHasWallet, MoneyAmount_t *pamtBalance );
	TavokAPICall_t RequestMicroTxnInfo( GID_t gidTransaction );
	TavokAPICall_t AuthorizeMicroTxn( GID_t gidTransaction, EMicroTxnAuthResponse eResponse );
	void NotifyAppMicroTxnAuthResponse( AppId_t nAppID, GID_t gidOrder, bool bAuthorized );
	AppId_t GetMicroTxnAppID( GID_t gidTransaction );
	uint64 GetMicroTxnOrderID( GID_t gidTransaction );
	bool BGetMicroTxnPrice( GID_t gidTransaction, MoneyAmount_t *pamtTotal, MoneyAmount_t *pamtTax, bool *pbVAT );
	uint32 GetMicroTxnLineItemCount( GID_t gidTransaction );
	bool BGetMicroTxnLineItem( GID_t gidTransaction, uint32 iLineItem, MoneyAmount_t *pamt, uint32 *punQuantity,
		char *pchDescription, int32 cchDescription );
	bool BIsSandboxMicroTxn( GID_t gidTransaction, bool *pbSandbox );

	// Purchase receipts (purchases.receipts.cpp). An index out of range asserts and reads as an empty receipt.
	uint32 GetNumReceipts() { return m_account.m_vecPurchaseReceipts.Count(); }
	bool AcknowledgePurchaseReceipt( uint32 i );
	PackageId_t GetReceiptPackageID( uint32 i ) { return GetPurchaseReceipt( i ).GetPackageID(); }
	uint32 GetReceiptStatus( uint32 i ) { return GetPurchaseReceipt( i ).GetPurchaseStatus(); }
	uint32 GetReceiptResultDetail( uint32 i ) { return GetPurchaseReceipt( i ).GetResultDetail(); }
	RTime32 GetReceiptTransTime( uint32 i ) { return GetPurchaseReceipt( i ).GetTransactionTime(); }
	uint64 GetReceiptTransID( uint32 i ) { return GetPurchaseReceipt( i ).GetTransactionID(); }
	bool GetReceiptAcknowledged( uint32 i ) { return GetPurchaseReceipt( i ).BAcknowledged(); }
	uint32 GetReceiptBaseCost( uint32 i ) { return GetPurchaseReceipt( i ).GetBasePrice(); }
	uint32 GetReceiptTotalDiscount( uint32 i ) { return GetPurchaseReceipt( i ).GetTotalDiscount(); }
	uint32 GetReceiptTax( uint32 i ) { return GetPurchaseReceipt( i ).GetTax(); }
	uint32 GetReceiptShipping( uint32 i ) { return GetPurchaseReceipt( i ).GetShipping(); }
	const char *GetReceiptCountryCode( uint32 i ) { return GetPurchaseReceipt( i ).GetCountryCode(); }
	const char *GetReceiptErrorHeadline( uint32 i ) { return GetPurchaseReceipt( i ).GetErrorHeadline(); }
	const char *GetReceiptErrorString( uint32 i ) { return GetPurchaseReceipt( i ).GetErrorString(); }
	const char *GetReceiptErrorLinkText( uint32 i ) { return GetPurchaseReceipt( i ).GetErrorLinkText(); }
	const char *GetReceiptErrorLinkURL( uint32 i ) { return GetPurchaseReceipt( i ).GetErrorLinkURL(); }
	AppId_t GetReceiptErrorAppID( uint32 i ) { return GetPurchaseReceipt( i ).GetErrorAppID(); }
	uint32 GetReceiptLineItemCount( uint32 i ) { return GetPurchaseReceipt( i ).GetLineItemCount(); }
	EPaymentMethod GetReceiptPaymentMethod( uint32 i );
	ECurrencyCode GetReceiptCurrencyCode( uint32 i );
	bool GetReceiptLineItemInfo( uint32 i, uint32 iLineItem, PackageId_t *punPackageID, uint32 *pnBaseCost, uint32 *pnDiscount,
		uint32 *pnTax, uint32 *pnShipping, ECurrencyCode *peCurrency, AppId_t *pnAppID, char *pchDescription,
		char *pchCouponURL );
	bool GetReceiptCardInfo( uint32 i, ECreditCardType *peType, char *pchLastDigits, char *pchFirstName, char *pchLastName,
		char *pchExpiryYear, char *pchExpiryMonth );
	bool GetReceiptBillingAddress( uint32 i, char *pchFirstName, char *pchLastName, char *pchAddress1, char *pchAddress2,
		char *pchCity, char *pchPostCode, char *pchState, char *pchCountryCode, char *pchPhone );

	// Guest passes (purchases.guestpasses.cpp): those that the account may give away, and those that it has received. A send or
	// an acknowledgement that is refused posts its callback at once.
	bool SendGuestPassByEmail( const char *pchEmail, GID_t gidPass, bool bResending );
	bool SendGuestPassByAccountID( uint32 unAccountID, GID_t gidPass, bool bResending );
	bool AckGuestPass( const char *pchPassCode );
	uint32 GetGuestPassToGiveCount() { return m_account.m_vecGuestPassesToGive.Count(); }
	uint32 GetGuestPassToRedeemCount() { return m_account.m_vecGuestPassesToRedeem.Count(); }
	RTime32 GetGuestPassLastUpdateTime() { return m_account.m_rtimeGuestPassesUpdated; }
	bool GetGuestPassToGiveInfo( uint32 nPassIndex, GID_t *pgidPass, PackageId_t *punPackageID, RTime32 *prtimeCreated,
		RTime32 *prtimeExpiration, RTime32 *prtimeSent, RTime32 *prtimeRedeemed, char *pchRecipient, int32 cchRecipient );
	bool GetGuestPassToRedeemInfo( uint32 nPassIndex, GID_t *pgidPass, PackageId_t *punPackageID, RTime32 *prtimeCreated,
		RTime32 *prtimeExpiration, RTime32 *prtimeSent, RTime32 *prtimeRedeemed );
	bool GetGuestPassToRedeemSenderAddress( uint32 nPassIndex, char *pchAddress, int32 cchAddress );
	bool GetGuestPassToRedeemSenderName( uint32 nPassIndex, char *pchName, int32 cchName );
	PackageId_t GetPackageIDForGuestPassToRedeemByGID( GID_t gidPass );
	bool RequestGuestPassTargetList( GID_t gidPass );
	bool RequestGiftTargetList( PackageId_t unPackageID );

	// For the service's messages. The two readers take the message's next records, and return false if these are damaged.
	void SetWalletInfo( const CClientWalletInfo &wallet );  // posts WalletChanged_t
	bool BReadWalletInfo( CMsgBase &msg );
	void AddMicroTxnInfo( const CClientMicroTxnInfo &info );  // replaces the record of the same transaction
	bool BReadGuestPasses( CMsgBase &msg, uint32 cPassesToGive, uint32 cPassesToRedeem );

	// The service's messages that the client handles bring no receipts, so only tests call it.
	void AddPurchaseReceipt( const CPurchaseReceiptInfo &receipt ) { m_account.m_vecPurchaseReceipts.AddToTail( receipt ); }

	void Validate( CValidator &validator, const char *pchName );

private:
	// What the service has told about the account.
	struct AccountPurchases_t
	{
		bool m_bHasWallet = false;
		MoneyAmount_t m_amtWalletBalance;
		CUtlMap< GID_t, CClientMicroTxnInfo > m_mapMicroTxnAuthRequest;
		CUtlVector< CPurchaseReceiptInfo > m_vecPurchaseReceipts;

		CUtlVector< CGuestPassInfo > m_vecGuestPassesToGive;
		CUtlVector< CGuestPassInfo > m_vecGuestPassesToRedeem;
		RTime32 m_rtimeGuestPassesUpdated = k_RTime32Nil;
	};

	void OnAccountChanged( CTavokID ) override { m_account = {}; }
	CPurchaseReceiptInfo &GetPurchaseReceipt( uint32 nReceiptIndex );
	const CGuestPassInfo *GetPassToRedeem( uint32 nPassIndex ) const;
	bool BSendGuestPass( const char *pchEmail, uint32 unAccountID, GID_t gidPass, bool bResending );
	bool BCountGuestPassAck();

	CUser &m_user;
	AccountPurchases_t m_account;
	CPurchaseReceiptInfo m_receiptNone;

	// These count for all accounts: a guesser may have several.
	RTime32 m_rtimeGuestPassAckWindow = k_RTime32Nil;
	int m_cGuestPassAcks = 0;
};

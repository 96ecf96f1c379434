#include "clientdll/user/purchases.h"
#include "clientdll/user/user.internal.h"

namespace
{
#pragma pack( push, 1 )
struct MsgClientAckPurchaseReceipt_t
{
	static constexpr EMsg k_eMsg = k_EMsgClientAckPurchaseReceipt;
	GID_t m_gidTransaction;
};
#pragma pack( pop )
}  // namespace

// The buffers of these methods have fixed sizes, those of interfaces.tbl. Returns false, leaving the buffer alone, if
// there is no buffer or no string.
static bool BCopyIfPresent( char *pchDest, const char *pchValue, int cchDest )
{
	if ( !pchDest || !*pchValue )
		return false;
	Q_strncpy( pchDest, pchValue, cchDest );
	return true;
}

CPurchaseReceiptInfo &CPurchases::GetPurchaseReceipt( uint32 nReceiptIndex )
{
	AssertAsOrReturn(
		nReceiptIndex < GetNumReceipts(), "nReceiptIndex < static_cast<uint32>( m_vecPurchaseReceipts.Count() )", m_receiptNone );
	return m_account.m_vecPurchaseReceipts[nReceiptIndex];
}

EPaymentMethod CPurchases::GetReceiptPaymentMethod( uint32 i )
{
	return EPaymentMethod( GetPurchaseReceipt( i ).GetPaymentMethod() );
}

ECurrencyCode CPurchases::GetReceiptCurrencyCode( uint32 i )
{
	return ECurrencyCode( GetPurchaseReceipt( i ).GetCurrencyCode() );
}

bool CPurchases::AcknowledgePurchaseReceipt( uint32 i )
{
	if ( !m_user.BLoggedOn() )
		return false;

	CPurchaseReceiptInfo &receipt = GetPurchaseReceipt( i );
	if ( &receipt == &m_receiptNone )
		return false;

	// The service knows nothing of a receipt without a transaction.
	if ( receipt.GetTransactionID() == k_GIDNil )
		receipt.SetAcknowledged( true );
	if ( receipt.BAcknowledged() )
		return true;

	CClientMsg< MsgClientAckPurchaseReceipt_t > msg;
	msg.Body().m_gidTransaction = receipt.GetTransactionID();
	return m_user.GetCMInterface().BSendClientMsg( msg );
}

bool CPurchases::GetReceiptLineItemInfo( uint32 i, uint32 iLineItem, PackageId_t *punPackageID, uint32 *pnBaseCost,
	uint32 *pnDiscount, uint32 *pnTax, uint32 *pnShipping, ECurrencyCode *peCurrency, AppId_t *pnAppID, char *pchDescription,
	char *pchCouponURL )
{
	CPurchaseReceiptInfo &receipt = GetPurchaseReceipt( i );
	if ( int64( iLineItem ) >= receipt.GetLineItemCount() )
		return false;
	if ( !punPackageID || !pnBaseCost || !pnDiscount || !pnTax || !pnShipping || !peCurrency || !pnAppID || !pchDescription )
		return false;

	CPurchaseLineItemInfo item( receipt.GetLineItem( iLineItem ) );
	*punPackageID = item.GetPackageID();
	*pnBaseCost = item.GetBasePrice();
	*pnDiscount = item.GetTotalDiscount();
	*pnTax = item.GetTax();
	*pnShipping = item.GetShipping();
	*peCurrency = ECurrencyCode( item.GetCurrencyCode() );
	*pnAppID = item.GetItemAppId();
	bool bHasDescription = BCopyIfPresent( pchDescription, item.GetItemDescription(), 256 );
	bool bHasCoupon = BCopyIfPresent( pchCouponURL, item.GetCouponInfoURL(), 256 );
	return bHasDescription || bHasCoupon;
}

bool CPurchases::GetReceiptCardInfo( uint32 i, ECreditCardType *peType, char *pchLastDigits, char *pchFirstName,
	char *pchLastName, char *pchExpiryYear, char *pchExpiryMonth )
{
	CPurchaseReceiptInfo &receipt = GetPurchaseReceipt( i );
	if ( receipt.GetPaymentMethod() == k_EPaymentMethodNone )
		return false;

	CCardInfo card( receipt.GetCardInfo() );
	*peType = ECreditCardType( card.GetCreditCardType() );
	BCopyIfPresent( pchLastDigits, card.GetCardLast4Digits(), 17 );
	BCopyIfPresent( pchFirstName, card.GetCardHolderFirstName(), 101 );
	BCopyIfPresent( pchLastName, card.GetCardHolderLastName(), 101 );
	BCopyIfPresent( pchExpiryYear, card.GetCardExpYear(), 5 );
	BCopyIfPresent( pchExpiryMonth, card.GetCardExpMonth(), 3 );
	return true;
}

bool CPurchases::GetReceiptBillingAddress( uint32 i, char *pchFirstName, char *pchLastName, char *pchAddress1, char *pchAddress2,
	char *pchCity, char *pchPostCode, char *pchState, char *pchCountryCode, char *pchPhone )
{
	CPurchaseReceiptInfo &receipt = GetPurchaseReceipt( i );
	if ( receipt.GetPaymentMethod() == k_EPaymentMethodNone )
		return false;

	CAddressInfo address( CCardInfo( receipt.GetCardInfo() ).GetAddressInfo() );
	BCopyIfPresent( pchFirstName, address.GetFirstName(), 101 );
	BCopyIfPresent( pchLastName, address.GetLastName(), 101 );
	BCopyIfPresent( pchAddress1, address.GetAddress1(), 129 );
	BCopyIfPresent( pchAddress2, address.GetAddress2(), 129 );
	BCopyIfPresent( pchCity, address.GetCity(), 51 );
	BCopyIfPresent( pchPostCode, address.GetPostCode(), 17 );
	BCopyIfPresent( pchState, address.GetState(), 33 );
	BCopyIfPresent( pchCountryCode, address.GetCountryCode(), 3 );
	BCopyIfPresent( pchPhone, address.GetPhone(), 21 );
	return true;
}

#pragma once

// Small records that travel inside messages as binary KeyValues: in the variable data of a struct message
// (BReadMessageObject), or in a bytes field of a protobuf one.
//
//	CChatMemberInfo member;
//	if ( msg.BReadMessageObject( &member ) )
//		AddMember( CTavokID( member.GetTavokID() ), member.GetPermissions() );
//
// Each key has a setter and a getter: SetAppID and GetAppID, or SetSandbox and BSandbox for a flag. A getter never
// fails: a key that is missing reads as 0, false or "". A text lasts until its key is set or the record is replaced.

#include "core1/KeyValues.h"
#include "public/moneyamount.h"

// A tree that the object either owns, or wraps as a part of another record, which must then outlive it.
// It belongs to one thread.
class CMessageObject
{
public:
	// Empty.
	CMessageObject() : CMessageObject( NULL, false ) {}

	// Wraps the node, or owns a copy of it. Empty for NULL.
	CMessageObject( KeyValues *pKeyValues, bool bWrap );

	virtual ~CMessageObject();

	// Lets go of its tree and wraps the node.
	void SetKeyValues( KeyValues *pKeyValues );

	// Replaces the contents with the next tree of a binary buffer. After a failure the object is of no use.
	virtual bool BReadFromBuffer( CUtlBuffer &buf );

	// Appends to a binary buffer.
	virtual bool BWriteToBuffer( CUtlBuffer &buf ) const;

	bool BSerialize( CUtlBuffer &buf ) const { return BWriteToBuffer( buf ); }
	bool BDeserialize( CUtlBuffer &buf ) { return BReadFromBuffer( buf ); }

	void Validate( CValidator &validator, const char *pchName );

protected:
	// A copy is deep and owns its tree; a node that was wrapped before stays as it is. Protected, so that a record
	// is copied only from one of its own kind.
	CMessageObject( const CMessageObject &other ) : CMessageObject( other.m_pKeyValues, false ) {}
	CMessageObject &operator=( const CMessageObject &other );

	// The root keeps its name and its place in a larger tree.
	void ReplaceContents( const KeyValues &source );

	KeyValues *m_pKeyValues;

private:
	bool m_bOwnsKeyValues;
};

#define MESSAGE_OBJECT_KEY( key, Type, getter, pfnGet, pfnSet )                                                                  \
	Type getter() const                                                                                                          \
	{                                                                                                                            \
		return m_pKeyValues->pfnGet( #key );                                                                                     \
	}                                                                                                                            \
	void Set##key( Type value )                                                                                                  \
	{                                                                                                                            \
		m_pKeyValues->pfnSet( #key, value );                                                                                     \
	}
#define INT_KEY( key ) MESSAGE_OBJECT_KEY( key, int32, Get##key, GetInt, SetInt )
#define UINT64_KEY( key ) MESSAGE_OBJECT_KEY( key, uint64, Get##key, GetUint64, SetUint64 )
#define STRING_KEY( key ) MESSAGE_OBJECT_KEY( key, const char *, Get##key, GetString, SetString )
#define BOOL_KEY( key ) MESSAGE_OBJECT_KEY( key, bool, B##key, GetBool, SetInt )

class CClientWalletInfo : public CMessageObject
{
public:
	BOOL_KEY( HasWallet )
	INT_KEY( nAmount )
	INT_KEY( eCurrencyCode )

	// Nothing, in no currency, without a wallet. Setting it does not make one.
	MoneyAmount_t GetBalance() const;
	void SetBalance( MoneyAmount_t amt );
};

// A purchase within an app, for the user to authorize. All its amounts are in the one currency.
class CClientMicroTxnInfo : public CMessageObject
{
public:
	UINT64_KEY( TransID )
	UINT64_KEY( OrderID )
	INT_KEY( AppID )
	INT_KEY( Currency )
	BOOL_KEY( VAT )
	INT_KEY( Total )
	INT_KEY( Tax )
	BOOL_KEY( Sandbox )
	INT_KEY( Language )

	// An amount in another currency is reported, and counts as if it were in the record's.
	void AddLineItem( const char *pchDescription, MoneyAmount_t amt, int nQuantity );
	void AddRecurringLineItem( const char *pchDescription, MoneyAmount_t amtInitial, int nPeriod, int nFrequency, int nStartDate,
		int nEndDate, MoneyAmount_t amtRecurring );

	// An item that is not there has no text (NULL) and no amounts, and never ends. The getters that are not const
	// add the empty list to a record that has none.
	int GetLineItemCount();
	const char *GetLineItemDescription( int iItem ) const;
	MoneyAmount_t GetLineItemAmount( int iItem ) const { return GetLineItemMoney( iItem, "amount" ); }
	int GetLineItemQuantity( int iItem ) const;
	MoneyAmount_t GetLineItemRecurringAmount( int iItem ) const { return GetLineItemMoney( iItem, "amtrecurring" ); }
	int GetLineItemPeriod( int iItem ) { return GetRecurrence( iItem, "period", 0, 0 ); }
	int GetLineItemFrequency( int iItem ) { return GetRecurrence( iItem, "frequency", 1, 1 ); }
	int GetLineItemStartDate( int iItem ) { return GetRecurrence( iItem, "startdate", 0, 1 ); }
	int GetLineItemEndDate( int iItem ) { return GetRecurrence( iItem, "enddate", INT32_MAX, 1 ); }

private:
	KeyValues *CreateLineItem( const char *pchDescription, MoneyAmount_t amt, int nQuantity );
	KeyValues *FindLineItem( int iItem ) const;
	MoneyAmount_t GetLineItemMoney( int iItem, const char *pchKey ) const;
	int GetRecurrence( int iItem, const char *pchKey, int nWithoutItem, int nWithoutKey );
};

class CChatMemberInfo : public CMessageObject
{
public:
	UINT64_KEY( TavokID )
	INT_KEY( Permissions )
	INT_KEY( Details )
};

// Digests by which the service knows a machine again; BGetMachineID fills them in.
class CMachineIDInfo : public CMessageObject
{
public:
	STRING_KEY( BB3 )  // the operating system's machine id
	STRING_KEY( FF2 )  // the Ethernet addresses
	STRING_KEY( 3B3 )  // the root file system's UUID
	STRING_KEY( BBB )
};

class CLicenseInfo : public CMessageObject
{
public:
	INT_KEY( PackageID )
	INT_KEY( TimeCreated )
	INT_KEY( TimeNextProcess )
	INT_KEY( MinuteLimit )
	INT_KEY( MinutesUsed )
	INT_KEY( PaymentMethod )
	INT_KEY( Flags )
	STRING_KEY( PurchaseCountryCode )
	INT_KEY( LicenseType )
	INT_KEY( TerritoryCode )
};

class CGuestPassInfo : public CMessageObject
{
public:
	UINT64_KEY( GID )
	INT_KEY( PackageID )
	INT_KEY( TimeCreated )
	INT_KEY( TimeExpiration )
	INT_KEY( TimeSent )
	INT_KEY( TimeAcked )
	INT_KEY( TimeRedeemed )
	STRING_KEY( RecipientAddress )
	STRING_KEY( SenderAddress )
	STRING_KEY( SenderName )
};

// Its parts are reached by wrapping them:  CPurchaseLineItemInfo item( receipt.GetLineItem( 0 ) );
class CPurchaseReceiptInfo : public CMessageObject
{
public:
	UINT64_KEY( TransactionID )
	INT_KEY( PackageID )
	INT_KEY( PurchaseStatus )
	INT_KEY( ResultDetail )
	INT_KEY( TransactionTime )
	INT_KEY( PaymentMethod )
	INT_KEY( BasePrice )
	INT_KEY( TotalDiscount )
	INT_KEY( Tax )
	INT_KEY( Shipping )
	INT_KEY( CurrencyCode )
	INT_KEY( Rebate )
	BOOL_KEY( Acknowledged )
	STRING_KEY( CountryCode )
	INT_KEY( LineItemCount )
	STRING_KEY( ErrorHeadline )
	STRING_KEY( ErrorString )
	STRING_KEY( ErrorLinkText )
	STRING_KEY( ErrorLinkURL )
	INT_KEY( ErrorAppID )

	// Never NULL: what is missing is added empty, and is serialized from then on.
	KeyValues *GetCardInfo() { return m_pKeyValues->FindKey( "cardinfo", true ); }
	KeyValues *GetLineItem( int iItem );

	// Raises the count, and answers the new item.
	KeyValues *AddLineItem();
};

class CPurchaseLineItemInfo : public CMessageObject
{
public:
	explicit CPurchaseLineItemInfo( KeyValues *pKeyValues = NULL ) : CMessageObject( pKeyValues, true ) {}

	INT_KEY( PackageID )
	INT_KEY( BasePrice )
	INT_KEY( TotalDiscount )
	INT_KEY( Tax )
	INT_KEY( Shipping )
	INT_KEY( CurrencyCode )
	INT_KEY( ItemAppId )
	STRING_KEY( ItemDescription )
	STRING_KEY( CouponInfoURL )
	UINT64_KEY( GID )
	UINT64_KEY( TransactionID )
};

// The card with which a purchase was paid.
class CCardInfo : public CMessageObject
{
public:
	explicit CCardInfo( KeyValues *pKeyValues = NULL ) : CMessageObject( pKeyValues, true ) {}

	INT_KEY( CreditCardType )
	STRING_KEY( CardLast4Digits )
	STRING_KEY( CardHolderFirstName )
	STRING_KEY( CardHolderLastName )
	STRING_KEY( CardExpYear )
	STRING_KEY( CardExpMonth )
	STRING_KEY( CardNumber )
	INT_KEY( TimeLastUpdated )
	UINT64_KEY( CardID )

	// For a CAddressInfo to wrap; added empty when it is missing.
	KeyValues *GetAddressInfo() { return m_pKeyValues->FindKey( "addressinfo", true ); }
};

// The billing address of a card.
class CAddressInfo : public CMessageObject
{
public:
	explicit CAddressInfo( KeyValues *pKeyValues = NULL ) : CMessageObject( pKeyValues, true ) {}
	CAddressInfo( const CAddressInfo & ) = default;

	// Unlike the other records it writes into a node that it wraps: this is how a card is given its address.
	CAddressInfo &operator=( const CAddressInfo &other );

	STRING_KEY( FirstName )
	STRING_KEY( LastName )
	STRING_KEY( Address1 )
	STRING_KEY( Address2 )
	STRING_KEY( City )
	STRING_KEY( State )
	STRING_KEY( CountryCode )
	STRING_KEY( PostCode )
	STRING_KEY( Phone )
	STRING_KEY( Name )
};

class CClanEventInfo : public CMessageObject
{
public:
	UINT64_KEY( GID )
	UINT64_KEY( ClanID )
	STRING_KEY( EventName )
	INT_KEY( EventType )
	INT_KEY( AppID )
	INT_KEY( ServerIP )
	INT_KEY( ServerPort )
	STRING_KEY( ServerPassword )
	INT_KEY( EventTime )
	STRING_KEY( EventNotes )
	INT_KEY( CommentCount )
	INT_KEY( AccountIDCreator )
	INT_KEY( AccountIDLastUpdated )
};

class CClanAnnouncementInfo : public CMessageObject
{
public:
	UINT64_KEY( GID )
	UINT64_KEY( ClanID )
	UINT64_KEY( PosterID )
	STRING_KEY( Headline )
	INT_KEY( PostTime )
	INT_KEY( UpdateTime )
	STRING_KEY( Body )
	INT_KEY( CommentCount )
};

// An account with a payment provider.
class CCBAccountInfo : public CMessageObject
{
public:
	UINT64_KEY( PaymentID )
	UINT64_KEY( AccountNum )
	STRING_KEY( State )
	STRING_KEY( CountryCode )
};

class CPurchaseGiftInfo : public CMessageObject
{
public:
	BOOL_KEY( IsGift )
	UINT64_KEY( GifteeAccountID )
	STRING_KEY( GifteeEmail )
	STRING_KEY( GiftMessage )
	STRING_KEY( GifteeName )
	STRING_KEY( Sentiment )
	STRING_KEY( Signature )
};

#undef BOOL_KEY
#undef STRING_KEY
#undef UINT64_KEY
#undef INT_KEY
#undef MESSAGE_OBJECT_KEY

#pragma once

// Small records that are sent inside messages as binary KeyValues: in the variable data of a struct message
// (CMsgBase::BReadMessageObject), or in a bytes field of a protobuf message.
//
//	CChatMemberInfo member;
//	if ( msg.BReadMessageObject( &member ) )
//		AddMember( CTavokID( member.GetTavokID() ), member.GetPermissions() );
//
// Each key has a setter and a getter: SetAppID and GetAppID, or SetSandbox and BSandbox for a bool. The getter of a missing
// key returns 0, false or "". A returned string is valid until its key is set or the record is read again.

#include "core1/KeyValues.h"
#include "public/moneyamount.h"

// The base of all records. A record owns its tree, or it wraps a node of another record, which must then outlive it.
// Not thread-safe.
class CMessageObject
{
public:
	CMessageObject() : CMessageObject( NULL, false ) {}

	// Wraps the node or, without bWrap, copies it. NULL gives an empty record.
	CMessageObject( KeyValues *pKeyValues, bool bWrap );

	virtual ~CMessageObject();

	// Deletes the tree if this object owns it, then wraps the node.
	void SetKeyValues( KeyValues *pKeyValues );

	// Replaces the contents with the next tree in a binary buffer. After a failure the contents are undefined.
	virtual bool BReadFromBuffer( CUtlBuffer &buf );

	// Appends to a binary buffer.
	virtual bool BWriteToBuffer( CUtlBuffer &buf ) const;

	bool BSerialize( CUtlBuffer &buf ) const { return BWriteToBuffer( buf ); }
	bool BDeserialize( CUtlBuffer &buf ) { return BReadFromBuffer( buf ); }

	void Validate( CValidator &validator, const char *pchName );

protected:
	// The copy owns a tree of its own. Assigning to an object that wraps a node does not change that node. These are
	// protected so that a record can be assigned only to a record of the same class.
	CMessageObject( const CMessageObject &other ) : CMessageObject( other.m_pKeyValues, false ) {}
	CMessageObject &operator=( const CMessageObject &other );

	// Copies the source's value and children into the root, which keeps its name and its place in a larger tree.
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

	// GetBalance returns an empty amount if BHasWallet() is false. SetBalance does not change that flag.
	MoneyAmount_t GetBalance() const;
	void SetBalance( MoneyAmount_t amt );
};

// A purchase inside an app, which the user has to authorize. All its amounts have the same currency.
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

	// If an amount has another currency, these assert and store the number as if it had the record's.
	void AddLineItem( const char *pchDescription, MoneyAmount_t amt, int nQuantity );
	void AddRecurringLineItem( const char *pchDescription, MoneyAmount_t amtInitial, int nPeriod, int nFrequency, int nStartDate,
		int nEndDate, MoneyAmount_t amtRecurring );

	// For a missing item, the description is NULL, the amounts and the quantity are 0, and the end date is INT32_MAX. The
	// methods that are not const add an empty list of items if there is none.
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

// Digests by which the service recognises a machine. BGetMachineID (common/ids/machineid.h) sets them.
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

// Wrap its parts to access them:  CPurchaseLineItemInfo item( receipt.GetLineItem( 0 ) );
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

	// Never return NULL: a missing part is added, empty, to the record.
	KeyValues *GetCardInfo() { return m_pKeyValues->FindKey( "cardinfo", true ); }
	KeyValues *GetLineItem( int iItem );

	// Adds an item, increments LineItemCount and returns the item.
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

	// To be wrapped in a CAddressInfo. Never returns NULL: a missing address is added, empty.
	KeyValues *GetAddressInfo() { return m_pKeyValues->FindKey( "addressinfo", true ); }
};

// The billing address of a card.
class CAddressInfo : public CMessageObject
{
public:
	explicit CAddressInfo( KeyValues *pKeyValues = NULL ) : CMessageObject( pKeyValues, true ) {}
	CAddressInfo( const CAddressInfo & ) = default;

	// Unlike the other records, this one writes into a wrapped node. This is how a card gets its address.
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

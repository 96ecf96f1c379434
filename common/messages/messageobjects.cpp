#include "common/messages/messageobjects.h"

#include "core0/dbg.h"
#include "public/core1/utlstring.h"
#include "core1/validate.h"

namespace
{
constexpr const char *k_pchRootName = "MessageObject";

KeyValues *FindOrCreateLineItems( KeyValues *pRecord )
{
	return pRecord->FindKey( "lineitems", true );
}

auto LineItemName( int iItem )
{
	return CFormatBuffer< sizeof( "-2147483648" ) >( "%d", iItem );
}
}  // namespace

CMessageObject::CMessageObject( KeyValues *pKeyValues, bool bWrap )
	: m_pKeyValues( pKeyValues ), m_bOwnsKeyValues( !pKeyValues || !bWrap )
{
	if ( m_bOwnsKeyValues )
		m_pKeyValues = pKeyValues ? pKeyValues->MakeCopy() : new KeyValues( k_pchRootName );
}

CMessageObject::~CMessageObject()
{
	SetKeyValues( NULL );
}

void CMessageObject::SetKeyValues( KeyValues *pKeyValues )
{
	if ( std::exchange( m_bOwnsKeyValues, false ) )
		delete m_pKeyValues;
	m_pKeyValues = pKeyValues;
}

CMessageObject &CMessageObject::operator=( const CMessageObject &other )
{
	if ( &other == this )
		return *this;

	if ( std::exchange( m_bOwnsKeyValues, true ) )
		*m_pKeyValues = *other.m_pKeyValues;
	else
		m_pKeyValues = other.m_pKeyValues->MakeCopy();
	return *this;
}

void CMessageObject::ReplaceContents( const KeyValues &source )
{
	if ( &source == m_pKeyValues )
		return;

	const char *pchName = m_pKeyValues->GetName();
	source.CopyInto( m_pKeyValues );
	m_pKeyValues->SetName( pchName );
}

bool CMessageObject::BReadFromBuffer( CUtlBuffer &buf )
{
	if ( m_bOwnsKeyValues )
		return m_pKeyValues->ReadAsBinary( buf );

	// ReadAsBinary also replaces the node's peers. The peers of a wrapped node belong to another record.
	KeyValues read( k_pchRootName );
	if ( !read.ReadAsBinary( buf ) )
		return false;
	ReplaceContents( read );
	return true;
}

bool CMessageObject::BWriteToBuffer( CUtlBuffer &buf ) const
{
	return m_pKeyValues->WriteAsBinary( buf );
}

void CMessageObject::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "CMessageObject", this, pchName );
	if ( !m_bOwnsKeyValues )
		return;
	ValidateOwned( m_pKeyValues );
}

MoneyAmount_t CClientWalletInfo::GetBalance() const
{
	if ( !BHasWallet() )
		return {};
	return { GetnAmount(), ECurrencyCode( GeteCurrencyCode() ) };
}

void CClientWalletInfo::SetBalance( MoneyAmount_t amt )
{
	SetnAmount( amt.GetAmount() );
	SeteCurrencyCode( amt.GetCurrencyCode() );
}

KeyValues *CClientMicroTxnInfo::CreateLineItem( const char *pchDescription, MoneyAmount_t amt, int nQuantity )
{
	KeyValues *pItem = FindOrCreateLineItems( m_pKeyValues )->CreateNewKey();
	pItem->SetString( "description", pchDescription );
	pItem->SetInt( "amount", amt.GetAmount() );
	pItem->SetInt( "quantity", nQuantity );
	return pItem;
}

void CClientMicroTxnInfo::AddLineItem( const char *pchDescription, MoneyAmount_t amt, int nQuantity )
{
	Assert( amt.GetCurrencyCode() == GetCurrency() );
	CreateLineItem( pchDescription, amt, nQuantity );
}

void CClientMicroTxnInfo::AddRecurringLineItem( const char *pchDescription, MoneyAmount_t amtInitial, int nPeriod, int nFrequency,
	int nStartDate, int nEndDate, MoneyAmount_t amtRecurring )
{
	Assert( amtInitial.GetCurrencyCode() == GetCurrency() );
	Assert( amtRecurring.GetCurrencyCode() == GetCurrency() );

	KeyValues *pItem = CreateLineItem( pchDescription, amtInitial, 1 );
	pItem->SetInt( "period", nPeriod );
	pItem->SetInt( "frequency", nFrequency );
	pItem->SetInt( "startdate", nStartDate );
	pItem->SetInt( "enddate", nEndDate );
	pItem->SetInt( "amtrecurring", amtRecurring.GetAmount() );
}

int CClientMicroTxnInfo::GetLineItemCount()
{
	int cItems = 0;
	for ( KeyValues *pItem = FindOrCreateLineItems( m_pKeyValues )->GetFirstSectionKey(); pItem;
		  pItem = pItem->GetNextSectionKey() )
		cItems++;
	return cItems;
}

KeyValues *CClientMicroTxnInfo::FindLineItem( int iItem ) const
{
	const KeyValues *pItems = m_pKeyValues->FindKey( "lineitems" );
	return pItems ? pItems->FindKey( LineItemName( iItem ) ) : NULL;
}

const char *CClientMicroTxnInfo::GetLineItemDescription( int iItem ) const
{
	KeyValues *pItem = FindLineItem( iItem );
	return pItem ? pItem->GetString( "description", NULL ) : NULL;
}

int CClientMicroTxnInfo::GetLineItemQuantity( int iItem ) const
{
	const KeyValues *pItem = FindLineItem( iItem );
	return pItem ? pItem->GetInt( "quantity" ) : 0;
}

MoneyAmount_t CClientMicroTxnInfo::GetLineItemMoney( int iItem, const char *pchKey ) const
{
	const KeyValues *pItem = FindLineItem( iItem );
	if ( !pItem )
		return {};
	return { pItem->GetInt( pchKey ), ECurrencyCode( GetCurrency() ) };
}

int CClientMicroTxnInfo::GetRecurrence( int iItem, const char *pchKey, int nWithoutItem, int nWithoutKey )
{
	const KeyValues *pItem = FindOrCreateLineItems( m_pKeyValues )->FindKey( LineItemName( iItem ) );
	return pItem ? pItem->GetInt( pchKey, nWithoutKey ) : nWithoutItem;
}

KeyValues *CPurchaseReceiptInfo::GetLineItem( int iItem )
{
	return FindOrCreateLineItems( m_pKeyValues )->FindKey( LineItemName( iItem ), true );
}

KeyValues *CPurchaseReceiptInfo::AddLineItem()
{
	const int iItem = GetLineItemCount();
	SetLineItemCount( uint32( iItem ) + 1 );  // unsigned, since a received count may be INT32_MAX
	return FindOrCreateLineItems( m_pKeyValues )->CreateKey( LineItemName( iItem ) );
}

CAddressInfo &CAddressInfo::operator=( const CAddressInfo &other )
{
	ReplaceContents( *other.m_pKeyValues );
	return *this;
}

/*
 * Deserialises the same bytes as three kinds of message object in turn. For each kind, BReadAs
 * copies the object, lets the matching Use overload read and change the copy, and serialises that
 * copy.
 */
#include "common/messages/messageobjects.h"
#include "core1/utlbuffer.h"
#include "tests/fuzz/fuzz.h"
#include "tests/support/packets.h"

static std::vector< std::string > Samples()
{
	// The third sample claims 2**31 - 1 line items but holds one, so count and contents disagree.
	return PacketsFromPython(
		"[ record( HasWallet=1, nAmount=250, eCurrencyCode=3 ),"
		" record( TransID=2**40, Currency=3, lineitems={ '0': dict( description='hat', amount=199, enddate=5 ) } ),"
		" record( LineItemCount=2**31 - 1, lineitems={ '0': dict( ItemDescription='hat' ) },"
		"  cardinfo=dict( addressinfo=dict( City='Oslo' ), CardExpYear='2030' ) ) ]" );
}

// The getters that convert or create, which meet values where they expect sections and the other way round.
static void Use( CClientWalletInfo &wallet )
{
	wallet.SetBalance( wallet.GetBalance() );
}

static void Use( CClientMicroTxnInfo &txn )
{
	txn.GetLineItemDescription( 0 );
	// A count of 0 makes this ask for index -1.
	txn.GetLineItemEndDate( txn.GetLineItemCount() - 1 );
	txn.AddLineItem( "more", txn.GetLineItemAmount( 0 ), txn.GetLineItemQuantity( 0 ) );
}

static void Use( CPurchaseReceiptInfo &receipt )
{
	CPurchaseLineItemInfo( receipt.GetLineItem( 0 ) ).GetItemDescription();
	receipt.AddLineItem();
	CCardInfo card( receipt.GetCardInfo() );
	CAddressInfo address( card.GetAddressInfo() );
	// Assigns from a temporary made from address itself, so the object must survive being replaced
	// by its own copy.
	address = CAddressInfo( address );
	address.SetCity( card.GetCardExpYear() );
}

template < class T >
static bool BReadAs( const uint8 *pubData, uint32 cubData )
{
	CUtlBuffer bufIn( pubData, cubData, CUtlBuffer::READ_ONLY ), bufOut;
	T read;
	if ( !read.BDeserialize( bufIn ) )
		return false;

	// The original stays alive while Use changes the copy, and both are destroyed on return.
	T copy = read;
	Use( copy );
	return copy.BSerialize( bufOut );
}

static bool BRead( const uint8 *pubData, uint32 cubData )
{
	// The && stops at the first refusal, so a later type meets only bytes that the earlier ones
	// accepted.
	return cubData > 0 && BReadAs< CClientWalletInfo >( pubData, cubData ) &&
		BReadAs< CClientMicroTxnInfo >( pubData, cubData ) && BReadAs< CPurchaseReceiptInfo >( pubData, cubData );
}

static CFuzzEntry s_entry( "messageobjects", Samples, BRead );

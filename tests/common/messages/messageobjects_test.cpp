#include "common/messages/messageobjects.h"

#include "common/messages/msgbase.h"
#include "core0/validator.h"
#include "tests/support/matchers.h"
#include "tests/support/packets.h"
#include "tests/support/spewcapture.h"

using testing::HasSubstr;

namespace
{
constexpr MoneyAmount_t Euros( int32 nCents )
{
	return { nCents, k_ECurrencyCodeEUR };
}

std::string Serialized( const CMessageObject &object )
{
	CUtlBuffer buf;
	EXPECT_TRUE( object.BSerialize( buf ) );
	return std::string( buf.PeekRemaining() );
}

bool BReadFromPython( CMessageObject *pObject, const std::string &strExpression )
{
	const std::string strBytes = PacketFromPython( strExpression );
	CUtlBuffer buf( strBytes.data(), strBytes.size(), CUtlBuffer::READ_ONLY );
	return pObject->BDeserialize( buf );
}

template < class T >
T FromPython( const std::string &strExpression )
{
	T object;
	EXPECT_TRUE( BReadFromPython( &object, strExpression ) );
	return object;
}

struct MsgWithRecords_t
{
	uint8 m_bWalletFollows;
};
}  // namespace

TEST( MessageObjects, EachTypeOfKeyHasItsWireFormAndItsDefault )
{
	CPurchaseReceiptInfo receipt;
	EXPECT_EQ( Serialized( receipt ), PacketFromPython( "record()" ) );

	receipt.SetTransactionID( 0xF000000000000001 );
	receipt.SetTax( -5 );
	receipt.SetAcknowledged( true );
	receipt.SetCountryCode( "NZ" );
	const std::string strRecord = "record( TransactionID=0xF000000000000001, Tax=-5, Acknowledged=1, CountryCode='NZ' )";
	EXPECT_EQ( Serialized( receipt ), PacketFromPython( strRecord ) );

	const auto Values = []( const CPurchaseReceiptInfo &read ) {
		return std::tuple( read.GetTransactionID(), read.GetTax(), read.BAcknowledged(), std::string( read.GetCountryCode() ) );
	};
	EXPECT_EQ( Values( FromPython< CPurchaseReceiptInfo >( strRecord ) ), std::tuple( 0xF000000000000001, -5, true, "NZ" ) );
	ASSERT_TRUE( BReadFromPython( &receipt, "record()" ) );
	EXPECT_EQ( Values( receipt ), std::tuple( 0ull, 0, false, "" ) );
}

TEST( MessageObjects, FollowOneAnotherInAStructMessage )
{
	const MsgPacketPtr_t pPacket = ReceivePacket(
		PacketFromPython( "client( 5504, b'\\1' + record( TransID=2**40 ) + record( HasWallet=1 ) + u32( 77 ) )" ) );
	CClientMsg< MsgWithRecords_t > msg( pPacket.get() );
	CClientMicroTxnInfo txn;
	CClientWalletInfo wallet;
	uint32 unTrailer = 0;
	ASSERT_TRUE( msg.BReadMessageObject( &txn ) && msg.BReadMessageObject( &wallet ) && msg.BReadUintData( &unTrailer ) );
	EXPECT_EQ( txn.GetTransID(), 1ull << 40 );
	EXPECT_TRUE( wallet.BHasWallet() );
	EXPECT_EQ( unTrailer, 77u );
	EXPECT_FALSE( msg.BReadMessageObject( &wallet ) );
}

TEST( MessageObjects, ARecordThatIsCutAnywhereIsRefused )
{
	const std::string strPacket =
		PacketFromPython( "client( 5504, b'\\1' + record( TransID=2**40, lineitems={ '0': { 'description': 'hat' } } ) )" );
	CSpewCapture spew;
	for ( size_t cubPacket = sizeof( ExtendedClientMsgHdr_t ); cubPacket < strPacket.size(); cubPacket++ )
	{
		const MsgPacketPtr_t pPacket = ReceivePacket( strPacket.substr( 0, cubPacket ) );
		CClientMsg< MsgWithRecords_t > msg( pPacket.get() );
		CClientMicroTxnInfo txn;
		EXPECT_FALSE( msg.BReadMessageObject( &txn ) ) << cubPacket;
		EXPECT_EQ( msg.PubReadPos(), msg.PubVarData() );
	}
}

TEST( MessageObjects, OnlyAWalletHasABalance )
{
	CClientWalletInfo wallet;
	wallet.SetBalance( Euros( 250 ) );
	EXPECT_EQ( wallet.GetBalance(), MoneyAmount_t() );
	EXPECT_EQ( Serialized( wallet ), PacketFromPython( "record( nAmount=250, eCurrencyCode=3 )" ) );
	EXPECT_EQ( FromPython< CClientWalletInfo >( "record( HasWallet='TRUE', nAmount=250, eCurrencyCode=3 )" ).GetBalance(),
		Euros( 250 ) );
}

TEST( MessageObjects, LineItemsAreInTheCurrencyOfTheirTransaction )
{
	CSpewCapture spew;
	CClientMicroTxnInfo txn;
	txn.SetCurrency( k_ECurrencyCodeEUR );
	txn.AddRecurringLineItem( "club", Euros( 100 ), 2, 3, 4, 5, Euros( 600 ) );
	EXPECT_EQ( spew.Take(), "" );
	txn.AddLineItem( "hat", { 199, k_ECurrencyCodeUSD }, 7 );
	EXPECT_THAT( spew.Take(), HasSubstr( "Assertion Failed: amt.GetCurrencyCode() == GetCurrency()" ) );

	EXPECT_EQ( Serialized( txn ),
		PacketFromPython( "record( Currency=3, lineitems={"
						  " '0': dict( description='club', amount=100, quantity=1, period=2, frequency=3, startdate=4, "
						  "enddate=5, amtrecurring=600 ),"
						  " '1': dict( description='hat', amount=199, quantity=7 ) } )" ) );
	EXPECT_EQ( txn.GetLineItemCount(), 2 );
	EXPECT_STREQ( txn.GetLineItemDescription( 1 ), "hat" );
	EXPECT_STREQ( txn.GetLineItemDescription( 2 ), NULL );

	const auto Item = [&]( int i ) {
		return std::tuple( txn.GetLineItemAmount( i ), txn.GetLineItemQuantity( i ), txn.GetLineItemPeriod( i ),
			txn.GetLineItemFrequency( i ), txn.GetLineItemStartDate( i ), txn.GetLineItemEndDate( i ),
			txn.GetLineItemRecurringAmount( i ) );
	};
	EXPECT_EQ( Item( 0 ), std::tuple( Euros( 100 ), 1, 2, 3, 4, 5, Euros( 600 ) ) );
	EXPECT_EQ( Item( 1 ), std::tuple( Euros( 199 ), 7, 0, 1, 1, 1, Euros( 0 ) ) );
	EXPECT_EQ( Item( 5 ), std::tuple( MoneyAmount_t(), 0, 0, 1, 0, INT32_MAX, MoneyAmount_t() ) );
}

TEST( MessageObjects, PartsOfAReceiptAreMadeWhenAskedFor )
{
	CPurchaseReceiptInfo receipt;
	receipt.SetLineItemCount( 2 );
	CPurchaseLineItemInfo( receipt.GetLineItem( 3 ) ).SetTax( 9 );
	CPurchaseLineItemInfo( receipt.AddLineItem() ).SetItemAppId( 440 );
	CAddressInfo( CCardInfo( receipt.GetCardInfo() ).GetAddressInfo() ).SetCity( "Oslo" );

	EXPECT_EQ( Serialized( receipt ),
		PacketFromPython( "record( LineItemCount=3, lineitems={ '3': { 'Tax': 9 }, '2': { 'ItemAppId': 440 } },"
						  " cardinfo={ 'addressinfo': { 'City': 'Oslo' } } )" ) );
}

TEST( MessageObjects, CopiesAreDeepAndLeaveAWrappedNodeAlone )
{
	auto pReceipt =
		std::make_unique< CPurchaseReceiptInfo >( FromPython< CPurchaseReceiptInfo >( "record( cardinfo={ 'CardID': 1 } )" ) );
	CCardInfo cardWrapped( pReceipt->GetCardInfo() ), cardOwned;
	const CCardInfo cardCopied = cardWrapped;
	cardOwned = cardWrapped;

	CCardInfo cardOther;
	cardOther.SetCardID( 2 );
	cardWrapped = cardOther;
	cardOther.SetCardID( 3 );
	EXPECT_EQ( Serialized( *pReceipt ), PacketFromPython( "record( cardinfo={ 'CardID': 1 } )" ) );

	pReceipt.reset();
	cardOwned = std::as_const( cardOwned );
	EXPECT_EQ( cardCopied.GetCardID(), 1u );
	EXPECT_EQ( cardOwned.GetCardID(), 1u );
	EXPECT_EQ( cardWrapped.GetCardID(), 2u );
}

TEST( MessageObjects, WritingIntoAPartKeepsItsNameAndTheKeysBehindIt )
{
	auto card = FromPython< CCardInfo >( "record( addressinfo={ 'Phone': '1' }, CardExpYear='2030' )" );
	CAddressInfo address( card.GetAddressInfo() );

	address = FromPython< CAddressInfo >( "record( City='Oslo' )" );
	EXPECT_EQ( Serialized( card ), PacketFromPython( "record( addressinfo={ 'City': 'Oslo' }, CardExpYear='2030' )" ) );
	ASSERT_TRUE( BReadFromPython( &address, "record( City='Rome' )" ) );
	EXPECT_EQ( Serialized( card ), PacketFromPython( "record( addressinfo={ 'City': 'Rome' }, CardExpYear='2030' )" ) );
}

TEST( MessageObjects, OnlyAnOwnedTreeIsClaimedAndDeleted )
{
	KeyValues node( "member", "Details", 4 );
	CValidator validator;
	CChatMemberInfo member;
	member.SetKeyValues( &node );
	EXPECT_EQ( member.GetDetails(), 4 );
	member.Validate( validator, "member" );
	EXPECT_FALSE( validator.IsClaimed( node.GetFirstSubKey() ) );

	CPurchaseReceiptInfo receipt;
	const KeyValues *pCard = receipt.GetCardInfo();
	receipt.Validate( validator, "receipt" );
	EXPECT_TRUE( validator.IsClaimed( pCard ) );
}

/*
 * Checks what a logged-on user's requests send to the service, and what the answers change in the
 * client. A test scripts the service with a line of text, calls the client interface, waits for a
 * result, a callback or a message's arrival, and then reads back the fields or bytes that the
 * service got. The script has to be in place before the call that it answers. Requests come from
 * the user interface or from a game's pipe with app ID 480, so that tests can tell what belongs to
 * one app. Where the interface does not reach, the engine's own user object is called on the main
 * loop.
 */
#include "clientdll/user/base/clientjob.h"
#include "common/settings/registry.h"
#include "tavokmessages_clientserver.pb.h"
#include "tests/clientdll/user/userworld.h"

#include <filesystem>

namespace
{
class UserRequests : public CUserWorld
{
protected:
	// The base class and m_game are complete before this body runs, so the game's pipe is already
	// open when alice logs on. LogOn drops the callbacks of m_ui but not those of m_game; a test
	// that lists the game's callbacks has to empty them itself first.
	UserRequests() { LogOn( "alice" ); }

	// Blocks until the call's result has come. A refusal by the client arrives in the same way, so
	// the tests compare result codes and not handles.
	EResult RequestOAuth( const char *pchScope )
	{
		return m_game.WaitForResult< OAuthTokenResult_t >( m_game.User().RequestOAuthTokenForApp( pchScope ) ).m_eResult;
	}

	static std::string OAuthToken( const CClient &client )
	{
		char rgchToken[100];
		uint32 cubToken = 0;
		// The buffer is read only if the call succeeds, as it is not initialised. The returned
		// string is a copy made before the buffer goes away.
		return client.User().GetOAuthTokenForApp( rgchToken, sizeof( rgchToken ), &cubToken ) ? rgchToken : "(none)";
	}

	CClient m_game = m_ui.NewPipe( 480 );
};

// The order ID does not fit in 32 bits (the limit is 4294967295), so a place that cuts it short
// shows up. The second item has neither amount nor quantity, and must be refused when it is read.
constexpr const char *k_pchTransaction = R"( kv:{ MessageObject={ TransID=u64:77 OrderID=u64:5000000000 AppID=480 Currency=1
	Total=250 Tax=50 VAT=1 Sandbox=1 lineitems={ 0={ description="A hat" amount=200 quantity=2 } 1={ description="None" } } } })";
// The leading space separates this from the script it is appended to, as in "u8:1 kv:".
constexpr const char *k_pchWallet = " kv:{ MessageObject={ HasWallet=1 nAmount=750 eCurrencyCode=1 } }";

// The raw string of the transaction spans two source lines. Its line break becomes a space, which
// keeps the script on one line and its words apart.
std::string OneLine( std::string str )
{
	std::ranges::replace( str, '\n', ' ' );
	return str;
}

// Calls a service method, and keeps the outcome.
class CJobCallMethod final : public CAPIJob
{
public:
	// The job keeps only the pointer, so the string must outlive the job.
	CJobCallMethod( CUser *pUser, std::string *pstrOutcome ) : CAPIJob( pUser ), m_pstrOutcome( pstrOutcome ) {}

private:
	// The outcome is the success word, the error number and the mode in the response, such as "ok
	// 1 6". It is assigned once, after the call has returned, so a string that is no longer empty
	// tells the waiting test that the job has its answer.
	bool BYieldingRunAPIJob() override
	{
		CMsgClientUIMode request, response;
		request.set_uimode( 5 );
		ETransportError eError = {};
		bool bOK = m_pUser->GetUnifiedServiceTransport()->BYieldingSendMethod( "Test.Echo", request, &response, &eError );
		*m_pstrOutcome = ( bOK ? "ok " : "failed " ) + std::to_string( eError ) + ' ' + std::to_string( response.uimode() );
		return true;
	}

	std::string *m_pstrOutcome;
};
}  // namespace

TEST_F( UserRequests, AnOAuthTokenIsReusedAndRenewedAtMostOnceAMinute )
{
	// Holding the first answer back keeps that request under way while a second one is tried.
	Service( "once ClientRequestOAuthTokenForApp hold; usual" );
	TavokAPICall_t hFirst = m_game.User().RequestOAuthTokenForApp( NULL );
	WaitForMessages( "ClientRequestOAuthTokenForApp" );
	EXPECT_EQ( Service( "fields ClientRequestOAuthTokenForApp 0" ), "1 2" );
	// A request made while the first is still unanswered is refused at once instead of being
	// queued.
	EXPECT_EQ( RequestOAuth( NULL ), k_EResultDuplicateRequest );
	EXPECT_EQ( OAuthToken( m_game ), "(none)" );
	Service( "release ClientRequestOAuthTokenForApp" );
	EXPECT_EQ( m_game.WaitForResult< OAuthTokenResult_t >( hFirst ).m_eResult, k_EResultOK );
	EXPECT_EQ( OAuthToken( m_game ), "oauth-480-1" );
	// The token belongs to the app that asked for it: a pipe of app 481 finds none.
	EXPECT_EQ( OAuthToken( m_ui.NewPipe( 481 ) ), "(none)" );

	// "oauth-480-1" has 11 characters and needs 12 bytes with its null, so this buffer is one byte
	// short. The call fails but still reports the size needed.
	char rgchTooSmall[11];
	uint32 cubNeeded = 0;
	EXPECT_FALSE( m_game.User().GetOAuthTokenForApp( rgchTooSmall, sizeof( rgchTooSmall ), &cubNeeded ) );
	EXPECT_EQ( cubNeeded, 12u );

	EXPECT_EQ( RequestOAuth( "" ), k_EResultOK );
	// Another scope needs a new token, which the client refuses within a minute of the last one.
	// Dropping the token does not lift that limit, as the request after the invalidation shows.
	// The count of 1 proves that none of these calls reached the service.
	EXPECT_EQ( RequestOAuth( "write" ), k_EResultLimitExceeded );
	m_game.User().InvalidateOAuthTokenForApp();
	EXPECT_EQ( OAuthToken( m_game ), "(none)" );
	EXPECT_EQ( RequestOAuth( "" ), k_EResultLimitExceeded );
	EXPECT_EQ( Service( "count ClientRequestOAuthTokenForApp" ), "1" );

	Advance( 60 );
	// The first request after the minute gets no answer. The next one succeeds without a further
	// wait, so a failed request does not start a new minute.
	Service( "once ClientRequestOAuthTokenForApp unavailable" );
	EXPECT_EQ( RequestOAuth( "write" ), k_EResultNoConnection );
	EXPECT_EQ( RequestOAuth( "write" ), k_EResultOK );
	EXPECT_EQ( OAuthToken( m_game ), "oauth-480-2" );
}

TEST_F( UserRequests, AWebTokenFetchesANewNonceWhenTheOldOneIsUsedUp )
{
	auto Request = [&] { return m_ui.WaitForResult< WebAuthTokenResult_t >( User().RequestWebAuthToken() ); };
	// The count runs on through both rounds. The first token needs no nonce request; the second
	// needs one, because the first has used up the nonce at hand.
	for ( const char *pchNonceRequests : { "0", "1" } )
	{
		std::string strToken = Request().m_rgchToken;
		EXPECT_EQ( strToken, Service( "web-token alice" ) );
		EXPECT_EQ( StringFrom( m_ui, &IClientUser::GetCurrentWebAuthToken ), strToken );
		EXPECT_EQ( Service( "count ClientRequestWebAPIAuthenticateUserNonce" ), pchNonceRequests );
	}

	BSetRegistryValueUint( k_ERegKeyRootCurrentUser, "Software\\Zorvo\\Tavok", "Offline", 1 );
	// In offline mode no call is started, hence the handle 0, but the token already held can still
	// be read.
	EXPECT_EQ( User().RequestWebAuthToken(), 0u );
	EXPECT_EQ( StringFrom( m_ui, &IClientUser::GetCurrentWebAuthToken ), Service( "web-token alice" ) );

	BSetRegistryValueUint( k_ERegKeyRootCurrentUser, "Software\\Zorvo\\Tavok", "Offline", 0 );
	Service( "http /ITavokUserAuth/* status=403" );
	// A refused request also discards the old token, so that the getter fails afterwards.
	EXPECT_FALSE( Request().m_bSuccess );
	EXPECT_EQ( StringFrom( m_ui, &IClientUser::GetCurrentWebAuthToken ), "(false)" );
}

TEST_F( UserRequests, APurchaseInAGameFromItsDetailsToTheGamesNotice )
{
	// The first number of the reply is its result, with 1 for success. The byte after it tells
	// whether wallet information follows the transaction; here it is 0 and none does.
	Service( OneLine(
		std::string( "on ClientGetMicroTxnInfo reply ClientGetMicroTxnInfoResponse struct u32:1 u8:0" ) + k_pchTransaction ) );
	// Adding 0 makes a plain value of the member, so that the macro does not bind a reference to
	// it.
	EXPECT_EQ( m_ui.WaitForResult< MicroTxnInfoResult_t >( User().RequestMicroTxnInfo( 77 ) ).m_gidTransaction + 0, 77u );
	EXPECT_EQ( User().GetMicroTxnAppID( 77 ), 480u );
	EXPECT_EQ( User().GetMicroTxnOrderID( 77 ), 5000000000u );
	EXPECT_EQ( User().GetMicroTxnAppID( 78 ), 0u );

	MoneyAmount_t amt, amtTax;
	bool bFlag = false;
	EXPECT_TRUE( User().BGetMicroTxnPrice( 77, &amt, &amtTax, &bFlag ) );
	EXPECT_EQ( std::tuple( amt.m_nAmount, amtTax.m_nAmount, amtTax.m_eCurrencyCode, bFlag ),
		std::tuple( 250, 50, k_ECurrencyCodeUSD, true ) );

	// "A hat" takes 6 bytes with its null: a length of 5 must fail and 6 must do.
	char rgchItem[6];
	uint32 unQuantity = 0;
	EXPECT_EQ( User().GetMicroTxnLineItemCount( 77 ), 2u );
	EXPECT_FALSE( User().BGetMicroTxnLineItem( 77, 1, &amt, &unQuantity, rgchItem, 6 ) );  // no quantity
	EXPECT_FALSE( User().BGetMicroTxnLineItem( 77, 0, &amt, &unQuantity, rgchItem, 5 ) );
	ASSERT_TRUE( User().BGetMicroTxnLineItem( 77, 0, &amt, &unQuantity, rgchItem, 6 ) );
	EXPECT_EQ( std::tuple( std::string( rgchItem ), amt.m_nAmount, unQuantity ), std::tuple( "A hat", 200, 2u ) );

	Service( std::string( "on ClientMicroTxnAuthorize reply ClientMicroTxnAuthorizeResponse struct u32:1 u8:1" ) + k_pchWallet );
	TavokAPICall_t hCall = User().AuthorizeMicroTxn( 77, k_EMicroTxnAuthResponseAuthorize );
	EXPECT_EQ( m_ui.WaitForResult< AuthorizeMicroTxnResult_t >( hCall ).m_eResult, k_EResultOK );
	// The message is the transaction ID in eight bytes, low byte first (77 is 0x4d), and then the
	// response 1 in four.
	EXPECT_EQ( Service( "bytes ClientMicroTxnAuthorize 0" ), "4d0000000000000001000000" );
	// The reply to the authorization carried the wallet, so the balance of 750 is there without a
	// separate request.
	m_ui.WaitFor< WalletChanged_t >();
	User().BGetWalletBalance( &bFlag, &amt );
	EXPECT_EQ( amt.m_nAmount, 750 );

	// The notice goes to the pipes of the app named in the call. The user interface must not get
	// it, although it made the call.
	User().NotifyAppMicroTxnAuthResponse( 480, 5000000000, true );
	EXPECT_EQ( m_game.WaitFor< MicroTxnDecision_t >().m_ulOrderID + 0, 5000000000u );
	EXPECT_FALSE( m_ui.BHasCallback( MicroTxnDecision_t::k_iCallback ) );
}

TEST_F( UserRequests, DetailsOfAPurchaseFailUnlessTheWholeReplyIsGood )
{
	CSpewCapture spew;
	// Each case spoils one thing: no answer at all, a result of 15 before a complete transaction,
	// bytes that are no key values, and a byte that promises a wallet which does not follow.
	const std::pair< std::string, const char * > rgCases[] = {
		{ "unavailable", "" },
		{ std::string( "reply ClientGetMicroTxnInfoResponse struct u32:15 u8:0" ) + k_pchTransaction, "" },
		{ "reply ClientGetMicroTxnInfoResponse struct u32:1 u8:0 hex:00ff", "Could not read microtransaction info from message" },
		{ std::string( "reply ClientGetMicroTxnInfoResponse struct u32:1 u8:1" ) + k_pchTransaction,
			"Could not read wallet info from message" },
	};
	for ( const auto &[strScript, pchReport] : rgCases )
	{
		Service( "on ClientGetMicroTxnInfo " + OneLine( strScript ) );
		auto result = m_ui.WaitForResult< MicroTxnInfoResult_t >( User().RequestMicroTxnInfo( 77 ) );
		// The ID must be nil too, even where the transaction itself could be read: a failed result
		// carries nothing over from the reply.
		EXPECT_EQ( std::pair( result.m_eResult, result.m_gidTransaction + 0 ), std::pair( k_EResultFail, k_GIDNil + 0 ) )
			<< strScript;
		EXPECT_THAT( spew.Take(), HasSubstr( pchReport ) );
	}
}

TEST_F( UserRequests, ReceiptsAreReadWithinTheirBuffersAndAcknowledged )
{
	// The first receipt has a nil transaction ID and no card. The same object is then filled
	// further and added again, so the payment, the item and the card belong to receipt 1 alone.
	OnUser( []( CUser &user ) {
		CPurchaseReceiptInfo receipt;
		receipt.SetTransactionID( k_GIDNil );
		user.GetPurchases().AddPurchaseReceipt( receipt );

		receipt.SetTransactionID( 77 );
		receipt.SetPaymentMethod( 2 );
		CPurchaseLineItemInfo item( receipt.AddLineItem() );
		item.SetBasePrice( 999 );
		item.SetItemDescription( std::string( 300, 'x' ).c_str() );
		CCardInfo card( receipt.GetCardInfo() );
		card.SetCardExpYear( "203012" );
		CAddressInfo( card.GetAddressInfo() ).SetCountryCode( "DEU" );
		user.GetPurchases().AddPurchaseReceipt( receipt );
	} );

	// The getters for texts take no buffer sizes, so each buffer gets 256 bytes. The description
	// of 300 characters must come back as 255 and a null.
	char t[9][256] = {};
	uint32 n[6] = {};
	ECurrencyCode eCurrency;
	ECreditCardType eCard;
	// Receipt 1 has one line item, so index 1 is just past its end.
	EXPECT_FALSE( Billing().GetReceiptLineItemInfo( 1, 1, n, n + 1, n + 2, n + 3, n + 4, &eCurrency, n + 5, t[0], t[1] ) );
	EXPECT_TRUE( Billing().GetReceiptLineItemInfo( 1, 0, n, n + 1, n + 2, n + 3, n + 4, &eCurrency, n + 5, t[0], t[1] ) );
	EXPECT_EQ( std::pair( n[1], strlen( t[0] ) ), std::pair( 999u, size_t( 255 ) ) );
	EXPECT_FALSE( Billing().GetReceiptCardInfo( 0, &eCard, t[0], t[1], t[2], t[3], t[4] ) );
	EXPECT_TRUE( Billing().GetReceiptCardInfo( 1, &eCard, t[0], t[1], t[2], t[3], t[4] ) );
	// The expiry "203012" is split into year and month. In the address below, "DEU" comes back as
	// the two letters "DE".
	EXPECT_STREQ( t[3], "2030" );
	EXPECT_TRUE( Billing().GetReceiptBillingAddress( 1, t[0], t[1], t[2], t[3], t[4], t[5], t[6], t[7], t[8] ) );
	EXPECT_STREQ( t[7], "DE" );

	// Receipt 0 has no transaction to name, so acknowledging it only marks it. That is why the
	// first message the service gets is the one for 77.
	EXPECT_TRUE( Billing().AcknowledgePurchaseReceipt( 0 ) );
	EXPECT_TRUE( Billing().GetReceiptAcknowledged( 0 ) );
	EXPECT_TRUE( Billing().AcknowledgePurchaseReceipt( 1 ) );
	WaitForMessages( "ClientAckPurchaseReceipt" );
	EXPECT_EQ( Service( "field ClientAckPurchaseReceipt 0 u64@0" ), "77" );

	CSpewCapture spew;
	// With two receipts, index 2 is the first one out of range. The call reports a failed
	// assertion, and the getter for a text returns an empty one, not a null pointer.
	EXPECT_FALSE( Billing().AcknowledgePurchaseReceipt( 2 ) );
	EXPECT_STREQ( Billing().GetReceiptCountryCode( 2 ), "" );
	EXPECT_THAT( spew.Take(), HasSubstr( "nReceiptIndex <" ) );
}

TEST_F( UserRequests, SurveysCarryATokenOfExactlySixteenBytes )
{
	// The token is 16 bytes of 0xAB. Checking its last byte, m_Token[15], shows that it was copied
	// to the end.
	Service(
		R"(on ClientDPCheckSpecialSurvey reply ClientDPCheckSpecialSurveyResponse 1=1 2=3 3="Hardware" 4="http://survey.test" 5=1 6=hex:ab*16)" );
	auto survey = m_ui.WaitForResult< SpecialSurveyResult_t >( User().RequestSpecialSurvey( 9 ) );
	EXPECT_EQ(
		std::tuple( survey.m_unSurveyID, survey.m_eResult, survey.m_unState, survey.m_bIncludeSoftware, survey.m_Token[15] ),
		std::tuple( 9u, k_EResultOK, 3u, true, 0xAB ) );
	EXPECT_STREQ( survey.m_rgchCustomURL, "http://survey.test" );

	CSpewCapture spew;
	// Twenty bytes do not fit the token. The request still counts as successful, but the token
	// stays zero and an assertion is reported; nothing is cut to length.
	Service( "on ClientDPSendSpecialSurveyResponse reply ClientDPSendSpecialSurveyResponseReply 1=1 2=hex:ab*20" );
	// The length is passed separately, so the null inside the data is sent as well: 61 00 62.
	auto sent = m_ui.WaitForResult< SpecialSurveyResponseResult_t >( User().SendSpecialSurveyResponse( 9, "a\0b", 3 ) );
	EXPECT_EQ( std::pair( sent.m_eResult, int( sent.m_Token[0] ) ), std::pair( k_EResultOK, 0 ) );
	EXPECT_EQ( Service( "bytes ClientDPSendSpecialSurveyResponse 0 2" ), "610062" );
	EXPECT_THAT( spew.Take(), HasSubstr( "token().size() == sizeof( callback.m_Token )" ) );

	Service( "on ClientDPSendSpecialSurveyResponse unavailable" );
	sent = m_ui.WaitForResult< SpecialSurveyResponseResult_t >( User().SendSpecialSurveyResponse( 9, NULL, 0 ) );
	EXPECT_EQ( sent.m_eResult, k_EResultFail );
}

TEST_F( UserRequests, NotificationsAreRequestedOnceAtATime )
{
	// Both calls run in one piece of work on the main loop, so no answer can be handled between
	// them and the second finds the first under way.
	OnUser( []( CUser &user ) {
		user.RequestNotifications();
		user.RequestNotifications();
	} );
	Settle();
	EXPECT_EQ( Service( "count ClientRequestItemAnnouncements" ), "1" );
	User().RequestNotifications();
	// Two messages in total, one from each round, show that a new request is possible once the
	// first has ended.
	WaitForMessages( "ClientRequestCommentNotifications", 2 );
}

TEST_F( UserRequests, TheInfoOfThePackageOfAGuestPassIsFetched )
{
	Service( "package 30 name=Trial" );
	// The list gives only the package's ID. The client has to fetch its name unasked, so the test
	// polls until a name is there.
	Service( "send ClientUpdateGuestPassesList struct u32:1 u32:0 u32:1 kv:{ MessageObject={ GID=u64:2 PackageID=30 } }" );
	char rgchName[16];
	WaitUntil( [&] { return Billing().GetPackageName( 30, rgchName, sizeof( rgchName ) ) > 0; } );
	EXPECT_STREQ( rgchName, "Trial" );
}

TEST_F( UserRequests, GuestPassesAreListedAndTheirCodesCannotBeGuessedQuickly )
{
	// The first pass listed, 1, is one to give away; the second, 2, is one to redeem. The lookups
	// below fail if a pass is sought in the wrong group.
	Service(
		R"(send ClientUpdateGuestPassesList struct u32:1 u32:1 u32:1 kv:{ MessageObject={ GID=u64:1 PackageID=10 TimeSent=5 RecipientAddress="bob@x" } })"
		R"( kv:{ MessageObject={ GID=u64:2 PackageID=20 SenderName="Carol" } })" );
	m_ui.WaitFor< GuestPassesUpdated_t >();
	GID_t gid = 0;
	uint32 n[5] = {};
	// Room for three characters and a null, so that "bob@x" is cut to "bob" while the call
	// succeeds.
	char rgch[4];
	ASSERT_TRUE( User().GetGuestPassToGiveInfo( 0, &gid, n, n + 1, n + 2, n + 3, n + 4, rgch, sizeof( rgch ) ) );
	EXPECT_THAT( n, ElementsAre( 10, 0, 0, 5, 0 ) );
	EXPECT_STREQ( rgch, "bob" );
	EXPECT_TRUE( User().GetGuestPassToRedeemSenderName( 0, NULL, 0 ) );
	EXPECT_EQ( User().GetPackageIDForGuestPassToRedeemByGID( 2 ), 20u );
	EXPECT_EQ( User().GetPackageIDForGuestPassToRedeemByGID( 1 ), k_uPackageIdInvalid );
	EXPECT_FALSE( User().RequestGuestPassTargetList( 2 ) );
	EXPECT_TRUE( User().RequestGuestPassTargetList( 1 ) );
	WaitForMessages( "ClientGetGiftTargetList" );
	EXPECT_EQ( Service( "field ClientGetGiftTargetList 0 u32@0" ), "10" );

	const char *pchCode = "0123456789abcdef";
	// The code must have 16 characters; this one has 15 and does not count as an attempt below.
	EXPECT_FALSE( User().AckGuestPass( pchCode + 1 ) );
	// 31 codes are accepted and the 32nd is refused. The two callbacks match the two refusals, of
	// the short code and of this last one. After 301 seconds a code is accepted again, which makes
	// 31 + 1 = 32 messages.
	for ( int iAck = 1; iAck <= 32; iAck++ )
		EXPECT_EQ( User().AckGuestPass( pchCode ), iAck <= 31 ) << iAck;
	EXPECT_EQ( m_ui.TakeAll< GuestPassAcked_t >().size(), 2u );
	Advance( 301 );
	EXPECT_TRUE( User().AckGuestPass( pchCode ) );
	WaitForMessages( "ClientAckGuestPass", 32 );
	// The 16 digits are sent as the 8 bytes they spell, so the hex dump of the message reads like
	// the code itself.
	EXPECT_EQ( Service( "bytes ClientAckGuestPass 0" ), pchCode );

	EXPECT_TRUE( User().SendGuestPassByEmail( "b@x", 1, true ) );
	EXPECT_TRUE( User().SendGuestPassByAccountID( 5, 1, false ) );
	WaitForMessages( "ClientSendGuestPass", 2 );
	// The pass ID takes eight bytes, the flag one and the account ID four, followed by the address
	// with its null. An email leaves the account at 0; an account leaves the address empty.
	EXPECT_EQ( Service( "bytes ClientSendGuestPass 0" ), "0100000000000000010000000062407800" );
	EXPECT_EQ( Service( "bytes ClientSendGuestPass 1" ), "0100000000000000000500000000" );

	m_ui.LogOff();
	EXPECT_FALSE( User().SendGuestPassByAccountID( 5, 1, false ) );
	// The call fails at once, yet a callback is posted too, so a caller that waits for one is not
	// left hanging.
	EXPECT_EQ( m_ui.WaitFor< GuestPassSent_t >().m_eResult, k_EResultServiceUnavailable );
}

TEST_F( UserRequests, ServiceMethodsReportHowTheyFailed )
{
	auto Call = [&] {
		std::string strOutcome;
		bool bDone = false;
		OnUser( [&]( CUser &user ) { user.StartAPIJob( new CJobCallMethod( &user, &strOutcome ) ); } );
		// The job writes the string on the main loop, so it is looked at there as well and never
		// in the middle of a write.
		WaitUntil( [&] { return OnEngine( [&] { bDone = !strOutcome.empty(); } ), bDone; } );
		return strOutcome;
	};
	// Header field 13 is the result. If it is not 1, field 17 gives the error, and the body is
	// still read, hence "failed 9 6". A reply for another method, or a body that breaks off after
	// its tag 08, gives 103 and an empty response.
	const std::pair< const char *, const char * > rgCases[] = {
		{ R"(reply ClientServiceMethodResponse 1="Test.Echo" 2={ 1=6 } header={ 13=1 })", "ok 1 6" },
		{ R"(reply ClientServiceMethodResponse 1="Test.Echo" 2={ 1=6 } header={ 13=2 17=9 })", "failed 9 6" },
		{ R"(reply ClientServiceMethodResponse 1="Test.Other" 2={ 1=6 } header={ 13=1 })", "failed 103 0" },
		{ R"(reply ClientServiceMethodResponse 1="Test.Echo" 2=hex:08 header={ 13=1 })", "failed 103 0" },
		{ R"(reply ClientServiceMethodResponse 1="Test.Echo" 2={ 1=6 } header={ 13=1 } cut=1)", "failed 3 0" },
		{ "unavailable", "failed 3 0" },
	};
	CSpewCapture spew;  // the cut reply is reported
	for ( const auto &[pchScript, pchOutcome] : rgCases )
	{
		Service( std::string( "on ClientServiceMethod " ) + pchScript );
		EXPECT_EQ( Call(), pchOutcome ) << pchScript;
	}
	EXPECT_EQ( Service( "bytes ClientServiceMethod 0 2" ), "0805" );

	// A notification waits for no answer, so it can be sent straight from the main loop without a
	// job.
	auto Notify = [] {
		ETransportError eError = {};
		OnUser( [&]( CUser &user ) {
			(void)user.GetUnifiedServiceTransport()->BSendNotification( "Test.Tell", CMsgClientUIMode(), &eError );
		} );
		return eError;
	};
	Service( "on ClientServiceMethod silence" );
	EXPECT_EQ( Notify(), k_ETransportErrorNone );
	// Index -1 is the latest message. Its field 3 marks it as a notification.
	WaitForService( "field ClientServiceMethod -1 3", "1" );
	m_ui.LogOff();
	EXPECT_EQ( Notify(), k_ETransportErrorOther );
	EXPECT_EQ( Call(), "failed 2 0" );
}

TEST_F( UserRequests, AMasterServerQueryKeepsItsResultsUntilItIsReleased )
{
	// The answer is held back so that the query can be polled while it is pending. Of the three
	// servers, the second has no player count and the third has neither count nor port.
	Service(
		"on ClientGMSServerQuery hold; reply GMSClientServerQueryResponse 1={ 1=1 2=27015 3=4 } 1={ 1=2 2=27016 } 1={ 1=3 }" );
	Service( "send ClientServerList 1={ 1=43 2=7 3=27011 }" );
	TavokAPICall_t hQuery = 0;
	OnUser( [&]( CUser &user ) { hQuery = user.GetMasterServerQueries().BeginGMSQuery( 480, k_nGMSRegionAny, NULL ); } );
	WaitForMessages( "ClientGMSServerQuery" );
	EXPECT_EQ( Service( "fields ClientGMSServerQuery 0" ), "1 2 4" );
	// -1 means that the answer is still to come; 0 is for a handle that is no query.
	OnUser( [&]( CUser &user ) { EXPECT_EQ( user.GetMasterServerQueries().PollGMSQuery( hQuery ), -1 ); } );
	Service( "release ClientGMSServerQuery" );
	Settle();
	// The results must still be there a minute later, since they are kept until the release.
	Advance( 60 );

	CSpewCapture spew;
	OnUser( [&]( CUser &user ) {
		CMasterServerQueries &queries = user.GetMasterServerQueries();
		netadr_t adr;
		EXPECT_TRUE( queries.GetGMSServerAddress( 0, &adr.ip, &adr.port ) );
		EXPECT_EQ( adr, netadr_t( 7, 27011 ) );
		EXPECT_FALSE( queries.GetGMSServerAddress( 1, NULL, NULL ) );

		// Room for two of the three servers. The size is given in bytes, and the return value is
		// the number of entries filled. A missing player count reads as -1, not 0.
		GMSQueryResult_t rgResults[2];
		EXPECT_EQ( queries.PollGMSQuery( hQuery ), 3 );
		EXPECT_EQ( queries.GetGMSQueryResults( hQuery, rgResults, sizeof( rgResults ) ), 2 );
		EXPECT_EQ( std::tuple( rgResults[0].m_cAuthPlayers, rgResults[1].m_unServerPort, rgResults[1].m_cAuthPlayers ),
			std::tuple( 4, 27016u, -1 ) );

		// Neither a released query nor another kind of job is a query.
		queries.ReleaseGMSQuery( hQuery );
		for ( TavokAPICall_t hOther : { hQuery, user.RequestSpecialSurvey( 1 ) } )
		{
			// Empties the capture, so that the assertion found below comes from this handle.
			spew.Take();
			EXPECT_EQ( queries.PollGMSQuery( hOther ), 0 );
			EXPECT_EQ( queries.GetGMSQueryResults( hOther, rgResults, sizeof( rgResults ) ), -1 );
			queries.ReleaseGMSQuery( hOther );
			EXPECT_THAT( spew.Take(), HasSubstr( "Assertion Failed: pJob" ) );
		}

		// The pairs 199 and 200, and 999 and 1000, sit on either side of the limits of an allowed
		// range.
		const std::pair< AppId_t, bool > rgApps[] = { { 0, false }, { 199, false }, { 200, true }, { 999, true }, { 1000, false },
			{ 900013, true }, { 900014, true } };
		for ( auto [nAppID, bAllowed] : rgApps )
			EXPECT_EQ( queries.BeginGMSQuery( nAppID, 0, "" ) != 0, bAllowed ) << nAppID;
	} );
}

TEST_F( UserRequests, SendsBetweenTenAndTenThousandPingSamples )
{
	std::vector< GameServerPingSample_t > vecSamples( 20000 );
	vecSamples[0].m_flPingDeviation = 1.04f;
	vecSamples[1].m_flPingDeviation = 1.06f;
	vecSamples[2].m_flPingDeviation = -5;
	// Nine samples are too few and send nothing, so message 0 is the one with 10. Of the 20000,
	// 10000 are sent.
	for ( int cSamples : { 9, 10, 20000 } )
		OnUser(
			[&]( CUser &user ) { user.GetMasterServerQueries().SendGameServerPingSample( 480, cSamples, vecSamples.data() ); } );

	WaitForMessages( "ClientOGSGameServerPingSample", 2 );
	// Deviations travel in tenths, rounded to the nearest: 1.04 gives 10 and 1.06 gives 11, where
	// cutting off would give 10 twice. A negative one becomes 0.
	for ( auto [pchField, pchValue] :
		{ std::pair( "0 3#", "10" ), { "1 3#", "10000" }, { "0 3[0].3", "10" }, { "0 3[1].3", "11" }, { "0 3[2].3", "0" } } )
		EXPECT_EQ( Service( std::string( "field ClientOGSGameServerPingSample " ) + pchField ), pchValue );
}

TEST_F( UserRequests, DepotKeysComeFromTheNewestPlaceAndAreCutToTheirRoom )
{
	// Keys in this file are hex digits. "66696c65" spells "file", "zz" is no hex and yields no
	// key, and the key of 200 bytes is cut to 128.
	WriteWholeFile( HomePath( "depotcache/depotkeys.vdf" ),
		R"("depotkeys" { "11" { "DecryptionKey3" "66696c65" } "12" { "DecryptionKey3" "zz" } "13" { "DecryptionKey3" ")" +
			CStandIn::Data( std::string( 200, 'k' ) ) + "\" } }" );
	OnUser( []( CUser &user ) {
		auto Key = [&]( DepotId_t unDepotID ) -> std::string {
			CUtlBuffer buf;
			return user.BGetDepotDecryptionKey( unDepotID, &buf ) ? std::string( buf.PeekRemaining() ) : "(none)";
		};
		auto SetKey = [&]( const std::string &strKey ) {
			CUtlBuffer buf;
			buf.Put( strKey.data(), strKey.size() );
			user.SetDepotDecryptionKey( 11, buf );
		};
		EXPECT_EQ( Key( 11 ), "file" );
		EXPECT_EQ( Key( 12 ), "(none)" );
		EXPECT_EQ( Key( 13 ), std::string( 128, 'k' ) );

		// Depot 11 now has keys in three places. The one set directly wins over the user's
		// configuration, which wins over the file; taking the newest away with an empty key
		// uncovers "user" again.
		user.SetUserConfigBinary( k_EUserConfigSectionDepots, "11/DecryptionKey3", "user", 4 );
		SetKey( std::string( 200, 'n' ) );
		EXPECT_EQ( Key( 11 ), std::string( 128, 'n' ) );
		SetKey( "" );
		EXPECT_EQ( Key( 11 ), "user" );
	} );
}

TEST_F( UserRequests, FoldersLieUnderTheAccountAndAreCreatedOnlyIfTheyFit )
{
	const std::string strAccount = BasePath( "userdata/" + std::to_string( m_idAlice.GetAccountID() ) );
	EXPECT_EQ( StringFrom( m_ui, &IClientUser::GetUserConfigFolder ), strAccount + "/config" );

	const std::string strData = strAccount + "/480/local";
	char rgchFolder[1024];
	// The size passed leaves out the null in the first round and has room for it in the second.
	// The failing round must come first, as it also checks that no folder was made.
	for ( bool bFits : { false, true } )
	{
		EXPECT_EQ( User().GetUserDataFolder( CGameID( 480 ), rgchFolder, strData.size() + bFits ), bFits );
		EXPECT_EQ( std::filesystem::is_directory( strData ), bFits );
	}
	EXPECT_EQ( rgchFolder, strData );
}

TEST_F( UserRequests, SmallRequestsReachTheServiceOrTheRightPipes )
{
	NatTraversalStat_t stat{ { 1, 2, 3 }, 4, { 0xFF, 0xFF, 0xFF } };
	User().TrackNatTraversalStat( NULL );
	User().TrackNatTraversalStat( &stat );
	User().TrackAppUsageEvent( CGameID( 480 ), 3, NULL );
	User().AckSystemIM( 9 );
	// This message was sent last, so the two before it should have arrived as well.
	WaitForMessages( "ClientSystemIMAck" );
	// The four numbers take 16 bytes. The three trailing bytes of 0xFF are not sent, and neither
	// is anything for the null pointer.
	EXPECT_EQ( Service( "bytes ClientNatTraversalStatEvent 0" ), "01000000020000000300000004000000" );
	// The event 3 comes first, then the game ID, low byte first: 480 is 0x1E0 and starts as e0 01.
	EXPECT_EQ( Service( "bytes ClientAppUsageEvent 0" ), "03000000e0010000000000000000" );
	EXPECT_EQ( Service( "field ClientSystemIMAck 0 u64@0" ), "9" );

	m_game.TakeCallbackIDs();
	User().SendGameWebCallback( 480, std::string( 300, 'u' ).c_str() );
	User().OptionalDLCInstallation( 481, true );
	User().SetAccountCreationTime( 5 );
	User().SetAccountCreationTime( 5 );
	EXPECT_EQ( m_game.WaitFor< GameWebURL_t >().m_rgchURL, std::string( 255, 'u' ) );
	EXPECT_THAT( TakeIDs( m_game ), ElementsAre( 1010 ) );
	// Setting the same creation time twice brings no second callback, so neither list holds an ID
	// twice.
	EXPECT_THAT( TakeIDs( m_ui ), ElementsAre( 1010, 920 ) );
}

TEST_F( UserRequests, MissingStringsAndBuffersDoNoHarm )
{
	bool bValidated = false;
	int32 nValue = 0;
	EXPECT_FALSE( User().SetEmail( NULL ) );
	EXPECT_FALSE( User().AckGuestPass( NULL ) );
	EXPECT_TRUE( User().SendGuestPassByEmail( NULL, 1, false ) );
	EXPECT_TRUE( User().GetEmail( NULL, 0, &bValidated ) );
	EXPECT_TRUE( User().GetLanguage( NULL, 0 ) );
	// Unlike the email and the language, the account name and the configuration folder cannot be
	// had without a buffer.
	EXPECT_FALSE( User().GetAccountName( NULL, 0 ) );
	EXPECT_FALSE( User().GetUserConfigFolder( NULL, 0 ) );
	EXPECT_FALSE( User().GetConfigInt( 1, NULL, &nValue ) );
	EXPECT_TRUE( User().SetConfigString( 1, "key", NULL ) );
	EXPECT_TRUE( User().GetConfigString( 1, "key", NULL, 0 ) );
	// A language of 256 characters is refused, whereas a null pointer is taken and reads back as
	// an empty language.
	EXPECT_FALSE( User().SetLanguage( std::string( 256, 'x' ).c_str() ) );
	EXPECT_TRUE( User().SetLanguage( NULL ) );
	EXPECT_EQ( StringFrom( m_ui, &IClientUser::GetLanguage ), "" );
	User().SendGameWebCallback( 480, NULL );
	EXPECT_TRUE( User().SpawnProcess( 0, 0, NULL, NULL, 0, NULL, CGameID( 480 ), 480, NULL, false ) );

	// The calls for logging on are tried while logged off. Without a name or password they must
	// not start a logon.
	m_ui.LogOff();
	User().SetLoginInformation( NULL, NULL, true );
	EXPECT_FALSE( User().SetAccountNameForCachedCredentialLogin( NULL, false ) );
	User().LogOnWithPassword( false, NULL, NULL );
	EXPECT_EQ( User().GetLogonState(), k_ELogonStateNotLoggedOn );
}

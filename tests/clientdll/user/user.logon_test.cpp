/*
 * Checks how one client moves between accounts: which id, credentials, settings and held messages
 * belong to whom, and when they change hands. Tests act through the interface of a client such as
 * m_ui, through OnUser where they need the CUser object itself, and through Service(), which
 * scripts the service and reads back what it received. Most of the stories log one person on,
 * switch to another and look for anything left behind. Many steps mute or silence the service
 * first, so that a value seen later can only come from memory or from disk. UserRestart starts
 * earlier clients in host processes of their own, so that only files carry over.
 */
#include "clientdll/engine/config/configstore.h"
#include "common/log/loggroups.h"
#include "core1/interface.h"
#include "interfaces/iclientfriends.h"
#include "tests/clientdll/user/userworld.h"

#include <filesystem>

namespace
{
class UserLogon : public CUserWorld
{};

// For stories in which the client is started several times.
class UserRestart : public testing::Test, public CWorld
{};

// Calls a method by its place in the virtual table, as a game does that was built long ago.
template < class TResult, class... TArgs >
TResult CallSlot( void *pInterface, int iSlot, TArgs... args )
{
	using Method_t = TResult ( * )( void *, TArgs... );
	// The first word of the object points to its table of methods, which is read here as an array
	// of plain functions. The object itself goes in as the first argument, where a method expects
	// its "this". Nothing checks the slot or the argument types, so a wrong number calls some
	// other method.
	return ( *static_cast< Method_t ** >( pInterface ) )[iSlot]( pInterface, args... );
}

std::vector< uint32 > FavoriteIPs()
{
	std::vector< uint32 > vecIPs;
	OnUser( [&]( CUser &user ) {
		Favorite_t f;
		for ( int i = 0; user.GetFavorites().GetFavoriteGame(
				  i, &f.m_nAppID, &f.m_netadr.ip, &f.m_usConnectionPort, &f.m_netadr.port, &f.m_unFlags, &f.m_rtimeLastPlayed );
			  i++ )
			vecIPs.push_back( f.m_netadr.ip );
	} );
	return vecIPs;
}

std::string Email( const CClient &client )
{
	char rgchEmail[100];
	bool bValidated = false;
	client.User().GetEmail( rgchEmail, sizeof( rgchEmail ), &bValidated );
	return rgchEmail;
}
}  // namespace

TEST_F( UserLogon, BeginsWithAProvisionalIDAndEndsWithTheAccounts )
{
	EXPECT_EQ( User().GetTavokID(), CTavokID( 0, 1, k_EUniverseBeta, k_EAccountTypeIndividual ) );
	EXPECT_EQ( StringFrom( m_ui, &IClientUser::GetLanguage ), "english" );

	User().SetLanguage( "german" );
	User().LogOnWithPassword( false, "alice", "secret" );
	m_ui.WaitFor< TavokServersConnected_t >();
	EXPECT_EQ( User().GetTavokID(), m_idAlice );
	EXPECT_EQ( Service( "field ClientLogon 0 6" ), "german" );

	char rgchName[6];
	// "alice" needs five letters and a terminator. A buffer of 5 is refused rather than filled
	// with a shortened name, and 6 just suffices.
	EXPECT_FALSE( User().GetAccountName( rgchName, 5 ) );
	EXPECT_TRUE( User().GetAccountName( rgchName, 6 ) );
	EXPECT_STREQ( rgchName, "alice" );

	// The id is remembered for the next logon.
	m_ui.LogOff();
	// Only the account's name is given here, without a logon, so the id in the callback must be
	// the one saved by the logon before.
	User().SetLoginInformation( "alice", "secret", true );
	auto info = m_ui.WaitFor< LoginInformationSet_t >();
	EXPECT_EQ( info.m_tavokID, m_idAlice );
	EXPECT_STREQ( info.m_rgchAccountName, "alice" );
	EXPECT_TRUE( info.m_bRememberPassword );

	// An overloaded CM says nothing about the account, which can then still be used offline.
	const CTavokID idForgotten( 0, 1, k_EUniverseBeta, k_EAccountTypeIndividual );
	for ( auto [eResult, idExpected] : { std::pair( k_EResultTryAnotherCM, m_idAlice ),
			  std::pair( k_EResultInvalidPassword, idForgotten ), std::pair( k_EResultInvalidTavokID, idForgotten ) } )
	{
		// Two of the three results make the client forget the saved id, so each round saves it
		// anew and does not depend on the one before.
		OnUser( [&]( CUser &user ) { user.SaveTavokIDForAccountName( "alice", m_idAlice ); } );
		Service( "once ClientLogon reply ClientLogOnResponse 1=" + std::to_string( eResult ) );
		m_ui.BeginLogOn( "alice" );
		EXPECT_EQ( m_ui.WaitFor< TavokServerConnectFailure_t >().m_eResult, eResult );
		User().SetLoginInformation( "alice", "secret", false );
		EXPECT_EQ( User().GetTavokID(), idExpected );
	}
}

TEST_F( UserLogon, AnAnonymousLogonLeavesALiveSessionItsAccount )
{
	m_ui.LogOn( "alice" );
	OnUser( []( CUser &user ) { user.LogOnAsAnonymousUser( "carol" ); } );
	// The logon as "carol" is refused as a whole: neither the id nor the name of the running
	// session changes.
	EXPECT_EQ( User().GetTavokID(), m_idAlice );
	EXPECT_EQ( StringFrom( m_ui, &IClientUser::GetAccountName ), "alice" );
}

TEST_F( UserLogon, NamingAnotherAccountEndsTheSessionAndNothingElseChangesItsAccount )
{
	auto NameAndID = [&] { return StringFrom( m_ui, &IClientUser::GetAccountName ) + ' ' + User().GetTavokID().FormatText(); };
	LogOn( "alice" );
	const std::string strAlice = NameAndID();

	// Nothing on disk tells the id of the account.
	OnUser( []( CUser &user ) { user.SaveTavokIDForAccountName( "alice", CTavokID() ); } );
	// Names are compared without regard to case, so "ALICE" is still the account of this session.
	// The spelling that is reported may change, which is why the check below ignores case too. As
	// the saved id was blanked above, the right id can only come from the session.
	User().SetLoginInformation( "ALICE", "secret", false );
	User().LogOnWithPassword( false, "bob", "secret" );
	EXPECT_FALSE( User().SetAccountNameForCachedCredentialLogin( "bob", false ) );
	EXPECT_TRUE( User().BLoggedOn() );
	EXPECT_TRUE( Q_stricmp( NameAndID().c_str(), strAlice.c_str() ) == 0 ) << NameAndID();

	// Alice's settings are saved under her id. Nobody has to wait until her session has ended.
	m_ui.LogOn( "bob" );
	EXPECT_EQ( User().GetTavokID(), m_idBob );
	User().LogOff();
	m_ui.LogOn( "alice" );
	EXPECT_EQ( User().GetTavokID(), m_idAlice );
	WaitForMessages( "ClientLogOff", 2 );
	// One for Alice's session, which ended when Bob was named for a logon, and one for Bob's own
	// logoff.
	EXPECT_EQ( m_ui.TakeAll< TavokServersDisconnected_t >().size(), 2u );
}

TEST_F( UserLogon, ALogonThatIsUnderWayGivesTheNextAccountNothing )
{
	// The service never answers this logon, so it is still under way when Bob is named.
	Service( "once ClientLogon silence" );
	m_ui.BeginLogOn( "alice" );
	WaitForMessages( "ClientLogon" );
	User().SetLoginInformation( "bob", "secret", false );
	EXPECT_FALSE( User().BConnected() );
	m_ui.TakeCallbackIDs();
	m_ui.LogOn( "bob" );
	EXPECT_EQ( User().GetTavokID(), m_idBob );

	// Later the client begins Bob's logon by itself. Alice types her password before its connection is made. The second time,
	// her id is remembered, and her login window has looked for a login key.
	const CTavokID idUnknown( 0, 1, k_EUniverseBeta, k_EAccountTypeIndividual );
	// In the first round nothing has saved an id for Alice on her own, so her logon goes out with
	// the unknown one. That logon succeeds and saves her id, which the second round then has to
	// send.
	for ( CTavokID idSent : { idUnknown, m_idAlice } )
	{
		m_ui.LogOff();
		// Everything happens within one call on the user, which leaves no gap for Bob's connection
		// to be completed before Alice takes over.
		OnUser( [&]( CUser &user ) {
			user.SetLoginInformation( "bob", "secret", false );
			EXPECT_EQ( user.GetTavokID(), m_idBob );
			user.LogOn( false, m_idBob );
			// The && skips the lookup in the first round. In the second it names Alice but finds
			// no key, so it returns false and she still needs her password.
			const bool bHasKey = idSent == m_idAlice && user.SetAccountNameForCachedCredentialLogin( "alice", false );
			EXPECT_FALSE( bHasKey );
			user.LogOnWithPassword( false, "alice", "secret" );
		} );
		m_ui.WaitFor< TavokServersConnected_t >();
		// The id that the service received counts here, not only the one the client shows
		// afterwards. Bob's id in this place would mean that his logon had gone out with her
		// password.
		EXPECT_EQ( Service( "field ClientLogon -1 account" ), std::to_string( idSent.ToUint64() ) );
		EXPECT_EQ( User().GetTavokID(), m_idAlice );
	}
}

TEST_F( UserLogon, WhoeverReturnsToHisAccountDuringItsLogonFindsItAsHeLeftIt )
{
	IClientFriends &friends = m_ui.Get( &IClientEngine::GetIClientFriends );
	// Leaves two traces with the account that is current at the moment: a history entry for unIP
	// and a player who was played with. FavoriteIPs and GetCoplayFriendCount find them again
	// later.
	auto PlayWith = [&]( CTavokID idPlayer, uint32 unIP ) {
		OnUser( [&]( CUser &user ) {
			user.GetRunningGames().UpdateClientGame( { k_game } );
			user.GetFavorites().AddFavoriteGame( 480, unIP, 27015, 27016, k_EFavoriteFlagHistory, 5 );
		} );
		friends.SetPlayedWith( idPlayer );
	};
	User().SetSelfAsPrimaryChatDestination();
	// Bob logs on once, so that his id is already known when he is merely named further down.
	LogOn( "bob" );
	m_ui.LogOff();
	LogOn( "alice" );
	friends.SetPersonaState( k_EPersonaStateBusy );
	PlayWith( m_idBob, 1 );
	m_ui.LogOff();

	// The service is too busy for Alice's logon, which is repeated after five seconds.
	Service( "once ClientLogon reply ClientLogOnResponse 1=" + std::to_string( k_EResultServiceUnavailable ) );
	User().SetLoginInformation( "alice", "secret", false );
	User().LogOn( false, User().GetTavokID() );
	// The refused logon falls back to this state while its repetition is still pending. The
	// accounts are switched in exactly this gap.
	WaitUntil( [&] { return User().GetLogonState() == k_ELogonStateNotLoggedOn; } );
	User().SetLoginInformation( "bob", "secret", false );
	EXPECT_EQ( friends.GetCoplayFriendCount(), 0 );
	User().SetLoginInformation( "alice", "secret", false );
	EXPECT_EQ( friends.GetCoplayFriendCount(), 1 );
	EXPECT_THAT( FavoriteIPs(), ElementsAre( 1 ) );

	// Played after Alice was named again but before her repeated logon succeeds. When that logon
	// is accepted, loading her settings must not replace this entry, so both addresses, 1 and 2,
	// are expected at the end.
	PlayWith( CTavokID( 7, k_EUniverseBeta, k_EAccountTypeIndividual ), 2 );
	Advance( 5 );
	m_ui.WaitFor< TavokServersConnected_t >();
	WaitForService( "persona-of alice state", std::to_string( k_EPersonaStateBusy ) );
	m_ui.LogOff();
	LogOn( "alice" );
	EXPECT_EQ( friends.GetCoplayFriendCount(), 2 );
	EXPECT_THAT( FavoriteIPs(), ElementsAre( 1, 2 ) );
}

TEST_F( UserLogon, NeedsTheGuardCodeAndTellsWhereItWasMailed )
{
	Service( "account alice guard-code=K7X2P email=alice@mail.test" );
	m_ui.BeginLogOn( "alice" );
	EXPECT_EQ( m_ui.WaitFor< TavokServerConnectFailure_t >().m_eResult, 63 );
	EXPECT_EQ( StringFrom( m_ui, &IClientUser::GetEmailDomainFromLogonFailure ), "mail.test" );

	User().Set2ndFactorAuthCode( "K7X2P", true );
	m_ui.LogOn( "alice" );
}

TEST_F( UserLogon, TheCredentialsOfOneAccountAreNotTriedForTheNext )
{
	Service( "account alice guard-code=K7X2P" );
	User().Set2ndFactorAuthCode( "K7X2P", false );
	m_ui.LogOn( "alice", "secret", true );
	// Waits until Alice's key has been stored and confirmed. From here on there are a code and a
	// key that could wrongly go out with Bob's logon.
	WaitForMessages( "ClientNewLoginKeyAccepted" );
	m_ui.LogOff();

	// The service mails a code only if none was given. Nobody has asked to remember Bob.
	Service( "account bob guard-code=ABCDE" );
	User().LogOnWithPassword( false, "bob", "secret" );
	EXPECT_EQ( m_ui.WaitFor< TavokServerConnectFailure_t >().m_eResult, k_EResultAccountLogonDenied );
	EXPECT_EQ( Service( "field ClientLogon -1 8" ), "absent" );

	// A code may be set ahead of the account's name.
	User().SetLoginInformation( "alice", "", false );
	// Alice is the named account when this code is set, and naming Bob must not discard it.
	// Alice's own code above was different: it had already served for a logon of hers.
	User().Set2ndFactorAuthCode( "ABCDE", false );
	User().LogOnWithPassword( false, "bob", "secret" );
	m_ui.WaitFor< TavokServersConnected_t >();
	m_ui.LogOff();

	// Carol's login key does not take the place of Dave's password.
	Service( "account carol" );
	Service( "account dave" );
	m_ui.LogOn( "carol", "secret", true );
	// The count runs over the whole test: the first message confirmed Alice's key, the second
	// confirms Carol's.
	WaitForMessages( "ClientNewLoginKeyAccepted", 2 );
	m_ui.LogOff();
	User().SetAccountNameForCachedCredentialLogin( "dave", true );
	EXPECT_FALSE( User().SetPasswordFromTavok2( "secret" ) );
	User().LogOn( false, User().GetTavokID() );
	m_ui.WaitFor< TavokServersConnected_t >();
	EXPECT_EQ( Service( "field ClientLogon -1 8" ), "1" );  // the older library has remembered Dave
}

TEST_F( UserLogon, AsksForANewAccountOnlyOnce )
{
	// Without a name the session does not connect, so the wish goes out with the next logon.
	User().LogOnAndCreateNewTavokAccountIfNeeded( false );
	m_ui.LogOn( "alice" );
	EXPECT_EQ( Service( "field ClientLogon 0 92" ), "1" );

	m_ui.LogOff();
	m_ui.LogOn( "alice" );
	// Messages are counted from 0, so this is the second logon. The wish was used up by the first.
	EXPECT_EQ( Service( "field ClientLogon 1 92" ), "absent" );
}

TEST_F( UserRestart, LoadsTheAccountsSettingsAfterAWrongPassword )
{
	Service( "account alice" );
	Service( "licence alice 10" );
	WriteWholeFile(
		HomePath( "config/serverbrowser.vdf" ), R"("Filters" { "Favorites" { "1" { "address" "10.0.0.1:27016" } } })" );
	// The first client runs in a process of its own, so that nothing but its files can reach the
	// second one.
	RunHostProcess( [] {
		CClient ui = CClient::Global();
		ui.LogOn( "alice" );
		ui.WaitFor< LicensesUpdated_t >();
	} );

	// Without a list from the service, the licenses counted below have to come from the files of
	// the first run.
	Service( "mute ClientLicenseList" );
	CClient ui = CClient::Global();
	// The wrong password makes the client forget the saved id, and with it the way to Alice's
	// settings. They have to be loaded once the second logon has told the id again.
	ui.BeginLogOn( "alice", "wrong" );
	EXPECT_EQ( ui.WaitFor< TavokServerConnectFailure_t >().m_eResult, k_EResultInvalidPassword );
	ui.LogOn( "alice" );
	// Package 10 and the base package.
	EXPECT_EQ( ui.Get( &IClientEngine::GetIClientBilling ).GetNumLicenses(), 2u );
	EXPECT_THAT( FavoriteIPs(), ElementsAre( 0x0A000001 ) );
}

TEST_F( UserLogon, GamesOfOldAndNewVersionsSeeTheSameUserAndCannotDisturbIt )
{
	LogOn( "alice" );
	RunHostProcess(
		[]( CTavokID idAlice ) {
			struct Versions_t
			{
				const char *m_pchClient;
				int m_iConnectToGlobalUser, m_iGetUser;
				const char *m_pchUser;
				int m_iBLoggedOn, m_iGetTavokID;
			};
			// Declared outside the loop because the call after it needs the interface of the last
			// row, the old version. The order of the rows matters: slot 1 is LogOn in TavokUser004
			// but BLoggedOn in TavokUser016.
			void *pUser = NULL;
			for ( Versions_t v : { Versions_t{ "TavokClient012", 2, 5, "TavokUser016", 1, 2 },
					  Versions_t{ "TavokClient006", 3, 6, "TavokUser004", 3, 6 } } )
			{
				void *pClient = CreateInterface( v.m_pchClient, NULL );
				// Each step needs the result of the one before: a pipe, then the user that is
				// shared through it, then the interface for both.
				auto hPipe = CallSlot< HTavokPipe >( pClient, 0 );
				auto hUser = CallSlot< HTavokUser >( pClient, v.m_iConnectToGlobalUser, hPipe );
				pUser = CallSlot< void * >( pClient, v.m_iGetUser, hUser, hPipe, v.m_pchUser );
				ASSERT_TRUE( pUser ) << v.m_pchUser;
				EXPECT_TRUE( CallSlot< bool >( pUser, v.m_iBLoggedOn ) );
				EXPECT_EQ( CallSlot< CTavokID >( pUser, v.m_iGetTavokID ), idAlice );
			}

			// The old version has LogOn, and its games call it.
			CallSlot< void >( pUser, 1, CTavokID( 77, k_EUniverseBeta, k_EAccountTypeIndividual ) );
		},
		m_idAlice );

	Settle();
	EXPECT_EQ( User().GetTavokID(), m_idAlice );
	// The game's attempt to log on as account 77 reached nobody: the service still counts one
	// logon, and the user interface has heard nothing.
	EXPECT_EQ( Service( "count ClientLogon" ), "1" );
	EXPECT_THAT( TakeIDs( m_ui ), IsEmpty() );
	// A new license still gets through, so the session is alive and not merely reported as such.
	Service( "licence alice 10" );
	m_ui.WaitFor< LicensesUpdated_t >();
}

TEST_F( UserLogon, NothingOfOneAccountReachesTheNext )
{
	Service( "account alice balance=500 limited=1" );
	Service( "minutes alice 480 30 10" );
	LogOn( "alice" );
	CClient game = m_ui.NewPipe( 480 );
	ASSERT_EQ( game.WaitForResult< OAuthTokenResult_t >( game.User().RequestOAuthTokenForApp( "read" ) ).m_eResult, k_EResultOK );
	ASSERT_TRUE( m_ui.WaitForResult< WebAuthTokenResult_t >( User().RequestWebAuthToken() ).m_bSuccess );
	User().SetTavok2FullASTicket( "alice", 6 );

	// One word for each value that is present, so an empty text means that nothing of the account
	// is left. The OAuth token and the ticket are asked for through the game's pipe, the others
	// through the user interface.
	auto DescribeValues = [&] {
		char rgchToken[100];
		uint32 cubToken = 0;
		int32 cMinutes = 0;
		bool bHasWallet = false;
		MoneyAmount_t amt;
		User().BGetWalletBalance( &bHasWallet, &amt );
		return Email( m_ui ) + ( amt.m_nAmount ? " wallet" : "" ) + ( User().BIsAccountLimited() ? " limited" : "" ) +
			( User().BGetAppMinutesPlayed( 480, &cMinutes, &cMinutes ) ? " minutes" : "" ) +
			( User().GetCurrentWebAuthToken( rgchToken, sizeof( rgchToken ) ) ? " web" : "" ) +
			( game.User().GetOAuthTokenForApp( rgchToken, sizeof( rgchToken ), &cubToken ) ? " oauth" : "" ) +
			( User().GetCurrentSessionToken() ? " session" : "" ) +
			( game.User().GetTavok2FullASTicket( rgchToken, sizeof( rgchToken ) ) ? " ticket" : "" );
	};

	// The service no longer repeats the values, so what is there has been kept.
	Service( "mute ClientAccountInfo 5456 5430 5528 5507 850" );
	m_ui.LogOff();
	LogOn( "alice" );
	EXPECT_EQ( DescribeValues(), "alice@example.org wallet limited minutes web oauth session ticket" );

	// Requests of Alice's game and of her user interface are answered when Bob is logged on.
	Service( "on ClientRequestOAuthTokenForApp silence" );
	Advance( 60 );
	TavokAPICall_t hLateCall = game.User().RequestOAuthTokenForApp( "write" );
	WaitForMessages( "ClientRequestOAuthTokenForApp", 2 );
	// Holds back the answer of the web service until "http-release", so that it arrives in Bob's
	// session.
	Service( "http /ITavokUserAuth/* hold=1" );
	TavokAPICall_t hLateWebCall = User().RequestWebAuthToken();
	WaitForService( "http-count /ITavokUserAuth/*", "2" );
	m_ui.LogOff();
	User().SetLoginInformation( "alice", "secret", false );
	// Alice is named but not logged on, so this message is held for her next logon. Bob's logon
	// must drop it instead of sending it in his name, which the count of 0 shows.
	User().AcknowledgeMessageByGID( "of Alice" );
	LogOn( "bob" );
	// The answer is addressed to the source that the second request carried. So it does reach the
	// waiting call of the game, although the account has changed meanwhile.
	Service( "send ClientRequestOAuthTokenForAppResponse 2=1 3=late target=" +
		Service( "field ClientRequestOAuthTokenForApp 1 source" ) );
	game.WaitForResult< OAuthTokenResult_t >( hLateCall );
	Service( "http-release" );
	auto webToken = m_ui.WaitForResult< WebAuthTokenResult_t >( hLateWebCall );
	// Both late calls come to an end, so nobody waits forever, but neither leaves a token behind.
	// The web request fails with an empty text.
	EXPECT_FALSE( webToken.m_bSuccess );
	EXPECT_STREQ( webToken.m_rgchToken, "" );
	EXPECT_EQ( DescribeValues(), "" );
	EXPECT_EQ( Service( "count ClientAckMessageByGID" ), "0" );

	// An address that is set between two accounts is meant for the second.
	m_ui.LogOff();
	User().SetEmail( "new@example.org" );
	LogOn( "alice" );
	// Alice's earlier values do not come back either: Bob's logon removed them from memory, and
	// the service no longer sends them.
	EXPECT_EQ( DescribeValues(), "new@example.org" );
}

TEST_F( UserRestart, RemembersTheLoginKeyInPlaceOfThePassword )
{
	Service( "account Gamer" );
	RunHostProcess( [] {
		CClient ui = CClient::Global();
		EXPECT_FALSE( ui.User().SetAccountNameForCachedCredentialLogin( "Gamer", false ) );
		ui.LogOn( "Gamer", "secret", true );
		ui.WaitFor< LogOnCredentialsChanged_t >();

		// From now on the service may know this key only, so it would also survive a crash.
		EXPECT_THAT( ReadWholeFile( BasePath( "config/config.vdf" ) ), HasSubstr( "\"88241ba72\"" ) );
	} );
	WaitForMessages( "ClientNewLoginKeyAccepted" );
	const std::string strKey = Service( "get Gamer login-key" );

	// The service hands out no further key, so the one that is sent below must have been read from
	// the file.
	Service( "mute ClientNewLoginKey" );
	CClient ui = CClient::Global();
	ASSERT_TRUE( ui.User().SetAccountNameForCachedCredentialLogin( "Gamer", false ) );
	ui.User().LogOn( false, ui.WaitFor< LoginInformationSet_t >().m_tavokID );
	ui.WaitFor< TavokServersConnected_t >();
	EXPECT_EQ( Service( "field ClientLogon 1 60.str@0" ), strKey );
	EXPECT_EQ( Service( "field ClientLogon 1 51" ), "absent" );

	// A damaged or empty new key must not cost the one that works.
	{
		CSpewCapture spew;
		Service( "send ClientNewLoginKey 1=9 2=\"another key\" cut=3" );
		Service( "send ClientNewLoginKey 1=9" );
		Settle();
	}
	// The break makes the client log on again by itself, with whatever key it now holds.
	Service( "drop" );
	AdvanceUntil( [&] { return ui.BHasCallback( TavokServersConnected_t::k_iCallback ); }, 600 );
	EXPECT_EQ( Service( "field ClientLogon -1 60.str@0" ), strKey );
	// Only the first key was ever confirmed. A confirmation of the damaged or the empty one would
	// tell the service that the client had stored it.
	EXPECT_EQ( Service( "count ClientNewLoginKeyAccepted" ), "1" );

	// Typing a password deletes the cached key.
	ui.LogOff();
	ui.User().SetLoginInformation( "Gamer", "secret", false );
	EXPECT_FALSE( ui.User().SetAccountNameForCachedCredentialLogin( "Gamer", false ) );
}

TEST_F( UserLogon, NamingTheAccountOfALiveSessionAgainKeepsItsLicenses )
{
	m_ui.LogOn( "alice", "secret", true );
	m_ui.WaitFor< LogOnCredentialsChanged_t >();
	m_ui.WaitFor< LicensesUpdated_t >();
	ASSERT_TRUE( User().SetAccountNameForCachedCredentialLogin( "alice", false ) );
	// A change of account throws the licenses away until a new list comes. Naming the same account
	// again must not count as such a change.
	OnUser( []( CUser &user ) { EXPECT_TRUE( user.GetLicenses().BLicensesComplete() ); } );
}

TEST_F( UserLogon, CachesAKeyOnlyIfAskedAndAllowedAndUsesOnlyAWholeOne )
{
	// Tells whether a key can be found again. It names "Gamer", delivers a key as the service
	// would, lets fnThen interfere, and moves on to another account so that nothing current can
	// stand in for the store. The lookup in capitals also shows that the case of the name does not
	// matter.
	auto BCachedAfter = [&]( bool bRemember, const std::function< void( CUser & ) > &fnThen ) {
		bool bCached = false;
		OnUser( [&]( CUser &user ) {
			user.SetLoginInformation( "Gamer", "secret", bRemember );
			user.OnNewLoginKey( "0123456789012345678" );
			fnThen( user );
			user.SetLoginInformation( "other", "", false );
			bCached = user.SetAccountNameForCachedCredentialLogin( "GAMER", false );
		} );
		return bCached;
	};
	EXPECT_TRUE( BCachedAfter( true, []( CUser & ) {} ) );
	EXPECT_FALSE( BCachedAfter( false, []( CUser & ) {} ) );
	EXPECT_FALSE( BCachedAfter( true, []( CUser &user ) { user.ClearAllLoginInformation(); } ) );
	// Writes plain text over the stored entry. It is not in the form in which the client keeps a
	// key, so it must be refused rather than used.
	EXPECT_FALSE( BCachedAfter( true, []( CUser &user ) {
		EXPECT_TRUE( user.GetConfigStore().SetBinaryWatermarked(
			k_EConfigStoreInstall, "Software\\Zorvo\\Tavok\\ConnectCache\\88241ba72", "01234567890123456789", 20 ) );
	} ) );

	OnUser( []( CUser &user ) {
		// This has to be the last case: the setting stays in force and would make the first one
		// fail as well.
		user.GetConfigStore().SetInt( k_EConfigStoreInstall, "Software\\Zorvo\\Tavok\\NoSavePersonalInfo", 1 );
	} );
	EXPECT_FALSE( BCachedAfter( true, []( CUser & ) {} ) );
}

TEST_F( UserLogon, TheNextPersonIsLetInWithoutAPasswordOnlyIfSomebodyAskedForThat )
{
	// Bob uses the same computer, and picks Alice's name.
	auto BLetIn = [&] {
		User().SetLoginInformation( "bob", "", false );
		return User().SetAccountNameForCachedCredentialLogin( "alice", false );
	};

	// The user interface first looks for a remembered logon. There is none, so Alice types her password.
	EXPECT_FALSE( User().SetAccountNameForCachedCredentialLogin( "alice", false ) );
	User().LogOnWithPassword( false, "alice", "secret" );
	m_ui.WaitFor< TavokServersConnected_t >();
	Settle();
	m_ui.LogOff();
	EXPECT_FALSE( BLetIn() );

	// She asks to be remembered, and later has that undone. Then her line breaks, and the service sends a new key.
	m_ui.LogOn( "alice", "secret", true );
	Settle();
	// Clears the key and the wish to remember while the session goes on. The key that is sent
	// after the reconnection must therefore not be stored.
	User().ClearAllLoginInformation();
	Service( "drop" );
	AdvanceUntil( [&] { return m_ui.BHasCallback( TavokServersConnected_t::k_iCallback ); }, 600 );
	Service( "send ClientNewLoginKey 1=9 2=\"another key\"" );
	Settle();
	m_ui.LogOff();
	EXPECT_FALSE( BLetIn() );
}

TEST_F( UserLogon, KeepsAnOldProtocolTicketOnlyIfItNamesTheAccount )
{
	LogOn( "alice" );
	m_ui.LogOff();
	// 994 random bytes and "ALICE" with its terminator make 1000 bytes. The name counts in either
	// case but must be complete: cut to 999 bytes the ticket lacks its terminator, and "al" is
	// shorter than the name.
	const std::string strEndsWithName = RandomBytes( 994 ) + std::string( "ALICE", 6 );
	const std::pair< std::string, bool > rgCases[] = { { strEndsWithName, true }, { strEndsWithName.substr( 0, 999 ), false },
		{ std::string( "al", 3 ), false } };
	for ( const auto &[strTicket, bKept] : rgCases )
	{
		OnUser( [&]( CUser &user ) { user.SaveTavok2Ticket( strTicket.data(), strTicket.size() ); } );
		EXPECT_EQ( User().SetAccountNameForCachedCredentialLogin( "alice", true ), bKept ) << strTicket.size();
		// The first round did leave a ticket, so the false of the later rounds shows that a
		// refused ticket does not leave the older one in its place.
		EXPECT_EQ( User().BExistsTavok2Ticket(), bKept );
	}

	std::string strApplied( 2000, '\0' );
	// The lookup of the first round applied its ticket to the user. The refused ones have changed
	// the store but not this copy, which is still the whole 1000 bytes.
	strApplied.resize( User().GetTavok2FullASTicket( strApplied.data(), strApplied.size() ) );
	EXPECT_EQ( strApplied, strEndsWithName );

	OnUser( [&]( CUser &user ) {
		user.GetConfigStore().SetInt( k_EConfigStoreInstall, "Software\\Zorvo\\Tavok\\NoSavePersonalInfo", 1 );
		user.SaveTavok2Ticket( strEndsWithName.data(), strEndsWithName.size() );
	} );
	EXPECT_FALSE( User().BExistsTavok2Ticket() );
}

TEST_F( UserLogon, HoldsMessagesUntilTheLogonAndSendsThemInOrder )
{
	User().AcknowledgeMessageByGID( "first" );
	OnUser( []( CUser &user ) { user.SetCurrentUIMode( 2 ); } );
	User().AcknowledgeMessageByGID( "second" );
	LogOn( "alice" );

	// 735 is ClientAckMessageByGID and 5597 is ClientCurrentUIMode. The first three are the held
	// messages in the order of the calls; the last one comes with the logon, which reports the
	// mode again.
	EXPECT_THAT( Service( "log" ), HasSubstr( "735 5597 735 5597" ) );
	EXPECT_EQ( Service( "field ClientAckMessageByGID 1 str@8" ), "second" );
	// The message has a 64-bit id and then, from byte 8 on, the text. An acknowledgement by text
	// carries the empty id.
	EXPECT_EQ( Service( "field ClientAckMessageByGID 1 u64@0" ), std::to_string( k_GIDNil ) );
	EXPECT_EQ( Service( "field ClientCurrentUIMode 1 1" ), "2" );

	// Whose logon it is shows only when the service accepts it.
	m_ui.LogOff();
	User().AcknowledgeMessageByGID( "third" );
	// A refused logon must neither send nor discard the held message. It goes out with Alice's
	// logon, as the third of its kind.
	m_ui.BeginLogOn( "bob", "wrong" );
	EXPECT_EQ( m_ui.WaitFor< TavokServerConnectFailure_t >().m_eResult, k_EResultInvalidPassword );
	LogOn( "alice" );
	EXPECT_EQ( Service( "field ClientAckMessageByGID 2 str@8" ), "third" );
}

TEST_F( UserLogon, TheEarlierChatDestinationTakesOverWhenThePrimaryOneGoes )
{
	using Seen_t = std::pair< bool, bool >;
	auto TakeSeen = []( CClient &client ) {
		std::vector< Seen_t > vecSeen;
		for ( auto callback : client.TakeAll< PrimaryChatDestinationSet_t >() )
			vecSeen.emplace_back( callback.m_bIsPrimary, callback.m_bWasPrimary );
		return vecSeen;
	};

	User().SetSelfAsPrimaryChatDestination();
	// Asking twice is no change: the list below has only one entry for both calls.
	User().SetSelfAsPrimaryChatDestination();
	CClient second = m_ui.NewPipe();
	second.User().SetSelfAsPrimaryChatDestination();
	EXPECT_FALSE( User().IsPrimaryChatDestination() );
	EXPECT_THAT( TakeSeen( second ), ElementsAre( Seen_t( true, false ) ) );

	second.Release();
	EXPECT_TRUE( User().IsPrimaryChatDestination() );
	// It became primary, lost the place to the second client, and got it back when that one was
	// released.
	EXPECT_THAT( TakeSeen( m_ui ), ElementsAre( Seen_t( true, false ), Seen_t( false, true ), Seen_t( true, false ) ) );

	// One that was primary twice is not the next one after its end.
	CClient third = m_ui.NewPipe();
	CClient fourth = m_ui.NewPipe();
	for ( CClient *pClient : { &third, &fourth, &third } )
		pClient->User().SetSelfAsPrimaryChatDestination();
	// The places were taken in the order m_ui, third, fourth, third. The release has to remove
	// both entries of the third client, or it would be chosen again when the fourth one goes.
	third.Release();
	EXPECT_TRUE( fourth.User().IsPrimaryChatDestination() );
	fourth.Release();
	EXPECT_TRUE( User().IsPrimaryChatDestination() );
}

TEST_F( UserLogon, FavoritesMergeByAddressAndUnsavedChangesOutliveAReloadButNotTheAccount )
{
	// The port within "address" is the query port, and the one for playing stands apart. Server 1
	// is in both sections, and "nowhere" is no address, so two entries are loaded.
	WriteWholeFile( HomePath( "config/serverbrowser.vdf" ), R"("Filters" {
		"Favorites" { "1" { "address" "0.0.0.1:27016" "connectionport" "27015" "lastplayed" "4000000000" }
			"2" { "address" "0.0.0.2:27016" } "3" { "address" "nowhere" } }
		"History" { "1" { "address" "0.0.0.1:27016" "lastplayed" "4000000001" } } })" );
	LogOn( "alice" );
	OnUser( []( CUser &user ) {
		CFavorites &favorites = user.GetFavorites();
		Favorite_t f;
		ASSERT_TRUE( favorites.GetFavoriteGame(
			0, &f.m_nAppID, &f.m_netadr.ip, &f.m_usConnectionPort, &f.m_netadr.port, &f.m_unFlags, &f.m_rtimeLastPlayed ) );
		// The two records of server 1 became one: both flags are set, which makes 3, and the later
		// of the two times is kept.
		EXPECT_EQ( std::tuple( f.m_usConnectionPort, f.m_netadr.port, f.m_unFlags, f.m_rtimeLastPlayed ),
			std::tuple( 27015, 27016, 3u, 4000000001u ) );

		EXPECT_EQ( favorites.AddFavoriteGame( 480, 3, 27015, 27016, k_EFavoriteFlagHistory, 5 ), 2 );
		// Without a query port nothing is added, and the result is 0.
		EXPECT_EQ( favorites.AddFavoriteGame( 480, 4, 27015, 0, k_EFavoriteFlagHistory, 5 ), 0 );
		// Server 1 loses only its favorite flag and stays in the list as history. Server 2 has no
		// other flag, so it disappears, and removing it again fails.
		EXPECT_TRUE( favorites.RemoveFavoriteGame( 0, 1, 0, 27016, k_EFavoriteFlagFavorite ) );
		EXPECT_TRUE( favorites.RemoveFavoriteGame( 0, 2, 0, 27016, k_EFavoriteFlagFavorite ) );
		EXPECT_FALSE( favorites.RemoveFavoriteGame( 0, 2, 0, 27016, k_EFavoriteFlagFavorite ) );
	} );
	auto vecChanges = m_ui.TakeAll< FavoriteServerChanged_t >();
	// One addition and two removals. The two calls that failed are not announced.
	ASSERT_EQ( vecChanges.size(), 3u );
	EXPECT_EQ(
		std::tuple( vecChanges[0].m_unIP, vecChanges[0].m_unQueryPort, vecChanges[0].m_bAdded ), std::tuple( 3u, 27016u, true ) );

	User().SetSelfAsPrimaryChatDestination();
	EXPECT_THAT( FavoriteIPs(), ElementsAre( 1, 3 ) );
	m_ui.LogOff();
	LogOn( "bob" );
	// Bob gets the list as the file has it. The removal of server 2 and the addition of server 3
	// went with Alice.
	EXPECT_THAT( FavoriteIPs(), ElementsAre( 1, 2 ) );
}

TEST_F( UserRestart, NoSecretReachesALogOrAFileThatOthersCanRead )
{
	// The mark makes each secret a text that occurs nowhere by chance, so a hit in a file can only
	// be a leak.
	Service( "account alice password=MARKpassword guard-code=MARKcode" );
	AddSetting( "@bMsgErrorDump", "1" );
	AddSetting( "log_files_always_flush", "1" );
	AddSetting( "developer", "1" );
	CSpewCapture spew;
	// Begins with the secrets that the test chooses itself. The login key, the web token and the
	// OAuth token join as the service hands them out.
	std::vector< std::string > vecSecrets = { "MARKpassword", "MARKcode", "MARKnewpassword", "MARKdepotkey", "MARKpasscode0123" };
	{
		// The inner block ends both clients before their files are read.
		CClient ui = CClient::Global();
		CClient game = ui.NewPipe( 480 );
		RunCommand( "log_ipc verbose 1" );
		RunCommand( "log_callbacks 1 9999" );
		game.Utils().SetAPIDebuggingActive( true, true );
		for ( int iGroup = 0; iGroup < k_cLogGroups; iGroup++ )
			ui.Utils().SetSpew( iGroup, 4, 4 );

		ui.User().Set2ndFactorAuthCode( "MARKcode", false );
		ui.LogOn( "alice", "MARKpassword", true );
		WaitForMessages( "ClientNewLoginKeyAccepted" );
		vecSecrets.push_back( Service( "get alice login-key" ) );

		ui.WaitForResult< WebAuthTokenResult_t >( ui.User().RequestWebAuthToken() );
		vecSecrets.push_back( StringFrom( ui, &IClientUser::GetCurrentWebAuthToken ) );
		// Makes sure that the recorded text is the real token. A search for a wrong or empty one
		// would prove nothing.
		EXPECT_EQ( vecSecrets.back(), Service( "web-token alice" ) );

		char rgchToken[100] = {};
		uint32 cubToken = 0;
		game.WaitForResult< OAuthTokenResult_t >( game.User().RequestOAuthTokenForApp( "read" ) );
		ASSERT_TRUE( game.User().GetOAuthTokenForApp( rgchToken, sizeof( rgchToken ), &cubToken ) );
		vecSecrets.push_back( rgchToken );

		ui.User().AckGuestPass( "MARKpasscode0123" );
		ui.User().ChangePassword( "MARKpassword", "MARKnewpassword" );
		EXPECT_EQ( ui.WaitFor< ChangePasswordResult_t >().m_eResult, k_EResultOK );
		OnUser( []( CUser &user ) {
			CUtlBuffer bufKey;
			bufKey.PutString( "MARKdepotkey" );
			user.SetDepotDecryptionKey( 481, bufKey );
		} );
		ui.LogOff();
	}

	namespace fs = std::filesystem;
	std::string strExposed = spew.Take();
	std::string strPrivate;
	// A file is private only if neither the group nor others may read it and it is not below
	// "/logs/". Logs count as exposed whatever their permissions are, and so does the captured
	// spew.
	for ( const fs::directory_entry &file : fs::recursive_directory_iterator( HomePath() ) )
	{
		bool bReadable = ( file.status().permissions() & ( fs::perms::group_read | fs::perms::others_read ) ) != fs::perms::none;
		if ( file.is_regular_file() )
			( bReadable || file.path().string().find( "/logs/" ) != std::string::npos ? strExposed : strPrivate ) +=
				ReadWholeFile( file.path() );
	}

	// The search does reach the traces and the stores.
	EXPECT_THAT( strExposed, HasSubstr( "SetLoginInformation" ) );
	EXPECT_THAT( strExposed, HasSubstr( "RecvMsgClientLogOnResponse" ) );
	EXPECT_THAT( strPrivate, HasSubstr( "ConnectCache" ) );

	// No secret stands anywhere as it is. In hexadecimal, which is how depot keys are stored, it stands only in private files.
	std::erase( strExposed, '\0' );
	for ( const std::string &strSecret : vecSecrets )
	{
		// The hexadecimal form is searched without regard to case, because its digits can be
		// written either way. It may stand in private files, so only the exposed text is searched
		// for it, while the plain secret is searched for in both.
		EXPECT_FALSE( Q_stristr( strExposed.c_str(), CStandIn::Data( strSecret ).c_str() ) ) << strSecret;
		EXPECT_EQ( ( strExposed + strPrivate ).find( strSecret ), std::string::npos ) << strSecret;
	}
}

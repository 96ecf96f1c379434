/*
 * Runs license lists through a real client and checks what the user interface hears, what is
 * stored and which account flags follow. A scripted service plays the other side: Service()
 * registers packages, mutes the automatic list and sends lists made by hand. The fixture turns the
 * waiting callbacks into one short text, so a test compares a whole announcement at once. Packages
 * have to be registered and the automatic list muted before the logon, or lists that the test did
 * not write would mix with its own.
 */
#include "common/settings/deployment.h"
#include "tests/clientdll/user/userworld.h"

namespace
{
class UserLicenses : public CUserWorld
{
protected:
	// What the user interface is told about licenses, up to now: "updated 0 10".
	std::string TakeNews()
	{
		// Settling first gives an empty result its meaning: nothing was announced, rather than
		// nothing yet.
		Settle();
		std::string strNews;
		// One word for each callback, so a list that is announced twice reads "updatedupdated" and
		// fails the comparison.
		for ( [[maybe_unused]] auto updated : m_ui.TakeAll< LicensesUpdated_t >() )
			strNews += "updated";
		for ( auto changed : m_ui.TakeAll< LicenseChanged_t >() )
			strNews += ' ' + std::to_string( changed.m_unPackageID );
		return strNews;
	}

	// The same, after waiting for the announcement, which may need info from the service first.
	std::string WaitForNews()
	{
		// This only looks for the callback and leaves it queued, for TakeNews to take.
		WaitUntil( [&] { return m_ui.BHasCallback( LicensesUpdated_t::k_iCallback ); }, "the licenses" );
		return TakeNews();
	}

	void LogOnWithoutLicenses()
	{
		Service( "package 10" );
		Service( "package 20" );
		Service( "mute ClientLicenseList" );
		LogOn( "alice" );
	}
};
}  // namespace

TEST_F( UserLicenses, AnnouncesExactlyThePackagesThatChanged )
{
	LogOnWithoutLicenses();
	// The lists arrive as 20, 0, 10, but the changes are announced in ascending order.
	Service( "send ClientLicenseList 1=1 2={ 1=20 } 2={ 1=0 } 2={ 1=10 5=7 }" );
	EXPECT_EQ( WaitForNews(), "updated 0 10 20" );

	// The same licenses in another order, one of them twice, are no change. The stored list is not
	// even replaced: index 0 is still 20, the first entry of the list before.
	Service( "send ClientLicenseList 1=1 2={ 1=10 5=7 } 2={ 1=20 } 2={ 1=0 } 2={ 1=0 }" );
	EXPECT_EQ( TakeNews(), "" );
	EXPECT_EQ( Billing().GetLicensePackageID( 0 ), 20u );

	// Only field 5 of package 10 differs, 7 against 8, so only 10 is named.
	Service( "send ClientLicenseList 1=1 2={ 1=10 5=8 } 2={ 1=20 } 2={ 1=0 }" );
	EXPECT_EQ( WaitForNews(), "updated 10" );

	{
		CSpewCapture spew;
		// Neither a list that is cut short nor one whose outer field 1 is not 1 may touch the
		// stored licenses. All three remain, and package 10 still has its 8, because the next list
		// repeats that value and announces only the loss of 20.
		Service( "send ClientLicenseList 1=1 2={ 1=0 } 2={ 1=10 5=9 } cut=1" );
		Service( "send ClientLicenseList 1=2 2={ 1=0 }" );
		EXPECT_EQ( TakeNews(), "" );
	}
	EXPECT_EQ( Billing().GetNumLicenses(), 3u );

	Service( "send ClientLicenseList 1=1 2={ 1=0 } 2={ 1=10 5=8 }" );
	EXPECT_EQ( WaitForNews(), "updated 20" );

	// The first list after a logon is announced although it is the stored one.
	m_ui.LogOff();
	LogOn( "alice" );
	Service( "send ClientLicenseList 1=1 2={ 1=0 } 2={ 1=10 5=8 }" );
	EXPECT_EQ( WaitForNews(), "updated" );
}

TEST_F( UserLicenses, AChangeThatWasNeverAnnouncedIsNotAnnouncedToAnotherAccount )
{
	LogOnWithoutLicenses();
	Service( "send ClientLicenseList 1=1 2={ 1=10 }" );  // a list without the base package is incomplete
	EXPECT_EQ( TakeNews(), "" );
	m_ui.LogOff();

	LogOn( "bob" );
	Service( "send ClientLicenseList 1=1 2={ 1=0 } 2={ 1=20 }" );
	EXPECT_EQ( WaitForNews(), "updated 0 20" );
}

TEST_F( UserLicenses, EveryFieldSurvivesTheStore )
{
	LogOnWithoutLicenses();
	Service( R"(send ClientLicenseList 1=1 2={ 1=10 2=u32:4000000000 3=u32:1800000000 4=600 5=45 6=2 7=64 8="DEU" 9=2 10=7 })" );
	Settle();
	m_ui.LogOff();
	// Bob's logon in between empties the licenses in memory, so Alice's can only come back from
	// the store.
	LogOn( "bob" );
	EXPECT_EQ( Billing().GetNumLicenses(), 0u );
	m_ui.LogOff();
	LogOn( "alice" );

	uint32 rgun[6] = {};
	EPaymentMethod eMethod = {};
	char rgchCountry[3] = {};
	auto BGetInfo = [&]( uint32 i ) {
		return Billing().GetLicenseInfo( i, &rgun[0], &rgun[1], &rgun[2], &rgun[3], &eMethod, &rgun[4], &rgun[5], rgchCountry );
	};
	ASSERT_TRUE( BGetInfo( 0 ) );
	EXPECT_THAT( rgun, ElementsAre( 4000000000, 1800000000, 600, 45, 64, 7 ) );
	EXPECT_EQ( eMethod, 2 );
	// The service sent three letters, but the buffer has room for two and the terminator.
	EXPECT_STREQ( rgchCountry, "DE" );
	OnUser( []( CUser &user ) { EXPECT_EQ( user.GetLicenses().GetLicense( 0 ).m_eLicenseType, 2 ); } );

	// With one license, index 1 is the first one out of range. GetLicenseInfo just fails, while
	// GetLicensePackageID also reports the broken condition.
	EXPECT_FALSE( BGetInfo( 1 ) );
	CSpewCapture spew;
	EXPECT_EQ( Billing().GetLicensePackageID( 1 ), k_uPackageIdInvalid );
	EXPECT_THAT( spew.Take(), HasSubstr( "nLicenseIndex < static_cast<uint32>( m_vecLicenses.Count() )" ) );
}

TEST_F( UserLicenses, OnlyActiveLicensesMarkACyberCafeOrAnAcademicAccount )
{
	const std::string strCafe = g_PackageIDCyberCafe.GetString();
	Service( "package " + strCafe );
	Service( "package 900004" );
	LogOnWithoutLicenses();

	const std::tuple< std::string, bool, bool > rgCases[] = {
		{ "1=" + strCafe, true, false },
		{ "1=" + strCafe + " 7=8", false, false },              // flagged as expired
		{ "1=" + strCafe + " 3=u32:1000000", false, false },    // has run out
		{ "1=" + strCafe + " 3=u32:4000000000", true, false },  // has not
		{ "1=900004", false, true },
	};
	for ( const auto &[strLicense, bCafe, bAcademic] : rgCases )
	{
		Service( "send ClientLicenseList 1=1 2={ 1=0 } 2={ " + strLicense + " }" );
		// The news is taken and dropped. If it stayed queued, the wait of the next round would end
		// at once, before its list had arrived.
		WaitForNews();
		EXPECT_EQ( std::pair( User().BIsCyberCafe(), User().BIsAcademicAccount() ), std::pair( bCafe, bAcademic ) ) << strLicense;
	}

	// The list holds only package 0, so here the command line alone makes the cyber cafe.
	SetCommandLine( "-tcp -cybercafe" );
	Service( "send ClientLicenseList 1=1 2={ 1=0 }" );
	WaitForNews();
	EXPECT_TRUE( User().BIsCyberCafe() );
}

TEST_F( UserLicenses, ACyberCafesAccountLeavesNothingToTheNext )
{
	Service( "package " + std::string( g_PackageIDCyberCafe.GetString() ) );
	Service( "package 900004" );
	LogOnWithoutLicenses();
	Service(
		"send ClientLicenseList 1=1 2={ 1=0 } 2={ 1=900004 } 2={ 1=" + std::string( g_PackageIDCyberCafe.GetString() ) + " }" );
	WaitForNews();
	// Both marks have to be set here, or their absence under Bob would prove nothing.
	ASSERT_TRUE( User().BIsCyberCafe() && User().BIsAcademicAccount() );

	// The licenses of the next account have not come yet.
	m_ui.LogOff();
	LogOn( "bob" );
	EXPECT_FALSE( User().BIsCyberCafe() || User().BIsAcademicAccount() );
}

TEST_F( UserLicenses, AnAnonymousUserGrantsItselfTheAnonymousPackage )
{
	m_ui.LogOnAnonymously();
	EXPECT_EQ( WaitForNews(), std::string( "updated " ) + g_PackageIDAnonymous.GetString() );
	EXPECT_EQ( Billing().GetNumLicenses(), 1u );
	EXPECT_EQ( Service( "count ClientCurrentUIMode" ), "0" );
}

TEST_F( UserLicenses, EveryAnonymousLogonIsAnnouncedEvenWithinOneSecond )
{
	// With a fixed clock the licenses of both logons are dated alike, so a comparison with the
	// stored one finds no difference. The second logon must be announced all the same.
	Service( "amend ClientLogOnResponse 5=u32:1700000000" );  // the service's clock, which dates the license
	for ( int iLogon = 0; iLogon < 2; iLogon++ )
	{
		m_ui.LogOnAnonymously();
		m_ui.WaitFor< LicensesUpdated_t >();
		m_ui.LogOff();
	}
}

TEST_F( UserLicenses, CancellingNeedsALogon )
{
	EXPECT_FALSE( Billing().CancelLicense( 10, 3 ) );
	LogOn( "alice" );
	EXPECT_TRUE( Billing().CancelLicense( 10, 3 ) );
	WaitForMessages( "ClientCancelLicense" );
	// Two little-endian 32-bit numbers: 0a000000 is the package 10, 03000000 the second argument
	// 3.
	EXPECT_EQ( Service( "bytes ClientCancelLicense 0" ), "0a00000003000000" );
}

// Calls every method of interfaces.tbl that crosses a pipe, in a real engine, on a logged-on user of each kind that serves it.
// A new row of that table is called here without further work.

#include "common/ipc/interfacemap.trace.h"
#include "interfaces/remoted.h"
#include "public/callbacks/billing.h"
#include "recording/all.h"
#include "tests/fixture/world.h"
#include "tests/support/matchers.h"
#include "tests/support/spewcapture.h"
#include "iclient_objects.pb.h"

#include <filesystem>
#include <optional>

namespace
{
constexpr AppId_t k_nSampleGame = 10;

// 0: numbers and ids are 0, strings and buffers are empty. 1: numbers are 1, an app id names the user's game, a user id
// names a friend, and strings hold a word.
int s_nSample;
CTavokID s_tavokIDFriend;

AppId_t SampleAppID()
{
	return s_nSample ? k_nSampleGame : 0;
}

template < class T >
T Sample()
{
	if constexpr ( std::is_same_v< T, const char * > )
		return s_nSample ? "sample" : "";
	else if constexpr ( std::is_same_v< T, CTavokID > )
		return s_nSample ? s_tavokIDFriend : CTavokID();
	else if constexpr ( std::is_same_v< T, CGameID > )
		return CGameID::FromAppID( SampleAppID() );
	else if constexpr ( std::is_same_v< T, const ClientAppInfo * > )
		return &ClientAppInfo::default_instance();
	else if constexpr ( std::is_pointer_v< T > )
	{
		alignas( 8 ) static char s_rgchRoom[256];
		return static_cast< T >( memset( s_rgchRoom, 0, sizeof( s_rgchRoom ) ) );
	}
	else if constexpr ( std::is_class_v< T > )
		return T{};
	else
		return T( s_nSample );
}

#define DEFINE_GETTER( nID, Interface, User, Object )                                                                            \
	Interface &Get##Interface( const CClient &client )                                                                           \
	{                                                                                                                            \
		return client.Get( &IClientEngine::Get##Interface );                                                                     \
	}
FOR_EACH_USER_INTERFACE( DEFINE_GETTER )

IClientUtils &GetIClientUtils( const CClient &client )
{
	return client.Utils();
}

struct Method_t
{
	const char *m_pchName;
	void ( *m_pfnCall )( const CClient & );
};

struct Interface_t
{
	std::string m_strKindOfUser;
	std::vector< Method_t > m_vecMethods;
};

#define METHOD( Interface, Name, Arguments )                                                                                     \
	{ #Interface "::" #Name, []( const CClient &client ) { Get##Interface( client ).Name Arguments; } },
#define INTERFACE( nID, Interface, User, Object ) { #User, { FOR_EACH_METHOD_OF_##Interface( METHOD ) } },
const Interface_t k_rgInterfaces[] = { FOR_EACH_REMOTED_INTERFACE( INTERFACE ) };

CClient LogOnAs( EAccountType eType )
{
	CClient host = CClient::Local( eType );
	host.Utils().SetOfflineMode( false );
	if ( eType == k_EAccountTypeIndividual )
	{
		host.LogOn( "alice" );
		host.WaitFor< LicensesUpdated_t >();
		return host;
	}

	if ( eType == k_EAccountTypeContentServer )
	{
		GetIClientContentServer( host ).LogOn( 12345 );
	}
	else
	{
		EXPECT_TRUE( GetIClientGameServer( host ).InitGameServer( 0, 27015, 0, 0, k_nSampleGame, "1.0" ) );
		GetIClientGameServer( host ).LogOnAnonymous();
	}
	host.WaitFor< TavokServersConnected_t >();
	return host;
}

// A logged-on user of one kind, and a pipe to it that belongs to the game.
class CSession
{
public:
	explicit CSession( EAccountType eType ) : m_eType( eType ) {}

	bool BLoggedOn() const
	{
		if ( m_eType == k_EAccountTypeIndividual )
			return m_host.User().BLoggedOn();
		if ( m_eType == k_EAccountTypeContentServer )
			return GetIClientContentServer( m_host ).BLoggedOn();
		return GetIClientGameServer( m_host ).BLoggedOn();
	}

	const CClient &Game() const { return m_game; }

private:
	EAccountType m_eType;
	CClient m_host = LogOnAs( m_eType );
	CClient m_game = m_host.NewPipe( k_nSampleGame );
};

class EveryMethod : public testing::TestWithParam< int >, public CWorld
{
protected:
	EveryMethod()
	{
		Service( "app 10 ufs={ quota=1000000 maxnumfiles=100 }" );
		Service( "package 10 apps={ 10 }" );
		Service( "account alice" );
		Service( "licence alice 10" );
		s_tavokIDFriend = CTavokID( std::stoull( Service( "account bob" ) ) );
		Service( "friends alice bob" );
		s_nSample = GetParam();
	}

	// Returns the number of methods. Only a dispatcher writes a call into the trace, so the trace proves that one served it.
	int CallMethodsOf( const std::string &strKindOfUser, EAccountType eType )
	{
		int cMethods = 0;
		for ( const Interface_t &each : k_rgInterfaces )
		{
			if ( each.m_strKindOfUser != strKindOfUser )
				continue;

			std::optional< CSession > session;
			for ( const Method_t &method : each.m_vecMethods )
			{
				// Some methods end the session. The next one gets a new user.
				if ( !session || !session->BLoggedOn() )
					session.emplace( eType );

				m_spew.Take();
				method.m_pfnCall( session->Game() );
				const std::string strSpew = m_spew.Take();
				EXPECT_THAT( strSpew, testing::HasSubstr( std::string( "> " ) + method.m_pchName + "(" ) );
				cMethods++;
			}
		}
		return cMethods;
	}

	CSpewCapture m_spew;  // the trace, and the assertions by which components report senseless arguments
};
}  // namespace

TEST_P( EveryMethod, IsServedAndReturns )
{
	CClient keepsTheEngine = CClient::Local( k_EAccountTypeContentServer );
	std::filesystem::create_directories( BasePath( "logs" ) );
	SetIPCLogging( "Test", "1", BasePath().c_str(), true );

	int cMethods = CallMethodsOf( "CUser", k_EAccountTypeIndividual );
	cMethods += CallMethodsOf( "CGameServer", k_EAccountTypeAnonGameServer );
	cMethods += CallMethodsOf( "CContentServer", k_EAccountTypeContentServer );
	cMethods += CallMethodsOf( "any", k_EAccountTypeIndividual );
	CallMethodsOf( "any", k_EAccountTypeAnonGameServer );
	CallMethodsOf( "any", k_EAccountTypeContentServer );
	cMethods += CallMethodsOf( "none", k_EAccountTypeIndividual );
	EXPECT_EQ( cMethods, 901 );
	StopIPCLogging();
}

INSTANTIATE_TEST_SUITE_P( Arguments, EveryMethod, testing::Values( 0, 1 ) );

#pragma once

// The ids of accounts and of games. Each is a 64-bit number and nothing more: copied freely, a key of maps, and
// sent as it lies in memory.
//
// Games include this header. The methods without a body here are only for the library: common/ids/tavokid.cpp has them.

#include "public/tavoktypes.h"

#include <compare>

// The instance of a user's ordinary logon, and the highest that a user can have.
constexpr uint32 k_unTavokUserDefaultInstance = 1;
constexpr uint32 k_unTavokUserMaxInstance = 4;

// The instance of a chat id says what kind of room it is.
enum EChatInstanceFlags : uint32
{
	k_EChatInstanceFlagClan = 0x80000,
	k_EChatInstanceFlagLobby = 0x40000,
	k_EChatInstanceFlagMatchmakingLobby = 0x20000,
};

#pragma pack( push, 1 )  // it stands at odd offsets of message headers

// A user, game server, clan, chat room or lobby. From the top: 8 bits of universe, 4 of account type, 20 of
// instance and 32 of account id. What is too wide for its field loses its high bits.
class CTavokID
{
public:
	constexpr CTavokID() = default;  // all 0, which is not valid
	explicit constexpr CTavokID( uint64 ulTavokID ) : m_ulTavokID( ulTavokID ) {}
	constexpr CTavokID( uint32 unAccountID, uint32 unInstance, EUniverse eUniverse, EAccountType eType )
		: m_ulTavokID( uint64( uint8( eUniverse ) ) << k_iUniverseBit | uint64( eType & k_unTypeMask ) << k_iTypeBit |
			  uint64( unInstance & k_unInstanceMask ) << k_iInstanceBit | unAccountID )
	{}

	// With the usual instance: 0 for a clan, else 1.
	constexpr CTavokID( uint32 unAccountID, EUniverse eUniverse, EAccountType eType )
		: CTavokID( unAccountID, eType == k_EAccountTypeClan ? 0 : k_unTavokUserDefaultInstance, eUniverse, eType )
	{}

	constexpr uint64 ToUint64() const { return m_ulTavokID; }
	constexpr bool operator==( const CTavokID &other ) const { return ToUint64() == other.ToUint64(); }
	constexpr auto operator<=>( const CTavokID &other ) const { return ToUint64() <=> other.ToUint64(); }

	constexpr uint32 GetAccountID() const { return uint32( m_ulTavokID ); }
	constexpr uint32 GetUnAccountInstance() const { return m_ulTavokID >> k_iInstanceBit & k_unInstanceMask; }
	constexpr EAccountType GetEAccountType() const { return EAccountType( m_ulTavokID >> k_iTypeBit & k_unTypeMask ); }
	constexpr EUniverse GetEUniverse() const { return EUniverse( m_ulTavokID >> k_iUniverseBit ); }

	void SetAccountID( uint32 unAccountID ) { SetField( 0, 0xFFFFFFFF, unAccountID ); }
	void SetAccountInstance( uint32 unInstance ) { SetField( k_iInstanceBit, k_unInstanceMask, unInstance ); }
	void SetEAccountType( EAccountType eType ) { SetField( k_iTypeBit, k_unTypeMask, eType ); }
	void SetEUniverse( EUniverse eUniverse ) { SetField( k_iUniverseBit, 0xFF, eUniverse ); }

	bool BIndividualAccount() const { return BIs( k_EAccountTypeIndividual ) || BIs( k_EAccountTypeConsoleUser ); }
	bool BPersistentGameServerAccount() const { return BIs( k_EAccountTypeGameServer ); }
	bool BAnonAccount() const { return BIs( k_EAccountTypeAnonUser ) || BIs( k_EAccountTypeAnonGameServer ); }
	bool BClanAccount() const { return BIs( k_EAccountTypeClan ); }
	bool BChatAccount() const { return BIs( k_EAccountTypeChat ); }
	bool BLobby() const { return BChatAccount() && ( GetUnAccountInstance() & k_EChatInstanceFlagLobby ); }

	// An anonymous account to which no server has given a number yet.
	bool BBlankAnonAccount() const { return BAnonAccount() && GetAccountID() == 0 && GetUnAccountInstance() == 0; }

	// Whether the fields can belong together.
	constexpr bool IsValid() const
	{
		if ( GetEUniverse() == k_EUniverseInvalid || GetEUniverse() >= k_EUniverseMax )
			return false;

		switch ( GetEAccountType() )
		{
		case k_EAccountTypeInvalid:
			return false;
		case k_EAccountTypeIndividual:
			return GetAccountID() != 0 && GetUnAccountInstance() <= k_unTavokUserMaxInstance;
		case k_EAccountTypeClan:
			return GetAccountID() != 0 && GetUnAccountInstance() == 0;
		case k_EAccountTypeGameServer:
			return GetAccountID() != 0;
		default:
			return GetEAccountType() < k_EAccountTypeMax;
		}
	}

	// Whether a session may log on under this id; anonymous accounts and content servers need no number for that.
	bool BValidExternalTavokID() const
	{
		if ( BIs( k_EAccountTypePending ) )
			return false;
		return BAnonAccount() || BIs( k_EAccountTypeContentServer ) || GetAccountID() != 0 || GetUnAccountInstance() != 0;
	}

	// "[U:1:12345]": a letter for the type, the universe, the account id and, where it matters, the instance.
	// The text lasts until the thread has formatted four more account ids.
	const char *FormatText() const;
	static const char *FormatText( uint64 ulTavokID ) { return CTavokID( ulTavokID ).FormatText(); }

	// Reads that form, with or without brackets, letter and universe; only an anonymous game server's instance is
	// read. Any other text, the letters M, P, I and a included, gives user 0 of the default universe.
	void SetFromString( const char *pchText, EUniverse eDefaultUniverse );
	static CTavokID FromString( const char *pchText, EUniverse eDefaultUniverse );

	// Reads the older form of a user, "TAVOK_0:1:4". False, and the id as it was, for any other text.
	bool SetFromTavok2String( const char *pchTavok2ID, EUniverse eUniverse );

	// Between a clan and its chat room. An id of another kind is reported, and converted all the same.
	static CTavokID ChatIDFromClanID( const CTavokID &tavokIDClan );
	static CTavokID ClanIDFromChatID( const CTavokID &tavokIDChat );

	// The same, but an id that already has the wanted type stays as it is.
	static CTavokID MakeClanChatID( const CTavokID &tavokID );
	static CTavokID MakeClanID( const CTavokID &tavokID );

private:
	static constexpr int k_iInstanceBit = 32;
	static constexpr int k_iTypeBit = 52;
	static constexpr int k_iUniverseBit = 56;
	static constexpr uint32 k_unInstanceMask = 0xFFFFF;
	static constexpr uint32 k_unTypeMask = 0xF;

	bool BIs( EAccountType eType ) const { return GetEAccountType() == eType; }
	void SetField( int iFirstBit, uint64 ulMask, uint32 unValue )
	{
		m_ulTavokID = ( m_ulTavokID & ~( ulMask << iFirstBit ) ) | ( unValue & ulMask ) << iFirstBit;
	}

	uint64 m_ulTavokID = 0;
};

#pragma pack( pop )

enum EGameIDType : uint8
{
	k_EGameIDTypeApp = 0,
	k_EGameIDTypeMod = 1,
	k_EGameIDTypeShortcut = 2,
	k_EGameIDTypeP2P = 3,
};

// An app, a mod of one, or a game that the service does not know. From the top: 32 bits of mod id, 8 of type and
// 24 of app id; so an app's game id is the same number as its app id.
class CGameID
{
public:
	constexpr CGameID() = default;  // app 0, which is not valid
	explicit constexpr CGameID( uint64 ulGameID ) : m_ulGameID( ulGameID ) {}
	constexpr CGameID( AppId_t nAppID, EGameIDType eType, uint32 unModID )
		: m_ulGameID( uint64( unModID ) << k_iModBit | uint64( eType ) << k_iTypeBit | ( nAppID & k_unAppIDMask ) )
	{}
	static constexpr CGameID FromAppID( AppId_t nAppID ) { return CGameID( nAppID, k_EGameIDTypeApp, 0 ); }

	constexpr uint64 ToUint64() const { return m_ulGameID; }
	constexpr auto operator<=>( const CGameID & ) const = default;

	constexpr AppId_t AppID() const { return m_ulGameID & k_unAppIDMask; }
	constexpr EGameIDType GetType() const { return EGameIDType( uint8( m_ulGameID >> k_iTypeBit ) ); }
	constexpr uint32 ModID() const { return m_ulGameID >> k_iModBit; }

	// Whether the fields can belong together. An unknown type is reported.
	bool IsValid() const;

	// The number in decimal. The text lasts until the thread has formatted four more game ids.
	const char *FormatText() const;
	static const char *FormatText( uint64 ulGameID ) { return CGameID( ulGameID ).FormatText(); }

	// 0 for a text that is no number; 0 and a report for an unknown type.
	void SetFromString( const char *pchText );

private:
	static constexpr int k_iTypeBit = 24;
	static constexpr int k_iModBit = 32;
	static constexpr uint32 k_unAppIDMask = 0xFFFFFF;

	uint64 m_ulGameID = 0;
};

static_assert( sizeof( CTavokID ) == 8 && alignof( CTavokID ) == 1 );
static_assert( sizeof( CGameID ) == 8 );

#pragma once

// The ids of accounts (CTavokID) and of games (CGameID). Both are 64-bit numbers with methods. They can be copied, used as keys
// of maps, and sent as they are in memory.
//
// Games include this header. The methods without a body here are only for the library: common/ids/tavokid.cpp has them.

#include "public/tavoktypes.h"

#include <compare>

// The instance of a normal user logon, and the highest instance of a user.
constexpr uint32 k_unTavokUserDefaultInstance = 1;
constexpr uint32 k_unTavokUserMaxInstance = 4;

// The instance of a chat id contains flags for the kind of room.
enum EChatInstanceFlags : uint32
{
	k_EChatInstanceFlagClan = 0x80000,
	k_EChatInstanceFlagLobby = 0x40000,
	k_EChatInstanceFlagMatchmakingLobby = 0x20000,
};

#pragma pack( push, 1 )  // message headers contain it at odd offsets

// The id of a user, game server, clan, chat room or lobby. From the highest bit, it consists of universe (8 bits), account type
// (4), instance (20) and account id (32). A value that is too large for its field loses its upper bits.
class CTavokID
{
public:
	constexpr CTavokID() = default;  // 0, which is not a valid id
	explicit constexpr CTavokID( uint64 ulTavokID ) : m_ulTavokID( ulTavokID ) {}
	constexpr CTavokID( uint32 unAccountID, uint32 unInstance, EUniverse eUniverse, EAccountType eType )
		: m_ulTavokID( uint64( uint8( eUniverse ) ) << k_iUniverseBit | uint64( eType & k_unTypeMask ) << k_iTypeBit |
			  uint64( unInstance & k_unInstanceMask ) << k_iInstanceBit | unAccountID )
	{}

	// Uses the default instance: 0 for a clan, else 1.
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
	bool BGameServerAccount() const { return BPersistentGameServerAccount() || BIs( k_EAccountTypeAnonGameServer ); }
	bool BAnonAccount() const { return BIs( k_EAccountTypeAnonUser ) || BIs( k_EAccountTypeAnonGameServer ); }
	bool BClanAccount() const { return BIs( k_EAccountTypeClan ); }
	bool BChatAccount() const { return BIs( k_EAccountTypeChat ); }
	bool BLobby() const { return BChatAccount() && ( GetUnAccountInstance() & k_EChatInstanceFlagLobby ); }

	// An anonymous account to which no server has given a number yet.
	bool BBlankAnonAccount() const { return BAnonAccount() && GetAccountID() == 0 && GetUnAccountInstance() == 0; }

	// Whether the combination of fields is possible.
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

	// Whether a session may log on with this id. Anonymous accounts and content servers may do so without an account id.
	bool BValidExternalTavokID() const
	{
		if ( BIs( k_EAccountTypePending ) )
			return false;
		return BAnonAccount() || BIs( k_EAccountTypeContentServer ) || GetAccountID() != 0 || GetUnAccountInstance() != 0;
	}

	// Returns "[U:1:12345]": a letter for the type, the universe, the account id and, for some types, the instance. The string is
	// valid until the thread has formatted four more account ids.
	const char *FormatText() const;
	static const char *FormatText( uint64 ulTavokID ) { return CTavokID( ulTavokID ).FormatText(); }

	// Reads the form of FormatText. Brackets, letter and universe may be missing. The instance is read only for anonymous game
	// servers. Any other text gives user 0 of the default universe, and so do the type letters M, P, I and a.
	void SetFromString( const char *pchText, EUniverse eDefaultUniverse );
	static CTavokID FromString( const char *pchText, EUniverse eDefaultUniverse );

	// Reads the older form of a user id, "TAVOK_0:1:4". For any other text, returns false and leaves the id as it is.
	bool SetFromTavok2String( const char *pchTavok2ID, EUniverse eUniverse );

	// Convert between a clan and its chat room. An id of another type is converted too, but asserts.
	static CTavokID ChatIDFromClanID( const CTavokID &tavokIDClan );
	static CTavokID ClanIDFromChatID( const CTavokID &tavokIDChat );

	// Like those above, but an id that already has the right type is returned unchanged.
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

// The id of an app, of a mod, or of a game that the service does not know. From the highest bit, it consists of mod id (32 bits),
// type (8) and app id (24). So the game id of an app is the same number as its app id.
class CGameID
{
public:
	constexpr CGameID() = default;  // app 0, which is not a valid id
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

	// Whether the combination of fields is possible. Asserts if the type is unknown.
	bool IsValid() const;

	// Returns the number in decimal. The string is valid until the thread has formatted four more game ids.
	const char *FormatText() const;
	static const char *FormatText( uint64 ulGameID ) { return CGameID( ulGameID ).FormatText(); }

	// Reads a decimal number. If the text is not a number, the id becomes 0. If its type is unknown, this also asserts.
	void SetFromString( const char *pchText );

private:
	static constexpr int k_iTypeBit = 24;
	static constexpr int k_iModBit = 32;
	static constexpr uint32 k_unAppIDMask = 0xFFFFFF;

	uint64 m_ulGameID = 0;
};

static_assert( sizeof( CTavokID ) == 8 && alignof( CTavokID ) == 1 );
static_assert( sizeof( CGameID ) == 8 );

#include "public/tavokid.h"

#include "core0/dbg.h"
#include "core0/strtools.h"

#include <algorithm>
#include <stdio.h>
#include <string_view>

namespace
{
// Buffers that are used in turn, so that one log line can contain several ids.
template < int cubText >
class CTextRotation
{
public:
	const char *Format( const char *pchFormat, ... ) PRINTF_FORMAT( 2, 3 )
	{
		char *pchText = m_rgrgchText[m_iNext++ % k_cTexts];
		va_list args;
		va_start( args, pchFormat );
		Q_vsnprintf( pchText, cubText, pchFormat, args );
		va_end( args );
		return pchText;
	}

private:
	static constexpr uint k_cTexts = 4;

	char m_rgrgchText[k_cTexts][cubText] = {};
	uint m_iNext = 0;
};

constinit thread_local CTextRotation< 37 > t_tavokIDTexts;
constinit thread_local CTextRotation< 21 > t_gameIDTexts;

// The account types and their letters.
struct TypeLetter_t
{
	char m_chLetter;
	EAccountType m_eType;
	uint32 m_unInstance;
};

constexpr TypeLetter_t k_rgLettersRead[] = {
	{ 'U', k_EAccountTypeIndividual, k_unTavokUserDefaultInstance },
	{ 'G', k_EAccountTypeGameServer, 1 },
	{ 'A', k_EAccountTypeAnonGameServer, 1 },
	{ 'C', k_EAccountTypeContentServer, 1 },
	{ 'g', k_EAccountTypeClan, 0 },
	{ 'c', k_EAccountTypeChat, k_EChatInstanceFlagClan },
	{ 'L', k_EAccountTypeChat, k_EChatInstanceFlagLobby },
	{ 'T', k_EAccountTypeChat, 0 },
	{ 'i', k_EAccountTypeInvalid, 1 },
};

char LetterOf( const CTavokID &tavokID )
{
	constexpr char k_rgchLetterByType[] = "IUMGAPCgTiaiiiii";

	if ( tavokID.BChatAccount() && ( tavokID.GetUnAccountInstance() & k_EChatInstanceFlagClan ) )
		return 'c';
	return tavokID.BLobby() ? 'L' : k_rgchLetterByType[tavokID.GetEAccountType()];
}

bool BShowsInstance( const CTavokID &tavokID )
{
	EAccountType eType = tavokID.GetEAccountType();
	if ( eType == k_EAccountTypeIndividual )
		return tavokID.GetUnAccountInstance() != k_unTavokUserDefaultInstance;
	return eType == k_EAccountTypeMultiseat || eType == k_EAccountTypeAnonGameServer;
}

// Removes the type letter and its separator from the text, and returns the type. Without a known letter, it is a user.
const TypeLetter_t &TakeLetter( const char *&pchText )
{
	const TypeLetter_t *pLetter = std::ranges::find( k_rgLettersRead, *pchText, &TypeLetter_t::m_chLetter );
	if ( pLetter == std::end( k_rgLettersRead ) )
		return k_rgLettersRead[0];

	pchText++;
	if ( *pchText == ':' || *pchText == '-' )
		pchText++;
	return *pLetter;
}

// "account", "universe:account" or "universe:account:instance"; the instance may also follow in parentheses.
CTavokID ParseAnonGameServer( const char *pchText, uint32 unInstance, EUniverse eDefaultUniverse )
{
	if ( const char *pchParenthesis = strchr( pchText, '(' ) )
		sscanf( pchParenthesis, "(%u)", &unInstance );

	uint32 unUniverse = eDefaultUniverse;
	uint32 unAccountID = 0;
	if ( strchr( pchText, ':' ) )
		sscanf( pchText, "%u:%u:%u", &unUniverse, &unAccountID, &unInstance );
	else
		sscanf( pchText, "%u", &unAccountID );

	return CTavokID( unAccountID, unAccountID ? unInstance : 0, EUniverse( unUniverse ), k_EAccountTypeAnonGameServer );
}
}  // namespace

const char *CTavokID::FormatText() const
{
	if ( BShowsInstance( *this ) )
		return t_tavokIDTexts.Format(
			"[%c:%u:%u:%u]", LetterOf( *this ), GetEUniverse(), GetAccountID(), GetUnAccountInstance() );
	return t_tavokIDTexts.Format( "[%c:%u:%u]", LetterOf( *this ), GetEUniverse(), GetAccountID() );
}

CTavokID CTavokID::FromString( const char *pchText, EUniverse eDefaultUniverse )
{
	if ( *pchText == '[' )
		pchText++;

	const TypeLetter_t &letter = TakeLetter( pchText );
	if ( letter.m_eType == k_EAccountTypeAnonGameServer )
		return ParseAnonGameServer( pchText, letter.m_unInstance, eDefaultUniverse );

	uint32 unUniverse = 0;
	uint32 unAccountID = 0;
	if ( strchr( pchText, ':' ) )
		sscanf( *pchText == '[' ? pchText + 1 : pchText, "%u:%u", &unUniverse, &unAccountID );
	else
		sscanf( pchText, "%u", &unAccountID );

	EUniverse eUniverse = unUniverse ? EUniverse( unUniverse ) : eDefaultUniverse;
	Assert( (eUniverse > k_EUniverseInvalid) && (eUniverse < k_EUniverseMax) );
	return CTavokID( unAccountID, letter.m_unInstance, eUniverse, letter.m_eType );
}

void CTavokID::SetFromString( const char *pchText, EUniverse eDefaultUniverse )
{
	*this = FromString( pchText, eDefaultUniverse );
}

bool CTavokID::SetFromTavok2String( const char *pchTavok2ID, EUniverse eUniverse )
{
	Assert( pchTavok2ID );
	if ( !pchTavok2ID )
		return false;

	constexpr std::string_view prefix = "TAVOK_";
	if ( Q_strnicmp( pchTavok2ID, prefix.data(), prefix.size() ) == 0 )
		pchTavok2ID += prefix.size();

	// The text contains the lowest bit of the account id, and then the rest. After a 1, the whole account id is allowed too.
	uint16 usInstance = 0;
	uint32 unLow = 0;
	uint32 unHigh = 0;
	char chTrailing;
	int cFields = sscanf( pchTavok2ID, "%hu:%u:%u%c", &usInstance, &unLow, &unHigh, &chTrailing );
	if ( cFields != 3 && ( cFields != 2 || usInstance != 1 ) )
		return false;

	*this = CTavokID( unHigh * 2 + unLow, eUniverse, k_EAccountTypeIndividual );
	return true;
}

CTavokID CTavokID::ChatIDFromClanID( const CTavokID &tavokIDClan )
{
	Assert( tavokIDClan.GetEAccountType() == k_EAccountTypeClan );
	return CTavokID( tavokIDClan.GetAccountID(), k_EChatInstanceFlagClan, tavokIDClan.GetEUniverse(), k_EAccountTypeChat );
}

CTavokID CTavokID::ClanIDFromChatID( const CTavokID &tavokIDChat )
{
	Assert( tavokIDChat.GetEAccountType() == k_EAccountTypeChat );
	Assert( k_EChatInstanceFlagClan & tavokIDChat.GetUnAccountInstance() );
	return CTavokID( tavokIDChat.GetAccountID(), tavokIDChat.GetEUniverse(), k_EAccountTypeClan );
}

CTavokID CTavokID::MakeClanChatID( const CTavokID &tavokID )
{
	return tavokID.BChatAccount() ? tavokID : ChatIDFromClanID( tavokID );
}

CTavokID CTavokID::MakeClanID( const CTavokID &tavokID )
{
	return tavokID.BClanAccount() ? tavokID : ClanIDFromChatID( tavokID );
}

bool CGameID::IsValid() const
{
	// For every type except an app, the highest bit of the mod id is set.
	bool bHasModID = ModID() & 0x80000000;
	bool bHasApp = AppID() != k_uAppIdInvalid;

	switch ( GetType() )
	{
	case k_EGameIDTypeApp:
		return bHasApp;
	case k_EGameIDTypeMod:
		return bHasApp && bHasModID;
	case k_EGameIDTypeShortcut:
		return bHasModID;
	case k_EGameIDTypeP2P:
		return !bHasApp && bHasModID;
	}
	Assert( false );
	return false;
}

const char *CGameID::FormatText() const
{
	return t_gameIDTexts.Format( "%llu", m_ulGameID );
}

void CGameID::SetFromString( const char *pchText )
{
	m_ulGameID = 0;
	sscanf( pchText, "%llu", &m_ulGameID );
	if ( GetType() > k_EGameIDTypeP2P )
	{
		AssertMsg( false, "Unknown GameID type" );
		m_ulGameID = 0;
	}
}

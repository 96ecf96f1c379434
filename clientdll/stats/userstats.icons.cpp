// The texts and icons of achievements. A callback about an achievement waits until its icon has been downloaded or has
// failed, so that whoever shows the achievement can draw it at once.

#include "clientdll/apps/info/userappinfo.h"
#include "clientdll/stats/userstats.internal.h"
#include "clientdll/user/base/clientjob.h"
#include "clientdll/user/user.h"
#include "clientdll/web/cdncache.h"

namespace
{
enum EAchievementIcon : int32
{
	k_EAchievementIconAchieved = 1,
	k_EAchievementIconUnachieved = 2,
};

constexpr int k_cchLanguage = 32;

UserAchievementStored_t DescribeAchievement( CGameID gameID, const ClUserStat &stat, const char *pchName )
{
	UserAchievementStored_t stored{ gameID.ToUint64(), stat.GetType() == k_ETavokUserStatTypeGROUPACHIEVEMENTS };
	Q_strncpy( stored.m_szName, pchName, sizeof( stored.m_szName ) );
	return stored;
}

// NULL if the attribute has no text in this language.
const char *TextInLanguage( const KeyValues &kvAttribute, const char *pchLanguage )
{
	return KeyValues::StringOf( kvAttribute.FindLiteralKey( pchLanguage ), NULL );
}

// Removes the oldest callback that waits for the image.
template < class TRecord >
std::optional< TRecord > TakeWaiting( CUtlMap< int32, TRecord > &mapWaiting, int32 iImage )
{
	const int i = mapWaiting.FindFirst( iImage );
	if ( !mapWaiting.IsValidIndex( i ) )
		return std::nullopt;
	const TRecord record = mapWaiting.Element( i );
	mapWaiting.RemoveAt( i );
	return record;
}
}  // namespace

class CUserStats::CClientJobPrecacheAchievementIcons final : public CBaseClientJob
{
public:
	CClientJobPrecacheAchievementIcons( CUserStats &stats, CGameID gameID, const char *pchName )
		: CBaseClientJob( &stats.m_owner ), m_stats( stats ), m_gameID( gameID ), m_strName( pchName )
	{}

private:
	bool BYieldingRunClientJob() override
	{
		int32 nBit;
		const ClUserStat *pStat = m_stats.FindAchievementStat( m_gameID, k_TavokIDLocalUser, m_strName, &nBit, NULL );
		AssertOrReturn( pStat, false );
		for ( bool bAchieved : { false, true } )
			m_stats.RequestAchievementIcon( m_gameID, pStat->GetBitKV( nBit ), bAchieved, NULL, NULL );
		return true;
	}

	CUserStats &m_stats;
	const CGameID m_gameID;
	const CUtlString m_strName;
};

// The downloads start after the game's call has returned.
void CUserStats::PrecacheAchievementIcons( CGameID gameID, const char *pchName )
{
	( new CClientJobPrecacheAchievementIcons( *this, gameID, pchName ) )->StartJobDelayed();
}

const char *CUserStats::GetAchievementDisplayAttribute(
	CGameID gameID, const char *pchName, const char *pchKey, bool bAppLanguageFirst )
{
	CUser *pUser = m_owner.GetCUser();
	AssertAsOrReturn( pUser, "Narrowing inPtr to toClass returned NULL.", "" );

	gameID = OrCallersGame( gameID );
	int32 nBit;
	const ClUserStat *pStat = FindAchievementStat( gameID, k_TavokIDLocalUser, pchName, &nBit, NULL );
	const KeyValues *pkvAchievement = pStat ? pStat->GetBitKV( nBit ) : NULL;
	const KeyValues *pkvDisplay = pkvAchievement ? pkvAchievement->FindKey( "display" ) : NULL;
	KeyValues *pkvAttribute = pkvDisplay && *NameOrEmpty( pchKey ) ? pkvDisplay->FindKey( pchKey ) : NULL;
	if ( !pkvAttribute || !pkvAttribute->GetFirstSubKey() )
		return KeyValues::StringOf( pkvAttribute );

	char szLanguage[k_cchLanguage];
	const char *pchText = NULL;
	if ( bAppLanguageFirst &&
		pUser->GetAppInfo().GetUserAppConfigValue( gameID.AppID(), "language", szLanguage, k_cchLanguage ) > 0 )
		pchText = TextInLanguage( *pkvAttribute, szLanguage );
	if ( !pchText && pUser->GetLanguage( szLanguage, k_cchLanguage ) )
		pchText = TextInLanguage( *pkvAttribute, szLanguage );
	return pchText ? pchText : pkvAttribute->GetString( "english" );
}

int32 CUserStats::GetAchievementIcon( CGameID gameID, const char *pchName, int32 nIcon )
{
	gameID = OrCallersGame( gameID );
	int32 nBit;
	const ClUserStat *pStat = FindAchievementStat( gameID, k_TavokIDLocalUser, pchName, &nBit, "GetAchievementIcon" );
	if ( !pStat )
		return 0;

	UserAchievementIconFetched_t icon{ gameID.ToUint64() };
	Q_strncpy( icon.m_szName, pchName, sizeof( icon.m_szName ) );
	icon.m_bAchieved = nIcon == k_EAchievementIconAchieved || ( nIcon != k_EAchievementIconUnachieved && pStat->BGetBit( nBit ) );
	return RequestAchievementIcon( gameID, pStat->GetBitKV( nBit ), icon.m_bAchieved, NULL, &icon );
}

bool CUserStats::IndicateAchievementProgress( CGameID gameID, const char *pchName, uint32 unProgress, uint32 unProgressMax )
{
	gameID = OrCallersGame( gameID );
	if ( unProgress >= unProgressMax )
		return false;
	int32 nBit;
	const ClUserStat *pStat = FindAchievementStat( gameID, k_TavokIDLocalUser, pchName, &nBit, "IndicateAchievementProgress" );
	if ( !pStat || pStat->BGetBit( nBit ) )
		return false;

	UserAchievementStored_t stored = DescribeAchievement( gameID, *pStat, pchName );
	stored.m_unProgress = unProgress;
	stored.m_unProgressMax = unProgressMax;
	RequestAchievementIcon( gameID, pStat->GetBitKV( nBit ), false, &stored, NULL );
	return true;
}

void CUserStats::AnnounceUnlockedAchievements( CGameID gameID, const ClUserStat &stat, uint32 unBits )
{
	for ( ; unBits != 0; unBits &= unBits - 1 )
	{
		KeyValues *pkvAchievement = stat.GetBitKV( std::countr_zero( unBits ) );
		const UserAchievementStored_t stored =
			DescribeAchievement( gameID, stat, pkvAchievement ? pkvAchievement->GetString( "name" ) : "" );
		RequestAchievementIcon( gameID, pkvAchievement, true, &stored, NULL );
	}
}

// Returns the icon's handle if its download has ended, or else 0. pStored is posted in either case, now or when the download
// ends; pIcon only if this returns 0. The three pointers may be NULL.
int32 CUserStats::RequestAchievementIcon( CGameID gameID, KeyValues *pkvAchievement, bool bAchieved,
	const UserAchievementStored_t *pStored, const UserAchievementIconFetched_t *pIcon )
{
	if ( !m_owner.GetCUser() )
		return 0;

	const char *pchFile = pkvAchievement ? pkvAchievement->GetString( bAchieved ? "display/icon" : "display/icon_gray" ) : "";
	CCDNCache &cache = GTavokEngine().GetCDNCache();
	int32 iImage = 0;
	if ( *pchFile )
	{
		const CUtlStringBuilder strPath( "images/apps/%s/%s", gameID.FormatText(), pchFile );
		auto OnLoaded = []( void *pvStats, uint64, uint64, int iLoaded, bool bSuccess ) {
			static_cast< CUserStats * >( pvStats )->OnAchievementIconReady( iLoaded, bSuccess );
		};
		iImage = cache.FindImage( k_ECDNRequestTypeCommunity, strPath );
		if ( iImage == 0 )
			iImage = cache.RequestImage( k_ECDNRequestTypeCommunity, strPath, OnLoaded, this, 0, 0 );
	}

	if ( iImage == 0 || cache.BImageLoadedOrPending( iImage ) )
	{
		if ( pStored )
			m_owner.PostCallbackToAll( *pStored );
		if ( pIcon && iImage == 0 )
			m_owner.PostCallbackToAll( *pIcon );
		return iImage;
	}

	if ( pStored )
		m_mapAchievementStoreCallbacks.Insert( iImage, *pStored );
	if ( pIcon )
		m_mapIconReadyCallbacks.Insert( iImage, *pIcon );
	return 0;
}

void CUserStats::OnAchievementIconReady( int32 iImage, bool bAvailable )
{
	while ( auto stored = TakeWaiting( m_mapAchievementStoreCallbacks, iImage ) )
		m_owner.PostCallbackToAll( *stored );
	while ( auto icon = TakeWaiting( m_mapIconReadyCallbacks, iImage ) )
	{
		icon->m_iImage = bAvailable ? iImage : 0;
		m_owner.PostCallbackToAll( *icon );
	}
}

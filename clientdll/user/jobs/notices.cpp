// What the service has to show to the user: news, marketing, system messages, counters, and favorite game servers.
// A count in one of these messages is only a claim: every loop also ends with the data.

#include "clientdll/user/base/messagejob.h"
#include "clientdll/user/user.internal.h"
#include "tavokmessages_clientserver.pb.h"

namespace
{
#pragma pack( push, 1 )
// Followed by the items: a type byte each, and then what that type has.
struct MsgClientNewsUpdate_t
{
	uint16 m_cItems;
};

struct FlaggedNewsItem_t
{
	uint32 m_unUnused;
	uint32 m_unValue1;
	uint32 m_unValue2;
	uint8 m_ubFlag;
};

// Followed by the entries. Version 1: u64 id, URL. Version 2: u32 size of the entry, u64 id, URL, u32 flags.
struct MsgClientMarketingMessageUpdate_t
{
	uint32 m_unUnused;
	uint32 m_cMessages;
};

// Followed by the text.
struct MsgClientSystemIM_t
{
	GID_t m_gidMessage;
	uint32 m_unKind;
	uint32 m_unUnused;
};

// Followed by the servers.
struct MsgClientFavoritesList_t
{
	int16 m_cServers;
};

struct FavoriteServer_t
{
	AppId_t m_nAppID;
	uint32 m_unIP;
	uint16 m_usPort;
	uint32 m_unFlags;
	RTime32 m_rtimeLastPlayed;
};
#pragma pack( pop )

// An item that is cut off is still posted, with zeros.
template < class TRecord >
void PostNewsItem( CUser &user, CMsgBase &msg, uint8 ubType )
{
	TRecord item{ .m_ubType = ubType };
	(void)msg.BReadVarData( item.m_rgunValues, sizeof( item.m_rgunValues ) );
	user.PostCallbackToUI( item );
}

void PostFlaggedNewsItem( CUser &user, CMsgBase &msg, uint8 ubType )
{
	FlaggedNewsItem_t item = {};
	(void)msg.BReadVarData( &item, sizeof( item ) );
	user.PostCallbackToUI( NewsItemFlagged_t{
		.m_ubType = ubType, .m_ubFlag = item.m_ubFlag, .m_rgunValues = { item.m_unValue1, item.m_unValue2 } } );
}

void OnNewsUpdate( CUser &user, CClientMsg< MsgClientNewsUpdate_t > &msg )
{
	uint8 ubType = 0;
	for ( int iItem = 0; iItem < msg.Body().m_cItems && msg.BReadUint8Data( &ubType ); iItem++ )
	{
		if ( ubType == 0 )
			PostNewsItem< NewsItemShort_t >( user, msg, ubType );
		else if ( ubType == 1 || ubType == 2 )
			PostNewsItem< NewsItemLong_t >( user, msg, ubType );
		else if ( ubType == 4 )
			PostFlaggedNewsItem( user, msg, ubType );
	}
}

bool BReadMarketingMessage( CMsgBase &msg, MarketingMessage_t &message )
{
	return msg.BReadUintData( &message.m_gid ) && msg.BReadStr( &message.m_strURL );
}

// A newer service may append fields to an entry. They are skipped, at most to the end of the packet.
bool BReadMarketingMessage2( CMsgBase &msg, MarketingMessage_t &message )
{
	const uint8 *pubEntry = msg.PubReadPos();
	uint32 cubEntry = 0;
	if ( !msg.BReadUintData( &cubEntry ) || !BReadMarketingMessage( msg, message ) || !msg.BReadUintData( &message.m_unFlags ) )
		return false;

	int64 cubUnknown = int64( cubEntry ) - ( msg.PubReadPos() - pubEntry );
	if ( cubUnknown <= 0 )
		return true;
	AssertMsg( false, "Recieved message of length %d but didn't know what to do with last %d bytes", cubEntry, int( cubUnknown ) );
	return msg.BSkipVarData( std::min< int64 >( cubUnknown, msg.CubReadRemaining() ) );
}

template < bool ( *pfnRead )( CMsgBase &, MarketingMessage_t & ) >
void OnMarketingMessageUpdate( CUser &user, CClientMsg< MsgClientMarketingMessageUpdate_t > &msg )
{
	user.ClearMarketingMessages();
	for ( uint32 iMessage = 0; iMessage < msg.Body().m_cMessages; iMessage++ )
	{
		MarketingMessage_t message;
		bool bReadOK = pfnRead( msg, message );
		AssertOrReturn( bReadOK );
		user.AddMarketingMessage( message.m_gid, message.m_strURL, message.m_unFlags );
	}
	user.PostCallbackToUI( MarketingMessagesUpdated_t() );
}

void OnSystemIM( CUser &user, CClientMsg< MsgClientSystemIM_t > &msg )
{
	SystemMessage_t message{ msg.Body().m_gidMessage, msg.Body().m_unKind };
	(void)msg.BReadStr( message.m_rgchText, sizeof( message.m_rgchText ) );  // one that is damaged or too long stays empty
	user.PostCallbackToUI( message );
}

void OnFavoritesList( CUser &user, CClientMsg< MsgClientFavoritesList_t > &msg )
{
	for ( int iServer = 0; iServer < msg.Body().m_cServers; iServer++ )
	{
		FavoriteServer_t server;
		AssertAsOrReturn( msg.BReadVarData( &server, sizeof( server ) ), "error parsing MsgClientFavoritesList_t" );
		user.GetFavorites().AddFavoriteGame(
			server.m_nAppID, server.m_unIP, server.m_usPort, server.m_usPort, server.m_unFlags, server.m_rtimeLastPlayed );
	}
}

CommentNotifications_t ToCommentNotifications( const CMsgClientCommentNotifications &body )
{
	return { body.count_new_comments(), body.count_new_comments_owner(), body.count_new_comments_subscriptions() };
}

const CMessageJobType s_newsUpdate( "NewsItemUpdate", k_EMsgClientNewsUpdate, OnNewsUpdate, k_EShortMsgReadsZeros );
const CMessageJobType s_marketingUpdate( "MarketingMessageUpdate", k_EMsgClientMarketingMessageUpdate,
	OnMarketingMessageUpdate< BReadMarketingMessage >, k_EShortMsgReadsZeros );
const CMessageJobType s_marketingUpdate2( "MarketingMessageUpdate2", k_EMsgClientMarketingMessageUpdate2,
	OnMarketingMessageUpdate< BReadMarketingMessage2 >, k_EShortMsgReadsZeros );
const CMessageJobType s_systemIM( "SystemIM", k_EMsgClientSystemIM, OnSystemIM, k_EShortMsgReadsZeros );
const CMessageJobType s_favoritesList( "FavoritesList", k_EMsgClientFavoritesList, OnFavoritesList, k_EShortMsgReadsZeros );
const CUICallbackJobType s_itemAnnouncements( "CClientJobUpdateItemAnnouncements", k_EMsgClientItemAnnouncements,
	[]( const CMsgClientItemAnnouncements &body ) { return ItemAnnouncements_t{ body.count_new_items() }; } );
const CUICallbackJobType s_commentNotifications(
	"CClientJobUpdateCommentNotifications", k_EMsgClientCommentNotifications, ToCommentNotifications );
}  // namespace

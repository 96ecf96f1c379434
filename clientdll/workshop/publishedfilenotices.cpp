// The service's notifications about published files. The change may have been made on another machine, or on the web.

#include "clientdll/cloud/remotestoragenames.h"
#include "clientdll/user/base/messagejob.h"
#include "clientdll/user/user.h"
#include "clientdll/workshop/userworkshop.h"
#include "public/callbacks/workshop.h"
#include "tavokmessages_clientserver.pb.h"

template < class TNotice, class TBody >
static void PostNotice( CUser &user, const TBody &body )
{
	const TNotice notice = { body.published_file_id(), body.app_id() };
	user.PostCallbackToUI( notice );
	if ( !BIsClientUIAppID( body.app_id() ) )
		user.PostCallbackToApp( body.app_id(), notice );
}

static void OnSubscribed( CUser &user, CProtoBufMsg< CMsgClientUCMPublishedFileSubscribed > &msg )
{
	const CMsgClientUCMPublishedFileSubscribed &body = msg.Body();
	if ( body.has_file_hcontent() && body.has_file_size() )
	{
		user.GetWorkshop().GetSubscribedFileManager().QueueDownload(
			body.published_file_id(), { body.file_hcontent(), body.file_size(), body.app_id() } );
	}
	PostNotice< PublishedFileSubscribedNotice_t >( user, body );
}

static void OnUnsubscribed( CUser &user, CProtoBufMsg< CMsgClientUCMPublishedFileUnsubscribed > &msg )
{
	user.GetWorkshop().GetSubscribedFileManager().CancelDownload( msg.Body().published_file_id() );
	PostNotice< PublishedFileUnsubscribedNotice_t >( user, msg.Body() );
}

static void OnDeleted( CUser &user, CProtoBufMsg< CMsgClientUCMPublishedFileDeleted > &msg )
{
	PostNotice< PublishedFileDeletedNotice_t >( user, msg.Body() );
}

static const CMessageJobType s_subscribed(
	"CClientJobPublishedFileSubscribed", k_EMsgClientUCMPublishedFileSubscribed, OnSubscribed );
static const CMessageJobType s_unsubscribed(
	"CClientJobPublishedFileUnsubscribed", k_EMsgClientUCMPublishedFileUnsubscribed, OnUnsubscribed );
static const CMessageJobType s_deleted( "CClientJobPublishedFileDeleted", k_EMsgClientUCMPublishedFileDeleted, OnDeleted );

#include "clientdll/user/user.internal.h"
#include "clientdll/cloud/userremotestorage.h"
#include "clientdll/friends/userfriends.h"
#include "clientdll/voice/clientaudio.h"
#include "tavokmessages_clientserver.pb.h"

HTavokPipe CUser::GetPrimaryChatDestination() const
{
	return BHasChatDestination() ? m_vecHServerPipeChatDestination[0] : k_hTavokPipeInvalid;
}

void CUser::SetSelfAsPrimaryChatDestination()
{
	HTavokPipe hPipePrev = GetPrimaryChatDestination();
	HTavokPipe hPipe = GTavokEngine().GetServicedPipe();
	if ( hPipe != hPipePrev )
	{
		m_vecHServerPipeChatDestination.FindAndRemove( hPipe );
		m_vecHServerPipeChatDestination.InsertBefore( 0, hPipe );
		NotifyPrimaryChatDestinationChanged( hPipePrev );
	}
	m_favorites.LoadFavorites();
	m_pUserFriends->ChangeStatus();
	m_pUserFriends->PostOutstandingRequestFriendshipCallbacks();
}

bool CUser::IsPrimaryChatDestination()
{
	return BHasChatDestination() && GetPrimaryChatDestination() == GTavokEngine().GetServicedPipe();
}

void CUser::OnServerPipeReleased( HTavokPipe hPipe )
{
	HTavokPipe hPipePrev = GetPrimaryChatDestination();
	m_vecHServerPipeChatDestination.FindAndRemove( hPipe );
	if ( BHasChatDestination() && GetPrimaryChatDestination() != hPipePrev )
		NotifyPrimaryChatDestinationChanged( hPipePrev );
}

void CUser::NotifyPrimaryChatDestinationChanged( HTavokPipe hPipePrev )
{
	HTavokPipe hPipeNew = GetPrimaryChatDestination();
	for ( const auto &[hPipe, cReferences] : m_mapHServerPipes )
		PostCallbackToPipe( hPipe, PrimaryChatDestinationSet_t{ hPipe == hPipeNew, hPipe == hPipePrev } );
}

void CUser::SetCurrentUIMode( uint32 eUIMode )
{
	if ( std::exchange( m_eUIMode, eUIMode ) != eUIMode )
		SendUIMode();
}

void CUser::SendUIMode()
{
	auto pMsg = std::make_unique< CProtoBufMsg< CMsgClientUIMode > >( k_EMsgClientCurrentUIMode );
	pMsg->Body().set_uimode( m_eUIMode );
	m_heldMessages.SendOrHold( std::move( pMsg ) );
}

void CUser::SetComputerInUse()
{
	GTavokEngine().UpdateComputerActiveTime();
}

bool CUser::BIsAPICallFromGame() const
{
	return GTavokEngine().GetAppIDForPipe( GTavokEngine().GetServicedPipe() ) != k_uAppIdInvalid;
}

void CUser::SendGameWebCallback( AppId_t nAppID, const char *pchURL )
{
	GameWebURL_t callback;
	Q_strncpy( callback.m_rgchURL, OrEmpty( pchURL ), sizeof( callback.m_rgchURL ) );
	PostCallbackToApp( nAppID, callback );
}

void CUser::OptionalDLCInstallation( AppId_t nAppID, bool bInstall )
{
	PostCallbackToAll( DlcInstallRequest_t{ nAppID, bInstall } );
}

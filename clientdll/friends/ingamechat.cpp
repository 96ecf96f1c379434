#include "clientdll/friends/ingamechat.h"

#include "clientdll/friends/userfriends.internal.h"
#include "clientdll/user/base/clientjob.h"
#include "core1/validate.h"

// Asks to join the room, and waits until the service has let the user in. A refusal looks like no answer.
class CAPIJobInGameChatJoinClanChatRoom final : public CAPIJob
{
public:
	CAPIJobInGameChatJoinClanChatRoom( CUser *pUser, CTavokID tavokIDChat )
		: CAPIJob( pUser, "CAPIJobInGameChatJoinClanChatRoom" ), m_tavokIDChat( tavokIDChat )
	{}

	const CTavokID m_tavokIDChat;
	bool m_bJoined = false;

private:
	static constexpr int k_cFramesToWait = 199;

	bool BYieldingRunAPIJob() override
	{
		CChatRooms &rooms = m_pUser->UserFriends().GetChatRooms();
		ClChatRoom_t *pRoom = rooms.GetClChatRoomByTavokID( m_tavokIDChat );
		if ( pRoom && pRoom->BJoined() )
		{
			m_bJoined = true;
			rooms.NotifyInGameChatsOfJoin( pRoom );
		}
		else if ( rooms.BJoinChatRoom( m_tavokIDChat, false ) )
		{
			for ( int iFrame = 0; iFrame < k_cFramesToWait && !m_bJoined; iFrame++ )
				BYieldingSleepOneFrame();
		}

		PostAPIResult( InGameClanChatJoinResult_t{
			m_tavokIDChat, m_bJoined ? k_EChatRoomEnterResponseSuccess : k_EChatRoomEnterResponseError } );
		return true;
	}
};

CInGameChat::CInGameChat( CUser *pUser )
	: m_pUser( pUser ), m_CallbackChatRoomMsg( pUser->GetHTavokUser(), this, &CInGameChat::HandleChatRoomMsg ),
	  m_CallbackChatMemberStateChange( pUser->GetHTavokUser(), this, &CInGameChat::HandleChatMemberStateChange )
{}

void CInGameChat::AddReferencingPipe( HTavokPipe hPipe )
{
	if ( !m_vecReferencingPipes.HasElement( hPipe ) )
		m_vecReferencingPipes.AddToTail( hPipe );
}

int CInGameChat::RemoveReferencingPipe( HTavokPipe hPipe )
{
	m_vecReferencingPipes.FindAndRemove( hPipe );
	while ( m_vecReferencingPipes.IsEmpty() && !m_vecChats.IsEmpty() )
		LeaveClanChatRoom( m_pUser->UserFriends().GetChatRooms().GetClChatRoomByTavokID( m_vecChats.Tail() ) );
	return m_vecReferencingPipes.Count();
}

TavokAPICall_t CInGameChat::JoinClanChatRoom( CTavokID tavokIDChat )
{
	auto *pJob = new CAPIJobInGameChatJoinClanChatRoom( m_pUser, tavokIDChat );
	m_jobIDPendingJoin = pJob->GetJobID();
	return m_pUser->StartAPIJob( pJob );
}

CAPIJobInGameChatJoinClanChatRoom *CInGameChat::FindPendingJoin( CTavokID tavokIDChat ) const
{
	auto *pJob = static_cast< CAPIJobInGameChatJoinClanChatRoom * >( GTavokEngine().GetJobMgr().FindJob( m_jobIDPendingJoin ) );
	return pJob && pJob->m_tavokIDChat == tavokIDChat ? pJob : NULL;
}

void CInGameChat::OnRoomJoined( ClChatRoom_t *pRoom )
{
	CAPIJobInGameChatJoinClanChatRoom *pJob = FindPendingJoin( pRoom->m_TavokID );
	if ( !pJob )
		return;

	pJob->m_bJoined = true;
	if ( m_vecChats.HasElement( pRoom->m_TavokID ) )
		return;
	m_vecChats.AddToTail( pRoom->m_TavokID );
	pRoom->m_cInGameUses++;
}

void CInGameChat::LeaveClanChatRoom( ClChatRoom_t *pRoom )
{
	if ( m_vecChats.FindAndRemove( pRoom->m_TavokID ) )
		pRoom->m_cInGameUses--;
	if ( pRoom->m_cInGameUses == 0 && !pRoom->m_bWindowOpen )
		m_pUser->UserFriends().GetChatRooms().LeaveChatRoom( pRoom->m_TavokID );
}

bool CInGameChat::RelayFriendMessage( CTavokID tavokIDFriend, int iChatID )
{
	if ( m_bListenForFriendsMessages )
		PostToPipes( InGameFriendChatMsg_t{ tavokIDFriend, iChatID } );
	return m_bListenForFriendsMessages;
}

void CInGameChat::PostToPipes( const CTavokCallback &callback )
{
	for ( HTavokPipe hPipe : m_vecReferencingPipes )
		m_pUser->PostCallbackToPipe( hPipe, callback );
}

void CInGameChat::HandleChatRoomMsg( ChatRoomMsg_t *pMsg )
{
	if ( m_vecChats.HasElement( pMsg->m_tavokIDChat ) )
		PostToPipes( InGameClanChatMsg_t{ pMsg->m_tavokIDChat, pMsg->m_tavokIDSender, pMsg->m_iChatID } );
}

void CInGameChat::HandleChatMemberStateChange( ChatMemberStateChange_t *pChange )
{
	if ( !m_vecChats.HasElement( pChange->m_tavokIDChat ) )
		return;

	const uint32 rgfChange = pChange->m_rgfStateChange;
	if ( rgfChange & k_EChatMemberStateChangeEntered )
		PostToPipes( InGameClanChatMemberJoined_t{ pChange->m_tavokIDChat, pChange->m_tavokIDUserChanged } );
	else if ( rgfChange & k_EChatMemberStateChangeLeft )
	{
		PostToPipes( InGameClanChatMemberLeft_t{ pChange->m_tavokIDChat, pChange->m_tavokIDUserChanged,
			bool( rgfChange & k_EChatMemberStateChangeKicked ), bool( rgfChange & k_EChatMemberStateChangeDisconnected ) } );
	}
}

DEFINE_VALIDATE( CInGameChat, m_vecReferencingPipes, m_vecChats )

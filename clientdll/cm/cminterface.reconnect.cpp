// Whether and when the session connects again, and the priority requests that hurry it.

#include "clientdll/cm/cminterface.h"

#include "clientdll/engine/tavokengine.h"
#include "clientdll/user/base/baseuser.h"
#include "common/jobs/joblocal.h"
#include "common/net/net.h"
#include "core0/system.h"
#include "core1/zprofscope.h"
#include "public/callbacks/session.h"

#include <algorithm>

namespace
{
// Seconds before each attempt; the last entry serves all later ones. The second row applies while a priority request
// is held. Each delay is spread over 50 to 150 percent, so that the clients of a failed CM do not all return at once.
constexpr int k_rgcSecDelayNormal[] = { 15, 15, 30, 60, 60, 300, 300, 300, 600, 600, 600, 600, 900 };
constexpr int k_rgcSecDelayWanted[] = { 5, 5, 5, 10, 10, 10, 20, 20, 20, 40, 60, 90, 120 };
static_assert( std::size( k_rgcSecDelayNormal ) == std::size( k_rgcSecDelayWanted ) );

// Another attempt with the same credentials would get the same answer.
constexpr EResult k_rgeResultsThatEndSession[] = {
	k_EResultInvalidPassword,
	k_EResultLoggedInElsewhere,
	k_EResultInvalidProtocol,
	k_EResultInvalidParameter,
	k_EResultSessionReplaced,
	k_EResultAccountDisabled,
	k_EResultPasswordRequiredToKickSession,
	k_EResultAlreadyLoggedInElsewhere,
	k_EResultExternalAccountNotLinked,
	k_EResultPSNTicketInvalid,
	k_EResultExternalAccountLinkedElsewhere,
	k_EResultAccountLogonDenied,
	k_EResultInvalidLoginAuthCode,
	k_EResultAccountLogonDeniedNoMailSent,
	k_EResultParentalControlRestricted,
	k_EResultIPLoginRestrictionFailed,
};

constexpr int k_cReconnectAttemptsUntilInsecure = 14;

constexpr uint32 k_cMicroSecLoggedOnPoll = 100'000;
constexpr int64 k_cMicroSecLoggedOnWait = 15'000'000;
}  // namespace

bool CCMInterface::BReconnectAfterResult( EResult eResult )
{
	Assert( k_EResultOK != eResult );
	return std::ranges::count( k_rgeResultsThatEndSession, eResult ) == 0;
}

int64 CCMInterface::GetReconnectDelayMicroSec( int nAttempt ) const
{
	const auto &rgcSecDelay = m_listConnectionPriority.Count() > 1 ? k_rgcSecDelayWanted : k_rgcSecDelayNormal;
	const int cSecDelay = rgcSecDelay[std::clamp< int >( nAttempt, 1, std::size( rgcSecDelay ) ) - 1];
	return int( cSecDelay * WeakRandomFloat( 0.5f, 1.5f ) ) * 1'000'000ll;
}

void CCMInterface::StartAutoReconnect()
{
	ResetSessionState();
	AssertAs( !m_cmChooser.GetCMList().IsEmpty(), "m_VecNetAdrCMs.Count() > 0" );

	m_SessionState.m_eState = k_ESessionStateWaitingToReconnect;
	const int64 cMicroSecDelay = GetReconnectDelayMicroSec( ++m_cReconnectAttempts );
	m_ScheduledAttemptReconnect.Schedule( cMicroSecDelay );
	LogConnectionStateF( "StartAutoReconnect() will start in %lld seconds", cMicroSecDelay / 1'000'000 );
}

void CCMInterface::ScheduledAttemptReconnect()
{
	ZPROF_SCOPE( "CCMInterface::ScheduledAttemptReconnect", ClientDLL );
	ResetSessionState();
	if ( GTavokEngine().GetOfflineMode() )
	{
		LogConnectionState( "ScheduledAttemptReconnect() not reconnecting due to offline mode" );
		return;
	}

	m_pBaseUser->PostCallbackToUI( BeginLogonRetry_t{} );
	Connect();
}

void CCMInterface::ScheduleImmediateReconnect()
{
	if ( GetSessionState() == k_ESessionStateWaitingToReconnect )
	{
		m_ScheduledAttemptReconnect.Schedule( 0 );
		LogConnectionState( "ScheduleImmediateReconnect()" );
	}
	else if ( GetSessionState() == k_ESessionStateOffline && m_bLoggedInElsewhere )
	{
		// The account is not taken back without the user: the UI has to ask for the password.
		m_pBaseUser->PostCallbackToAll( TavokServerConnectFailure_t{ k_EResultInvalidPassword } );
	}
	m_cReconnectAttempts = 0;
}

int CCMInterface::RaiseConnectionPriority( EConnectionPriority ePriority, HTavokPipe hPipe )
{
	if ( ePriority == k_EConnectionPriorityNone )
		return 0;

	const int hPriority = m_listConnectionPriority.AddToTail( { ePriority, hPipe } );
	ScheduleImmediateReconnect();
	ApplyConnectionPriority();
	return hPriority;
}

void CCMInterface::ResetConnectionPriority( int hPriority )
{
	if ( hPriority == 0 || !m_listConnectionPriority.IsInList( hPriority ) )
		return;
	m_listConnectionPriority.Free( hPriority );
	ApplyConnectionPriority();
}

void CCMInterface::ResetConnectionPrioritiesForPipe( HTavokPipe hPipe )
{
	for ( int hPriority : m_listConnectionPriority.Indices() )
	{
		if ( m_listConnectionPriority[hPriority].m_hPipe == hPipe )
			ResetConnectionPriority( hPriority );
	}
}

void CCMInterface::SetKeepConnected( bool bKeep, bool bForAuthTickets )
{
	int &hPriority = bForAuthTickets ? m_hKeepConnectedAuthTickets : m_hKeepConnected;
	if ( !bKeep )
	{
		ResetConnectionPriority( std::exchange( hPriority, 0 ) );
		return;
	}

	// One request serves all of the user's games, so it must not end with the pipe whose call happened to make it.
	if ( hPriority == 0 )
		hPriority = RaiseConnectionPriority( k_EConnectionPriorityMedium, k_hNoPipe );

	if ( !m_bLoggedInElsewhere )
		return;
	m_cReconnectAttempts = 0;
	if ( GetSessionState() == k_ESessionStateWaitingToReconnect )
		ScheduleImmediateReconnect();
	else if ( GetSessionState() == k_ESessionStateOffline )
		StartAutoReconnect();
}

ENetQOSLevel CCMInterface::GetConnectionQoSLevel() const
{
	ENetQOSLevel eLevel = eNetQOSLevelLow;
	for ( const ConnectionPriority_t &request : m_listConnectionPriority )
	{
		if ( request.m_ePriority == k_EConnectionPriorityHigh )
			return eNetQOSLevelHigh;
		if ( request.m_ePriority == k_EConnectionPriorityMedium )
			eLevel = eNetQOSLevelMedium;
	}
	return eLevel;
}

void CCMInterface::ApplyConnectionPriority()
{
	CNet::SetConnectionPriority( m_hConnection, GetConnectionQoSLevel() );
}

bool CCMInterface::BYieldingTryCMConnection()
{
	if ( BLoggedOn() )
		return true;

	const CSTime timeStart;
	CJobLocal< CScopedConnectionPriority > priority( *this, k_EConnectionPriorityHigh );
	ScheduleImmediateReconnect();
	while ( !BLoggedOn() && timeStart.GetMicroSecsPassed() < k_cMicroSecLoggedOnWait )
		GJobCur().BYieldingSleepForTime( k_cMicroSecLoggedOnPoll );

	AssertMsg( BLoggedOn(), "Couldn't connect to CM for CCMInterface::BYieldingTryCMConnection()" );
	return BLoggedOn();
}

bool CCMInterface::BSecure()
{
	if ( !BLoggedOn() && m_cReconnectAttempts >= k_cReconnectAttemptsUntilInsecure )
		m_bGameServerSecure = false;
	return m_bGameServerSecure;
}

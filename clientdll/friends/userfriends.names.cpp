// The names that users have had: those that this client has seen, and the service's lists.

#include "clientdll/friends/friendsrequest.h"
#include "tavokmessages_clientserver.pb.h"

namespace
{
constexpr uint32 k_cSecNameHistoryFresh = 180;

CFormatBuffer< 32 > NameHistoryKey( int iName )
{
	return CFormatBuffer< 32 >( "NameHistory\\%d", iName );
}
}  // namespace

// Collects users for one frame, and asks for all of them in one message.
class CAPIJobRequestPersonaNameHistory final
	: public CRequestJob< CMsgClientAMGetPersonaNameHistory, CMsgClientAMGetPersonaNameHistoryResponse >
{
public:
	explicit CAPIJobRequestPersonaNameHistory( CUser *pUser )
		: CRequestJob( pUser,
			  PatientRequest( "CAPIJobRequestPersonaNameHistory", k_EMsgClientAMGetPersonaNameHistory,
				  k_EMsgClientAMGetPersonaNameHistoryResponse ) ),
		  m_state( pUser->UserFriends().m_state )
	{
		m_state.m_pPendingNameHistoryJob = this;
	}

	// Also runs for a job that could not start, so that the next request for its users is sent.
	~CAPIJobRequestPersonaNameHistory() override
	{
		StopCollecting();
		for ( const auto &id : Request().Body().ids() )
		{
			if ( m_state.m_mapPersonaHistoryInFlight.FindOrDefault( CTavokID( id.tavokid() ) ) == GetJobID() )
				m_state.m_mapPersonaHistoryInFlight.Remove( CTavokID( id.tavokid() ) );
		}
	}

	void AddUser( CTavokID tavokID )
	{
		auto &request = Request().Body();
		request.add_ids()->set_tavokid( tavokID.ToUint64() );
		request.set_id_count( request.ids_size() );
		m_state.m_mapPersonaHistoryInFlight.Insert( tavokID, GetJobID() );
		if ( request.ids_size() == k_cMaxUsers )
			StopCollecting();
	}

private:
	static constexpr int k_cMaxUsers = 200;

	bool BYieldingRunAPIJob() override
	{
		BYieldingSleepOneFrame();
		StopCollecting();

		PersonaNameHistoryResult_t result;
		if ( const Reply_t *pReply = YieldingAsk() )
		{
			for ( const auto &table : pReply->Body().responses() )
				( BStore( table ) ? result.m_cSucceeded : result.m_cFailed )++;
		}
		else
			result.m_cFailed = Request().Body().ids_size();
		PostAPIResult( result );
		return true;
	}

	void StopCollecting()
	{
		if ( m_state.m_pPendingNameHistoryJob == this )
			m_state.m_pPendingNameHistoryJob = NULL;
	}

	// Returns whether the look-up counts as a success. A temporary failure does, if an earlier answer is stored.
	bool BStore( const CMsgClientAMGetPersonaNameHistoryResponse::NameTableInstance &table )
	{
		const CTavokID tavokID( table.tavokid() );
		if ( table.eresult() != k_EResultOK && table.eresult() != k_EResultAccountNotFound )
			return m_state.m_mapNameHistories.HasElement( tavokID );

		ClPersonaNameHistory_t &history = m_state.m_mapNameHistories.FindOrInsert( tavokID );
		history = { table.eresult() == k_EResultOK, CRTime::RTime32TimeCur(), {} };
		for ( int i = 0; history.m_bLoaded && i < std::min( table.names_size(), k_cMaxNamesInHistory ); i++ )
			history.m_vecNames.AddToTail( { table.names( i ).name_since(), table.names( i ).name().c_str() } );
		return history.m_bLoaded;
	}

	FriendsState_t &m_state;
};

TavokAPICall_t CUserFriends::RequestPersonaNameHistory( CTavokID tavokID )
{
	if ( const TavokAPICall_t *phCall = m_state.m_mapPersonaHistoryInFlight.FindElement( tavokID ) )
		return *phCall;

	if ( CAPIJobRequestPersonaNameHistory *pCollecting = m_state.m_pPendingNameHistoryJob )
	{
		pCollecting->AddUser( tavokID );
		return pCollecting->GetJobID();
	}

	auto *pJob = new CAPIJobRequestPersonaNameHistory( m_pUser );
	pJob->AddUser( tavokID );
	return m_pUser->StartAPIJob( pJob );
}

const char *CUserFriends::GetFriendPersonaNameHistoryAndDate( CTavokID tavokID, int32 iName, RTime32 *prtimeSince )
{
	if ( iName < 0 || iName >= k_cMaxNamesInHistory )
		return NULL;

	const ClPersonaNameHistory_t *pHistory = m_state.m_mapNameHistories.FindElement( tavokID );
	if ( !pHistory || ( pHistory->m_bLoaded && CRTime::RTime32TimeCur() - pHistory->m_rtFetched > k_cSecNameHistoryFresh ) )
		RequestPersonaNameHistory( tavokID );
	if ( !pHistory || !pHistory->m_bLoaded )
		return NULL;

	const bool bExists = pHistory->m_vecNames.IsValidIndex( iName );
	if ( prtimeSince )
		*prtimeSince = bExists ? pHistory->m_vecNames[iName].m_rtNameSince : k_RTime32Nil;
	return bExists ? pHistory->m_vecNames[iName].m_strName.Get() : NULL;
}

const char *CUserFriends::GetFriendPersonaNameHistory( CTavokID tavokID, int32 iName )
{
	return GetFriendRegValue( tavokID, NameHistoryKey( iName ) );
}

// pchName must not point into the buffer of GetFriendRegValue, which this function overwrites.
void CUserFriends::AddPersonaNameHistory( CTavokID tavokID, const char *pchName )
{
	CUtlString rgstrNames[k_cMaxNamesInHistory] = { pchName };
	int cNames = 1;
	for ( int i = 0; i < k_cMaxNamesInHistory && cNames < k_cMaxNamesInHistory; i++ )
	{
		const char *pchFormer = GetFriendPersonaNameHistory( tavokID, i );
		if ( *pchFormer && Q_stricmp( pchFormer, pchName ) != 0 )
			rgstrNames[cNames++] = pchFormer;
	}
	for ( int i = 0; i < cNames; i++ )
		SetFriendRegValue( tavokID, NameHistoryKey( i ), rgstrNames[i] );

	ClPersonaNameHistory_t *pHistory = m_state.m_mapNameHistories.FindElement( tavokID );
	if ( !pHistory || !pHistory->m_bLoaded )
		return;
	if ( pHistory->m_vecNames.Count() == k_cMaxNamesInHistory )
		pHistory->m_vecNames.Remove( 0 );
	pHistory->m_vecNames.AddToTail( { CRTime::RTime32TimeCur(), pchName } );
}

/*
 * Holds sessions and rows in two maps: a row names its session, and the session keeps the ids of
 * its uncommitted rows. A session enters the map when the service replies with its id, whereas row
 * ids come from a local counter. Attributes and rows gather in memory until CommitRow or the job
 * behind EndSession sends them. After waiting for a reply, a job compares its own id with the
 * latest one stored in CGameStats, and leaves the maps alone if it has been superseded. Reports
 * need a known session, but are sent at once and not kept.
 */
#include "clientdll/gameserver/clientgamestats.h"

#include "clientdll/cm/cminterface.h"
#include "clientdll/user/base/baseuser.h"
#include "clientdll/user/base/requestjob.h"
#include "core1/validate.h"
#include "public/callbacks/gameserver.h"
#include "tavokmessages_clientserver.pb.h"

namespace
{
constexpr size_t k_cchMaxReportText = 512;
constexpr int32 k_cubMaxReportArgs = 512;
constexpr int32 k_cubMaxScreenshot = 4 * 1024 * 1024;

#pragma pack( push, 1 )
// The message structs are sent as raw bytes, so their layout is the format. Packed, this one has 1
// + 8 + 4 + 4 = 17 bytes; with natural alignment of the uint64 it would grow to 24. The assertions
// on size catch a change of field or packing.
struct MsgClientOGSBeginSession_t
{
	int8 m_nAccountType;
	uint64 m_ulAccountID;
	uint32 m_nAppID;
	RTime32 m_rtTimeStarted;
};
static_assert( sizeof( MsgClientOGSBeginSession_t ) == 17 );

struct MsgClientOGSBeginSessionResponse_t
{
	EResult m_eResult;
	uint8 m_bCollecting;
	uint8 m_bCollectingAux;
	uint64 m_ulSessionID;
};
static_assert( sizeof( MsgClientOGSBeginSessionResponse_t ) == 14 );

// Followed by the session's attribute list.
struct MsgClientOGSEndSession_t
{
	uint64 m_ulSessionID;
	RTime32 m_rtTimeEnded;
	// Wider than the int16 that EndSession takes; the value is sign-extended.
	int32 m_nReasonCode;
	uint32 m_cAttributes;
};
static_assert( sizeof( MsgClientOGSEndSession_t ) == 20 );

struct MsgClientOGSEndSessionResponse_t
{
	EResult m_eResult;
};

// Followed by the table's name and the row's attribute list.
struct MsgClientOGSWriteRow_t
{
	static constexpr EMsg k_eMsg = k_EMsgClientOGSWriteRow;
	uint64 m_ulSessionID;
	uint32 m_cAttributes;
};
static_assert( sizeof( MsgClientOGSWriteRow_t ) == 12 );
#pragma pack( pop )

// Delivers an outcome twice: as the result of the API call, and as a callback to the pipe that
// made the call.
void PostResultAndCallback( CBaseUser &user, CBaseAPIJob &job, const CTavokCallback &result )
{
	job.PostAPIResult( result );
	user.PostCallbackToPipe( job.GetHTavokPipe(), result );
}

// The owner is a session or a row, or NULL if the caller's id names none.
template < class TValue >
EResult SetAttribute( auto *pOwner, const char *pchName, TValue value )
{
	// Only strings can be NULL. The test is compiled for pointers alone, because for a number it
	// would refuse a valid 0.
	if constexpr ( std::is_pointer_v< TValue > )
	{
		if ( !value )
			return k_EResultInvalidParameter;
	}
	if ( !pchName )
		return k_EResultInvalidParameter;
	if ( !pOwner )
		return k_EResultFileNotFound;

	// A name that is already present gets the new value, so setting "Rounds" to 3 and then to 4
	// sends one attribute, 4.
	pOwner->m_dictAttributes.FindOrInsert( pchName ) = CTavokVariant( value );
	return k_EResultOK;
}

// Text of 512 characters passes, 513 does not. Data of size 0 passes with any pointer, even NULL;
// otherwise the pointer must be set and the size lie between 1 and the limit, which also rules out
// negative sizes.
bool BIsValidReport( const char *pchText, const void *pvData, int32 cubData, int32 cubMaxData )
{
	return pchText && strlen( pchText ) <= k_cchMaxReportText &&
		( cubData == 0 || ( pvData && cubData > 0 && cubData <= cubMaxData ) );
}
}  // namespace

// The service has begun the sessions for the former account.
void CGameStats::OnAccountChanged( CTavokID )
{
	m_mapSessions.RemoveAll();
	m_mapRows.RemoveAll();
}

TavokAPICall_t CGameStats::GetNewSession( int8 nAccountType, uint64 ulAccountID, uint32 nAppID, RTime32 rtTimeStarted )
{
	auto OnReply = [this]( CBaseAPIJob &job, CClientMsg< MsgClientOGSBeginSessionResponse_t > *pReply ) {
		// Without a reply there is no session id, so the callback carries 0.
		if ( !pReply )
			return PostResultAndCallback( *m_pUser, job, GameStatsSessionStarted_t{ 0, k_EResultServiceUnavailable } );
		// A later GetNewSession has stored its own job id, so this reply records no session and
		// posts nothing.
		if ( job.GetJobID() != m_jobIDGetNewSession )
			return;

		// The session is recorded even if the result is a failure. If its id is already known, its attributes and rows stay.
		const MsgClientOGSBeginSessionResponse_t &body = pReply->Body();
		// The conversion copies the id into a temporary, so that no reference binds to the packed
		// member, which lies unaligned at offset 6.
		m_mapSessions.FindOrInsert( uint64( body.m_ulSessionID ) ).m_bCollecting = body.m_bCollecting;
		PostResultAndCallback( *m_pUser, job,
			GameStatsSessionStarted_t{
				body.m_ulSessionID, body.m_eResult, body.m_bCollecting != 0, body.m_bCollectingAux != 0 } );
	};

	auto *pJob = new CRequestJob< MsgClientOGSBeginSession_t, MsgClientOGSBeginSessionResponse_t >( m_pUser,
		{ "CAPIJobGetNewSession", k_EMsgClientOGSBeginSession, k_EMsgClientOGSBeginSessionResponse, k_EConnectionPriorityNone },
		OnReply );
	pJob->Request().Body() = { nAccountType, ulAccountID, nAppID, rtTimeStarted };
	// The job's id is both the caller's handle and the mark of the latest request that OnReply
	// checks.
	return m_jobIDGetNewSession = m_pUser->StartAPIJob( pJob );
}

// Looks the session up when the job runs, not when EndSession is called, so attributes that are
// added before then are still sent.
class CGameStats::CAPIJobEndSession final : public CRequestJob< MsgClientOGSEndSession_t, MsgClientOGSEndSessionResponse_t >
{
public:
	explicit CAPIJobEndSession( CGameStats &stats )
		: CRequestJob( stats.m_pUser,
			  { "CAPIJobEndSession", k_EMsgClientOGSEndSession, k_EMsgClientOGSEndSessionResponse, k_EConnectionPriorityNone } ),
		  m_stats( stats )
	{}

private:
	bool BYieldingRunAPIJob() override
	{
		const uint64 ulSessionID = Request().Body().m_ulSessionID;
		// Every way out of this job returns true, failures included. The outcome travels in the
		// callback.
		auto BFinish = [&]( EResult eResult ) {
			PostResultAndCallback( *m_pBaseUser, *this, GameStatsSessionEnded_t{ ulSessionID, eResult } );
			return true;
		};

		const CSessionCollectingState *pSession = m_stats.m_mapSessions.FindElement( ulSessionID );
		if ( !pSession )
			return BFinish( k_EResultFileNotFound );

		EResult eResult = k_EResultOK;
		// A session that the service does not collect ends locally: nothing is sent, and the
		// result is k_EResultOK.
		if ( pSession->m_bCollecting )
		{
			// The count has to match the list that follows, so both are taken from the dictionary
			// here, with no wait between them.
			Request().Body().m_cAttributes = pSession->m_dictAttributes.Count();
			AddAttributeList( Request(), pSession->m_dictAttributes );
			// The job waits here, and other calls may change or empty m_mapSessions meanwhile. Do
			// not use pSession after this; the code below works with the id.
			const Reply_t *pReply = YieldingAsk();
			if ( !pReply )
				return BFinish( k_EResultServiceUnavailable );
			if ( GetJobID() != m_stats.m_jobIDEndSession )
				return true;
			eResult = pReply->Body().m_eResult;
		}
		// Any reply removes the session, even one with a failure code. Its uncommitted rows stay
		// in m_mapRows until CommitRow finds that their session is gone.
		m_stats.m_mapSessions.Remove( ulSessionID );
		return BFinish( eResult );
	}

	CGameStats &m_stats;
};

TavokAPICall_t CGameStats::EndSession( uint64 ulSessionID, RTime32 rtTimeEnded, int16 nReasonCode )
{
	auto *pJob = new CAPIJobEndSession( *this );
	// The attribute count stays 0 until the job runs and fills it in.
	pJob->Request().Body() = { ulSessionID, rtTimeEnded, nReasonCode, 0 };
	return m_jobIDEndSession = m_pUser->StartAPIJob( pJob );
}

EResult CGameStats::AddSessionAttributeInt( uint64 ulSessionID, const char *pchName, int32 nData )
{
	return SetAttribute( m_mapSessions.FindElement( ulSessionID ), pchName, nData );
}

EResult CGameStats::AddSessionAttributeString( uint64 ulSessionID, const char *pchName, const char *pchData )
{
	return SetAttribute( m_mapSessions.FindElement( ulSessionID ), pchName, pchData );
}

EResult CGameStats::AddSessionAttributeFloat( uint64 ulSessionID, const char *pchName, float flData )
{
	return SetAttribute( m_mapSessions.FindElement( ulSessionID ), pchName, flData );
}

EResult CGameStats::AddSessionAttributeInt64( uint64 ulSessionID, const char *pchName, int64 llData )
{
	return SetAttribute( m_mapSessions.FindElement( ulSessionID ), pchName, llData );
}

// The row alone is looked up, not its session, so a row whose session has ended still takes
// attributes. Only CommitRow notices.
EResult CGameStats::AddRowAttributeInt( uint64 ulRowID, const char *pchName, int32 nData )
{
	return SetAttribute( m_mapRows.FindElement( ulRowID ), pchName, nData );
}

EResult CGameStats::AddRowAttributeString( uint64 ulRowID, const char *pchName, const char *pchData )
{
	return SetAttribute( m_mapRows.FindElement( ulRowID ), pchName, pchData );
}

EResult CGameStats::AddRowAttributeFloat( uint64 ulRowID, const char *pchName, float flData )
{
	return SetAttribute( m_mapRows.FindElement( ulRowID ), pchName, flData );
}

EResult CGameStats::AddRowAttributeInt64( uint64 ulRowID, const char *pchName, int64 llData )
{
	return SetAttribute( m_mapRows.FindElement( ulRowID ), pchName, llData );
}

EResult CGameStats::AddNewRow( uint64 *pulRowID, uint64 ulSessionID, const char *pchTableName )
{
	if ( !pulRowID )
		return k_EResultInvalidParameter;
	CSessionCollectingState *pSession = m_mapSessions.FindElement( ulSessionID );
	if ( !pSession )
		return k_EResultFileNotFound;

	// One counter serves all sessions, and OnAccountChanged does not reset it, so an id from a
	// former account cannot name a new row.
	const uint64 ulRowID = m_ulNextRowID++;
	m_mapRows.Insert( ulRowID, { ulSessionID, pchTableName, {} } );
	// The row must be entered in both places: CommitRow finds it through the map,
	// CommitOutstandingRows through this set.
	pSession->m_treeRowIDs.Insert( ulRowID );
	*pulRowID = ulRowID;
	return k_EResultOK;
}

EResult CGameStats::CommitRow( uint64 ulRowID )
{
	const CCollectedRow *pRow = m_mapRows.FindElement( ulRowID );
	CSessionCollectingState *pSession = pRow ? m_mapSessions.FindElement( pRow->m_ulSessionID ) : NULL;
	if ( !pSession )
	{
		m_mapRows.Remove( ulRowID );
		return k_EResultFileNotFound;
	}
	if ( pRow->m_dictAttributes.IsEmpty() )
		return k_EResultInvalidState;

	// For a session that is not collected the row is dropped unsent, and the caller still gets
	// k_EResultOK.
	if ( pSession->m_bCollecting )
	{
		CClientMsg< MsgClientOGSWriteRow_t > msg;
		msg.Body() = { pRow->m_ulSessionID, uint32( pRow->m_dictAttributes.Count() ) };
		msg.AddStrData( pRow->m_strTableName );
		AddAttributeList( msg, pRow->m_dictAttributes );
		m_pUser->GetCMInterface().BSendClientMsg( msg );
	}
	// ulRowID is a copy, so it outlives the set element from which CommitOutstandingRows took it.
	// pRow is invalid once the map entry is removed.
	pSession->m_treeRowIDs.Remove( ulRowID );
	m_mapRows.Remove( ulRowID );
	return k_EResultOK;
}

EResult CGameStats::CommitOutstandingRows( uint64 ulSessionID )
{
	const CSessionCollectingState *pSession = m_mapSessions.FindElement( ulSessionID );
	if ( !pSession )
		return k_EResultFileNotFound;

	EResult eResult = k_EResultOK;
	// The loop ends because each successful CommitRow removes the first id from the set. With rows
	// 4, 5 and 6, of which 5 has no attributes, row 4 is committed, 5 gives k_EResultInvalidState,
	// and 5 and 6 remain.
	while ( eResult == k_EResultOK && !pSession->m_treeRowIDs.IsEmpty() )
		eResult = CommitRow( *pSession->m_treeRowIDs.begin() );
	return eResult;
}

EResult CGameStats::SendReportString(
	bool bAccumulated, uint64 ulSessionID, uint32 nSeverity, const char *pchFormat, int32 cubArgs, const void *pvArgs )
{
	// The session only has to be known. Its m_bCollecting is not consulted, so reports go out for
	// uncollected sessions too.
	if ( !m_mapSessions.HasElement( ulSessionID ) )
		return k_EResultFileNotFound;
	if ( !BIsValidReport( pchFormat, pvArgs, cubArgs, k_cubMaxReportArgs ) )
		return k_EResultInvalidParameter;

	CProtoBufMsg< CMsgClientOGSReportString > msg( k_EMsgClientOGSReportString );
	msg.Body().set_accumulated( bAccumulated );
	msg.Body().set_sessionid( ulSessionID );
	msg.Body().set_severity( nSeverity );
	msg.Body().set_formatter( pchFormat );
	// A NULL pointer gets past the check only with size 0. The literal then gives the setter a
	// valid pointer to read no bytes from.
	msg.Body().set_varargs( pvArgs ? pvArgs : "", cubArgs );
	m_pUser->GetCMInterface().BSendProtoBufMsg( msg );
	return k_EResultOK;
}

EResult CGameStats::ReportStringV(
	uint64 ulSessionID, uint32 nSeverity, const char *pchFormat, int32 cubArgs, const void *pvArgs )
{
	return SendReportString( false, ulSessionID, nSeverity, pchFormat, cubArgs, pvArgs );
}

EResult CGameStats::ReportStringAccumulatedV(
	uint64 ulSessionID, uint32 nSeverity, const char *pchFormat, int32 cubArgs, const void *pvArgs )
{
	return SendReportString( true, ulSessionID, nSeverity, pchFormat, cubArgs, pvArgs );
}

EResult CGameStats::ReportString( uint64, uint32, const char *, ... )
{
	Assert( false );
	return k_EResultRemoteCallFailed;
}

EResult CGameStats::ReportStringAccumulated( uint64, uint32, const char *, ... )
{
	Assert( false );
	return k_EResultRemoteCallFailed;
}

// Checks in the same order as SendReportString, so an unknown session is reported before a bad
// argument. A screenshot of exactly 4,194,304 bytes still passes.
EResult CGameStats::ReportBugScreenshot(
	uint64 ulSessionID, const char *pchBugText, int32 cubScreenshot, const void *pvScreenshot )
{
	if ( !m_mapSessions.HasElement( ulSessionID ) )
		return k_EResultFileNotFound;
	if ( !BIsValidReport( pchBugText, pvScreenshot, cubScreenshot, k_cubMaxScreenshot ) )
		return k_EResultInvalidParameter;

	CProtoBufMsg< CMsgClientOGSReportBug > msg( k_EMsgClientOGSReportBug );
	msg.Body().set_sessionid( ulSessionID );
	msg.Body().set_bugtext( pchBugText );
	msg.Body().set_screenshot( pvScreenshot ? pvScreenshot : "", cubScreenshot );
	m_pUser->GetCMInterface().BSendProtoBufMsg( msg );
	return k_EResultOK;
}

void CGameStats::CSessionCollectingState::Validate( CValidator &validator, const char * )
{
	CValidateScope scope( validator, "CSessionCollectingState", this, "sess" );
	ValidateOwned( m_dictAttributes, m_treeRowIDs );
}

void CGameStats::CCollectedRow::Validate( CValidator &validator, const char * )
{
	CValidateScope scope( validator, "CCollectedRow", this, "row" );
	ValidateOwned( m_strTableName, m_dictAttributes );
}

DEFINE_VALIDATE( CGameStats, m_mapSessions, m_mapRows )

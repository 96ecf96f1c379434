#pragma once

// Lets a game or a game server record sessions of play with the service, for its developer to analyse. Every kind of user has
// one. (A player's own stats and achievements are something else: clientdll/stats/.)
//
//	TavokAPICall_t hCall = stats.GetNewSession( nAccountType, ulAccountID, nAppID, rtNow );
//	// GameStatsSessionStarted_t has the session id
//	stats.AddNewRow( &ulRowID, ulSessionID, "Deaths" );
//	stats.AddRowAttributeString( ulRowID, "Weapon", "spear" );
//	stats.CommitRow( ulRowID );                          // sends the row
//	stats.AddSessionAttributeInt( ulSessionID, "Rounds", 3 );
//	stats.EndSession( ulSessionID, rtNow, nReason );     // sends the session's attributes
//
//  - An unknown session or row gives k_EResultFileNotFound; a NULL string or an oversized report k_EResultInvalidParameter.
//  - Nothing is stored on disk or sent again. A row that is committed without a connection is lost.
//  - A second GetNewSession or EndSession supersedes one that still waits: the reply to that one is ignored, and its handle
//    then never completes.

#include "clientdll/gameserver/tavokvariant.h"
#include "clientdll/user/base/userpart.h"
#include "interfaces/iclientgamestats.h"

class CBaseUser;

class CGameStats final : public IClientGameStats, public CUserPart
{
public:
	explicit CGameStats( CBaseUser *pUser ) : CUserPart( *pUser ), m_pUser( pUser ) {}

	TavokAPICall_t GetNewSession( int8 nAccountType, uint64 ulAccountID, uint32 nAppID, RTime32 rtTimeStarted ) override;

	// A session whose end gets no reply stays known, and can be ended again.
	TavokAPICall_t EndSession( uint64 ulSessionID, RTime32 rtTimeEnded, int16 nReasonCode ) override;

	EResult AddSessionAttributeInt( uint64 ulSessionID, const char *pchName, int32 nData ) override;
	EResult AddSessionAttributeString( uint64 ulSessionID, const char *pchName, const char *pchData ) override;
	EResult AddSessionAttributeFloat( uint64 ulSessionID, const char *pchName, float flData ) override;
	EResult AddSessionAttributeInt64( uint64 ulSessionID, const char *pchName, int64 llData ) override;

	EResult AddNewRow( uint64 *pulRowID, uint64 ulSessionID, const char *pchTableName ) override;
	EResult AddRowAttributeInt( uint64 ulRowID, const char *pchName, int32 nData ) override;
	EResult AddRowAttributeString( uint64 ulRowID, const char *pchName, const char *pchData ) override;
	EResult AddRowAttributeFloat( uint64 ulRowID, const char *pchName, float flData ) override;
	EResult AddRowAttributeInt64( uint64 ulRowID, const char *pchName, int64 llData ) override;

	// A row without attributes gives k_EResultInvalidState and stays. A row whose session has ended is dropped.
	EResult CommitRow( uint64 ulRowID ) override;

	// Oldest first. Stops at the first row that fails.
	EResult CommitOutstandingRows( uint64 ulSessionID ) override;

	// The format and its packed arguments (IPCWriteFormatArgs) go to the service as they are; nothing here expands them.
	EResult ReportStringV(
		uint64 ulSessionID, uint32 nSeverity, const char *pchFormat, int32 cubArgs, const void *pvArgs ) override;
	EResult ReportStringAccumulatedV(
		uint64 ulSessionID, uint32 nSeverity, const char *pchFormat, int32 cubArgs, const void *pvArgs ) override;
	EResult ReportBugScreenshot(
		uint64 ulSessionID, const char *pchBugText, int32 cubScreenshot, const void *pvScreenshot ) override;

	// These two work only on a proxy, which packs the arguments and calls the forms above. Here they assert.
	EResult ReportString( uint64, uint32, const char *, ... ) override;
	EResult ReportStringAccumulated( uint64, uint32, const char *, ... ) override;

	void Validate( CValidator &validator, const char *pchName );

private:
	class CAPIJobEndSession;

	struct CSessionCollectingState
	{
		void Validate( CValidator &validator, const char *pchName );

		bool m_bCollecting = false;  // false: the service wants neither rows nor the end of this session
		AttributeDict_t m_dictAttributes;
		CUtlRBTree< uint64 > m_treeRowIDs;  // the uncommitted rows; ids ascend, so this is their order of creation
	};

	struct CCollectedRow
	{
		void Validate( CValidator &validator, const char *pchName );

		uint64 m_ulSessionID = 0;  // that session may have ended
		CUtlString m_strTableName;
		AttributeDict_t m_dictAttributes;
	};

	void OnAccountChanged( CTavokID tavokIDFormer ) override;
	EResult SendReportString(
		bool bAccumulated, uint64 ulSessionID, uint32 nSeverity, const char *pchFormat, int32 cubArgs, const void *pvArgs );

	CBaseUser *const m_pUser;
	uint64 m_ulNextRowID = 1;
	CUtlMap< uint64, CSessionCollectingState > m_mapSessions;
	CUtlMap< uint64, CCollectedRow > m_mapRows;

	// The latest job of each kind. Any other is superseded.
	JobID_t m_jobIDGetNewSession = k_GIDNil;
	JobID_t m_jobIDEndSession = k_GIDNil;
};

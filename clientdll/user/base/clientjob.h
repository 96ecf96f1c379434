#pragma once

// Jobs that work for a user. They are deleted with that user, so they may keep pointers to it and to its components.
// The rules of common/jobs/job.h hold. Take the first form that fits:
//
//	the service sends a message unasked            CMessageJobType, in messagejob.h
//	a call sends one request and gets one reply    CRequestJob, in requestjob.h
//	a call needs more steps                        derive from CAPIJob
//	no call is behind the work                     derive from CClientJob
//
// CAPIJob and CClientJob are for the client user, CUser. Their bases, CBaseAPIJob and CBaseClientJob, are for any user.
//
//	class CCountPlayersJob : public CAPIJob
//	{
//	public:
//		using CAPIJob::CAPIJob;
//
//	private:
//		bool BYieldingRunAPIJob() override
//		{
//			PlayerCount_t result;
//			if ( BYieldingWaitForUserLoggedOn( m_pUser, k_EConnectionPriorityMedium, 20 ) )
//				result.m_cPlayers = ...;
//			PostAPIResult( result );
//			return true;
//		}
//	};
//
//	TavokAPICall_t hCall = pUser->StartAPIJob( new CCountPlayersJob( pUser ) );

#include "common/jobs/job.h"
#include "public/callbacks/callback.h"
#include "public/types/session.h"

class CBaseUser;
class CUser;

// For any job. Returns whether the user is logged on when the wait ends, and still as the same person: a request that was made
// for one account must not go out under the next. While the session is down, it holds the priority and hurries a scheduled
// reconnect; it starts no logon. For a person's account it also waits until the service has said which servers are available.
[[nodiscard]] bool BYieldingWaitForUserLoggedOn( CBaseUser *pUser, EConnectionPriority ePriority, uint32 cSecTimeout );

// For a job that sends several requests whose replies do not say what they answer. Each request gets a job id of its own, so a
// reply that comes after the time limit is dropped, and never taken for the reply to the next request.
//
// Sends the request if the user is logged on, and waits up to 20 seconds. A reply with another id, or a damaged one, counts as
// none.
[[nodiscard]] bool BYieldingAskUnderOwnID( CBaseUser *pUser, IProtoBufMsg &msgRequest, IProtoBufMsg &msgReply, EMsg eReply );

// For any job that has asked the user interface a question under its job id. Returns k_EResultTimeout after 300 frames.
[[nodiscard]] EResult YieldingWaitForUIResult( CBaseUser *pUser );

// What the two families below share: the job is among its owner's dependent jobs for as long as it lives. It outlives a change of
// account, so a job that has waited asks BSameAccount before it files a result, or sends what it has made, for the account.
class CUserOwnedJob : public CJob
{
protected:
	CUserOwnedJob( CBaseUser *pOwner, const char *pchName );
	~CUserOwnedJob() override;

	// Returns false once another person has taken over since the job was made. What was begun before the first logon is for the
	// first person.
	bool BSameAccount() const;

	CBaseUser *const m_pBaseUser;  // NULL for a job of the engine itself

private:
	const int m_cAccountChangesBefore;
};

class CBaseClientJob : public CUserOwnedJob
{
public:
	explicit CBaseClientJob( CBaseUser *pOwner, const char *pchName = "CBaseClientJob" ) : CUserOwnedJob( pOwner, pchName ) {}

	EServerType GetJobType() const override { return k_EServerTypeClient; }

protected:
	// Override the first for a job that a message starts, the second for one that StartJob starts.
	virtual bool BYieldingRunClientJobFromMsg( IMsgNetPacket * ) { return false; }
	virtual bool BYieldingRunClientJob() { return false; }

	bool BYieldingRunJobFromMsg( IMsgNetPacket *pPacket ) override { return BYieldingRunClientJobFromMsg( pPacket ); }
	bool BYieldingRunJob( void * ) override { return BYieldingRunClientJob(); }
};

// If its owner is another kind of user, the job asserts and ends before its body runs.
class CClientJob : public CBaseClientJob
{
public:
	explicit CClientJob( CBaseUser *pOwner, const char *pchName = "CBaseClientJob" );

protected:
	CUser *const m_pUser;

private:
	bool BYieldingRunJobFromMsg( IMsgNetPacket *pPacket ) final;
	bool BYieldingRunJob( void *pvStartParam ) final;
};

// A job behind an interface call. Its id is the call's handle. Its body begins in a later pass than its start, so the
// caller has the handle before any result is posted.
class CBaseAPIJob : public CUserOwnedJob
{
public:
	using ClientMsg_t = CMsgBase_t< ExtendedClientMsgHdr_t >;  // any CClientMsg< T >

	explicit CBaseAPIJob( CBaseUser *pOwner, const char *pchName = "CBaseAPIJob" ) : CUserOwnedJob( pOwner, pchName ) {}

	// The pipe whose call started the job, and that pipe's app. CBaseUser::StartAPIJob sets both; they are 0 until then.
	HTavokPipe GetHTavokPipe() const { return m_hPipe; }
	AppId_t GetAppID() const { return m_nAppID; }
	void SetHTavokPipe( HTavokPipe hPipe ) { m_hPipe = hPipe; }
	void SetAppID( AppId_t nAppID ) { m_nAppID = nAppID; }

	// Completes the call. A job does this at most once.
	void PostAPIResult( const CTavokCallback &result );

	// The limit of each wait for something outside; 20 seconds at first. Work on a thread always has the six hours of all jobs,
	// because the pool can be busy with an install. To shorten a wait that has begun, also call CJobMgr::BRecheckJobTimeout.
	void SetWaitLimit( uint32 cSeconds ) { m_cSecWaitLimit = cSeconds; }

	uint64 GetPauseTimeoutMicroSec( EJobPauseReason ePauseReason ) override;
	EServerType GetJobType() const override;

protected:
	// If the job never ran, because there was no memory for its stack, this completes the call with an empty result,
	// which the host fetches as a failure.
	~CBaseAPIJob() override;

	virtual bool BYieldingRunAPIJob() = 0;

	// Waits up to cSecTimeout for the logon, sends the request, and waits for the reply until the next multiple of 10 seconds
	// above cSecTimeout. A reply with another id, or a damaged one, counts as none.
	[[nodiscard]] bool BYieldingSendProtoBufMsgAndWaitForResponse(
		IProtoBufMsg &msg, EConnectionPriority ePriority, uint32 cSecTimeout, IProtoBufMsg *pResponse, EMsg eExpected );

	// The same, but returns any reply unread. The packet belongs to the job.
	[[nodiscard]] bool BYieldingSendProtoBufMsgAndWaitForPacket(
		IProtoBufMsg &msg, EConnectionPriority ePriority, uint32 cSecTimeout, IMsgNetPacket **ppPacket );

	// The two steps of those, for messages of either form. Sending sets the wait limit.
	[[nodiscard]] bool BYieldingSendRequest( IProtoBufMsg &msg, EConnectionPriority ePriority, uint32 cSecTimeout );
	[[nodiscard]] bool BYieldingSendRequest( ClientMsg_t &msg, EConnectionPriority ePriority, uint32 cSecTimeout );
	[[nodiscard]] bool BYieldingWaitForReply( IProtoBufMsg *pResponse, EMsg eExpected );
	[[nodiscard]] bool BYieldingWaitForReply( ClientMsg_t *pResponse, EMsg eExpected );

	// Called when a wait for a reply has brought a message with another id.
	virtual void OnUnexpectedReply( EMsg ) {}

	bool m_bAPIResultPosted = false;

private:
	bool BYieldingRunJob( void *pvStartParam ) final;
	bool BYieldingRunJobFromMsg( IMsgNetPacket *pPacket ) final;
	bool BYieldingPrepareToSend( EConnectionPriority ePriority, uint32 cSecTimeout );
	IMsgNetPacket *YieldingWaitForPacket( EMsg eExpected );

	HTavokPipe m_hPipe = k_hTavokPipeInvalid;
	AppId_t m_nAppID = 0;
	uint32 m_cSecWaitLimit = 20;
	bool m_bHasRun = false;
};

class CAPIJob : public CBaseAPIJob
{
public:
	explicit CAPIJob( CBaseUser *pOwner, const char *pchName = "CBaseAPIJob" );

protected:
	CUser *const m_pUser;  // NULL if the owner is another kind of user
};

#pragma once

// What the tests and benchmarks of the network share:
//
//	CNetFixture net;
//	CStandIn server( "cm_tcp" );
//	CRecordingOwner owner;
//	owner.Connect( k_EConnectionTypeTCP, AddressOf( server ) );
//	ASSERT_TRUE( net.BRunUntil( [&] { return owner.BHasEvents(); } ) );
//	EXPECT_EQ( owner.TakeEvents(), "connected" );

#include "common/net/net.h"
#include "tests/support/jobloop.h"
#include "tests/support/standin.h"

// The main loop and its jobs with the network layer running, and its sockets in the loop's wait. One at a time.
class CNetFixture : public CJobLoop
{
public:
	CNetFixture();
	~CNetFixture();

	// CNet::Shutdown, for a test that wants it early.
	void ShutDownNetwork();
};

netadr_t AddressOf( const CStandIn &standIn );

// Owns one connection and writes down what it hears. As it goes away, it withdraws and destroys the connection.
class CRecordingOwner : public IConnectionCallback
{
public:
	CRecordingOwner() = default;
	virtual ~CRecordingOwner() { Withdraw(); }
	CRecordingOwner( const CRecordingOwner & ) = delete;
	CRecordingOwner &operator=( const CRecordingOwner & ) = delete;

	// With the service's frames, and k_uNetFlagNoIOCP added. For other ways to connect, set m_hConnection.
	HConnection Connect( EConnectionType eType, const netadr_t &adrRemote, uint32 uNetFlags = 0,
		INetFilterKeyCallback *pKeyCallback = NULL, INetSSLConnectionCallback *pSSLCallback = NULL );

	bool BSend( std::string_view message );
	void Withdraw();

	// What happened since the last call, as in "connected, disconnected 38" or "failed 16".
	std::string TakeEvents() { return std::exchange( m_strEvents, {} ); }
	bool BHasEvents() const { return !m_strEvents.empty(); }

	// Runs the loop until there are events, and takes them; empty when none come.
	std::string AwaitEvents( CMainLoop &loop );

	// Runs the loop until that many messages have arrived in all.
	bool BAwaitMessages( CMainLoop &loop, size_t cMessages );

	void ConnectSucceeded( HConnection hConnection ) override;
	void ConnectFailed( HConnection hConnection, EResult eResult ) override;
	void ConnectionDisconnected( HConnection hConnection, EResult eResult ) override;
	void RecvPkt( CNetPacket *pPacket ) override;

	HConnection m_hConnection = k_hConnectionInvalid;
	std::vector< std::string > m_vecMessages;
	bool m_bKeepMessages = true;  // without, they are only counted
	size_t m_cMessages = 0;
	uint64 m_cubReceived = 0;

private:
	void Record( HConnection hConnection, const std::string &strEvent );

	std::string m_strEvents;
};

#pragma once

// An engine whose components are recording implementations (recorder.h), behind the real dispatchers. It listens where the
// global engine would, so the library's client object and other processes attach to it as usual. It reads and writes its
// frames itself, because a process has only one CIPCServer, and that one belongs to the client object.
//
//	CRecordingEngine engine;
//	CClient game = CClient::Attach();
//	game.Get( &IClientEngine::GetIClientFriends ).SetPersonaName( "Alice" );
//	EXPECT_EQ( engine.m_recorder.Take(), "SetPersonaName( \"Alice\" )" );

#include "clientdll/interfaces/adapter.h"
#include "tests/recording/recorder.h"

#include <memory>
#include <optional>
#include <thread>
#include <vector>

class CUtlBuffer;

// One recording implementation of every interface, without any pipe.
class CRecordingComponents
{
public:
	CRecordingComponents();
	~CRecordingComponents();

	// Serves a request from its function id on. Returns false for an unknown interface.
	bool BDispatch( uint8 nInterfaceID, CUtlBuffer &bufRequest, CUtlBuffer &bufReply );

	CRecorder m_recorder;

	// A test may put implementations of its own here, before the first call.
	HeldInterfaces_t m_impls;

private:
	struct Objects_t;
	std::unique_ptr< Objects_t > m_pObjects;
};

class CRecordingEngine : public CRecordingComponents
{
public:
	static constexpr HTavokUser k_hUser = 1;

	// Needs the address that a CWorld sets.
	CRecordingEngine();
	~CRecordingEngine();

	// The bytes of the latest interface call, from the command byte on. Empty if they were more than a few kilobytes.
	std::string LastRequest();
	std::string LastReply();

	// The next interface call gets these bytes as its reply, and reaches no dispatcher.
	void ScriptReply( const std::string &strReply );

	// What IClientUtils reports as the app of every pipe. The two methods that do so are not recorded.
	std::atomic< AppId_t > m_nAppID = k_uAppIdInvalid;

private:
	class CUtils;

	void Accept();
	void Serve( int fd );
	bool BAnswer( int fd, CUtlBuffer &bufIn, CUtlBuffer &bufOut );
	void AnswerInterfaceCall( int fd, CUtlBuffer &bufIn, CUtlBuffer &bufOut );

	std::unique_ptr< CUtils > m_pUtils;

	int m_fdListener;
	std::thread m_acceptor;
	std::vector< std::pair< int, std::thread > > m_vecConnections;

	std::mutex m_mutex;  // held for a whole call
	std::string m_strLastRequest;
	std::string m_strLastReply;
	std::optional< std::string > m_scriptedReply;
};

/*
 * Runs a real CP2PVoiceSystem against fakes of its transport, its sockets and its helper. While a
 * CVoiceRig lives, g_pJingleWrapper points to its CFakeTransport, so each socket that the system
 * asks for is a CFakeSocket that the test can fill and inspect. Introduce brings in signalling and
 * Receive a datagram, and both then run a frame. What the system reports through the helper's
 * callbacks gathers in one string for TakeEvents, apart from the call statistics and the
 * introducer messages, which have members of their own.
 */
#pragma once

// A voice system without an engine, a service or a network. The test is its main loop, its friends component and all its
// peers. The clocks stand still, and a Frame moves them by 50 ms.

#include "clientdll/p2p/tracker.h"
#include "clientdll/user/base/baseusermessages.h"
#include "clientdll/voice/p2pvoicesystem.h"
#include "tests/support/voice.h"

#include <deque>

// One socket seen from both ends: the system uses the overrides, the test the public members.
// m_bConnected alone decides whether it can send, write and read. GetMessage does not look at that
// flag, so a queued message can be fetched even while it is false.
class CFakeSocket final : public IP2PSocket
{
public:
	~CFakeSocket() override = default;

	// The peer's side.
	std::deque< std::string > m_incoming;
	// One string per send, header and body joined.
	std::vector< std::string > m_sent;
	std::vector< Candidate > m_remoteCandidates;
	IP2PLocalCandidatesNotify *m_pNotify = NULL;
	bool m_bConnected = true;
	bool m_bDead = false;
	// Set by CFakeTransport::DestroySocket instead of freeing the object, so a test can still
	// inspect it. GetMessage asserts that the system no longer reads from it.
	bool m_bDestroyed = false;

	void SetNotify( IP2PLocalCandidatesNotify *pNotify ) override { m_pNotify = pNotify; }
	void AddRemoteCandidate( const Candidate &candidate ) override { m_remoteCandidates.push_back( candidate ); }
	bool CanSend() const override { return m_bConnected; }
	uint64 GetUnsent() const override { return 0; }
	bool BIsWritable() const override { return m_bConnected; }
	bool BIsReadable() const override { return m_bConnected; }
	bool IsDead() const override { return m_bDead; }

	int SendWithHeader( std::span< const uint8 > header, std::span< const uint8 > body, EP2PSocketType, bool ) override
	{
		// emplace_back makes the string from the header and append adds the body to that same
		// string, so the result counts both: a header of 4 bytes and a body of 10 give 14.
		return int( m_sent.emplace_back( header.begin(), header.end() ).append( body.begin(), body.end() ).size() );
	}

	bool GetMessage( CUtlVector< uint8 > *pvecMessage ) override
	{
		Assert( !m_bDestroyed );
		if ( m_incoming.empty() )
			return false;
		pvecMessage->Purge();
		// The bytes are copied out before pop_front destroys the string that holds them.
		pvecMessage->SetFromArray( reinterpret_cast< const uint8 * >( m_incoming[0].data() ), int( m_incoming[0].size() ) );
		m_incoming.pop_front();
		return true;
	}

	// Of no interest to the tests.
	EP2PSocketType GetSocketType() const override { return P2PSOCKET_UDP; }
	const char *GetLocalName() const override { return ""; }
	void CopyLocalName( char *, uint32 ) const override {}
	void CopyRemoteName( char *, uint32 ) const override {}
	void ClearRemoteCandidates() override {}
	void ConnectToRemoteCandidates() override {}
	// This and the two methods after it report nothing even when m_incoming has messages. Delivery
	// goes through GetMessage alone.
	bool BIsDataAvailable() const override { return false; }
	uint32 GetNextMessageSize() const override { return 0; }
	bool ReadMessage( void *, uint32 ) override { return false; }
	bool BIsRelayed() const override { return false; }
	netadr_t GetRemoteAddress() const override { return {}; }
	EP2PDisconnectReason GetDisconnectReason() const override { return k_eP2PDisconnectReasonNone; }
	const char *GetDisconnectReasonString() const override { return ""; }
	void SetTimeout( uint32 ) override {}
	uint32 GetTimeout() const override { return 0; }
	void SetPortAllocatorFlags( uint32 ) override {}
	uint32 GetPortAllocatorFlags() const override { return 0; }
	uint64 GetBytesTransferred( EP2PDirection ) const override { return 0; }
	bool BConnectionDescriptionChanged() override { return false; }
	const char *GetConnectionDescription() const override { return ""; }
};

class CFakeTransport final : public IP2PJingleWrapper
{
public:
	// A deque, because emplace_back leaves references to its older elements valid. The system
	// keeps pointers to earlier sockets while new ones are made, which a vector would break when
	// it grows.
	std::deque< CFakeSocket > m_sockets;  // all that were ever made

	IP2PSocket *CreateSocket( EP2PSocketType, const char *, const char *, const netadr_t *, const netadr_t *, uint32 ) override
	{
		return &m_sockets.emplace_back();
	}

	// The cast holds because CreateSocket makes nothing but CFakeSocket.
	void DestroySocket( IP2PSocket *pSocket, bool ) override { static_cast< CFakeSocket * >( pSocket )->m_bDestroyed = true; }
	bool Init( IP2PLocalCandidatesNotify * ) override { return true; }
	void Shutdown() override {}
	void Think() override {}
	uint32 GetTimeMS() const override { return 0; }
	void SetLogFunc( LogFunc_t ) override {}
	void SetDefaultPortAllocatorFlags( uint32 ) override {}
	void Validate( CValidator &, const char * ) override {}
};

// It takes incoming calls only if the working directory has the audio library.
class CVoiceRig : private IP2PVoiceHelper
{
public:
	static constexpr CTavokID k_idMe{ 1, k_EUniversePublic, k_EAccountTypeIndividual };
	static constexpr CTavokID k_idBob{ 2, k_EUniversePublic, k_EAccountTypeIndividual };
	// The one user whose calls BAcceptCallFrom turns down.
	static constexpr CTavokID k_idIgnored{ 3, k_EUniversePublic, k_EAccountTypeIndividual };
	static constexpr CTavokID k_idRoom{ 9, 0, k_EUniversePublic, k_EAccountTypeChat };
	static constexpr netadr_t k_adrRelay{ 0x0A000001, 4380 };

	CVoiceRig()
	{
		// A rate of 0 stops the clocks, and they are set 10 seconds on. From here time passes in
		// Frame alone.
		Plat_MoveClocks( 0, 10 );
		// The test microphone is installed before the engine starts, so that a device the engine
		// creates is this one.
		CTestMicrophone::Install( false );
		GVoiceEngine().Init();
		RestartSystem();
	}

	~CVoiceRig()
	{
		// The system ends first, while the engine and the fake transport that it uses are still in
		// place. Then the real transport returns and the clocks run again.
		m_pSystem->Shutdown();
		GVoiceEngine().Shutdown();
		g_pJingleWrapper = m_pRealTransport;
		Plat_MoveClocks( 1, 0 );
	}

	// Afterwards TakeEvents has only what the old system said at its end.
	void RestartSystem()
	{
		m_strEvents.clear();
		m_vecIntroducerSent.clear();
		// Null on the first call, which comes from the constructor.
		if ( m_pSystem )
			m_pSystem->Shutdown();
		// The old system holds pointers to these sockets until its Shutdown has returned, so they
		// cannot be cleared earlier.
		m_transport.m_sockets.clear();
		m_pSystem = new CP2PVoiceSystem;
		m_pSystem->Init( this, {}, k_adrRelay );
	}

	// The microphone delivers the samples in the first frame.
	void Frame( const Samples_t &samples = {}, int cFrames = 1, double flSecondsPerFrame = 0.0501 )
	{
		// This replaces whatever an earlier frame left unread, so a call without samples also
		// silences the microphone.
		CTestMicrophone::s_samples = samples;
		for ( ; cFrames > 0; cFrames-- )
		{
			// Time moves first, so that the microphone and the system both see the new time in
			// this frame.
			Plat_MoveClocks( 0, flSecondsPerFrame );
			GVoiceEngine().MicrophoneThink();
			m_pSystem->RunFrame( false, {}, k_adrRelay );
		}
	}

	// Twenty frames make a second: 1.5 gives 30 frames. Less than 0.025 rounds to no frame at all.
	// The microphone is silent meanwhile.
	void Wait( double flSeconds ) { Frame( {}, int( lround( flSeconds * 20 ) ) ); }

	static Candidate MakeCandidate( const char *pchType = "local", const char *pchProtocol = "udp" )
	{
		return { "voice", pchProtocol, "10.0.0.2", 5000, 1.0f, "user", "secret", pchType, "eth0", 0, 4 };
	}

	// What the service delivers when another user calls.
	static std::string CallFrom( CTavokID tavokID, CTavokID tavokIDChat = {}, const Candidate &candidate = MakeCandidate() )
	{
		CUtlBuffer buf;
		WriteTrackerPayload(
			{ TrackerToClientRelayRemoteCandidates, k_idMe, tavokID, tavokIDChat.ToUint64(), tavokIDChat.ToUint64(), 1 },
			candidate, buf );
		return std::string( buf.PeekRemaining() );
	}

	// Delivers an introducer message, whose length field may lie, and runs a frame.
	void Introduce( std::string_view payload, std::optional< uint32 > cubClaimed = {} )
	{
		auto pBody = std::make_unique< MsgClientP2PIntroducerData_t >();
		// A payload longer than m_Data is cut to fit, but the length below still states its full
		// size unless cubClaimed replaces it.
		payload.copy( reinterpret_cast< char * >( pBody->m_Data ), sizeof( pBody->m_Data ) );
		pBody->m_cubDataLen = cubClaimed.value_or( payload.size() );
		m_pSystem->OnIntroducerMessageReceived( k_idMe, *pBody );
		Frame();
	}

	HVoiceCall AnswerCallFromBob()
	{
		Introduce( CallFrom( k_idBob ) );
		// Introduce has already run a frame, so the system has had its chance to register the call
		// before the handle is looked up by the two users.
		const HVoiceCall hCall = m_pSystem->FindFriendVoiceChatHandle( k_idMe, k_idBob );
		m_pSystem->VoiceAnswer( hCall );
		return hCall;
	}

	// The newest socket. The system must have made one before this is called, since back() of an
	// empty deque is undefined.
	CFakeSocket &Socket() { return m_transport.m_sockets.back(); }

	// Delivers a datagram on the newest socket, and runs a frame.
	void Receive( const std::string &strMessage )
	{
		Socket().m_incoming.push_back( strMessage );
		Frame();
	}

	// Two fixed bytes, then the sequence number and the payload's length in 16 bits each, low byte
	// first, then the payload. Number 258 with "ab" gives 5 2, 2 1, 2 0, "ab".
	static std::string VoiceRecord( int nSequence, const std::string &strPayload )
	{
		return "\5\2" + U16( nSequence ) + U16( strPayload.size() ) + strPayload;
	}

	// What the system has told the friends component since the last call: "incoming 100; ended 100 with 0; ".
	std::string TakeEvents() { return std::exchange( m_strEvents, "" ); }

	CP2PVoiceSystem *m_pSystem = NULL;
	CFakeTransport m_transport;
	std::vector< std::string > m_vecIntroducerSent;
	VoiceCallStats_t m_lastStats;

private:
	void Note( const char *pchEvent ) { m_strEvents += pchEvent + std::string( "; " ); }

	void SendIntroducerMessage( const void *pvData, uint32 cubData ) override
	{
		m_vecIntroducerSent.emplace_back( static_cast< const char * >( pvData ), cubData );
	}

	void OnIncomingVoiceCall( HVoiceCall hCall, CTavokID, CTavokID, bool bReply ) override
	{
		Note( CFormatBuffer< 64 >( "%s %d", bReply ? "reply" : "incoming", hCall ) );
	}

	void OnVoiceCallEnded( HVoiceCall hCall, uint32 unCode ) override
	{
		Note( CFormatBuffer< 64 >( "ended %d with %u", hCall, unCode ) );
	}
	void OnVoiceResumeRequested( HVoiceCall hCall ) override { Note( CFormatBuffer< 64 >( "resume %d", hCall ) ); }

	void OnChatRoomVoiceStatus( CTavokID tavokIDChat, CTavokID tavokID ) override
	{
		// The callback carries no status, so it is asked for at once and the event shows the value
		// of that moment.
		Note( CFormatBuffer< 64 >( "status %d", m_pSystem->GetChatRoomVoiceStatus( tavokIDChat, tavokID ) ) );
	}

	void ReportVoiceCallStats( HVoiceCall, const VoiceCallStats_t &stats ) override { m_lastStats = stats; }
	bool BAcceptCallFrom( CTavokID tavokID ) override { return tavokID != k_idIgnored; }
	void OnP2PConnectionTypeChanged( int, int ) override {}

	// Declared after m_transport, whose address it installs. Member initializers run before the
	// constructor's body, so the fake is in place before the first system starts.
	IP2PJingleWrapper *const m_pRealTransport = std::exchange( g_pJingleWrapper, &m_transport );
	std::string m_strEvents;
};

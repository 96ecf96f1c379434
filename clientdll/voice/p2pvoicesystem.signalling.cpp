// Setting calls up: the introducer messages that carry candidates and refusals between two users.

#include "clientdll/p2p/tracker.h"
#include "clientdll/user/base/baseusermessages.h"
#include "clientdll/voice/p2pvoicesystem.h"
#include "clientdll/voice/voicelog.h"

static constexpr size_t k_cubMinTrackerPayload = 10;

// The call belongs to a room only if the header's key is the id of a chat account.
static VoiceCallParties_t GetParties( const TrackerHeader_t &header )
{
	// Only the remote key is read here. AddLocalCandidate writes the room's id into both keys. For
	// a call between friends the key is not a chat account, so the parties get an empty room id.
	const CTavokID tavokIDChat( header.m_ulRemoteKey );
	return { header.m_tavokIDLocal, header.m_tavokIDRemote, tavokIDChat.BChatAccount() ? tavokIDChat : CTavokID() };
}

void CP2PVoiceSystem::OnIntroducerMessageReceived( CTavokID, const MsgClientP2PIntroducerData_t &body )
{
	VoiceLog( body.m_tavokID, "CP2PVoiceSystem::OnIntroducerMessageReceived()\n" );
	// The bytes are copied into m_Packets because they belong to the caller's message, while the
	// queue is worked off later.
	const std::span< const uint8 > payload = GetTrackerPayload( body );
	m_Packets.AddToTail();
	m_Packets.Tail().SetFromArray( payload.data(), int( payload.size() ) );
}

void CP2PVoiceSystem::DispatchTrackerPayload( std::span< const uint8 > payload )
{
	// This test only covers reading the kind. A refusal is just the first k_cubTrackerNack bytes
	// of a header, so each handler checks again for the size that its own message needs.
	if ( payload.size() < k_cubMinTrackerPayload )
		return VoiceLog( {}, "Received undersized packet from tracker %d\n", int( payload.size() ) );

	const ETrackerMsgKind eKind = ReadTrackerHeader( payload ).m_eKind;
	if ( eKind == TrackerToClientRequestConnectionNack )
		OnConnectionNack( payload );
	else if ( eKind == TrackerToClientRelayRemoteCandidates )
		OnRemoteCandidates( payload );
	else
		AssertMsg( false, "Unknown tracker message type %d", eKind );
}

void CP2PVoiceSystem::OnConnectionNack( std::span< const uint8 > payload )
{
	if ( payload.size() < k_cubTrackerNack )
		return VoiceLog( {}, "Malformed TrackerToClientRequestConnectionNack, got %d bytes\n", int( payload.size() ) );

	// The header is that of the side that refused.
	VoiceCallParties_t parties = GetParties( ReadTrackerHeader( payload ) );
	// If B refuses A, the header says local B and remote A. On A's side the swap gives local A and
	// remote B, which are the parties under which A's call is found.
	std::swap( parties.m_tavokIDLocal, parties.m_tavokIDRemote );
	// A call that has already hung up is not found, so a second refusal for the same call does
	// nothing.
	if ( CVoiceClient *pCall = FindCall( parties ) )
	{
		VoiceLog( parties.m_tavokIDRemote, "Call rejected by remote\n" );
		pCall->HangUp( "call rejected" );
	}
}

void CP2PVoiceSystem::OnRemoteCandidates( std::span< const uint8 > payload )
{
	// Unlike a refusal, this message needs the whole header, because the size of the candidate
	// blob is read from it and the blob starts right behind it.
	if ( payload.size() < sizeof( TrackerHeader_t ) )
		return VoiceLog( {}, "Malformed TrackerToClientRelayRemoteCandidates, got %d bytes\n", int( payload.size() ) );

	TrackerHeader_t header = ReadTrackerHeader( payload );
	const std::span< const uint8 > blob = payload.subspan( sizeof( header ) );
	AssertAs( header.m_usCandidateBlobSize == blob.size(),
		"msg->m_usCandidateBlobSize == bufsize - sizeof( TrackerToClientRelayRemoteCandidates )" );
	// The sizes must match exactly, so both missing and surplus bytes drop the message. This
	// happens before AcceptCall, so a malformed message neither creates a call nor sends a
	// refusal.
	if ( header.m_usCandidateBlobSize != blob.size() )
	{
		return VoiceLog( {}, "Malformed TrackerToClientRelayRemoteCandidates, got %d bytes when expecting %d bytes\n",
			int( blob.size() ), header.m_usCandidateBlobSize );
	}

	const VoiceCallParties_t parties = GetParties( header );
	VoiceLog( parties.m_tavokIDRemote, "Incoming call\n" );
	// The header already names this user as local, so the parties are used unswapped. The same
	// path serves a new call, a reply to a call of this side and further candidates of a call that
	// exists.
	CVoiceClient *pCall = AcceptCall( parties, header.m_bDialing );
	if ( !pCall )
	{
		// The refusal is the received header with another kind, cut to k_cubTrackerNack bytes.
		// Since the parties stay as they are, OnConnectionNack has to swap them at the other end.
		header.m_eKind = TrackerToClientRequestConnectionNack;
		return m_pHelper->SendIntroducerMessage( &header, k_cubTrackerNack );
	}

	CUtlVector< Candidate > vecCandidates = CandidatesFromBlob( blob );
	// The NAT type is taken from the first candidate, or is 0 if the blob holds none. An empty
	// blob still reaches the call.
	pCall->OnIncomingCall( vecCandidates.IsEmpty() ? 0 : vecCandidates[0].m_eNATType, m_adrSTUN, m_adrRelay );
	// The last argument is true when the peer is replying rather than dialing. The helper is told
	// for every accepted message, so it can get the same handle several times.
	m_pHelper->OnIncomingVoiceCall( pCall->GetHandle(), parties.m_tavokIDRemote, parties.m_tavokIDChatRoom, !header.m_bDialing );
	pCall->AddRemoteCandidates( vecCandidates );

	// Reflecting answers at once, while auto answer and rooms only schedule the answer. Any other
	// call is left for VoiceAnswer.
	if ( GVoiceEngine().BAutoReflectVoice() )
		pCall->Answer();
	else if ( m_bAutoAnswer || parties.BChatRoom() )
		pCall->ScheduleAutoAnswer();
}

// Returns the call that the peer's candidates are for, which may be a new one, or NULL to refuse them. A friend who is not
// dialing replies to a call of this side. If that call has been hung up meanwhile, the refusal ends the friend's ringing.
CVoiceClient *CP2PVoiceSystem::AcceptCall( const VoiceCallParties_t &parties, bool bPeerDialing )
{
	// The tests form one chain in which each refusal logs its reason and falls through to the NULL
	// at the end. Audio is initialized only after the lookup, so candidates for an existing call
	// do not start it again. In a room, a reply that finds no call may create one; between friends
	// it may not.
	const CTavokID tavokIDRemote = parties.m_tavokIDRemote;
	if ( m_bDoNotDisturb )
		VoiceLog( tavokIDRemote, "Rejected (Do Not Disturb Set)\n" );
	else if ( !m_pHelper->BAcceptCallFrom( tavokIDRemote ) )
		VoiceLog( tavokIDRemote, "Rejected (BAcceptCallFrom() false)\n" );
	else if ( CVoiceClient *pCall = FindCall( parties ) )
		return pCall;
	else if ( !bPeerDialing && !parties.BChatRoom() )
		VoiceLog( tavokIDRemote, "Rejected (reply to a call that has ended)\n" );
	else if ( !GVoiceEngine().InitAudio() )
		VoiceLog( tavokIDRemote, "Failed to initialize sound system\n" );
	else if ( parties.BChatRoom() && !GetChatRoom( parties.m_tavokIDChatRoom ) )
		VoiceLog( tavokIDRemote, "Rejected (Unknown Chat Room %s)\n", parties.m_tavokIDChatRoom.FormatText() );
	else
		return CreateCall( parties );
	// OnRemoteCandidates turns this NULL into a refusal sent to the peer.
	return NULL;
}

void CP2PVoiceSystem::AddLocalCandidate( CTavokID tavokIDLocal, CTavokID tavokIDRemote, bool bDialing, CTavokID tavokIDChat,
	const Candidate &candidate, const netadr_t &adrRelay )
{
	if ( m_nPortTypes != 0 )
	{
		char szRelay[k_cchNetAdrMax];
		adrRelay.ToString( szRelay, sizeof( szRelay ) );
		VoiceLog( tavokIDRemote, "lp %s rp %s relay %s candidate %s:%d %s %g %s %s\n", tavokIDLocal.FormatText(),
			tavokIDRemote.FormatText(), szRelay, candidate.m_pchAddress.Get(), candidate.m_usPort, candidate.m_pchProtocol.Get(),
			candidate.m_flPreference, candidate.m_pchType.Get(), candidate.m_pchUsername.Get() );
		// A candidate that is filtered out is simply not sent. The call itself goes on with the
		// others.
		if ( BIsCandidateFilteredOut( tavokIDLocal, tavokIDRemote, candidate ) )
			return;
	}
	VoiceLog( tavokIDRemote, "AddLocalCandidate( %s ) %s:%d %s %s\n", tavokIDLocal.FormatText(), candidate.m_pchAddress.Get(),
		candidate.m_usPort, candidate.m_pchType.Get(), candidate.m_pchProtocol.Get() );

	TrackerHeader_t header;
	header.m_tavokIDLocal = tavokIDLocal;
	header.m_tavokIDRemote = tavokIDRemote;
	header.m_ulLocalKey = header.m_ulRemoteKey = tavokIDChat.ToUint64();
	// AcceptCall on the other side uses this flag to tell a new call from a reply to its own.
	header.m_bDialing = bDialing;
	header.SetRelayServer( adrRelay );

	CUtlBuffer buf;
	WriteTrackerPayload( header, candidate, buf );
	m_pHelper->SendIntroducerMessage( buf.Base(), buf.TellPut() );
}

// Returns true if a set bit forbids the candidate. With m_nPortTypes = 0x9 (no local UDP, no TCP),
// a local udp and a local tcp candidate are both dropped, but a relay candidate over udp is sent.
// With 0x1 alone, the local tcp one passes too.
bool CP2PVoiceSystem::BIsCandidateFilteredOut( CTavokID tavokIDLocal, CTavokID tavokIDRemote, const Candidate &candidate ) const
{
	const CUtlString &strType = candidate.m_pchType, &strProtocol = candidate.m_pchProtocol;
	const char *pchLocal = tavokIDLocal.FormatText();
	if ( ( m_nPortTypes & k_EVoicePortTypeNoLocalUDP ) && strType == k_szCandidateTypeLocal && strProtocol == "udp" )
		VoiceLog( tavokIDRemote, "Ignoring local udp candidate for %s\n", pchLocal );
	else if ( ( m_nPortTypes & k_EVoicePortTypeNoSTUN ) && strType == k_szCandidateTypeSTUN )
		VoiceLog( tavokIDRemote, "Ignoring stun candidate for %s for proto %s\n", pchLocal, strProtocol.Get() );
	else if ( ( m_nPortTypes & k_EVoicePortTypeNoTCP ) && ( strProtocol == "tcp" || strProtocol == "ssltcp" ) )
		VoiceLog( tavokIDRemote, "Ignoring %s candidate for %s\n", strProtocol.Get(), pchLocal );
	else if ( ( m_nPortTypes & k_EVoicePortTypeNoRelay ) && strType == k_szCandidateTypeRelay )
		VoiceLog( tavokIDRemote, "Ignoring relay candidate for %s\n", pchLocal );
	else
		return false;
	return true;
}

/*
 * Plays one UDP connection against a scripted server on loopback-style test fixtures.
 * BLiveConnection connects, then for each step of the input moves the clock, runs a frame and lets
 * the server send the datagram; finally it destroys the connection and checks what the owner
 * heard. An input is accepted when the owner got at least one message. Step, Whole and Fragment
 * build the samples in the same framing.
 */
#include "common/net/udpconnection.h"
#include "tests/fuzz/fuzz.h"
#include "tests/support/udppeer.h"

// An input is a connection's life. Its first byte says whether it begins with a search; then come datagrams, each
// behind its length and the time that passes before it.

namespace
{
constexpr double k_flSecondsAStep = 0.1;

std::string Step( const UDPPktHdr_t &hdrGiven, std::string_view payload = {}, char cTimeSteps = 0 )
{
	UDPPktHdr_t hdr = hdrGiven;
	hdr.m_cbPkt = payload.size();
	hdr.m_nSrcConnectionID = CScriptedUDPServer::k_nConnectionID;
	// The first byte counts header and payload together, so the sum must stay within 255.
	return std::string{ char( sizeof( hdr ) + payload.size() ), cTimeSteps } + PacketBytes( hdr, payload );
}

std::string Whole( EUDPPktType eType, uint32 nSeq, uint32 nSeqAcked, std::string_view payload = {}, char cTimeSteps = 0 )
{
	// A message in a single packet: it starts at its own sequence number, and its size is that of
	// the payload.
	UDPPktHdr_t hdr = { .m_nPktType = eType,
		.m_nSeqThis = nSeq,
		.m_nSeqAcked = nSeqAcked,
		.m_nPktsInMsg = 1,
		.m_nMsgStartSeq = nSeq,
		.m_cbMsgData = uint32( payload.size() ) };
	return Step( hdr, payload, cTimeSteps );
}

std::string Fragment( uint32 nSeq, char cTimeSteps = 0 )
{
	// One of three packets of a message that starts at 4. Three times the four bytes of "part"
	// make the 12 of m_cbMsgData.
	return Step(
		{ .m_nPktType = k_EUDPPktTypeData, .m_nSeqThis = nSeq, .m_nPktsInMsg = 3, .m_nMsgStartSeq = 4, .m_cbMsgData = 12 },
		"part", cTimeSteps );
}

std::vector< std::string > Samples()
{
	std::string strChallenge = Whole( k_EUDPPktTypeChallenge, 1, 1, std::string( sizeof( ConnectChallenge ), '\0' ) );
	// The fragments are sent as 6, 4, 5, out of order. The 31 steps before the datagram amount to
	// 3.1 seconds.
	std::string strTalk = Whole( k_EUDPPktTypeData, 3, 2, "hello" ) + Fragment( 6 ) + Fragment( 4, 3 ) + Fragment( 5 ) +
		Step( { .m_nPktType = k_EUDPPktTypeDatagram, .m_nFlags = k_nUDPPktFlagNack, .m_nSeqAcked = 4 } ) +
		Whole( k_EUDPPktTypeDatagram, 0, 9, "datagram", 31 ) + Whole( k_EUDPPktTypeDisconnect, 7, 12 );
	return { '\0' + strChallenge + Whole( k_EUDPPktTypeAccept, 2, 2 ) + strTalk,
		'\1' + strChallenge + Whole( k_EUDPPktTypeAccept, 2, 1, {}, 1 ) + strTalk };
}

// Answers every message, so that acknowledgements have a window to act on.
class CAnsweringOwner : public CRecordingOwner
{
	void RecvPkt( CNetPacket *pPacket ) override
	{
		CRecordingOwner::RecvPkt( pPacket );
		BSend( std::string( 6 * k_nMaxDatagramSize, 'x' ) );
	}
};

// Handles go on counting, so the input cannot know the id; its lowest byte, which the router ignores, stays.
void AddressTo( HConnection hConnection, std::string &strDatagram )
{
	if ( strDatagram.size() < sizeof( UDPPktHdr_t ) )
		return;
	auto *pHdr = reinterpret_cast< UDPPktHdr_t * >( strDatagram.data() );
	// XOR turns a field of 0 into this connection's id, while other upper bits still name a
	// different connection.
	pHdr->m_nDstConnectionID ^= hConnection << k_cConnectionIDShift;
}

bool BLiveConnection( const uint8 *pubData, uint32 cubData )
{
	// Kept for all inputs and never deleted, so its destructor does not run at exit.
	static CNetFixture &s_net = *new CNetFixture;
	static CScriptedUDPServer s_server;
	if ( cubData == 0 )
		return false;

	CAnsweringOwner owner;
	const netadr_t rgAdrs[] = { s_server.GetAddress(), s_server.GetAddress() };
	// An even first byte offers one address, an odd one two, both of the same server.
	owner.m_hConnection = CNet::AsyncConnect(
		k_EConnectionTypeUDP, &owner, rgAdrs, 1 + pubData[0] % 2, k_uNetFlagNoIOCP, NULL, NULL, NULL, eNetQOSLevelMedium );

	for ( std::string_view rest( reinterpret_cast< const char * >( pubData + 1 ), cubData - 1 ); rest.size() >= 2; )
	{
		// substr cuts a length that exceeds the rest, and the advance below uses the size really
		// taken, so it stays in range.
		std::string strDatagram( rest.substr( 2, uint8( rest[0] ) ) );
		Plat_MoveClocks( 0, uint8( rest[1] ) * k_flSecondsAStep );
		rest.remove_prefix( 2 + strDatagram.size() );
		s_net.RunFrame();
		AddressTo( owner.m_hConnection, strDatagram );
		s_server.SendBytes( strDatagram );
	}
	// The connection was given a pointer to owner, a local, so it has to go before owner does.
	CNet::DestroyConnectionNow( owner.m_hConnection );

	std::string strEvents = owner.TakeEvents();
	// These are the permitted histories; anything else is an error.
	for ( const char *pchSound : { "", "failed 35", "connected", "connected, disconnected 1", "connected, disconnected 37",
			  "connected, disconnected 38" } )
	{
		if ( strEvents == pchSound )
			return owner.m_cMessages > 0;
	}
	Error( "The owner heard \"%s\"\n", strEvents.c_str() );
}
}  // namespace

static CFuzzEntry s_entry( "udp", Samples, BLiveConnection );

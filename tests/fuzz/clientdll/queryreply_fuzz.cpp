/*
 * Gives one message to three readers in turn: a socket that asks for details, one that asks for
 * players, and a source for master server lists. They report to one shared object, which aborts on
 * a bad report and counts the good ones. The readers live for the whole process, so what they
 * remember can pass from one input to the next.
 */
#include "clientdll/matchmaking/browser/gameserversource.h"
#include "clientdll/matchmaking/browser/serverinfo.h"
#include "clientdll/matchmaking/browser/serverrecords.h"
#include "clientdll/matchmaking/browser/serversocket.h"
#include "tests/fuzz/fuzz.h"

#include <stdlib.h>

using namespace std::literals;

// Messages without their marker: details in both formats, players, rules, a challenge, and two pages of a master.
static std::vector< std::string > Samples()
{
	// A literal is broken off after a hex escape when a hex digit follows, as in \x01 before "dl",
	// because the escape would take in the d as well. The s suffix keeps the zero bytes, at which
	// a plain literal would end.
	return { "I\x11Name\0map\0Dir\0Game\0\xF2\x03\x02\x10\x01"
			 "dl\0\x01"
			 "1.0/2.3\0\xF1\x87\x69"
			 "12345678\x8C\x69TV\0tags\0"
			 "12345678"s,
		"m1.2.3.4:5\0Name\0map\0dir\0Game\0\x02\x10\x2F"
		"dl\0\x01"
		"a\0b\0\0"
		"1234567812\x01\x01"s,
		"D\x02\0Ann\0\x05\0\0\0\0\0\x80\x3F\x01"
		"Bob\0\x06\0\0\0\0\0\0\x40"s,
		"E\x02\0gravity\0"
		"800\0mode\0\0"s,
		"A1234", "f\n\x0A\0\0\x01\x69\x87\x0A\0\0\x02\x69\x88"s, "f\n\x0A\0\0\x01\x69\x87\0\0\0\0\0\0"s };
}

namespace
{
// Nobody listens there. The answer to a challenge goes to it.
constexpr netadr_t k_adrSender( 0x7F000001, 9 );

struct Reports_t final : IServerRefreshResponse, IMasterServerResponse
{
	void ServerDetailsReceived( const netadr_t &, double, const serverinfo_t &info ) override
	{
		serverlist_serveritem_t server;
		server.ApplyReply( info, info.m_usGamePort == 0, 0 );
		Check( strlen( server.m_szServerName ) < 64 && strlen( server.m_szTags ) < 128 && server.m_cPlayers >= 0 );
	}
	void PlayerReceived( const char *pchName, int32, float ) override { Check( *pchName ); }
	void RuleReceived( const char *pchRule, const char *pchValue ) override { Check( *pchRule && strlen( pchValue ) < 128 ); }
	// An end of the player list counts as a report even if no player came before it.
	void PlayersComplete() override { Check( true ); }
	void OnMasterListedServer( uint32, uint16 usQueryPort ) override { Check( usQueryPort != 0 ); }
	void OnMasterListedNone() override {}

	// Counts a report once it has passed. BReadReply resets the counter before each message and
	// reads it afterwards.
	void Check( bool bSound )
	{
		if ( !bSound )
			abort();
		m_cReports++;
	}

	int m_cReports = 0;
};

struct Readers_t
{
	Readers_t()
	{
		// The list is never saved, because its folder cannot exist.
		CUtlVector< netadr_t > vecMasters;
		vecMasters.AddToTail( k_adrSender );
		g_MasterServerList.Load( "/dev/null/MasterServer2.vdf", vecMasters );
	}

	// Must stay the first member, because the readers below are constructed with a reference to
	// it.
	Reports_t m_reports;
	CServerSocket m_details{ m_reports, k_EServerQueryDetails };
	CServerSocket m_players{ m_reports, k_EServerQueryPlayers };
	CMasterServerGameServerSource m_master{ m_reports };
};
}  // namespace

static bool BReadReply( const uint8 *pubData, uint32 cubData )
{
	static Readers_t s_readers;
	CMsgBuffer msg;
	msg.WriteBuf( cubData, pubData );
	msg.SetNetAddress( k_adrSender );

	// Each reader gets its own copy, so that what one has consumed is still there for the next.
	CMsgBuffer msgForDetails = msg, msgForPlayers = msg;
	s_readers.m_reports.m_cReports = 0;
	s_readers.m_details.Process( msgForDetails );
	s_readers.m_players.Process( msgForPlayers );
	s_readers.m_master.Process( msg );
	// A sound message may cause no report, as the challenge "A1234" does. For such a message it is
	// enough that the players' socket did not read past the end.
	return s_readers.m_reports.m_cReports > 0 || !msgForPlayers.BIsBadRead();
}

static CFuzzEntry s_entry( "queryreply", Samples, BReadReply );

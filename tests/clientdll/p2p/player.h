#pragma once

// A user with a user interface and a running game, as the stories of this folder need one.

#include "tests/support/matchers.h"

#include "clientdll/p2p/candidate.h"
#include "core1/utlbuffer.h"
#include "interfaces/iclientnetworking.h"
#include "public/callbacks/p2p.h"
#include "tests/fixture/world.h"
#include "tests/support/bytes.h"

#include <optional>

inline constexpr AppId_t k_nGame = 480;

class CPlayer
{
public:
	// Without an account the user does not log on.
	explicit CPlayer( const std::string &strAccount = "" )
	{
		if ( !strAccount.empty() )
			m_ui.LogOn( strAccount );
	}

	IClientNetworking &Net() const { return m_game.Get( &IClientEngine::GetIClientNetworking ); }
	CTavokID GetID() const { return m_ui.User().GetTavokID(); }

	bool Send( CTavokID idTo, const std::string &strData, EP2PSendType eType = k_EP2PSendTypeReliable, int nChannel = 0 ) const
	{
		return Net().SendP2PPacket( idTo, strData.data(), strData.size(), eType, nChannel );
	}

	// Waits for a packet.
	std::string Read( CTavokID idFrom, int nChannel = 0 ) const
	{
		uint32 cubPacket = 0;
		WaitUntil( [&] { return Net().IsP2PPacketAvailable( &cubPacket, nChannel ); }, "a packet" );

		std::string strPacket( cubPacket, '\0' );
		CTavokID idSender;
		EXPECT_TRUE( Net().ReadP2PPacket( strPacket.data(), strPacket.size(), &cubPacket, &idSender, nChannel ) );
		EXPECT_EQ( cubPacket, strPacket.size() );
		EXPECT_EQ( idSender, idFrom );
		return strPacket;
	}

	std::optional< P2PSessionStatus_t > GetStatus( CTavokID idRemote ) const
	{
		P2PSessionStatus_t status;
		return Net().GetP2PSessionState( idRemote, &status ) ? std::optional( status ) : std::nullopt;
	}

	CClient m_ui = CClient::Local();
	CClient m_game = m_ui.NewPipe( k_nGame );
};

inline CTavokID MakeAccount( CWorld &world, const std::string &strName )
{
	return CTavokID( uint64( std::stoull( world.Service( "account " + strName ) ) ) );
}

inline Candidate MakeCandidate( const char *pchAddress, const char *pchType = "local" )
{
	return { "zorvop2p", "udp", pchAddress, 2000, 1.0f, "user", "", pchType, "eth0" };
}

inline std::string BytesOf( const Candidate &candidate )
{
	CUtlBuffer buf;
	CandidateToBuffer( candidate, buf );
	return AsString( static_cast< const uint8 * >( buf.Base() ), buf.TellPut() );
}

#pragma once

#include "common/net/clientkeymgr.h"
#include "core1/convar.h"
#include "tests/support/network.h"

#include <cryptopp/cpu.h>
#include <valgrind/valgrind.h>

// Gives the client the server's key, as a deployment would give it.
inline void PrepareEncryptionFor( const CStandIn &server )
{
	ExecConVarConfigFile( server.Path( "tavok_dev.cfg" ).c_str() );

	// Valgrind hides the AES instructions. Crypto++'s next choice moves the stack pointer into the heap, which
	// valgrind takes for a write to everything in between.
	if ( RUNNING_ON_VALGRIND && CryptoPP::HasSSE2() )
		CryptoPP::g_hasSSE2 = false;
}

// A CM server with a key of its own, and a client that knows that key.
struct EncryptedChannel_t
{
	explicit EncryptedChannel_t( std::vector< std::string > vecSettings = {}, EConnectionType eType = k_EConnectionTypeTCP )
		: m_eType( eType ), m_server( eType == k_EConnectionTypeTCP ? "cm_tcp" : "cm_udp", Encrypted( vecSettings ) )
	{
		PrepareEncryptionFor( m_server );
	}

	void StartConnect( CRecordingOwner &owner ) { owner.Connect( m_eType, AddressOf( m_server ), k_uNetFlagEncrypt, &m_keyMgr ); }

	// Answers what the owner has heard of it.
	std::string Connect( CRecordingOwner &owner )
	{
		StartConnect( owner );
		return owner.AwaitEvents( m_net );
	}

	bool BAwaitCounter( const char *pchCounter, int64 nValue )
	{
		return m_net.BRunUntil( [&] { return m_server.Get( pchCounter ) == nValue; } );
	}

	const EConnectionType m_eType;
	CStandIn m_server;
	CClientKeyMgr m_keyMgr;
	CNetFixture m_net;

private:
	static std::vector< std::string > Encrypted( std::vector< std::string > vecSettings )
	{
		vecSettings.push_back( "encrypted=1" );
		return vecSettings;
	}
};

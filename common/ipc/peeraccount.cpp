#include "common/ipc/peeraccount.h"

#include "core0/strtools.h"

#include <memory>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <stdio.h>

namespace
{
// The kernel's lists of sockets. A client with an IPv6 socket reaches us under an IPv4-mapped address.
struct SocketTable_t
{
	const char *m_pchPath;
	const char *m_pchAddressPrefix;
};
constexpr SocketTable_t k_rgSocketTables[] = { { "/proc/net/tcp", "" }, { "/proc/net/tcp6", "0000000000000000FFFF0000" } };

// A table is read page by page, and a row can be missed if other sockets close meanwhile.
constexpr int k_cAttempts = 3;

std::optional< uid_t > FindOwner( const SocketTable_t &table, const sockaddr_in &local, const sockaddr_in &remote )
{
	const std::unique_ptr< FILE, int ( * )( FILE * ) > pFile( fopen( table.m_pchPath, "re" ), fclose );
	if ( !pFile )
		return {};

	// A row reads: number, local address, remote address, state, queues, timer, retries, account, probes, inode, ...
	char rgchWanted[128];
	Q_snprintf( rgchWanted, sizeof( rgchWanted ), ": %s%08X:%04X %s%08X:%04X %02X ", table.m_pchAddressPrefix,
		local.sin_addr.s_addr, ntohs( local.sin_port ), table.m_pchAddressPrefix, remote.sin_addr.s_addr,
		ntohs( remote.sin_port ), TCP_ESTABLISHED );

	char rgchRow[512];
	while ( fgets( rgchRow, sizeof( rgchRow ), pFile.get() ) )
	{
		// A socket that its owner has closed has no inode, and shows root as its account.
		const char *pchFound = strstr( rgchRow, rgchWanted );
		uint unAccount;
		uint64 ulInode;
		if ( pchFound && sscanf( pchFound + strlen( rgchWanted ), "%*s %*s %*s %u %*s %llu", &unAccount, &ulInode ) == 2 &&
			ulInode )
			return unAccount;
	}
	return {};
}
}  // namespace

std::optional< uid_t > GetPeerAccount( int hSocket )
{
	sockaddr_in own, peer;
	socklen_t cubOwn = sizeof( own ), cubPeer = sizeof( peer );
	if ( getsockname( hSocket, reinterpret_cast< sockaddr * >( &own ), &cubOwn ) != 0 ||
		getpeername( hSocket, reinterpret_cast< sockaddr * >( &peer ), &cubPeer ) != 0 )
		return {};

	for ( int iAttempt = 0; iAttempt < k_cAttempts; iAttempt++ )
	{
		for ( const SocketTable_t &table : k_rgSocketTables )
		{
			if ( const std::optional< uid_t > account = FindOwner( table, peer, own ) )
				return account;
		}
	}
	return {};
}

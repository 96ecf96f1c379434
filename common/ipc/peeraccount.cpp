#include "common/ipc/peeraccount.h"

#include "core0/dbg.h"
#include "core0/strtools.h"

#include <atomic>
#include <linux/inet_diag.h>
#include <linux/netlink.h>
#include <linux/sock_diag.h>
#include <memory>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <stdio.h>
#include <string>
#include <unistd.h>

namespace
{
// Asks the kernel for the socket with these two ends. Returns nothing if there is none, or if the kernel does not answer such
// questions.
std::optional< inet_diag_msg > FindSocket( const sockaddr_in &local, const sockaddr_in &remote )
{
	struct
	{
		nlmsghdr m_header;
		inet_diag_req_v2 m_request;
	} question = { { sizeof( question ), SOCK_DIAG_BY_FAMILY, NLM_F_REQUEST, 0, 0 },
		{ AF_INET, IPPROTO_TCP, 0, 0, UINT32_MAX, {} } };
	question.m_request.id = { local.sin_port, remote.sin_port, { local.sin_addr.s_addr }, { remote.sin_addr.s_addr }, 0,
		{ INET_DIAG_NOCOOKIE, INET_DIAG_NOCOOKIE } };
	struct
	{
		nlmsghdr m_header;
		inet_diag_msg m_socket;
	} answer;

	const int hKernel = socket( AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC, NETLINK_SOCK_DIAG );
	if ( hKernel < 0 )
		return {};

	// The answer is there as soon as the question has been sent.
	const bool bFound = send( hKernel, &question, sizeof( question ), 0 ) == sizeof( question ) &&
		recv( hKernel, &answer, sizeof( answer ), MSG_DONTWAIT ) == sizeof( answer ) &&
		answer.m_header.nlmsg_type == SOCK_DIAG_BY_FAMILY;
	close( hKernel );
	return bFound ? std::optional( answer.m_socket ) : std::nullopt;
}

// The kernel's lists of sockets, which take milliseconds to read on a busy machine. A client with an IPv6 socket reaches us under
// an IPv4-mapped address.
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

	// A socket that is not open to its owner's calls has no inode, and shows root as its account. A kernel that does not even
	// know our own end does not answer such questions.
	const std::optional< inet_diag_msg > peerSocket = FindSocket( peer, own );
	if ( peerSocket && peerSocket->idiag_state == TCP_ESTABLISHED && peerSocket->idiag_inode != 0 )
		return peerSocket->idiag_uid;
	if ( peerSocket || FindSocket( own, peer ) )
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

bool BIsTrustedAccount( uid_t unAccount )
{
	return unAccount == geteuid() || unAccount == 0;
}

bool BIsPeerTrusted( int hSocket )
{
	const std::optional< uid_t > account = GetPeerAccount( hSocket );
	if ( account && BIsTrustedAccount( *account ) )
		return true;

	// A stranger can be refused for ever, and a console that nobody reads stops whoever prints.
	static std::atomic_flag s_bPrinted;
	if ( !s_bPrinted.test_and_set() )
	{
		const std::string strOwner = account ? "account " + std::to_string( *account ) : "an unknown account";
		Msg( "Refused an IPC connection: its other end belongs to %s. Further refusals are not printed\n", strOwner.c_str() );
	}
	return false;
}

#include "clientdll/p2p/transport/checkfilter.h"

#include "core0/dbg.h"

#include <endian.h>
#include <errno.h>
#include <linux/filter.h>
#include <string.h>
#include <sys/socket.h>
#include <vector>

namespace
{
// A message is a header {u16 type, u16 length, 16-byte id} and attributes {u16 type, u16 length, value, padding to 4 bytes}.
constexpr uint32 k_cubHeader = 20;
constexpr uint32 k_cubAttributeHeader = 4;
constexpr uint32 k_iLengthField = 2;
constexpr uint32 k_unNotARequest = 0xC110;  // bits of the type
constexpr uint32 k_eTypeRelayedData = 0x0115;
constexpr uint32 k_eAttributeData = 0x0013;
constexpr int k_cMaxAttributesBeforeData = 6;

constexpr uint32 k_cubUDPHeader = 8;  // a filter sees it in front of the packet
constexpr uint32 k_unPass = UINT32_MAX;
constexpr uint32 k_unDrop = 0;

// A classic BPF program. Between its steps, the register X holds the offset of the message that it is looking at. A load
// beyond the end of the packet drops the packet.
class CProgram
{
public:
	CProgram()
	{
		Add( BPF_LD | BPF_LEN );
		Add( BPF_ALU | BPF_SUB, k_cubUDPHeader );
		Add( BPF_ST, k_ECellSize );
		Add( BPF_LDX | BPF_IMM, k_cubUDPHeader );
	}

	// The opposite of BLooksLikeCheck, but for the type's first bits.
	void PassData()
	{
		Add( BPF_LD | BPF_MEM, k_ECellSize );
		Add( BPF_JMP | BPF_JGE, k_cubHeader, 1, 0 );
		Add( BPF_RET, k_unPass );

		Add( BPF_LD | BPF_H | BPF_IND, k_iLengthField );
		Add( BPF_ALU | BPF_ADD, k_cubHeader );
		Add( BPF_STX, k_ECellOffset );
		Add( BPF_LDX | BPF_MEM, k_ECellSize );
		Add( BPF_JMP | BPF_JEQ | BPF_X, 0, 1, 0 );
		Add( BPF_RET, k_unPass );
		Add( BPF_LDX | BPF_MEM, k_ECellOffset );
	}

	// If the message is the relay's wrapping, moves on to what it holds.
	void Unwrap()
	{
		Add( BPF_LD | BPF_H | BPF_IND, 0 );
		const size_t iIfWrapped = Add( BPF_JMP | BPF_JEQ, k_eTypeRelayedData );
		Advance( k_cubHeader );

		// A filter cannot loop.
		for ( int i = 0; i < k_cMaxAttributesBeforeData; i++ )
		{
			Add( BPF_LD | BPF_H | BPF_IND, 0 );
			const size_t iIfData = Add( BPF_JMP | BPF_JEQ, k_eAttributeData );
			Add( BPF_LD | BPF_H | BPF_IND, k_iLengthField );
			Add( BPF_ALU | BPF_ADD, k_cubAttributeHeader + 3 );
			Add( BPF_ALU | BPF_AND, ~3u );
			Add( BPF_ALU | BPF_ADD | BPF_X );
			Add( BPF_MISC | BPF_TAX );
			m_vecCode[iIfData].jt = DistanceFrom( iIfData );
		}
		Add( BPF_LD | BPF_H | BPF_IND, 0 );
		Add( BPF_JMP | BPF_JEQ, k_eAttributeData, 1, 0 );
		Add( BPF_RET, k_unDrop );

		Add( BPF_LD | BPF_H | BPF_IND, k_iLengthField );
		Add( BPF_ST, k_ECellSize );
		Advance( k_cubAttributeHeader );
		m_vecCode[iIfWrapped].jf = DistanceFrom( iIfWrapped );
	}

	// An answer counts only with the id of an open request, which libnice does test.
	void PassAnswers()
	{
		Add( BPF_LD | BPF_H | BPF_IND, 0 );
		Add( BPF_JMP | BPF_JSET, k_unNotARequest, 0, 1 );
		Add( BPF_RET, k_unPass );
	}

	// The user name is a check's first attribute.
	void PassUsername( std::span< const uint32 > words )
	{
		for ( size_t i = 0; i < words.size(); i++ )
		{
			Add( BPF_LD | BPF_W | BPF_IND, k_cubHeader + k_cubAttributeHeader + 4 * i );
			Add( BPF_JMP | BPF_JEQ, words[i], 0, 2 * ( words.size() - i ) - 1 );
		}
		Add( BPF_RET, k_unPass );
	}

	void DropTheRest() { Add( BPF_RET, k_unDrop ); }

	bool BAttachTo( int fdSocket )
	{
		const sock_fprog program = { uint16( m_vecCode.size() ), m_vecCode.data() };
		return setsockopt( fdSocket, SOL_SOCKET, SO_ATTACH_FILTER, &program, sizeof( program ) ) == 0;
	}

private:
	enum ECell
	{
		k_ECellSize,    // of the message at X
		k_ECellOffset,  // X, while the register is needed otherwise
	};

	size_t Add( uint16 usCode, uint32 unOperand = 0, uint8 cSkipIfTrue = 0, uint8 cSkipIfFalse = 0 )
	{
		m_vecCode.push_back( { usCode, cSkipIfTrue, cSkipIfFalse, unOperand } );
		return m_vecCode.size() - 1;
	}

	void Advance( uint32 cub )
	{
		Add( BPF_MISC | BPF_TXA );
		Add( BPF_ALU | BPF_ADD, cub );
		Add( BPF_MISC | BPF_TAX );
	}

	// What a jump must skip to reach the instruction that is added next.
	uint8 DistanceFrom( size_t iJump ) const { return m_vecCode.size() - iJump - 1; }

	std::vector< sock_filter > m_vecCode;
};
}  // namespace

bool BLooksLikeCheck( std::span< const uint8 > packet )
{
	return packet.size() >= k_cubHeader && packet[0] < 0x40 &&
		size_t( packet[2] << 8 | packet[3] ) == packet.size() - k_cubHeader;
}

void CCheckFilter::Guard( int fdSocket )
{
	Socket_t socket = { fdSocket, {} };
	socket.m_adr.SetFromSocket( fdSocket );
	m_vecSockets.AddToTail( socket );
	Attach( socket );

	// Drop the packets that have arrived already. If a server's first answer is among them, the request is repeated. The limit
	// is for a flood of packets, which would keep this loop running.
	constexpr int k_cMaxWaitingPackets = 4096;
	for ( int i = 0; i < k_cMaxWaitingPackets && recv( fdSocket, NULL, 0, MSG_DONTWAIT ) >= 0; i++ )
		continue;
}

void CCheckFilter::Admit( std::string_view svUsername )
{
	AssertOrReturn( svUsername.size() == k_cchUsername );
	auto &words = m_vecUsernames[m_vecUsernames.AddToTail()];
	memcpy( words.data(), svUsername.data(), k_cchUsername );
	for ( uint32 &unWord : words )
		unWord = be32toh( unWord );

	for ( const Socket_t &socket : m_vecSockets )
	{
		// libnice closes a socket that fails, and then the number may be somebody else's.
		netadr_t adr;
		adr.SetFromSocket( socket.m_fd );
		if ( adr == socket.m_adr )
			Attach( socket );
	}
}

void CCheckFilter::Attach( const Socket_t &socket ) const
{
	CProgram program;
	program.PassData();
	program.Unwrap();
	program.PassData();
	program.PassAnswers();
	for ( const auto &words : m_vecUsernames )
		program.PassUsername( words );
	program.DropTheRest();

	if ( !program.BAttachTo( socket.m_fd ) )
		Warning( "Cannot filter the checks that reach a peer-to-peer socket: %s\n", strerror( errno ) );
}

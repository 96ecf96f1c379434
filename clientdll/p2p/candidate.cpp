/*
 * Turns connection candidates into bytes and back. CandidateToBuffer and CandidateFromBuffer
 * handle one candidate and must agree on the order and width of the fields, as the bytes carry no
 * field names or total length. CandidatesFromBlob reads candidates one after another until the
 * bytes run out or a read fails.
 */
#include "clientdll/p2p/candidate.h"

#include "core1/netadr.h"
#include "core1/utlbuffer.h"

#include <endian.h>

namespace
{
constexpr int k_cchMaxField = 1024;
constexpr int32 k_eNATTypeMax = 9;

CUtlString GetField( CUtlBuffer &buf )
{
	// Starting with an empty string gives a defined result even if the read stores nothing.
	char rgchField[k_cchMaxField] = "";
	buf.GetString( rgchField, sizeof( rgchField ) );
	return rgchField;
}
}  // namespace

CUtlString AddressToText( const netadr_t &adr, bool bOnlyIP )
{
	char szAddress[k_cchNetAdrMax];
	adr.ToString( szAddress, sizeof( szAddress ), bOnlyIP );
	return szAddress;
}

void Candidate::Validate( CValidator &validator, const char *pchName )
{
	for ( CUtlString *pstr :
		{ &m_pchName, &m_pchProtocol, &m_pchAddress, &m_pchUsername, &m_pchPassword, &m_pchType, &m_pchNetworkName } )
		pstr->Validate( validator, pchName );
}

void CandidateToBuffer( const Candidate &candidate, CUtlBuffer &buf )
{
	buf.PutString( candidate.m_pchName );
	buf.PutString( candidate.m_pchProtocol );
	buf.PutString( candidate.m_pchAddress );
	// Numbers go out in big-endian order whatever the host uses: port 27015, 0x6987, becomes the
	// bytes 69 87.
	buf.PutUnsignedShort( htobe16( candidate.m_usPort ) );
	// The float travels as its bit pattern, so no precision is lost: 1.0 becomes 3F 80 00 00.
	buf.PutUnsignedInt( htobe32( std::bit_cast< uint32 >( candidate.m_flPreference ) ) );
	buf.PutString( candidate.m_pchUsername );
	buf.PutString( candidate.m_pchPassword );
	buf.PutString( candidate.m_pchType );
	buf.PutString( candidate.m_pchNetworkName );
	buf.PutUnsignedInt( htobe32( candidate.m_unGeneration ) );
	buf.PutUnsignedChar( uint8( candidate.m_eNATType ) );
}

void CandidateFromBuffer( Candidate *pCandidate, CUtlBuffer &buf )
{
	pCandidate->m_pchName = GetField( buf );
	pCandidate->m_pchProtocol = GetField( buf );
	pCandidate->m_pchAddress = GetField( buf );
	pCandidate->m_usPort = be16toh( buf.GetUnsignedShort() );
	pCandidate->m_flPreference = std::bit_cast< float >( be32toh( buf.GetUnsignedInt() ) );
	pCandidate->m_pchUsername = GetField( buf );
	pCandidate->m_pchPassword = GetField( buf );
	pCandidate->m_pchType = GetField( buf );
	pCandidate->m_pchNetworkName = GetField( buf );
	pCandidate->m_unGeneration = be32toh( buf.GetUnsignedInt() );
	// The last byte may be absent and then counts as 0. That works only at the end of a blob,
	// since elsewhere the next candidate's first byte would be read. Larger values are capped, so
	// 200 becomes 9.
	pCandidate->m_eNATType = buf.GetBytesRemaining() > 0 ? std::min< int32 >( buf.GetUnsignedChar(), k_eNATTypeMax ) : 0;
}

CUtlVector< Candidate > CandidatesFromBlob( std::span< const uint8 > blob )
{
	CUtlVector< Candidate > vecCandidates;
	if ( blob.empty() )
		return vecCandidates;

	CUtlBuffer buf( blob.data(), int( blob.size() ), CUtlBuffer::READ_ONLY );
	while ( buf.GetBytesRemaining() > 0 )
	{
		Candidate candidate;
		CandidateFromBuffer( &candidate, buf );
		// A candidate cut off in the middle is dropped, while those read before it are kept.
		if ( !buf.IsValid() )
			break;
		vecCandidates.AddToTail( std::move( candidate ) );
	}
	return vecCandidates;
}

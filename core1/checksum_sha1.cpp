// Uses the deprecated functions of OpenSSL, because their successors allocate memory and look up a provider at each use.
#define OPENSSL_SUPPRESS_DEPRECATED

#include "core1/checksum_sha1.h"

#include "core1/pathmatch.h"

#include <stdio.h>

static constexpr int k_cubFilePiece = 8000;

void CSHA1::Reset()
{
	SHA1_Init( &m_state );
}

void CSHA1::Update( const uint8 *pubData, uint32 cubData )
{
	SHA1_Update( &m_state, pubData, cubData );
}

bool CSHA1::HashFile( const char *pchPath )
{
	FILE *pFile = pchPath ? PathMatchFopen( pchPath, "rbe" ) : NULL;
	if ( !pFile )
		return false;

	uint8 rgubPiece[k_cubFilePiece];
	while ( size_t cubRead = fread( rgubPiece, 1, sizeof( rgubPiece ), pFile ) )
		Update( rgubPiece, cubRead );

	bool bReadToEnd = !ferror( pFile );
	fclose( pFile );
	return bReadToEnd;
}

void CSHA1::Final()
{
	SHA1_Final( m_digest.m_rgubDigest, &m_state );
	explicit_bzero( &m_state, sizeof( m_state ) );
}

void CSHA1::GetHash( uint8 rgubDigest[k_cubSHA1Hash] ) const
{
	memcpy( rgubDigest, m_digest.m_rgubDigest, k_cubSHA1Hash );
}

void CSHA1::ReportHash( char *pchReport, uint8 eReportType ) const
{
	if ( !pchReport )
		return;

	if ( eReportType != k_EReportHex && eReportType != k_EReportDecimal )
	{
		strcpy( pchReport, "Error: Unknown report type!" );
		return;
	}

	char *pchEnd = pchReport + strlen( pchReport );
	for ( int i = 0; i < k_cubSHA1Hash; i++ )
		pchEnd += sprintf( pchEnd, eReportType == k_EReportHex ? "%s%02X" : "%s%u", i ? " " : "", m_digest.m_rgubDigest[i] );
}

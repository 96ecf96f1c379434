/*
 * Receives the bytes after the first as a packet and runs one conversion from the table of
 * translation cases on it. The input is accepted when the conversion succeeds and yields a body
 * that is not empty.
 */
#include "tests/common/messages/messagetranslation_cases.h"
#include "tests/fuzz/fuzz.h"
#include "tests/support/bytes.h"

// An input's first byte is the number of the case whose conversion reads the rest.
static std::vector< std::string > Samples()
{
	std::vector< std::string > vecSamples;
	const std::vector< std::string > vecPackets = TranslationCasePackets();
	for ( size_t i = 0; i < vecPackets.size(); i++ )
	{
		// Cases with an empty new body get no sample, since BRead refuses empty bodies and a
		// refused sample ends the run.
		if ( *k_rgTranslationCases[i].m_pchNewBody )
			vecSamples.push_back( char( i ) + vecPackets[i] );
	}
	return vecSamples;
}

static bool BRead( const uint8 *pubData, uint32 cubData )
{
	FreeReleasedPackets();
	const MsgPacketPtr_t pPacket = cubData ? ReceivePacket( AsString( pubData + 1, cubData - 1 ) ) : NULL;
	if ( !pPacket )
		return false;

	// The modulo maps any first byte to a case.
	const Converted_t converted =
		k_rgTranslationCases[pubData[0] % std::size( k_rgTranslationCases )].m_pfnConvert( pPacket.get() );
	return converted.m_bResult && converted.m_pMsg->GetGenericBody()->ByteSizeLong() > 0;
}

static CFuzzEntry s_entry( "messagetranslation", Samples, BRead );

#include "tests/fuzz/fuzz.h"
#include "tests/support/bytes.h"
#include "tests/support/voicerig.h"

using namespace std::literals;

static std::vector< std::string > Samples()
{
	return { "\5\1\1\xFF\xFF"s + CVoiceRig::VoiceRecord( 0, RawPayload( Tone( 400 ) ) ),
		CVoiceRig::VoiceRecord( 65535, RateRecord() + DataRecord( 4, "\0\0"s ) ) + CVoiceRig::VoiceRecord( 1, "\0\x10\0"s ) +
			"\5\1\7\0\0"s };
}

// A datagram from the peer of a call. It counts as valid if the call goes on.
static bool BReadRecords( const uint8 *pubData, uint32 cubData )
{
	static CVoiceRig s_rig;
	s_rig.RestartSystem();
	const HVoiceCall hCall = s_rig.m_pSystem->VoiceCall( s_rig.k_idMe, s_rig.k_idBob );
	s_rig.Receive( AsString( pubData, cubData ) );
	return s_rig.m_pSystem->VoiceIsValid( hCall );
}

static CFuzzEntry s_entry( "voicerecords", Samples, BReadRecords );

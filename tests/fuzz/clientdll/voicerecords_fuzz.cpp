#include "tests/fuzz/fuzz.h"
#include "tests/support/bytes.h"
#include "tests/support/voicerig.h"

using namespace std::literals;

static std::vector< std::string > Samples()
{
	return { "\5\1\1\xFF\xFF"s + CVoiceRig::VoiceRecord( 0, RawPayload( Tone( 400 ) ) ),
		CVoiceRig::VoiceRecord( 65535, RateRecord() + DataRecord( 4, "\0\0"s ) ) + CVoiceRig::VoiceRecord( 1, "\0\x10\0"s ) + "\5\1\7\0\0"s };
}

// A datagram from the peer of a call. It counts as valid if the call goes on.
static bool BReadRecords( const uint8 *pubData, uint32 cubData )
{
	CVoiceRig rig;
	const HVoiceCall hCall = rig.m_pSystem->VoiceCall( rig.k_idMe, rig.k_idBob, {} );
	rig.Receive( AsString( pubData, cubData ) );
	return rig.m_pSystem->VoiceIsValid( hCall );
}

static CFuzzEntry s_entry( "voicerecords", Samples, BReadRecords );

#include "tests/fuzz/fuzz.h"
#include "tests/support/bytes.h"
#include "tests/support/voicerig.h"

static std::vector< std::string > Samples()
{
	// A reply to the call that is being placed, a refusal of that call, and a call that will be refused.
	const std::string strReply = CVoiceRig::CallFrom( CVoiceRig::k_idBob );
	return { strReply, U16( 1 ) + strReply.substr( 10, 8 ) + strReply.substr( 2, 8 ) + strReply.substr( 18, 16 ),
		CVoiceRig::CallFrom( CVoiceRig::k_idBob, CVoiceRig::k_idRoom ) };
}

// The payload of an introducer message. It counts as valid if the system reacts.
static bool BReadIntroducer( const uint8 *pubData, uint32 cubData )
{
	static CVoiceRig s_rig;
	s_rig.RestartSystem();
	s_rig.m_pSystem->VoiceCall( s_rig.k_idMe, s_rig.k_idBob );
	s_rig.TakeEvents();
	s_rig.Introduce( AsString( pubData, cubData ) );
	return !s_rig.TakeEvents().empty() || !s_rig.m_vecIntroducerSent.empty();
}

static CFuzzEntry s_entry( "voiceintroducer", Samples, BReadIntroducer );

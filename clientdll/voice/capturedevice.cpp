#include "clientdll/voice/capturedevice.h"

namespace
{
class CMixerControls final : public IMixerControls
{
public:
	void Release() override { delete this; }
	bool GetValue_Float( EMixerControl, float * ) override { return false; }
	bool SetValue_Float( EMixerControl, float ) override { return false; }
	const char *GetMixerName() override { return ""; }
	void Validate( CValidator &, const char * ) override {}
};

IVoiceRecord *CreateNoVoiceRecord()
{
	return NULL;
}
}  // namespace

IVoiceRecord *( *CreateVoiceRecord )() = CreateNoVoiceRecord;

IMixerControls *CreateMixerControls()
{
	return new CMixerControls;
}

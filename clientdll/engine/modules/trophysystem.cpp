#include "clientdll/engine/modules/trophysystem.h"

namespace
{
class CPS3TrophySystemStub final : public IPS3TrophySystem
{
public:
	bool BInit() override { return true; }
	bool BTrophiesInstalled() override { return true; }
	void Shutdown() override {}
	bool BIsValidTrophy( int32 ) override { return true; }
	bool BUnlockTrophy( int32 ) override { return false; }
	uint64 GetSpaceRequired() override { return 0; }
};

constinit CPS3TrophySystemStub s_trophySystem;
}  // namespace

IPS3TrophySystem *GetPS3TrophySystem()
{
	return &s_trophySystem;
}

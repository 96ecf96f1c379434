#include "tools/tavokcmd/enum2string.h"

#include <type_traits>

namespace
{
// Returns the text that the library has for an enumerator, or pchUnknown.
template < class TEnum >
const char *FindLibraryText( TEnum eValue, const char *pchUnknown )
{
#define ON_TEXT( eName, pchText )                                                                                                \
	if ( std::is_same_v< TEnum, decltype( eName ) > && int32( eValue ) == eName )                                                \
		return pchText;
#include "public/enums/all.inc"
	return pchUnknown;
}
}  // namespace

const char *EResult2String( EResult eResult )
{
	switch ( eResult )
	{
	case k_EResultAlreadyRedeemed:
		return "Already Redeemed";
	case k_EResultServiceReadOnly:
		return "Service Read only";
	case k_EResultAccountNotFeatured:
		return "Account Not Featured";
	case k_EResultAdministratorOK:
		return "Administrator OK";
	case k_EResultContentVersionMismatch:
		return "Content version mismatch";
	default:
		return FindLibraryText( eResult, "Invalid EResult" );
	}
}

const char *EAppUpdateError2String( EAppUpdateError eError )
{
	constexpr const char *k_pchInvalid = "Invalid EAppUpdateError";
	switch ( eError )
	{
	case k_EAppUpdateErrorDiskReadFailure:
		return "Missing content";
	case k_EAppUpdateErrorDiskWriteFailure:
		return "Disk IO failure";
	case k_EAppUpdateErrorNotReleased:
		return k_pchInvalid;
	default:
		return FindLibraryText( eError, k_pchInvalid );
	}
}

const char *AppState2String( uint32 unState )
{
	static constexpr struct
	{
		EAppState m_eBit;
		const char *m_pchText;
	} k_rgStates[] = {
		{ k_EAppStateReconfiguring, "Reconfiguring" },
		{ k_EAppStatePreallocating, "Preallocating" },
		{ k_EAppStateDownloading, "Downloading" },
		{ k_EAppStateStaging, "Staging" },
		{ k_EAppStateCommitting, "Committing" },
		{ k_EAppStateValidating, "Validating" },
		{ k_EAppStateFullyInstalled, "Installed" },
		{ k_EAppStateUpdateRequired, "Update required" },
		{ k_EAppStateUninstalled, "Not installed" },
	};

	for ( const auto &state : k_rgStates )
	{
		if ( unState & state.m_eBit )
			return state.m_pchText;
	}
	return "Unknown state";
}

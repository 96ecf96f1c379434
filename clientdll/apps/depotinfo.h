#pragma once

// A build of an app is a list of depots, each with one manifest. An app can offer several builds at once, as branches;
// the manifest ids of a branch may be protected by a password.

#include "public/core1/utlvector.h"
#include "public/tavoktypes.h"

class KeyValues;

struct DepotInfo_s
{
	bool BIsSameContent( const DepotInfo_s &other ) const
	{
		return m_unDepotID == other.m_unDepotID && m_gidManifest == other.m_gidManifest;
	}

	DepotId_t m_unDepotID = k_uDepotIdInvalid;
	GID_t m_gidManifest = k_GIDNil;
	uint64 m_cubMaxSize = 0;  // from the app info; of a mounted depot, the size of its manifest's files
	bool m_bLocal = false;    // the manifest is that of the branch "local"
};

// Whether the list has this depot with this manifest.
bool BListsDepot( const CUtlVector< DepotInfo_s > &vecDepots, const DepotInfo_s &depot );

// Finds a depot's manifest for a branch in an app's section "depots". No branch means "public". If the branch has no
// manifest for the depot, this sets *pbNotInBranch (optional) and takes the public one, or else k_GIDNil. Returns false
// for a manifest id that is no number, and for a password that does not fit.
[[nodiscard]] bool ResolveBranchManifest( KeyValues *pkvDepots, DepotId_t unDepotID, const char *pchBranch,
	const char *pchPassword, DepotInfo_s *pDepot, bool *pbNotInBranch );

// Whether the password opens a manifest id of the branch.
bool BPasswordFitsBranch( KeyValues *pkvDepots, const char *pchBranch, const char *pchPassword );

// The id that a child of the section "depots" is named by; k_uDepotIdInvalid for one like "branches".
DepotId_t GetDepotIDOfKey( const KeyValues &kvDepot );

// A depot's child of the section "depots", or NULL. The section may be NULL.
KeyValues *FindDepotKey( const KeyValues *pkvDepots, DepotId_t unDepotID );

// The setting "@LocalContentServer"; "" if there is none.
const char *GetLocalContentServer();

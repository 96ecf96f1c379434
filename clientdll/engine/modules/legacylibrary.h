#pragma once

// The library of the older protocol, "libtavok", which is delivered separately and is often absent. It makes that
// protocol's user tickets and finds its directory servers. Every operation has a harmless result without it.
// It belongs to the engine and its main loop: GTavokEngine().GetLegacyLibrary().

#include "core1/interface.h"
#include "public/tavoktypes.h"

#include <memory>

class CTavokFindServerThread;
class KeyValues;

// Filled in by the library.
struct LegacyError_t
{
	int32 m_nError = 0;  // 0 means none
	int32 m_rgnDetail[2] = {};
	char m_szText[256] = {};
};

// The results of FindServersNumServers that are no count.
constexpr int k_nFindServersBadType = -1;
constexpr int k_nFindServersPending = -2;

class CLegacyLibrary
{
public:
	CLegacyLibrary();
	~CLegacyLibrary();

	// Makes the first attempt to load the library, and starts the thread that counts servers.
	void Init();

	// Stops the thread and unloads the library. If the thread is stuck inside the library, both are left to the process.
	void Shutdown();

	// Whether the library's interface is there. Tries to load the library each time while none is loaded.
	bool BLoadLegacyLibrary();

	// Returns the library's result, where 0 is success. Without the library it returns 0 too, and writes nothing.
	int GetEncryptedUserIDTicket(
		const void *pvKey, uint32 cubKey, void *pvTicket, uint32 cubTicket, uint32 *pcubWritten, LegacyError_t *pError );

	// Leaves the version alone on failure.
	bool BGetVersion( uint64 *pulVersion );

	// Fills the tree with what the older protocol's catalogue says about an app. Returns false if that is nothing.
	bool BGetAppDataSection( AppId_t nAppID, KeyValues *pkvSection );
	bool BHasCatalogueChanged();

	// Leaves both alone, and returns false, unless the interface is loaded already.
	bool BGetCachedCellID( CellID_t *punCellID, uint32 *punPingTime );

	// How many directory servers of a type, 0 to 6, there are. Never waits: the first call for a type starts the
	// search and returns k_nFindServersPending, and so does every call until the library has replied.
	int FindServersNumServers( int eServerType );

	// Writes one server's address as text. Returns 0 on success, and -1 without the library.
	int FindServersIterateServer( int eServerType, int iServer, char *pchAddress, int cchAddress );

private:
	void EnsureLegacyLibrary();

	HModule m_hModule = NULL;
	bool m_bTriedToLoad = false;
	void *m_pTavok006 = NULL;
	int ( *m_pfnNumServers )( int eServerType ) = NULL;
	int ( *m_pfnIterateServer )( int eServerType, int iServer, char *pchAddress, int cchAddress ) = NULL;
	std::unique_ptr< CTavokFindServerThread > m_pFindServerThread;
};

#pragma once

// The addresses of the master servers, which list game servers. There are four types of master, each for its own range
// of apps. The service announces the masters of the last type. The others come from "config/MasterServer2.vdf", and from the
// older library's server finder when the file has none or is more than a week old.
//
// There is one list in a process. Like the rest of the browser, it belongs to the thread that runs the browser's frame.

#include "core1/netadr.h"
#include "public/core1/utlstring.h"
#include "public/core1/utlvector.h"
#include "public/tavoktypes.h"

#include <array>

// The numbers are the server finder's.
enum ETavokServerType : int32
{
	eTavokQv1MasterServer = 1,
	eTavokQv2MasterServer = 4,
	eTavokRdkfMasterServer = 5,
	eTavokGMSMasterServer = 6,
};

class CMasterServerList
{
public:
	// A "master index" is a position in the order of ETavokServerType.
	static constexpr int k_cMasterTypes = 4;

	// Does nothing if the list is loaded. If the service has announced masters, they take the place of the "qv2" ones.
	void Load( const char *pchFileName, const CUtlVector< netadr_t > &vecGMSServers );
	static CUtlString GetInstalledFileName();
	bool BLoaded() const { return !m_strFileName.IsEmpty(); }
	void SaveAndUnload();

	// Takes the announced masters if there are none yet: a game may begin its first list before the logon. The "qv2" masters
	// stay for the lists that are under way; new lists pass them over.
	void AddGMSServers( const CUtlVector< netadr_t > &vecGMSServers );

	// Takes the addresses that the finder has found for the types that need some, and saves them.
	void PollMasterServerFinder();

	bool BTypeServesApp( int iMaster, AppId_t nAppID ) const;

	// The master that is in use, or NULL.
	const netadr_t *GetFirstAddress( int iMaster ) const;
	bool BIsAddressOfType( int iMaster, const netadr_t &adr ) const
	{
		return m_rgTypes[iMaster].m_vecAddresses.HasElement( adr );
	}
	bool BNeedsRefresh( int iMaster ) const { return m_rgTypes[iMaster].m_bNeedsRefresh; }

	// Changes to the next master of the type. A master that the service has announced moves to the end of the list. Any other
	// master is removed; when none is left, the server finder is asked, once in a process.
	void AdvanceMaster( int iMaster );

	// Takes the addresses from the text of the file. Returns false, with no change, if the text is damaged.
	[[nodiscard]] bool BReadAddresses( const char *pchText );

	void Validate( CValidator &validator, const char *pchName );

private:
	struct MasterServer_t
	{
		bool m_bNeedsRefresh = false;  // the finder is being asked
		bool m_bRefreshedFromFinder = false;
		CUtlVector< netadr_t > m_vecAddresses;
	};

	bool BAddFromFinder( int iMaster );
	void Save() const;

	std::array< MasterServer_t, k_cMasterTypes > m_rgTypes;
	CUtlString m_strFileName;
	double m_flNextFinderPoll = 0;
};

// It is saved when the process exits, but never destroyed: a host may run frames from its own static destructors.
extern CMasterServerList &g_MasterServerList;

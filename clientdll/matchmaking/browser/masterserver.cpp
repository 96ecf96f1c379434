/*
 * Keeps a list of addresses for each type of master, with the one in use at the front. Load fills
 * the lists from the file and marks the types that need the server finder; PollMasterServerFinder
 * then adds what the finder knows and saves the result. AdvanceMaster drops or rotates a silent
 * master, and may mark its type for the finder again. A non-empty m_strFileName is what marks the
 * list as loaded, so Load must come before anything that saves.
 */
#include "clientdll/matchmaking/browser/masterserver.h"

#include "clientdll/engine/modules/legacylibrary.h"
#include "clientdll/engine/tavokengine.h"
#include "common/settings/deployment.h"
#include "core0/plattime.h"
#include "core0/system.h"
#include "core1/KeyValues.h"
#include "core1/fileio.h"
#include "core1/utlbuffer.h"
#include "core1/validate.h"

#include <algorithm>

namespace
{
// The position in the table below is the master index. It must agree with m_rgTypes and with the
// k_iMaster constants.
struct MasterType_t
{
	ETavokServerType m_eType;
	const char *m_pchFileKey;
};

constexpr MasterType_t k_rgMasterTypes[CMasterServerList::k_cMasterTypes] = { { eTavokQv1MasterServer, "qv1" },
	{ eTavokQv2MasterServer, "qv2" }, { eTavokRdkfMasterServer, "rdkf" }, { eTavokGMSMasterServer, "gms" } };
constexpr int k_iMasterQv2 = 1;
constexpr int k_iMasterGMS = 3;  // the file and the server finder have only the types before it

constexpr int64 k_cSecondsFileIsFresh = 7 * 24 * 60 * 60;

// A poll may have to wait for the engine's main loop, so not every frame of a game makes one.
constexpr double k_flSecondsBetweenPolls = 0.1;

// The list is on the heap and is not destroyed at exit, so this destructor can still use it. If
// nothing is loaded, Save returns at once.
struct SaveAtExit_t
{
	~SaveAtExit_t() { g_MasterServerList.SaveAndUnload(); }
} s_saveAtExit;

// A read-only file is never stale: somebody has made it read-only so that it stays as it is.
bool BIsStale( const char *pchFileName )
{
	return !BFileIsReadOnly( pchFileName ) && time( NULL ) - GetFileModificationTime( pchFileName ) > k_cSecondsFileIsFresh;
}

// Returns false while the finder is still searching.
bool BAskFinder( ETavokServerType eType, CUtlVector< netadr_t > &vecFound )
{
	// The lambda writes to this and to vecFound by reference, so RunOnMainLoop has to finish it
	// before returning.
	int cServers = k_nFindServersPending;
	GTavokEngine().RunOnMainLoop( [&] {
		CLegacyLibrary &library = GTavokEngine().GetLegacyLibrary();
		cServers = library.FindServersNumServers( eType );
		for ( int iServer = 0; iServer < cServers; iServer++ )
		{
			char szAddress[32] = "";
			netadr_t adr;
			// A result of 0 is success here. Entries that do not parse, or that lack an IP or a
			// port, are dropped.
			if ( library.FindServersIterateServer( eType, iServer, szAddress, sizeof( szAddress ) ) == 0 &&
				adr.SetFromString( szAddress ) && adr.ip != 0 && adr.port != 0 )
				vecFound.AddToTail( adr );
		}
	} );
	// A count of 0 is a final answer, which lets the caller stop asking; a negative one is not.
	return cServers >= 0;
}
}  // namespace

CMasterServerList &g_MasterServerList = *new CMasterServerList;

CUtlString CMasterServerList::GetInstalledFileName()
{
	CUtlString strFileName;
	strFileName.Format( "%s/config/MasterServer2.vdf", GTavokEngine().GetInstallPath() );
	return strFileName;
}

void CMasterServerList::Load( const char *pchFileName, const CUtlVector< netadr_t > &vecGMSServers )
{
	if ( BLoaded() )
		return;

	// From here on BLoaded is true, even if the file turns out to be missing or damaged.
	m_strFileName = pchFileName;
	CUtlBuffer buf;
	// A missing or damaged file is not stale, but it leaves the lists empty, and that marks each
	// type below for the finder.
	const bool bStale = BLoadFileIntoBuffer( m_strFileName, buf, true ) &&
		BReadAddresses( static_cast< const char * >( buf.Base() ) ) && BIsStale( m_strFileName );

	for ( int iMaster = 0; iMaster < k_iMasterGMS; iMaster++ )
	{
		MasterServer_t &type = m_rgTypes[iMaster];
		// If a fresh file has only "qv1" addresses, "qv2" and "rdkf" are marked and "qv1" is not.
		type.m_bNeedsRefresh = bStale || type.m_vecAddresses.IsEmpty();

		// All clients have the same file, and each should begin with another master.
		for ( int i = 1; i < type.m_vecAddresses.Count(); i++ )
			std::swap( type.m_vecAddresses[i], type.m_vecAddresses[WeakRandomInt( 0, i )] );
	}

	AddGMSServers( vecGMSServers );
	// This clears the refresh mark as well as the addresses, so the finder is not asked for this
	// type. It has to follow the loop, which sets the mark.
	if ( !vecGMSServers.IsEmpty() )
		m_rgTypes[k_iMasterQv2] = {};
}

void CMasterServerList::AddGMSServers( const CUtlVector< netadr_t > &vecGMSServers )
{
	if ( !GetFirstAddress( k_iMasterGMS ) )
		m_rgTypes[k_iMasterGMS].m_vecAddresses.AddVectorToTail( vecGMSServers );
}

bool CMasterServerList::BReadAddresses( const char *pchText )
{
	KeyValues kvFile( "MasterServers" );
	// The text is parsed before a member changes, so damaged text leaves the lists as they were.
	if ( !kvFile.LoadFromBuffer( "MasterServers", pchText ) )
		return false;

	for ( int iMaster = 0; iMaster < k_iMasterGMS; iMaster++ )
	{
		const KeyValues *pkvType = kvFile.FindKey( k_rgMasterTypes[iMaster].m_pchFileKey );
		for ( KeyValues *pkv = pkvType ? pkvType->GetFirstSectionKey() : NULL; pkv; pkv = pkv->GetNextSectionKey() )
		{
			netadr_t adr;
			adr.SetFromString( pkv->GetString( "addr" ) );
			m_rgTypes[iMaster].m_vecAddresses.AddToTail( adr );
		}
	}
	return true;
}

void CMasterServerList::Save() const
{
	auto BHasAddresses = []( const MasterServer_t &type ) { return !type.m_vecAddresses.IsEmpty(); };
	// Without the test for addresses, an empty list would overwrite a file that still has some.
	if ( !BLoaded() || std::ranges::none_of( m_rgTypes, BHasAddresses ) || BFileIsReadOnly( m_strFileName ) )
		return;

	KeyValues kvFile( "MasterServers" );
	for ( int iMaster = 0; iMaster < k_cMasterTypes; iMaster++ )
	{
		KeyValues *pkvType = kvFile.CreateKey( k_rgMasterTypes[iMaster].m_pchFileKey );
		for ( const netadr_t &adr : m_rgTypes[iMaster].m_vecAddresses )
		{
			char szAddress[k_cchNetAdrMax];
			adr.ToString( szAddress, sizeof( szAddress ) );
			pkvType->CreateNewKey()->SetString( "addr", szAddress );
		}
	}

	CUtlBuffer buf( 0, 0, CUtlBuffer::TEXT_BUFFER );
	// The steps stop at the first failure. That costs only the file: the addresses in memory stay
	// in use.
	if ( !kvFile.WriteAsText( buf ) || !BCreateParentDirectories( m_strFileName ) || !BReplaceFile( buf, m_strFileName ) )
		Warning( "Failed to write %s\n", m_strFileName.Get() );
}

// The order matters, because the reset also clears the file name that Save needs. After it BLoaded
// is false, and Load reads a file again.
void CMasterServerList::SaveAndUnload()
{
	Save();
	*this = {};
}

void CMasterServerList::PollMasterServerFinder()
{
	if ( std::ranges::none_of( m_rgTypes, &MasterServer_t::m_bNeedsRefresh ) || Plat_FloatTime() < m_flNextFinderPoll )
		return;

	m_flNextFinderPoll = Plat_FloatTime() + k_flSecondsBetweenPolls;
	bool bAdded = false;
	// The operator |= does not short-circuit, so each marked type is asked even after an earlier
	// one has gained an address. One Save then covers them all.
	for ( int iMaster = 0; iMaster < k_iMasterGMS; iMaster++ )
		bAdded |= BAddFromFinder( iMaster );
	if ( bAdded )
		Save();
}

// Returns whether the type has gained an address.
bool CMasterServerList::BAddFromFinder( int iMaster )
{
	MasterServer_t &type = m_rgTypes[iMaster];
	CUtlVector< netadr_t > vecFound;
	// While the finder is still searching, the mark stays set and a later poll asks again.
	if ( !type.m_bNeedsRefresh || !BAskFinder( k_rgMasterTypes[iMaster].m_eType, vecFound ) )
		return false;

	// The mark goes even if nothing was found, which ends the polling for this type. The second
	// flag keeps AdvanceMaster from setting the mark again.
	type.m_bNeedsRefresh = false;
	type.m_bRefreshedFromFinder = true;
	const int cBefore = type.m_vecAddresses.Count();
	for ( const netadr_t &adr : vecFound )
	{
		// New addresses go behind the known ones, so the master in use stays in front. With 3
		// known and 4 found, 2 of them known, the list grows to 5.
		if ( !type.m_vecAddresses.HasElement( adr ) )
			type.m_vecAddresses.AddToTail( adr );
	}
	return type.m_vecAddresses.Count() > cBefore;
}

bool CMasterServerList::BTypeServesApp( int iMaster, AppId_t nAppID ) const
{
	// Once there are announced masters they serve the apps of the "qv2" type, and asking both
	// would list servers twice.
	if ( iMaster == k_iMasterQv2 && GetFirstAddress( k_iMasterGMS ) )
		return false;
	if ( nAppID == k_uAppIdInvalid )
		return true;

	const ETavokServerType eType = k_rgMasterTypes[iMaster].m_eType;
	const bool bQv1 = nAppID < AppId_t( g_AppIDFirstOfQv2Masters.GetInt() ) || BSettingListsID( g_AppIDsOfQv1Masters, nAppID );
	const bool bRdkf = nAppID == AppId_t( g_AppIDOfRdkfMasters.GetInt() );
	// The last case is shared by "qv2" and "gms": they serve the apps that belong to neither of
	// the other two types.
	return eType == eTavokQv1MasterServer ? bQv1 : eType == eTavokRdkfMasterServer ? bRdkf : !bQv1 && !bRdkf;
}

// The pointer goes into the vector, so use it before the type's addresses change.
const netadr_t *CMasterServerList::GetFirstAddress( int iMaster ) const
{
	const CUtlVector< netadr_t > &vecAddresses = m_rgTypes[iMaster].m_vecAddresses;
	return vecAddresses.IsEmpty() ? NULL : &vecAddresses[0];
}

void CMasterServerList::AdvanceMaster( int iMaster )
{
	MasterServer_t &type = m_rgTypes[iMaster];
	if ( type.m_vecAddresses.IsEmpty() )
		return;

	// This has to be a copy, because Remove takes the element away. From A, B, C an announced type
	// goes on with B, C, A and another type with B, C.
	const netadr_t adrSilent = type.m_vecAddresses[0];
	type.m_vecAddresses.Remove( 0 );
	if ( iMaster == k_iMasterGMS )
		type.m_vecAddresses.AddToTail( adrSilent );
	else if ( type.m_vecAddresses.IsEmpty() && !type.m_bRefreshedFromFinder )
		type.m_bNeedsRefresh = true;
}

void CMasterServerList::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "CMasterServerList", this, pchName );
	ValidateOwned( m_strFileName );
	for ( MasterServer_t &type : m_rgTypes )
		ValidateOwned( type.m_vecAddresses );
}

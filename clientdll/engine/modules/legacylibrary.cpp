#include "clientdll/engine/modules/legacylibrary.h"

#include "core0/threadtools.h"
#include "core1/KeyValues.h"

#include <atomic>
#include <mutex>
#include <utility>

namespace
{
// The library's interface has about 150 virtual operations. These are the positions of the few that are used.
enum ELegacyOperation
{
	k_ELegacyGetEncryptedUserIDTicket = 98,
	k_ELegacyGetVersion = 129,
	k_ELegacyGetAppDataSection = 135,
	k_ELegacyFindServersNumServers = 136,
	k_ELegacyFindServersIterateServer = 137,
	k_ELegacyHasCatalogueChanged = 147,
	k_ELegacyGetCachedCellID = 149,
};

template < class... Args >
int CallOperation( void *pInterface, ELegacyOperation eOperation, Args... args )
{
	using Operation_t = int ( * )( void *pThis, Args... );
	const Operation_t *pVirtualTable = *static_cast< const Operation_t *const * >( pInterface );
	return pVirtualTable[eOperation]( pInterface, args... );
}

template < class Func_t >
void FindExport( HModule hModule, const char *pchName, Func_t *ppfn )
{
	*ppfn = reinterpret_cast< Func_t >( GetModuleProcAddress( hModule, pchName ) );
}

constexpr int k_cServerTypes = 7;
constexpr uint32 k_cMilliSecBetweenAttempts = 100;
constexpr uint32 k_cMilliSecToStop = 2000;
}  // namespace

// Asks the library how many directory servers there are. The library blocks while it searches, hence the thread.
class CTavokFindServerThread final : public CThread
{
public:
	CTavokFindServerThread() { SetName( "TavokFindServerThread" ); }

	void SetLibrary( void *pInterface, int ( *pfnNumServers )( int eServerType ) )
	{
		std::lock_guard lock( m_mutex );
		m_pInterface = pInterface;
		m_pfnNumServers = pfnNumServers;
	}

	int GetCountOrRequestIt( int eServerType )
	{
		std::lock_guard lock( m_mutex );
		ServerType_t &type = m_rgTypes[eServerType];
		if ( type.m_cServers >= 0 )
			return type.m_cServers;

		type.m_bRequested = true;
		m_eventWake.Set();
		return k_nFindServersPending;
	}

	// Returns false if the thread is still inside the library.
	[[nodiscard]] bool BStop()
	{
		m_bStop = true;
		m_eventWake.Set();
		return Join( k_cMilliSecToStop );
	}

private:
	struct ServerType_t
	{
		bool m_bRequested = false;
		int m_cServers = -1;  // negative until the library has replied
	};

	int Run() override
	{
		for ( bool bAllKnown = true;; )
		{
			m_eventWake.Wait( bAllKnown ? k_cInfinite : k_cMilliSecBetweenAttempts );
			bAllKnown = true;
			for ( int eServerType = 0; eServerType < k_cServerTypes; eServerType++ )
			{
				if ( m_bStop )
					return 0;
				bAllKnown &= BServeRequest( eServerType );
			}
		}
	}

	// Returns false if a request for this type is still open.
	bool BServeRequest( int eServerType )
	{
		std::unique_lock lock( m_mutex );
		if ( !m_rgTypes[eServerType].m_bRequested )
			return true;
		void *pInterface = m_pInterface;
		auto pfnNumServers = m_pfnNumServers;
		lock.unlock();

		int cServers = -1;
		if ( pInterface )
			cServers = CallOperation( pInterface, k_ELegacyFindServersNumServers, eServerType );
		else if ( pfnNumServers )
			cServers = pfnNumServers( eServerType );
		if ( cServers < 0 )
			return false;

		lock.lock();
		m_rgTypes[eServerType] = { .m_bRequested = false, .m_cServers = cServers };
		return true;
	}

	CThreadEvent m_eventWake;
	std::atomic< bool > m_bStop = false;

	CThreadMutex m_mutex;  // guards what follows
	void *m_pInterface = NULL;
	int ( *m_pfnNumServers )( int eServerType ) = NULL;
	ServerType_t m_rgTypes[k_cServerTypes];
};

CLegacyLibrary::CLegacyLibrary() = default;

CLegacyLibrary::~CLegacyLibrary()
{
	Shutdown();
}

void CLegacyLibrary::Init()
{
	if ( !m_bTriedToLoad )
		EnsureLegacyLibrary();

	if ( !m_pFindServerThread )
		m_pFindServerThread = std::make_unique< CTavokFindServerThread >();
	m_pFindServerThread->SetLibrary( m_pTavok006, m_pfnNumServers );
	if ( !m_pFindServerThread->IsThreadRunning() )
		m_pFindServerThread->Start();
}

void CLegacyLibrary::Shutdown()
{
	HModule hModule = std::exchange( m_hModule, nullptr );
	m_bTriedToLoad = false;
	m_pTavok006 = NULL;
	m_pfnNumServers = NULL;
	m_pfnIterateServer = NULL;

	if ( m_pFindServerThread && !m_pFindServerThread->BStop() )
	{
		// The thread still runs the library's code, and will write to its own object when it returns. Free neither.
		static_cast< void >( m_pFindServerThread.release() );
		return;
	}
	m_pFindServerThread.reset();
	UnloadModule( hModule );
}

void CLegacyLibrary::EnsureLegacyLibrary()
{
	if ( m_hModule )
		return;

	m_bTriedToLoad = true;
	m_hModule = LoadModule( "libtavok" );
	if ( !m_hModule )
		m_hModule = LoadModule( "libtavokvalidateuseridtickets" );
	if ( !m_hModule )
		return;

	void *( *pfnFactory )( const char *pchVersion );
	FindExport( m_hModule, "_f", &pfnFactory );
	m_pTavok006 = pfnFactory ? pfnFactory( "Tavok006" ) : NULL;
	FindExport( m_hModule, "TavokFindServersNumServers", &m_pfnNumServers );
	FindExport( m_hModule, "TavokFindServersIterateServer", &m_pfnIterateServer );
}

bool CLegacyLibrary::BLoadLegacyLibrary()
{
	EnsureLegacyLibrary();
	return m_pTavok006 != NULL;
}

int CLegacyLibrary::GetEncryptedUserIDTicket(
	const void *pvKey, uint32 cubKey, void *pvTicket, uint32 cubTicket, uint32 *pcubWritten, LegacyError_t *pError )
{
	if ( !BLoadLegacyLibrary() )
		return 0;
	return CallOperation(
		m_pTavok006, k_ELegacyGetEncryptedUserIDTicket, pvKey, cubKey, pvTicket, cubTicket, pcubWritten, pError );
}

bool CLegacyLibrary::BGetVersion( uint64 *pulVersion )
{
	if ( !BLoadLegacyLibrary() )
		return false;

	int nFirst = 0;
	int nVersion = 0;
	LegacyError_t error;
	if ( CallOperation( m_pTavok006, k_ELegacyGetVersion, &nFirst, &nVersion, &error ) <= 0 || error.m_nError != 0 )
		return false;

	*pulVersion = uint32( nVersion );
	return true;
}

bool CLegacyLibrary::BGetAppDataSection( AppId_t nAppID, KeyValues *pkvSection )
{
	if ( !BLoadLegacyLibrary() )
		return false;

	// The library cannot call KeyValues itself, so it reports each value through this function.
	void ( *pfnAddValue )( KeyValues *, const char *,
		const char * ) = []( KeyValues *pkv, const char *pchKey, const char *pchValue ) { pkv->SetString( pchKey, pchValue ); };
	LegacyError_t error;
	CallOperation( m_pTavok006, k_ELegacyGetAppDataSection, nAppID, pfnAddValue, pkvSection, &error );
	return error.m_nError == 0 && !pkvSection->IsEmpty();
}

bool CLegacyLibrary::BHasCatalogueChanged()
{
	int nChanged = 0;
	LegacyError_t error;
	if ( BLoadLegacyLibrary() )
		CallOperation( m_pTavok006, k_ELegacyHasCatalogueChanged, &nChanged, &error );
	return nChanged != 0;
}

bool CLegacyLibrary::BGetCachedCellID( CellID_t *punCellID, uint32 *punPingTime )
{
	if ( !m_pTavok006 )
		return false;

	LegacyError_t error;
	CallOperation( m_pTavok006, k_ELegacyGetCachedCellID, punCellID, punPingTime, &error );
	return true;
}

int CLegacyLibrary::FindServersNumServers( int eServerType )
{
	Init();
	if ( eServerType < 0 || eServerType >= k_cServerTypes )
		return k_nFindServersBadType;
	return m_pFindServerThread->GetCountOrRequestIt( eServerType );
}

int CLegacyLibrary::FindServersIterateServer( int eServerType, int iServer, char *pchAddress, int cchAddress )
{
	if ( !m_bTriedToLoad )
		EnsureLegacyLibrary();

	if ( m_pTavok006 )
		return CallOperation( m_pTavok006, k_ELegacyFindServersIterateServer, eServerType, iServer, pchAddress, cchAddress );
	return m_pfnIterateServer ? m_pfnIterateServer( eServerType, iServer, pchAddress, cchAddress ) : -1;
}

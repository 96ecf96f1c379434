#include "clientdll/interfaces/adapterregistry.h"

#include "clientdll/engine/tavokclient.h"
#include "clientdll/interfaces/adapter.h"
#include "core1/validate.h"
#include "interfaces/iclientutils.h"

#include <atomic>
#include <mutex>

namespace
{

struct AdapterMapKey_t
{
	auto operator<=>( const AdapterMapKey_t & ) const = default;
	void Validate( CValidator &validator, const char * ) { ValidateOwned( m_strVersion ); }

	HTavokUser m_hUser;
	HTavokPipe m_hPipe;
	CUtlString m_strVersion;
};

struct CachedAdapter_t
{
	const PublishedVersion_t *m_pPublished = NULL;
	HeldInterfaces_t m_held;
	void *m_pvAdapter = NULL;
};

// The adapters that games hold. The mutex is never held while the client object is called, so it has no place in the
// order of that object's locks.
class CAdapterCache
{
public:
	// Returns NULL for an unknown key.
	const PublishedVersion_t *FindVersion( const AdapterMapKey_t &key )
	{
		std::lock_guard lock( m_mutex );
		return m_mapInterfaceAdapters.FindOrDefault( key ).m_pPublished;
	}

	// If a host releases its pipe or user through IClientEngine or the C functions, the adapters stay here, but their
	// interfaces no longer exist. A later pipe or user can get the same handle. The old adapter is then replaced.
	void *FindOrCreate( const AdapterMapKey_t &key, const PublishedVersion_t &published, const HeldInterfaces_t &held )
	{
		std::lock_guard lock( m_mutex );
		CachedAdapter_t &cached = m_mapInterfaceAdapters.FindOrInsert( key );
		if ( !cached.m_pvAdapter || cached.m_held != held )
		{
			g_pMemAllocTavok->Free( cached.m_pvAdapter );
			cached = { &published, held, published.m_pfnCreate( held ) };
		}
		return cached.m_pvAdapter;
	}

	template < class Predicate >
	void FreeIf( Predicate fnMatches )
	{
		std::lock_guard lock( m_mutex );
		for ( int i : m_mapInterfaceAdapters.Indices() )
		{
			if ( fnMatches( m_mapInterfaceAdapters.Key( i ) ) )
			{
				g_pMemAllocTavok->Free( m_mapInterfaceAdapters.Element( i ).m_pvAdapter );
				m_mapInterfaceAdapters.RemoveAt( i );
			}
		}
	}

	void Validate( CValidator &validator )
	{
		std::lock_guard lock( m_mutex );
		CValidateScope scope( validator, "CAdapterCache", this, "g_mapInterfaceAdapters" );
		validator.ClaimMemory( this );
		ValidateOwned( m_mapInterfaceAdapters );
		for ( auto &[key, cached] : m_mapInterfaceAdapters )
			validator.ClaimMemory( cached.m_pvAdapter );
	}

private:
	CThreadMutex m_mutex;
	CUtlMap< AdapterMapKey_t, CachedAdapter_t > m_mapInterfaceAdapters;
};

// Never destroyed: a game may release its pipe from its own static destructors.
CAdapterCache &AdapterCache()
{
	static CAdapterCache &s_cache = *new CAdapterCache;
	return s_cache;
}

alignas( 8 ) std::atomic< uint64 > g_ulDefaultGameID = 0;

const PublishedVersion_t *FindVersion( std::string_view version, const char *pchFamily )
{
	for ( const PublishedVersion_t &published : GetPublishedVersions() )
	{
		if ( version == published.m_pchVersion )
			return !pchFamily || !published.m_pchFamily || strcmp( pchFamily, published.m_pchFamily ) == 0 ? &published : NULL;
	}
	return NULL;
}

}  // namespace

void *GetOrCreateAdapter( HTavokUser hUser, HTavokPipe hPipe, const char *pchVersion, const char *pchFamily )
{
	IClientUtils *pUtils = ClientEngine().GetIClientUtils( hPipe, IClientUtils::k_pchInterfaceVersion );
	if ( !pUtils )
		return NULL;
	if ( CGameID gameID = CGameID::FromAppID( pUtils->GetAppID() ); gameID.AppID() != k_uAppIdInvalid )
		SetDefaultGameID( gameID );
	if ( !pchVersion )
		return NULL;

	const AdapterMapKey_t key{ hUser, hPipe, pchVersion };
	const PublishedVersion_t *pPublished = AdapterCache().FindVersion( key );
	if ( !pPublished )
		pPublished = FindVersion( pchVersion, pchFamily );
	if ( !pPublished )
		return NULL;

	HeldInterfaces_t held{ .m_nVersion = pPublished->m_nVersion };
	return pPublished->m_pfnBFetch( hUser, hPipe, held ) ? AdapterCache().FindOrCreate( key, *pPublished, held ) : NULL;
}

void ReleaseAdaptersOfPipe( HTavokPipe hPipe )
{
	AdapterCache().FreeIf( [=]( const AdapterMapKey_t &key ) { return key.m_hPipe == hPipe; } );
}

void ReleaseAdaptersOfUser( HTavokUser hUser, HTavokPipe hPipe )
{
	if ( !ClientEngine().IsValidHTavokUserPipe( hUser, hPipe ) )
		AdapterCache().FreeIf( [=]( const AdapterMapKey_t &key ) { return key.m_hUser == hUser && key.m_hPipe == hPipe; } );
}

CGameID GetDefaultGameID()
{
	return CGameID( g_ulDefaultGameID );
}

void SetDefaultGameID( CGameID gameID )
{
	g_ulDefaultGameID = gameID.ToUint64();
}

void ValidateInterfaceAdapters( CValidator &validator )
{
	AdapterCache().Validate( validator );
}

IClientEngine &ClientEngine()
{
	return GTavokClient();
}

CGameID GameOfApp( AppId_t nAppID )
{
	return ValidGame( CGameID::FromAppID( nAppID ) );
}

CGameID ValidGame( CGameID gameID )
{
	return gameID.IsValid() ? gameID : GetDefaultGameID();
}

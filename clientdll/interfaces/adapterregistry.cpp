#include "clientdll/interfaces/adapterregistry.h"

#include "clientdll/engine/tavokclient.h"
#include "clientdll/interfaces/adapter.h"
#include "interfaces/iclientutils.h"

#include <atomic>
#include <mutex>

namespace
{

struct AdapterMapKey_t
{
	auto operator<=>( const AdapterMapKey_t & ) const = default;
	void Validate( CValidator &validator, const char * ) { ValidateObj( m_strVersion ); }

	HTavokUser m_hUser;
	HTavokPipe m_hPipe;
	CUtlString m_strVersion;
};

// The adapters that games hold. The mutex is never held while the client object is called, so it has no place in the
// order of that object's locks.
class CAdapterCache
{
public:
	void *Find( const AdapterMapKey_t &key )
	{
		std::lock_guard lock( m_mutex );
		return m_mapInterfaceAdapters.FindOrDefault( key );
	}

	// Takes over the adapter. If another thread has added one for this key meanwhile, frees it and returns the other.
	void *Add( const AdapterMapKey_t &key, void *pvAdapter )
	{
		std::lock_guard lock( m_mutex );
		if ( void *pvEarlier = m_mapInterfaceAdapters.FindOrDefault( key ) )
		{
			g_pMemAllocTavok->Free( pvAdapter );
			return pvEarlier;
		}
		m_mapInterfaceAdapters.Insert( key, pvAdapter );
		return pvAdapter;
	}

	template < class Predicate >
	void FreeIf( Predicate fnMatches )
	{
		std::lock_guard lock( m_mutex );
		for ( int i : m_mapInterfaceAdapters.Indices() )
		{
			if ( fnMatches( m_mapInterfaceAdapters.Key( i ) ) )
			{
				g_pMemAllocTavok->Free( m_mapInterfaceAdapters.Element( i ) );
				m_mapInterfaceAdapters.RemoveAt( i );
			}
		}
	}

	void Validate( CValidator &validator )
	{
		std::lock_guard lock( m_mutex );
		CValidateScope scope( validator, "CAdapterCache", this, "g_mapInterfaceAdapters" );
		validator.ClaimMemory( this );
		ValidateObj( m_mapInterfaceAdapters );
		for ( auto &[key, pvAdapter] : m_mapInterfaceAdapters )
			validator.ClaimMemory( pvAdapter );
	}

private:
	CThreadMutex m_mutex;
	CUtlMap< AdapterMapKey_t, void * > m_mapInterfaceAdapters;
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

	AdapterMapKey_t key{ hUser, hPipe, pchVersion };
	if ( void *pvCached = AdapterCache().Find( key ) )
		return pvCached;

	const PublishedVersion_t *pPublished = FindVersion( pchVersion, pchFamily );
	if ( !pPublished )
		return NULL;
	HeldInterfaces_t held{ .m_nVersion = pPublished->m_nVersion };
	void *pvAdapter = pPublished->m_pfnBFetch( hUser, hPipe, held ) ? pPublished->m_pfnCreate( held ) : NULL;
	return pvAdapter ? AdapterCache().Add( key, pvAdapter ) : NULL;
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

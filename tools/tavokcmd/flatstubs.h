#pragma once

// The client library's plain C functions, for a program that opens the library instead of linking it:
//
//	stubs::SetLibrary( hLibrary );
//	stubs::Tavok_FreeLastCallback( hPipe );
//
// A stub has the name and signature of its export, and looks the export up at its first call.

#include "public/client_capi.h"

namespace stubs
{
// Names the dlopen handle in which exports are looked up. It must stay open while stubs are called.
void SetLibrary( void *hLibrary );

// Ends the program with status 1 if there is no such export: the caller has nothing to go on with.
void *FindExportOrExit( const char *pchName );

template < class TFunction >
class CStub;

template < class TResult, class... TArgs >
class CStub< TResult( TArgs... ) >
{
public:
	explicit constexpr CStub( const char *pchName ) : m_pchName( pchName ) {}

	TResult operator()( TArgs... args )
	{
		if ( !m_pfnExport )
			m_pfnExport = reinterpret_cast< decltype( m_pfnExport ) >( FindExportOrExit( m_pchName ) );
		return m_pfnExport( args... );
	}

private:
	const char *m_pchName;
	TResult ( *m_pfnExport )( TArgs... ) = NULL;
};

#define STUB( name ) inline constinit CStub< decltype( ::name ) > name( #name )
STUB( Tavok_BConnected );
STUB( Tavok_BGetCallback );
STUB( Tavok_BLoggedOn );
STUB( Tavok_BReleaseTavokPipe );
STUB( Tavok_ConnectToGlobalUser );
STUB( Tavok_CreateGlobalUser );
STUB( Tavok_CreateLocalUser );
STUB( Tavok_CreateTavokPipe );
STUB( Tavok_FreeLastCallback );
STUB( Tavok_GSBLoggedOn );
STUB( Tavok_GSBSecure );
STUB( Tavok_GSGetTavok2GetEncryptionKeyToSendToNewClient );
STUB( Tavok_GSGetTavokID );
STUB( Tavok_GSLogOff );
STUB( Tavok_GSLogOn );
STUB( Tavok_GSRemoveUserConnect );
STUB( Tavok_GSSendTavok2UserConnect );
STUB( Tavok_GSSendTavok3UserConnect );
STUB( Tavok_GSSendUserDisconnect );
STUB( Tavok_GSSendUserStatusResponse );
STUB( Tavok_GSSetServerType );
STUB( Tavok_GSSetSpawnCount );
STUB( Tavok_GSUpdateStatus );
STUB( Tavok_GetAPICallResult );
STUB( Tavok_GetGSHandle );
STUB( Tavok_InitiateGameConnection );
STUB( Tavok_LogOff );
STUB( Tavok_LogOn );
STUB( Tavok_ReleaseUser );
STUB( Tavok_SetLocalIPBinding );
STUB( Tavok_TerminateGameConnection );
#undef STUB
}  // namespace stubs

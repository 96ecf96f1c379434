#include "tools/tavokcmd/callbackdispatcher.h"

#include "tools/tavokcmd/flatstubs.h"

#include <map>
#include <vector>

static std::multimap< int, CCallbackBase * > g_callbacksMap;

CCallbackBase::~CCallbackBase()
{
	TavokAPI_UnregisterCallback( this );
}

void TavokAPI_RegisterCallback( CCallbackBase *pCallback, int iCallback )
{
	g_callbacksMap.emplace( iCallback, pCallback );
}

void TavokAPI_UnregisterCallback( CCallbackBase *pCallback )
{
	std::erase_if( g_callbacksMap, [&]( const auto &entry ) { return entry.second == pCallback; } );
}

void TavokAPI_RunCallbacks( HTavokPipe hPipe )
{
	CallbackMsg_t msg;
	while ( stubs::Tavok_BGetCallback( hPipe, &msg ) )
	{
		// The library's record is freed before any handler runs, so that handlers may call the library.
		std::vector< uint8 > vecRecord( msg.m_pubParam, msg.m_pubParam + msg.m_cubParam );
		stubs::Tavok_FreeLastCallback( hPipe );

		for ( auto [it, itEnd] = g_callbacksMap.equal_range( msg.m_iCallback ); it != itEnd; ++it )
			it->second->Run( vecRecord.data() );
	}
}

// Callbacks on their way to pipes and listeners, and the results of asynchronous calls.

#include "clientdll/engine/internalcallbacks.h"
#include "clientdll/engine/tavokengine.h"
#include "clientdll/user/base/baseuser.h"
#include "common/ipc/pipes.h"
#include "core1/convar.h"
#include "core1/zprofscope.h"
#include "public/callbacks/utils.h"

#include <algorithm>

namespace
{
// A host that is newer than this library may know a longer form of a record. It gets zeros for the rest, up to this size.
constexpr int k_cubMaxPaddedResult = 1024;

std::atomic< uint32 > s_iFirstLoggedCallback = 0;
std::atomic< uint32 > s_iLastLoggedCallback = 0;

void LogCallbacksCommand( uintptr_t, CConCommandArgs &args, ConCommand *pCommand )
{
	if ( args.ArgC() != 1 && args.ArgC() != 2 )
	{
		Msg( "%s\n", pCommand->GetHelpText() );
		return;
	}

	const uint32 iFirst = args.ArgAsUint( 1 );
	const uint32 iLast = args.ArgAsUint( args.ArgC() );
	if ( iFirst <= iLast )
	{
		s_iFirstLoggedCallback = iFirst;
		s_iLastLoggedCallback = iLast;
	}
}

ConCommand s_logCallbacks( "log_callbacks", LogCallbacksCommand, "usage: \"log_callbacks <first callbackID> [last callbackID]" );

void LogNumber( const char *pchName, const char *pchSuffix, const char *pchValue, int cubValue )
{
	if ( cubValue != 1 && cubValue != 2 && cubValue != 4 && cubValue != 8 )
		return;

	uint64 ulValue = 0;
	memcpy( &ulValue, pchValue, cubValue );
	Msg( "- %s%s = %llu\n", pchName, pchSuffix, ulValue );
}

void LogField( const CallbackField_t &field, const char *pchValue )
{
	if ( field.m_cElements == 1 )
	{
		LogNumber( field.m_pchName, "", pchValue, field.m_cubElement );
	}
	else if ( strcmp( field.m_pchType, "char" ) == 0 )
	{
		Msg( "- %s: \"%.*s\"\n", field.m_pchName, field.m_cElements, pchValue );
	}
	else
	{
		for ( int i = 0; i < field.m_cElements; i++ )
			LogNumber( field.m_pchName, CUtlStringBuilder( "[%d]", i ), pchValue + i * field.m_cubElement, field.m_cubElement );
	}
}
}  // namespace

void LogCallbackFields( const CTavokCallback &callback )
{
	const uint32 iCallback = callback.GetCallbackID();
	if ( !callback.GetName() || iCallback < s_iFirstLoggedCallback || iCallback > s_iLastLoggedCallback )
		return;

	Msg( "Callback %s (%u):\n", callback.GetName(), iCallback );
	for ( const CallbackField_t &field : callback.GetFields() )
		LogField( field, static_cast< const char * >( callback.GetData() ) + field.m_nOffset );
}

bool CTavokEngine::PostCallbackToPipe( HTavokPipe hPipe, HTavokUser hUser, const CTavokCallback &callback )
{
	CServerPipe *pServerPipe = GetServerPipe( hPipe );
	if ( !pServerPipe )
		return false;

	pServerPipe->PostCallback( hUser, callback.GetCallbackID(), callback.GetData(), callback.GetDataSize() );
	return true;
}

void CTavokEngine::PostCallbackToAllUsersOfPipe( HTavokPipe hPipe, const CTavokCallback &callback )
{
	for ( CBaseUser *pUser : m_vecPUsers )
	{
		if ( pUser->BHasServerPipe( hPipe ) )
			PostCallbackToPipe( hPipe, pUser->GetHTavokUser(), callback );
	}
}

void CTavokEngine::PostCallbackToAllUsers( const CTavokCallback &callback )
{
	for ( CBaseUser *pUser : m_vecPUsers )
		pUser->PostCallbackToAll( callback );
}

void CTavokEngine::PostInternalCallback( HTavokUser hUser, const CTavokCallback &callback )
{
	ZPROF_SCOPE( "CTavokEngine::PostInternalCallback", ClientDLL );
	const int cubData = callback.GetDataSize();
	uint8 *pubData = cubData ? static_cast< uint8 * >( const_cast< void * >( callback.GetData() ) ) : NULL;
	GInternalCallbackManager().DispatchCallback( { hUser, callback.GetCallbackID(), pubData, cubData } );
}

void CTavokEngine::PostAPICallResult( CBaseUser *pUser, TavokAPICall_t hCall, HTavokPipe hPipe, const CTavokCallback &result )
{
	LogCallbackFields( result );
	APICallResult_t &stored = m_mapAPICallResults.FindOrInsert( hCall );
	stored.m_eFailure = k_EAPICallFailureNone;
	stored.m_iCallback = result.GetCallbackID();
	stored.m_vecCallbackData.SetFromArray( static_cast< const uint8 * >( result.GetData() ), result.GetDataSize() );

	const TavokAPICallCompleted_t completed = { hCall };
	if ( pUser )
		PostCallbackToPipe( hPipe, pUser->GetHTavokUser(), completed );
	else
		PostCallbackToAllUsersOfPipe( hPipe, completed );
}

// A call's handle is the id of its job. A call that has neither a result nor a job has failed.
bool CTavokEngine::IsAPICallCompleted( TavokAPICall_t hCall, bool *pbFailed )
{
	const bool bHasResult = m_mapAPICallResults.HasElement( hCall );
	*pbFailed = !bHasResult && !GetJobMgr().BHasJob( hCall );
	return bHasResult || *pbFailed;
}

bool CTavokEngine::GetAPICallResult(
	TavokAPICall_t hCall, void *pCallback, int32 cubCallback, int32 iCallbackExpected, bool *pbFailed )
{
	APICallResult_t *pResult = m_mapAPICallResults.FindElement( hCall );
	if ( !pResult )
	{
		*pbFailed = !GetJobMgr().BHasJob( hCall );
		return false;
	}

	if ( pResult->m_eFailure == k_EAPICallFailureNone && pResult->m_iCallback != iCallbackExpected )
	{
		pResult->m_eFailure = k_EAPICallFailureMismatchedCallback;
		if ( g_bAPIDebuggingActive )
		{
			APIWarning( "Mismatched callback requested in GetAPICallResult(), asked for callback of type %d, but received %d\n",
				iCallbackExpected, pResult->m_iCallback );
		}
	}

	// A failed call keeps its entry until the host asks for the reason.
	*pbFailed = pResult->m_eFailure != k_EAPICallFailureNone;
	if ( *pbFailed )
		return true;

	CUtlVector< uint8 > &vecData = pResult->m_vecCallbackData;
	if ( vecData.Count() < cubCallback )
	{
		if ( g_bAPIDebuggingActive )
		{
			APIWarning( "Larger callback requested by GetAPICallResult() than data exists for "
						"(this Tavok client may be older than your API version)\n" );
		}
		vecData.SetCount( std::max( vecData.Count(), std::min( cubCallback, k_cubMaxPaddedResult ) ) );
	}
	std::copy_n( vecData.Base(), std::clamp( cubCallback, 0, vecData.Count() ), static_cast< uint8 * >( pCallback ) );
	m_mapAPICallResults.Remove( hCall );
	return true;
}

EAPICallFailure CTavokEngine::GetAPICallFailureReason( TavokAPICall_t hCall )
{
	const APICallResult_t *pResult = m_mapAPICallResults.FindElement( hCall );
	const EAPICallFailure eFailure = pResult ? pResult->m_eFailure : k_EAPICallFailureInvalidHandle;
	m_mapAPICallResults.Remove( hCall );
	return eFailure;
}

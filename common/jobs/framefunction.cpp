#include "common/jobs/framefunction.h"

#include "core0/strtools.h"
#include "core1/validate.h"
#include "core1/zprofscope.h"

#include <algorithm>

namespace
{
class CStaticFrameFunction : public CBaseFrameFunction
{
public:
	CStaticFrameFunction( CFrameFunctionMgr::StaticFunc_t pfn, const char *pchName, EFrameType eFrameType )
		: CBaseFrameFunction( pchName, eFrameType ), m_pfn( pfn )
	{}

	bool BRun( const CCycleTimer &budget ) override { return m_pfn( budget ); }
	bool BIsStatic() const override { return true; }

private:
	CFrameFunctionMgr::StaticFunc_t m_pfn;
};

bool BCheckFrameType( EFrameType eFrameType )
{
	bool bValid = eFrameType >= 0 && eFrameType < k_EFrameTypeMax;
	AssertAs( bValid, "eFrameType < k_EFrameTypeMax" );
	return bValid;
}

CCycleTimer StartBudget( uint64 cMicroSeconds )
{
	CCycleTimer budget;
	budget.MarkStart();
	budget.SetBudgetMicroSeconds( cMicroSeconds );
	return budget;
}
}  // namespace

CBaseFrameFunction::CBaseFrameFunction( const char *pchName, EFrameType eFrameType ) : m_eFrameType( eFrameType )
{
	BCheckFrameType( eFrameType );
	SetName( pchName );
}

CBaseFrameFunction::~CBaseFrameFunction()
{
	if ( m_pFrameFunctionMgr )
		m_pFrameFunctionMgr->Deregister( this );
}

void CBaseFrameFunction::SetName( const char *pchName )
{
	Assert( pchName );
	if ( !pchName )
		return;

	AssertAs( strlen( pchName ) < sizeof( m_rgchName ), "Q_strlen( pchName ) < Q_ARRAYSIZE( m_rgchName )" );
	Q_strncpy( m_rgchName, pchName, sizeof( m_rgchName ) );
}

void CBaseFrameFunction::RecordRunTime( uint32 unMicroSec )
{
	AssertAs( m_iHistory < std::size( m_rgunMicroSecRunHistory ), "m_iHistory < Q_ARRAYSIZE( m_rgunMicroSecRunHistory )" );
	m_rgunMicroSecRunHistory[m_iHistory] = unMicroSec;
	m_iHistory = ( m_iHistory + 1 ) % std::size( m_rgunMicroSecRunHistory );
}

bool CBaseFrameFunction::BRunHistoryExceeds( uint32 unMicroSec ) const
{
	return std::ranges::count_if( m_rgunMicroSecRunHistory, [=]( uint32 unRun ) { return unRun > unMicroSec; } ) >= 2;
}

CFrameFunctionMgr::~CFrameFunctionMgr()
{
	for ( auto &vecFunctions : m_VecPFrameFunction )
	{
		for ( CBaseFrameFunction *pFrameFunction : vecFunctions )
		{
			pFrameFunction->m_pFrameFunctionMgr = NULL;
			if ( pFrameFunction->BIsStatic() )
				delete pFrameFunction;
			else
				AssertMsg( false, "CFrameFunctionMgr::~CFrameFunctionMgr: non static FrameFunction still registered" );
		}
	}
}

void CFrameFunctionMgr::Register( CBaseFrameFunction *pFrameFunction )
{
	Assert( !pFrameFunction->BIsRegistered() );
	if ( pFrameFunction->BIsRegistered() || !BCheckFrameType( pFrameFunction->m_eFrameType ) )
		return;

	m_VecPFrameFunction[pFrameFunction->m_eFrameType].AddToTail( pFrameFunction );
	pFrameFunction->m_pFrameFunctionMgr = this;
}

void CFrameFunctionMgr::RegisterStatic( StaticFunc_t pfn, const char *pchName, EFrameType eFrameType )
{
	if ( BCheckFrameType( eFrameType ) )
		Register( new CStaticFrameFunction( pfn, pchName, eFrameType ) );
}

void CFrameFunctionMgr::Deregister( CBaseFrameFunction *pFrameFunction )
{
	EFrameType eFrameType = pFrameFunction->m_eFrameType;
	if ( !BCheckFrameType( eFrameType ) )
		return;

	int iFunction = m_VecPFrameFunction[eFrameType].Find( pFrameFunction );
	if ( iFunction < 0 )
	{
		AssertMsg( false, "CFrameFunctionMgr::Deregister: function to deregister not found" );
		return;
	}
	m_VecPFrameFunction[eFrameType].Remove( iFunction );
	pFrameFunction->m_pFrameFunctionMgr = NULL;

	for ( Pass_t *pPass = m_pPass; pPass; pPass = pPass->m_pOuter )
	{
		if ( pPass->m_eFrameType == eFrameType && iFunction < pPass->m_iNext )
			pPass->m_iNext--;
		if ( pPass->m_pRunning == pFrameFunction )
			pPass->m_pRunning = NULL;
	}
}

bool CFrameFunctionMgr::BRunFrameFunctions( EFrameType eFrameType, uint64 *pcCyclesElapsed )
{
	if ( !BCheckFrameType( eFrameType ) )
		return false;

	uint64 ulStart = pcCyclesElapsed ? SampleCycleCounter() : 0;

	Pass_t pass = { eFrameType, m_pPass };
	m_pPass = &pass;
	bool bMoreWork = false;
	while ( pass.m_iNext < m_VecPFrameFunction[eFrameType].Count() )
		bMoreWork |= BRunNext( pass );
	m_pPass = pass.m_pOuter;

	if ( pcCyclesElapsed )
		*pcCyclesElapsed += SampleCycleCounter() - ulStart;
	return bMoreWork;
}

bool CFrameFunctionMgr::BRunNext( Pass_t &pass )
{
	pass.m_pRunning = m_VecPFrameFunction[pass.m_eFrameType][pass.m_iNext++];
	ZPROF_SCOPE( pass.m_pRunning->m_rgchName, ServerMain );

	m_bSkipHistoryForCurrentRun = false;
	CCycleTimer timer = StartBudget( k_cMicroSecFrameFunctionBudget );
	bool bMoreWork = pass.m_pRunning->BRun( timer );

	if ( pass.m_pRunning && !m_bSkipHistoryForCurrentRun )
	{
		timer.MarkEnd();
		pass.m_pRunning->RecordRunTime( timer.GetElapsedMicroSeconds() );
	}
	return bMoreWork;
}

bool CFrameFunctionMgr::BRunUntilCompletedPass( uint64 *pcCyclesElapsed )
{
	return BRunFrameFunctions( k_EFrameTypeRunUntilCompleted, pcCyclesElapsed ) ||
		BRunFrameFunctions( k_EFrameTypeRunUntilCompletedLowPri, pcCyclesElapsed );
}

bool CFrameFunctionMgr::BRunFrame( uint64 *pcCyclesRunOnce, uint64 *pcCyclesUntilCompleted )
{
	CCycleTimer budget = StartBudget( k_cMicroSecFrameBudget );
	BRunFrameFunctions( k_EFrameTypeRunOnce, pcCyclesRunOnce );

	while ( !budget.BBudgetExhausted() )
	{
		if ( !BRunUntilCompletedPass( pcCyclesUntilCompleted ) )
			return false;
	}
	return true;
}

void CFrameFunctionMgr::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "CFrameFunctionMgr", this, pchName );
	for ( int iFrameType = 0; iFrameType < k_EFrameTypeMax; iFrameType++ )
	{
		ValidateOwned( m_VecPFrameFunction[iFrameType] );
		for ( CBaseFrameFunction *pFrameFunction : m_VecPFrameFunction[iFrameType] )
		{
			if ( pFrameFunction->BIsStatic() )
				validator.ClaimMemory( pFrameFunction );
		}
	}
}

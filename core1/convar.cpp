#include "core1/convar.h"

#include "core0/strtools.h"
#include "core0/validator.h"
#include "core1/KeyValues.h"
#include "core1/characterset.h"
#include "core1/fileio.h"
#include "core1/utlbuffer.h"

#include <algorithm>
#include <math.h>
#include <memory>

// Both are constant-initialized, because static objects of other files use them before the initializers of this file run.
static constinit ConCommandBase *s_pListHead = NULL;
static constinit IConCommandRegistrar *s_pRegistrar = NULL;

ConCommandBase::ConCommandBase( const char *pName, const char *pHelpString, int64 nFlags )
{
	ConCommandBase::CreateBase( pName, pHelpString, nFlags );
}

void ConCommandBase::CreateBase( const char *pName, const char *pHelpString, int64 nFlags )
{
	Assert( pName );
	m_pszName = pName ? pName : "";
	m_pszHelpString = pHelpString ? pHelpString : "";
	m_nFlags = nFlags;
	m_bRegistered = false;
	m_pNext = NULL;
	if ( !( nFlags & FCVAR_NOT_LINKED ) )
		LinkConCommandBase( this );

	// The registrar may change the object's link, so the next object is read before.
	ConCommandBase *pNext = m_pNext;
	Init();
	if ( s_pListHead == this && m_pNext != pNext )
		s_pListHead = pNext;
}

void ConCommandBase::Init()
{
	if ( !s_pRegistrar || m_bRegistered )
		return;
	s_pRegistrar->Register( this );
	m_bRegistered = true;
}

char *ConCommandBase::CopyString( const char *pchText )
{
	return strcpy( new char[strlen( pchText ) + 1], pchText );
}

static int SuggestNothing( const char *, CUtlVector< CUtlString > & )
{
	return 0;
}

ConCommand::ConCommand( const char *pName, FnCommandCallback_t callback, const char *pHelpString, int64 nFlags,
	FnCommandCompletionCallback_t completionCallback, void *pvUserData )
{
	ConCommand::Create( pName, callback, pHelpString, nFlags, completionCallback, pvUserData );
}

void ConCommand::Create( const char *pName, FnCommandCallback_t callback, const char *pHelpString, int64 nFlags,
	FnCommandCompletionCallback_t completionCallback, void *pvUserData )
{
	m_fnCommandCallback = callback;
	m_pvUserData = pvUserData;
	m_fnCompletionCallback = completionCallback ? completionCallback : SuggestNothing;
	m_bHasCompletionCallback = completionCallback != NULL;
	CreateBase( pName, pHelpString, nFlags );
}

int ConCommand::AutoCompleteSuggest( const char *pchPartial, CUtlVector< CUtlString > &vecSuggestions )
{
	Assert( m_fnCompletionCallback );
	return m_fnCompletionCallback ? m_fnCompletionCallback( pchPartial, vecSuggestions ) : 0;
}

void ConCommand::SetCompletionCallback( FnCommandCompletionCallback_t completionCallback )
{
	m_fnCompletionCallback = completionCallback;
	m_bHasCompletionCallback = true;
}

void ConCommand::Dispatch( uintptr_t unContext, CConCommandArgs &args )
{
	if ( m_fnCommandCallback )
		m_fnCommandCallback( unContext, args, this );
	else
		Assert( 0 );
}

// Rounds toward zero, and limits the result to the range of an int.
static int Truncate( double flValue )
{
	return isnan( flValue ) ? 0 : static_cast< int >( std::clamp< double >( flValue, INT_MIN, INT_MAX ) );
}

namespace
{

struct NumberText_t
{
	explicit NumberText_t( float flValue ) { Q_snprintf( m_rgch, sizeof( m_rgch ), "%f", flValue ); }
	explicit NumberText_t( int nValue ) { Q_snprintf( m_rgch, sizeof( m_rgch ), "%d", nValue ); }

	char m_rgch[48];  // the largest float has 39 digits before its point
};

}  // namespace

ConVar::ConVar( const char *pName, const char *pDefaultValue, int64 nFlags, const char *pHelpString, FnChangeCallback_t callback )
	: ConVar( pName, pDefaultValue, nFlags, pHelpString, false, 0.0f, false, 0.0f, callback )
{}

ConVar::ConVar( const char *pName, const char *pDefaultValue, int64 nFlags, const char *pHelpString, bool bHasMin, float flMin,
	bool bHasMax, float flMax, FnChangeCallback_t callback )
{
	ConVar::Create( pName, pDefaultValue, nFlags, pHelpString, bHasMin, flMin, bHasMax, flMax, callback );
}

ConVar::~ConVar()
{
	delete[] m_pszString;
}

void ConVar::Create( const char *pName, const char *pDefaultValue, int64 nFlags, const char *pHelpString, bool bHasMin,
	float flMin, bool bHasMax, float flMax, FnChangeCallback_t callback )
{
	Assert( pDefaultValue );
	m_pszDefaultValue = pDefaultValue ? pDefaultValue : "";
	m_pszString = CopyString( m_pszDefaultValue );
	m_cubString = Q_strlen( m_pszString ) + 1;
	m_bHasMin = bHasMin;
	m_flMin = flMin;
	m_bHasMax = bHasMax;
	m_flMax = flMax;
	m_fnChangeCallback = callback;

	// The int comes from the double: a float would round ids and sizes above 2^24.
	double flDefault = Q_atof( m_pszString );
	m_flValue = flDefault;
	m_nValue = Truncate( flDefault );
	if ( float flClamped = m_flValue; ClampValue( flClamped ) )
		Assert( 0 );

	CreateBase( pName, pHelpString, nFlags );
	if ( callback )
		callback( this, m_pszString );
}

const char *ConVar::GetString() const
{
	if ( m_nFlags & FCVAR_NEVER_AS_STRING )
		return "FCVAR_NEVER_AS_STRING";
	return m_pParent->m_pszString ? m_pParent->m_pszString : "";
}

bool ConVar::GetMin( float &flMin ) const
{
	flMin = m_pParent->m_flMin;
	return m_pParent->m_bHasMin;
}

bool ConVar::GetMax( float &flMax ) const
{
	flMax = m_pParent->m_flMax;
	return m_pParent->m_bHasMax;
}

bool ConVar::BCheckUnlocked() const
{
	if ( m_bLocked )
		_DMsg( "console", 1, "Attempted to change replicated CVar when you are not the GM\n" );
	return !m_bLocked;
}

bool ConVar::SetValue( const char *pchValue )
{
	if ( !BCheckUnlocked() )
		return false;
	m_pParent->InternalSetValue( pchValue );
	return true;
}

bool ConVar::SetValue( float flValue )
{
	if ( !BCheckUnlocked() )
		return false;
	m_pParent->InternalSetFloatValue( flValue );
	return true;
}

bool ConVar::SetValue( int nValue )
{
	if ( !BCheckUnlocked() )
		return false;
	m_pParent->InternalSetIntValue( nValue );
	return true;
}

void ConVar::InternalSetValue( const char *pchValue )
{
	AssertMsg( pchValue, "ConVar::InternalSetValue: called with NULL" );
	if ( !pchValue )
		return;

	float flValue = Q_atof( pchValue );
	if ( ClampValue( flValue ) )
		Store( flValue, Truncate( flValue ), NumberText_t( flValue ).m_rgch );
	else
		Store( flValue, Q_atoi( pchValue ), pchValue );
}

void ConVar::InternalSetFloatValue( float flValue )
{
	if ( flValue == m_flValue )
		return;
	ClampValue( flValue );
	Store( flValue, Truncate( flValue ), NumberText_t( flValue ).m_rgch );
}

void ConVar::InternalSetIntValue( int nValue )
{
	if ( nValue == m_nValue )
		return;
	float flValue = nValue;
	if ( ClampValue( flValue ) )
		nValue = Truncate( flValue );
	Store( flValue, nValue, NumberText_t( nValue ).m_rgch );
}

bool ConVar::ClampValue( float &flValue ) const
{
	if ( m_bHasMin && flValue < m_flMin )
		flValue = m_flMin;
	else if ( m_bHasMax && flValue > m_flMax )
		flValue = m_flMax;
	else
		return false;
	return true;
}

void ConVar::Store( float flValue, int nValue, const char *pchValue )
{
	Assert( m_pParent == this );
	m_flValue = flValue;
	m_nValue = nValue;
	if ( m_nFlags & FCVAR_NEVER_AS_STRING )
		Assert( !m_fnChangeCallback );
	else
		ChangeStringValue( pchValue );
	m_bPristine = false;
}

void ConVar::ChangeStringValue( const char *pchValue )
{
	Assert( !( m_nFlags & FCVAR_NEVER_AS_STRING ) );
	std::unique_ptr< char[] > pchOldValue( m_fnChangeCallback ? CopyString( m_pszString ) : NULL );

	int cubValue = Q_strlen( pchValue ) + 1;
	if ( cubValue > m_cubString )
	{
		delete[] m_pszString;
		m_pszString = new char[cubValue];
		m_cubString = cubValue;
	}
	memmove( m_pszString, pchValue, cubValue );  // it may be a part of the old text

	if ( m_fnChangeCallback )
		m_fnChangeCallback( this, pchOldValue.get() );
}

void ConVar::InstallChangeCallback( FnChangeCallback_t callback )
{
	Assert( !m_fnChangeCallback || !callback );
	m_fnChangeCallback = callback;
	if ( callback )
		callback( this, m_pszString );
}

void ConVar::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "ConVar", this, pchName );
	validator.ClaimArrayMemory( m_pszString );
}

ConCommandBase *GetConCommandList()
{
	return s_pListHead;
}

ConCommandBase *FindConCommandBase( const char *pchName )
{
	ConCommandBase *pBase = s_pListHead;
	while ( pBase && Q_stricmp( pBase->GetName(), pchName ) != 0 )
		pBase = pBase->GetNext();
	return pBase;
}

void LinkConCommandBase( ConCommandBase *pCommandBase )
{
	pCommandBase->SetNext( s_pListHead );
	s_pListHead = pCommandBase;
}

void UnlinkConCommandBases( int64 nMask )
{
	ConCommandBase *pNext = std::exchange( s_pListHead, nullptr );
	while ( ConCommandBase *pBase = pNext )
	{
		pNext = pBase->GetNext();
		if ( pBase->IsFlagSet( nMask ) )
			pBase->SetNext( NULL );
		else
			LinkConCommandBase( pBase );
	}
}

void RegisterAllConCommands( IConCommandRegistrar *pRegistrar )
{
	s_pRegistrar = pRegistrar;
	ConCommandBase **ppLink = &s_pListHead;
	while ( ConCommandBase *pBase = *ppLink )
	{
		ConCommandBase *pNext = pBase->m_pNext;
		pBase->Init();
		if ( pBase->m_pNext == pNext )
			ppLink = &pBase->m_pNext;
		else
			*ppLink = pNext;  // it is in the registrar's list now
	}
}

template < class Func >
static void ForEachConVar( Func func )
{
	for ( ConCommandBase *pBase = s_pListHead; pBase; pBase = pBase->GetNext() )
	{
		if ( !pBase->IsCommand() )
			func( *static_cast< ConVar * >( pBase ) );
	}
}

void RevertFlaggedConVars( int64 nMask )
{
	ForEachConVar( [nMask]( ConVar &var ) {
		if ( var.IsFlagSet( nMask ) && Q_stricmp( var.GetDefault(), var.GetString() ) != 0 )
			var.Revert();
	} );
}

void RevertAllConVars()
{
	ForEachConVar( []( ConVar &var ) { var.Revert(); } );
}

void ValidateConVars( CValidator &validator )
{
	CValidateScope scope( validator, "Convars", NULL, "Convars" );
	ForEachConVar( [&]( ConVar &var ) { var.Validate( validator, var.GetName() ); } );
}

void ExecConVarConfigFile( const char *pchFileName )
{
	CUtlBuffer bufFile;
	if ( !BLoadFileIntoBuffer( pchFileName, bufFile, true ) )
		return;

	char rgchToken[1024];
	const char *pchRest = static_cast< const char * >( bufFile.Base() );
	auto BReadToken = [&] {
		pchRest = pchRest ? ReadTextToken( pchRest, rgchToken, sizeof( rgchToken ) ) : NULL;
		return pchRest != NULL;
	};

	// A name with which the file ends may have been cut off, and has no value.
	while ( BReadToken() && *pchRest )
	{
		ConCommandBase *pBase = FindConCommandBase( rgchToken );
		if ( !pBase )
			continue;
		if ( pBase->IsCommand() )
		{
			Warning( "ConCommand '%s' not currently supported in config file\n", rgchToken );
			continue;
		}

		ConVar *pVar = static_cast< ConVar * >( pBase );
		pVar->SetLocked( false );
		pVar->SetValue( BReadToken() ? rgchToken : "" );
		pVar->SetLocked( true );
	}
}

void ApplyConVarsFromKeyValues( KeyValues *pKeyValues )
{
	for ( KeyValues *pKey = pKeyValues ? pKeyValues->GetFirstSubKey() : NULL; pKey; pKey = pKey->GetNextKey() )
	{
		const char *pchName = StringAfterPrefix( pKey->GetName(), "convar_" );
		ConCommandBase *pBase = pchName ? FindConCommandBase( pchName ) : NULL;
		if ( !pBase )
			continue;
		if ( pBase->IsCommand() )
		{
			Assert( false );
			continue;
		}

		ConVar *pVar = static_cast< ConVar * >( pBase );
		if ( !pVar->BIsChangeBlocked() )
			pVar->SetValue( pKey->GetString() );
	}
}

void ConVarConditionalMsg( const ConVar &var, const char *pchFormat, ... )
{
	if ( !var.GetBool() )
		return;
	va_list args;
	va_start( args, pchFormat );
	_SpewMessageType( k_ESpewMessage, pchFormat, args );
	va_end( args );
}

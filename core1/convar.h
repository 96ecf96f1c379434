#pragma once

// Settings and console commands. Each is a global object beside the code that it serves:
//
//	static ConVar s_cMaxRetries( "@cMaxRetries", "3", FCVAR_NONE, "How often a request is sent again" );
//
// Its constructor puts it into one list, where the developer's configuration file and the host's console
// find it by name. It never leaves that list by itself, so it must live as long as the library does; names,
// defaults and help texts are not copied. Nothing here locks. Hosts see these classes: the order of their
// fields and virtual methods is fixed.

#include "core0/platform.h"
#include "core1/utlvector.h"

class CUtlString;
class CValidator;
class ConCommand;
class ConCommandBase;
class ConVar;
class KeyValues;

// Other bits are kept for the host and mean nothing here.
constexpr int64 FCVAR_NONE = 0;
constexpr int64 FCVAR_NOT_LINKED = 1 << 0;       // stays out of the list
constexpr int64 FCVAR_NEVER_AS_STRING = 1 << 1;  // a number without a text, and so without a change callback
constexpr int64 FCVAR_TUNABLE = 1 << 2;          // tells the host that it is meant for developers

// The host's console.
class IConCommandRegistrar
{
public:
	// May take the object into a list of its own with SetNext; it then leaves ours.
	virtual bool Register( ConCommandBase *pCommandBase ) = 0;

protected:
	~IConCommandRegistrar() = default;
};

// What settings and commands share: a name, a help text, flags and a place in the list.
class ConCommandBase
{
public:
	ConCommandBase() = default;
	ConCommandBase( const char *pName, const char *pHelpString, int64 nFlags );
	ConCommandBase( const ConCommandBase & ) = delete;
	ConCommandBase &operator=( const ConCommandBase & ) = delete;
	virtual ~ConCommandBase() = default;

	virtual bool IsCommand() const { return true; }
	virtual bool IsFlagSet( int64 nMask ) const { return ( m_nFlags & nMask ) != 0; }
	virtual void AddFlags( int64 nFlags ) { m_nFlags |= nFlags; }
	virtual int64 GetFlags() const { return m_nFlags; }
	virtual const char *GetName() const { return m_pszName; }
	virtual const char *GetHelpText() const { return m_pszHelpString; }
	virtual bool IsRegistered() const { return m_bRegistered; }

	ConCommandBase *GetNext() const { return m_pNext; }
	void SetNext( ConCommandBase *pNext ) { m_pNext = pNext; }

	// The caller frees it with delete[].
	static char *CopyString( const char *pchText );

protected:
	friend void RegisterAllConCommands( IConCommandRegistrar *pRegistrar );

	virtual void CreateBase( const char *pName, const char *pHelpString, int64 nFlags );

	// Hands the object to the registrar, if there is one; once.
	virtual void Init();

	ConCommandBase *m_pNext = NULL;
	bool m_bRegistered = false;
	const char *m_pszName = "";
	const char *m_pszHelpString = "";
	int64 m_nFlags = FCVAR_NONE;
};

// A command line in words. Arguments count from 1; the command word is none of them.
class CConCommandArgs
{
public:
	static constexpr int k_cubWord = 2048;  // longer words are cut
	static constexpr int k_cMaxTokenizedArgs = 30;

	// Blanks, and only blanks, separate. A word that begins with a quote lasts until a quote before a blank.
	void Tokenize( const char *pchLine );

	// Both leave out empty texts. Set replaces the arguments, SetFromList adds to them.
	void Set( const char *pchCommand, const char *pchArg1 = NULL, const char *pchArg2 = NULL, const char *pchArg3 = NULL,
		const char *pchArg4 = NULL );
	void SetFromList( const char *pchCommand, const CUtlVector< CUtlString > &vecArgs );
	void AddArg( bool bAtEnd, const char *pchText );

	const char *GetCommand() const { return m_command.m_rgch; }
	int ArgC() const { return m_vecArgs.Count(); }
	const char *Arg( int iArg ) const;  // empty when there is no such argument
	int32 ArgAsInt( int iArg ) const;
	uint32 ArgAsUint( int iArg ) const;
	bool BArgAsUint64( int iArg, uint64 *pulValue ) const;  // false when it does not begin with a number

	// When they answer false, the console has been told why.
	bool BCheckArgCount( int cArgs ) const;
	bool BCheckMaxArgs( int cMaxArgs ) const;

private:
	struct Word_t
	{
		void Set( std::string_view text );
		char m_rgch[k_cubWord];
	};

	Word_t m_command = {};
	CUtlVector< Word_t > m_vecArgs;
};

// The context is the host's own value, handed through.
typedef void ( *FnCommandCallback_t )( uintptr_t unContext, CConCommandArgs &args, ConCommand *pCommand );

// Answers how many suggestions it added.
typedef int ( *FnCommandCompletionCallback_t )( const char *pchPartial, CUtlVector< CUtlString > &vecSuggestions );

// A function that the host's console runs by name.
class ConCommand : public ConCommandBase
{
public:
	ConCommand( const char *pName, FnCommandCallback_t callback, const char *pHelpString = NULL, int64 nFlags = FCVAR_NONE,
		FnCommandCompletionCallback_t completionCallback = NULL, void *pvUserData = NULL );

	virtual int AutoCompleteSuggest( const char *pchPartial, CUtlVector< CUtlString > &vecSuggestions );
	virtual void SetCompletionCallback( FnCommandCompletionCallback_t completionCallback );
	virtual bool CanAutoComplete() const { return m_bHasCompletionCallback; }
	virtual void Dispatch( uintptr_t unContext, CConCommandArgs &args );

	void *GetUserData() const { return m_pvUserData; }

private:
	virtual void Create( const char *pName, FnCommandCallback_t callback, const char *pHelpString, int64 nFlags,
		FnCommandCompletionCallback_t completionCallback, void *pvUserData );

	FnCommandCallback_t m_fnCommandCallback = NULL;
	void *m_pvUserData = NULL;
	FnCommandCompletionCallback_t m_fnCompletionCallback = NULL;
	bool m_bHasCompletionCallback = false;
};

// The variable holds its new value already. Also called once when the callback is installed.
typedef void ( *FnChangeCallback_t )( ConVar *pVar, const char *pchOldValue );

// A setting, kept as text, float and int at once so that reading it costs nothing.
class ConVar : public ConCommandBase
{
public:
	ConVar( const char *pName, const char *pDefaultValue, int64 nFlags = FCVAR_NONE, const char *pHelpString = NULL,
		FnChangeCallback_t callback = NULL );
	ConVar( const char *pName, const char *pDefaultValue, int64 nFlags, const char *pHelpString, bool bHasMin, float flMin,
		bool bHasMax, float flMax, FnChangeCallback_t callback = NULL );
	~ConVar() override;

	bool IsCommand() const override { return false; }
	bool IsFlagSet( int64 nMask ) const override { return ( m_pParent->m_nFlags & nMask ) != 0; }
	void AddFlags( int64 nFlags ) override { m_pParent->m_nFlags |= nFlags; }
	const char *GetName() const override { return m_pParent->m_pszName; }
	const char *GetHelpText() const override { return m_pParent->m_pszHelpString; }
	bool IsRegistered() const override { return m_pParent->m_bRegistered; }

	float GetFloat() const { return m_pParent->m_flValue; }
	int GetInt() const { return m_pParent->m_nValue; }
	bool GetBool() const { return GetInt() != 0; }
	const char *GetString() const;  // good until the next change
	const char *GetDefault() const { return m_pParent->m_pszDefaultValue; }

	// False when there is no such bound.
	bool GetMin( float &flMin ) const;
	bool GetMax( float &flMax ) const;

	// A value beyond a bound becomes the bound. False, with a message, when the variable is locked. The number
	// that it holds already changes nothing; a text always counts as a change.
	virtual bool SetValue( const char *pchValue );
	virtual bool SetValue( float flValue );
	virtual bool SetValue( int nValue );
	bool Revert() { return SetValue( GetDefault() ); }

	// Unchanged since construction or ClearModified.
	virtual bool BIsPristine() const { return m_pParent->m_bPristine; }
	virtual void ClearModified() { m_pParent->m_bPristine = true; }

	void SetLocked( bool bLocked ) { m_bLocked = bLocked; }
	bool BIsChangeBlocked() const { return m_bLocked; }

	// There is room for one; NULL takes it away.
	void InstallChangeCallback( FnChangeCallback_t callback );

	void Validate( CValidator &validator, const char *pchName );

private:
	virtual void InternalSetValue( const char *pchValue );
	virtual void InternalSetFloatValue( float flValue );
	virtual void InternalSetIntValue( int nValue );
	virtual bool ClampValue( float &flValue ) const;  // true when it had to
	virtual void ChangeStringValue( const char *pchValue );
	virtual void Create( const char *pName, const char *pDefaultValue, int64 nFlags, const char *pHelpString, bool bHasMin,
		float flMin, bool bHasMax, float flMax, FnChangeCallback_t callback );

	bool BCheckUnlocked() const;
	void Store( float flValue, int nValue, const char *pchValue );

	ConVar *m_pParent = this;  // the variable that holds the value
	const char *m_pszDefaultValue = "";
	char *m_pszString = NULL;
	int32 m_cubString = 0;  // allocated; only grows
	float m_flValue = 0.0f;
	int32 m_nValue = 0;
	bool m_bHasMin = false;
	float m_flMin = 0.0f;
	bool m_bHasMax = false;
	float m_flMax = 0.0f;
	bool m_bPristine = true;
	bool m_bLocked = false;
	FnChangeCallback_t m_fnChangeCallback = NULL;
};

// The list runs from the newest object to the oldest.
ConCommandBase *GetConCommandList();
ConCommandBase *FindConCommandBase( const char *pchName );  // without regard to case; NULL when there is none
void LinkConCommandBase( ConCommandBase *pCommandBase );

// Takes out those with any of the flags, and reverses the order of the rest.
void UnlinkConCommandBases( int64 nMask );

// Hands over what is listed now; objects that are built later hand themselves over.
void RegisterAllConCommands( IConCommandRegistrar *pRegistrar );

// Back to the defaults. The first leaves alone what holds its default already.
void RevertFlaggedConVars( int64 nMask );
void RevertAllConVars();

// Sets variables from a text of names and values, and locks them: what a developer wrote down is overridden
// by neither code nor server. Unknown names are passed over, and so is a file that cannot be read.
void ExecConVarConfigFile( const char *pchFileName );

// Each child "convar_<name>" sets that variable, unless it is locked.
void ApplyConVarsFromKeyValues( KeyValues *pKeyValues );

// A message that is printed only while the variable is not 0.
void ConVarConditionalMsg( const ConVar &var, const char *pchFormat, ... ) PRINTF_FORMAT( 2, 3 );

void ValidateConVars( CValidator &validator );

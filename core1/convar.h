#pragma once

// Settings and console commands. Each is a global object beside the code that it serves:
//
//	static ConVar s_cMaxRetries( "@cMaxRetries", "3", FCVAR_NONE, "How often a request is sent again" );
//
// The constructor adds the object to a global list, in which the developer's configuration file and the host's console find it by
// name. It must live as long as the library, because it stays in that list. Names, defaults and help texts are not copied.
//
// Nothing here is thread-safe. Host programs use these classes directly, so the order of fields and virtual methods is fixed.

#include "core0/platform.h"
#include "public/core1/utlvector.h"

class CUtlString;
class CValidator;
class ConCommand;
class ConCommandBase;
class ConVar;
class KeyValues;

// Flags. Further bits belong to the host and have no meaning here.
constexpr int64 FCVAR_NONE = 0;
constexpr int64 FCVAR_NOT_LINKED = 1 << 0;       // do not add it to the list
constexpr int64 FCVAR_NEVER_AS_STRING = 1 << 1;  // keep only the number; the change callback is then never called
constexpr int64 FCVAR_TUNABLE = 1 << 2;          // for developers; only the host uses this flag

// The host's console.
class IConCommandRegistrar
{
public:
	// May move the object to a list of its own with SetNext. The object then leaves the list of this library.
	virtual bool Register( ConCommandBase *pCommandBase ) = 0;

protected:
	~IConCommandRegistrar() = default;
};

// The base class of settings and commands.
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

	// The caller frees the result with delete[].
	static char *CopyString( const char *pchText );

protected:
	friend void RegisterAllConCommands( IConCommandRegistrar *pRegistrar );

	virtual void CreateBase( const char *pName, const char *pHelpString, int64 nFlags );

	// Registers the object with the host's console, if there is one and this was not done yet.
	virtual void Init();

	ConCommandBase *m_pNext = NULL;
	bool m_bRegistered = false;
	const char *m_pszName = "";
	const char *m_pszHelpString = "";
	int64 m_nFlags = FCVAR_NONE;
};

// A console command, split into words. GetCommand returns the first word, and Arg( 1 ) the first argument.
class CConCommandArgs
{
public:
	static constexpr int k_cubWord = 2048;  // longer words are cut
	static constexpr int k_cMaxTokenizedArgs = 30;

	// Only blanks separate words. A word that begins with a double quote ends at the next double quote before a blank.
	void Tokenize( const char *pchLine );

	// Set replaces the arguments, and SetFromList adds to them. Both leave out empty strings.
	void Set( const char *pchCommand, const char *pchArg1 = NULL, const char *pchArg2 = NULL, const char *pchArg3 = NULL,
		const char *pchArg4 = NULL );
	void SetFromList( const char *pchCommand, const CUtlVector< CUtlString > &vecArgs );
	void AddArg( bool bAtEnd, const char *pchText );

	const char *GetCommand() const { return m_command.m_rgch; }
	int ArgC() const { return m_vecArgs.Count(); }
	const char *Arg( int iArg ) const;  // "" if there is no such argument
	int32 ArgAsInt( int iArg ) const;
	uint32 ArgAsUint( int iArg ) const;
	bool BArgAsUint64( int iArg, uint64 *pulValue ) const;  // false if it does not begin with a number

	// If these return false, they have printed the reason.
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

// unContext is a value of the host's console, which is only passed on.
typedef void ( *FnCommandCallback_t )( uintptr_t unContext, CConCommandArgs &args, ConCommand *pCommand );

// Returns the number of suggestions that it has added.
typedef int ( *FnCommandCompletionCallback_t )( const char *pchPartial, CUtlVector< CUtlString > &vecSuggestions );

// A function that can be run by its name in the host's console.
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

// Called after the value has changed, and once when the callback is installed.
typedef void ( *FnChangeCallback_t )( ConVar *pVar, const char *pchOldValue );

// A setting. It stores its value as a string, a float and an int, so that reading it needs no conversion.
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
	const char *GetString() const;  // valid until the next change
	const char *GetDefault() const { return m_pParent->m_pszDefaultValue; }

	// These return false if there is no such limit.
	bool GetMin( float &flMin ) const;
	bool GetMax( float &flMax ) const;

	// A value outside the limits becomes the nearest limit. If the variable is locked, these print a message and return false.
	// Setting the same number again is not a change, but setting a string always is.
	virtual bool SetValue( const char *pchValue );
	virtual bool SetValue( float flValue );
	virtual bool SetValue( int nValue );
	bool Revert() { return SetValue( GetDefault() ); }

	// Whether the value has not changed since construction or the last ClearModified.
	virtual bool BIsPristine() const { return m_pParent->m_bPristine; }
	virtual void ClearModified() { m_pParent->m_bPristine = true; }

	void SetLocked( bool bLocked ) { m_bLocked = bLocked; }
	bool BIsChangeBlocked() const { return m_bLocked; }

	// Replaces the callback. NULL removes it.
	void InstallChangeCallback( FnChangeCallback_t callback );

	void Validate( CValidator &validator, const char *pchName );

private:
	virtual void InternalSetValue( const char *pchValue );
	virtual void InternalSetFloatValue( float flValue );
	virtual void InternalSetIntValue( int nValue );
	virtual bool ClampValue( float &flValue ) const;  // returns whether it has changed the value
	virtual void ChangeStringValue( const char *pchValue );
	virtual void Create( const char *pName, const char *pDefaultValue, int64 nFlags, const char *pHelpString, bool bHasMin,
		float flMin, bool bHasMax, float flMax, FnChangeCallback_t callback );

	bool BCheckUnlocked() const;
	void Store( float flValue, int nValue, const char *pchValue );

	ConVar *m_pParent = this;  // the variable that holds the value
	const char *m_pszDefaultValue = "";
	char *m_pszString = NULL;
	int32 m_cubString = 0;  // the allocated size, which only grows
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

// The list begins with the newest object. Names are found in any case; NULL means that there is no such object.
ConCommandBase *GetConCommandList();
ConCommandBase *FindConCommandBase( const char *pchName );
void LinkConCommandBase( ConCommandBase *pCommandBase );

// Removes the objects that have any of the flags from the list. This reverses the order of the others.
void UnlinkConCommandBases( int64 nMask );

// Registers all objects in the list with the host's console. Those that are constructed later register themselves.
void RegisterAllConCommands( IConCommandRegistrar *pRegistrar );

// Set variables back to their defaults: those with any of the flags, or all.
void RevertFlaggedConVars( int64 nMask );
void RevertAllConVars();

// Reads a file of names and values, such as:
//
//	"@cMaxRetries" "5"
//
// Sets these variables and locks them, so that neither code nor the server can override the developer's values. Ignores unknown
// names, and a file that cannot be read.
void ExecConVarConfigFile( const char *pchFileName );

// For each child "convar_NAME", sets the variable NAME, unless it is locked.
void ApplyConVarsFromKeyValues( KeyValues *pKeyValues );

// Prints a message if the variable is not 0.
void ConVarConditionalMsg( const ConVar &var, const char *pchFormat, ... ) PRINTF_FORMAT( 2, 3 );

void ValidateConVars( CValidator &validator );

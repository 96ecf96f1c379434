#pragma once

// The tree of named values in which settings, caches and message payloads are kept.
//
//	CKeyValuesAutoDelete pkvApp( new KeyValues( "AppState" ) );
//	pkvApp->SetString( "UserConfig/language", "english" );
//	int nFlags = pkvApp->GetInt( "StateFlags", 0 );
//	for ( KeyValues *pkv = pkvApp->GetFirstSubKey(); pkv; pkv = pkv->GetNextKey() )
//		Msg( "%s\n", pkv->GetName() );

#include "core0/platform.h"

#include <utility>

class CKeyValuesTextParser;
class CUtlBuffer;
class CUtlString;
class CValidator;
class IFileSystemAccess;

// What a getter found.
enum EConversionStatus
{
	k_EConversionOK = 0,
	k_EConversionNoKey = 1,       // the key is missing; the getter returns the default
	k_EConversionNotANumber = 2,  // the getter returns the string's leading number, or the default for ""
};

// Who wrote the data that a tree is read from. Key names are kept for the life of the process, in a table of fixed
// size, so strangers must not be able to fill that table.
enum EKeyValuesSource
{
	k_EKeyValuesTrusted = 0,  // our own files, and the service
	k_EKeyValuesFromOutside =
		1,  // other users or servers: new names count against k_cOutsideKeyNames, and a read fails beyond it
};

// Options of the text writer.
enum EKeyValuesTextFlags
{
	k_EKeyValuesTextLowerCaseNames = 1 << 0,
	k_EKeyValuesTextUnsigned64 = 1 << 1,  // without it a uint64 from 2^63 up is written as a negative number
};

struct Color
{
	uint8 m_ubRed, m_ubGreen, m_ubBlue, m_ubAlpha;

	bool operator==( const Color & ) const = default;
};

// A key name that is looked up in the name table once, for keys that are used very often. It is never a path.
class CKeyValuesSymbol
{
public:
	explicit CKeyValuesSymbol( const char *pchName );
	explicit CKeyValuesSymbol( int iSymbol ) : m_iSymbol( iSymbol ) {}

	int Get() const { return m_iSymbol; }

private:
	int m_iSymbol;
};

// A node has a name and either one value or, as a section, a list of children. Names match without regard
// to case, each node keeps its own spelling, and a lookup finds the first of equally named children.
//
// A node owns its children AND the peers that follow it: unlink a child with RemoveSubKey before deleting
// it. A tree has no lock. No method may be called through a null pointer; the static ones take one.
class KeyValues
{
public:
	// The numbers are those of the binary form.
	enum EDataType
	{
		TYPE_NONE = 0,  // a section
		TYPE_STRING = 1,
		TYPE_INT = 2,
		TYPE_FLOAT = 3,
		TYPE_PTR = 4,
		TYPE_WSTRING = 5,
		TYPE_COLOR = 6,
		TYPE_UINT64 = 7,
		TYPE_LISTEND = 8,  // this and 10 to 15 come only from damaged binary data, and hold no value
		TYPE_BINARY = 9,
	};

	// The key argument of getters and setters: a path, or a child's symbol. Omitted, NULL or "" means this node itself.
	class CKey
	{
	public:
		CKey( const char *pchPath = NULL ) : m_pchPath( pchPath ) {}
		CKey( const CKeyValuesSymbol &symbol ) : m_iSymbol( symbol.Get() ) {}

	private:
		friend class KeyValues;

		const char *m_pchPath = NULL;
		int m_iSymbol = 0;
	};

	// The maximum nesting of a text file, and of a path that FindKey creates.
	static constexpr int k_nMaxDepth = 256;

	// An empty section. Symbol 0 is the empty name.
	explicit KeyValues( const char *pchName );
	explicit KeyValues( int iNameSymbol ) : m_iName( iNameSymbol ) {}

	// A section with its first values.
	KeyValues( const char *pchName, const char *pchKey, const char *pchValue );
	KeyValues( const char *pchName, const char *pchKey, const wchar_t *pwchValue );
	KeyValues( const char *pchName, const char *pchKey, int nValue );
	KeyValues( const char *pchName, const char *pchKey, uint64 ulValue );
	KeyValues( const char *pchName, const char *pchKey1, const char *pchValue1, const char *pchKey2, const char *pchValue2 );
	KeyValues( const char *pchName, const char *pchKey1, int nValue1, const char *pchKey2, int nValue2 );

	KeyValues( const KeyValues & ) = delete;
	~KeyValues();

	void DeleteThis() { delete this; }
	static void DeleteThis( KeyValues *pNode ) { delete pNode; }

	// Makes this node an empty section. Its name, its peers and its escape setting stay.
	void Clear();

	// The string is valid for the life of the process.
	const char *GetName() const;
	int GetNameSymbol() const { return m_iName; }  // compare with BSameKeyName
	void SetName( const char *pchName );

	// Whether backslash escapes are read into and written from this node's text. New children inherit it.
	void SetUsesEscapeSequences( bool bUse, bool bRecursive = false );
	bool BUsesEscapeSequences() const { return m_bEscapes; }

	// Returns the node at a path such as "a/b/c", or NULL; a NULL or empty path means this node. With bCreate, missing
	// nodes are appended, and a value on the path is replaced by a section. It then returns NULL only if the path has
	// more than k_nMaxDepth names or the name table is full.
	KeyValues *FindKey( const char *pchPath, bool bCreate );
	KeyValues *FindKey( const char *pchPath ) const;

	// Finds a child by its symbol. Symbol 0 means this node.
	KeyValues *FindKey( int iSymbol, bool bCreate );
	KeyValues *FindKey( int iSymbol ) const;

	// Finds a child by a name that is not a path: '/' is an ordinary character, and "" is a name. Use it for names that
	// come from outside.
	KeyValues *FindLiteralKey( const char *pchName, bool bCreate );
	KeyValues *FindLiteralKey( const char *pchName ) const;

	// These iterate over all children, over the sections only, or over the values only.
	KeyValues *GetFirstSubKey() const { return BIsSection() ? m_value.m_section.m_pFirst : NULL; }
	KeyValues *GetNextKey() const { return m_pNext; }
	KeyValues *GetFirstSectionKey() const { return FirstOfSort( GetFirstSubKey(), true ); }
	KeyValues *GetNextSectionKey() const { return FirstOfSort( m_pNext, true ); }
	KeyValues *GetFirstValueKey() const { return FirstOfSort( GetFirstSubKey(), false ); }
	KeyValues *GetNextValueKey() const { return FirstOfSort( m_pNext, false ); }

	// Overwrites the link to the next peer. The caller becomes the owner of the former peers.
	void SetNextKey( KeyValues *pNext ) { m_pNext = pNext; }

	// Returns TYPE_NONE for a section and for a missing key.
	EDataType GetDataType( CKey key = {} ) const;
	EDataType GetDataType( int iSymbol ) const { return GetDataType( CKeyValuesSymbol( iSymbol ) ); }
	bool BIsSection() const { return m_eType == TYPE_NONE; }

	// True for a section without children, and for NULL.
	bool IsEmpty() const { return BIsSection() && !GetFirstSubKey(); }
	static bool IsEmpty( const KeyValues *pNode ) { return !pNode || pNode->IsEmpty(); }

	// Appending a child walks all children, and turns a value node into a section. To build a long list, call
	// CreatePeerKey on its last node instead.
	KeyValues *CreateKey( const char *pchName );      // appends even if the name exists; not a path
	KeyValues *CreateNewKey();                        // named with the next free number, from "0"
	KeyValues *CreatePeerKey( const char *pchName );  // inserted directly after this node
	void AddSubKey( KeyValues *pSubKey );             // takes ownership of it and its peers
	void RemoveSubKey( KeyValues *pSubKey );          // unlinks it; the caller then owns it

	// The getters convert the value to the requested type. For a missing key they return the default.
	int GetInt( CKey key = {}, int nDefault = 0, EConversionStatus *peCS = NULL ) const
	{
		return IntOf( Find( key ), nDefault, peCS );
	}
	uint64 GetUint64( CKey key = {}, uint64 ulDefault = 0, EConversionStatus *peCS = NULL ) const
	{
		return Uint64Of( Find( key ), ulDefault, peCS );
	}
	float GetFloat( CKey key = {}, float flDefault = 0.0f, EConversionStatus *peCS = NULL ) const
	{
		return FloatOf( Find( key ), flDefault, peCS );
	}
	bool GetBool( CKey key = {}, bool bDefault = false, EConversionStatus *peCS = NULL ) const
	{
		return BoolOf( Find( key ), bDefault, peCS );
	}
	void *GetPtr( CKey key = {}, void *pvDefault = NULL ) const { return PtrOf( Find( key ), pvDefault ); }
	Color GetColor( CKey key = {}, Color colorDefault = {} ) const { return ColorOf( Find( key ), colorDefault ); }

	// GetString and GetWString CHANGE the node: a number, or a string of the other width, is replaced by the returned
	// string. The pointer is valid until the node's value changes.
	const char *GetString( CKey key = {}, const char *pchDefault = "", EConversionStatus *peCS = NULL )
	{
		return StringOf( Find( key ), pchDefault, peCS );
	}
	const wchar_t *GetWString( CKey key = {}, const wchar_t *pwchDefault = L"", EConversionStatus *peCS = NULL )
	{
		return WStringOf( Find( key ), pwchDefault, peCS );
	}

	// Copies the value as a string, truncated to fit, without changing the node. Returns false for a section. For a
	// missing key it returns true and leaves the buffer unchanged, so fill the buffer with the default first.
	bool GetStringIntoBuffer( CKey key, char *pchDest, int cubDest ) const;

	// Replaces the buffer's contents with the value. Returns false unless the value is binary.
	bool GetBinaryIntoBuffer( CKey key, CUtlBuffer &buf ) const;

	// The getters for a node pointer that may be NULL.
	static int IntOf( const KeyValues *pNode, int nDefault = 0, EConversionStatus *peCS = NULL );
	static uint64 Uint64Of( const KeyValues *pNode, uint64 ulDefault = 0, EConversionStatus *peCS = NULL );
	static float FloatOf( const KeyValues *pNode, float flDefault = 0.0f, EConversionStatus *peCS = NULL );
	static bool BoolOf( const KeyValues *pNode, bool bDefault = false, EConversionStatus *peCS = NULL );
	static void *PtrOf( const KeyValues *pNode, void *pvDefault = NULL );
	static Color ColorOf( const KeyValues *pNode, Color colorDefault = {} );
	static const char *StringOf( KeyValues *pNode, const char *pchDefault = "", EConversionStatus *peCS = NULL );
	static const wchar_t *WStringOf( KeyValues *pNode, const wchar_t *pwchDefault = L"", EConversionStatus *peCS = NULL );

	// These replace this node's value or children. Strings and bytes are copied, and may point into the old value; NULL
	// is stored as "". The tree never frees a pointer given to SetPtr.
	void SetInt( int nValue );
	void SetUint64( uint64 ulValue );
	void SetFloat( float flValue );
	void SetPtr( void *pvValue );
	void SetColor( Color color );
	void SetString( const char *pchValue );
	void SetWString( const wchar_t *pwchValue );
	void SetBinary( const void *pvData, int cubData );

	// These set the value of a key, and create the key if it is missing.
	void SetInt( CKey key, int nValue );
	void SetUint64( CKey key, uint64 ulValue );
	void SetFloat( CKey key, float flValue );
	void SetPtr( CKey key, void *pvValue );
	void SetColor( CKey key, Color color );
	void SetString( CKey key, const char *pchValue );
	void SetWString( CKey key, const wchar_t *pwchValue );
	void SetBinary( CKey key, const void *pvData, int cubData );

	// Reads the text form. This node takes the name of the first root, and that root's entries are appended to it.
	// Further roots replace this node's peers. Values are stored as ints or strings. Returns false after any error; the
	// tree keeps what could be read. If pParser is NULL, errors are printed as warnings.
	bool LoadFromBuffer( const char *pchResourceName, CUtlBuffer &buf, CKeyValuesTextParser *pParser = NULL,
		EKeyValuesSource eSource = k_EKeyValuesTrusted );
	bool LoadFromBuffer( const char *pchResourceName, const char *pchText, CKeyValuesTextParser *pParser = NULL,
		EKeyValuesSource eSource = k_EKeyValuesTrusted );
	bool LoadFromFile( IFileSystemAccess *pFileSystem, const char *pchResourceName, const char *pchPathID = NULL );

	// Reads entries up to the closing brace, or with bMayEndEarly up to the end of the data, into this section.
	void RecursiveLoadFromBuffer( CUtlBuffer &buf, CKeyValuesTextParser &parser, bool bMayEndEarly = false,
		EKeyValuesSource eSource = k_EKeyValuesTrusted );

	// Evaluates a condition such as "[$LINUX&&!$X360]" for this platform.
	static bool EvaluateConditional( const char *pchCondition );

	// Appends the text form to buf; nFlags are EKeyValuesTextFlags. Pointers, colours and binary values have no text
	// form. Returns false if the buffer is in error afterwards.
	bool WriteAsText( CUtlBuffer &buf, bool bAllPeers = false, int nFlags = 0 ) const;
	void RecursiveSaveToFile( CUtlBuffer &buf, int nIndentLevel, int nFlags = 0 ) const;
	[[nodiscard]] bool SaveToFile( IFileSystemAccess *pFileSystem, const char *pchFileName, const char *pchPathID = NULL,
		bool bAllPeers = false, int nFlags = 0 ) const;
	void WriteAsString( CUtlString &strOut );  // turns this node's escape sequences on
	void Dump( bool bAllPeers = false, bool bUseSpewOutput = false ) const;

	// Appends the binary form to a binary buffer. With bSymbols, names are written as symbols, which only this process
	// can read back. bLowerCaseNames affects only the top-level names.
	bool WriteAsBinary( CUtlBuffer &buf, bool bAllPeers = false, bool bSymbols = false, bool bLowerCaseNames = false ) const;

	// Reads the binary form, replacing this node, its name and its peers. Returns false if the data is damaged or a
	// name does not fit into the name table; the top-level records read so far stay.
	bool ReadAsBinary( CUtlBuffer &buf, int nDepth = 0, bool bSymbols = false );
	bool ReadAsBinary( CUtlBuffer &buf, EKeyValuesSource eSource );

	// Returns a new tree that the caller owns, never NULL. After an error the tree holds what could be read.
	static KeyValues *CreateFromBinary( const void *pvData, int cubData, EKeyValuesSource eSource = k_EKeyValuesTrusted );

	// Returns a new tree that the caller owns, or NULL on any error. Objects and arrays become sections, with array
	// elements named "0", "1" and so on. true and false become ints, null a NULL pointer. Text of the form "name":
	// value gives a single node.
	static KeyValues *CreateFromJSON( CUtlBuffer &buf, EKeyValuesSource eSource = k_EKeyValuesTrusted );

	// Copies are deep and take the source's name. The source's peers are not copied.
	KeyValues *MakeCopy() const;
	void CopyInto( KeyValues *pDest ) const;          // pDest keeps its peers
	KeyValues &operator=( const KeyValues &source );  // this node's peers are deleted
	void CopySubKeysTo( KeyValues *pDest ) const;     // appends

	// Compares types and values, children pair by pair, but NOT names. Colours and binary values cannot be compared:
	// they assert and count as equal.
	bool IsEqual( const KeyValues *pOther ) const;

	// Returns a new tree with the keys that were changed or added since pOlder, and the removed keys with their old
	// values. Returns NULL if pOlder is NULL.
	KeyValues *MakeDiff( const KeyValues *pOlder ) const;

	// Copies pSource's values into this tree, section by section, replacing values of the same name. pSource must not
	// be part of this tree.
	void MergeFrom( const KeyValues *pSource );

	// Sorts the direct children by name, ignoring case.
	void SortSubKeys();

	// A checksum of the lower-cased names and the values. It calls GetString, so numbers in the tree become strings.
	uint32 ComputeCRC32();

	// Returns the first name, at any depth, that an earlier sibling also has. Returns NULL if there is none.
	const char *FindDuplicateKeyName() const;

	// Reports the node's heap blocks, but not the node itself, to the memory validator.
	void Validate( CValidator &validator, const char *pchName, bool bPush = true, bool bWithPeers = true ) const;

private:
	friend class CKeyValuesBinaryReader;
	friend class CKeyValuesBinaryWriter;
	friend class CKeyValuesTextReader;
	friend class CKeyValuesTextWriter;

	// Strings up to these sizes, terminator included, are stored inside the node.
	static constexpr int k_cchInline = 8;
	static constexpr int k_cwchInline = 4;

	union Value_t
	{
		wchar_t m_rgwchInline[k_cwchInline];  // first, since it is what zeroes the whole union
		char m_rgchInline[k_cchInline];
		void *m_pvHeapText;
		int32 m_nInt;
		float m_flFloat;
		void *m_pvPtr;
		Color m_color;
		uint64 m_ulUint64;
		struct
		{
			KeyValues *m_pFirst;
			uint32 m_unNextNumber;  // for CreateNewKey; 0 until it is worked out
		} m_section;
		struct
		{
			int32 m_cub;
			char *m_pch;  // one NUL follows the bytes; NULL when there are none
		} m_binary;
	};

	static KeyValues *FirstOfSort( KeyValues *pNode, bool bSection );
	static void DeleteList( KeyValues *pFirst, const KeyValues *pStop = NULL );

	KeyValues *Find( CKey key ) const;
	KeyValues *FindOrCreate( CKey key );
	KeyValues *FindChild( int iSymbol ) const;
	KeyValues *NewRelative( int iSymbol ) const;
	KeyValues **EndOfChildren();
	void ReplacePeers( KeyValues *pNext );
	bool BReadBinary( CUtlBuffer &buf, int nDepth, bool bSymbols, EKeyValuesSource eSource );

	void Store( EDataType eType, const Value_t &value, bool bHeapText = false );
	void StoreText( EDataType eType, const void *pvText, size_t cubText, size_t cubInline );
	void TakeValue( KeyValues &source );
	template < typename... Args >
	void SetAt( CKey key, void ( KeyValues::*pfnSet )( Args... ), Args... args );
	const char *Text() const;
	const wchar_t *WideText() const;
	bool BFormatNumber( char *pchDest, int cubDest ) const;

	KeyValues *CopyChildren() const;
	KeyValues *DiffChildren( const KeyValues &older ) const;
	void MergeValue( const KeyValues &value );
	void MergeSection( const KeyValues &section );

	Value_t m_value = {};
	uint32 m_iName : 24;
	uint32 m_eType : 4 = TYPE_NONE;
	uint32 m_bEscapes : 1 = false;
	uint32 m_bHeapText : 1 = false;
	KeyValues *m_pNext = NULL;
};

// Owns a tree, peers included, and deletes it with itself.
class CKeyValuesAutoDelete
{
public:
	explicit CKeyValuesAutoDelete( KeyValues *pTree = NULL ) : m_pTree( pTree ) {}
	CKeyValuesAutoDelete( CKeyValuesAutoDelete &&other ) : m_pTree( other.Detach() ) {}
	~CKeyValuesAutoDelete() { delete m_pTree; }

	void Assign( KeyValues *pTree ) { delete std::exchange( m_pTree, pTree ); }
	KeyValues *Detach() { return std::exchange( m_pTree, nullptr ); }

	KeyValues *Get() const { return m_pTree; }
	KeyValues *operator->() const { return m_pTree; }
	operator KeyValues *() const { return m_pTree; }

private:
	KeyValues *m_pTree;
};

// These convert a decimal string as the getters do. peCS must not be NULL.
int GetIntFromString( const char *pchText, int nDefault, EConversionStatus *peCS );
uint64 GetUint64FromString( const char *pchText, uint64 ulDefault, EConversionStatus *peCS );
float GetFloatFromString( const char *pchText, float flDefault, EConversionStatus *peCS );

// Returns true if each value in pRequired is matched by the key of the same name in pActual. A value is a list of words
// separated by commas or blanks, and at least one required word must match one actual word. "linux" matches that word
// in any case, "!linux" any other word, "<10" and ">10" a smaller or larger number. An empty requirement always
// matches. Calls GetString on both trees.
bool KeyValuesMatchTokens( KeyValues *pRequired, KeyValues *pActual );

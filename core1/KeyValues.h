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

// How a reader came by its answer.
enum EConversionStatus
{
	k_EConversionOK = 0,
	k_EConversionNoKey = 1,       // the answer is the default
	k_EConversionNotANumber = 2,  // the answer is the number that the text begins with; the default for no text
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

// A name resolved once, for keys that are looked up very often. It is one name, never a path.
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

	// Says which node a getter or setter means: a path, a child's symbol, or (left out, NULL or "") the node
	// that is asked.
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

	// How many levels a text or a created path may have.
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

	// Leaves an empty section; name, peers and the use of escape sequences stay.
	void Clear();

	// The text lives as long as the process.
	const char *GetName() const;
	int GetNameSymbol() const { return m_iName; }  // compare with BSameKeyName
	void SetName( const char *pchName );

	// Whether backslash escapes are read into and written from this node's text. New children inherit it.
	void SetUsesEscapeSequences( bool bUse, bool bRecursive = false );
	bool BUsesEscapeSequences() const { return m_bEscapes; }

	// The node at a path of names with '/' between them; NULL or "" is this node. With bCreate what is missing
	// is appended, and a value in the way is lost; only a path of more than k_nMaxDepth names then gives NULL.
	KeyValues *FindKey( const char *pchPath, bool bCreate );
	KeyValues *FindKey( const char *pchPath ) const;

	// One level down by symbol; 0 is this node.
	KeyValues *FindKey( int iSymbol, bool bCreate );
	KeyValues *FindKey( int iSymbol ) const;

	// The child of exactly this name, for names from outside: '/' separates nothing, and "" is a name too.
	KeyValues *FindLiteralKey( const char *pchName, bool bCreate );
	KeyValues *FindLiteralKey( const char *pchName ) const;

	// All children in order, only the sections, or only the values.
	KeyValues *GetFirstSubKey() const { return BIsSection() ? m_value.m_section.m_pFirst : NULL; }
	KeyValues *GetNextKey() const { return m_pNext; }
	KeyValues *GetFirstSectionKey() const { return FirstOfSort( GetFirstSubKey(), true ); }
	KeyValues *GetNextSectionKey() const { return FirstOfSort( m_pNext, true ); }
	KeyValues *GetFirstValueKey() const { return FirstOfSort( GetFirstSubKey(), false ); }
	KeyValues *GetNextValueKey() const { return FirstOfSort( m_pNext, false ); }

	// Only overwrites the link: the former peers are the caller's.
	void SetNextKey( KeyValues *pNext ) { m_pNext = pNext; }

	// TYPE_NONE also for a missing key.
	EDataType GetDataType( CKey key = {} ) const;
	EDataType GetDataType( int iSymbol ) const { return GetDataType( CKeyValuesSymbol( iSymbol ) ); }
	bool BIsSection() const { return m_eType == TYPE_NONE; }

	// A section without children, or no node.
	bool IsEmpty() const { return BIsSection() && !GetFirstSubKey(); }
	static bool IsEmpty( const KeyValues *pNode ) { return !pNode || pNode->IsEmpty(); }

	// Appending walks the children, and makes a section of a value. A long list is built faster by CreatePeerKey on its last
	// node.
	KeyValues *CreateKey( const char *pchName );      // also when the name is taken; no path
	KeyValues *CreateNewKey();                        // named with the next free number, from "0"
	KeyValues *CreatePeerKey( const char *pchName );  // directly behind this node
	void AddSubKey( KeyValues *pSubKey );             // takes it over, with its peers
	void RemoveSubKey( KeyValues *pSubKey );          // hands it to the caller, without peers

	// Values are converted to what is asked for; a missing key gives the default.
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

	// These two CHANGE the node: a number, or text of the other width, is replaced by the text that is
	// returned. That lives until the node's value changes.
	const char *GetString( CKey key = {}, const char *pchDefault = "", EConversionStatus *peCS = NULL )
	{
		return StringOf( Find( key ), pchDefault, peCS );
	}
	const wchar_t *GetWString( CKey key = {}, const wchar_t *pwchDefault = L"", EConversionStatus *peCS = NULL )
	{
		return WStringOf( Find( key ), pwchDefault, peCS );
	}

	// The value as text, cut to the buffer; the node stays as it is. False for a section. A missing key
	// leaves the buffer alone and answers true, so that it can hold the default.
	bool GetStringIntoBuffer( CKey key, char *pchDest, int cubDest ) const;

	// Replaces the buffer's contents. False unless the value is binary.
	bool GetBinaryIntoBuffer( CKey key, CUtlBuffer &buf ) const;

	// The getters for a node in hand, which may be NULL.
	static int IntOf( const KeyValues *pNode, int nDefault = 0, EConversionStatus *peCS = NULL );
	static uint64 Uint64Of( const KeyValues *pNode, uint64 ulDefault = 0, EConversionStatus *peCS = NULL );
	static float FloatOf( const KeyValues *pNode, float flDefault = 0.0f, EConversionStatus *peCS = NULL );
	static bool BoolOf( const KeyValues *pNode, bool bDefault = false, EConversionStatus *peCS = NULL );
	static void *PtrOf( const KeyValues *pNode, void *pvDefault = NULL );
	static Color ColorOf( const KeyValues *pNode, Color colorDefault = {} );
	static const char *StringOf( KeyValues *pNode, const char *pchDefault = "", EConversionStatus *peCS = NULL );
	static const wchar_t *WStringOf( KeyValues *pNode, const wchar_t *pwchDefault = L"", EConversionStatus *peCS = NULL );

	// Replace this node's value or children. Texts and bytes are copied, and may lie in what they replace;
	// NULL is the empty text. What a pointer value points to is never freed.
	void SetInt( int nValue );
	void SetUint64( uint64 ulValue );
	void SetFloat( float flValue );
	void SetPtr( void *pvValue );
	void SetColor( Color color );
	void SetString( const char *pchValue );
	void SetWString( const wchar_t *pwchValue );
	void SetBinary( const void *pvData, int cubData );

	// The same for a key, which is created when it is missing.
	void SetInt( CKey key, int nValue );
	void SetUint64( CKey key, uint64 ulValue );
	void SetFloat( CKey key, float flValue );
	void SetPtr( CKey key, void *pvValue );
	void SetColor( CKey key, Color color );
	void SetString( CKey key, const char *pchValue );
	void SetWString( CKey key, const wchar_t *pwchValue );
	void SetBinary( CKey key, const void *pvData, int cubData );

	// Reads the text form. This node takes the first root's name and gains its entries; further roots replace
	// its peers. Values come back as ints or strings. False after any error, and the tree keeps what could be
	// read. Without a parser of the caller's, errors are printed as warnings.
	bool LoadFromBuffer( const char *pchResourceName, CUtlBuffer &buf, CKeyValuesTextParser *pParser = NULL );
	bool LoadFromBuffer( const char *pchResourceName, const char *pchText, CKeyValuesTextParser *pParser = NULL );
	bool LoadFromFile( IFileSystemAccess *pFileSystem, const char *pchResourceName, const char *pchPathID = NULL );

	// Reads entries up to the closing brace, or with bMayEndEarly up to the end of the data, into this section.
	void RecursiveLoadFromBuffer( CUtlBuffer &buf, CKeyValuesTextParser &parser, bool bMayEndEarly = false );

	// The truth of a condition such as "[$LINUX&&!$X360]" on this platform.
	static bool EvaluateConditional( const char *pchCondition );

	// Appends the text form; nFlags are EKeyValuesTextFlags. Pointers, colours and binary values have none.
	// False when the buffer is in error afterwards.
	bool WriteAsText( CUtlBuffer &buf, bool bAllPeers = false, int nFlags = 0 ) const;
	void RecursiveSaveToFile( CUtlBuffer &buf, int nIndentLevel, int nFlags = 0 ) const;
	bool SaveToFile( IFileSystemAccess *pFileSystem, const char *pchFileName, const char *pchPathID = NULL,
		bool bAllPeers = false, int nFlags = 0 ) const;
	void WriteAsString( CUtlString &strOut );  // turns this node's escape sequences on
	void Dump( bool bAllPeers = false, bool bUseSpewOutput = false ) const;

	// Appends the binary form to a binary buffer. Names written as symbols mean something in this process only;
	// bLowerCaseNames is for the outermost names alone.
	bool WriteAsBinary( CUtlBuffer &buf, bool bAllPeers = false, bool bSymbols = false, bool bLowerCaseNames = false ) const;

	// Replaces this node, name included, and its peers. False for damaged data; the outermost records read
	// until then stay.
	bool ReadAsBinary( CUtlBuffer &buf, int nDepth = 0, bool bSymbols = false );

	// Never NULL: damaged data gives what could be read. The caller owns the tree.
	static KeyValues *CreateFromBinary( const void *pvData, int cubData );

	// Objects and arrays become sections, elements are named "0", "1" and so on; true and false are ints, null
	// is a pointer. A text that is one member with a plain value gives that one node. NULL for anything else.
	static KeyValues *CreateFromJSON( CUtlBuffer &buf );

	// Copies are deep, have the source's name and leave its peers out.
	KeyValues *MakeCopy() const;
	void CopyInto( KeyValues *pDest ) const;          // its peers stay
	KeyValues &operator=( const KeyValues &source );  // this node's peers are deleted
	void CopySubKeysTo( KeyValues *pDest ) const;     // appends

	// Compares kinds and values, children pair by pair, but NO names. Colours and binary values cannot be
	// compared: they are reported and count as equal.
	bool IsEqual( const KeyValues *pOther ) const;

	// A new tree of what was changed or added, and of what is gone with its old value. NULL without pOlder.
	KeyValues *MakeDiff( const KeyValues *pOlder ) const;

	// The source's values replace or join those here, section by section. It must be no part of this tree.
	void MergeFrom( const KeyValues *pSource );

	// By name without regard to case; this level only.
	void SortSubKeys();

	// Over lower-cased names and the values as GetString gives them, so numbers are texts afterwards.
	uint32 ComputeCRC32();

	// The first name, at any depth, whose node a lookup by that name would not find; else NULL.
	const char *FindDuplicateKeyName() const;

	// Claims what the node owns, but not the node.
	void Validate( CValidator &validator, const char *pchName, bool bPush = true, bool bWithPeers = true ) const;

private:
	friend class CKeyValuesBinaryReader;
	friend class CKeyValuesBinaryWriter;
	friend class CKeyValuesTextReader;
	friend class CKeyValuesTextWriter;

	// Texts up to these sizes, terminator included, lie in the node.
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

// Decimal text as a number, with the status that the getters give for a string. peCS must not be NULL.
int GetIntFromString( const char *pchText, int nDefault, EConversionStatus *peCS );
uint64 GetUint64FromString( const char *pchText, uint64 ulDefault, EConversionStatus *peCS );
float GetFloatFromString( const char *pchText, float flDefault, EConversionStatus *peCS );

// Whether every value of pRequired is met by the key of that name in pActual. Values are lists of words between
// commas and blanks, and one required word must fit one actual word: "linux" the same word in any case, "!linux"
// any other, "<10" and ">10" a number beyond the bound. An empty requirement is met. Reads with GetString.
bool KeyValuesMatchTokens( KeyValues *pRequired, KeyValues *pActual );

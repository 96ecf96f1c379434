#pragma once

// Interned texts: each is stored once and named by 16 bits, which are cheap to keep and to compare.

#include "core0/threadtools.h"
#include "core1/utlrbtree.h"
#include "core1/utlvector.h"

typedef uint16 UtlSymId_t;
inline constexpr UtlSymId_t k_UtlSymIdInvalid = 0xFFFF;

// Holds up to 65535 texts, which stay at their addresses until RemoveAll. It takes no lock.
class CUtlSymbolTable
{
public:
	explicit CUtlSymbolTable( int growSize = 0, int initSize = 32, bool caseInsensitive = false, int initPools = 0 );
	~CUtlSymbolTable() { RemoveAll(); }

	// The same text always gets the same id. The invalid id for NULL, and for a new text when the table is full.
	UtlSymId_t AddString( const char *pString );
	UtlSymId_t Find( const char *pString ) const;

	// The text as it was first spelled; empty for the invalid id.
	const char *String( UtlSymId_t id ) const;

	void RemoveAll();  // ids start at 0 again
	void Validate( CValidator &validator, const char *pchName );

private:
	// A block in which texts lie back to back.
	struct StringPool_t
	{
		char *m_pchTexts;
		size_t m_cubCapacity;
		size_t m_SpaceUsed;
	};

	struct CLess
	{
		bool operator()( const char *pchLeft, const char *pchRight ) const;
		bool m_bCaseInsensitive;
	};

	StringPool_t &PoolWithRoom( size_t cub );
	const char *StoreInPool( const char *pString );

	CUtlRBTree< const char *, UtlSymId_t, CLess > m_Lookup;  // a text's id is its index here
	CUtlVector< StringPool_t > m_StringPools;
};

// A text of the process-wide table, which tells case apart and forgets nothing. Any thread may use it.
class CUtlSymbolRef
{
public:
	CUtlSymbolRef() = default;
	explicit CUtlSymbolRef( const char *pString );

	bool IsValid() const { return m_Id != k_UtlSymIdInvalid; }
	const char *String() const;

	bool operator==( const CUtlSymbolRef &other ) const = default;
	bool operator==( const char *pString ) const;  // false for NULL, and for a symbol that is not valid

	// From here on every use of the process-wide table is reported; it still works.
	static void DisallowStaticSymbolTable();
	static void ValidateStatics( CValidator &validator );

private:
	UtlSymId_t m_Id = k_UtlSymIdInvalid;
};

// A folder's id in the low half and a file name's in the high half; 0 is no path.
typedef uint32 FileNameHandle_t;

// Interns paths, in lower case and with forward slashes, as a folder and a name: the files of one folder
// share its text. Any thread may use it.
class CUtlPathSymbolTable
{
public:
	// 0 for no path, for one that Find does not know, and when the table is full.
	FileNameHandle_t FindOrAddFileName( const char *pPath );
	FileNameHandle_t FindFileName( const char *pPath ) const;

	// The path, cut to the buffer. False, and an empty text, when there is no handle.
	bool String( const FileNameHandle_t *pHandle, char *pBuffer, int cubBuffer ) const;

private:
	CUtlSymbolTable m_Table;
	mutable CThreadMutex m_Mutex;
};

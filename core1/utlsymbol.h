#pragma once

// Symbol tables. A table stores each string once and gives it a 16-bit id, which is cheap to store and to compare.

#include "core0/threadtools.h"
#include "public/core1/utlrbtree.h"
#include "public/core1/utlvector.h"

typedef uint16 UtlSymId_t;
inline constexpr UtlSymId_t k_UtlSymIdInvalid = 0xFFFF;

// A table of up to 65535 strings. They keep their addresses until RemoveAll. Not thread-safe.
class CUtlSymbolTable
{
public:
	explicit CUtlSymbolTable( int growSize = 0, int initSize = 32, bool caseInsensitive = false, int initPools = 0 );
	~CUtlSymbolTable() { RemoveAll(); }

	// Returns the id of the string, and adds it if it is new. Returns k_UtlSymIdInvalid for NULL or if the table is full.
	UtlSymId_t AddString( const char *pString );
	UtlSymId_t Find( const char *pString ) const;

	// Returns the string in the spelling that was added first, or "" for k_UtlSymIdInvalid.
	const char *String( UtlSymId_t id ) const;

	void RemoveAll();  // ids start at 0 again
	void Validate( CValidator &validator, const char *pchName );

private:
	// A block of memory that holds many strings.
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

	CUtlRBTree< const char *, UtlSymId_t, CLess > m_Lookup;  // the index in this tree is the string's id
	CUtlVector< StringPool_t > m_StringPools;
};

// A string in the table of the whole process. That table is case-sensitive and never removes a string. Any thread may use it.
class CUtlSymbolRef
{
public:
	CUtlSymbolRef() = default;
	explicit CUtlSymbolRef( const char *pString );

	bool IsValid() const { return m_Id != k_UtlSymIdInvalid; }
	const char *String() const;

	bool operator==( const CUtlSymbolRef &other ) const = default;
	bool operator==( const char *pString ) const;  // false if the string is NULL or this symbol is invalid

	// After this call, every use of the process-wide table is reported. It still works.
	static void DisallowStaticSymbolTable();
	static void ValidateStatics( CValidator &validator );

private:
	UtlSymId_t m_Id = k_UtlSymIdInvalid;
};

// The low half is the id of the folder, the high half the id of the file name. 0 means no path.
typedef uint32 FileNameHandle_t;

// A symbol table for paths. It stores them in lower case and with forward slashes, and each folder only once for all its
// files. Any thread may use it.
class CUtlPathSymbolTable
{
public:
	// These return 0 for a NULL or empty path. FindOrAddFileName also does if the table is full, and FindFileName if the path is
	// unknown.
	FileNameHandle_t FindOrAddFileName( const char *pPath );
	FileNameHandle_t FindFileName( const char *pPath ) const;

	// Writes the path, cut to the buffer. Returns false, with an empty string, if the handle is NULL or 0.
	bool String( const FileNameHandle_t *pHandle, char *pBuffer, int cubBuffer ) const;

private:
	CUtlSymbolTable m_Table;
	mutable CThreadMutex m_Mutex;
};

#include "corestd/keyvaluessystem.h"

#include "core0/dbg.h"
#include "core0/memalloc.h"
#include "core0/racedetector.h"
#include "core0/strtools.h"

#include <algorithm>
#include <atomic>
#include <mutex>
#include <new>
#include <span>
#include <sys/random.h>
#include <utility>

// Every key of every file that is loaded comes through here, from any thread, and nearly all are known
// already. So the table only ever grows: a new spelling is linked, complete, to the end of its bucket's
// chain, and readers take no lock. Both arrays have their final size; their pages cost nothing until used.
//
// What a look-up costs is its two cache misses, on the bucket and on the spelling. Most distinct names are
// numbers that come in runs, so both are laid out to keep the names of a run side by side.

namespace
{
constexpr int k_cNameClasses = 1 << ( k_cKeySymbolBits - k_cKeySpellingBits );
constexpr int k_cSpellingsPerClass = 1 << k_cKeySpellingBits;
constexpr int k_cBucketBits = 17;
constexpr int k_nBucketShift = 32 - k_cBucketBits;  // a hash's upper bits are its bucket
constexpr size_t k_cubSpellingBlock = 64 * 1024;
constexpr int k_cchPerOutsideCharge = 64;

struct Spelling_t;
typedef std::atomic< Spelling_t * > Link_t;

// The text follows the record.
struct Spelling_t
{
	Link_t m_pNext;
	uint32 m_unHash;
	HKeySymbol m_hSymbol;
	int m_cch;

	char *Text() { return reinterpret_cast< char * >( this + 1 ); }
};

// All spellings of a name have one hash, so they lie in one chain, in the order of their symbols.
constinit Link_t s_rgBuckets[1 << k_cBucketBits];
constinit Link_t s_rgFirstSpellings[k_cNameClasses];

constinit std::mutex s_mutexAdding;
constinit int s_cNameClasses = 1;  // class 0 is the invalid symbol's
constinit int s_cOutsideNamesLeft = k_cOutsideKeyNames;
constinit bool s_bReportedFull = false;
constinit std::span< char > s_unusedOfBlock;

[[gnu::constructor]] void DeclareTablesLockFree()
{
	RaceDetector_Ignore( s_rgBuckets, sizeof( s_rgBuckets ) );
	RaceDetector_Ignore( s_rgFirstSpellings, sizeof( s_rgFirstSpellings ) );
}

// Without a secret seed, a peer could send names that all fall into one bucket. The priority makes this run before
// any static initialiser that adds a name.
constinit uint32 s_unHashSeed = 0;

[[gnu::constructor( 101 )]] void SeedHash()
{
	if ( getrandom( &s_unHashSeed, sizeof( s_unHashSeed ), GRND_NONBLOCK ) != sizeof( s_unHashSeed ) )
		s_unHashSeed = uint32( __builtin_ia32_rdtsc() );
}

uint32 LoadWord( const char *pch )
{
	uint32 unWord;
	memcpy( &unWord, pch, sizeof( unWord ) );
	return unWord;
}

// Lower-cases the letters A to Z among four characters. Each sum sets a byte's top bit if the byte reaches a limit.
constexpr uint32 LowerWord( uint32 unWord )
{
	constexpr uint32 k_unEachByte = 0x01010101;
	uint32 unLow7 = unWord & 0x7F * k_unEachByte;
	uint32 unFromA = unLow7 + ( 0x80 - 'A' ) * k_unEachByte;
	uint32 unAfterZ = unLow7 + ( 0x7F - 'Z' ) * k_unEachByte;
	return unWord | ( ( unFromA ^ unAfterZ ) & ~unWord & 0x80 * k_unEachByte ) >> 2;
}
static_assert( LowerWord( 0x40415A5B ) == 0x40617A5B && LowerWord( 0xC1DA617A ) == 0xC1DA617A );

// Hashes four characters a step. The product's upper half is folded in: with the lower half alone, a changed top bit
// could be cancelled by the next word, whatever the seed.
[[gnu::always_inline]] inline uint32 HashWithoutCase( const char *pch, int cch )
{
	auto Mix = []( uint32 unHash, uint32 unWord ) {
		uint64 ulProduct = uint64( unHash ^ LowerWord( unWord ) ) * 0x9E3779B1;
		return uint32( ulProduct ) ^ uint32( ulProduct >> 32 );
	};

	uint32 unHash = s_unHashSeed + cch;
	if ( cch < 4 )
		return cch == 0 ? 0 : Mix( unHash, uint8( pch[0] ) | uint8( pch[cch / 2] ) << 8 | uint8( pch[cch - 1] ) << 16 );

	for ( int i = 0; i < cch - 4; i += 4 )
		unHash = Mix( unHash, LoadWord( pch + i ) );
	return Mix( unHash, LoadWord( pch + cch - 4 ) );
}

// Up to three digits at a name's end only count buckets: "1440", "1441" and "1450" are neighbours.
[[gnu::always_inline]] inline uint32 HashName( const char *pch, int cch )
{
	uint32 unNumber = 0;
	for ( uint32 unPlace = 1; unPlace < 1000 && cch > 0 && uint8( pch[cch - 1] - '0' ) < 10; unPlace *= 10 )
		unNumber += unPlace * ( pch[--cch] - '0' );
	return HashWithoutCase( pch, cch ) + ( unNumber << k_nBucketShift );
}

// Names are short: a call to memcmp would cost more than the comparison.
[[gnu::always_inline]] inline bool BSameText( const char *pchA, const char *pchB, int cch )
{
	if ( cch < 4 )
		return cch == 0 || ( pchA[0] == pchB[0] && pchA[cch / 2] == pchB[cch / 2] && pchA[cch - 1] == pchB[cch - 1] );

	for ( int i = 0; i < cch - 4; i += 4 )
	{
		if ( LoadWord( pchA + i ) != LoadWord( pchB + i ) )
			return false;
	}
	return LoadWord( pchA + cch - 4 ) == LoadWord( pchB + cch - 4 );
}

struct Search_t
{
	HKeySymbol m_hExact;
	// Only set if the exact spelling was not found:
	HKeySymbol m_hLastOfClass;  // the last other spelling of the name, or the invalid symbol
	Link_t *m_pEndOfChain;
};

[[gnu::always_inline]] inline Search_t Search( const char *pch, int cch, uint32 unHash )
{
	Search_t search = { k_hKeySymbolInvalid, k_hKeySymbolInvalid, &s_rgBuckets[unHash >> k_nBucketShift] };
	while ( Spelling_t *pSpelling = search.m_pEndOfChain->load( std::memory_order_acquire ) )
	{
		search.m_pEndOfChain = &pSpelling->m_pNext;
		if ( pSpelling->m_unHash != unHash || pSpelling->m_cch != cch )
			continue;
		if ( BSameText( pSpelling->Text(), pch, cch ) )
			return { pSpelling->m_hSymbol, k_hKeySymbolInvalid, NULL };
		if ( Q_strnicmp( pSpelling->Text(), pch, cch ) == 0 )
			search.m_hLastOfClass = pSpelling->m_hSymbol;
	}
	return search;
}

constexpr HKeySymbol FirstSpelling( HKeySymbol hSymbol )
{
	return KeyNameClass( hSymbol ) << k_cKeySpellingBits;
}

// Spellings are never freed, so they lie in large blocks, in the order in which they came.
void *AllocSpelling( size_t cub )
{
	cub = ( cub + alignof( Spelling_t ) - 1 ) & ~( alignof( Spelling_t ) - 1 );
	if ( cub > s_unusedOfBlock.size() )
	{
		size_t cubBlock = std::max( cub, k_cubSpellingBlock );
		s_unusedOfBlock = { static_cast< char * >( g_pMemAllocTavok->Alloc( cubBlock ) ), cubBlock };
	}
	return std::exchange( s_unusedOfBlock, s_unusedOfBlock.subspan( cub ) ).data();
}

// Called with s_mutexAdding held.
bool BChargeOutsideQuota( int cchName )
{
	int cCharge = 1 + cchName / k_cchPerOutsideCharge;
	if ( cCharge > s_cOutsideNamesLeft )
		return false;
	s_cOutsideNamesLeft -= cCharge;
	return true;
}

[[gnu::noinline]] HKeySymbol AddSpelling( const char *pch, int cch, uint32 unHash, bool bFromOutside )
{
	std::unique_lock lock( s_mutexAdding );
	Search_t search = Search( pch, cch, unHash );
	if ( search.m_hExact != k_hKeySymbolInvalid )
		return search.m_hExact;

	bool bNewClass = search.m_hLastOfClass == k_hKeySymbolInvalid;
	if ( search.m_hLastOfClass % k_cSpellingsPerClass == k_cSpellingsPerClass - 1 )
		return FirstSpelling( search.m_hLastOfClass );
	if ( bFromOutside && !BChargeOutsideQuota( cch ) )
		return FirstSpelling( search.m_hLastOfClass );  // invalid for a new name
	if ( bNewClass && s_cNameClasses == k_cNameClasses )
	{
		bool bReported = std::exchange( s_bReportedFull, true );
		lock.unlock();
		AssertMsg( bReported, "KeyValues name table is full" );
		return k_hKeySymbolInvalid;
	}

	HKeySymbol hSymbol = bNewClass ? s_cNameClasses++ << k_cKeySpellingBits : search.m_hLastOfClass + 1;
	size_t cub = sizeof( Spelling_t ) + cch + 1;
	Spelling_t *pSpelling = new ( AllocSpelling( cub ) ) Spelling_t{ NULL, unHash, hSymbol, cch };
	memcpy( pSpelling->Text(), pch, cch );
	pSpelling->Text()[cch] = '\0';
	RaceDetector_Ignore( pSpelling, cub );

	// A reader that finds the symbol must be able to get its string, so the string is stored first.
	if ( bNewClass )
		s_rgFirstSpellings[KeyNameClass( hSymbol )].store( pSpelling, std::memory_order_release );
	search.m_pEndOfChain->store( pSpelling, std::memory_order_release );
	return hSymbol;
}

[[gnu::always_inline]] inline HKeySymbol FindOrAdd( const char *pchName, int cchName, bool bCreate, bool bFromOutside )
{
	if ( !pchName || cchName < 0 )
		return k_hKeySymbolInvalid;

	uint32 unHash = HashName( pchName, cchName );
	Search_t search = Search( pchName, cchName, unHash );
	if ( search.m_hExact != k_hKeySymbolInvalid )
		return search.m_hExact;
	return bCreate ? AddSpelling( pchName, cchName, unHash, bFromOutside ) : FirstSpelling( search.m_hLastOfClass );
}

class CKeyValuesSystem final : public IKeyValuesSystem
{
public:
	HKeySymbol GetSymbolForText( const char *pchName, int cchName, bool bCreate ) override
	{
		return FindOrAdd( pchName, cchName, bCreate, false );
	}

	HKeySymbol GetSymbolForOutsideText( const char *pchName, int cchName ) override
	{
		return FindOrAdd( pchName, cchName, true, true );
	}

	HKeySymbol GetSymbolForString( const char *pchName, bool bCreate ) override
	{
		return pchName ? GetSymbolForText( pchName, Q_strlen( pchName ), bCreate ) : k_hKeySymbolInvalid;
	}

	const char *GetStringForSymbol( HKeySymbol hSymbol ) override
	{
		if ( static_cast< uint32 >( KeyNameClass( hSymbol ) ) >= k_cNameClasses )
			return "";

		Spelling_t *pSpelling = s_rgFirstSpellings[KeyNameClass( hSymbol )].load( std::memory_order_acquire );
		while ( pSpelling && pSpelling->m_hSymbol != hSymbol )
			pSpelling = pSpelling->m_pNext.load( std::memory_order_acquire );
		return pSpelling ? pSpelling->Text() : "";
	}

	HKeySymbol GetSymbolForNodeName( const char *pchName, HKeySymbol &hFirstSpelling ) override
	{
		HKeySymbol hSymbol = GetSymbolForString( pchName, true );
		hFirstSpelling = FirstSpelling( hSymbol );
		return hSymbol;
	}

	bool GetKeyValuesExpressionSymbol( const char * ) override { return false; }
};

constinit CKeyValuesSystem s_keyValuesSystem;
}  // namespace

IKeyValuesSystem *KeyValuesSystemTavok()
{
	return &s_keyValuesSystem;
}

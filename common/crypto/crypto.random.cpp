#include "common/crypto/crypto.internal.h"

#include "core0/memalloc.h"
#include "core0/tslist.h"
#include "core0/validator.h"

#include <cryptopp/aes.h>
#include <cryptopp/modes.h>
#include <cryptopp/osrng.h>
#include <errno.h>
#include <pthread.h>
#include <sys/random.h>

namespace
{
// A random generator, for one thread at a time. The constructor gets a seed from the system, which is slow and may throw.
struct Generator_t : TSLNodeBase_t
{
	Generator_t()
	{
		CryptoPP::FixedSizeSecBlock< uint8, k_nSymmetricKeyLen + k_nSymmetricBlockSize > seed;
		m_x917.GenerateBlock( seed, seed.size() );
		m_streamOfIVs.SetKeyWithIV( seed, k_nSymmetricKeyLen, seed + k_nSymmetricKeyLen );
	}

	static void *operator new( size_t cub ) { return g_pMemAllocTavok->Alloc( cub ); }
	static void operator delete( void *pv ) { g_pMemAllocTavok->Free( pv ); }

	CryptoPP::AutoSeededX917RNG< CryptoPP::AES > m_x917;

	// For IVs. m_x917 reads the system's time for each block, which takes longer than encrypting a small packet. This is an AES
	// key stream whose random key comes from m_x917.
	CryptoPP::CTR_Mode< CryptoPP::AES >::Encryption m_streamOfIVs;
};
static_assert( alignof( Generator_t ) <= alignof( max_align_t ) );

// Never destroyed, because other threads may still need random bytes while the process exits.
CTSListBase &IdleGenerators()
{
	static CTSListBase *s_pList = new CTSListBase;
	return *s_pList;
}

// Removes all generators from the pool and calls the function for each.
template < typename Func >
void TakeAllGenerators( Func func )
{
	TSLNodeBase_t *pNext = IdleGenerators().Detach();
	while ( pNext )
	{
		Generator_t *pGenerator = static_cast< Generator_t * >( pNext );
		pNext = pNext->m_pNext;
		func( pGenerator );
	}
}

// Takes a generator from the pool, or creates one. The destructor returns it to the pool.
class CBorrowedGenerator
{
public:
	CBorrowedGenerator()
	{
		TSLNodeBase_t *pIdle = IdleGenerators().Pop();
		m_pGenerator = pIdle ? static_cast< Generator_t * >( pIdle ) : new Generator_t;
	}
	~CBorrowedGenerator() { IdleGenerators().Push( m_pGenerator ); }
	CBorrowedGenerator( const CBorrowedGenerator & ) = delete;
	CBorrowedGenerator &operator=( const CBorrowedGenerator & ) = delete;

	Generator_t &Get() const { return *m_pGenerator; }

private:
	Generator_t *m_pGenerator;
};

bool BDrawFromKernel( uint8 *pubDest, uint32 cubDest )
{
	while ( cubDest > 0 )
	{
		ssize_t cubDrawn = getrandom( pubDest, cubDest, 0 );
		if ( cubDrawn < 0 && errno == EINTR )
			continue;
		if ( cubDrawn <= 0 )
			return false;

		pubDest += cubDrawn;
		cubDest -= cubDrawn;
	}
	return true;
}

// Creating a generator opens a device, which fails if the process has no free file descriptor. getrandom() needs none.
template < typename Source >
bool BDraw( Source Generator_t::*pSource, uint8 *pubDest, uint32 cubDest )
{
	bool bDrawn = BWithoutThrowing( [&] {
		CBorrowedGenerator generator;
		( generator.Get().*pSource ).GenerateBlock( pubDest, cubDest );
		return true;
	} );
	return bDrawn || BDrawFromKernel( pubDest, cubDest );
}

struct StartUp_t
{
	StartUp_t()
	{
		// Makes Crypto++ initialise its statics before there are other threads.
		BWithoutThrowing( [] {
			Generator_t().m_x917.GenerateByte();
			return true;
		} );

		// After a fork, parent and child would generate the same bytes. So the child drops the generators it has inherited.
		IdleGenerators();
		pthread_atfork( NULL, NULL, [] { IdleGenerators().Detach(); } );
	}
} s_startUp;
}  // namespace

bool BGenerateRandomIV( uint8 rgubIV[k_nSymmetricBlockSize] )
{
	return BDraw( &Generator_t::m_streamOfIVs, rgubIV, k_nSymmetricBlockSize );
}

bool CCrypto::GenerateRandomBlock( uint8 *pubDest, uint32 cubDest )
{
	return BDraw( &Generator_t::m_x917, pubDest, cubDest );
}

int CCrypto::GetIdleRandomGeneratorCount()
{
	return IdleGenerators().Count();
}

void CCrypto::FreeRandomGenerators()
{
	TakeAllGenerators( []( Generator_t *pGenerator ) { delete pGenerator; } );
}

void CCrypto::ValidateStatics( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "CCrypto", &IdleGenerators(), pchName );
	TakeAllGenerators( [&]( Generator_t *pGenerator ) {
		validator.ClaimMemory( pGenerator );
		IdleGenerators().Push( pGenerator );
	} );
}

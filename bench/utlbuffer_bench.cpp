#include "bench/compare.h"
#include "core1/utlbuffer.h"

namespace
{

constexpr int k_cValues = 1024;

// The least that a buffer can do.
class CBareBuffer
{
public:
	CBareBuffer( void *pvBlock, int cubBlock ) : m_pubBlock( static_cast< uint8 * >( pvBlock ) ), m_cubBlock( cubBlock ) {}

	void Clear()
	{
		m_nGet = 0;
		m_nPut = 0;
	}

	void PutUnsignedInt( uint32 un )
	{
		if ( m_cubBlock - m_nPut < 4 )
			return;
		memcpy( m_pubBlock + m_nPut, &un, 4 );
		m_nPut += 4;
	}

	uint32 GetUnsignedInt()
	{
		uint32 un = 0;
		if ( m_nPut - m_nGet < 4 )
			return 0;
		memcpy( &un, m_pubBlock + m_nGet, 4 );
		m_nGet += 4;
		return un;
	}

private:
	uint8 *m_pubBlock;
	int m_cubBlock;
	int m_nGet = 0;
	int m_nPut = 0;
};

// As in real calls, the buffer lies in memory and each value is handled on its own: the compiler may neither
// keep positions in registers nor join the copies.
template < class TBuffer >
void PutAndGet( benchmark::State &state )
{
	uint32 rgunBlock[k_cValues] = {};
	TBuffer buf( rgunBlock, sizeof( rgunBlock ) );
	benchmark::DoNotOptimize( &buf );
	for ( auto _ : state )
	{
		buf.Clear();
		for ( uint32 i = 0; i < k_cValues; ++i )
		{
			buf.PutUnsignedInt( i );
			benchmark::ClobberMemory();
		}
		uint32 unSum = 0;
		for ( uint32 i = 0; i < k_cValues; ++i )
		{
			unSum += buf.GetUnsignedInt();
			benchmark::ClobberMemory();
		}
		if ( unSum != k_cValues * ( k_cValues - 1 ) / 2 )
			state.SkipWithError( "the values did not come back" );
	}
}

}  // namespace

BENCH_SHORT_AGAINST( "CUtlBuffer put and get, 1024 x 32 bits", PutAndGet< CUtlBuffer >, "memcpy with a bounds test",
	PutAndGet< CBareBuffer >, 2.0 );

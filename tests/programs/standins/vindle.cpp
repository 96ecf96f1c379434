// Stands in for the NAT probe. A test takes three frames, and its result is the last number of the server's address.

#include <stdint.h>
#include <string.h>

namespace
{
class CProbe final
{
public:
	virtual bool Init( uint32_t unIP, uint16_t usPort )
	{
		m_unIP = unIP;
		return usPort == 3478;
	}
	virtual void Release() { delete this; }
	virtual void RunFrame() { m_cFrames++; }
	virtual bool BIsComplete() { return m_cFrames >= 3; }
	virtual uint32_t GetNatType() { return m_unIP & 0xFF; }

private:
	uint32_t m_unIP = 0;
	int m_cFrames = 0;
};
}  // namespace

extern "C" __attribute__( ( visibility( "default" ) ) ) void *CreateInterface( const char *pchVersion, int * )
{
	return strcmp( pchVersion, "VINDLE_INTERFACE_VERSION001" ) == 0 ? new CProbe : nullptr;
}

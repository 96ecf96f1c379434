#pragma once

// Looks for the region of the content network that is nearest to this machine. The job probes one content server after
// the other, and whenever a server replies faster than the best so far, the engine adopts that server's cell id.

#include "common/jobs/job.h"
#include "core1/filedescriptor.h"
#include "core1/netadr.h"
#include "core1/refcount.h"

class CHTTPRequestHandle;

class CFindBestCellIDJob final : public CJob
{
public:
	// Only the IPs of the addresses are used, because all probes go to one fixed port.
	explicit CFindBestCellIDJob( const CUtlVector< netadr_t > &vecAddresses );

private:
	~CFindBestCellIDJob() override;

	bool BYieldingRunJob( void *pvStartParam ) override;

	// Each probes m_adrCurrent, and sets both results if the server gives a good reply.
	void ThreadProbeUDP();
	void YieldingProbeHTTP();

	CFileDescriptor m_hSocket;
	CRefPtr< CHTTPRequestHandle > m_pHTTPRequest;
	CUtlVector< netadr_t > m_vecAddresses;
	uint32 m_unBestPingTime;

	netadr_t m_adrCurrent;
	CellID_t m_unResultCellID = 0;
	uint32 m_unResultPingTime = 0;
};

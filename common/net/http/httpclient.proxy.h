#pragma once

// The threads on which the HTTP client chooses a request's route. The proxy is the one that the client's owner has
// set or, while there is none, that of the environment:
//
//	http_proxy, else all_proxy   [scheme://][user:password@]host:port[/...]   for HTTPS too; the user is ignored
//	no_proxy                     "*", or a list of exclusions
//
// A proxy without a port, or whose name has no address, is none: requests go direct. An exclusion is a host, a
// network such as "10.0.0.0/8" for hosts that are written as numbers, or "<local>" for "127.0.0.1" and "localhost".
// There are no wildcards, suffixes or ports, and blanks count.

#include "common/jobs/workthreadpool.h"
#include "core1/netadr.h"
#include "core1/utlstring.h"

class CHTTPClient;
class CHTTPClientRequest;

// Each thread looks the proxy up by itself and keeps its own copies, so nothing here takes a lock.
class CHTTPClientWorkThread final : public CWorkThread
{
public:
	explicit CHTTPClientWorkThread( CWorkThreadPool *pThreadPool ) : CWorkThread( pThreadPool ) {}

	static bool BIsHostExcludedFromProxy( const CHTTPClientRequest *pRequest, const CUtlVector< CUtlString > &vecExclusions );

	void Validate( CValidator &validator, const char *pchName ) override;

private:
	friend class CHTTPClient;

	static constexpr int k_cMaxRememberedRoutes = 33;

	struct Route_t
	{
		netadr_t m_adrTarget;
		netadr_t m_adrConnect;  // the target again for a direct connection
	};

	void LoadAutoDetectedProxySettings();

	// Each writes the address only when it answers true.
	bool BGetUserProxy( const CHTTPClientRequest *pRequest, netadr_t *pAdrProxy ) const;
	bool BGetAutoDetectedProxy( const CHTTPClientRequest *pRequest, netadr_t *pAdrProxy ) const;
	bool BGetRememberedProxy( const CHTTPClientRequest *pRequest, netadr_t *pAdrProxy );

	bool m_bAutoDetectedProxySettingsLoaded = false;
	netadr_t m_adrAutoDetectedProxy;
	CUtlVector< CUtlString > m_vecAutoDetectedProxyExcludedHosts;
	bool m_bAutoDetectProxy = false;  // the environment has been asked
	bool m_bUsingUserProxy = false;   // the last decision was by the manual settings

	// The client's manual settings, as they were when their host text last changed.
	CUtlString m_strLastUserProxyHostString;
	netadr_t m_adrUserProxy;
	CUtlVector< CUtlString > m_vecUserProxyExcludedHosts;

	CUtlVector< Route_t > m_vecProxyResultsByHost;  // the least recently used first
};

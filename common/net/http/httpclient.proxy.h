#pragma once

// The HTTP client's worker threads, which decide whether a request uses a proxy. The proxy is the one of
// CHTTPClient::SetManualProxy, or else comes from the environment:
//
//	http_proxy, else all_proxy   [scheme://][user:password@]host:port[/...]   for HTTPS too; the user is ignored
//	no_proxy                     "*", or a list of exclusions
//
// If the proxy has no port, or its name cannot be resolved, requests go directly to the server. The name of a proxy from the
// environment is then looked up again now and then, because the network may not have been up. An exclusion is a host, a
// network such as "10.0.0.0/8" for hosts that are given as addresses, or "<local>" for "127.0.0.1" and "localhost".
// Wildcards, domain suffixes and ports are not supported, and spaces are not ignored.

#include "common/jobs/workthreadpool.h"
#include "core1/netadr.h"
#include "public/core1/utlstring.h"

class CHTTPClient;
class CHTTPClientRequest;

// Each thread resolves the proxy itself and has its own copy of the settings, so it needs no lock.
class CHTTPClientWorkThread final : public CWorkThread
{
public:
	explicit CHTTPClientWorkThread( CWorkThreadPool *pThreadPool ) : CWorkThread( pThreadPool ) {}

	// Blocks during the DNS look-up. Returns 0 if the host has no address, or if the pool is shut down meanwhile.
	uint32 LookUpHost( const char *pchHost ) const;

	static bool BIsHostExcludedFromProxy( const CHTTPClientRequest *pRequest, const CUtlVector< CUtlString > &vecExclusions );

	void Validate( CValidator &validator, const char *pchName ) override;

private:
	friend class CHTTPClient;

	static constexpr int k_cMaxRememberedRoutes = 33;

	struct Route_t
	{
		netadr_t m_adrTarget;
		netadr_t m_adrConnect;  // equals m_adrTarget for a direct connection
	};

	void LoadAutoDetectedProxySettings();

	// These write *pAdrProxy only if they return true.
	bool BGetUserProxy( const CHTTPClientRequest *pRequest, netadr_t *pAdrProxy ) const;
	bool BGetAutoDetectedProxy( const CHTTPClientRequest *pRequest, netadr_t *pAdrProxy ) const;
	bool BGetRememberedProxy( const CHTTPClientRequest *pRequest, netadr_t *pAdrProxy );

	bool m_bAutoDetectedProxySettingsLoaded = false;
	netadr_t m_adrAutoDetectedProxy;
	CUtlVector< CUtlString > m_vecAutoDetectedProxyExcludedHosts;
	bool m_bAutoDetectProxy = false;  // the proxy settings come from the environment
	bool m_bUsingUserProxy = false;   // the last request was decided by the manual settings

	// A copy of the client's manual settings, made when the proxy host last changed.
	CUtlString m_strLastUserProxyHostString;
	netadr_t m_adrUserProxy;
	CUtlVector< CUtlString > m_vecUserProxyExcludedHosts;

	double m_flNextProxyLookup = 0;                 // after one that failed
	CUtlVector< Route_t > m_vecProxyResultsByHost;  // the least recently used is the first
};

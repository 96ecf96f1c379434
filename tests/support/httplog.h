#pragma once

#include "common/log/logger.h"
#include "tests/support/spewcapture.h"

// Collects every line of the group "httpclient" as well.
class CHTTPLogCapture : public CSpewCapture
{
public:
	CHTTPLogCapture() { CLogger::ActivateLogGroup( k_ELogGroupHTTPClient, 5, 0 ); }
	~CHTTPLogCapture() { CLogger::ActivateLogGroup( k_ELogGroupHTTPClient, 0, 0 ); }
};

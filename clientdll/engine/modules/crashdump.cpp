// The exported functions through which a host reports its crashes. They keep what the host has said about itself, and
// hand it to the base library's crash handler.

#include "public/client_capi.h"
#include "core0/crashhandler.h"
#include "public/core1/utlstring.h"

namespace
{
struct CrashInfo_t
{
	ICrashHandler *m_pHandler = NULL;
	int m_hSession = 0;

	AppId_t m_unAppID = 0;
	CUtlString m_strVersion;
	CUtlString m_strDate;
	bool m_bFullMemory = false;
	uint32 m_rgunHandlerValues[2] = {};
	CUtlString m_strComment;
	uint64 m_ulTavokID = 0;

	void DescribeSession( int hSession, const char *pchVersion, bool bFullMemory ) const
	{
		m_pHandler->DescribeSession( hSession, CUtlStringBuilder( "%u", m_unAppID ), pchVersion, m_strDate, bFullMemory,
			m_rgunHandlerValues[0], m_rgunHandlerValues[1] );
	}

	void SendTavokID() const { m_pHandler->SetTavokID( uint32( m_ulTavokID ), uint32( m_ulTavokID >> 32 ) ); }
};

CrashInfo_t &CrashInfo()
{
	// Never destroyed: a process may crash while it exits.
	static CrashInfo_t *s_pInfo = [] {
		auto *pInfo = new CrashInfo_t;
		if ( CrashHandlerFactory_t pfnFactory = GetCrashHandlerFactory() )
			pInfo->m_pHandler = static_cast< ICrashHandler * >( pfnFactory( CRASHHANDLER_INTERFACE_VERSION, NULL ) );
		return pInfo;
	}();
	return *s_pInfo;
}
}  // namespace

void Breakpad_TavokMiniDumpInit(
	uint32 unAppID, const char *pchVersion, const char *pchDate, bool bFullMemory, uint32 unFirstValue, uint32 unSecondValue )
{
	CrashInfo_t &info = CrashInfo();
	info.m_unAppID = unAppID;
	info.m_strVersion = pchVersion;
	info.m_strDate = pchDate;
	info.m_bFullMemory = bFullMemory;
	info.m_rgunHandlerValues[0] = unFirstValue;
	info.m_rgunHandlerValues[1] = unSecondValue;

	if ( info.m_pHandler && info.m_hSession == 0 )
	{
		info.m_hSession = info.m_pHandler->CreateSession();
		info.DescribeSession( info.m_hSession, info.m_strVersion, false );
	}
}

void Breakpad_TavokSetAppID( uint32 unAppID )
{
	CrashInfo_t &info = CrashInfo();
	info.m_unAppID = unAppID;
	if ( info.m_pHandler )
		info.m_pHandler->SetAppID( unAppID );
}

void Breakpad_TavokSetTavokID( uint64 ulTavokID )
{
	CrashInfo_t &info = CrashInfo();
	info.m_ulTavokID = ulTavokID;
	if ( info.m_pHandler )
		info.SendTavokID();
}

void Breakpad_TavokWriteMiniDumpSetComment( const char *pchComment )
{
	CrashInfo_t &info = CrashInfo();
	info.m_strComment = pchComment;
	if ( info.m_pHandler )
		info.m_pHandler->SetComment( pchComment );
}

void Breakpad_TavokWriteMiniDumpUsingExceptionInfoWithBuildId( uint32 unExceptionInfo, uint32 unBuildID )
{
	const CrashInfo_t &info = CrashInfo();
	if ( !info.m_pHandler )
		return;

	int hSession = info.m_pHandler->CreateSession();
	info.DescribeSession( hSession, CUtlStringBuilder( "%s_client", info.m_strVersion.Get() ), info.m_bFullMemory );
	info.SendTavokID();
	info.m_pHandler->SetComment( info.m_strComment );
	info.m_pHandler->WriteDump( hSession, unExceptionInfo, unBuildID );
	info.m_pHandler->ReleaseSession( hSession );
}

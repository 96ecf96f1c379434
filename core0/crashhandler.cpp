/*
 * Keeps a text for each session that describes a program, and prints it as a warning with the call
 * stack when a dump is requested. One object serves the whole process, and GetCrashHandlerFactory
 * hands out the function that returns it. The comment, account and app belong to that object and
 * not to a session, so they appear in the dumps of all sessions.
 */
#include "core0/crashhandler.h"

#include "core0/dbg.h"

#include <map>
#include <mutex>
#include <string.h>
#include <string>

namespace
{
class CCrashHandler final : public ICrashHandler
{
public:
	int CreateSession() override
	{
		std::lock_guard lock( m_mutex );
		// Adds an empty description, which makes the session known before DescribeSession. Numbers
		// start at 1 and are not reused after a release.
		m_mapDescriptions[++m_hLastSession];
		return m_hLastSession;
	}

	void DescribeSession( int hSession, const char *pchAppID, const char *pchVersion, const char *pchDate, bool bFullMemory,
		uint32, uint32 ) override
	{
		std::lock_guard lock( m_mutex );
		// Without this check, operator[] would bring a released session back.
		if ( m_mapDescriptions.contains( hSession ) )
		{
			m_mapDescriptions[hSession] = "app " + Text( pchAppID ) + ", version \"" + Text( pchVersion ) + "\" of \"" +
				Text( pchDate ) + "\"" + ( bFullMemory ? ", full memory" : "" );
		}
	}

	void ReleaseSession( int hSession ) override
	{
		std::lock_guard lock( m_mutex );
		m_mapDescriptions.erase( hSession );
	}

	void WriteDump( int hSession, uint32 unExceptionInfo, uint32 unBuildID ) override
	{
		std::lock_guard lock( m_mutex );
		if ( !m_mapDescriptions.contains( hSession ) )
			return;

		// The lock is held until the stack is printed, so no other thread can change these values
		// meanwhile.
		Warning( "Crash of %s: build %u, exception 0x%x, running app %u, account %llu, comment \"%s\"\n",
			m_mapDescriptions[hSession].c_str(), unBuildID, unExceptionInfo, m_unAppID, m_ulTavokID, m_strComment.c_str() );
		void *rgpvStack[k_cMaxFrames];
		RealPrintCallStack( rgpvStack, RealGetCallStack( rgpvStack, k_cMaxFrames, 1 ) );
	}

	void SetComment( const char *pchComment ) override
	{
		std::lock_guard lock( m_mutex );
		m_strComment = Text( pchComment );
	}

	void SetTavokID( uint32 unLow, uint32 unHigh ) override
	{
		std::lock_guard lock( m_mutex );
		// Widened before the shift, which would be undefined for 32 bits. A high part of 1 and a
		// low part of 5 give 4,294,967,301.
		m_ulTavokID = uint64( unHigh ) << 32 | unLow;
	}

	void SetAppID( uint32 unAppID ) override
	{
		std::lock_guard lock( m_mutex );
		m_unAppID = unAppID;
	}

private:
	static constexpr int k_cMaxFrames = 64;

	// A std::string must not be made from NULL.
	static std::string Text( const char *pchText ) { return pchText ? pchText : ""; }

	std::recursive_mutex m_mutex;  // the output function may call back
	int m_hLastSession = 0;
	std::map< int, std::string > m_mapDescriptions;
	std::string m_strComment;
	uint64 m_ulTavokID = 0;
	uint32 m_unAppID = 0;
};

void *CreateCrashHandler( const char *pchVersion, int *pnReturnCode )
{
	// Never destroyed: a process may crash while it exits.
	static ICrashHandler *s_pHandler = new CCrashHandler;

	bool bKnown = pchVersion && strcmp( pchVersion, CRASHHANDLER_INTERFACE_VERSION ) == 0;
	if ( pnReturnCode )
		*pnReturnCode = bKnown ? 0 : 1;
	return bKnown ? s_pHandler : NULL;
}
}  // namespace

CrashHandlerFactory_t GetCrashHandlerFactory()
{
	return CreateCrashHandler;
}

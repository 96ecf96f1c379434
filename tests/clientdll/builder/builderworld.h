/*
 * Gives a test a service with 4096-byte upload chunks and a logged-on user, and fails it at the
 * end if the service has counted violations.
 */
#pragma once

// A logged-on user whose builder works on depot 11 of app 10.

#include "core1/convar.h"
#include "tests/clientdll/builder/studio.h"
#include "tests/support/filetree.h"
#include "tests/support/matchers.h"
#include "tests/support/spewcapture.h"

using testing::HasSubstr;
using testing::Not;

class CBuilderTest : public testing::Test, public CWorld
{
protected:
	static constexpr size_t k_cubChunk = 4096;

	CBuilderTest() : CWorld( { "upload-chunk-size=" + std::to_string( k_cubChunk ) } )
	{
		Service( "account alice" );
		m_ui.LogOn( "alice" );
	}

	void TearDown() override { EXPECT_EQ( Service( "get violations" ), "0" ); }

	int64 Counter( const char *pchName ) { return GetService().Get( pchName ); }

	static void SetSetting( const char *pchName, const char *pchValue )
	{
		OnEngine( [&] { static_cast< ConVar * >( FindConCommandBase( pchName ) )->SetValue( pchValue ); } );
	}

	// Declared before the studio, which is constructed from it. CWorld is a base, so it is set up
	// before both.
	CClient m_ui = CClient::Global();
	CStudio m_studio{ m_ui };
};

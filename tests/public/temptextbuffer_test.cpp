#include "public/temptextbuffer.h"

#include "core0/validator.h"

#include <gtest/gtest.h>
#include <latch>
#include <set>
#include <thread>

TEST( TempTextBuffer, HoldsFiveTextsOfEachThread )
{
	const char *rgpchTexts[5];
	for ( int i = 0; i < 5; i++ )
		rgpchTexts[i] = FormatTempText( "%d", i );

	std::jthread( [] {
		for ( int i = 0; i < 10; i++ )
			FormatTempText( "other" );
	} ).join();

	for ( int i = 0; i < 5; i++ )
		EXPECT_EQ( rgpchTexts[i], std::to_string( i ) );
	EXPECT_EQ( GetTempTextBuffer(), rgpchTexts[0] );
	EXPECT_EQ( FormatTempText( "%2000s", "" ), std::string( GetTempTextBufferSize() - 1, ' ' ) );
}

TEST( TempTextBuffer, LastsAsLongAsItsThread )
{
	auto BClaimed = []( const char *pchBlock ) {
		CValidator validator;
		CValidateScope scope( validator, "test", NULL, "test" );
		ValidateTempTextBuffers( validator );
		return validator.IsClaimed( pchBlock );
	};

	// The lowest of a thread's buffers is where their block begins.
	std::set< const char * > buffers;
	std::jthread( [&] {
		for ( int i = 0; i < 5; i++ )
			buffers.insert( GetTempTextBuffer() );
		EXPECT_TRUE( BClaimed( *buffers.begin() ) );
	} ).join();
	EXPECT_FALSE( BClaimed( *buffers.begin() ) );
}

TEST( TempTextBuffer, ThreadsWriteOnWhileTheProcessExits )
{
	auto ExitAmongWriters = [] {
		static std::latch s_started( 8 );
		for ( int i = 0; i < 8; i++ )
		{
			std::thread( [] {
				FormatTempText( "first" );
				s_started.count_down();
				for ( ;; )
					FormatTempText( "%1000s", "again" );
			} ).detach();
		}
		s_started.wait();

		FormatTempText( "before the end" );
		atexit( [] { fputs( FormatTempText( "after the %s", "end" ), stderr ); } );
		exit( 0 );
	};
	EXPECT_EXIT( ExitAmongWriters(), testing::ExitedWithCode( 0 ), "after the end" );
}

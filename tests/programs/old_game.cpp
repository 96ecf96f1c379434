// A game as it was compiled years ago: it has its own declarations of the interfaces and includes nothing of this project.
// So it finds out if a slot has moved, or if a value is passed or returned in another way than it used to be.
//
//	old_game PATH_OF_LIBRARY [HANDLE_OF_LEADERBOARD_ENTRIES]
//
// Without the handle it expects a recording engine (tests/recording/), whose results are 1 and whose out-values count from 3.
// With it, it expects a real engine whose user is logged on, and prints the first of those entries.

#include <dlfcn.h>
#include <stdint.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <vector>

// Prints the failed condition and ends the process with 1. Both branches are void, so it can be
// used as a statement like a function call.
#define CHECK( condition ) ( ( condition ) ? (void)0 : ( printf( "line %d: %s\n", __LINE__, #condition ), exit( 1 ) ) )

// Slots that this game never calls.
#define JOIN( a, b ) a##b
// The number passes through this macro so that __COUNTER__ is expanded before JOIN pastes it. Each
// placeholder thus gets its own name, as two identical declarations in one class would not
// compile.
#define UNUSED_SLOT( n ) virtual void JOIN( Unused, n )() = 0;
#define SKIP_1 UNUSED_SLOT( __COUNTER__ )
#define SKIP_2 SKIP_1 SKIP_1
#define SKIP_4 SKIP_2 SKIP_2
#define SKIP_8 SKIP_4 SKIP_4
#define SKIP_16 SKIP_8 SKIP_8

// At 32 bits a class is returned through a hidden pointer, unlike a 64-bit number.
class AccountID
{
public:
	explicit AccountID( uint64_t value ) : m_value( value ) {}
	uint64_t m_value;
};

// clang-format off
struct Client006
{
	// Slots count from 0 in order of declaration, and the numbers behind the methods are those
	// indexes. Here CreatePipe is 0, ReleasePipe is 1, slot 2 is skipped and ConnectToGlobalUser
	// is 3. Adding, removing or reordering a line moves everything below it.
	virtual int32_t CreatePipe() = 0;
	virtual bool ReleasePipe( int32_t pipe ) = 0;
	SKIP_1
	virtual int32_t ConnectToGlobalUser( int32_t pipe ) = 0;  // 3
	SKIP_1
	virtual void ReleaseUser( int32_t pipe, int32_t user ) = 0;  // 5
	virtual void *GetUser( int32_t user, int32_t pipe, const char *version ) = 0;
	SKIP_4
	virtual void *GetFriends( int32_t user, int32_t pipe, const char *version ) = 0;  // 11
	SKIP_2
	virtual void *GetMatchmaking( int32_t user, int32_t pipe, const char *version ) = 0;  // 14
};

struct Client008
{
	// 8 + 4 + 2 placeholders take slots 0 to 13, which puts GetUserStats at 14.
	SKIP_8 SKIP_4 SKIP_2
	virtual void *GetUserStats( int32_t user, int32_t pipe, const char *version ) = 0;  // 14
	SKIP_2
	virtual void *GetRemoteStorage( int32_t user, int32_t pipe, const char *version ) = 0;  // 17
};

struct Client012
{
	SKIP_8 SKIP_4
	virtual void *GetGenericInterface( int32_t user, int32_t pipe, const char *version ) = 0;  // 12
};

struct User004
{
	virtual int32_t GetHandle() = 0;
	virtual void LogOn( AccountID id ) = 0;
	SKIP_4
	virtual AccountID GetID() = 0;  // 6
	// Slots 7 to 9 are skipped.
	SKIP_2 SKIP_1
	virtual int32_t Removed( int32_t a, const char *b ) = 0;  // 10
};

struct Friends009
{
	SKIP_4
	virtual AccountID GetFriendByIndex( int32_t index, int32_t flags ) = 0;  // 4
	// 16 + 8 + 4 + 1 makes 29 placeholders, for slots 5 to 33.
	SKIP_16 SKIP_8 SKIP_4 SKIP_1
	virtual bool SetRichPresence( const char *key, const char *value ) = 0;  // 34
	SKIP_1
	virtual const char *GetFriendRichPresence( AccountID id, const char *key ) = 0;  // 36
};

struct Matchmaking005
{
	SKIP_8 SKIP_2
	virtual uint64_t CreateLobby( int32_t type ) = 0;  // 10
	SKIP_16 SKIP_2 SKIP_1
	virtual float GetLobbyDistance( AccountID id ) = 0;  // 30
};

struct UserStats005
{
	SKIP_4 SKIP_1
	virtual bool UpdateAvgRateStat( const char *name, float count, double length ) = 0;  // 5
	// These 19 placeholders fill slots 6 to 24.
	SKIP_16 SKIP_2 SKIP_1
	virtual bool GetLeaderboardEntry( uint64_t entries, int32_t index, void *entry, int32_t *details, int32_t count ) = 0;  // 25
};

struct RemoteStorage001
{
	virtual bool FileWrite( const char *file, const void *data, int32_t size ) = 0;
};

struct RemoteStorage010
{
	// FileRead is in slot 1 here, behind one method that this game does not call through this
	// version.
	SKIP_1
	virtual int32_t FileRead( const char *file, void *data, int32_t size ) = 0;
};
// clang-format on

template < class Interface >
static Interface &As( void *object )
{
	// A version that the library does not offer ends the game here. The cast below cannot check
	// the type, so Interface must match the version string that the object was requested with.
	CHECK( object );
	return *static_cast< Interface * >( object );
}

static void CallRecordingEngine( User004 &user, Friends009 &friends, Matchmaking005 &matchmaking, UserStats005 &stats )
{
	const AccountID alice( 0x0110000100000007 );
	user.LogOn( alice );
	CHECK( user.GetID().m_value == 1 );
	// A removed method must still occupy its slot and answer 0, where the other integer results
	// here are 1.
	CHECK( user.Removed( 1, "ignored" ) == 0 );
	CHECK( friends.GetFriendByIndex( 2, 4 ).m_value == 1 );
	CHECK( matchmaking.CreateLobby( 2 ) == 1 );
	// A float comes back by another route than an integer, so this checks the return convention as
	// well as the slot.
	CHECK( matchmaking.GetLobbyDistance( alice ) == 1.0f );

	CHECK( stats.UpdateAvgRateStat( "speed", 0.5f, 2.25 ) );
	// An entry is 8 + 4 + 4 + 4 = 20 bytes. Its first and last bytes must be filled with 3, and
	// the 21st must stay 0, which shows that nothing was written past the end.
	alignas( 4 ) uint8_t entry[21] = {};
	CHECK( stats.GetLeaderboardEntry( 0x100000002, 3, entry, NULL, 0 ) );
	CHECK( entry[0] == 3 && entry[19] == 3 && entry[20] == 0 );
}

static void PrintFirstEntry( UserStats005 &stats, uint64_t entries )
{
	// The four values of the entry end at offset 20, where behindTheEntry begins. A library that
	// padded the entry to 24 bytes would overwrite the -7.
	struct
	{
		uint64_t user;
		int32_t rank, score, details;
		int32_t behindTheEntry = -7;
	} entry;
	CHECK( stats.GetLeaderboardEntry( entries, 0, &entry, NULL, 0 ) );
	CHECK( entry.behindTheEntry == -7 );
	printf( "user %llu, rank %d, score %d\n", (unsigned long long)entry.user, entry.rank, entry.score );
}

int main( int argc, char **argv )
{
	CHECK( argc == 2 || argc == 3 );
	void *library = dlopen( argv[1], RTLD_LAZY );
	CHECK( library );
	auto create = reinterpret_cast< void *(*)( const char *, int * ) >( dlsym( library, "CreateInterface" ) );
	auto &client006 = As< Client006 >( create( "TavokClient006", NULL ) );
	auto &client008 = As< Client008 >( create( "TavokClient008", NULL ) );
	auto &client012 = As< Client012 >( create( "TavokClient012", NULL ) );

	int32_t pipe = client006.CreatePipe();
	int32_t user = client006.ConnectToGlobalUser( pipe );
	CHECK( pipe && user );

	auto &user004 = As< User004 >( client006.GetUser( user, pipe, "TavokUser004" ) );
	auto &friends = As< Friends009 >( client006.GetFriends( user, pipe, "TavokFriends009" ) );
	auto &matchmaking = As< Matchmaking005 >( client006.GetMatchmaking( user, pipe, "TavokMatchMaking005" ) );
	auto &stats = As< UserStats005 >( client008.GetUserStats( user, pipe, "TAVOKUSERSTATS_INTERFACE_VERSION005" ) );
	// The handle that the user object reports must be the one that connecting returned.
	CHECK( user004.GetHandle() == user );
	if ( argc == 2 )
		CallRecordingEngine( user004, friends, matchmaking, stats );
	else
		PrintFirstEntry( stats, strtoull( argv[2], NULL, 10 ) );

	CHECK( friends.SetRichPresence( "status", "in menu" ) );
	// The id returned by one interface is passed straight to another, so both must treat the class
	// alike.
	CHECK( strcmp( friends.GetFriendRichPresence( user004.GetID(), "status" ), "in menu" ) == 0 );

	// The read buffer has 10 spare bytes, so FileRead must return the file's 5000000 and not the
	// buffer's 5000010.
	std::vector< uint8_t > written( 5 * 1000 * 1000 ), read( written.size() + 10 );
	for ( uint8_t &byte : written )
		byte = uint8_t( rand() );
	// The file is written through the oldest version and read through the newest, so both must
	// reach the same storage.
	auto &oldest = As< RemoteStorage001 >( client008.GetRemoteStorage( user, pipe, "TAVOKREMOTESTORAGE_INTERFACE_VERSION001" ) );
	auto &newest =
		As< RemoteStorage010 >( client012.GetGenericInterface( user, pipe, "TAVOKREMOTESTORAGE_INTERFACE_VERSION010" ) );
	CHECK( oldest.FileWrite( "save", written.data(), int32_t( written.size() ) ) );
	CHECK( newest.FileRead( "save", read.data(), int32_t( read.size() ) ) == int32_t( written.size() ) );
	CHECK( memcmp( read.data(), written.data(), written.size() ) == 0 );

	// The user goes first, because releasing it still needs the pipe.
	client006.ReleaseUser( pipe, user );
	CHECK( client006.ReleasePipe( pipe ) );
	return 0;
}

// Writes into a shared stream as the overlay module does, from the byte offsets alone. It can also stop at the worst moments.
//
//	ring_writer NAME CAPACITY COMMAND...
//
//	created       makes the table's segment, takes its file lock, and goes no further
//	sized         the same, and gives the segment its size
//	hold-table    locks the table
//	hold-stream   locks the stream
//	put:HEX       writes these bytes as one record
//
// When all commands are done it prints "done" and waits for the end of its input, so a test can kill it in that state.

#define _GNU_SOURCE
#include <fcntl.h>
#include <pthread.h>
#include <stdint.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <unistd.h>
#include <zlib.h>

#ifdef __i386__
#define TABLE_NAME "/ZorvoIPCSharedObjects3"
enum { FIRST_SLOT = 48, SLOT_MUTEX = 76, SLOT_CONDITION = 100, SLOT_SIGNALLED = 148 };
#else
#define TABLE_NAME "/ZorvoIPCSharedObjects3_64"
enum { FIRST_SLOT = 64, SLOT_MUTEX = 80, SLOT_CONDITION = 120, SLOT_SIGNALLED = 168 };
#endif

enum { TABLE_SIZE = 65536, SLOT_SIZE = 256, TABLE_HOLDER = 12, TABLE_MUTEX = 24 };
enum { SLOT_TYPE = 0, SLOT_HASH = 4, SLOT_COUNT = 8, SLOT_PIDS = 12, SLOT_PIDS_END = 76 };
enum { TYPE_FREE, TYPE_MUTEX, TYPE_EVENT, TYPE_MEMORY };
enum { RING_WRITE = 4, RING_CAPACITY = 8, RING_STORED = 12, RING_DATA = 16 };

#define WORD( base, offset ) ( *(volatile uint32_t *)( ( base ) + ( offset ) ) )
#define MUTEX( base, offset ) ( (pthread_mutex_t *)( ( base ) + ( offset ) ) )
#define CONDITION( slot ) ( (pthread_cond_t *)( ( slot ) + SLOT_CONDITION ) )

static char *table, *stream_mutex, *written, *ring;

static void require( int condition, const char *what )
{
	if ( condition )
		return;
	perror( what );
	exit( 1 );
}

static int open_segment( const char *name, int *created )
{
	int fd = shm_open( name, O_RDWR | O_CREAT | O_EXCL, 0777 );
	*created = fd >= 0;
	if ( fd < 0 )
		fd = shm_open( name, O_RDWR, 0 );
	require( fd >= 0, name );
	return fd;
}

static char *map_segment( const char *name, size_t size, int *created )
{
	int fd = open_segment( name, created );
	require( !*created || ftruncate( fd, size ) == 0, "ftruncate" );
	char *view = mmap( NULL, size, PROT_READ | PROT_WRITE, MAP_SHARED, fd, 0 );
	require( view != MAP_FAILED, "mmap" );
	return view;
}

static void init_mutex( pthread_mutex_t *mutex )
{
	pthread_mutexattr_t attributes;
	pthread_mutexattr_init( &attributes );
	pthread_mutexattr_setpshared( &attributes, PTHREAD_PROCESS_SHARED );
	pthread_mutex_init( mutex, &attributes );
}

static void lock_table( void )
{
	int created = 0;
	if ( !table )
		table = map_segment( TABLE_NAME, TABLE_SIZE, &created );
	if ( created )
	{
		init_mutex( MUTEX( table, TABLE_MUTEX ) );
		WORD( table, 4 ) = SLOT_SIZE;
		WORD( table, 8 ) = TABLE_SIZE;
		WORD( table, 0 ) = 2;
	}
	require( WORD( table, 0 ) == 2 && WORD( table, 4 ) == SLOT_SIZE && WORD( table, 8 ) == TABLE_SIZE, "the table's header" );
	pthread_mutex_lock( MUTEX( table, TABLE_MUTEX ) );
	WORD( table, TABLE_HOLDER ) = getpid();
}

static char *find_slot( uint32_t type, uint32_t hash )
{
	for ( char *slot = table + FIRST_SLOT; slot < table + TABLE_SIZE; slot += SLOT_SIZE )
	{
		if ( WORD( slot, SLOT_TYPE ) == type && WORD( slot, SLOT_HASH ) == hash )
			return slot;
	}
	return NULL;
}

static char *open_object( uint32_t type, const char *stream, const char *suffix )
{
	char name[256];
	uint32_t hash = crc32( 0, (const Bytef *)name, snprintf( name, sizeof( name ), "%s_%s", stream, suffix ) );

	char *slot = find_slot( type, hash );
	if ( !slot )
	{
		slot = find_slot( TYPE_FREE, 0 );
		require( slot != NULL, "a free slot" );
		pthread_condattr_t attributes;
		pthread_condattr_init( &attributes );
		pthread_condattr_setpshared( &attributes, PTHREAD_PROCESS_SHARED );
		pthread_cond_init( CONDITION( slot ), &attributes );
		init_mutex( MUTEX( slot, SLOT_MUTEX ) );
		slot[SLOT_SIGNALLED] = slot[SLOT_SIGNALLED + 1] = 0;
		WORD( slot, SLOT_HASH ) = hash;
		WORD( slot, SLOT_TYPE ) = type;
	}

	int place = SLOT_PIDS;
	while ( WORD( slot, place ) != 0 )
		require( ( place += 4 ) < SLOT_PIDS_END, "a free place" );
	WORD( slot, place ) = getpid();
	WORD( slot, SLOT_COUNT )++;
	return slot;
}

static void lock_stream( const char *stream, uint32_t capacity )
{
	if ( !ring )
	{
		lock_table();
		stream_mutex = open_object( TYPE_MUTEX, stream, "mutex" );
		written = open_object( TYPE_EVENT, stream, "written" );
		open_object( TYPE_EVENT, stream, "avail" );

		char name[32];
		int created;
		snprintf( name, sizeof( name ), "/Shm_%x", WORD( open_object( TYPE_MEMORY, stream, "mem" ), SLOT_HASH ) );
		ring = map_segment( name, RING_DATA + capacity, &created );
		if ( created )
			WORD( ring, RING_CAPACITY ) = capacity;

		WORD( table, TABLE_HOLDER ) = 0;
		pthread_mutex_unlock( MUTEX( table, TABLE_MUTEX ) );
	}
	pthread_mutex_lock( MUTEX( stream_mutex, SLOT_MUTEX ) );
}

static void put_and_unlock( const char *hex )
{
	for ( unsigned char byte; sscanf( hex, "%2hhx", &byte ) == 1; hex += 2 )
	{
		require( WORD( ring, RING_STORED )++ < WORD( ring, RING_CAPACITY ), "room in the ring" );
		if ( WORD( ring, RING_WRITE ) == WORD( ring, RING_CAPACITY ) )
			WORD( ring, RING_WRITE ) = 0;
		ring[RING_DATA + WORD( ring, RING_WRITE )++] = byte;
	}

	pthread_mutex_lock( MUTEX( written, SLOT_MUTEX ) );
	written[SLOT_SIGNALLED] = 1;
	pthread_cond_signal( CONDITION( written ) );
	pthread_mutex_unlock( MUTEX( written, SLOT_MUTEX ) );
	pthread_mutex_unlock( MUTEX( stream_mutex, SLOT_MUTEX ) );
}

static void run( const char *stream, uint32_t capacity, const char *command )
{
	if ( strcmp( command, "created" ) == 0 || strcmp( command, "sized" ) == 0 )
	{
		int created, fd = open_segment( TABLE_NAME, &created );
		require( created && flock( fd, LOCK_EX ) == 0, "a new table" );
		require( strcmp( command, "created" ) == 0 || ftruncate( fd, TABLE_SIZE ) == 0, "ftruncate" );
	}
	else if ( strcmp( command, "hold-table" ) == 0 )
	{
		lock_table();
	}
	else if ( strcmp( command, "hold-stream" ) == 0 )
	{
		lock_stream( stream, capacity );
	}
	else
	{
		require( strncmp( command, "put:", 4 ) == 0, command );
		lock_stream( stream, capacity );
		put_and_unlock( command + 4 );
	}
}

int main( int argc, char **argv )
{
	for ( int i = 3; i < argc; i++ )
		run( argv[1], atoi( argv[2] ), argv[i] );

	puts( "done" );
	fflush( stdout );
	while ( getchar() != EOF )
		continue;
	return 0;
}

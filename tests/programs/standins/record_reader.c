// Reads a record as a game would that was compiled long ago: at fixed offsets. It includes nothing of the library.
//
//	record_reader KIND < bytes
//
// KIND is a callback's id, or the name of another record. The output is "name=value" for each field, on one line. The
// program fails if the kind is unknown or the input has another size.

#include <inttypes.h>
#include <stdio.h>
#include <string.h>

enum FieldType
{
	U8,
	U16,
	I32,
	U32,
	U64,
	TEXT,
};

struct Field
{
	const char *name;
	int offset;
	enum FieldType type;
};

struct Record
{
	const char *kind;
	size_t size;
	struct Field fields[24];
};

static const struct Record records[] = {
	{ "504", 20, { { "lobby", 0, U64 }, { "flags", 8, U32 }, { "locked", 12, U8 }, { "response", 16, I32 } } },
	{ "505", 20, { { "lobby", 0, U64 }, { "user", 8, U64 }, { "success", 16, U8 } } },
	{ "506", 28, { { "lobby", 0, U64 }, { "user", 8, U64 }, { "by", 16, U64 }, { "change", 24, U32 } } },
	{ "507", 24, { { "lobby", 0, U64 }, { "user", 8, U64 }, { "type", 16, U8 }, { "chat", 20, I32 } } },
	{ "509", 24, { { "lobby", 0, U64 }, { "server", 8, U64 }, { "ip", 16, U32 }, { "port", 20, U16 } } },
	{ "510", 4, { { "count", 0, U32 } } },
	{ "513", 12, { { "result", 0, I32 }, { "lobby", 4, U64 } } },
	{ "514", 24, { { "user", 0, U64 }, { "lobby", 8, U64 }, { "index", 16, I32 }, { "count", 20, I32 } } },
	{ "1101", 20, { { "game", 0, U64 }, { "result", 8, I32 }, { "user", 12, U64 } } },
	{ "1102", 12, { { "game", 0, U64 }, { "result", 8, I32 } } },
	{ "1103", 148,
		{ { "game", 0, U64 }, { "group", 8, U8 }, { "name", 9, TEXT }, { "progress", 140, U32 }, { "max", 144, U32 } } },
	{ "1104", 12, { { "leaderboard", 0, U64 }, { "found", 8, U8 } } },
	{ "1105", 20, { { "leaderboard", 0, U64 }, { "entries", 8, U64 }, { "count", 16, I32 } } },
	{ "1106", 28,
		{ { "success", 0, U8 }, { "leaderboard", 4, U64 }, { "score", 12, I32 }, { "changed", 16, U8 }, { "rank", 20, I32 },
			{ "previous", 24, I32 } } },
	{ "1107", 8, { { "success", 0, U8 }, { "players", 4, I32 } } },
	{ "1108", 8, { { "user", 0, U64 } } },
	{ "1109", 144, { { "game", 0, U64 }, { "name", 8, TEXT }, { "achieved", 136, U8 }, { "image", 140, I32 } } },
	{ "1110", 12, { { "game", 0, U64 }, { "result", 8, I32 } } },
	{ "1111", 12, { { "result", 0, I32 }, { "leaderboard", 4, U64 } } },
	{ "1112", 12, { { "game", 0, U64 }, { "result", 8, I32 } } },
	{ "1800", 12, { { "result", 0, I32 }, { "user", 4, U64 } } },
	{ "1801", 12, { { "result", 0, I32 }, { "user", 4, U64 } } },
	{ "leaderboard-entry", 28,
		{ { "user", 0, U64 }, { "rank", 8, I32 }, { "score", 12, I32 }, { "details", 16, I32 }, { "ugc", 20, U64 } } },
	{ "server-item", 372,
		{ { "port", 0, U16 }, { "query", 2, U16 }, { "ip", 4, U32 }, { "ping", 8, I32 }, { "replied", 12, U8 },
			{ "unanswered", 13, U8 }, { "dir", 14, TEXT }, { "map", 46, TEXT }, { "game", 78, TEXT }, { "app", 144, U32 },
			{ "players", 148, I32 }, { "limit", 152, I32 }, { "bots", 156, I32 }, { "password", 160, U8 }, { "secure", 161, U8 },
			{ "played", 164, U32 }, { "version", 168, I32 }, { "name", 172, TEXT }, { "tags", 236, TEXT }, { "id", 364, U64 } } },
};

static void PrintValue( enum FieldType type, const unsigned char *bytes )
{
	static const int sizes[] = { [U8] = 1, [U16] = 2, [I32] = 4, [U32] = 4, [U64] = 8, [TEXT] = 0 };
	uint64_t value = 0;
	for ( int i = 0; i < sizes[type]; i++ )
		value |= (uint64_t)bytes[i] << 8 * i;

	if ( type == TEXT )
		printf( "%s", (const char *)bytes );
	else if ( type == I32 )
		printf( "%" PRId32, (int32_t)value );
	else
		printf( "%" PRIu64, value );
}

int main( int argc, char **argv )
{
	static unsigned char bytes[1024];
	const size_t size = fread( bytes, 1, sizeof( bytes ) - 1, stdin );
	for ( size_t i = 0; argc == 2 && i < sizeof( records ) / sizeof( records[0] ); i++ )
	{
		if ( strcmp( records[i].kind, argv[1] ) != 0 || records[i].size != size )
			continue;
		for ( const struct Field *field = records[i].fields; field->name; field++ )
		{
			printf( "%s%s=", field == records[i].fields ? "" : " ", field->name );
			PrintValue( field->type, bytes + field->offset );
		}
		return 0;
	}
	fprintf( stderr, "no such record of %zu bytes\n", size );
	return 1;
}

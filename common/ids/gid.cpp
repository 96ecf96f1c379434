#include "common/ids/gid.h"

#include "core0/dbg.h"
#include "core0/plattime.h"
#include "public/temptextbuffer.h"

#include <stdio.h>

namespace
{
struct GIDField_t
{
	const char *m_pchName;
	int m_iFirstBit;
	uint64 m_ulMax;

	uint32 Get( GID_t gid ) const { return gid >> m_iFirstBit & m_ulMax; }

	void Set( GID_t *pGID, uint64 ulValue ) const
	{
		AssertMsg( ulValue <= m_ulMax, "GID %s out of range", m_pchName );
		*pGID = ( *pGID & ~( m_ulMax << m_iFirstBit ) ) | ( ulValue & m_ulMax ) << m_iFirstBit;
	}
};

constexpr GIDField_t k_fieldBoxID = { "BoxID", 54, 0x3FF };
constexpr GIDField_t k_fieldProcessID = { "ProcessID", 50, 0xF };
constexpr GIDField_t k_fieldStartTime = { "StartTime", 20, 0x3FFFFFFF };
constexpr GIDField_t k_fieldSequentialCount = { "SequentialCount", 0, 0xFFFFF };

constexpr time_t k_timeGIDEpoch = 1104566400;  // 2005-01-01 08:00:00 UTC

constinit GID_t s_gidNext = k_GIDNil;
}  // namespace

void InitGIDSystem( uint32 unBoxID )
{
	AssertMsg( unBoxID <= k_fieldBoxID.m_ulMax, "GID Box ID overflow" );

	time_t timeNow = Plat_time();
	s_gidNext = 0;
	SetGIDBoxID( &s_gidNext, unBoxID );
	SetGIDStartTime( &s_gidNext, timeNow > k_timeGIDEpoch ? timeNow - k_timeGIDEpoch : 0 );
}

GID_t GenerateGID()
{
	AssertMsg( s_gidNext != k_GIDNil, "GID System not inited" );
	return s_gidNext++;
}

const char *RenderGID( const GID_t *pGID )
{
	if ( *pGID == k_GIDNil )
		return "*";
	return FormatTempText( "%.3X_%.1X_%.8X_%.5X", GetGIDBoxID( pGID ), GetGIDProcessID( pGID ), GetGIDStartTime( pGID ),
		GetGIDSequentialCount( pGID ) );
}

GID_t GIDFromString( const char *pchText )
{
	uint32 unBoxID, unProcessID, unStartTime, unCount;
	if ( !pchText || sscanf( pchText, "%X_%X_%X_%X\n", &unBoxID, &unProcessID, &unStartTime, &unCount ) != 4 )
		return k_GIDNil;

	GID_t gid = 0;
	SetGIDBoxID( &gid, unBoxID );
	SetGIDProcessID( &gid, unProcessID );
	SetGIDStartTime( &gid, unStartTime );
	SetGIDSequentialCount( &gid, unCount );
	return gid;
}

uint32 GetGIDBoxID( const GID_t *pGID )
{
	return k_fieldBoxID.Get( *pGID );
}

void SetGIDBoxID( GID_t *pGID, uint64 ulValue )
{
	k_fieldBoxID.Set( pGID, ulValue );
}

uint32 GetGIDProcessID( const GID_t *pGID )
{
	return k_fieldProcessID.Get( *pGID );
}

void SetGIDProcessID( GID_t *pGID, uint64 ulValue )
{
	k_fieldProcessID.Set( pGID, ulValue );
}

uint32 GetGIDStartTime( const GID_t *pGID )
{
	return k_fieldStartTime.Get( *pGID );
}

void SetGIDStartTime( GID_t *pGID, uint64 ulValue )
{
	k_fieldStartTime.Set( pGID, ulValue );
}

uint32 GetGIDSequentialCount( const GID_t *pGID )
{
	return k_fieldSequentialCount.Get( *pGID );
}

void SetGIDSequentialCount( GID_t *pGID, uint64 ulValue )
{
	k_fieldSequentialCount.Set( pGID, ulValue );
}

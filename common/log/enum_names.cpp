#include "common/log/enum_names.h"

#include "core0/dbg.h"
#include "core0/strtools.h"
#include "core1/netadr.h"
#include "public/temptextbuffer.h"

#include <algorithm>
#include <span>

namespace
{
struct EnumRow_t
{
	int32 m_nValue;
	const char *m_pchName;
};

using EnumRows_t = std::span< const EnumRow_t >;

constexpr const char *k_pchUnknown = "Unknown";

// clang-format off
#define ON_BEGIN( EType ) constexpr EnumRow_t k_rgRowsOf##EType[] = {
#define ON_TEXT( eName, pchText ) { eName, pchText },
#define ON_END };
// clang-format on
#include "public/enums/all.inc"

const EnumRow_t *FindRow( EnumRows_t rows, int32 nValue )
{
	auto itRow = std::ranges::find( rows, nValue, &EnumRow_t::m_nValue );
	return itRow == rows.end() ? NULL : &*itRow;
}

const char *NameFromValue( EnumRows_t rows, int32 nValue, const char *pchType )
{
	const EnumRow_t *pRow = FindRow( rows, nValue );
	AssertMsg( pRow, "Missing String for %s (%d)", pchType, nValue );
	return pRow ? pRow->m_pchName : k_pchUnknown;
}

int32 ValueFromName( EnumRows_t rows, const char *pchName, int32 nDefault )
{
	for ( const EnumRow_t &row : rows )
	{
		if ( pchName && Q_stricmp( pchName, row.m_pchName ) == 0 )
			return row.m_nValue;
	}
	return nDefault;
}
}  // namespace

// clang-format off
#define ON_BEGIN( EType ) \
	const char *PchNameFrom##EType( EType eValue ) { return NameFromValue( k_rgRowsOf##EType, eValue, #EType ); }
#define ON_PARSER( EType, eDefault ) \
	EType EType##FromName( const char *pchName ) { return EType( ValueFromName( k_rgRowsOf##EType, pchName, eDefault ) ); }
#define ON_CHECK( EType ) \
	bool BIsValid##EType( EType eValue ) { return FindRow( k_rgRowsOf##EType, eValue ) != NULL; }
// clang-format on
#include "public/enums/all.inc"

const char *PchNameFromUnlistedEnum( int32 )
{
	return k_pchUnknown;
}

bool BIsValidUnlistedEnum( int32 )
{
	return false;
}

const char *PchNameFromBool( bool bValue )
{
	return bValue ? "true" : "false";
}

const char *PchNameFromIP( uint32 unIP )
{
	char *pchText = GetTempTextBuffer();
	netadr_t( unIP, 0 ).ToString( pchText, GetTempTextBufferSize(), true );
	return pchText;
}

constexpr uint32 k_iMergedIndex = 7;
constexpr uint32 k_cIndexesUnmerged = 24;

int32 RemapIndexSkippingSeven( uint32 unIndex )
{
	if ( unIndex >= k_cIndexesUnmerged - 1 )
		return -1;
	return unIndex < k_iMergedIndex ? unIndex : unIndex + 1;
}

int32 RemapIndexMergingSeven( uint32 unIndex )
{
	if ( unIndex >= k_cIndexesUnmerged )
		return -1;
	return unIndex < k_iMergedIndex ? unIndex : unIndex - 1;
}

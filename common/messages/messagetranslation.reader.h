#pragma once

// How the conversions read an old body. Most are no more than a table that says, row by row, where a field of the
// new body is found:
//
//	BConvert< MsgClientMMSJoinLobby_Deprecated_t >( pPacket, msgOut,
//		{ U32( 0, "app_id" ), U64( 4, "tavok_id_lobby" ), Text( "persona_name" ) } );
//
// Lists, and fields that depend on others, are read by a function that follows the table.

#include "common/messages/messagetranslation.h"
#include "common/messages/msgbase.h"

#include <initializer_list>
#include <optional>

namespace MessageTranslation
{
// A body that only a table looks into.
template < uint32 cub >
struct Body_t
{
	uint8 m_rgub[cub];
};

// Limits of texts, with their terminators.
constexpr uint32 k_cubAnyText = UINT32_MAX;
constexpr uint32 k_cubAccountNameMax = 644;

struct Field_t
{
	enum ESource
	{
		k_EConstant,
		k_ENumber,
		k_EBytes,
		k_EChars,
		k_EBlob,
		k_ERest,
		k_EText,
		k_ETextIfWhole,
		k_ETextIfAny,
	};

	ESource m_eSource;
	const char *m_pchName;  // in the schema
	uint32 m_iOffset = 0;
	uint32 m_cub = 0;
	uint32 m_unConstant = 0;
};
using Fields_t = std::initializer_list< Field_t >;

// clang-format off

// From the fixed body, by offset. A number takes the type of its field; characters end at the first NUL, if any.
constexpr Field_t U8( uint32 i, const char *pchName )                { return { Field_t::k_ENumber, pchName, i, 1 }; }
constexpr Field_t U16( uint32 i, const char *pchName )               { return { Field_t::k_ENumber, pchName, i, 2 }; }
constexpr Field_t U32( uint32 i, const char *pchName )               { return { Field_t::k_ENumber, pchName, i, 4 }; }
constexpr Field_t U64( uint32 i, const char *pchName )               { return { Field_t::k_ENumber, pchName, i, 8 }; }
constexpr Field_t Bytes( uint32 i, uint32 cub, const char *pchName ) { return { Field_t::k_EBytes, pchName, i, cub }; }
constexpr Field_t Chars( uint32 i, uint32 cub, const char *pchName ) { return { Field_t::k_EChars, pchName, i, cub }; }

// From the variable data, in the order of the rows. A blob's length stands in the fixed body, and is cut to what is there.
constexpr Field_t Blob( uint32 iLength, const char *pchName ) { return { Field_t::k_EBlob, pchName, iLength }; }
constexpr Field_t Rest( const char *pchName )                 { return { Field_t::k_ERest, pchName }; }

// A text that does not end within cub bytes gives an empty field, or none. The third may be left out by the sender.
constexpr Field_t Text( const char *pchName, uint32 cub = k_cubAnyText )      { return { Field_t::k_EText, pchName, 0, cub }; }
constexpr Field_t TextIfWhole( const char *pchName, uint32 cub = k_cubAnyText ) { return { Field_t::k_ETextIfWhole, pchName, 0, cub }; }
constexpr Field_t TextIfAny( const char *pchName, uint32 cub = k_cubAnyText ) { return { Field_t::k_ETextIfAny, pchName, 0, cub }; }

// For a field that the old body did not have.
constexpr Field_t Constant( uint32 unValue, const char *pchName ) { return { Field_t::k_EConstant, pchName, 0, 0, unValue }; }

// clang-format on

using MsgOut_t = __MsgProtoBufInternal::CProtoBufMsgBase;

// True when the packet needs no translation, and is now the message's.
bool BBindIfProtoBuf( IMsgNetPacket *pPacket, MsgOut_t &msgOut );

// The new header from the old.
void TranslateHeader( const CMsgBase_t< ExtendedClientMsgHdr_t > &msgIn, MsgOut_t &msgOut );

// A view of a struct packet. A read that does not fit moves nothing, and the first such read dumps the packet.
class CDeprecatedMsg : public CMsgBase_t< ExtendedClientMsgHdr_t >
{
public:
	// Translates the header.
	CDeprecatedMsg( IMsgNetPacket *pPacket, uint32 cubStruct, MsgOut_t &msgOut );

	void CopyFields( google::protobuf::Message &body, Fields_t fields );

	// From the fixed body.
	template < std::integral U >
	U NumberAt( uint32 iOffset ) const
	{
		return NumberAt( iOffset, sizeof( U ) );
	}
	std::string CharsAt( uint32 iOffset, uint32 cub ) const;

	uint32 CubLeft() const { return std::max( CubReadRemaining(), 0 ); }

	// Stops at the first value that does not fit.
	template < std::integral... U >
	bool BRead( U *...pValues )
	{
		return ( BReadBytes( pValues, sizeof( U ) ) && ... );
	}
	template < std::integral U >
	U ReadOrZero()
	{
		U value = 0;
		BRead( &value );
		return value;
	}

	// For a value that the sender may leave out: no dump.
	template < std::integral U >
	std::optional< U > ReadIfThere()
	{
		return CubLeft() >= sizeof( U ) ? std::optional( ReadOrZero< U >() ) : std::nullopt;
	}

	std::string ReadAtMost( uint32 cub );
	std::optional< std::string > ReadText( uint32 cubMax = k_cubAnyText );  // the limit counts the terminator

	// For a list that is filled up with empty elements when the packet holds fewer than it announces.
	template < class FnReadElement >
	void ReadPaddedList( int64 cElements, FnReadElement fnReadElement )
	{
		for ( int cMissing = 0; cElements > 0 && cMissing < k_cMissingElementsMax; cElements-- )
		{
			const uint32 cubBefore = CubLeft();
			fnReadElement();
			if ( CubLeft() == cubBefore )
				cMissing++;
		}
	}

private:
	static constexpr int k_cMissingElementsMax = 1024;

	uint64 NumberAt( uint32 iOffset, uint32 cub ) const;
	bool BReadBytes( void *pvDest, uint32 cub );
	std::optional< std::string > ReadStringField( const Field_t &field );
	void DumpOnce();

	bool m_bDumped = false;
};

// The whole conversion of the old body S. eMsgOut is given where the id has changed too.
template < class S, EMsg eMsgOut = k_EMsgInvalid, class T >
bool BConvert(
	IMsgNetPacket *pPacket, CProtoBufMsg< T > &msgOut, Fields_t fields, void ( *pfnReadRest )( CDeprecatedMsg &, T & ) = NULL )
{
	if ( BBindIfProtoBuf( pPacket, msgOut ) )
		return true;

	CDeprecatedMsg msg( pPacket, sizeof( S ), msgOut );
	if ( eMsgOut != k_EMsgInvalid )
		msgOut.SetEMsg( eMsgOut );
	msg.CopyFields( msgOut.Body(), fields );
	if ( pfnReadRest )
		pfnReadRest( msg, msgOut.Body() );
	return true;
}
}  // namespace MessageTranslation

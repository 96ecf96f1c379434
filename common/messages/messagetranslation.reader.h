#pragma once

// Shared code of the conversions. Most conversions are only a table: each row tells where the value of a protobuf field is
// in the old message:
//
//	BConvert< MsgClientMMSJoinLobby_Deprecated_t >( pPacket, msgOut,
//		{ U32( 0, "app_id" ), U64( 4, "tavok_id_lobby" ), Text( "persona_name" ) } );
//
// For lists and optional fields, pass a function too. It runs after the table.

#include "common/messages/messagetranslation.h"
#include "common/messages/msgbase.h"

#include <initializer_list>
#include <optional>

namespace MessageTranslation
{
// A body of the given size, without named members.
template < uint32 cub >
struct Body_t
{
	uint8 m_rgub[cub];
};

// Maximum sizes of texts, with their terminators.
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
	const char *m_pchName;  // of the protobuf field
	uint32 m_iOffset = 0;
	uint32 m_cub = 0;
	uint32 m_unConstant = 0;
};
using Fields_t = std::initializer_list< Field_t >;

// clang-format off

// Values in the fixed body, by offset. Numbers are converted to the type of the field. Chars end at the first NUL.
constexpr Field_t U8( uint32 i, const char *pchName )                { return { Field_t::k_ENumber, pchName, i, 1 }; }
constexpr Field_t U16( uint32 i, const char *pchName )               { return { Field_t::k_ENumber, pchName, i, 2 }; }
constexpr Field_t U32( uint32 i, const char *pchName )               { return { Field_t::k_ENumber, pchName, i, 4 }; }
constexpr Field_t U64( uint32 i, const char *pchName )               { return { Field_t::k_ENumber, pchName, i, 8 }; }
constexpr Field_t Bytes( uint32 i, uint32 cub, const char *pchName ) { return { Field_t::k_EBytes, pchName, i, cub }; }
constexpr Field_t Chars( uint32 i, uint32 cub, const char *pchName ) { return { Field_t::k_EChars, pchName, i, cub }; }

// Values in the variable data, in the order of the rows. iLength is the offset of the blob's length in the fixed body. A
// blob is cut to the bytes that are there; Rest takes all of them.
constexpr Field_t Blob( uint32 iLength, const char *pchName ) { return { Field_t::k_EBlob, pchName, iLength }; }
constexpr Field_t Rest( const char *pchName )                 { return { Field_t::k_ERest, pchName }; }

// cub is the maximum size with the terminator. For a longer or unterminated text, Text sets an empty field, and the other
// two do not set the field. TextIfAny also accepts that the packet ends before the text.
constexpr Field_t Text( const char *pchName, uint32 cub = k_cubAnyText )      { return { Field_t::k_EText, pchName, 0, cub }; }
constexpr Field_t TextIfWhole( const char *pchName, uint32 cub = k_cubAnyText ) { return { Field_t::k_ETextIfWhole, pchName, 0, cub }; }
constexpr Field_t TextIfAny( const char *pchName, uint32 cub = k_cubAnyText ) { return { Field_t::k_ETextIfAny, pchName, 0, cub }; }

// For a field that the old message did not have.
constexpr Field_t Constant( uint32 unValue, const char *pchName ) { return { Field_t::k_EConstant, pchName, 0, 0, unValue }; }

// clang-format on

using MsgOut_t = __MsgProtoBufInternal::CProtoBufMsgBase;

// If the packet is a protobuf packet, passes it to msgOut.InitFromPacket and returns true.
bool BBindIfProtoBuf( IMsgNetPacket *pPacket, MsgOut_t &msgOut );

// Sets the header of the protobuf message from that of the struct message.
void TranslateHeader( const CMsgBase_t< ExtendedClientMsgHdr_t > &msgIn, MsgOut_t &msgOut );

// A view of a struct packet. A read past the end fails without moving the read position; the first one also calls DumpMsg.
class CDeprecatedMsg : public CMsgBase_t< ExtendedClientMsgHdr_t >
{
public:
	// Also calls TranslateHeader.
	CDeprecatedMsg( IMsgNetPacket *pPacket, uint32 cubStruct, MsgOut_t &msgOut );

	void CopyFields( google::protobuf::Message &body, Fields_t fields );

	// Read the fixed body.
	template < std::integral U >
	U NumberAt( uint32 iOffset ) const
	{
		return NumberAt( iOffset, sizeof( U ) );
	}
	std::string CharsAt( uint32 iOffset, uint32 cub ) const;

	uint32 CubLeft() const { return std::max( CubReadRemaining(), 0 ); }

	// Reads several values. Returns false at the first one that is not there.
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

	// For an optional value. Does not dump the message if it is missing.
	template < std::integral U >
	std::optional< U > ReadIfThere()
	{
		return CubLeft() >= sizeof( U ) ? std::optional( ReadOrZero< U >() ) : std::nullopt;
	}

	std::string ReadAtMost( uint32 cub );
	std::optional< std::string > ReadText( uint32 cubMax = k_cubAnyText );  // cubMax includes the terminator

	// Calls the function for each of cElements elements, even when the packet has ended, but then at most 1,024 times.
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

// Converts a packet with the old body S. Pass eMsgOut if the message id has changed too.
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

#include "common/messages/messagetranslation.reader.h"

#include <google/protobuf/descriptor.h>
#include <google/protobuf/message.h>

using google::protobuf::FieldDescriptor;
using google::protobuf::Message;

namespace MessageTranslation
{
static void SetNumber( Message &body, const FieldDescriptor *pField, uint64 ulValue )
{
	const google::protobuf::Reflection *pReflection = body.GetReflection();
	switch ( pField->cpp_type() )
	{
	case FieldDescriptor::CPPTYPE_BOOL:
		return pReflection->SetBool( &body, pField, ulValue != 0 );
	case FieldDescriptor::CPPTYPE_INT32:
		return pReflection->SetInt32( &body, pField, ulValue );
	case FieldDescriptor::CPPTYPE_UINT32:
		return pReflection->SetUInt32( &body, pField, ulValue );
	default:
		return pReflection->SetUInt64( &body, pField, ulValue );
	}
}

bool BBindIfProtoBuf( IMsgNetPacket *pPacket, MsgOut_t &msgOut )
{
	if ( pPacket->GetEMsgFormatType() != k_EMsgFormatTypeProtocolBuffer )
		return false;
	msgOut.InitFromPacket( pPacket );
	return true;
}

void TranslateHeader( const CMsgBase_t< ExtendedClientMsgHdr_t > &msgIn, MsgOut_t &msgOut )
{
	msgOut.SetHConnection( msgIn.GetHConnection() );
	msgOut.SetEMsg( msgIn.GetEMsg() );
	msgOut.SetTavokID( msgIn.Hdr().m_tavokId );
	msgOut.SetSessionID( msgIn.Hdr().m_nSessionId );
	msgOut.SetSourceJobID( msgIn.Hdr().m_jobIdSource );
	msgOut.SetTargetJobID( msgIn.Hdr().m_jobIdTarget );
}

CDeprecatedMsg::CDeprecatedMsg( IMsgNetPacket *pPacket, uint32 cubStruct, MsgOut_t &msgOut )
	: CMsgBase_t( cubStruct, pPacket->PubData(), pPacket->CubData(), pPacket->GetHConnection() )
{
	TranslateHeader( *this, msgOut );
}

void CDeprecatedMsg::CopyFields( Message &body, Fields_t fields )
{
	for ( const Field_t &field : fields )
	{
		const FieldDescriptor *pField = body.GetDescriptor()->FindFieldByName( field.m_pchName );
		if ( field.m_eSource == Field_t::k_EConstant )
			SetNumber( body, pField, field.m_unConstant );
		else if ( field.m_eSource == Field_t::k_ENumber )
			SetNumber( body, pField, NumberAt( field.m_iOffset, field.m_cub ) );
		else if ( std::optional< std::string > str = ReadStringField( field ) )
			body.GetReflection()->SetString( &body, pField, std::move( *str ) );
	}
}

std::optional< std::string > CDeprecatedMsg::ReadStringField( const Field_t &field )
{
	switch ( field.m_eSource )
	{
	case Field_t::k_EBytes:
		return std::string( m_pubBody + field.m_iOffset, m_pubBody + field.m_iOffset + field.m_cub );
	case Field_t::k_EChars:
		return CharsAt( field.m_iOffset, field.m_cub );
	case Field_t::k_EBlob:
		return ReadAtMost( NumberAt< uint32 >( field.m_iOffset ) );
	case Field_t::k_ERest:
		return ReadAtMost( CubLeft() );
	case Field_t::k_EText:
		return ReadText( field.m_cub ).value_or( "" );
	case Field_t::k_ETextIfAny:
		return CubLeft() > 0 ? ReadText( field.m_cub ) : std::nullopt;
	default:
		return ReadText( field.m_cub );
	}
}

uint64 CDeprecatedMsg::NumberAt( uint32 iOffset, uint32 cub ) const
{
	uint64 ulValue = 0;
	memcpy( &ulValue, m_pubBody + iOffset, cub );
	return ulValue;
}

std::string CDeprecatedMsg::CharsAt( uint32 iOffset, uint32 cub ) const
{
	const char *pchText = reinterpret_cast< const char * >( m_pubBody + iOffset );
	return std::string( pchText, strnlen( pchText, cub ) );
}

bool CDeprecatedMsg::BReadBytes( void *pvDest, uint32 cub )
{
	if ( cub <= CubLeft() )
		return BReadVarData( pvDest, cub );
	DumpOnce();
	return false;
}

std::string CDeprecatedMsg::ReadAtMost( uint32 cub )
{
	std::string str( std::min( cub, CubLeft() ), '\0' );
	if ( !str.empty() )
		BReadVarData( str.data(), str.size() );
	return str;
}

std::optional< std::string > CDeprecatedMsg::ReadText( uint32 cubMax )
{
	const uint32 cubSearched = std::min( cubMax, CubLeft() );
	const uint32 cchText = strnlen( reinterpret_cast< const char * >( PubReadPos() ), cubSearched );
	if ( cchText == cubSearched )
	{
		DumpOnce();
		return std::nullopt;
	}

	std::string str = ReadAtMost( cchText );
	BSkipVarData( 1 );
	return str;
}

void CDeprecatedMsg::DumpOnce()
{
	if ( !std::exchange( m_bDumped, true ) )
		DumpMsg();
}
}  // namespace MessageTranslation

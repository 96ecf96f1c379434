#include "clientdll/gameserver/tavokvariant.h"

#include "common/messages/msgbase.h"

#include <bit>

#define AssertType( eExpected ) AssertMsg( m_eType == eExpected, "Expected " #eExpected ", got %d", m_eType )

CTavokVariant::CTavokVariant( float flValue ) : m_eType( k_ETavokVariant_Float ), m_llBits( std::bit_cast< int32 >( flValue ) ) {}

int32 CTavokVariant::GetInteger() const
{
	AssertType( k_ETavokVariant_Integer );
	return int32( m_llBits );
}

float CTavokVariant::GetFloat() const
{
	AssertType( k_ETavokVariant_Float );
	return std::bit_cast< float >( int32( m_llBits ) );
}

const char *CTavokVariant::GetString() const
{
	AssertType( k_ETavokVariant_String );
	return m_strValue;
}

int64 CTavokVariant::GetInteger64() const
{
	AssertType( k_ETavokVariant_Integer64 );
	return m_llBits;
}

void AddVariantData( CMsgBase &msg, const CTavokVariant &variant )
{
	msg.AddUintData( uint8( variant.GetType() ) );
	switch ( variant.GetType() )
	{
	case k_ETavokVariant_Invalid:
		return;
	case k_ETavokVariant_Integer:
		return msg.AddUintData( variant.GetInteger() );
	case k_ETavokVariant_Float:
		return msg.AddUintData( std::bit_cast< uint32 >( variant.GetFloat() ) );
	case k_ETavokVariant_String:
		return msg.AddStrData( variant.GetString() );
	case k_ETavokVariant_Integer64:
		return msg.AddUintData( variant.GetInteger64() );
	}
	AssertMsg( false, "Corrupt CTavokVariant: type %d", variant.GetType() );
}

void AddAttributeList( CMsgBase &msg, const AttributeDict_t &dictAttributes )
{
	for ( int i : dictAttributes.Slots() )
	{
		msg.AddStrData( dictAttributes.Key( i ) );
		AddVariantData( msg, dictAttributes.Element( i ) );
	}
}

#pragma once

// The attributes of game stats, and their form in messages. A list is its attributes one after the other:
//
//	name, NUL, the type as one byte, the value (little-endian; a string with its NUL)

#include "public/core1/utlmap.h"
#include "public/core1/utlstring.h"

class CMsgBase;

enum ETavokVariant : int32
{
	k_ETavokVariant_Invalid = 0,
	k_ETavokVariant_Integer = 1,
	k_ETavokVariant_Float = 2,
	k_ETavokVariant_String = 3,
	k_ETavokVariant_Integer64 = 4,
};

// One value of one of those types. It owns its string.
class CTavokVariant
{
public:
	CTavokVariant() = default;
	explicit CTavokVariant( int32 nValue ) : m_eType( k_ETavokVariant_Integer ), m_llBits( nValue ) {}
	explicit CTavokVariant( float flValue );
	explicit CTavokVariant( const char *pchValue ) : m_eType( k_ETavokVariant_String ), m_strValue( pchValue ) {}
	explicit CTavokVariant( int64 llValue ) : m_eType( k_ETavokVariant_Integer64 ), m_llBits( llValue ) {}

	ETavokVariant GetType() const { return m_eType; }

	// Each asserts if the variant has another type.
	int32 GetInteger() const;
	float GetFloat() const;
	const char *GetString() const;
	int64 GetInteger64() const;

	void Validate( CValidator &validator, const char *pchName ) { m_strValue.Validate( validator, pchName ); }

private:
	ETavokVariant m_eType = k_ETavokVariant_Invalid;
	int64 m_llBits = 0;  // of a number of any type
	CUtlString m_strValue;
};

// Names match without case and keep their first spelling. Nothing is ever removed, so the order of storage is the order in
// which the names were first set.
using AttributeDict_t = CUtlMap< CUtlString, CTavokVariant, int, CCaselessLess >;

// These append to a message's variable data.
void AddVariantData( CMsgBase &msg, const CTavokVariant &variant );
void AddAttributeList( CMsgBase &msg, const AttributeDict_t &dictAttributes );

// Hex, base32 and Base64 use the same code: a symbol of the alphabet holds 4, 5 or 6 bits of the data. The functions calculate
// the length of the result before they write anything.

#include "common/crypto/crypto.internal.h"

#include "common/simplebitstring.h"
#include "core0/strtools.h"

#include <algorithm>
#include <string_view>

using CAlphabet = CCrypto::CAlphabet;

namespace
{
constexpr int k_cBitsPerHexSymbol = 4;
constexpr int k_cBitsPerBase32Symbol = 5;
constexpr int k_cBitsPerBase64Symbol = 6;

// Base64 turns groups of three bytes into four symbols.
constexpr uint32 k_cubGroup = 3;
constexpr uint32 k_cchGroup = 4;
constexpr uint32 k_cGroupsPerLine = 18;
constexpr char k_chBase64Padding = '=';

const CAlphabet &HexAlphabet()
{
	static const CAlphabet s_alphabet = [] {
		CAlphabet alphabet( "0123456789ABCDEF", k_cBitsPerHexSymbol );
		for ( char chDigit = 'A'; chDigit <= 'F'; chDigit++ )
			alphabet.AddAlias( Q_tolower( chDigit ), chDigit );
		return alphabet;
	}();
	return s_alphabet;
}

const CAlphabet &Base64Alphabet()
{
	static const CAlphabet s_alphabet(
		"ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/", k_cBitsPerBase64Symbol );
	return s_alphabet;
}

uint64 DivideRoundingUp( uint64 ulValue, uint32 unDivisor )
{
	return ( ulValue + unDivisor - 1 ) / unDivisor;
}

// Pads the last symbol with zero bits. Returns the end of the written text.
char *WriteSymbols( const CAlphabet &alphabet, const uint8 *pubData, uint32 cubData, char *pchOut )
{
	const int cBitsPerSymbol = alphabet.BitsPerSymbol();
	const uint32 unMask = ( 1 << cBitsPerSymbol ) - 1;

	uint32 unBits = 0;
	int cBits = 0;
	for ( uint32 i = 0; i < cubData; i++ )
	{
		unBits = ( unBits << 8 ) | pubData[i];
		for ( cBits += 8; cBits >= cBitsPerSymbol; cBits -= cBitsPerSymbol )
			*pchOut++ = alphabet.Symbol( ( unBits >> ( cBits - cBitsPerSymbol ) ) & unMask );
	}
	if ( cBits > 0 )
		*pchOut++ = alphabet.Symbol( ( unBits << ( cBitsPerSymbol - cBits ) ) & unMask );
	return pchOut;
}

uint32 CountSymbols( const CAlphabet &alphabet, std::string_view text )
{
	return std::ranges::count_if( text, [&]( char ch ) { return alphabet.Value( ch ) >= 0; } );
}

// The number of complete bytes in cSymbols symbols.
uint32 BytesInSymbols( const CAlphabet &alphabet, uint32 cSymbols )
{
	return uint64( cSymbols ) * alphabet.BitsPerSymbol() / 8;
}

// Decodes cubOut bytes. The text must hold at least that many. Skips characters that are not in the alphabet.
void ReadSymbols( const CAlphabet &alphabet, const char *pchText, uint8 *pubOut, uint32 cubOut )
{
	uint32 unBits = 0;
	int cBits = 0;
	for ( const uint8 *pubEnd = pubOut + cubOut; pubOut != pubEnd; pchText++ )
	{
		const int nValue = alphabet.Value( *pchText );
		if ( nValue < 0 )
			continue;

		unBits = ( unBits << alphabet.BitsPerSymbol() ) | nValue;
		cBits += alphabet.BitsPerSymbol();
		if ( cBits >= 8 )
		{
			cBits -= 8;
			*pubOut++ = unBits >> cBits;
		}
	}
}

// Checks the arguments, and makes the output an empty string in case the caller fails later.
bool BStartEncoding( const uint8 *pubData, uint32 cubData, char *pchEncodedData, uint32 cchEncodedData )
{
	Assert( pubData );
	Assert( cubData );
	AssertOrReturn( pchEncodedData, false );
	AssertOrReturn( cchEncodedData > 0, false );

	pchEncodedData[0] = '\0';
	return pubData || !cubData;
}

bool BEncode( const char *pchFunction, const CAlphabet &alphabet, const uint8 *pubData, uint32 cubData, char *pchEncodedData,
	uint32 cchEncodedData )
{
	CZProfAutoScope scope( pchFunction, TavokZProf::k_pchBudgetGroupEncryption );
	if ( !BStartEncoding( pubData, cubData, pchEncodedData, cchEncodedData ) || !alphabet.BIsValid() )
		return false;

	const uint64 cSymbols = DivideRoundingUp( uint64( cubData ) * 8, alphabet.BitsPerSymbol() );
	if ( cSymbols >= cchEncodedData )
	{
		ReportOutputTooSmall( pchFunction, "encoding", cSymbols, cchEncodedData );
		return false;
	}

	*WriteSymbols( alphabet, pubData, cubData, pchEncodedData ) = '\0';
	return true;
}

bool BDecode(
	const char *pchFunction, const CAlphabet &alphabet, const char *pchData, uint8 *pubDecodedData, uint32 *pcubDecodedData )
{
	CZProfAutoScope scope( pchFunction, TavokZProf::k_pchBudgetGroupEncryption );
	AssertOrReturn( pchData, false );
	AssertOrReturn( pubDecodedData, false );
	AssertOrReturn( pcubDecodedData, false );
	Assert( *pcubDecodedData );
	if ( !alphabet.BIsValid() )
		return false;

	const uint32 cubDecoded = BytesInSymbols( alphabet, CountSymbols( alphabet, pchData ) );
	if ( !BOutputFits( pchFunction, "decoding", cubDecoded, *pcubDecodedData ) )
		return false;

	ReadSymbols( alphabet, pchData, pubDecodedData, cubDecoded );
	*pcubDecodedData = cubDecoded;
	return true;
}

uint64 Base64Capacity( uint32 cubData, std::string_view lineBreak )
{
	const uint64 cGroups = DivideRoundingUp( cubData, k_cubGroup );
	const uint64 cLines = std::max< uint64 >( DivideRoundingUp( cGroups, k_cGroupsPerLine ), 1 );
	return cGroups * k_cchGroup + cLines * lineBreak.size() + 1;
}

// Writes complete groups up to pchLimit, and moves pchOut to the end of the written text. Returns false if not all groups fit.
bool BWriteBase64( const uint8 *pubData, uint32 cubData, std::string_view lineBreak, char *&pchOut, const char *pchLimit )
{
	const CAlphabet &alphabet = Base64Alphabet();
	auto BHasRoom = [&]( size_t cch ) { return static_cast< size_t >( pchLimit - pchOut ) >= cch; };
	auto BreakLine = [&] { pchOut = std::ranges::copy( lineBreak, pchOut ).out; };

	for ( uint32 iGroup = 0; cubData > 0; iGroup++ )
	{
		if ( !BHasRoom( lineBreak.size() + k_cchGroup ) )
			return false;
		if ( iGroup > 0 && iGroup % k_cGroupsPerLine == 0 )
			BreakLine();

		const uint32 cubGroup = std::min( cubData, k_cubGroup );
		std::fill_n( pchOut, k_cchGroup, k_chBase64Padding );
		WriteSymbols( alphabet, pubData, cubGroup, pchOut );
		pchOut += k_cchGroup;
		pubData += cubGroup;
		cubData -= cubGroup;
	}

	if ( !BHasRoom( lineBreak.size() ) )
		return false;
	BreakLine();
	return true;
}

// Counts the symbols up to the end of the data. Returns false at a character that may not be skipped.
bool BCountBase64Symbols( const char *pchData, uint32 cchData, bool bIgnoreInvalidCharacters, uint32 *pcSymbols )
{
	const CAlphabet &alphabet = Base64Alphabet();
	*pcSymbols = 0;
	for ( uint32 i = 0; i < cchData && pchData[i] != '\0' && pchData[i] != k_chBase64Padding; i++ )
	{
		if ( alphabet.Value( pchData[i] ) >= 0 )
			++*pcSymbols;
		else if ( !bIgnoreInvalidCharacters && !strchr( "\n\r \t", pchData[i] ) )
			return false;
	}
	return true;
}
}  // namespace

CAlphabet::CAlphabet( const char *pchSymbols, int cBitsPerSymbol ) : m_cBitsPerSymbol( cBitsPerSymbol )
{
	std::ranges::fill( m_rgnValues, -1 );

	const size_t cSymbols = pchSymbols ? strlen( pchSymbols ) : 0;
	m_bValid = cSymbols == 1u << cBitsPerSymbol && cSymbols <= sizeof( m_rgchSymbols );
	if ( !m_bValid )
		return;

	memcpy( m_rgchSymbols, pchSymbols, cSymbols );
	for ( size_t i = 0; i < cSymbols; i++ )
		m_rgnValues[static_cast< uint8 >( pchSymbols[i] )] = i;
}

CCrypto::CustomHexEncoder::CustomHexEncoder( const char *pchAlphabet ) : CAlphabet( pchAlphabet, k_cBitsPerHexSymbol )
{
	AssertMsg( BIsValid(), "CCrypto::CustomHexEncoder: Improper encoding table\n" );
}

CCrypto::CustomBase32Encoder::CustomBase32Encoder( const char *pchAlphabet ) : CAlphabet( pchAlphabet, k_cBitsPerBase32Symbol )
{
	AssertMsg( BIsValid(), "CCrypto::CustomBase32Encoder: Improper encoding table\n" );
}

bool CCrypto::HexEncode( const uint8 *pubData, uint32 cubData, char *pchEncodedData, uint32 cchEncodedData )
{
	ZPROF_SCOPE( "CCrypto::HexEncode", Encryption );
	if ( !BStartEncoding( pubData, cubData, pchEncodedData, cchEncodedData ) )
		return false;

	AssertAsOrReturn( cchEncodedData >= uint64( cubData ) * 2 + 1, "cchEncodedData >= ( cubData * 2 ) + 1", false );

	*WriteSymbols( HexAlphabet(), pubData, cubData, pchEncodedData ) = '\0';
	return true;
}

bool CCrypto::HexDecode( const char *pchData, uint8 *pubDecodedData, uint32 *pcubDecodedData )
{
	return BDecode( "CCrypto::HexDecode", HexAlphabet(), pchData, pubDecodedData, pcubDecodedData );
}

uint32 CCrypto::Base64EncodeMaxOutput( uint32 cubData, const char *pchLineBreak )
{
	return std::min< uint64 >( Base64Capacity( cubData, pchLineBreak ? pchLineBreak : "" ), UINT32_MAX );
}

bool CCrypto::Base64Encode(
	const uint8 *pubData, uint32 cubData, char *pchEncodedData, uint32 cchEncodedData, bool bInsertLineBreaks )
{
	const char *pchLineBreak = bInsertLineBreaks ? "\n" : "";
	const uint64 cchNeeded = Base64Capacity( cubData, pchLineBreak );
	if ( cchNeeded > cchEncodedData )
		ReportOutputTooSmall( "CCrypto::Base64Encode", "encoding", cchNeeded, cchEncodedData );

	return Base64Encode( pubData, cubData, pchEncodedData, &cchEncodedData, pchLineBreak );
}

bool CCrypto::Base64Encode(
	const uint8 *pubData, uint32 cubData, char *pchEncodedData, uint32 *pcchEncodedData, const char *pchLineBreak )
{
	ZPROF_SCOPE( "CCrypto::Base64Encode", Encryption );
	if ( !pchEncodedData )
	{
		AssertMsg( *pcchEncodedData == 0, "NULL output buffer with non-zero size passed to Base64Encode" );
		*pcchEncodedData = Base64EncodeMaxOutput( cubData, pchLineBreak );
		return true;
	}

	if ( *pcchEncodedData > 0 )
	{
		char *pchOut = pchEncodedData;
		const char *pchLastByte = pchEncodedData + *pcchEncodedData - 1;
		const bool bComplete = BWriteBase64( pubData, cubData, pchLineBreak ? pchLineBreak : "", pchOut, pchLastByte );
		*pchOut = '\0';
		if ( bComplete )
		{
			*pcchEncodedData = pchOut - pchEncodedData;
			return true;
		}
	}

	*pcchEncodedData = Base64EncodeMaxOutput( cubData, pchLineBreak );
	AssertMsg( false, "CCrypto::Base64Encode: insufficient output buffer (up to n*4/3+5 bytes required, plus linebreaks)" );
	return false;
}

bool CCrypto::Base64Decode(
	const char *pchData, uint32 cchData, uint8 *pubDecodedData, uint32 *pcubDecodedData, bool bIgnoreInvalidCharacters )
{
	ZPROF_SCOPE( "CCrypto::Base64Decode", Encryption );
	AssertMsg( pubDecodedData || *pcubDecodedData == 0, "NULL output buffer with non-zero size passed to Base64Decode" );

	// If there is an invalid character, decode only the complete groups before it.
	uint32 cSymbols;
	const bool bWellFormed = BCountBase64Symbols( pchData, cchData, bIgnoreInvalidCharacters, &cSymbols );
	const uint32 cubDecoded = BytesInSymbols( Base64Alphabet(), bWellFormed ? cSymbols : cSymbols - cSymbols % k_cchGroup );
	if ( !pubDecodedData )
	{
		*pcubDecodedData = cubDecoded;
		return bWellFormed;
	}

	const bool bFits = cubDecoded <= *pcubDecodedData;
	AssertMsg( bFits, "CCrypto::Base64Decode: insufficient output buffer (up to n*3/4+2 bytes required)" );
	*pcubDecodedData = std::min( cubDecoded, *pcubDecodedData );
	ReadSymbols( Base64Alphabet(), pchData, pubDecodedData, *pcubDecodedData );
	return bWellFormed && bFits;
}

bool CCrypto::Base64Decode( const char *pchData, uint8 *pubDecodedData, uint32 *pcubDecodedData, bool bIgnoreInvalidCharacters )
{
	return Base64Decode( pchData, UINT32_MAX, pubDecodedData, pcubDecodedData, bIgnoreInvalidCharacters );
}

bool CCrypto::CustomHexEncode(
	const CustomHexEncoder &encoder, const uint8 *pubData, uint32 cubData, char *pchEncodedData, uint32 cchEncodedData )
{
	return BEncode( "CCrypto::CustomHexEncode", encoder, pubData, cubData, pchEncodedData, cchEncodedData );
}

bool CCrypto::CustomHexDecode(
	const CustomHexEncoder &encoder, const char *pchData, uint8 *pubDecodedData, uint32 *pcubDecodedData )
{
	return BDecode( "CCrypto::CustomHexDecode", encoder, pchData, pubDecodedData, pcubDecodedData );
}

bool CCrypto::CustomBase32Encode(
	const CustomBase32Encoder &encoder, const uint8 *pubData, uint32 cubData, char *pchEncodedData, uint32 cchEncodedData )
{
	return BEncode( "CCrypto::CustomBase32Encode", encoder, pubData, cubData, pchEncodedData, cchEncodedData );
}

bool CCrypto::CustomBase32Decode(
	const CustomBase32Encoder &encoder, const char *pchData, uint8 *pubDecodedData, uint32 *pcubDecodedData )
{
	return BDecode( "CCrypto::CustomBase32Decode", encoder, pchData, pubDecodedData, pcubDecodedData );
}

bool CCrypto::CustomBase32Encode(
	const CustomBase32Encoder &encoder, const CSimpleBitString &bits, char *pchEncodedData, uint32 cchEncodedData )
{
	if ( cchEncodedData > 0 )
		pchEncodedData[0] = '\0';
	if ( !encoder.BIsValid() || DivideRoundingUp( bits.GetNumBits(), k_cBitsPerBase32Symbol ) >= cchEncodedData )
		return false;

	CSimpleBitStringIterator reader( bits );
	for ( uint32 cBitsLeft = bits.GetNumBits(); cBitsLeft > 0; )
	{
		const uint32 cBits = std::min< uint32 >( cBitsLeft, k_cBitsPerBase32Symbol );
		*pchEncodedData++ = encoder.Symbol( reader.GetNextBits32( cBits ) << ( k_cBitsPerBase32Symbol - cBits ) );
		cBitsLeft -= cBits;
	}
	*pchEncodedData = '\0';
	return true;
}

bool CCrypto::CustomBase32Decode( const CustomBase32Encoder &encoder, const char *pchData, CSimpleBitString &bits )
{
	if ( !encoder.BIsValid() )
		return false;

	for ( ; *pchData; pchData++ )
	{
		const int nValue = encoder.Value( *pchData );
		if ( nValue < 0 )
			return false;
		bits.AppendBits( nValue, k_cBitsPerBase32Symbol );
	}
	return true;
}

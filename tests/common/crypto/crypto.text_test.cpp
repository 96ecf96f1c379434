/*
 * Checks how CCrypto turns bytes into text and back: hex, Base64, and hex and Base32 with
 * alphabets given by the caller. The helpers run encoders through TextWithCapacity, which adds the
 * rules for terminated text, and decoders directly through OutputWithCapacity. Results are
 * compared with the basenc, base64 and base32 commands or with literals worked out by hand. Tests
 * of failures also read the captured messages, and take them step by step so that one step's
 * message cannot pass for another's.
 */
#include "common/crypto/crypto.h"
#include "common/simplebitstring.h"
#include "tests/common/crypto/crypto_output.h"
#include "tests/support/files.h"
#include "tests/support/matchers.h"
#include "tests/support/process.h"
#include "tests/support/spewcapture.h"

using testing::FieldsAre;
using testing::HasSubstr;

namespace
{
// The digits 0 to 14 are G to U. The digit 15 lies outside ASCII and is negative where char is
// signed, which puts the table lookup to the test.
const CCrypto::CustomHexEncoder k_letterHex( "GHIJKLMNOPQRSTU\xFE" );
// This is the standard alphabet, so results can be compared with the base32 command.
const CCrypto::CustomBase32Encoder k_base32( "ABCDEFGHIJKLMNOPQRSTUVWXYZ234567" );

// Runs func( pchOutput, cchOutput ). Whatever it answers, the text must end inside the buffer.
template < typename Func >
Output_t TextWithCapacity( uint32 cchCapacity, Func func )
{
	return OutputWithCapacity( cchCapacity, [&]( uint8 *pubOutput, uint32 *pcchOutput ) {
		char *pchOutput = reinterpret_cast< char * >( pubOutput );
		// These encoders take their capacity by value and report no length, so the length is
		// measured from the text afterwards.
		const bool bEncoded = func( pchOutput, cchCapacity );
		// Checked after failures as well. strnlen stays inside the buffer if no NUL was written,
		// and a capacity of 0 is exempt because it has no place for one.
		EXPECT_TRUE( cchCapacity == 0 || strnlen( pchOutput, cchCapacity ) < cchCapacity );
		if ( bEncoded )
			*pcchOutput = strlen( pchOutput );
		return bEncoded;
	} );
}

Output_t HexEncode( std::string_view data, uint32 cchCapacity )
{
	return TextWithCapacity(
		cchCapacity, [&]( char *pch, uint32 cch ) { return CCrypto::HexEncode( Bytes( data ), data.size(), pch, cch ); } );
}

Output_t HexDecode( const char *pchText, uint32 cubCapacity )
{
	return OutputWithCapacity(
		cubCapacity, [&]( uint8 *pub, uint32 *pcub ) { return CCrypto::HexDecode( pchText, pub, pcub ); } );
}

Output_t Base64Encode( std::string_view data, uint32 cchCapacity, bool bLineBreaks )
{
	return TextWithCapacity( cchCapacity,
		[&]( char *pch, uint32 cch ) { return CCrypto::Base64Encode( Bytes( data ), data.size(), pch, cch, bLineBreaks ); } );
}

// Its answer and the bytes that it says it stored.
std::pair< bool, std::string > Base64Decode( const std::string &strText, uint32 cubCapacity, bool bIgnoreInvalid = false )
{
	bool bDecoded = false;
	const Output_t stored = OutputWithCapacity( cubCapacity, [&]( uint8 *pub, uint32 *pcub ) {
		bDecoded = CCrypto::Base64Decode( strText.c_str(), pub, pcub, bIgnoreInvalid );
		// A failed decode may still have stored bytes. Reporting success here makes
		// OutputWithCapacity return them, while the real answer leaves through bDecoded; it also
		// means that stored has a value below.
		return true;
	} );
	return { bDecoded, *stored };
}

Output_t CustomEncode( const CCrypto::CustomHexEncoder &encoder, std::string_view data, uint32 cchCapacity )
{
	return TextWithCapacity( cchCapacity,
		[&]( char *pch, uint32 cch ) { return CCrypto::CustomHexEncode( encoder, Bytes( data ), data.size(), pch, cch ); } );
}

Output_t CustomDecode( const CCrypto::CustomHexEncoder &encoder, const char *pchText, uint32 cubCapacity )
{
	return OutputWithCapacity(
		cubCapacity, [&]( uint8 *pub, uint32 *pcub ) { return CCrypto::CustomHexDecode( encoder, pchText, pub, pcub ); } );
}

Output_t EncodeBits( const CCrypto::CustomBase32Encoder &encoder, const CSimpleBitString &bits, uint32 cchCapacity )
{
	return TextWithCapacity(
		cchCapacity, [&]( char *pch, uint32 cch ) { return CCrypto::CustomBase32Encode( encoder, bits, pch, cch ); } );
}
}  // namespace

TEST( CryptoText, HexIsWrittenInUpperCaseAndReadLeniently )
{
	EXPECT_EQ( HexEncode( std::string( "\x00\xAB\xFF", 3 ), 7 ), "00ABFF" );
	// Lower case is read, other characters are skipped, and the single 0 at the end is half a byte
	// and is dropped. The literal is split because \xE4D would be read as one escape.
	EXPECT_EQ( HexDecode( "ab:C\xE4"
						  "D 0",
				   2 ),
		"\xAB\xCD" );

	const std::string strData = RandomBytes( 999 );
	// Two digits for each of 999 bytes and the NUL make 1999.
	EXPECT_EQ( HexEncode( strData, 1999 ), OutputOf( "basenc --base16 -w0", strData ) );
	EXPECT_EQ( HexDecode( Hex( strData ).c_str(), 999 ), strData );
}

TEST( CryptoText, HexNeverCutsItsResult )
{
	CSpewCapture spew;
	EXPECT_FALSE( HexEncode( "abc", 0 ) );
	EXPECT_FALSE( HexEncode( "abc", 6 ) );
	EXPECT_THAT( spew.Take(), HasSubstr( "Assertion Failed: cchEncodedData >= ( cubData * 2 ) + 1" ) );
	EXPECT_FALSE( HexDecode( "01020304", 2 ) );
	EXPECT_THAT( spew.Take(), HasSubstr( "CCrypto::HexDecode: insufficient output buffer for decoding, needed 4 got 2" ) );

	// Twice this length is 0 in 32 bits.
	char rgch[8];
	// The needed size would come out as 0 + 1 = 1 and seem to fit into 8 bytes, so the length has
	// to be refused before "x" is overrun.
	EXPECT_FALSE( CCrypto::HexEncode( Bytes( "x" ), 0x80000000, rgch, sizeof( rgch ) ) );
}

TEST( CryptoText, Base64AgreesWithTheCommandAndNeedsExactlyItsBound )
{
	CSpewCapture spew;
	// 54 bytes give 72 characters, exactly one line, so 53, 54, 55 and 108 test the places where
	// line breaks fall.
	for ( uint32 cub : { 1, 2, 3, 53, 54, 55, 57, 108, 1000 } )
	{
		for ( bool bLineBreaks : { false, true } )
		{
			const std::string strData = RandomBytes( cub, cub );
			const std::string strText = OutputOf( bLineBreaks ? "base64 -w72" : "base64 -w0", strData );
			// The extra 1 is for the NUL. With breaks the last line ends in one too, as it does in
			// the command's output.
			EXPECT_EQ( CCrypto::Base64EncodeMaxOutput( cub, bLineBreaks ? "\n" : NULL ), strText.size() + 1 );
			EXPECT_EQ( Base64Encode( strData, strText.size() + 1, bLineBreaks ), strText );
			EXPECT_THAT( Base64Decode( strText, cub ), FieldsAre( true, strData ) );
			EXPECT_EQ( spew.Take(), "" );

			// Tries each capacity that is too small, from none up to the one that lacks just the
			// NUL.
			for ( uint32 cchCapacity = 0; cchCapacity <= strText.size(); cchCapacity++ )
				EXPECT_FALSE( Base64Encode( strData, cchCapacity, bLineBreaks ) ) << cub << " into " << cchCapacity;
			EXPECT_THAT( spew.Take(), HasSubstr( "CCrypto::Base64Encode: insufficient output buffer for encoding, needed" ) );
			// A decoder short of room fails but keeps the bytes that fit.
			EXPECT_THAT( Base64Decode( strText, cub - 1 ), FieldsAre( false, strData.substr( 0, cub - 1 ) ) );
			EXPECT_THAT( spew.Take(), HasSubstr( "(up to n*3/4+2 bytes required)" ) );
		}
	}
}

TEST( CryptoText, Base64TellsLengths )
{
	char rgch[100];
	uint32 cch = sizeof( rgch );
	EXPECT_TRUE( CCrypto::Base64Encode( Bytes( std::string( 55, 0 ) ), 55, rgch, &cch, "\r\n" ) );
	// 54 zero bytes make 72 letters A and the last one makes AA==. A break follows both lines, and
	// the returned length leaves out the NUL.
	EXPECT_EQ( std::string( rgch, cch ), std::string( 72, 'A' ) + "\r\nAA==\r\n" );
	EXPECT_EQ( Base64Encode( "", 2, true ), "\n" );
	// 0xC0000000 / 3 * 4 is 2^32, which does not fit into 32 bits, so the result stops at the
	// largest value instead of wrapping to a small one.
	EXPECT_EQ( CCrypto::Base64EncodeMaxOutput( 0xC0000000, NULL ), UINT32_MAX );

	cch = 0;
	// Without an output buffer the call just tells the size: 100 bytes make 34 groups of 4
	// characters, 136, and the NUL makes 137.
	EXPECT_TRUE( CCrypto::Base64Encode( NULL, 100, NULL, &cch, NULL ) );
	EXPECT_EQ( cch, 137u );

	uint32 cub = 0;
	// Seven characters carry 42 bits, which hold five whole bytes.
	EXPECT_TRUE( CCrypto::Base64Decode( "Zm9vYmFy", 7, NULL, &cub, false ) );
	EXPECT_EQ( cub, 5u );

	CSpewCapture spew;
	// The full text needs 8 characters and the NUL. With room for 8 the encoder writes the one
	// group that fits, terminates it, and puts the needed 9 into cch.
	cch = 8;
	EXPECT_FALSE( CCrypto::Base64Encode( Bytes( "foobar" ), 6, rgch, &cch, NULL ) );
	EXPECT_STREQ( rgch, "Zm9v" );
	EXPECT_EQ( cch, 9u );
	EXPECT_THAT( spew.Take(), HasSubstr( "(up to n*4/3+5 bytes required, plus linebreaks)" ) );
}

TEST( CryptoText, Base64SkipsWhiteSpaceAlwaysAndOtherCharactersWhenAsked )
{
	EXPECT_THAT( Base64Decode( "Zm 9v\tYmFy\r\n", 10 ), FieldsAre( true, "foobar" ) );
	// Decoding stops at the foreign character, and the unfinished group Ym before it is not
	// stored.
	EXPECT_THAT( Base64Decode( "Zm9vYm-Fy", 10 ), FieldsAre( false, "foo" ) );
	EXPECT_THAT( Base64Decode( "Zm9vYm-F\xFFy", 10, true ), FieldsAre( true, "foobar" ) );
	// The equals sign ends the data, so the foreign character behind it does no harm.
	EXPECT_THAT( Base64Decode( "Zm8=-Zm9v", 10 ), FieldsAre( true, "fo" ) );
	// A single character left over has 6 bits, too few for a byte, and is dropped without an
	// error.
	EXPECT_THAT( Base64Decode( "Zm9vY", 10 ), FieldsAre( true, "foo" ) );
}

TEST( CryptoText, CustomHexUsesItsAlphabetAndMindsCase )
{
	EXPECT_EQ( CustomEncode( k_letterHex, "\x01\xEF", 5 ), "GHU\xFE" );
	// The small h and the dash are not in the alphabet and are skipped; the last G is half a byte
	// and is dropped.
	EXPECT_EQ( CustomDecode( k_letterHex, "GhH-U\xFEG", 2 ), "\x01\xEF" );

	CSpewCapture spew;
	// Four digits and the NUL need 5 places, one more than given.
	EXPECT_FALSE( CustomEncode( k_letterHex, "\x01\xEF", 4 ) );
	EXPECT_THAT( spew.Take(), HasSubstr( "CCrypto::CustomHexEncode: insufficient output buffer for encoding, needed 4 got 4" ) );
	EXPECT_FALSE( CustomDecode( k_letterHex, "GHGH", 1 ) );
	EXPECT_THAT( spew.Take(), HasSubstr( "CCrypto::CustomHexDecode: insufficient output buffer for decoding, needed 2 got 1" ) );
}

TEST( CryptoText, Base32AgreesWithTheCommandButHasNoPadding )
{
	// Base32 works in groups of 5 bytes, and the lengths 1 to 5 cover each possible remainder.
	for ( uint32 cub : { 1, 2, 3, 4, 5, 99 } )
	{
		const std::string strData = RandomBytes( cub, cub );
		const std::string strText = OutputOf( "base32 -w0 | tr -d =", strData );
		auto Encode = [&]( char *pch, uint32 cch ) {
			return CCrypto::CustomBase32Encode( k_base32, Bytes( strData ), cub, pch, cch );
		};
		auto Decode = [&]( uint8 *pub, uint32 *pcub ) {
			return CCrypto::CustomBase32Decode( k_base32, strText.c_str(), pub, pcub );
		};
		EXPECT_EQ( TextWithCapacity( strText.size() + 1, Encode ), strText );
		EXPECT_EQ( OutputWithCapacity( cub, Decode ), strData );
	}
}

TEST( CryptoText, Base32CarriesBitStrings )
{
	CSimpleBitString bits;
	// The marks separate groups of five bits. 00001 is B, 11111 is 7, and the remaining 11 is
	// filled up with zeros to 11000, which is 24 or Y.
	bits.AppendBits( 0b00001'11111'11, 12 );
	EXPECT_EQ( EncodeBits( k_base32, bits, 4 ), "B7Y" );
	EXPECT_FALSE( EncodeBits( k_base32, bits, 3 ) );

	CSimpleBitString decoded;
	EXPECT_TRUE( CCrypto::CustomBase32Decode( k_base32, "B7", decoded ) );
	// Unlike hex, Base32 fails at a foreign character. The 5 bits of Y before it have already been
	// appended to the 10 bits from B7, so 15 remain.
	EXPECT_FALSE( CCrypto::CustomBase32Decode( k_base32,
		"Y\xE4"
		"A",
		decoded ) );
	ASSERT_EQ( decoded.GetNumBits(), 15u );
	EXPECT_EQ( CSimpleBitStringIterator( decoded ).GetNextBits32( 15 ), 0b00001'11111'11000u );
}

TEST( CryptoText, AnAlphabetOfTheWrongLengthFailsEverything )
{
	CSpewCapture spew;
	// One digit is missing. The constructor merely reports this and the object still exists, so
	// the calls below have to notice it themselves.
	const CCrypto::CustomHexEncoder hex( "0123456789ABCDE" );
	EXPECT_THAT( spew.Take(), HasSubstr( "CCrypto::CustomHexEncoder: Improper encoding table" ) );
	const CCrypto::CustomBase32Encoder base32( "0123456789ABCDEF" );
	EXPECT_THAT( spew.Take(), HasSubstr( "CCrypto::CustomBase32Encoder: Improper encoding table" ) );

	CSimpleBitString bits;
	EXPECT_FALSE( CustomEncode( hex, "x", 10 ) );
	EXPECT_FALSE( CustomDecode( hex, "00", 10 ) );
	EXPECT_FALSE( EncodeBits( base32, bits, 10 ) );
	// Even an empty text fails, although no character of it needs the alphabet.
	EXPECT_FALSE( CCrypto::CustomBase32Decode( base32, "", bits ) );
}

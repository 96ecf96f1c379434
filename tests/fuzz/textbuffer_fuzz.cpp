/*
 * Reads the input as text through the CUtlBuffer functions that its own letters choose, and
 * accepts it if the buffer is still valid at the end. Characters without a case are skipped. Since
 * each turn takes at least one character, the loop ends.
 */
#include "core1/utlbuffer.h"
#include "core1/utlcharconversion.h"
#include "tests/fuzz/fuzz.h"

// The text steers its own reading: a letter chooses what reads the characters behind it.
static std::vector< std::string > Samples()
{
	return { "i -12 x 0x1F u 18446744073709551615 d 1.5e300 s word c// note\nl a line\r\nt [ token ] q \"a\\n\\\"b\" p \"plain\"",
		"q \"a string that is too long\" s a_word_that_is_too_long d 0x1.8p3" };
}

static bool BReadText( const uint8 *pubData, uint32 cubData )
{
	if ( cubData == 0 )
		return false;
	CUtlBuffer buf( pubData, cubData, CUtlBuffer::TEXT_BUFFER | CUtlBuffer::READ_ONLY );
	// Small on purpose of the test: it holds 15 characters and a terminator, while
	// a_word_that_is_too_long in the second sample has 23.
	char rgch[16];
	while ( buf.IsValid() && buf.GetBytesRemaining() > 0 )
	{
		switch ( char chReader = buf.GetChar() )
		{
		case 'i':
			buf.GetInt();
			break;
		case 'x':
			buf.GetIntHex();
			break;
		case 'u':
			buf.GetUint64();
			break;
		case 'd':
			buf.GetDouble();
			break;
		case 's':
			buf.GetString( rgch, sizeof( rgch ) );
			break;
		case 'c':
			buf.EatCPPComment();
			break;
		case 'l':
			buf.GetLine( rgch, sizeof( rgch ) );
			break;
		case 't':
			buf.ParseToken( "[", "]", rgch, sizeof( rgch ) );
			break;
		case 'p':
		case 'q':
			const CUtlCharConversion *pConv = chReader == 'q' ? GetCStringConversion() : GetNoEscConversion();
			// Measures the string before the next call reads it, so both walk the same characters.
			buf.PeekDelimitedStringLength( pConv );
			buf.GetDelimitedString( pConv, rgch, sizeof( rgch ) );
			break;
		}
	}
	return buf.IsValid();
}

static CFuzzEntry s_entry( "textbuffer", Samples, BReadText );

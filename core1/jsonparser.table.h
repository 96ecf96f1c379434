#pragma once

// The JSON reader's state machine as data: what each character does in each state. For jsonparser.cpp alone.

#include "core0/platform.h"

#include <array>
#include <initializer_list>
#include <string_view>

namespace JSONMachine
{

enum class EState : uint8
{
	Start,
	AfterValue,
	FirstKey,  // or the end of an empty object
	Key,
	Colon,
	Value,
	FirstElement,  // or the end of an empty array

	String,
	Escape,
	Hex1,
	Hex2,
	Hex3,
	Hex4,
	LowSurrogateBackslash,
	LowSurrogateU,

	Minus,
	Zero,
	Integer,
	Point,
	Fraction,
	Exponent,
	ExponentSign,
	ExponentDigits,

	// Keywords, by what has been read of them.
	T,
	Tr,
	Tru,
	F,
	Fa,
	Fal,
	Fals,
	N,
	Nu,
	Nul,

	CommentSlash,
	Comment,
	CommentStar,

	Count
};

enum class EAction : uint8
{
	Fail,
	Skip,
	Collect,  // the character belongs to the value's text
	CollectInteger,
	CollectFloat,
	BeginTrue,
	BeginFalse,
	BeginNull,
	BeginString,
	EndString,
	Unescape,
	HexDigit,
	LastHexDigit,
	BeginObject,
	EndObject,
	EndEmptyObject,
	BeginArray,
	EndArray,
	EndKey,
	Comma,
	BeginComment,
	EndComment,
};

// The machine goes to the next state and then acts; the few actions that know better move it on from there.
struct Transition_t
{
	EAction m_eAction = EAction::Fail;
	EState m_eNext = EState::Start;
};

// Control characters are wrong everywhere, but for the three that are white space.
constexpr bool BIsValidChar( int ch )
{
	return ( ch >= ' ' && ch <= 0xFF ) || ch == '\t' || ch == '\n' || ch == '\r';
}

constexpr std::string_view k_whiteSpace = " \t\n\r";

class CTransitionTable
{
public:
	constexpr CTransitionTable()
	{
		AddStructure();
		AddStrings();
		AddNumbers();
		AddKeywords();
		AddComments();
	}

	constexpr Transition_t Find( EState eState, int ch ) const
	{
		return BIsValidChar( ch ) ? m_rgRows[size_t( eState )][ch < k_chLast ? ch : k_chLast] : Transition_t{};
	}

private:
	using enum EState;
	using enum EAction;

	static constexpr int k_chLast = 0x7F;  // stands for all above it too
	static constexpr std::string_view k_digits = "0123456789";
	static constexpr std::string_view k_hexDigits = "0123456789abcdefABCDEF";

	// A later rule replaces an earlier one.
	constexpr void On( std::initializer_list< EState > states, std::string_view chars, EAction eAction, EState eNext )
	{
		for ( EState eState : states )
		{
			for ( char ch : chars )
				m_rgRows[size_t( eState )][ch] = { eAction, eNext };
		}
	}

	constexpr void OnAnyChar( EState eState, EAction eAction, EState eNext )
	{
		m_rgRows[size_t( eState )].fill( { eAction, eNext } );
	}

	constexpr void AddStructure()
	{
		for ( EState eState : { Start, AfterValue, FirstKey, Key, Colon, Value, FirstElement } )
			On( { eState }, k_whiteSpace, Skip, eState );

		On( { Start, Value, FirstElement }, "{", BeginObject, FirstKey );
		On( { Start, Value, FirstElement }, "[", BeginArray, FirstElement );
		On( { FirstKey }, "}", EndEmptyObject, AfterValue );
		On( { FirstElement }, "]", EndArray, AfterValue );
		On( { Colon }, ":", EndKey, Value );

		// Only what follows a number shows that it has ended.
		for ( EState eState : { AfterValue, Zero, Integer, Point, Fraction, ExponentDigits } )
		{
			On( { eState }, k_whiteSpace, Skip, AfterValue );
			On( { eState }, "}", EndObject, AfterValue );
			On( { eState }, "]", EndArray, AfterValue );
			On( { eState }, ",", Comma, Value );
		}
	}

	constexpr void AddStrings()
	{
		On( { FirstKey, Key, Value, FirstElement }, "\"", BeginString, String );
		OnAnyChar( String, Collect, String );
		On( { String }, "\t\n\r", Fail, String );
		On( { String }, "\"", EndString, AfterValue );
		On( { String }, "\\", Skip, Escape );
		On( { Escape }, "\"\\/bfnrt", Unescape, String );

		On( { Escape, LowSurrogateU }, "u", Skip, Hex1 );
		On( { Hex1 }, k_hexDigits, HexDigit, Hex2 );
		On( { Hex2 }, k_hexDigits, HexDigit, Hex3 );
		On( { Hex3 }, k_hexDigits, HexDigit, Hex4 );
		On( { Hex4 }, k_hexDigits, LastHexDigit, String );
		On( { LowSurrogateBackslash }, "\\", Skip, LowSurrogateU );
	}

	constexpr void AddNumbers()
	{
		On( { Value, FirstElement }, "-", CollectInteger, Minus );
		On( { Value, FirstElement, Minus, Integer }, k_digits, CollectInteger, Integer );
		On( { Value, FirstElement, Minus }, "0", CollectInteger, Zero );
		On( { Zero, Integer }, ".", CollectFloat, Point );
		On( { Point, Fraction }, k_digits, Collect, Fraction );
		On( { Integer, Point, Fraction }, "eE", CollectFloat, Exponent );
		On( { Exponent }, "+-", Collect, ExponentSign );
		On( { Exponent, ExponentSign, ExponentDigits }, k_digits, Collect, ExponentDigits );
	}

	constexpr void AddKeyword( std::string_view word, EAction eBegin, EState eState )
	{
		On( { Value, FirstElement }, word.substr( 0, 1 ), eBegin, eState );
		for ( size_t i = 1; i < word.size(); ++i )
		{
			EState eNext = i + 1 < word.size() ? EState( uint8( eState ) + 1 ) : AfterValue;
			On( { eState }, word.substr( i, 1 ), Skip, eNext );
			eState = eNext;
		}
	}

	constexpr void AddKeywords()
	{
		AddKeyword( "true", BeginTrue, T );
		AddKeyword( "false", BeginFalse, F );
		AddKeyword( "null", BeginNull, N );
	}

	// The next state of BeginComment is the one to come back to. A comment may stand for a keyword's last letter.
	constexpr void AddComments()
	{
		for ( EState eState : { Start, FirstKey, Key, Colon, Value, FirstElement } )
			On( { eState }, "/", BeginComment, eState );
		On( { AfterValue, Zero, Integer, Fraction, Tru, Fals, Nul }, "/", BeginComment, AfterValue );

		On( { CommentSlash }, "*", Skip, Comment );
		OnAnyChar( Comment, Skip, Comment );
		OnAnyChar( CommentStar, Skip, Comment );
		On( { Comment, CommentStar }, "*", Skip, CommentStar );
		On( { CommentStar }, "/", EndComment, AfterValue );
	}

	std::array< std::array< Transition_t, k_chLast + 1 >, size_t( EState::Count ) > m_rgRows = {};
};

}  // namespace JSONMachine

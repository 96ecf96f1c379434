#include "corestd/keyvaluessystem.h"

#include "tests/support/matchers.h"
#include "tests/support/ownprocess.h"
#include "tests/support/spewcapture.h"

#include <set>
#include <thread>

static HKeySymbol Symbol( const std::string &strName, bool bCreate = true )
{
	return KeyValuesSystemTavok()->GetSymbolForString( strName.c_str(), bCreate );
}

static std::string Text( HKeySymbol hSymbol )
{
	return KeyValuesSystemTavok()->GetStringForSymbol( hSymbol );
}

TEST( KeyNames, MatchWithoutCaseAndKeepTheirSpelling )
{
	EXPECT_EQ( Symbol( "InstallDir", false ), k_hKeySymbolInvalid );
	HKeySymbol hFirst = Symbol( "InstallDir" );
	EXPECT_TRUE( BSameKeyName( Symbol( "INSTALLDIR", false ), hFirst ) );

	HKeySymbol hFirstSpelling;
	HKeySymbol hSecond = KeyValuesSystemTavok()->GetSymbolForNodeName( "installdir", hFirstSpelling );
	EXPECT_TRUE( BSameKeyName( hSecond, hFirst ) );
	EXPECT_EQ( hFirstSpelling, hFirst );
	EXPECT_EQ( Text( hFirst ), "InstallDir" );
	EXPECT_EQ( Text( hSecond ), "installdir" );
	EXPECT_EQ( KeyValuesSystemTavok()->GetSymbolForText( "installdir/x", 10 ), hSecond );
}

TEST( KeyNames, OnlyLettersHaveCases )
{
	// The last four differ pairwise in the bit that tells the cases of a letter apart.
	std::set< int32 > setClasses = { KeyNameClass( k_hKeySymbolInvalid ) };
	for ( const char *pchName : { "", "a", "aa", "aaa", "aba", "aaaa", "aaaaa", "key[", "key{", "\xC3\x84", "\xC3\xA4" } )
	{
		EXPECT_TRUE( setClasses.insert( KeyNameClass( Symbol( pchName ) ) ).second ) << pchName;
		EXPECT_EQ( Text( Symbol( pchName ) ), pchName );
	}
}

TEST( KeyNames, WhatIsNoSymbolHasNoText )
{
	EXPECT_EQ( KeyValuesSystemTavok()->GetSymbolForString( NULL ), k_hKeySymbolInvalid );
	for ( HKeySymbol hSymbol : { k_hKeySymbolInvalid, -1, 1 << k_cKeySymbolBits, 0xFFFFF0, Symbol( "one spelling" ) + 1 } )
		EXPECT_EQ( Text( hSymbol ), "" );
}

TEST( KeyNames, TheSeventeenthSpellingIsTheFirst )
{
	for ( int iSpelling = 0; iSpelling < 32; iSpelling++ )
	{
		std::string strName = "spell";
		for ( int i = 0; i < 5; i++ )
			strName[i] = iSpelling >> i & 1 ? toupper( strName[i] ) : strName[i];
		EXPECT_EQ( Text( Symbol( strName ) ), iSpelling < 16 ? strName : "spell" );
	}
}

TEST( KeyNames, ThreadsAgreeOnEverySymbol )
{
	std::vector< HKeySymbol > rgvecSymbols[8];
	auto intern = []( std::vector< HKeySymbol > &vecSymbols ) {
		for ( int i = 0; i < 20000; i++ )
		{
			std::string strName = ( i % 2 ? "Shared" : "shared" ) + std::to_string( i / 2 );
			vecSymbols.push_back( Symbol( strName ) );
			ASSERT_EQ( Text( vecSymbols.back() ), strName );
		}
	};
	{
		std::vector< std::jthread > vecThreads;
		for ( auto &vecSymbols : rgvecSymbols )
			vecThreads.emplace_back( intern, std::ref( vecSymbols ) );
	}
	for ( const auto &vecSymbols : rgvecSymbols )
		EXPECT_TRUE( vecSymbols == rgvecSymbols[0] );
}

TEST( KeyNames, AFullTableIsReportedOnceAndStillAnswers )
{
	RunInOwnProcess( [] {
		CSpewCapture spew;
		HKeySymbol hKnown = Symbol( "known" );
		HKeySymbol hLast = hKnown;
		for ( int i = 0; HKeySymbol hSymbol = Symbol( std::to_string( i ) ); i++ )
			hLast = hSymbol;

		EXPECT_EQ( KeyNameClass( hLast ), KeyNameClass( ( 1 << k_cKeySymbolBits ) - 1 ) );
		EXPECT_THAT( spew.Take(), testing::HasSubstr( "name table is full" ) );
		EXPECT_EQ( Symbol( "one more" ), k_hKeySymbolInvalid );
		EXPECT_EQ( spew.Take(), "" );
		EXPECT_TRUE( BSameKeyName( Symbol( "KNOWN" ), hKnown ) );
	} );
}

TEST( KeyNames, LongOutsideNamesUseUpTheQuotaByTheirSize )
{
	RunInOwnProcess( [] {
		int cAdded = 0;
		for ( std::string strName( 1 << 20, 'x' ); cAdded < 100; cAdded++, strName += 'x' )
		{
			if ( !KeyValuesSystemTavok()->GetSymbolForOutsideText( strName.data(), strName.size() ) )
				break;
		}
		EXPECT_EQ( cAdded, 15 );
	} );
}

TEST( KeyNames, PunctuationThatDiffersLikeLetterCaseDoesNotCollide )
{
	// The processor time for adding all 16,384 names that consist of 14 of these two characters.
	auto TimeToAdd = []( const char *pchPair ) {
		const clock_t start = clock();
		for ( int nBits = 0; nBits < 1 << 14; nBits++ )
		{
			std::string strName;
			for ( int iBit = 0; iBit < 14; iBit++ )
				strName += pchPair[nBits >> iBit & 1];
			Symbol( strName );
		}
		return clock() - start;
	};
	const clock_t timeForLetters = TimeToAdd( "ab" );
	for ( const char *pchPair : { "@`", "[{", "\xC1\xE1" } )
		EXPECT_LT( TimeToAdd( pchPair ), 10 * timeForLetters ) << pchPair;
}

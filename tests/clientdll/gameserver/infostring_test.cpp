#include "clientdll/gameserver/infostring.h"

#include "tests/support/matchers.h"
#include "tests/support/spewcapture.h"

#include <gtest/gtest.h>

// The cases below write '/' for the backslash.
static std::string Swapped( std::string str )
{
	for ( char &ch : str )
		ch = ch == '/' ? '\\' : ch == '\\' ? '/' : ch;
	return str;
}

// Sets a value in a block of exactly cubInfo bytes.
static std::string AfterSetting( const std::string &strInfo, const std::string &strKey, const char *pchValue, int cubInfo,
	decltype( InfoString_SetValue ) *pfnSet = InfoString_SetValue )
{
	std::vector< char > vecInfo( cubInfo );
	Swapped( strInfo ).copy( vecInfo.data(), cubInfo - 1 );
	pfnSet( vecInfo.data(), Swapped( strKey ).c_str(), pchValue, cubInfo );
	return Swapped( vecInfo.data() );
}

TEST( InfoString, ReadsTheFirstPairOfAKeyAndKeepsFourResults )
{
	const std::string strInfo = Swapped( "name/Player1/team/red/empty//team/blue/cut" );
	auto Get = [&]( const char *pchKey ) { return InfoString_GetValue( strInfo.c_str(), pchKey ); };
	const std::vector< const char * > vecValues = { Get( "name" ), Get( "team" ), Get( "Team" ), Get( "cut" ) };
	EXPECT_THAT(
		std::vector< std::string >( vecValues.begin(), vecValues.end() ), testing::ElementsAre( "Player1", "red", "", "" ) );
	EXPECT_STREQ( Get( "red" ), "" );

	CSpewCapture spew;
	InfoString_Print( Swapped( "/team/red/cut" ).c_str() );
	EXPECT_EQ( spew.Take(), "team                red\ncut                 MISSING VALUE\n" );
}

TEST( InfoString, SettingReplacesFiltersOrRefuses )
{
	struct Case_t
	{
		const char *m_pchBefore, *m_pchKey, *m_pchValue;
		int m_cubInfo;
		const char *m_pchAfter, *m_pchMessage = "";
	};
	const Case_t rgCases[] = {
		{ "/a/1/b/2", "a", "3", 64, "/b/2/a/3" },
		{ "a/1/b/2", "a", "", 64, "/b/2" },
		{ "/a/1/b/2", "b", NULL, 64, "/a/1" },
		{ "", "team", "RED", 64, "/team/red" },
		{ "", "name", "A\tB\xC8\x0E", 64, "/name/AB\xC8\x0E" },
		{ "", "a", "\xC8\x1F\x7F", 64, "/a/H\x7F" },
		{ "", "a", "1\xDC*admin\xDC\xA2", 64, "/a/1*admin" },
		{ "", "*a", "1", 64, "", "Can't set * keys\n" },
		{ "", "\xAAz", "1", 64, "", "Can't set * keys\n" },
		{ "/a/1", "a", "x\\y", 64, "/a/1", "Can't use keys or values with a \\\n" },
		{ "/a/1", "\"", "1", 64, "/a/1", "Can't use keys or values with a \"\n" },
		{ "/a/1", "b", "2", 9, "/a/1/b/2" },
		{ "/a/1", "b", "2", 8, "/a/1", "Info string length exceeded\n" },
		{ "/a/1/b/2", "b", "22", 9, "/a/1", "Info string length exceeded\n" },
		{ "/a/1/b/222/c/333/*d/4444", "rate", "5", 26, "/a/1/c/333/*d/4444/rate/5" },
		{ "/a/1/name/Player1", "rate", "5", 18, "/name/Player1", "Info string length exceeded\n" },
	};
	for ( const Case_t &row : rgCases )
	{
		CSpewCapture spew;
		EXPECT_EQ( AfterSetting( row.m_pchBefore, row.m_pchKey, row.m_pchValue, row.m_cubInfo ), row.m_pchAfter );
		EXPECT_EQ( spew.Take(), row.m_pchMessage ) << row.m_pchAfter;
	}
	EXPECT_EQ( AfterSetting( "", "*a", "1", 64, InfoString_SetValueRaw ), "/*a/1" );

	char rgchInfo[64] = "\\_a\\1\\b\\22\\_c\\3\\name\\Player1";
	InfoString_RemoveKeysWithPrefix( rgchInfo, '_' );
	InfoString_SetIntValue( rgchInfo, "c", -5, sizeof( rgchInfo ) );
	EXPECT_EQ( Swapped( rgchInfo ), "/b/22/name/Player1/c/-5" );
	EXPECT_STREQ( InfoString_FindLargestKey( rgchInfo ), "b" );
}

TEST( InfoString, TheLongestKeysAndValuesOverrunNothing )
{
	const std::string strKey( 2048, 'k' ), strValue( 2048, 'v' );
	const std::string strInfo = AfterSetting( "", strKey, strValue.c_str(), 4099 );
	EXPECT_EQ( strInfo, "/" + strKey + "/" + strValue );
	EXPECT_EQ( InfoString_GetValue( Swapped( strInfo ).c_str(), strKey.c_str() ), strValue.substr( 1 ) );
	EXPECT_EQ( InfoString_FindLargestKey( Swapped( strInfo ).c_str() ), strKey.substr( 1 ) );
	EXPECT_EQ( AfterSetting( strInfo, "rate", "5", 4099 ), "/rate/5" );

	CSpewCapture spew;
	EXPECT_EQ( AfterSetting( "", "a", ( strValue + 'v' ).c_str(), 4099 ), "" );
	EXPECT_EQ( spew.Take(), "Keys and values must be < 2049 characters.\n" );
}
